#pragma once

#include "corekit/flow/flow.h"
#include "server/flows/finding.h"

class ToolRegistry;

// Makes a flow of another release one of ours: distinct ids, elements that exist here, fields as they are defined today.
class FlowRepair
{
public:
    FlowRepair(ZECore::Flow &, const ToolRegistry &, QList<Finding> &);
    void run();

private:
    void separateIds();
    void replaceOldTypes();
    void replaceElement(const ZECore::FlowObject &old);
    bool isReplaced(const ZECore::FlowObject &old);
    void renewConnections();
    void renewConnection(const ZECore::FlowObject &connection, const ZECore::FlowObject &source, bool hasOldFields);
    void checkPlaces();
    void updateAllFields();
    void report(const char *kind, const QString &text, const QStringList &arguments, const QString &objectId,
                const QString &field = {});

    ZECore::Flow &m_flow;
    const ToolRegistry &m_tools;
    QList<Finding> &m_findings;

    // Of the flow as it came.
    const int m_highestPriority;
};
