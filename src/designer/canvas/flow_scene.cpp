/*
 * Keeps the graphics items of a scene in step with the flow that the view holds. showFlow() ends a
 * running gesture or name, brings elements and then connections up to date if the flow is another
 * one, and passes on to showState(), which renews pictures, job counts and marks. The items are
 * found by object id in m_elements and m_connections, which the lookups, marks and scrolling
 * share. Pictures and job counts arrive later than they are asked for, so their handlers check
 * again whether the answer still fits. The rest deals with the scene's size, scrolling, tool tips
 * and the name editor.
 */
#include "designer/canvas/flow_scene.h"

#include "corekit/files/file_handler.h"
#include "designer/canvas/backing_folders.h"
#include "designer/canvas/band.h"
#include "designer/canvas/canvas_commands.h"
#include "designer/canvas/canvas_edits.h"
#include "designer/canvas/flow_view.h"
#include "designer/canvas/job_counter.h"
#include "designer/canvas/name_editor.h"
#include "designer/elements/new_objects.h"
#include "designer/widgets/background.h"
#include "designer/widgets/labels.h"
#include "designer/widgets/tones.h"
#include "env/xml_key.h"

#include <QGraphicsView>
#include <QPainter>
#include <QScrollBar>
#include <QTemporaryDir>
#include <QToolTip>

using namespace Qt::StringLiterals;
using GuiLib::Tone;
using GuiLib::tone;
using ZECore::FlowObject;
using ZECore::XMLKey;

