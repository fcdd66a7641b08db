#pragma once

#include <QString>

namespace Pictora {

// A flow's state as the user sees it. A group of flows shows the first of these that one of its flows is in.
enum class ShownState { Invalid, Waiting, Starting, Running, Stopping, Locked, CheckedOut, Ready, Undefined };

// In the user's language.
QString textOf(ShownState state);

QString iconNameOf(ShownState state);

} // namespace Pictora
