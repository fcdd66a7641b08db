#pragma once

#include "designer/canvas/flow_changes.h"

namespace Pictora {

class FlowView;

struct FieldChange
{
    QString field;
    QString value;

    // The editor that made the value. Empty keeps the present one.
    QString editor;
};

// What users do to a flow, each one undo step. A flow that is not editable, or an edit without effect, leaves no step.
namespace edits {

QString addElement(FlowView &view, const QString &type, QPoint position, const FieldValues &values = {},
                   const QString &onConnection = {});

// Returns the id of the new connection.
QString connectElements(FlowView &view, const QString &from, const QString &to);

bool relocateConnection(FlowView &view, const QString &connection, bool destinationEnd, const QString &to, bool copy);
void bendConnections(FlowView &view, const QStringList &ids, int corneringFactor);

// Moved together; a single one without connections, dropped on a connection, is put into it.
void moveElements(FlowView &view, const QMap<QString, QPoint> &places, const QString &intoConnection = {});

// Moves the selection by key. Consecutive moves are one undo step. False when nothing can be moved.
bool nudgeSelection(FlowView &view, QPoint by);

// Qt::Horizontal puts the elements in a row, Qt::Vertical in a column.
void alignSelection(FlowView &view, Qt::Orientation line);

void removeSelection(FlowView &view);
void resetSelection(FlowView &view);

void changeFields(FlowView &view, const QStringList &ids, const QList<FieldChange> &changes, const QString &history = {});

// A name that also names a folder is made valid for the file system.
void renameObject(FlowView &view, const QString &id, const QString &name);

void changeHeader(FlowView &view, const QString &field, const QString &value);

// Joins the undo step that drew the connection.
void chooseTrafficType(FlowView &view, const QString &newConnection, const QString &type);

} // namespace edits

// The connection into which the element could be put: one that its outline touches, whose ends fit. Empty: none.
QString connectionUnder(const ZECore::Flow &flow, const QString &element, const QStringList &touched);

} // namespace Pictora
