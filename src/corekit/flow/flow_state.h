#pragma once

#include <QString>

namespace ZECore {

// Where a flow is in its life. Remote clients receive the numbers of the first states, the designer receives the texts.
enum class FlowState {
    // The designer's state for a flow about which the server has not answered. The server never reports it.
    Undefined = 0,
    Ready = 1,
    Starting = 2,
    Running = 3,
    Stopping = 4,
    // The flow is being edited, and the server does not have this version yet.
    CheckedOut = 5,
    // The flow is to run, and starts by itself as soon as its folders and applications can be reached and there is disk space.
    Waiting = 6
};

// False when only its users start the flow again.
bool isActive(FlowState state);

// The name of the enumerator, which is how the state travels between server and designer.
QString flowStateText(FlowState state);

// The reverse of flowStateText. Any other text gives Undefined.
FlowState flowStateFromText(QStringView text);

} // namespace ZECore
