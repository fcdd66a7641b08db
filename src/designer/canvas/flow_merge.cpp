/*
 * Builds the flow for undo and redo as a three-way merge: the target is the base, and what differs
 * between left and now is carried over to it. Objects are matched by id, so moveTo() first brings
 * left and target to the ids used now. Then it merges the header and the objects, and last takes
 * out what has been removed. It writes to clones only and returns a frozen one.
 */
#include "designer/canvas/flow_merge.h"

#include "env/xml_key.h"
#include "env/xml_values.h"

using ZECore::Flow;
using ZECore::FlowObject;
using ZECore::FlowObjectField;
using ZECore::FlowPtr;
using ZECore::XMLKey;
using ZECore::XMLValues;

namespace Pictora {

namespace {

// Undo and redo leave these fields as they are now.
bool isBeyondUndo(const QString &field)
{
    static const QStringList names{XMLKey::HOLD,
                                   XMLKey::LOCKED,
                                   XMLValues::INJECTEDPATH,
                                   XMLKey::LEAVEORIGINALSLISTPATH,
                                   XMLKey::LEAVEORIGINALSLISTPATHEXPORTED,
                                   XMLKey::SUBFOLDERSHIERARCHY};
    return names.contains(field);
}

bool isSame(const FlowObjectField &one, const FlowObjectField &other)
{
    // Two missing fields are the same; a missing and an existing one are not, even if the value is
    // empty.
    if (one.isNull() || other.isNull() || one.getValue() != other.getValue())
        return one.isNull() && other.isNull();
    const QStringList names = one.propertyNames();
    return names == other.propertyNames() && std::all_of(names.begin(), names.end(), [&](const QString &name) {
               return one.getProperty(name) == other.getProperty(name);
           });
}

void copyField(FlowObject to, const FlowObjectField &from)
{
    FlowObjectField field = to.createField(from.getName());
    field.setValue(from.getValue());
    // Properties that the source lacks must go, or isSame() would still find a difference after
    // the copy.
    for (const QString &name : field.propertyNames())
        if (!from.hasProperty(name))
            field.removeProperty(name);
    for (const QString &name : from.propertyNames())
        field.setProperty(name, from.getProperty(name));
}

void carryFields(FlowObject result, const FlowObject &left, const FlowObject &now)
{
    if (now.hasSameContent(left))
        return;
    for (const FlowObjectField &field : now.getFields()) {
        const QString name = field.getName();
        const FlowObjectField before = left.getField(name);
        const FlowObjectField target = result.getField(name);
        if (isSame(field, before))
            continue;
        // The step wins where it changed the field itself. If it turned 10 into 64 and the field
        // has 70 now, undo gives 10. If it left 10 alone and the field has 70 now, undo gives 70.
        if (target.isNull() || isSame(target, before) || isBeyondUndo(name)) {
            copyField(result, field);
        } else if (name == QLatin1String("Path")) {
            FlowObjectField path = target;
            path.setProperty(XMLKey::AUTOMANAGEDPATH, field.getProperty(XMLKey::AUTOMANAGEDPATH));
        }
    }
}

void carryHeader(Flow &result, const Flow &left, const Flow &now)
{
    FlowObject header = result.getHeader();
    carryFields(header, left.getHeader(), now.getHeader());
    for (const QString &counter : {XMLKey::LASTOBJID, XMLKey::AUTOMANAGEDCOUNTER}) {
        // Undo with 12 in the target and 15 in both left and now: carryFields() sees no change and
        // leaves 12, so the counter is raised to 15 here. It never ends up below the present one.
        const int highest = std::max(header.getFieldAsInt(counter), now.getHeader().getFieldAsInt(counter));
        if (highest > header.getFieldAsInt(counter))
            header.createField(counter).setValue(QString::number(highest));
    }
    if (now.getFolderName() != left.getFolderName())
        result.setFolderName(now.getFolderName());
}

// The ids that mean another object, or none, in the other flow; by birth mark.
QHash<QString, QString> idsOnlyIn(const Flow &flow, const Flow &other)
{
    QHash<QString, QString> ids;
    for (const FlowObject &object : flow.getFlowObjects())
        if (!object.isVersionOf(other.getFlowObject(object.getId())))
            ids.insert(object.getBirthMark(), object.getId());
    ids.remove({}); // Objects of old flows have no mark.
    return ids;
}

// The server gives a new object another id when its own has been used before, perhaps by another designer. By old ids.
QHash<QString, QString> changedIds(const Flow &left, const Flow &now)
{
    QHash<QString, QString> changed;
    const QHash<QString, QString> newIds = idsOnlyIn(now, left);
    // An object that was 7 in left and is 9 now, with the same mark, gives the pair 7 to 9. A mark
    // without a new id gives none.
    for (const auto &[mark, id] : idsOnlyIn(left, now).asKeyValueRange())
        if (newIds.contains(mark))
            changed.insert(id, newIds[mark]);
    return changed;
}

FlowPtr withNewIds(const Flow &flow, const QHash<QString, QString> &newIds)
{
    // Needs a flow that a shared pointer already owns, because the same flow is handed back, not a
    // copy.
    if (newIds.isEmpty())
        return flow.shared_from_this();
    const std::shared_ptr<Flow> renumbered = flow.clone();
    // Each id is looked up once, so even a swap of 7 and 8 comes out right. Ids without an entry
    // stay.
    const auto idNow = [&newIds](const QString &id) { return newIds.value(id, id); };
    for (FlowObject object : renumbered->getFlowObjects()) {
        object.setProperty(XMLKey::ID_, idNow(object.getId()));
        if (!object.isConnection())
            continue;
        object.setSourceId(idNow(object.sourceId()));
        object.setDestinationId(idNow(object.destinationId()));
    }
    return renumbered->freeze();
}

} // namespace

FlowPtr moveTo(const Flow &target, const Flow &left, const Flow &now)
{
    const QHash<QString, QString> newIds = changedIds(left, now);
    const FlowPtr known = withNewIds(left, newIds);
    // withNewIds() can hand back the target itself, so it takes a clone before anything is
    // written.
    const std::shared_ptr<Flow> result = withNewIds(target, newIds)->clone();
    carryHeader(*result, *known, now);
    for (const FlowObject &object : now.getFlowObjects()) {
        const FlowObject before = known->getFlowObject(object.getId());
        const FlowObject kept = result->getFlowObject(object.getId());
        // In neither flow: the object has appeared since the step and is added. In left but not in
        // the target: the step itself takes it away, so it is not brought back.
        if (before.isNull() && kept.isNull())
            result->createFlowObject(object);
        else if (!before.isNull() && !kept.isNull())
            carryFields(kept, before, object);
    }
    // What has been removed since the step must not return with the target.
    for (const FlowObject &object : known->getFlowObjects())
        if (now.getFlowObject(object.getId()).isNull())
            result->removeFlowObject(object.getId());
    return result->freeze();
}

} // namespace Pictora
