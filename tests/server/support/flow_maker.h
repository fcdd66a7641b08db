#pragma once

#include "corekit/flow/flow.h"

#include <QString>

using Fields = QList<std::pair<QString, QString>>; // names and values
void setFields(ZECore::FlowObject, const Fields &);

// Changes an element of a stored flow, as a designer does while the flow is stopped.
bool changeStoredFlow(const QString &file, const QString &elementName, const Fields &);

// Flows for tests, made from the definitions of their elements as the designer makes them.
class FlowMaker
{
public:
    FlowMaker(const QString &id, const QString &name);
    ZECore::FlowObject element(const QString &type, const QString &name, const QString &folder = {});
    ZECore::FlowObject folder(const QString &name, const QString &path); // the folder is made
    ZECore::FlowObject connect(const ZECore::FlowObject &from, const ZECore::FlowObject &to,
                               const QString &type = QStringLiteral("Filter"));
    ZECore::Flow &flow() { return *m_flow; }
    bool save(const QString &flowsFolder) const;

private:
    std::shared_ptr<ZECore::Flow> m_flow;
};
