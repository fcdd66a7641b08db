#pragma once

#include "scriptrunner/protocol/runner_message.h"

#include <QHash>
#include <QJSEngine>

namespace platform {
class MessageChannel;
}

// The server as the runner sees it. When the server has gone, sending and receiving end the runner.
class Server
{
public:
    explicit Server(platform::MessageChannel &channel) : m_channel(channel) {}

    void send(const RunnerMessage &message);
    RunnerMessage receive();

    // The names of the static functions, by class name.
    QVariantMap classes;

    // The replies to Describe, by type or class name.
    QHash<QString, QVariantMap> descriptions;

    // The types of the objects that the last script has used. The next one most likely uses them too.
    QStringList usualTypes;

private:
    platform::MessageChannel &m_channel;
};

// One script in an engine of its own.
class Session : public QObject
{
    Q_OBJECT
public:
    explicit Session(Server &server);
    ~Session() override;

    // Serves the server's requests until it says that the script is over.
    void run();

    // Ends the running request. A signal handler may call it.
    static void interrupt();

    // The next four functions are called by the stand-ins that scripts have for the server's objects. A target is the name of
    // a class, for its static functions, or an object.
    Q_INVOKABLE QJSValue construct(const QString &className, const QJSValue &arguments);
    Q_INVOKABLE QJSValue invoke(const QJSValue &target, const QString &member, const QJSValue &arguments);

    // The next lines of a File, with their ends; empty behind the last one.
    Q_INVOKABLE QJSValue readLines(const QJSValue &file);

    // The names of the parameter types of a class's static function.
    Q_INVOKABLE QJSValue staticParameters(const QString &className, const QString &function);

private:
    RunnerMessage answer(const RunnerMessage &request);
    RunnerMessage load(const QString &text, const QString &name);
    RunnerMessage evaluate(const QString &text, const QString &name, QJSValue &result);
    RunnerMessage call(const QString &name, const QVariantList &arguments);
    QJSValue findFunction(const QString &name);
    QJSValue lookUp(const QString &name);
    RunnerMessage done(const QJSValue &result);
    RunnerMessage failed(const QJSValue &thrown, int line = 0) const;

    QJSValue askServer(RunnerMessage::Kind kind, QVariantList items, const QJSValue &arguments);
    QJSValue throwError(const QString &message);
    const QVariantMap &describe(const QString &type, const QVariant &target);
    QJSValue toScript(const QVariant &value);
    QJSValue makeStandIn(const ObjectReference &reference);
    QJSValue makePrototype(const QString &type, const QVariantMap &members);

    Server &m_server;

    // The ids of the objects whose stand-ins the garbage collector has freed. It must outlive the engine.
    QVariantList m_released;

    QJSEngine m_engine;

    // The functions of the prelude.
    QJSValue m_prelude;

    // The prototypes of the stand-ins, by type.
    QHash<QString, QJSValue> m_prototypes;

    // Evaluates a text in the scope of the loaded script.
    QJSValue m_lookUp;

    QString m_scriptText;
};
