/*
 * Drives an outside application through a bridge process, with one JSON object a line in both
 * directions. createObject() starts the bridge and returns its first object; invoke() turns the
 * arguments into JSON, and ask() writes the question and reads lines until an answer or an error
 * comes, passing events to the handler meanwhile. All objects of a bridge share ownership of it,
 * and the last one to go ends the process. A stop request kills the process group, which also ends
 * the wait for an answer.
 */
#include "platform/automation.h"

#include "platform/installed_programs.h"
#include "platform/process.h"
#include "platform/process_group_guard.h"

#include <QFileInfo>
#include <QJsonArray>
#include <QJsonDocument>
#include <QJsonObject>

using namespace Qt::StringLiterals;

namespace platform {

namespace {

// What scripts see of any error in an outside application.
constexpr int generalFailure = int(0x80004005);
constexpr int startAttempts = 5;
constexpr int endingMilliseconds = 1000;
constexpr int applicationObject = 0;

// The running bridge; it lives as long as one of its objects.
class Bridge : public std::enable_shared_from_this<Bridge>
{
public:
    Bridge(QString progId, std::stop_token stop, AutomationEvents events)
        : m_progId(std::move(progId)), m_events(std::move(events)), m_stop(std::move(stop))
    {
    }
    ~Bridge();

    bool start(const QString &command);
    QVariant ask(QJsonObject question);
    QJsonValue toJson(const QVariant &value) const;

private:
    QJsonObject readLine();
    QVariant fromJson(const QJsonValue &value);
    [[noreturn]] void fail(const QString &description) const { throw AutomationError{generalFailure, m_progId, description}; }

