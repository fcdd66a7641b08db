#pragma once

#include "designer/canvas/shown_state.h"

#include <QTreeWidgetItem>

namespace Pictora {

// What a row of the flows pane holds and shows. A row without an id is a group.
enum FlowColumn { NameColumn, MarkerColumn };

// PlaceRole is the row's position in its group, in the user's own order.
enum FlowRole { IdRole = Qt::UserRole, MarkerRole, DescriptionRole, PlaceRole, StateRole, IconNameRole };

QString idOfRow(const QTreeWidgetItem *row);
bool isGroup(const QTreeWidgetItem *row);

// For a group, the marker that all its flows share.
QString markerOf(const QTreeWidgetItem &row);

void setMarker(QTreeWidgetItem *row, const QString &marker);
void showMarker(QTreeWidgetItem *row, const QString &marker);

// The translated names by number: marker "03" is the fourth.
QStringList markerNames();

ShownState stateOfRow(const QTreeWidgetItem &row);

// Sets the row's icon, if its state has changed.
void showState(QTreeWidgetItem &row, ShownState state);

QIcon flowStateIcon(ShownState state);
QString flowToolTip(const QString &name, ShownState state, const QString &description);

} // namespace Pictora
