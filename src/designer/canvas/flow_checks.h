#pragma once

#include "corekit/flow/flow.h"

#include <QMap>
#include <QStringList>

namespace Pictora {

// What is wrong with a flow, as the server last told.
struct FlowValidator
{
    bool accepted = true;

    // The objects with a problem, and the messages about the flow as a whole.
    QStringList objectIds;
    QStringList messages;
    QStringList fatalMessages;

    // Keyed by object and field, as "3_Path". "3_Type" is about the object as a whole.
    QMap<QString, QString> fieldMessages;

    static FlowValidator fromXml(const QString &resultXml);

    // Drops the messages about objects and fields that differ between the two flows.
    void forgetChanged(const ZECore::Flow &before, const ZECore::Flow &after);

    // Marks these fields of an object as not valid, and no others. What the server has said stays.
    void setRefusedFields(const QString &objectId, const QStringList &fields);

    // The messages about one object, by field.
    QMap<QString, QString> messagesOf(const QString &objectId) const;
};

// What can be said without the server: fields that are missing or wrong, connections that are missing, choices that do
// nothing. Field: what is wrong; under "Type" what concerns the whole object.
struct FlowObjectChecker
{
    static QMap<QString, QString> validateElement(const ZECore::FlowObject &object);
};

// True unless the value is empty or, where one chooses between yes and no, "No".
bool isFilled(const ZECore::FlowObjectField &field);

// What to call a field that is missing or not valid. Where one of several fields must be filled, the first stands for them all,
// as "To or Copy to", and the others have no label.
QString labelToFillIn(const ZECore::FlowObject &object, const ZECore::FlowObjectField &field);

// What the validator has against a flow, a line for each problem, with the names of element and field.
QStringList problemLines(const ZECore::Flow &flow, const FlowValidator &validator);

// For tool tips: all that is wrong with an object, in the words of both; empty when all is well.
QString warningText(const ZECore::FlowObject &object, const FlowValidator &validator);

} // namespace Pictora
