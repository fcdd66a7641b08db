#pragma once

#include <QString>

namespace ZECore {

class Flow;

// Gives a flow the new paths of what has moved from one data folder to another, and tells whether there were any. What others
// kept in the old one, such as hot folders, has stayed there.
bool followMovedData(Flow &flow, const QString &oldRoot, const QString &newRoot);

} // namespace ZECore
