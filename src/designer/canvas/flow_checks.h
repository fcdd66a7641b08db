#pragma once

#include "corekit/flow/flow.h"

#include <QMap>
#include <QStringList>

namespace Pictora {

// What is wrong with a flow, as the server last told.
struct FlowValidator
{
    bool accepted = true;
    QStringList objectIds, messages, fatalMessages;
    QMap<QString, QString> fieldMessages; // "3_Path"

    static FlowValidator fromXml(const QString &resultXml);
};

// What can be said without the server: fields that are missing or wrong, connections that are missing, choices that do nothing.
struct FlowObjectChecker
{
    static QMap<QString, QString>
    validateElement(const ZECore::FlowObject &object); // field: what is wrong; "" for the element itself
};

} // namespace Pictora
