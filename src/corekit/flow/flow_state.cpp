/*
 * Tells active flow states from idle ones and converts states to texts and back. Both conversions
 * search one table, so they agree.
 */
#include "corekit/flow/flow_state.h"

using namespace Qt::StringLiterals;

namespace ZECore {

// Undefined has no row, because it is what both searches fall back to. A new state without a row
// would be sent as "Undefined".
static constexpr std::pair<FlowState, QStringView> flowStateTexts[] = {
    {FlowState::Ready, u"Ready"},       {FlowState::Starting, u"Starting"},     {FlowState::Running, u"Running"},
    {FlowState::Stopping, u"Stopping"}, {FlowState::CheckedOut, u"CheckedOut"}, {FlowState::Waiting, u"Waiting"},
};

bool isActive(FlowState state)
{
    // Without a default branch, compilers can warn when a new state is not sorted in.
    switch (state) {
    case FlowState::Starting:
    case FlowState::Running:
    case FlowState::Stopping:
    case FlowState::Waiting:
        return true;
    case FlowState::Undefined:
    case FlowState::Ready:
    case FlowState::CheckedOut:
        break;
    }
    return false;
}

QString flowStateText(FlowState state)
{
    for (const auto &[known, text] : flowStateTexts) {
        if (known == state)
            return text.toString();
    }
    return u"Undefined"_s;
}

FlowState flowStateFromText(QStringView text)
{
    // Case counts: "running" gives Undefined.
    for (const auto &[state, known] : flowStateTexts) {
        if (known == text)
            return state;
    }
    return FlowState::Undefined;
}

} // namespace ZECore
