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

// Thrown by Dispatch::invoke(), and caught by the script engines.
struct AutomationError
{
    int code;
    QString source;
    QString description;

    // The application was told to end together with this program, as when the machine is shut down.
    bool hasEndedWithUs = false;
};

// An object whose members are found by name. Letter case is ignored.
class Dispatch
{
public:
    // Call also reads a property.
    enum Access { Call = 1, Set = 4 };

    virtual ~Dispatch() = default;
    virtual QVariant invoke(const QString &member, Access access, const QVariantList &arguments) = 0;
};

// Objects travel inside a QVariant in this form.
using DispatchPtr = std::shared_ptr<Dispatch>;
using AutomationEvents = std::function<void(const QString &event, const QVariantList &arguments)>;

// Starts the application, or returns null when no bridge is recorded for the ProgID. The object, and what it hands out, stay in
// the calling thread; events arrive there, inside invoke(). A stop request ends the application with everything it started, and
// the call under way fails.
[[nodiscard]] DispatchPtr createObject(const QString &progId, std::stop_token stop = {}, AutomationEvents events = {});

} // namespace platform
