/*
 * Shows why the server has not stopped and offers to force it. The constructor builds the widgets
 * once, and setXml() fills them, as often as a new status comes in. A status gives a tree with a
 * row for each flow and its busy elements below; an empty one leaves just the sentence and the
 * buttons. Forcing is only signalled, and the dialog does not close itself on it.
 */
#include "designer/shell/force_quit_dialog.h"

#include "corekit/log/localize_manager.h"
#include "corekit/xml/xml_node.h"
#include "designer/widgets/designer_settings.h"
#include "designer/widgets/fitted_columns.h"
#include "designer/widgets/tones.h"
#include "env/env_manager.h"
#include "env/xml_key.h"

#include <QDialogButtonBox>
#include <QHeaderView>
#include <QLabel>
#include <QPushButton>
#include <QTreeWidget>
#include <QVBoxLayout>

using namespace Qt::StringLiterals;
using ZECore::XMLKey;

namespace Pictora {

namespace {

constexpr QSize firstForceQuitSize(560, 320);

const QString dialogSizeKey = u"ForceQuitDialog/Size"_s;

} // namespace

ForceQuitDialog::ForceQuitDialog(QWidget *parent) : QDialog(parent), m_reason(new QLabel), m_elements(new QTreeWidget)
{
    setObjectName(u"forceQuit"_s);
    setWindowTitle(tr("Force Quit..."));
    m_elements->setHeaderLabels({tr("Flow element"), tr("Module"), tr("Job")});
    constexpr int jobColumn = 2;
    // The first column also gets room for the indentation, because the elements stand one level
    // below their flow.
    auto *columns = new GuiLib::FittedColumns(*m_elements->header(), jobColumn,
                                              {{.usualText = GuiLib::usualFlow, .roomBeside = m_elements->indentation()},
                                               {.usualText = GuiLib::usualModule},
                                               {.usualText = GuiLib::usualJob}});
    columns->keep(u"ForceQuitDialog"_s);
    auto *buttons = new QDialogButtonBox(QDialogButtonBox::Cancel);
    QPushButton *force = buttons->addButton(tr("Force quit"), QDialogButtonBox::DestructiveRole);
    // The dialog comes up unasked, and a Return that was meant for something else must not end the server.
    force->setAutoDefault(false);
    // A button with the destructive role sets off neither accepted nor rejected of the box, so its
    // own click is connected.
    connect(force, &QPushButton::clicked, this, &ForceQuitDialog::forceQuit);
    connect(buttons, &QDialogButtonBox::rejected, this, &QDialog::reject);

    auto *layout = new QVBoxLayout(this);
    layout->setSpacing(GuiLib::space(3));
    layout->addWidget(m_reason);
    layout->addWidget(m_elements, 1);
    layout->addWidget(buttons);
    setTabOrder(force, buttons->button(QDialogButtonBox::Cancel));
    // A stored size never cuts off the content: 400 by 200 with a size hint of 450 by 180 gives
    // 450 by 200.
    resize(GuiLib::readDesignerSetting(dialogSizeKey, firstForceQuitSize).toSize().expandedTo(sizeHint()));
}

ForceQuitDialog::~ForceQuitDialog()
{
    // Without the tree the dialog has been shrunk by adjustSize(), and that size must not be kept
    // for the next time. isHidden() still answers rightly when the dialog is already closed, where
    // isVisible() would be false either way.
    if (!m_elements->isHidden())
        GuiLib::writeDesignerSetting(dialogSizeKey, size());
}

void ForceQuitDialog::setXml(const QString &xml)
{
    // Before the first call m_xml holds no value and so equals no string, not even an empty one.
    // The first status is therefore shown in any case.
    if (m_xml == xml)
        return; // what the user has selected or closed stays
    m_xml = xml;
    m_reason->setText(xml.isEmpty() ? tr("%1 does not answer.").arg(ZECore::EnvManager::displayServerName())
                                    : tr("Service can not be stopped since some task are still active:"));
    m_elements->setHidden(xml.isEmpty());
    m_elements->clear();
    if (xml.isEmpty())
        return adjustSize();
    // Text that cannot be parsed, or has another root, leaves the tree empty under the sentence.
    const auto data = ZECore::XmlNode::parse(xml.toUtf8());
    if (!data || data->name != XMLKey::DATA)
        return;
    for (const ZECore::XmlNode &flow : data->children) {
        auto *row = new QTreeWidgetItem(m_elements, {flow.attribute(XMLKey::FLOWNAME)});
        // Has an effect only because the row already belongs to the tree.
        row->setFirstColumnSpanned(true);
        for (const ZECore::XmlNode &action : flow.children)
            new QTreeWidgetItem(row, {action.attribute(XMLKey::OBJECT),
                                      ZECore::LocalizeManager::instance().getModuleText(action.attribute(XMLKey::PLUGIN)),
                                      action.attribute(XMLKey::FILENAME)});
    }
    m_elements->expandAll();
}

} // namespace Pictora