    const QString m_progId;
    const AutomationEvents m_events;
    const std::stop_token m_stop;
    QProcess m_process;
    const ProcessGroupGuard m_guard{m_process};
    ProcessRef m_reference;
    std::optional<std::stop_callback<std::function<void()>>> m_killer;
};

class BridgeObject : public Dispatch
{
public:
    BridgeObject(std::shared_ptr<Bridge> bridge, int number) : m_bridge(std::move(bridge)), m_number(number) {}
    QVariant invoke(const QString &member, Access access, const QVariantList &arguments) override;
    const Bridge *bridge() const { return m_bridge.get(); }
    int number() const { return m_number; }

private:
    const std::shared_ptr<Bridge> m_bridge;
    const int m_number;
};

QVariant BridgeObject::invoke(const QString &member, Access access, const QVariantList &arguments)
{
    // All arguments are converted before anything is written, so one that cannot be passed on
    // leaves no question open.
    QJsonArray values;
    for (const QVariant &argument : arguments)
        values.append(m_bridge->toJson(argument));
    return m_bridge->ask({{u"on"_s, m_number}, {access == Set ? u"set"_s : u"call"_s, member}, {u"args"_s, values}});
}

Bridge::~Bridge()
{
    m_process.closeWriteChannel();
    constexpr int closingMilliseconds = 5000;
    // waitForFinished() also returns false for a process that is not running, so the state is
    // asked first.
    const bool hasEnded = m_process.state() == QProcess::NotRunning || m_process.waitForFinished(closingMilliseconds);
    // A bridge that ends in good order may leave its application running for the next job.
    if (!hasEnded || m_process.exitStatus() == QProcess::CrashExit || m_process.exitCode() != 0) {
        SystemProcess::killGroup(m_reference);
        m_process.waitForFinished();
    }
}

bool Bridge::start(const QString &command)
{
    // A path that exists is taken whole; splitCommand() would break it at its spaces.
    QStringList arguments = QFileInfo::exists(command) ? QStringList(command) : QProcess::splitCommand(command);
    if (arguments.isEmpty())
        return false;
    const QString program = arguments.takeFirst();
    if (!SystemProcess::repeatingStart(m_process, program, arguments << m_progId, startAttempts))
        return false;
    m_reference = SystemProcess::of(m_process);
    // Runs in the thread that requests the stop, or right here if that has happened already. It
    // holds a copy of the reference, so it needs nothing of m_process, which another thread may be
    // using.
    m_killer.emplace(m_stop, [process = m_reference] { SystemProcess::killGroup(process); });
    return true;
}

QVariant Bridge::ask(QJsonObject question)
{
    // Compact JSON holds no line breaks, so the one added here ends the question.
    m_process.write(QJsonDocument(question).toJson(QJsonDocument::Compact) + '\n');
    while (true) {
        const QJsonObject answer = readLine();
        if (answer.contains(u"event"_s)) {
            if (m_events)
                m_events(answer[u"event"_s].toString(), fromJson(answer[u"args"_s]).toList());
        } else if (answer.contains(u"error"_s)) {
            fail(answer[u"error"_s].toString());
        } else {
            // An object answer is passed whole, because fromJson() knows a handle by its "object"
            // key. An answer with neither key gives an invalid QVariant.
            return fromJson(answer.contains(u"object"_s) ? QJsonValue(answer) : answer[u"result"_s]);
        }
    }
}

QJsonObject Bridge::readLine()
{
    while (!m_process.canReadLine()) {
        // The last line may arrive together with the end of the process, so it is looked for once
        // more before giving up.
        if (m_process.waitForReadyRead(-1) || m_process.canReadLine())
            continue;
        // Asked first, since a killed bridge would otherwise look like an application that ended
        // by itself.
        if (m_stop.stop_requested())
            fail(u"Stopped"_s);
        const QString lastError = QString::fromUtf8(m_process.readAllStandardError()).trimmed().section(u'\n', -1);
        const bool hasEnded = m_process.state() == QProcess::NotRunning || m_process.waitForFinished(endingMilliseconds);
        throw AutomationError{generalFailure, m_progId, u"The application has ended. "_s + lastError,
                              hasEnded && wasToldToEndWithUs(m_process)};
    }
    const QByteArray line = m_process.readLine();
    const QJsonDocument answer = QJsonDocument::fromJson(line);
    if (!answer.isObject())
        fail(u"Not an answer: "_s + QString::fromUtf8(line).trimmed());
    return answer.object();
}

QJsonValue Bridge::toJson(const QVariant &value) const
{
    if (value.metaType() == QMetaType::fromType<DispatchPtr>()) {
        const auto object = std::dynamic_pointer_cast<BridgeObject>(value.value<DispatchPtr>());
        // A number means something only to the bridge that gave it: object 3 of another one would
        // be a different object here.
        if (!object || object->bridge() != this)
            fail(u"An object of another application cannot be passed on"_s);
        return QJsonObject{{u"object"_s, object->number()}};
    }
    // fromVariant() knows nothing of DispatchPtr, so lists are walked here, where objects inside
    // them are found too.
    if (value.typeId() != QMetaType::QVariantList)
        return QJsonValue::fromVariant(value);
    QJsonArray list;
    for (const QVariant &item : value.toList())
        list.append(toJson(item));
    return list;
}

QVariant Bridge::fromJson(const QJsonValue &value)
{
    // shared_from_this() needs a Bridge that a shared_ptr owns, as createObject() makes it.
    if (value.isObject() && value.toObject().contains(u"object"_s))
        return QVariant::fromValue(
            DispatchPtr(std::make_shared<BridgeObject>(shared_from_this(), value.toObject()[u"object"_s].toInt())));
    if (!value.isArray())
        return value.toVariant();
    QVariantList list;
    for (const QJsonValue &item : value.toArray())
        list.append(fromJson(item));
    return list;
}

} // namespace

DispatchPtr createObject(const QString &progId, std::stop_token stop, AutomationEvents events)
{
    const auto program = programForProgId(progId);
    const auto bridge = std::make_shared<Bridge>(progId, std::move(stop), std::move(events));
    if (!program || !bridge->start(program->bridge))
        return nullptr;
    return std::make_shared<BridgeObject>(bridge, applicationObject);
}

} // namespace platform
