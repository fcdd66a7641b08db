#pragma once

#include <QTreeWidgetItem>

namespace Pictora {

// What a row of the flows pane holds and shows. A row without an id is a group.
enum FlowColumn { NameColumn, MarkerColumn };
enum FlowRole { IdRole = Qt::UserRole, MarkerRole, DescriptionRole, PlaceRole }; // the place among its group's rows

QString idOfRow(const QTreeWidgetItem *row);
bool isGroup(const QTreeWidgetItem *row);
QString markerOf(const QTreeWidgetItem &row); // of a group: the one that all its flows have
void setMarker(QTreeWidgetItem *row, const QString &marker);
void showMarker(QTreeWidgetItem *row, const QString &marker);

QStringList markerNames();    // translated; marker "03" is the fourth
QStringList flowStateOrder(); // a group shows the first of these that one of its flows is in
QIcon flowStateIcon(const QString &state);
QString flowToolTip(const QString &name, const QString &state, const QString &description);

} // namespace Pictora
