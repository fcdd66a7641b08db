/*
 * Gives the rows of the flows list their order, markers, state icons and tool tips. What a row
 * knows is item data under NameColumn: numberPlaces() writes the place that rowsOf() and operator<
 * read, setMarker() the marker for markerOf(), and showState() the state from which
 * FlowRow::data() builds its texts on demand. A row is a group as long as its id is empty, so a
 * flow's row needs its id before isGroup() is asked.
 */
#include "designer/flows/flow_row.h"

#include "designer/widgets/icons.h"
#include "designer/widgets/name_order.h"

#include <QCoreApplication>
#include <QHeaderView>
#include <QTreeWidget>

using namespace Qt::StringLiterals;

namespace Pictora {

namespace {

// The index is the marker's number: "04" shows "25% complete". An entry inserted in the middle
// would rename the markers already stored.
const char *const markers[] = {
    QT_TRANSLATE_NOOP("Pictora::FlowPane", "Priority 1"),   QT_TRANSLATE_NOOP("Pictora::FlowPane", "Priority 2"),
    QT_TRANSLATE_NOOP("Pictora::FlowPane", "Priority 3"),   QT_TRANSLATE_NOOP("Pictora::FlowPane", "Priority 4"),
    QT_TRANSLATE_NOOP("Pictora::FlowPane", "25% complete"), QT_TRANSLATE_NOOP("Pictora::FlowPane", "50% complete"),
    QT_TRANSLATE_NOOP("Pictora::FlowPane", "75% complete"), QT_TRANSLATE_NOOP("Pictora::FlowPane", "100% complete"),
    QT_TRANSLATE_NOOP("Pictora::FlowPane", "Up arrow"),     QT_TRANSLATE_NOOP("Pictora::FlowPane", "Down arrow"),
    QT_TRANSLATE_NOOP("Pictora::FlowPane", "Left arrow"),   QT_TRANSLATE_NOOP("Pictora::FlowPane", "Right arrow"),
    QT_TRANSLATE_NOOP("Pictora::FlowPane", "Red flag"),     QT_TRANSLATE_NOOP("Pictora::FlowPane", "Green flag"),
    QT_TRANSLATE_NOOP("Pictora::FlowPane", "Blue flag"),    QT_TRANSLATE_NOOP("Pictora::FlowPane", "Black flag")};

int placeOf(const QTreeWidgetItem &row)
{
    return row.data(NameColumn, PlaceRole).toInt();
}

} // namespace

QVariant FlowRow::data(int column, int role) const
{
    if (column == NameColumn && role == Qt::AccessibleDescriptionRole)
        return textOf(stateOfRow(*this));
    if (column != NameColumn || role != Qt::ToolTipRole)
        return QTreeWidgetItem::data(column, role);
    // data() calls itself with DescriptionRole here, which goes straight to the base class above,
    // so the recursion ends after one step.
    return flowToolTip(text(NameColumn), stateOfRow(*this), data(NameColumn, DescriptionRole).toString());
}

bool FlowRow::operator<(const QTreeWidgetItem &other) const
{
    // Needs a row that is in a tree, since treeWidget() is null otherwise.
    switch (treeWidget()->header()->sortIndicatorSection()) {
    case NameColumn:
        return GuiLib::nameOrder().compare(text(NameColumn), other.text(NameColumn)) < 0;
    case MarkerColumn:
        return markerOf(*this) < markerOf(other);
    default:
        return placeOf(*this) < placeOf(other);
    }
}

QList<QTreeWidgetItem *> rowsOf(const QTreeWidgetItem &group)
{
    QList<QTreeWidgetItem *> rows;
    for (int i = 0; i < group.childCount(); ++i)
        rows << group.child(i);
    // Rows with places 2, 0, 1 come out as 0, 1, 2. Equal places keep the order shown, because the
    // sort is stable.
    std::stable_sort(rows.begin(), rows.end(),
                     [](const QTreeWidgetItem *one, const QTreeWidgetItem *other) { return placeOf(*one) < placeOf(*other); });
    return rows;
}

void numberPlaces(const QList<QTreeWidgetItem *> &rows)
{
    for (int i = 0; i < rows.size(); ++i)
        rows[i]->setData(NameColumn, PlaceRole, i);
}

QString idOfRow(const QTreeWidgetItem *row)
{
    return row ? row->data(NameColumn, IdRole).toString() : QString();
}

bool isGroup(const QTreeWidgetItem *row)
{
    // Null is neither a group nor a flow, though idOfRow() gives an empty id for it.
    return row && idOfRow(row).isEmpty();
}

// Works through nested groups: children "03" and "03" give "03", but "03" and "05", or "03" and
// none, give an empty marker. A group without children answers with its own stored marker.
QString markerOf(const QTreeWidgetItem &row)
{
    if (!isGroup(&row) || !row.childCount())
        return row.data(NameColumn, MarkerRole).toString();
    const QString first = markerOf(*row.child(0));
    for (int i = 1; i < row.childCount(); ++i)
        if (markerOf(*row.child(i)) != first)
            return {};
    return first;
}

// Changes only what is seen, not MarkerRole, so a group can show a derived marker without storing
// it.
void showMarker(QTreeWidgetItem *row, const QString &marker)
{
    row->setIcon(MarkerColumn, marker.isEmpty() ? QIcon() : GuiLib::icon(u"markers/"_s + marker));
    row->setToolTip(MarkerColumn, marker.isEmpty() ? QString() : markerNames().value(marker.toInt()));
}

void setMarker(QTreeWidgetItem *row, const QString &marker)
{
    row->setData(NameColumn, MarkerRole, marker);
    showMarker(row, marker);
}

QStringList markerNames()
{
    QStringList names;
    for (const char *name : markers)
        names << QCoreApplication::translate("Pictora::FlowPane", name);
    return names;
}

ShownState stateOfRow(const QTreeWidgetItem &row)
{
    return ShownState(row.data(NameColumn, StateRole).toInt());
}

void showState(QTreeWidgetItem &row, ShownState state)
{
    row.setData(NameColumn, StateRole, int(state));
    const QString name = isGroup(&row) && !row.childCount() ? u"folder"_s : iconNameOf(state);
    // Compares icon names, not states, because a group that gets its first row may need another
    // icon for the same state.
    if (row.data(NameColumn, IconNameRole) == name)
        return;
    row.setData(NameColumn, IconNameRole, name);
    row.setIcon(NameColumn, GuiLib::icon(name));
}

QIcon flowStateIcon(ShownState state)
{
    return GuiLib::icon(iconNameOf(state));
}

QString flowToolTip(const QString &name, ShownState state, const QString &description)
{
    // Escapes before it inserts the line breaks, which would otherwise be escaped, too.
    const QString more =
        description.isEmpty() ? QString() : u"<br><br>"_s + description.toHtmlEscaped().replace(u'\n', u"<br>"_s);
    // One arg() call fills the three places in a single pass, so a "%2" within a name stays as it
    // is.
    return u"<b>%1</b> <i>(%2)</i>%3"_s.arg(name.toHtmlEscaped(), textOf(state), more);
}

} // namespace Pictora
