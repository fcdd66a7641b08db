#include "designer/elements/new_objects.h"

#include "corekit/flow/flow_static_info_manager.h"

using ZECore::Flow;
using ZECore::FlowObject;
using ZECore::FlowStaticInfoManager;

namespace Pictora {

FlowObject newElement(Flow &flow, const QString &type, QPoint position)
{
    const FlowObject definition = FlowStaticInfoManager::instance().getStaticObject(type);
    if (definition.isNull())
        return {};
    FlowObject element = flow.createFlowObject(definition);
    element.createField(QStringLiteral("Xpos")).setValue(QString::number(position.x()));
    element.createField(QStringLiteral("Ypos")).setValue(QString::number(position.y()));
    return element;
}

FlowObject newConnection(Flow &flow, const FlowObject &from, const FlowObject &to)
{
    const FlowObject definition = FlowStaticInfoManager::instance().getStaticConnection(from.getType(), connectionTypeFrom(from));
    if (definition.isNull())
        return {};
    FlowObject connection = flow.createFlowObject(definition);
    connection.createField(QStringLiteral("Sourceobject")).setValue(from.getId());
    connection.createField(QStringLiteral("Destobject")).setValue(to.getId());
    return connection;
}

QString connectionTypeFrom(const FlowObject &source)
{
    if (source.getType() == QLatin1String("Folder"))
        return QStringLiteral("Filter");
    const QString type = source.getFieldAsString(QStringLiteral("ConnectionType"));
    return type.isEmpty() ? QStringLiteral("Move") : type;
}

} // namespace Pictora
