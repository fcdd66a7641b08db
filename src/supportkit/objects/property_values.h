#pragma once

#include "corekit/flow/flow_object.h"
#include "corekit/log/log_interface.h"
#include "corekit/tickets/ijt.h"

#include <QStringList>

#include <memory>

// Values of an element's or a connection's properties as scripts read them: worked out for the job, when there is one.
inline QString propertyValue(const ZECore::FlowObject &object, const QString &tag, const std::shared_ptr<ZECore::IJT> &ticket,
                             ZECore::ILogInterface &log)
{
    return object.getFieldAsString(tag, ticket.get(), &log);
}

inline QStringList propertyValueList(const ZECore::FlowObject &object, const QString &tag,
                                     const std::shared_ptr<ZECore::IJT> &ticket, ZECore::ILogInterface &log)
{
    const QStringList values = object.getFieldAsValues(tag, ticket.get(), &log).values;
    return values == QStringList{QString()} ? QStringList() : values;
}
