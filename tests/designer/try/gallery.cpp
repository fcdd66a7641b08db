/*
 * Builds a window of common widgets in different states, enabled and disabled, checked and
 * unchecked, so that a look can be judged at a glance. widgetGallery() puts a tool bar, tabs with
 * the page from fields() and a dock with the list from tree() together. The texts are samples, and
 * no action or button is connected to anything. Widgets are made without a parent and handed on to
 * layouts, tabs and docks, so that in the end the window owns them all.
 */
#include "designer/try/gallery.h"

#include "designer/widgets/icons.h"
#include "designer/widgets/search_field.h"

#include <QCheckBox>
#include <QComboBox>
#include <QDockWidget>
#include <QFormLayout>
#include <QLabel>
#include <QLineEdit>
#include <QMainWindow>
#include <QMenuBar>
#include <QProgressBar>
#include <QPushButton>
#include <QRadioButton>
#include <QSpinBox>
#include <QTabWidget>
#include <QToolBar>
#include <QTreeWidget>

namespace {

QWidget *fields()
{
    auto *page = new QWidget;
    auto *form = new QFormLayout(page);
    form->addRow("Name", new QLineEdit("Incoming"));
    auto *off = new QLineEdit("Cannot be changed");
    off->setEnabled(false);
    form->addRow("Path", off);
    auto *choice = new QComboBox;
    choice->addItems({"Overwrite", "Keep unique name"});
    form->addRow("Duplicates", choice);
    form->addRow("Port", new QSpinBox);
    auto *check = new QCheckBox("Strip unique name");
    check->setChecked(true);
    // A row given as a single widget spans both columns, without a label.
    form->addRow(check);
    form->addRow(new QCheckBox("Show in statistics"));
    auto *radio = new QRadioButton("Start of the month");
    radio->setChecked(true);
    form->addRow(radio);
    auto *bar = new QProgressBar;
    bar->setValue(60);
    form->addRow("Progress", bar);
    auto *buttons = new QHBoxLayout;
    auto *ok = new QPushButton("OK");
    ok->setDefault(true);
    buttons->addWidget(ok);
    buttons->addWidget(new QPushButton("Cancel"));
    auto *grey = new QPushButton("Grey");
    grey->setEnabled(false);
    buttons->addWidget(grey);
    // Until now the buttons had no parent. Adding their layout to the form makes them children of
    // the page.
    form->addRow(buttons);
    return page;
}

QWidget *tree()
{
    auto *tree = new QTreeWidget;
    tree->setHeaderLabels({"Name", "State", "Elements"});
    tree->setSortingEnabled(true);
    tree->setAlternatingRowColors(true);
    for (const char *name : {"Customers", "Archive"}) {
        // The parent goes into the constructor because an item can be expanded only once it is in
        // a tree.
        auto *group = new QTreeWidgetItem(tree, {name});
        group->setExpanded(true);
        for (const char *flow : {"Proofing", "Two folders", "Plates"}) {
            auto *item = new QTreeWidgetItem(group, {flow, "Running", "12"});
            item->setIcon(0, GuiLib::icon("states/running"));
            // The count is a text, which would stand on the left by default.
            item->setTextAlignment(2, Qt::AlignRight | Qt::AlignVCenter);
        }
    }
    // Sorting is on, so these places follow the sorted order and not the order of the names above.
    tree->setCurrentItem(tree->topLevelItem(0)->child(1));
    return tree;
}

} // namespace

std::unique_ptr<QWidget> widgetGallery()
{
    auto window = std::make_unique<QMainWindow>();
    window->menuBar()->addMenu("&File");
    window->menuBar()->addMenu("&Edit");
    QToolBar *bar = window->addToolBar("Tools");
    for (const char *name : {"undo", "redo", "copy", "paste", "delete"})
        bar->addAction(GuiLib::icon(name), name);
    bar->addSeparator();
    QAction *on = bar->addAction(GuiLib::icon("view-design"), "Design");
    // Has to come before setChecked(), which shows nothing on an action that is not checkable.
    on->setCheckable(true);
    on->setChecked(true);
    bar->addAction(GuiLib::icon("view-run"), "Run");
    bar->addAction(GuiLib::icon("activate"), "Activate")->setEnabled(false);

    auto *tabs = new QTabWidget;
    tabs->addTab(fields(), "Fields");
    tabs->addTab(new QWidget, "Messages");
    tabs->addTab(new QWidget, "Progress");
    window->setCentralWidget(tabs);
    auto *dock = new QDockWidget("Flows");
    auto *column = new QWidget;
    auto *layout = new QVBoxLayout(column);
    // Lets the search field and the list reach the edges of the dock.
    layout->setContentsMargins(0, 0, 0, 0);
    layout->addWidget(new SearchWidgetBase("Search flows"));
    layout->addWidget(tree());
    dock->setWidget(column);
    window->addDockWidget(Qt::LeftDockWidgetArea, dock);
    window->resize(900, 460);
    return window;
}
