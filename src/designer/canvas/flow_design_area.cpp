/*
 * Shows one flow's scene, a scene of tiles for several flows, or an empty scene with a sentence,
 * and turns mouse, wheel, key and resize events into scrolling, zooming and calls to the scene.
 * showFlows() switches between the three when the ShownFlows change: it stores the place of the
 * flow that is left, sets the new scene and brings bars, badge and button into line. flowScene()
 * is null unless a flow's own scene is set, so it is tested before use. Signals of the shown flow
 * arrive through watch(), and countJobs() tells the scene which part can be seen.
 */
#include "designer/canvas/flow_design_area.h"

#include "designer/canvas/canvas_commands.h"
#include "designer/canvas/canvas_edits.h"
#include "designer/canvas/canvas_menu.h"
#include "designer/canvas/flow_scene.h"
#include "designer/canvas/flow_tiles.h"
#include "designer/canvas/flow_view.h"
#include "designer/canvas/state_badge.h"
#include "designer/elements/element_catalogue.h"
#include "designer/elements/new_objects.h"
#include "designer/widgets/designer_settings.h"
#include "designer/widgets/icons.h"
#include "designer/widgets/tones.h"
#include "env/xml_values.h"

#include <QContextMenuEvent>
#include <QMenu>
#include <QPainter>
#include <QScrollBar>
#include <QTimer>
#include <QToolButton>

using namespace Qt::StringLiterals;
using ZECore::XMLValues;

