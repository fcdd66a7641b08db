/*
 * Drives a visible preferences dialog through its own widgets. The constructor looks the dialog up
 * among the application's top-level windows and keeps a plain pointer to it, so the dialog has to
 * outlive the form. open() brings up the field of one preference, and type() builds on it with key
 * events, whereas enter() hands value and editor straight to the property.
 */
#include "designer/shell/preferences_form.h"

#include "designer/properties/properties_explorer.h"
#include "designer/shell/preferences_dialog.h"
#include "support/wait.h"

#include <gtest/gtest.h>

#include <QApplication>
#include <QDialogButtonBox>
#include <QLabel>
#include <QListWidget>
#include <QPushButton>
#include <QTest>

using namespace Qt::StringLiterals;

PreferencesForm::PreferencesForm()
{
    const auto isShown = [this] {
        // The loop does not stop at a match, so with several visible dialogs the last one in the
        // list is taken.
        for (QWidget *window : QApplication::topLevelWidgets())
            if (auto *dialog = qobject_cast<Pictora::PreferencesDialog *>(window); dialog && dialog->isVisible())
                m_dialog = dialog;
        return m_dialog;
    };
    if (!waitFor(isShown))
        throw std::runtime_error("The preferences do not show");
}

QWidget *PreferencesForm::open(const QString &key)
{
    auto *groups = m_dialog->findChild<QListWidget *>(u"groups"_s);
    auto *explorer = m_dialog->findChild<GuiLib::PropertiesExplorer *>();
    // The test comes before each switch, so a group that already has the key stays selected.
    for (int row = 0; row < groups->count() && !findPropertyByTag(explorer->properties(), key); ++row)
        groups->setCurrentRow(row);
    explorer->select(key);
    QWidget *cell = nullptr;
    const auto isOpen = [&] {
        // The object name is compared because the current item may still have no cell, or the cell
        // of another key.
        cell = explorer->itemWidget(explorer->currentItem(), 1);
        return cell && cell->objectName() == u"cell_"_s + key;
    };
    if (!waitFor(isOpen))
        throw std::runtime_error("No cell for " + key.toStdString());
    return cell->focusProxy();
}

void PreferencesForm::type(const QString &key, const QString &text)
{
    QWidget *field = open(key);
    // Selects the old text, so that the typed text replaces it.
    QTest::keyClick(field, Qt::Key_A, Qt::ControlModifier);
    QTest::keyClicks(field, text);
    QTest::keyClick(field, Qt::Key_Return);
    QCoreApplication::processEvents();
}

void PreferencesForm::enter(const QString &key, const QString &value, const QString &editor)
{
    open(key);
    findPropertyByTag(m_dialog->findChild<GuiLib::PropertiesExplorer *>()->properties(), key)->enter({value, editor});
}

QString PreferencesForm::line(const char *name) const
{
    const auto *label = m_dialog->findChild<QLabel *>(QLatin1StringView(name));
    // isHidden() asks about the label alone, so its text can be read even when the dialog is off
    // the screen.
    return label->isHidden() ? QString() : label->text();
}

void PreferencesForm::accept()
{
    QTest::mouseClick(m_dialog->findChild<QDialogButtonBox *>()->button(QDialogButtonBox::Ok), Qt::LeftButton);
}
