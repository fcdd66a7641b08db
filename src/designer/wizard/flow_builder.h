#pragma once

#include "corekit/flow/flow.h"

#include <QMap>
#include <QPoint>

namespace Pictora {

// Makes a flow, an element or a connection a line.
class FlowBuilder
{
public:
    // Values by their tags. Value documents are recognised.
    using Fields = QMap<QString, QString>;

    explicit FlowBuilder(const QString &flowName);
    ZECore::FlowObject add(const QString &type, QPoint position, const Fields &fields = {});
    ZECore::FlowObject connect(const ZECore::FlowObject &from, const ZECore::FlowObject &to, const Fields &fields = {});
    std::shared_ptr<ZECore::Flow> flow() const { return m_flow; }

private:
    std::shared_ptr<ZECore::Flow> m_flow;
};

} // namespace Pictora
