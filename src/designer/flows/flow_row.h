#pragma once

#include "designer/canvas/shown_state.h"

#include <QTreeWidgetItem>

namespace Pictora {

// What a row of the flows pane holds and shows. A row without an id is a group.
enum FlowColumn { NameColumn, MarkerColumn };

// PlaceRole is the row's position in its group, in the user's own order.
enum FlowRole { IdRole = Qt::UserRole, MarkerRole, DescriptionRole, PlaceRole, StateRole, IconNameRole };

// Sorts as the header says: by name, "Flow 2" before "Flow 10"; by marker; else as the user has arranged the rows.
class FlowRow : public QTreeWidgetItem
{
public:
    using QTreeWidgetItem::QTreeWidgetItem;

    // The tool tip is made when it is asked for.
    QVariant data(int column, int role) const override;

    bool operator<(const QTreeWidgetItem &other) const override;
};

// The rows of a group in the user's own order, whatever order is shown.
QList<QTreeWidgetItem *> rowsOf(const QTreeWidgetItem &group);

// Makes this the user's own order of a group's rows.
void numberPlaces(const QList<QTreeWidgetItem *> &rows);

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
