#pragma once

#include "corekit/flow/flow.h"

#include <QMap>
#include <QPoint>

namespace Pictora {

// Builds a flow in code, with one call for each element and connection.
class FlowBuilder
{
public:
    // Values by their tags. Value documents are recognised.
    using Fields = QMap<QString, QString>;

    explicit FlowBuilder(const QString &flowName);

    ZECore::FlowObject add(ZECore::ElementType type, QPoint position, const Fields &fields = {});

    // For the types that plug-ins and script packages bring.
    ZECore::FlowObject add(const QString &type, QPoint position, const Fields &fields = {});

    // The connection is of the type that leaves `from`.
    ZECore::FlowObject connect(const ZECore::FlowObject &from, const ZECore::FlowObject &to, const Fields &fields = {});

    std::shared_ptr<ZECore::Flow> flow() const { return m_flow; }

private:
    std::shared_ptr<ZECore::Flow> m_flow;
};

} // namespace Pictora
