#pragma once

#include "corekit/flow/flow.h"

#include <QMap>
#include <QStringList>

namespace Pictora {

// What is wrong with a flow, as the server last told.
struct FlowValidator
{
    bool accepted = true;
    QStringList objectIds, messages, fatalMessages; // messages are about the flow as a whole
    QMap<QString, QString> fieldMessages;           // "3_Path"; about an object as a whole: "3_Type"

    static FlowValidator fromXml(const QString &resultXml);
    void forgetChanged(const ZECore::Flow &before, const ZECore::Flow &after); // what was said about it no longer holds
    QMap<QString, QString> messagesOf(const QString &objectId) const;          // by field
};

// What can be said without the server: fields that are missing or wrong, connections that are missing, choices that do
// nothing. Field: what is wrong; under "Type" what concerns the whole object.
struct FlowObjectChecker
{
    static QMap<QString, QString> validateElement(const ZECore::FlowObject &object);
};

// For tool tips: all that is wrong with an object, in the words of both; empty when all is well.
QString warningText(const ZECore::FlowObject &object, const FlowValidator &validator);

} // namespace Pictora
