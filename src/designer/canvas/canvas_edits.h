#pragma once

#include "designer/canvas/flow_changes.h"

namespace Pictora {

class FlowView;

struct FieldChange
{
    QString field, value, editor; // the editor that made the value; empty: as before
};

// What users do to a flow, each one undo step. A flow that is not editable, or an edit without effect, leaves no step.
namespace edits {

QString addElement(FlowView &view, const QString &type, QPoint position, const FieldValues &values = {},
                   const QString &onConnection = {});
QString connectElements(FlowView &view, const QString &from, const QString &to); // the new connection
bool relocateConnection(FlowView &view, const QString &connection, bool destinationEnd, const QString &to, bool copy);
void bendConnections(FlowView &view, const QStringList &ids, int corneringFactor);

// Moved together; a single one without connections, dropped on a connection, is put into it.
void moveElements(FlowView &view, const QMap<QString, QPoint> &places, const QString &intoConnection = {});
void nudgeSelection(FlowView &view, QPoint by);            // keys: one step for all in a row
void alignSelection(FlowView &view, Qt::Orientation line); // Horizontal: in a row
void removeSelection(FlowView &view);
void resetSelection(FlowView &view);

void changeFields(FlowView &view, const QStringList &ids, const QList<FieldChange> &changes, const QString &history = {});
void renameObject(FlowView &view, const QString &id, const QString &name); // made fit for a folder, when it names one
void changeHeader(FlowView &view, const QString &field, const QString &value);
void chooseTrafficType(FlowView &view, const QString &newConnection, const QString &type); // still part of drawing it

} // namespace edits

// The connection into which the element could be put: one that its outline touches, whose ends fit. Empty: none.
QString connectionUnder(const ZECore::Flow &flow, const QString &element, const QStringList &touched);

} // namespace Pictora
