#pragma once

#include <QVariant>

#include <functional>
#include <memory>
#include <stop_token>

// Outside applications as scripts know them: objects whose members are found by name while the script runs. The command that
// installed_programs.h names as the application's bridge is started with the ProgID as its last argument, reads one JSON
// object a line and answers with one. Object 0 is the application; answers may hand out others. Events come before an answer.
//
//     → {"on":0,"call":"Documents","args":[]}              ← {"object":1}
//     → {"on":1,"set":"Name","args":["a"]}                 ← {"result":null}
//     → {"on":0,"call":"DoJavaScript","args":["…"]}        ← {"event":"OnPercentDone","args":[40]}
//                                                          ← {"result":"<text>"}   or   {"error":"text"}
//
// The end of its input, when the last object is let go, tells a bridge to end.
namespace platform {

struct AutomationError // thrown by invoke, caught by the script engines
{
    int code;
    QString source, description;
};

class Dispatch // members by name, letter case ignored
{
public:
    enum Access { Call = 1, Set = 4 }; // Call also reads a property
    virtual ~Dispatch() = default;
    virtual QVariant invoke(const QString &member, Access access, const QVariantList &arguments) = 0;
};
using DispatchPtr = std::shared_ptr<Dispatch>; // travels inside QVariant
using AutomationEvents = std::function<void(const QString &event, const QVariantList &arguments)>;

// Null when nobody speaks for it. The object, and what it hands out, stay in the calling thread; events arrive there, inside
// invoke. A stop request ends the application with everything it started, and the call under way fails.
[[nodiscard]] DispatchPtr createObject(const QString &progId, std::stop_token stop = {}, AutomationEvents events = {});

// Speaks for a ProgID inside this process; no factory: no longer.
void registerAutomation(const QString &progId, std::function<DispatchPtr(AutomationEvents)> factory);

} // namespace platform
