#pragma once

#include "corekit/flow/flow.h"

#include <QMap>
#include <QPoint>

namespace Pictora {

// Changes to a flow that is being edited. Fields that go together move together: names are told apart, a folder strips the
// unique names while nothing leaves it, the lights of a connection fit what it carries.
using FieldValues = QMap<QString, QString>;

// The value of a "Path" field that the server chooses.
inline const QString automanaged = QStringLiteral("#automanaged#");

ZECore::FlowObject placeElement(ZECore::Flow &flow, const QString &type, QPoint position, const FieldValues &values = {});

// A folder whose path the server chooses never gets a number for the second time.
QString nameForNew(ZECore::Flow &flow, const ZECore::FlowObject &element);

// Over a new folder in the middle when `withFolder`; the connection that ends at `to`.
ZECore::FlowObject joinElements(ZECore::Flow &flow, const QString &from, const QString &to, bool withFolder = false);

// Removing an element removes its connections too.
void removeObjects(ZECore::Flow &flow, const QStringList &ids);

void insertElement(ZECore::Flow &flow, const QString &element, const QString &connection);
void leadTo(ZECore::Flow &flow, const QString &connection, bool destinationEnd, const QString &element, bool withFolder);
ZECore::FlowObject copyConnection(ZECore::Flow &flow, const QString &connection, bool destinationEnd, const QString &element,
                                  bool withFolder);
void resetToDefinition(ZECore::Flow &flow, const QString &id);

// One field of one object, as a user sets it: the editor that made the value goes with it.
void changeField(ZECore::Flow &flow, const QString &id, const QString &field, const QString &value, const QString &editor);

// The connections that can only be held together with this one, itself included.
QStringList heldTogether(const ZECore::Flow &flow, const QString &connection);

// Under a new id.
ZECore::FlowObject addCopy(ZECore::Flow &flow, const ZECore::FlowObject &object);

// Makes a copy an element of its own: it has processed nothing yet.
void forgetPast(const ZECore::FlowObject &copy);

QPoint positionOf(const ZECore::FlowObject &element);
void setPosition(ZECore::FlowObject element, QPoint position);

} // namespace Pictora
