#pragma once

#include "corekit/flow/flow.h"
#include "corekit/xml/xml_node.h"

#include <QMap>
#include <QStringList>

#include <condition_variable>
#include <memory>
#include <mutex>

class SoapListener;
struct soap;

struct StandInAnswer // to a flow that was sent
{

    // When there are remarks, nothing was stored.
    QString flowXml;
    QString remarks;
};

// A small server for the designer: its service and the watchdog's on the installation's sockets, flows in memory, folders on
// disk. It moves no jobs. It can be told to delay, refuse or swallow an operation, and records what was asked. Any thread.
class StandIn
{
public:
    explicit StandIn(const QList<std::shared_ptr<ZECore::Flow>> &flows = {});
    ~StandIn();

    // Closes the sockets, like a server that was killed.
    void stopListening();

    void listenAgain();

    // Trouble, until heal(). Operations by their names on the wire: "SubmitFlow", "Ping".
    void delay(const QString &operation, int milliseconds);

    // The call is taken and never answered.
    void swallow(const QString &operation);

    void refuse(const QString &operation, const QString &elementName = {}, const QString &field = {}, const QString &reason = {});
    void heal();

    // All calls so far with their arguments, as in "StopFlow 12".
    QStringList asked() const;

    // How often that operation was called.
    int timesAsked(const QString &operation) const;

    bool wasAsked(const QString &call) const;

    ZECore::FlowPtr flow(const QString &id) const;
    QString state(const QString &id) const;
    void setState(const QString &id, const QString &state);

    // Sets the answer of an operation that gives a text.
    void setAnswer(const QString &operation, const QString &text);

    // For the services' functions.

    // Records the call. False when it is to be refused.
    bool admit(const QString &operation, const QStringList &arguments);

    QString answer(const QString &operation) const;
    QStringList flowIds() const;
    QString uniqueId();
    void start(const QString &id);

    // Changes nothing unless the flow is running.
    void stop(const QString &id);

    bool remove(const QString &id);
    bool hold(const QString &xml);
    StandInAnswer submit(const QString &operation, const QString &xml, bool validate);
    QString exportFlow(const QString &id, const QString &path) const;
    StandInAnswer import(const QString &path);
    QString takeRequests(const QString &xml);
    QString requestStates(const QStringList &ids) const;

private:
    struct Trouble
    {
        int delay = 0;
        bool swallowed = false;
        bool refused = false;
        QString elementName;
        QString field;
        QString reason;
    };
    struct Kept
    {
        ZECore::FlowPtr flow;
        QString state = QStringLiteral("Ready");

        // How long "Starting" and "Stopping" last.
        int asksUntilSettled = 0;
    };
    void makeFolders(ZECore::Flow &flow) const;
    QString reasonsAgainst(const QString &operation, const ZECore::Flow &flow, bool validate) const;
    ZECore::XmlNode carryOut(const ZECore::XmlNode &request);
    Trouble troubleOf(const QString &operation) const;

    mutable std::mutex m_mutex;
    mutable std::condition_variable m_changed;
    mutable QMap<QString, Kept> m_flows;
    QMap<QString, Trouble> m_trouble;
    QMap<QString, QString> m_answers;
    QMap<QString, ZECore::XmlNode> m_requests;
    QStringList m_asked;
    int m_lastId = 0;
    bool m_ending = false;
    std::unique_ptr<SoapListener> m_designerService;
    std::unique_ptr<SoapListener> m_watchdogService;
};
