#pragma once

#include "corekit/flow/path_field.h"
#include "corekit/tickets/ijt.h"
#include "supportkit/environment/framework_environment.h"

#include <QStringList>

#include <memory>

// Values of an element's or a connection's properties as scripts read them: worked out for the job, when there is one. A path
// that leads out of its folder is an exception.
inline QStringList checkedPaths(const ZECore::FlowObject &object, const QString &tag, const QStringList &values,
                                BaseFrameworkEnvironment &environment)
{
    for (const QString &value : values) {
        if (ZECore::leadsOutOfFolder(object.getField(tag), value)) {
            environment.throwException(QString::fromLatin1(ZECore::leadsOutText).arg(value));
            return {};
        }
    }
    return values;
}

inline QString propertyValue(const ZECore::FlowObject &object, const QString &tag, const std::shared_ptr<ZECore::IJT> &ticket,
                             BaseFrameworkEnvironment &environment)
{
    const QString value = object.getFieldAsString(tag, ticket.get(), &environment.log());
    return ticket ? checkedPaths(object, tag, {value}, environment).value(0) : value;
}

inline QStringList propertyValueList(const ZECore::FlowObject &object, const QString &tag,
                                     const std::shared_ptr<ZECore::IJT> &ticket, BaseFrameworkEnvironment &environment)
{
    const QStringList values = object.getFieldAsValues(tag, ticket.get(), &environment.log()).values;
    if (values == QStringList{QString()})
        return {};
    return ticket ? checkedPaths(object, tag, values, environment) : values;
}
