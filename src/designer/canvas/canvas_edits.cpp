/*
 * Turns user actions on the canvas into changes of the flow that can be undone. Most functions
 * follow one path: they check the action against the flow that the view shows, open a FlowEdit
 * with a name for the history, change the flow of that edit and commit. Checks that fail before
 * the FlowEdit is made return without touching the history. Steps that belong together are merged
 * through a common key, and field changes from several callers meet in changeFields().
 */
#include "designer/canvas/canvas_edits.h"

#include "corekit/files/file_handler.h"
#include "corekit/text/name_text.h"
#include "designer/canvas/connection_rules.h"
#include "designer/canvas/flow_edit.h"
#include "designer/elements/new_objects.h"
#include "designer/widgets/dialogs.h"
#include "env/xml_key.h"

#include <QCoreApplication>

using namespace Qt::StringLiterals;
using ZECore::Flow;
using ZECore::FlowObject;
using ZECore::XMLKey;

namespace Pictora {

namespace {

// Gives the free functions below a translation context. Translations are looked up by this context
// and the text, so changing either loses them.
struct History
{
    Q_DECLARE_TR_FUNCTIONS(Pictora::FlowEdit)
};

// The selection can hold connections as well; they have no position of their own to move or align,
// so they are dropped.
QStringList selectedElements(const FlowView &view)
{
    QStringList ids = view.selectedIds();
    ids.removeIf([&](const QString &id) { return !isElement(view.flow()->getFlowObject(id)); });
    return ids;
}

// The merge key shared by connectElements() and chooseTrafficType(). Both must build it from the
// same id, or drawing a connection and choosing its type become two undo steps.
QString drawingOf(const QString &connection)
{
    return u"new "_s + connection;
}

} // namespace

QString edits::addElement(FlowView &view, const QString &type, QPoint position, const FieldValues &values,
                          const QString &onConnection)
{
    FlowEdit edit(view, History::tr("Add Flow Element"));
    const QString id = placeElement(edit.flow(), type, position, values).getId();
    // Runs after the element has been placed, because the rules need to find it in the edited
    // flow. When it does not fit, it stays where it is, unconnected.
    if (!onConnection.isEmpty() && !connectionUnder(edit.flow(), id, {onConnection}).isEmpty())
        insertElement(edit.flow(), id, onConnection);
    edit.select({id});
    return edit.commit() ? id : QString();
}

QString edits::connectElements(FlowView &view, const QString &from, const QString &to)
{
    const Allowed allowed = ConnectionRules::canConnect(*view.flow(), from, to);
    // Two separate questions: whether these two ends go together, and whether the source takes one
    // more connection at all.
    if (allowed == Allowed::No || !ConnectionRules::acceptsOutgoingConnection(*view.flow(), from))
        return {};
    const bool withFolder = allowed == Allowed::WithFolder;
    FlowEdit edit(view, withFolder ? History::tr("Add Extend Connection") : History::tr("Add Connection"));
    const QString id = joinElements(edit.flow(), from, to, withFolder).getId();
    edit.select({id});
    // The key contains the id of the new connection, so it can be set only after joinElements().
    edit.mergeAs(drawingOf(id));
    return edit.commit() ? id : QString();
}

bool edits::relocateConnection(FlowView &view, const QString &connection, bool destinationEnd, const QString &to, bool copy)
{
    const Allowed allowed = ConnectionRules::canRelocate(*view.flow(), connection, destinationEnd, to, copy);
    if (allowed == Allowed::No)
        return false;
    const bool withFolder = allowed == Allowed::WithFolder;
    FlowEdit edit(view, copy ? History::tr("Copy Connection") : History::tr("Relocate Connection"));
    // A copy selects the new connection; relocating does not set a selection.
    if (copy)
        edit.select({copyConnection(edit.flow(), connection, destinationEnd, to, withFolder).getId()});
    else
        leadTo(edit.flow(), connection, destinationEnd, to, withFolder);
    return edit.commit();
}

void edits::bendConnections(FlowView &view, const QStringList &ids, int corneringFactor)
{
    changeFields(view, ids, {{XMLKey::CORNERINGFACTOR, QString::number(corneringFactor), {}}});
}

void edits::moveElements(FlowView &view, const QMap<QString, QPoint> &places, const QString &intoConnection)
{
    FlowEdit edit(view, intoConnection.isEmpty() ? History::tr("Move") : History::tr("Insert Element on Connection"));
    for (auto place = places.begin(); place != places.end(); ++place)
        setPosition(edit.flow().getFlowObject(place.key()), place.value());
    // Only the first element is put into the connection, so callers pass a single one; with a
    // connection given, `places` must not be empty.
    if (!intoConnection.isEmpty())
        insertElement(edit.flow(), places.firstKey(), intoConnection);
    edit.commit();
}

bool edits::nudgeSelection(FlowView &view, QPoint by)
{
    const QStringList ids = selectedElements(view);
    FlowEdit edit(view, History::tr("Move"));
    for (const QString &id : ids)
        setPosition(edit.flow().getFlowObject(id), positionOf(edit.flow().getFlowObject(id)) + by);
    // The key lists the moved elements, for example "keys a b", so moving another selection starts
    // a new undo step.
    edit.mergeAs(u"keys "_s + ids.join(u' '));
    return edit.commit();
}

void edits::alignSelection(FlowView &view, Qt::Orientation line)
{
    const QStringList ids = selectedElements(view);
    if (ids.size() < 2)
        return;
    FlowEdit edit(view, History::tr("Align Elements"));
    QPoint first = positionOf(edit.flow().getFlowObject(ids.first()));
    for (const QString &id : ids) {
        const QPoint place = positionOf(edit.flow().getFlowObject(id));
        // Takes the smallest x and the smallest y separately, so the corner may belong to no
        // element: (40, 90) and (70, 20) give (40, 20). In a row they end up at (40, 20) and (70,
        // 20), in a column at (40, 90) and (40, 20).
        first = {std::min(first.x(), place.x()), std::min(first.y(), place.y())};
    }
    for (const QString &id : ids) {
        const FlowObject element = edit.flow().getFlowObject(id);
        const QPoint place = positionOf(element);
        setPosition(element, line == Qt::Horizontal ? QPoint(place.x(), first.y()) : QPoint(first.x(), place.y()));
    }
    edit.commit();
}

void edits::removeSelection(FlowView &view)
{
    FlowEdit edit(view, History::tr("Delete Flow Elements"));
    removeObjects(edit.flow(), view.selectedIds());
    // The removed ids must not stay selected.
    edit.select({});
    edit.commit();
}

void edits::resetSelection(FlowView &view)
{
    FlowEdit edit(view, History::tr("Reset Property Values"));
    for (const QString &id : view.selectedIds()) {
        resetToDefinition(edit.flow(), id);
        // Connections that leave a selected element are reset with it; those that arrive are reset
        // only when their source or they themselves are selected.
        for (const FlowObject &connection : edit.flow().getOutgoingConnections(id))
            resetToDefinition(edit.flow(), connection.getId());
    }
    edit.commit();
}

void edits::changeFields(FlowView &view, const QStringList &ids, const QList<FieldChange> &changes, const QString &history)
{
    // Only informs: the change is still made below. The loop runs over the changes and not the
    // ids, so one package gives one message however many elements get it.
    for (const FieldChange &change : changes)
        if (change.field == XMLKey::SCRIPTPACKAGE && !ZECore::FileHandler::answers(change.value))
            GuiLib::tell(FlowView::tr("Script package not read"),
                         FlowView::tr("The properties of '%1' cannot be read now, because its share does not answer. Choose "
                                      "'Reload script package' when it does.")
                             .arg(change.value));
    const QString usual = ids.size() > 1 ? History::tr("Multi Properties Change") : History::tr("Property Change");
    FlowEdit edit(view, history.isEmpty() ? usual : history);
    // Applies each change to each object within a single edit, so one undo takes all of them back.
    for (const QString &id : ids)
        for (const FieldChange &change : changes)
            changeField(edit.flow(), id, change.field, change.value, change.editor);
    edit.commit();
}

void edits::renameObject(FlowView &view, const QString &id, const QString &name)
{
    const FlowObject object = view.flow()->getFlowObject(id);
    const bool namesFolder = object.keepsJobs();
    // The name is cleaned before it is stored, as it also becomes the name of a folder. If nothing
    // is left of it, the old name stays; an object that keeps no jobs may have an empty name.
    const QString fit = namesFolder ? ZECore::sanitizeNameKeepTail(name).trimmed() : name;
    if (!fit.isEmpty() || !namesFolder)
        changeFields(view, {id}, {{XMLKey::NAME, fit, {}}});
}

void edits::changeHeader(FlowView &view, const QString &field, const QString &value)
{
    FlowEdit edit(view, History::tr("Property Change"));
    edit.flow().getHeader().createField(field).setValue(value);
    edit.commit();
}

void edits::chooseTrafficType(FlowView &view, const QString &newConnection, const QString &type)
{
    FlowEdit edit(view, History::tr("Property Change"));
    changeField(edit.flow(), newConnection, XMLKey::TRAFFICTYPE, type, {});
    edit.mergeAs(drawingOf(newConnection));
    edit.commit();
}

QString connectionUnder(const Flow &flow, const QString &element, const QStringList &touched)
{
    // An element that already has a connection cannot be put into another one.
    if (!flow.getIncomingConnections(element).isEmpty() || !flow.getOutgoingConnections(element).isEmpty())
        return {};
    for (const QString &id : touched) {
        const FlowObject connection = flow.getFlowObject(id);
        const QString from = connection.sourceId();
        const QString to = connection.destinationId();
        // Both halves must be possible, from the source to the element and from there to the
        // destination; a half that needs a folder in between counts as well. The source already
        // has this connection, so only the element is asked whether it accepts an outgoing one.
        // The first match in the order of `touched` wins.
        if (ConnectionRules::canConnect(flow, from, element) != Allowed::No &&
            ConnectionRules::canConnect(flow, element, to) != Allowed::No &&
            ConnectionRules::acceptsOutgoingConnection(flow, element))
            return id;
    }
    return {};
}

} // namespace Pictora