namespace Pictora {

namespace {

constexpr qreal imageOpacityOnGrey = 0.4;
constexpr qreal imageOpacityInTheDark = 0.2;
constexpr qreal leastScaleForDots = 0.6;

// The free ground right of and below the flow.
constexpr qreal around = 24;
constexpr int dotDistance = 24;

bool isOnGreyGround(const FlowView &view)
{
    return view.isActive() || view.isLocked();
}

// Removes the items whose objects are gone, makes the new ones and refreshes those that differ.
template<class Item, class Make, class Refresh>
void bringInStep(QGraphicsScene &scene, QMap<QString, Item *> &items, const QList<FlowObject> &objects, Make make,
                 Refresh refresh)
{
    // Begins with all items and loses each one whose object still exists, so that the rest can be
    // deleted. With items A and B and objects B and C, B is refreshed, C is made and A stays in
    // here.
    QMap<QString, Item *> gone = items;
    for (const FlowObject &object : objects) {
        const QString id = object.getId();
        if (Item *item = gone.take(id)) {
            refresh(*item, object);
        } else if (!items.contains(id)) {
            // Reached once for each new id. If an id occurs twice in the list, the second object
            // finds the item already in the map and is passed over, so no item is lost from the
            // map while it stays in the scene.
            items.insert(id, make(object));
            scene.addItem(items[id]);
        }
    }
    // Deleting a graphics item also takes it out of its scene. The loop runs over the copy,
    // because take() changes the map itself.
    for (auto it = gone.begin(); it != gone.end(); ++it)
        delete items.take(it.key());
}

QList<FlowObject> objectsOf(const ZECore::Flow &flow, bool elements)
{
    QList<FlowObject> objects = flow.getFlowObjects();
    objects.removeIf([&](const FlowObject &object) { return isElement(object) != elements; });
    return objects;
}

// Any link may lead there, because only the person who may read the picture sees it.
QImage readPicture(const QString &path)
{
    // 64 << 20 is 67,108,864 bytes. A larger file is not copied and gives a null image, as does
    // one that is absent or can't be fetched.
    constexpr qint64 largestPicture = 64 << 20;
    const std::optional<QFileInfo> picture = ZECore::FileHandler::infoOf(path);
    const QTemporaryDir folder;
    const QString copy = folder.filePath(u"picture"_s);
    const bool hasCome =
        picture && picture->size() <= largestPicture && ZECore::FileHandler::fetch(picture->canonicalFilePath(), copy);
    // The image is read from the copy before the temporary folder goes out of scope and removes
    // it.
    return hasCome ? QImage(copy) : QImage();
}

// One tile, drawn once for each scale and colour.
void paintDots(QPainter &painter, const QRectF &rect)
{
    static QPixmap tile;
    static QRgb drawn = 0;
    // Device pixels for each unit of the scene. On a screen with ratio 2 and a zoom of 1.5 it is
    // 3: the tile gets 72 by 72 pixels and a dot with a radius of 3. The brush is then scaled by
    // 1/3, so that the tile covers 24 units again and the dots stay sharp at any zoom.
    const qreal density = painter.device()->devicePixelRatioF() * painter.worldTransform().m11();
    const QColor ink = tone(Tone::Line);
    const QSize size = QSize(dotDistance, dotDistance) * density;
    if (tile.size() != size || drawn != ink.rgb()) {
        tile = QPixmap(size);
        tile.fill(Qt::transparent);
        drawn = ink.rgb();
        QPainter dot(&tile);
        dot.setRenderHint(QPainter::Antialiasing);
        dot.setPen(Qt::NoPen);
        dot.setBrush(ink);
        dot.drawEllipse(QPointF(size.width(), size.height()) / 2, density, density);
    }
    QBrush brush(tile);
    brush.setTransform(QTransform::fromScale(1 / density, 1 / density));
    painter.fillRect(rect, brush);
}

} // namespace

FlowScene::FlowScene(FlowView &view, OstrelConnection &connection)
    : m_view(view), m_commands(new CanvasCommands(view, connection)), m_band(std::make_unique<Band>())
{
    connect(m_commands, &CanvasCommands::folderChosen, this, &FlowScene::folderChosen);
    showFlow();
    connect(&view, &FlowView::stateChanged, this, [this] {
        // A server that answers again ends neither the typing of a name nor a drag.
        if (m_view.isInHand() && m_view.isEditable())
            showState();
        else
            showFlow();
    });
}

FlowScene::~FlowScene()
{
    // This must happen in the body, while the maps and the view's reference can still be used: the
    // editor's callback looks items up and resets the mode.
    if (m_nameEditor)
        m_nameEditor->finish(false);
}

void FlowScene::showFlow()
{
    // Committing the name would add an undo step in the middle of an undo or redo.
    if (m_nameEditor)
        m_nameEditor->finish(false);
    if (m_mode != Mode::Resting)
        leaveMode();
    // No handle must offer new connections that can't be made.
    if (!m_view.isEditable())
        hover(nowhere);
    // Most changes are of the state only.
    if (std::exchange(m_shown, m_view.flow()) != m_view.flow()) {
        // Elements come first, since a connection needs the items at both of its ends.
        showElements();
        showConnections();
    }
    showState();
    fitSceneRect();
}

void FlowScene::showState()
{
    showBackground();
    forgetJobs();
    showSelection();
}

void FlowScene::showElements()
{
    bringInStep(
        *this, m_elements, objectsOf(*m_view.flow(), true), [](const FlowObject &element) { return new ElementItem(element); },
        [](ElementItem &item, const FlowObject &element) { item.setElement(element); });
}

void FlowScene::showConnections()
{
    // Dereferences without a test, so each connection in the flow must have a source and a
    // destination that showElements() has made an item for.
    const auto end = [this](const QString &id) -> ElementItem & { return *m_elements.value(id); };
    bringInStep(
        *this, m_connections, objectsOf(*m_view.flow(), false),
        [&](const FlowObject &connection) {
            return new ConnectionItem(connection, end(connection.sourceId()), end(connection.destinationId()));
        },
        [&](ConnectionItem &item, const FlowObject &connection) {
            item.setConnection(connection, end(connection.sourceId()), end(connection.destinationId()));
        });
}

// Sets each mark on every item, on or off, so it can be called after any change without knowing
// what was shown before.
void FlowScene::showSelection()
{
    const auto setOf = [](const QStringList &ids) { return QSet<QString>(ids.begin(), ids.end()); };
    const QSet<QString> selected = setOf(m_view.selectedIds());
    const QSet<QString> hits = setOf(m_view.searchHits());
    const QSet<QString> refused = setOf(m_view.validator().objectIds);
    const bool isOnGrey = isOnGreyGround(m_view);
    const bool isEditable = m_view.isEditable();
    const auto show = [&](FlowItem &item) {
        const QString id = item.id();
        item.setMark(FlowItem::Selected, selected.contains(id));
        item.setMark(FlowItem::Rested, !m_isActive);
        item.setMark(FlowItem::OnGrey, isOnGrey);
        item.setMark(FlowItem::Running, m_view.isActive());
        item.setMark(FlowItem::SearchHit, hits.contains(id));
        item.setMark(FlowItem::Problem, hasProblem(id) || refused.contains(id));
    };
    for (ElementItem *element : std::as_const(m_elements))
        show(*element);
    for (ConnectionItem *connection : std::as_const(m_connections)) {
        show(*connection);
        // The pins appear on a connection only while it alone is selected and the flow can be
        // edited. With two connections selected, neither has them.
        connection->showPins(selected.size() == 1 && selected.contains(connection->id()) && isEditable);
    }
}

void FlowScene::showProblems(const QMap<QString, QString> &problems)
{
    // The new messages replace the old ones as a whole: an element that is missing from the map
    // loses its message. They are kept when the flow stops, but hasProblem() then answers false.
    m_problems = problems;
    showSelection();
}

bool FlowScene::hasProblem(const QString &element) const
{
    return m_view.state() == ZECore::FlowState::Running && m_problems.contains(element);
}

bool FlowScene::canRetry(const QString &element) const
{
    const FlowObject object = m_view.flow()->getFlowObject(element);
    return hasProblem(element) || (object.is(ZECore::ElementType::ProblemFilesFolder) && hasJobsToRetry(object));
}

void FlowScene::retry(const QString &element)
{
    // A reported problem goes first, even for a problem jobs element with waiting jobs. Those jobs
    // are retried here only when the dashboard has no message for the element.
    if (hasProblem(element))
        emit retryProcess(element);
    else if (canRetry(element))
        m_commands->retryJobs(element);
}

void FlowScene::setActiveLook(bool active)
{
    m_isActive = active;
    showSelection();
}

// Jobs with problems wait for somebody whether the flow runs or not.
bool FlowScene::isCounted(const FlowObject &element) const
{
    return element.is(ZECore::ElementType::ProblemFilesFolder) || (m_view.isActive() && hasBackingFolder(element));
}

void FlowScene::forgetJobs()
{
    // A count of -1 means that none is known, while 0 is a real count. Elements that are no longer
    // counted, such as folders of a flow that has stopped, go back to -1.
    for (ElementItem *element : std::as_const(m_elements))
        if (element->jobs() >= 0 && !isCounted(element->object()))
            element->setJobs(-1);
}

void FlowScene::countJobs(const QRectF &visible)
{
    QList<FlowObject> inSight;
    for (const ElementItem *element : std::as_const(m_elements))
        if (visible.intersects(element->sceneBoundingRect()) && isCounted(element->object()))
            inSight << element->object();
    // The counter is made when there is first something to count. Once it exists, an empty list is
    // passed on too, as this is how the watching ends when nothing is in sight.
    if (!m_jobCounter) {
        if (inSight.isEmpty())
            return;
        m_jobCounter = std::make_unique<JobCounter>();
        connect(m_jobCounter.get(), &JobCounter::counted, this, [this](const QMap<QString, int> &jobs) {
            // The counts come later than the question. By then an element may be deleted or no
            // longer counted, so each is looked up by id and tested again.
            for (auto one = jobs.begin(); one != jobs.end(); ++one)
                if (ElementItem *element = m_elements.value(one.key()); element && isCounted(element->object()))
                    element->setJobs(one.value());
        });
    }
    m_jobCounter->watch(inSight);
}

void FlowScene::showBackground()
{
    const FlowObject header = m_view.flow()->getHeader();
    showPicture(&m_background, header.getFieldAsString(XMLKey::IMAGEPATH));
    showPicture(&m_header, header.getFieldAsString(XMLKey::HEADERIMAGEPATH));
    invalidate({}, BackgroundLayer);
}

// Takes the path by value because the coroutine goes on after the caller's string may be gone. The
// picture must be a member of the scene, as it is written to after the wait.
QFuture<void> FlowScene::showPicture(Picture *picture, QString path)
{
    // The path is stored before the reading begins, so the repeated calls from showState() stop
    // here instead of reading the same file again. Storing it also drops the old image at once.
    if (path == picture->path)
        co_return;
    *picture = {path, {}};
    const auto image = co_await GuiLib::inBackground(readPicture, path);
    if (picture->path != path) // Another one has been chosen meanwhile.
        co_return;
    picture->image = QPixmap::fromImage(image.value_or(QImage()));
    if (picture->image.isNull()) {
        picture->path.clear(); // It may be there when the flow is next shown.
        co_return;
    }
    fitSceneRect();
    invalidate({}, BackgroundLayer);
    emit m_view.flowChanged();
}

QRectF FlowScene::contentRect() const
{
    // Without a header image this is a null rectangle, which adds nothing when the bounds of the
    // items are united with it.
    QRectF content = m_header.image.rect();
    for (const ElementItem *element : m_elements)
        content |= element->sceneBoundingRect();
    for (const ConnectionItem *connection : m_connections)
        content |= connection->sceneBoundingRect();
    return content;
}

void FlowScene::fitSceneRect()
{
    // The small square at the origin keeps the origin in the scene and the room from being empty.
    // Content from (-100, 50) to (200, 250) becomes (-100, 0) to (200, 250). The left edge is
    // negative and moves to -124, the top stays at 0, and the right and bottom edges end at 224
    // and 274.
    QRectF room = contentRect() | QRectF(0, 0, 1, 1);
    if (room.left() < 0)
        room.setLeft(room.left() - around);
    if (room.top() < 0)
        room.setTop(room.top() - around);
    setRoom(room.adjusted(0, 0, around, around));
}

void FlowScene::makeRoomFor(const QRectF &rect)
{
    // Only enlarges the scene, so that it doesn't shrink under the pointer during a drag.
    // fitSceneRect() can take the extra room back later.
    if (!sceneRect().contains(rect))
        setRoom(sceneRect() | rect.adjusted(-around, -around, around, around));
}

void FlowScene::setRoom(const QRectF &room)
{
    QGraphicsView *shown = views().value(0);
    if (!shown)
        return setSceneRect(room);
    // The visible area is made part of the scene, since a view can't stay scrolled to a place
    // outside it.
    const QRectF inSight = shown->mapToScene(shown->viewport()->rect()).boundingRect();
    if (sceneRect() == (room | inSight))
        return;
    setSceneRect(room | inSight);
    // A new scene rectangle can shift what the view shows. If the former upper left corner now
    // lies at (30, 0) in the viewport, scrolling by 30 to the right brings it back to the edge.
    const QPoint moved = shown->mapFromScene(inSight.topLeft());
    shown->horizontalScrollBar()->setValue(shown->horizontalScrollBar()->value() + moved.x());
    shown->verticalScrollBar()->setValue(shown->verticalScrollBar()->value() + moved.y());
}

QColor FlowScene::ground() const
{
    return tone(isOnGreyGround(m_view) && !GuiLib::OnPaper::isTrue() ? Tone::RunningCanvas : Tone::Canvas);
}

void FlowScene::drawBackground(QPainter *painter, const QRectF &rect)
{
    const bool isOnGrey = isOnGreyGround(m_view) && !GuiLib::OnPaper::isTrue();
    painter->fillRect(rect, ground());
    if (!m_background.image.isNull()) {
        // Names stay readable on images that were made for light ground.
        const qreal onLightGround = isOnGrey ? imageOpacityOnGrey : 1;
        // The dark look decides first: there the image gets 0.2 on grey ground too. The opacity is
        // set back to 1 afterwards for the header image.
        painter->setOpacity(GuiLib::isDark() ? imageOpacityInTheDark : onLightGround);
        // The offset ties the tiles to the scene's origin and not to the part being redrawn. For
        // an image 256 wide and a part that begins at 300, drawing starts with column 44, so
        // neighbouring parts fit together.
        painter->drawTiledPixmap(rect, m_background.image, rect.topLeft());
        painter->setOpacity(1);
    } else if (m_view.isEditable() && !PlainLook::isOn() && painter->worldTransform().m11() > leastScaleForDots) {
        paintDots(*painter, rect);
    }
    if (!m_header.image.isNull())
        painter->drawPixmap(0, 0, m_header.image);
}

FlowItem *FlowScene::flowItem(const QString &id) const
{
    if (ElementItem *element = m_elements.value(id))
        return element;
    return m_connections.value(id);
}

FlowItem *FlowScene::flowItemAt(const QPointF &point) const
{
    // Qt returns the items from the top down, so the first match is the one that the user sees.
    // Items of other types are passed over.
    for (QGraphicsItem *item : items(point))
        if (item->type() == FlowItem::Type)
            return static_cast<FlowItem *>(item);
    return nullptr;
}

QString FlowScene::elementAt(const QPointF &point) const
{
    const FlowItem *item = flowItemAt(point);
    // Where a connection lies on top of an element, the answer is empty.
    return item && m_elements.contains(item->id()) ? item->id() : QString();
}

QStringList FlowScene::connectionsUnder(const QString &element) const
{
    const ElementItem *item = m_elements.value(element);
    QStringList touched;
    // An element that already has connections gets an empty list, whatever it lies on.
    if (!item || item->connections())
        return touched;
    for (const QGraphicsItem *other : items(item->outline()[0]))
        if (other->type() == FlowItem::Type && m_connections.contains(static_cast<const FlowItem *>(other)->id()))
            touched << static_cast<const FlowItem *>(other)->id();
    return touched;
}

QPoint FlowScene::freePlace(QPointF middle) const
{
    constexpr int step = 128;
    const auto isTaken = [this](const QPointF &point) {
        const QList<QGraphicsItem *> near = items(QRectF(point, QSizeF()).marginsAdded(QMarginsF() + ElementItem::pictureSize));
        return std::ranges::any_of(near, [](const QGraphicsItem *item) { return item->type() == FlowItem::Type; });
    };
    // Moves right until no flow item touches the area around the point. If the places at x = 200
    // and 328 are taken, the result is built around 456. The flow has a finite number of items, so
    // the loop ends.
    while (isTaken(middle))
        middle.rx() += step;
    return ElementItem::cornerAround(middle);
}

// All of an element, but only the middle of a connection, which may be longer than the view.
QRectF FlowScene::partToSee(const QString &id) const
{
    if (const ElementItem *element = m_elements.value(id))
        return element->sceneBoundingRect();
    const ConnectionItem *connection = m_connections.value(id);
    return connection ? QRectF(connection->center(), QSizeF(1, 1)) : QRectF();
}

bool FlowScene::isAnySeen(const QStringList &ids, const QRectF &inSight) const
{
    // Objects count as seen only when their part lies wholly in sight. An unknown id gives a null
    // rectangle, which is never contained.
    return std::any_of(ids.begin(), ids.end(), [&](const QString &id) { return inSight.contains(partToSee(id)); });
}

void FlowScene::reveal(const QStringList &ids)
{
    QGraphicsView *shown = views().value(0);
    const QRectF first = partToSee(ids.value(0));
    // Scrolls to the first id only; the others just decide whether scrolling is needed. An empty
    // list or an unknown first id leaves the view alone.
    if (shown && !first.isNull() && !isAnySeen(ids, shown->mapToScene(shown->viewport()->rect()).boundingRect()))
        shown->ensureVisible(first, around, around);
}

void FlowScene::revealAny()
{
    QGraphicsView *shown = views().value(0);
    if (!shown || m_elements.isEmpty())
        return;
    const QRectF inSight = shown->mapToScene(shown->viewport()->rect()).boundingRect();
    // The rectangle is as large as the visible area, so making it visible puts its corner at the
    // view's corner, 24 units left of and above the flow. A smaller one could end up at any edge.
    if (!isAnySeen(m_elements.keys(), inSight))
        shown->ensureVisible(QRectF(contentRect().topLeft() - QPointF(around, around), inSight.size()), 0, 0);
}

void FlowScene::showCursor(Qt::CursorShape shape)
{
    for (QGraphicsView *shown : views())
        if (shown->viewport()->cursor().shape() != shape)
            shown->viewport()->setCursor(shape);
}

void FlowScene::pointerLeft()
{
    if (m_mode == Mode::Connecting)
        leaveMode();
    // Reads the mode again, because leaveMode() may just have changed it. Drags such as moving or
    // framing go on outside the view and keep their state.
    if (m_mode == Mode::Resting || m_mode == Mode::Naming)
        hover(nowhere);
}

void FlowScene::showToolTip(const QPointF &point, const QPoint &globalPlace, QWidget *over) const
{
    const FlowItem *item = m_mode == Mode::Resting ? flowItemAt(point) : nullptr;
    if (!item)
        return QToolTip::hideText();
    QStringList texts{item->object().getName(), warningText(item->object(), m_view.validator())};
    if (hasProblem(item->id()))
        texts << tr("WARNING: ") + u"\n - "_s + m_problems[item->id()];
    // An object without a name or a warning would otherwise leave blank paragraphs in the tool
    // tip.
    texts.removeAll(QString());
    QToolTip::showText(globalPlace, GuiLib::plainToolTip(texts.join(u"\n\n"_s)), over);
}

void FlowScene::editName(const QString &id)
{
    FlowItem *item = flowItem(id);
    if (!item || !m_view.isEditable())
        return;
    // Any other gesture ends before the mode becomes Naming; the other way round, this call would
    // end the naming itself.
    leaveMode();
    m_mode = Mode::Naming;
    item->setMark(FlowItem::Naming);
    m_nameEditor = new NameEditor(item->object().getName(), item->namePlace(), [this, id](const QString *name) {
        // Deleted later, since this callback is handed to the editor, which may still be running
        // its own code when it calls back.
        if (m_nameEditor)
            m_nameEditor->deleteLater();
        // Set before the renaming, because showFlow() calls leaveMode() in any mode but Resting. A
        // null name means that the typing was given up, and the object stays as it is.
        m_mode = Mode::Resting;
        if (name)
            edits::renameObject(m_view, id, *name);
        // Looked up again by id: the item from the beginning may have been deleted while the name
        // was typed.
        if (FlowItem *named = flowItem(id))
            named->setMark(FlowItem::Naming, false);
    });
    addItem(m_nameEditor);
    m_nameEditor->setFocus();
}

} // namespace Pictora
