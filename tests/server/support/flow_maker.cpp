/*
 * Builds flows in memory for tests and edits flows that are already stored. A FlowMaker owns one
 * flow: its methods add elements and connections made from the static definitions, and save()
 * writes the whole flow to a file named after its id. Elements are handed out by value, yet fields
 * that a caller sets on them later still belong to the flow, so all changes have to come before
 * save().
 */
#include "server/support/flow_maker.h"

#include "corekit/flow/flow_static_info_manager.h"

#include <QDir>

#include <algorithm>

using namespace Qt::StringLiterals;

using namespace ZECore;

void setFields(FlowObject object, const Fields &fields)
{
    for (const auto &[name, value] : fields)
        object.createField(name).setValue(value);
}

bool changeStoredFlow(const QString &file, const QString &elementName, const Fields &fields)
{
    const auto flow = Flow::open(file);
    // A flow that can't be opened gives an empty list, so it ends in the same false as a name that
    // no element has.
    const QList<FlowObject> elements = flow ? flow->getFlowObjects() : QList<FlowObject>();
    const auto element = std::ranges::find(elements, elementName, &FlowObject::getName);
    if (element == elements.end())
        return false;
    setFields(*element, fields);
    return flow->save(file, true);
}

// Flows that are made alike count as versions of one flow.
static void forgetBirth(FlowObject object)
{
    object.setProperty(u"BirthMark"_s, {});
}

FlowMaker::FlowMaker(const QString &id, const QString &name) : m_flow(Flow::createEmptyFlow(name))
{
    m_flow->setId(id);
    m_flow->setFolderName(name);
}

FlowObject FlowMaker::element(const QString &type, const QString &name, const QString &folder)
{
    FlowObject element = m_flow->createFlowObject(FlowStaticInfoManager::instance().getStaticObject(type));
    forgetBirth(element);
    element.createField(u"Name"_s).setValue(name);
    // Without a folder the element gets no "Path" field at all, instead of an empty one.
    if (!folder.isEmpty()) {
        QDir().mkpath(folder);
        element.createField(u"Path"_s).setValue(folder);
        element.getField(u"Path"_s).setProperty(u"Subtype"_s, u"choosefolder"_s);
    }
    return element;
}

FlowObject FlowMaker::folder(const QString &name, const QString &path)
{
    return element(u"Folder"_s, name, path);
}

FlowObject FlowMaker::connect(const FlowObject &from, const FlowObject &to, const QString &type)
{
    // The definition depends on the type of the source element as well as on that of the
    // connection. The ends are stored as ids, not as names, so elements may share a name.
    FlowObject connection = m_flow->createFlowObject(FlowStaticInfoManager::instance().getStaticConnection(from.getType(), type));
    forgetBirth(connection);
    connection.createField(u"Sourceobject"_s).setValue(from.getId());
    connection.createField(u"Destobject"_s).setValue(to.getId());
    return connection;
}

bool FlowMaker::save(const QString &flowsFolder) const
{
    // Nothing is written when the folder can't be made. Id 2 gives "Flow_2.xml", the name by which
    // tests find the file again.
    return QDir().mkpath(flowsFolder) && m_flow->save(flowsFolder + u"/Flow_"_s + m_flow->getId() + u".xml"_s, true);
}
