#pragma once

#include "corekit/xml/xml_node.h"
#include "server/support/flow_maker.h"
#include "server/support/server_process.h"

// A server with one flow around one element, and what tests ask of it.
class FlowBench
{
public:
    explicit FlowBench(const QMap<QString, QString> &preferences = {});

    // Builds "In -> element -> Out", leaving out a folder that the element cannot be connected to. An element that keeps jobs
    // gets Out as its own folder.
    ZECore::FlowObject build(const QString &type, const Fields &fields = {});

    // Stores the flow and starts the server with it.
    void start();

    QString in() const { return server.root() + "/in"; }
    QString out() const { return server.root() + "/out"; }
    QStringList results() const;
    QStringList contents() const; // of the results, in order
    QStringList problemFiles() const;

    // Waits until the files below Out are these, and fails the test if they never are.
    void expectResults(const QStringList &files) const;

    // Waits for an item on the dashboard, and returns the first.
    ZECore::XmlNode dashboardItem() const;

    ZECore::XmlNode dashboard() const;
    bool retry(const QString &itemId) const;

    ServerProcess server;
    FlowMaker maker{"1", "Bench"};
};
