#pragma once

#include "corekit/xml/xml_node.h"

#include <optional>

class QTreeWidgetItem;

namespace Pictora {

class FlowManager;

// The user's arrangement of the flows as XML: groups, their order, which are open and selected, and markers. It is kept in a
// file, and rows travel in the same form over the clipboard.
//
// Gives the one of the file. A file that cannot be read is set aside, and the user is told.
std::optional<ZECore::XmlNode> loadFlowLayout();

ZECore::XmlNode flowLayoutOf(const QTreeWidgetItem &root, const FlowManager &flows);

// Waits for the disk. Any thread, one at a time.
void saveFlowLayout(const ZECore::XmlNode &layout);

// Without any row yet.
ZECore::XmlNode emptyFlowLayout();

// True for the entry of a group, false for that of a flow.
bool isGroupEntry(const ZECore::XmlNode &entry);

// Adds the row with all that is in it.
void addToLayout(ZECore::XmlNode &node, const QTreeWidgetItem &row, const FlowManager &flows);

} // namespace Pictora
