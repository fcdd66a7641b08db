/*
 * Creates elements and connections from the definitions in FlowStaticInfoManager, and finds the
 * definition that belongs to an existing object. An element is looked up by its type, a connection
 * by the type of its source together with its own type, so the source has to be known first.
 * Script packages add their fields to a definition when it is looked up for an existing object.
 */
#include "designer/elements/new_objects.h"

#include "corekit/files/file_handler.h"
#include "corekit/flow/flow_static_info_manager.h"
#include "env/xml_key.h"
#include "env/xml_values.h"

using namespace Qt::StringLiterals;
using ZECore::FileHandler;
using ZECore::Flow;
using ZECore::FlowObject;
using ZECore::FlowObjectField;
using ZECore::FlowStaticInfoManager;
using ZECore::XMLKey;
using ZECore::XMLValues;

namespace Pictora {

FlowObject newElement(Flow &flow, const QString &type, QPoint position)
{
    const FlowObject definition = FlowStaticInfoManager::instance().getStaticObject(type);
    if (definition.isNull())
        return {};
    // The position is stored as text in two fields, which are created here on the new object.
    FlowObject element = flow.createFlowObject(definition);
    element.createField(XMLKey::XPOS).setValue(QString::number(position.x()));
    element.createField(XMLKey::YPOS).setValue(QString::number(position.y()));
    return element;
}

FlowObject newConnection(Flow &flow, const FlowObject &from, const FlowObject &to)
{
    // Only the source decides the type of the connection; the destination just lends its id.
    const FlowObject definition = FlowStaticInfoManager::instance().getStaticConnection(from.getType(), connectionTypeFrom(from));
    if (definition.isNull())
        return {};
    FlowObject connection = flow.createFlowObject(definition);
    connection.setSourceId(from.getId());
    connection.setDestinationId(to.getId());
    return connection;
}

void settleFolder(Flow &flow, const QString &id)
{
    const FlowObject folder = flow.getFlowObject(id);
    FlowObjectField strip = folder.getField(XMLKey::STRIPUNIKNAME);
    if (!folder.is(ZECore::ElementType::Folder) || strip.isNull())
        return;
    // With outgoing connections the value is always NO. At an end it is the value set by hand, or
    // YES when there is none. The value set by hand sits in a property that is not touched here,
    // so a folder set to NO by hand gets NO again once its last connection is gone.
    const bool isEnd = flow.getOutgoingConnections(id).isEmpty();
    const QString byHand =
        strip.getProperty(XMLKey::VALUEISAUTOMANAGED) == XMLValues::NO ? strip.getProperty(XMLKey::USERMANAGEDVALUE) : QString();
    const QString atEnd = byHand.isEmpty() ? XMLValues::YES : byHand;
    strip.setValue(isEnd ? atEnd : XMLValues::NO);
}

FlowObject definitionOf(const FlowObject &object)
{
    const FlowStaticInfoManager &definitions = FlowStaticInfoManager::instance();
    if (isElement(object)) {
        FlowObject definition = definitions.getStaticObject(object.getType());
        if (const QString package = object.getFieldAsString(XMLKey::SCRIPTPACKAGE); !package.isEmpty() && !definition.isNull())
            // Behind any link, as when it is chosen. A package that cannot be read adds no fields.
            (void)definition.injectScriptProperties(FileHandler::canonicalPath(package));
        return definition;
    }
    // An object outside a flow has no source to look up, so the search goes on with a null source.
    const ZECore::FlowPtr flow = object.getFlow();
    const FlowObject source = flow ? flow->getFlowObject(object.sourceId()) : FlowObject();
    FlowObject definition = definitions.getStaticConnection(source.getType(), object.getType());
    // The package is named by the source element, not by the connection.
    if (const QString package = source.getFieldAsString(XMLKey::SCRIPTPACKAGE); !package.isEmpty() && !definition.isNull())
        (void)definition.injectScriptConnectProp(FileHandler::canonicalPath(package));
    return definition;
}

bool isElement(const FlowObject &object)
{
    return object.getProperty(XMLKey::CLASS) == XMLKey::OBJECTCLASS;
}

QString connectionTypeFrom(const FlowObject &source)
{
    if (source.is(ZECore::ElementType::Folder))
        return XMLValues::CONNECTION_FILTER;
    // An element without a connection type of its own gets move connections.
    const QString type = source.getFieldAsString(XMLKey::CONNECTIONTYPE);
    return type.isEmpty() ? XMLValues::CONNECTION_MOVE : type;
}

} // namespace Pictora
