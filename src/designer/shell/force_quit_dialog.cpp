#include "designer/shell/force_quit_dialog.h"

#include "corekit/xml/xml_node.h"
#include "designer/widgets/designer_settings.h"

#include <QDialogButtonBox>
#include <QHeaderView>
#include <QLabel>
#include <QPushButton>
#include <QTreeWidget>
#include <QVBoxLayout>

using namespace Qt::StringLiterals;

namespace Pictora {

ForceQuitDialog::ForceQuitDialog(QWidget *parent) : QDialog(parent), m_elements(new QTreeWidget)
{
    setWindowTitle(tr("Force Quit..."));
    setObjectName(u"forceQuit"_s);
    setWindowModality(Qt::WindowModal);
    m_elements->setHeaderLabels({tr("Flow element"), tr("Module"), tr("Job")});
    m_elements->setRootIsDecorated(false);
    GuiLib::keepHeader(m_elements->header(), u"ForceQuitDialog"_s);
    auto *buttons = new QDialogButtonBox;
    auto *quit = buttons->addButton(tr("Force quit"), QDialogButtonBox::DestructiveRole);
    connect(quit, &QPushButton::clicked, this, &ForceQuitDialog::forceQuit);
    auto *layout = new QVBoxLayout(this);
    layout->addWidget(new QLabel(tr("Service can not be stopped since some task are still active:")));
    layout->addWidget(m_elements);
    layout->addWidget(buttons);
    resize(560, 360);
}

void ForceQuitDialog::setXml(const QString &busyElements)
{
    if (busyElements == m_xml)
        return;
    m_xml = busyElements;
    m_elements->clear();
    const auto document = ZECore::XmlNode::parse(busyElements.toUtf8());
    for (const ZECore::XmlNode &flow : document.value_or(ZECore::XmlNode()).children) {
        auto *row = new QTreeWidgetItem(m_elements, {flow.attribute(u"FlowName"_s)});
        row->setFirstColumnSpanned(true);
        for (const ZECore::XmlNode &action : flow.children)
            new QTreeWidgetItem(row,
                                {action.attribute(u"Object"_s), action.attribute(u"Plugin"_s), action.attribute(u"FileName"_s)});
    }
    m_elements->expandAll();
}

} // namespace Pictora
