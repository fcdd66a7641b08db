/*
 * Stores the arrangement of the flows pane as an XML tree in one file below the application data
 * path, and reads it back. A tree is built from the rows top down: flowLayoutOf() makes an empty
 * root, and addToLayout() adds an entry for each row and calls itself for the rows inside a group.
 * Apart from that file the functions share no state, so a tree can be built and saved at different
 * times.
 */
#include "designer/flows/flow_layout.h"

#include "designer/flows/flow_manager.h"
#include "designer/flows/flow_row.h"
#include "designer/flows/flow_tree.h"
#include "designer/widgets/dialogs.h"
#include "env/env_manager.h"
#include "env/xml_key.h"
#include "env/xml_values.h"

#include <QFileInfo>

using namespace Qt::StringLiterals;
using ZECore::XMLKey;
using ZECore::XmlNode;
using ZECore::XMLValues;

namespace Pictora {

namespace {

QString layoutFile()
{
    return ZECore::EnvManager::applicationDataPath() + u"/flowsPaneLayout.xml"_s;
}

QString yesOrNo(bool value)
{
    return value ? XMLValues::YES : XMLValues::NO;
}

} // namespace

std::optional<XmlNode> loadFlowLayout()
{
    const bool isStored = QFileInfo::exists(layoutFile()); // It may be stored for the first time just now.
    const auto layout = XmlNode::load(layoutFile());
    // The next save would overwrite the groups that may still be rescued from it.
    if (const QString aside = layoutFile() + u".damaged"_s; !layout && isStored) {
        // QFile::rename() does not overwrite an existing file, so an older rescued copy has to go
        // first.
        QFile::remove(aside);
        if (QFile::rename(layoutFile(), aside))
            GuiLib::tell(
                FlowTree::tr("Flows"),
                FlowTree::tr("The groups and markers of the flows cannot be read. Their file is kept as '%1'.").arg(aside));
    }
    return layout;
}

XmlNode emptyFlowLayout()
{
    return {XMLKey::FP_FLOWSPANELAYOUT};
}

bool isGroupEntry(const XmlNode &entry)
{
    return entry.name == XMLKey::FP_GROUP;
}

XmlNode flowLayoutOf(const QTreeWidgetItem &root, const FlowManager &flows)
{
    XmlNode layout = emptyFlowLayout();
    for (const QTreeWidgetItem *row : rowsOf(root))
        addToLayout(layout, *row, flows);
    return layout;
}

void saveFlowLayout(const XmlNode &layout)
{
    if (!layout.save(layoutFile()))
        qWarning("The arrangement of the flows cannot be stored");
}

void addToLayout(XmlNode &node, const QTreeWidgetItem &row, const FlowManager &flows)
{
    const bool isGroup = Pictora::isGroup(&row);
    // This stays a reference into the tree; the inner rows below are added to the entry itself,
    // not to its parent.
    XmlNode &entry = node.add(isGroup ? XMLKey::FP_GROUP : XMLKey::FP_FLOW, idOfRow(&row));
    if (isGroup)
        entry.setAttribute(XMLKey::NAME, row.text(NameColumn)).setAttribute(XMLKey::FP_EXPANDED, yesOrNo(row.isExpanded()));
    entry.setAttribute(XMLKey::FP_SELECTED, yesOrNo(row.isSelected()));
    if (isGroup) {
        entry.setAttribute(XMLKey::DESCRIPTION, row.data(NameColumn, DescriptionRole).toString());
        // A group with two flows thus becomes one group entry with two flow entries inside, and
        // deeper groups nest the same way.
        for (const QTreeWidgetItem *inner : rowsOf(row))
            addToLayout(entry, *inner, flows);
    } else {
        // The manager may not know the flow of a row; it is then written as not running.
        const FlowView *view = flows.flow(idOfRow(&row));
        entry.setAttribute(XMLKey::RUNNING, yesOrNo(view && view->state() == ZECore::FlowState::Running));
        entry.setAttribute(XMLKey::FP_MARKER, row.data(NameColumn, MarkerRole).toString());
    }
}

} // namespace Pictora
