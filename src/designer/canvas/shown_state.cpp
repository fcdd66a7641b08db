/*
 * Gives each ShownState its text and its icon name from one table.
 */
#include "designer/canvas/shown_state.h"

#include <QCoreApplication>

using namespace Qt::StringLiterals;

namespace Pictora {

namespace {

// The enum's value is the row number: Running is 3, so it takes the fourth row and gives "Running"
// and "states/running". A new state needs its row at the same position.
struct StateLook
{
    const char *text;
    const char *icon;
};

// In the order of ShownState.
constexpr StateLook stateLooks[] = {
    {QT_TRANSLATE_NOOP("Pictora::FlowView", "Invalid"), "invalid"},
    {QT_TRANSLATE_NOOP("Pictora::FlowView", "Waiting"), "waiting"},
    {QT_TRANSLATE_NOOP("Pictora::FlowView", "Starting"), "starting"},
    {QT_TRANSLATE_NOOP("Pictora::FlowView", "Running"), "running"},
    {QT_TRANSLATE_NOOP("Pictora::FlowView", "Stopping"), "stopping"},
    {QT_TRANSLATE_NOOP("Pictora::FlowView", "Locked"), "locked"},
    {QT_TRANSLATE_NOOP("Pictora::FlowView", "CheckedOut"), "inactive"},
    {QT_TRANSLATE_NOOP("Pictora::FlowView", "Ready"), "inactive"},
    {QT_TRANSLATE_NOOP("Pictora::FlowView", "Undefined"), "undefined"},
};

} // namespace

QString textOf(ShownState state)
{
    // The context must equal the one in QT_TRANSLATE_NOOP, or no translation is found and the
    // English text comes back.
    return QCoreApplication::translate("Pictora::FlowView", stateLooks[int(state)].text);
}

QString iconNameOf(ShownState state)
{
    return u"states/"_s + QLatin1StringView(stateLooks[int(state)].icon);
}

} // namespace Pictora