namespace Pictora {

namespace {

constexpr int scrollStepMilliseconds = 16;
// The quotient is rounded: 30 pixels out scroll by 10 in each timer step, a single pixel by none.
constexpr int pixelsOutsidePerPixelScrolled = 3;

const QString scaledKey = u"General/ScaleToFitFlows"_s;
// One step up from 1 gives 1.25, one step down gives 0.8, so a step up and a step down cancel out.
constexpr qreal zoomStep = 1.25;
constexpr qreal smallest = 0.1;
constexpr qreal largest = 4;
// Width of the strip inside the viewport that already counts as outside for scrollOn(). Without
// it, a canvas at the border of the screen could not be scrolled by dragging.
constexpr int edge = 16;

// The menu has no parent and deletes itself on closing, so the caller only has to pop it up.
QMenu *trafficMenu(FlowView &view, const QString &connection)
{
    auto *menu = new QMenu;
    menu->setObjectName(u"trafficMenu"_s);
    menu->setAttribute(Qt::WA_DeleteOnClose);
    const std::tuple<QString, QString, QString> kinds[] = {
        {XMLValues::DATA, FlowScene::tr("Carry Data"), u"traffic-data"_s},
        {XMLValues::LOG, FlowScene::tr("Carry Log"), u"traffic-log"_s},
        {XMLValues::DATAWITHLOG, FlowScene::tr("Carry Data with Log"), u"traffic-data-log"_s}};
    for (const auto &[type, text, icon] : kinds) {
        QAction *action = menu->addAction(GuiLib::icon(icon), text);
        // The view is the context of the connection, so the action does nothing once the view is
        // gone. The type is copied because the array ends with this function while the menu lives
        // on.
        QObject::connect(action, &QAction::triggered, &view,
                         [&view, connection, type = type] { edits::chooseTrafficType(view, connection, type); });
    }
    return menu;
}

} // namespace

FlowDesignArea::FlowDesignArea(ShownFlows &shown, ElementCatalogue &catalogue, OstrelConnection &connection, QWidget *parent)
    : QGraphicsView(parent), m_shown(shown), m_catalogue(catalogue), m_connection(connection), m_empty(new QGraphicsScene(this)),
      m_tiles(new FlowTiles(this)), m_badge(new StateBadge(this)), m_scrolling(new QTimer(this))
{
    setObjectName(u"canvas"_s);
    setFrameShape(NoFrame);
    setAlignment(Qt::AlignLeft | Qt::AlignTop);
    setRenderHints(QPainter::Antialiasing | QPainter::TextAntialiasing | QPainter::SmoothPixmapTransform);
    // Only changed areas are repainted. The sentence of drawForeground() belongs to no item, so
    // code that may change it must update the whole viewport.
    setViewportUpdateMode(MinimalViewportUpdate);
    setOptimizationFlag(DontAdjustForAntialiasing);
    // Qt is not to move the view when the scale changes: scrollTo() and centerOn() place it
    // explicitly.
    setTransformationAnchor(NoAnchor);
    setFocusPolicy(Qt::StrongFocus);
    setAcceptDrops(true);
    // Moves without a pressed button are needed too, as the scene may follow the pointer between
    // clicks.
    viewport()->setMouseTracking(true);
    m_scrolling->setInterval(scrollStepMilliseconds);
    connect(m_scrolling, &QTimer::timeout, this, &FlowDesignArea::scrollOn);
    connect(&shown, &ShownFlows::changed, this, &FlowDesignArea::showFlows);
    connect(m_tiles, &FlowTiles::selected, this, [this](FlowView *flow) {
        if (flow)
            // The properties pane is to show the flow itself.
            flow->select({});
        m_shown.pick(flow);
    });
    connect(m_tiles, &FlowTiles::opened, this, [this](FlowView *flow) { m_shown.show({flow}); });
    for (const QScrollBar *bar : {horizontalScrollBar(), verticalScrollBar()})
        connect(bar, &QScrollBar::valueChanged, this, &FlowDesignArea::countJobs);
    // Comes last because it uses the tiles, the badge and the connections made above. The create
    // button does not exist yet, which showFlows() allows for.
    showFlows();
}

void FlowDesignArea::setCreateAction(QAction *createFlow)
{
    auto *button = new QToolButton(viewport());
    button->setDefaultAction(createFlow);
    button->setToolButtonStyle(Qt::ToolButtonTextBesideIcon);
    button->setObjectName(u"createFlowButton"_s);
    m_createButton = button;
    // Run again because the visibility of the button is decided there.
    showFlows();
}

FlowScene *FlowDesignArea::flowScene() const
{
    return qobject_cast<FlowScene *>(scene());
}

// Remembers zoom and scroll position for the next time that the flow is shown.
void FlowDesignArea::keepPlace()
{
    // The scale is the same in both directions, so m11 is enough. The empty point is the
    // viewport's top left corner, which showPlace() later scrolls back to.
    if (flowScene())
        m_places.insert(flowScene()->view().flowId(), {transform().m11(), mapToScene(QPoint())});
}

// At first, a flow is seen from its upper left corner.
void FlowDesignArea::showPlace()
{
    // Fitting wins over the remembered place, which would undo it.
    if (isScaledToFit())
        return showScale();
    // Joining the content with a small square at the origin keeps the corner from lying right of
    // or below the origin. Content from (200, 150) is shown from (0, 0), content from (-50, 20)
    // from (-50, 0).
    const QPointF corner = (flowScene()->contentRect() | QRectF(0, 0, 1, 1)).topLeft();
    const auto [factor, place] = m_places.value(m_shown.current()->flowId(), {1, corner});
    setTransform(QTransform::fromScale(factor, factor));
    scrollTo(place, {});
}

// It may have been drawn on a larger screen. Before the canvas is seen, it does not have its size.
void FlowDesignArea::revealFlow()
{
    if (isVisible() && flowScene())
        flowScene()->revealAny();
}

void FlowDesignArea::showFlows()
{
    // Must run while the old scene and its transform are still set, or the place would be stored
    // for the wrong flow.
    keepPlace();
    if (flowScene())
        flowScene()->countJobs({}); // or it would go on looking into its folders
    // The bars take room from the viewport, so their policy has to fit the new flow before
    // showPlace() measures and scrolls.
    showBars();
    const QList<FlowView *> flows = m_shown.flows();
    const int maximum = FlowTiles::maximum();
    if (FlowView *flow = m_shown.current()) {
        setScene(&flow->scene());
        watch(flow->scene());
        showPlace();
        revealFlow();
        countJobs();
    } else if (flows.isEmpty() || (maximum >= 0 && flows.size() > maximum)) {
        // A negative maximum means no limit. With a maximum of 20, the twenty-first flow leads
        // here, and sentence() explains why nothing is shown.
        setScene(m_empty);
        resetTransform();
    } else {
        resetTransform();
        // The transform is reset first, so that a width in viewport pixels is also a width in the
        // scene.
        m_tiles->show(flows, viewport()->width());
        setScene(m_tiles);
        m_shown.pick(m_tiles->selectedFlow());
    }
    if (m_createButton)
        m_createButton->setVisible(flows.isEmpty());
    showBadge();
    viewport()->update();
}

void FlowDesignArea::showBadge()
{
    // The scroll bars have the ground of the canvas.
    QPalette colours = palette();
    colours.setColor(QPalette::Base, flowScene() ? flowScene()->ground() : GuiLib::tone(GuiLib::Tone::Canvas));
    // Setting a palette sends a PaletteChange event, which calls this method again. The comparison
    // ends that circle.
    if (colours.color(QPalette::Base) != palette().color(QPalette::Base))
        setPalette(colours);
    m_badge->showFor(m_shown.current());
    // isHidden() asks for the badge's own state. isVisible() would also be false while the canvas
    // itself is not on screen yet.
    const int height = m_badge->isHidden() ? 0 : m_badge->sizeHint().height();
    // Lays the viewport out anew, which leads back here.
    if (viewportMargins().bottom() != height)
        setViewportMargins(0, 0, 0, height);
    const QRect above = viewport()->geometry();
    // The badge fills the margin kept free below the viewport. QRect::bottom() is the last row
    // inside: for a viewport from 0 with height 500 it is 499, so the badge starts at 500.
    m_badge->setGeometry(above.left(), above.bottom() + 1, above.width(), height);
}

void FlowDesignArea::watch(FlowScene &scene)
{
    FlowView &flow = scene.view();
    // Replacing the context object deletes the old one and with it the connections to the flow
    // shown before. Otherwise that flow would go on changing the badge and the spoken name, and
    // connections would pile up with each visit.
    m_watch = std::make_unique<QObject>();
    connect(&scene, &FlowScene::folderChosen, m_watch.get(), [this](const QString &path) { emit folderChosen(path); });
    connect(&scene, &FlowScene::propertiesWanted, m_watch.get(), [this] { emit propertiesWanted(); });
    connect(&scene, &FlowScene::retryProcess, m_watch.get(),
            [this, &flow](const QString &element) { emit retryProcess(flow.flowId(), element); });
    connect(&scene, &FlowScene::trafficTypeWanted, m_watch.get(),
            [&flow](const QString &connection) { trafficMenu(flow, connection)->popup(QCursor::pos()); });
    for (const auto changed : {&FlowView::stateChanged, &FlowView::flowChanged})
        connect(&flow, changed, m_watch.get(), [this] {
            countJobs();
            showBadge();
            viewport()->update();
        });
    connect(&flow, &FlowView::selectionChanged, m_watch.get(), [this, &flow] { speakOf(flow, flow.selectedIds()); });
    connect(&scene, &FlowScene::targetChanged, m_watch.get(),
            [this, &flow](const QString &id) { speakOf(flow, QStringList(id)); });
    speakOf(flow, flow.selectedIds());
    // The scene that has just been set may not have the current messages, so the stored ones are
    // handed over again.
    setProblems(m_problems);
}

// Screen readers speak the name of the widget that has the keyboard when it changes.
void FlowDesignArea::speakOf(const FlowView &flow, const QStringList &ids)
{
    // Connections are described by the names of the objects at their two ends.
    const auto nameOf = [&flow](const QString &id) { return flow.flow()->getFlowObject(id).getName(); };
    QStringList names;
    for (const QString &id : ids) {
        const ZECore::FlowObject object = flow.flow()->getFlowObject(id);
        if (isElement(object))
            names << object.getName();
        else if (!object.isNull())
            names << tr("Connection from '%1' to '%2'").arg(nameOf(object.sourceId()), nameOf(object.destinationId()));
    }
    // Ids that the flow no longer knows are left out above. If no name remains, as with an empty
    // selection, the flow's name is spoken.
    setAccessibleName(names.isEmpty() ? flow.flowName() : names.join(u", "_s));
}

void FlowDesignArea::setProblems(const QMap<std::pair<QString, QString>, QString> &problems)
{
    // Kept even when no flow is shown, because watch() passes them to the next one.
    m_problems = problems;
    FlowView *flow = m_shown.current();
    if (!flow)
        return;
    QMap<QString, QString> ofFlow;
    for (auto problem = problems.begin(); problem != problems.end(); ++problem)
        if (problem.key().first == flow->flowId())
            ofFlow.insert(problem.key().second, problem.value());
    // Also called with an empty map, so that the scene learns when its last message is gone.
    flow->scene().showProblems(ofFlow);
}

void FlowDesignArea::countJobs()
{
    // A hidden canvas passes an empty rectangle, as showFlows() does for the scene it leaves, so
    // that no folders are looked into for something nobody sees.
    if (FlowScene *shown = flowScene())
        shown->countJobs(isVisible() ? mapToScene(viewport()->rect()).boundingRect() : QRectF());
}

void FlowDesignArea::addElement(const QString &type)
{
    FlowScene *shown = flowScene();
    if (!shown)
        return;
    if (isConnectionTool(type)) {
        // Without a selection the id is empty, and the connection starts without a given source.
        shown->startConnection(shown->view().selectedIds().value(0));
        return setFocus();
    }
    const QPointF middle = mapToScene(viewport()->rect().center());
    shown->commands().addElement(type, shown->freePlace(middle));
    shown->reveal(shown->view().selectedIds());
}

void FlowDesignArea::scaleToFit(bool fit)
{
    const FlowView *flow = m_shown.current();
    if (!flow)
        return;
    QStringList scaled = GuiLib::readDesignerSetting(scaledKey).toStringList();
    // Removing first keeps the id from being listed twice when fitting is chosen again.
    scaled.removeAll(flow->flowId());
    if (fit)
        scaled << flow->flowId();
    // Must be written before the two calls below, as both read the setting through
    // isScaledToFit(). When fitting is switched off, showScale() leaves the flow at scale 1.
    GuiLib::writeDesignerSetting(scaledKey, scaled);
    showBars();
    showScale();
}

// Scroll bars never come and go with the content. The content follows the space that they leave, so at some sizes that would
// go on in an endless loop. A bar with nothing to scroll is drawn as plain ground.
void FlowDesignArea::showBars()
{
    const Qt::ScrollBarPolicy policy = isScaledToFit() ? Qt::ScrollBarAlwaysOff : Qt::ScrollBarAlwaysOn;
    setHorizontalScrollBarPolicy(policy);
    setVerticalScrollBarPolicy(policy);
}

bool FlowDesignArea::isScaledToFit() const
{
    const FlowView *flow = m_shown.current();
    return flow && GuiLib::readDesignerSetting(scaledKey).toStringList().contains(flow->flowId());
}

void FlowDesignArea::showScale()
{
    resetTransform();
    const QRectF content = flowScene() ? flowScene()->contentRect() : QRectF();
    if (!isScaledToFit() || content.isEmpty())
        return;
    const int margin = GuiLib::space(3);
    const QSizeF room = viewport()->size() - QSize(2 * margin, 2 * margin);
    // The tighter direction decides, and 1 is the upper limit, so small flows are not enlarged.
    // Content of 1600 by 900 in a room of 800 by 600 gives 0.5 and 0.67, so 0.5 is used.
    const qreal factor = std::min({1.0, room.width() / content.width(), room.height() / content.height()});
    scale(factor, factor);
    centerOn(content.center());
}

// What is under the pointer stays there.
void FlowDesignArea::zoom(qreal steps)
{
    const qreal now = transform().m11();
    // At a limit the factor just stays: a step up from 4 gives 4 again.
    const qreal wanted = std::clamp(now * std::pow(zoomStep, steps), smallest, largest);
    const QRect room = viewport()->rect();
    const QPoint pointer = viewport()->mapFromGlobal(QCursor::pos());
    // When zooming is not done with the pointer over the canvas, for example by a command, the
    // middle stays in place instead.
    const QPoint fixed = room.contains(pointer) ? pointer : room.center();
    const QPointF point = mapToScene(fixed);
    if (flowScene())
        flowScene()->makeRoomFor({point - QPointF(fixed) / wanted, QSizeF(room.size()) / wanted});
    scale(wanted / now, wanted / now);
    scrollTo(point, fixed);
    if (flowScene())
        flowScene()->fitSceneRect();
    // The visible part can change although neither scroll bar changes its value.
    countJobs();
}

void FlowDesignArea::scrollTo(const QPointF &point, const QPoint &place)
{
    // The distance in pixels between where the point is and where it should be. If it lies at x
    // 120 and belongs at 100, the bar moves on by 20. The bars stop at their ends, so the place
    // may not be reached exactly.
    const QPoint by = mapFromScene(point) - place;
    horizontalScrollBar()->setValue(horizontalScrollBar()->value() + by.x());
    verticalScrollBar()->setValue(verticalScrollBar()->value() + by.y());
}

void FlowDesignArea::showTilesAnew()
{
    // Includes the empty scene, since a higher maximum can make room for tiles that were too many
    // before. A single flow is left alone.
    if (!flowScene())
        showFlows();
}

FlowView *FlowDesignArea::selectedTile() const
{
    return scene() == m_tiles ? m_tiles->selectedFlow() : nullptr;
}

bool FlowDesignArea::event(QEvent *event)
{
    // The base class goes first, so that the code below works with the state after the event.
    const bool isDone = QGraphicsView::event(event);
    // The panes around the canvas find their sizes only after it is shown.
    if (event->type() == QEvent::Show)
        QTimer::singleShot(0, this, &FlowDesignArea::revealFlow);
    if (event->type() == QEvent::Show || event->type() == QEvent::Hide)
        countJobs();
    else if (event->type() == QEvent::PaletteChange)
        showBadge();
    return isDone;
}

bool FlowDesignArea::viewportEvent(QEvent *event)
{
    if (event->type() == QEvent::ToolTip && flowScene()) {
        const QPoint place = static_cast<QHelpEvent *>(event)->pos();
        flowScene()->showToolTip(mapToScene(place), viewport()->mapToGlobal(place), viewport());
        // Handled here for the whole scene, so the base class does not look for a tool tip of its
        // own.
        return true;
    }
    return QGraphicsView::viewportEvent(event);
}

void FlowDesignArea::mousePressEvent(QMouseEvent *event)
{
    // The middle button is kept from the scene, which would otherwise take the drag for an action
    // on an element.
    if (event->button() != Qt::MiddleButton)
        return QGraphicsView::mousePressEvent(event);
    m_draggedFrom = event->pos();
    viewport()->setCursor(Qt::ClosedHandCursor);
}

void FlowDesignArea::mouseMoveEvent(QMouseEvent *event)
{
    if (!m_draggedFrom) {
        QGraphicsView::mouseMoveEvent(event);
        // The timer needs the last position, as no events arrive while the pointer rests at the
        // edge.
        m_pointer = event->pos();
        // Asked after the base class has passed the move on, because that move may be what makes
        // the scene follow the pointer. scrollOn() stops the timer again if there is nothing to
        // scroll.
        if (flowScene() && flowScene()->followsPointer() && !m_scrolling->isActive())
            m_scrolling->start();
        return;
    }
    const QPoint by = event->pos() - *m_draggedFrom;
    m_draggedFrom = event->pos();
    // Subtracted, so that the ground moves with the hand: 10 pixels to the right lower the bar's
    // value by 10.
    horizontalScrollBar()->setValue(horizontalScrollBar()->value() - by.x());
    verticalScrollBar()->setValue(verticalScrollBar()->value() - by.y());
}

// Tab goes through the elements before it leaves the canvas.
bool FlowDesignArea::focusNextPrevChild(bool next)
{
    // When the canvas is being hidden, Qt calls this to pass the focus on.
    const bool isKey = isVisible();
    // When stepOn() returns false, there is no further element to go to and the focus leaves the
    // canvas in the usual way.
    return (isKey && flowScene() && flowScene()->stepOn(next)) || QGraphicsView::focusNextPrevChild(next);
}

// Scrolls while something is dragged at the edge, faster the further out it is.
void FlowDesignArea::scrollOn()
{
    const QRect calm = viewport()->rect().adjusted(edge, edge, -edge, -edge);
    // The nearest point of the calm area. In a viewport 800 wide that area reaches from 16 to 783,
    // so a pointer at 813 is 30 pixels out. std::max covers a viewport narrower than both strips,
    // where the upper bound would fall below the lower one, which std::clamp does not allow.
    const QPoint nearest(std::clamp(m_pointer.x(), calm.left(), std::max(calm.left(), calm.right())),
                         std::clamp(m_pointer.y(), calm.top(), std::max(calm.top(), calm.bottom())));
    const QPoint by = (m_pointer - nearest) / pixelsOutsidePerPixelScrolled;
    // Also ends the timer when the drag is over or the pointer is back in the calm area. The next
    // move starts it again if needed.
    if (!flowScene() || !flowScene()->followsPointer() || by.isNull())
        return m_scrolling->stop();
    horizontalScrollBar()->setValue(horizontalScrollBar()->value() + by.x());
    verticalScrollBar()->setValue(verticalScrollBar()->value() + by.y());
    // The scene has moved below a resting pointer, so what is dragged would stay behind. A
    // repeated move lets it catch up. It goes straight to the base class, because the handler here
    // would only record the same position.
    QMouseEvent again(QEvent::MouseMove, m_pointer, viewport()->mapToGlobal(m_pointer), Qt::NoButton,
                      QGuiApplication::mouseButtons(), QGuiApplication::keyboardModifiers());
    QGraphicsView::mouseMoveEvent(&again);
}

void FlowDesignArea::mouseReleaseEvent(QMouseEvent *event)
{
    if (event->button() != Qt::MiddleButton)
        return QGraphicsView::mouseReleaseEvent(event);
    m_draggedFrom.reset();
    viewport()->unsetCursor();
}

void FlowDesignArea::wheelEvent(QWheelEvent *event)
{
    // Ctrl must be the only modifier. Other combinations, and the wheel over tiles, are left to
    // Qt.
    if (event->modifiers() != Qt::ControlModifier || !flowScene())
        return QGraphicsView::wheelEvent(event);
    // Touch pads report fractions of a step.
    zoom(event->angleDelta().y() / qreal(QWheelEvent::DefaultDeltasPerStep));
    event->accept();
}

void FlowDesignArea::focusInEvent(QFocusEvent *event)
{
    QGraphicsView::focusInEvent(event);
    if (flowScene())
        flowScene()->setActiveLook(true);
}

void FlowDesignArea::focusOutEvent(QFocusEvent *event)
{
    QGraphicsView::focusOutEvent(event);
    // A popup menu only borrows the keyboard, so the active look and a name being typed survive
    // it.
    if (!flowScene() || event->reason() == Qt::PopupFocusReason)
        return;
    flowScene()->setActiveLook(false);
    // The menu bar takes the keyboard after its menu has had it, and the scene forgets then who is to get it back.
    if (flowScene()->isNaming())
        flowScene()->leaveMode();
}

void FlowDesignArea::leaveEvent(QEvent *event)
{
    if (flowScene())
        flowScene()->pointerLeft();
    QGraphicsView::leaveEvent(event);
}

void FlowDesignArea::resizeEvent(QResizeEvent *event)
{
    if (flowScene())
        // This must come before the scroll bars are adjusted to the old scene rectangle.
        flowScene()->fitSceneRect();
    QGraphicsView::resizeEvent(event);
    // Centred, and a little below the middle, where drawForeground() writes its sentence.
    if (m_createButton)
        m_createButton->move((viewport()->width() - m_createButton->sizeHint().width()) / 2,
                             viewport()->height() / 2 + GuiLib::space(5));
    // Tiles are arranged by width and a fitted flow by the whole size, so both depend on the new
    // viewport. A flow at its own scale needs neither.
    if (scene() == m_tiles)
        m_tiles->show(m_shown.flows(), viewport()->width());
    else if (isScaledToFit())
        showScale();
    countJobs();
    showBadge();
}

void FlowDesignArea::contextMenuEvent(QContextMenuEvent *event)
{
    if (FlowScene *shown = flowScene()) {
        shown->leaveMode();
        const FlowItem *selected = shown->flowItem(shown->view().selectedIds().value(0));
        // A menu opened by key belongs to the first selected item, wherever the pointer is.
        // Without a selection the position of the event is used.
        const bool isByKey = event->reason() == QContextMenuEvent::Keyboard && selected;
        const QPoint place = isByKey ? mapFromScene(selected->center()) : event->pos();
        const QPointF point = isByKey ? selected->center() : mapToScene(place);
        // There may be no menu for this place, and then nothing opens.
        if (QMenu *menu = makeCanvasMenu({*shown, m_catalogue, m_connection, *this, point}))
            menu->popup(viewport()->mapToGlobal(place));
        return;
    }
    makeTilesMenu(scene() == m_tiles ? m_tiles->flowAt(mapToScene(event->pos())) : nullptr, m_connection, *this)
        ->popup(event->globalPos());
}

QString FlowDesignArea::sentence() const
{
    // An empty result means that nothing is written. An empty flow that cannot be edited gets no
    // invitation to drag elements.
    if (const FlowScene *shown = flowScene())
        return shown->isEmpty() && shown->view().isEditable() ? tr("Drag elements here from the elements pane.") : QString();
    if (m_shown.flows().isEmpty())
        return tr("Select a flow in the flows pane.");
    // If there are flows but neither a flow's scene nor the tiles are set, showFlows() found more
    // of them than the maximum.
    return scene() == m_tiles
               ? QString()
               : tr("The selection contains more than %1 flows;\nto display tiles lower the number of selected flows or\n"
                    "right-click here to adjust the maximum number of displayed tiles")
                     .arg(FlowTiles::maximum());
}

void FlowDesignArea::drawForeground(QPainter *painter, const QRectF &)
{
    const QString text = sentence();
    if (text.isEmpty())
        return;
    painter->save();
    // The text is placed in viewport pixels, so it must not be scaled or scrolled with the scene.
    painter->resetTransform();
    painter->setPen(GuiLib::tone(GuiLib::Tone::Quiet));
    painter->drawText(viewport()->rect(), Qt::AlignCenter, text);
    painter->restore();
}

} // namespace Pictora
