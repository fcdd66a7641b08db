#pragma once

#include "preflight/protocol/line_protocol.h"

#include <chrono>

// What the parameters mean, as far as all generations of the engine agree.
namespace preflight {

// Preflight profiles and action lists. The engine calls both "mutators".
enum class MutatorKind { Profile, ActionList };

// The key of a line that lists one of them: "Profile=" or "Action=".
QString listKeyOf(MutatorKind kind);

// How a parameter names a profile, an action list or a colour profile: "Path:<file>" or "Name:<display name>".
struct Reference
{
    enum Kind { None, Path, Name };

    static Reference parse(const QString &value);

    Kind kind = None;
    QString text;
};

// "Action1" up to "ActionCount", without those that name nothing.
QList<Reference> actionListsOf(Parameters &parameters);

// "enUS", "deDE" ...
QString languageCodeOf(const Parameters &parameters);

// The libraries' number for the unit: 1 for points, up to 5 for millimetres.
int unitCodeOf(const Parameters &parameters);

// The libraries' number for keeping or removing the document's history.
int historyCodeOf(const Parameters &parameters);

// How long to wait for the engine: the minutes of "Timeout" less a tenth, so that the helper can still tell why it gives up
// before the server does.
std::chrono::milliseconds waitingTimeOf(const Parameters &parameters);

bool wantsXmlReport(const Parameters &parameters);

// The middle of a report template's name: "Minimal" for "ServerReportMinimal.prefs".
QString reportStyleOf(const Parameters &parameters);

// "Resources/Velmora<generation>/ReportTemplates" beside the helper program.
QString reportTemplatesFolder(int generation);

} // namespace preflight
