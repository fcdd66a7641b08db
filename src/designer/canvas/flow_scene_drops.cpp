// What can be dropped on the canvas: element types, one folder, files.
#include "corekit/files/file_handler.h"
#include "designer/canvas/backing_folders.h"
#include "designer/canvas/canvas_commands.h"
#include "designer/canvas/canvas_edits.h"
#include "designer/canvas/clipboard_formats.h"
#include "designer/canvas/connection_rules.h"
#include "designer/canvas/flow_scene.h"
#include "designer/canvas/flow_view.h"
#include "designer/elements/drag_formats.h"
#include "designer/elements/element_catalogue.h"
#include "designer/widgets/file_copier.h"
#include "env/xml_key.h"
#include "env/xml_values.h"

#include <QGraphicsSceneDragDropEvent>
#include <QGraphicsView>
#include <QMimeData>
#include <QTimer>

using namespace Qt::StringLiterals;
using ZECore::XMLKey;
using ZECore::XMLValues;

namespace Pictora {

namespace {

// Without links. Empty when it is anything else that is dropped.
QString onlyFolderIn(const QStringList &paths)
{
    const auto item = paths.size() == 1 ? ZECore::FileHandler::infoOf(paths.first()) : std::nullopt;
    return item && item->isDir() ? item->canonicalFilePath() : QString();
}

QString typeIn(const QMimeData &data)
{
    return QString::fromUtf8(data.data(formats::elementType));
}

// Whether a folder can be dropped on the element to become the one that it stands for. The folder of a checkpoint is the
// server's.
bool namesFolder(const ZECore::FlowObject &element)
{
    return hasBackingFolder(element) && element.hasField(XMLKey::PATH) &&
           element.getField(XMLKey::PATH).getProperty(XMLKey::EDITOR) != XMLValues::HIDE;
}

} // namespace

void FlowScene::dragEnterEvent(QGraphicsSceneDragDropEvent *event)
{
    event->setAccepted(event->mimeData()->hasUrls() || event->mimeData()->hasFormat(formats::elementType));
}

void FlowScene::dragMoveEvent(QGraphicsSceneDragDropEvent *event)
{
    const QMimeData &data = *event->mimeData();
    const QString under = elementAt(event->scenePos());
    const QString type = typeIn(data);
    const QStringList paths = GuiLib::pathsIn(&data);
    const bool hasFolder = !folderForFiles(m_view.flow()->getFlowObject(under)).isEmpty();
    bool accepted = !paths.isEmpty() && hasFolder;
    if (m_view.isEditable()) {
        // Only a running flow takes jobs out of our own panes.
        const bool isOurs = data.hasFormat(formats::fromOurPanes);
        if (!onlyFolderIn(paths).isEmpty())
            accepted = under.isEmpty() || namesFolder(m_view.flow()->getFlowObject(under));
        accepted = isConnectionTool(type) ? ConnectionRules::acceptsOutgoingConnection(*m_view.flow(), under)
                                          : data.hasFormat(formats::elementType) || (!isOurs && accepted);
    }
    const bool isNew = accepted && data.hasFormat(formats::elementType) && !isConnectionTool(type);
    QString target;
    if (accepted)
        target = isNew ? connectionFor(type, event->scenePos()) : under;
    for (ElementItem *element : std::as_const(m_elements))
        element->setMark(FlowItem::Target, element->id() == target);
    for (ConnectionItem *connection : std::as_const(m_connections))
        connection->setMark(FlowItem::Target, connection->id() == target);
    event->setAccepted(accepted);
}

// The connection that an element of this type would be inserted into. It is tried on a copy of the flow.
QString FlowScene::connectionFor(const QString &newType, const QPointF &point) const
{
    const FlowItem *item = flowItemAt(point);
    if (!item || m_elements.contains(item->id()))
        return {};
    const std::shared_ptr<ZECore::Flow> trial = m_view.flow()->clone();
    return connectionUnder(*trial, placeElement(*trial, newType, ElementItem::cornerAround(point)).getId(), {item->id()});
}

void FlowScene::dragLeaveEvent(QGraphicsSceneDragDropEvent *)
{
    leaveMode();
}

void FlowScene::dropEvent(QGraphicsSceneDragDropEvent *event)
{
    leaveMode();
    // The focus moves to the canvas. A name that is being edited elsewhere stays open until the drag has ended.
    for (QGraphicsView *shown : views())
        QTimer::singleShot(0, shown, [shown] { shown->setFocus(); });
    const QString under = elementAt(event->scenePos());
    const QString type = typeIn(*event->mimeData());
    const QStringList paths = GuiLib::pathsIn(event->mimeData());
    const QPoint corner = ElementItem::cornerAround(event->scenePos());
    const QString folder = onlyFolderIn(paths);
    const QString onConnection = connectionFor(type.isEmpty() ? XMLValues::FOLDER : type, event->scenePos());

    if (m_view.isEditable() && isConnectionTool(type)) {
        startConnection(under);
    } else if (m_view.isEditable() && !type.isEmpty()) {
        m_commands->addElement(type, corner, onConnection);
    } else if (m_view.isEditable() && !folder.isEmpty() && under.isEmpty()) {
        edits::addElement(m_view, XMLValues::FOLDER, corner, {{XMLKey::PATH, folder}}, onConnection);
    } else if (m_view.isEditable() && !folder.isEmpty() && namesFolder(m_view.flow()->getFlowObject(under))) {
        edits::changeFields(m_view, {under}, {{XMLKey::PATH, folder, XMLValues::EDITOR_CHOOSEFOLDER}});
    } else if (!paths.isEmpty() && !under.isEmpty()) {
        event->setDropAction(Qt::CopyAction);
        m_commands->bringFiles(paths, under);
    }
    event->accept();
}

} // namespace Pictora
