/*
 * Shows flows as a grid of small pictures, where the mouse or the keys select one or open it.
 * show() works out the columns, reuses the tiles of flows that stay and deletes the others. A tile
 * becomes stale when its flow changes or its size does. paintNext() renews one stale tile and
 * queues itself for the next, so that input is handled in between, and a timer starts this chain
 * again for later changes. The selection is a flag in the tiles, so a reused tile keeps it.
 */
#include "designer/canvas/flow_tiles.h"

#include "designer/canvas/flow_picture.h"
#include "designer/canvas/flow_view.h"
#include "designer/widgets/designer_settings.h"
#include "designer/widgets/labels.h"
#include "designer/widgets/tones.h"
#include "env/xml_key.h"

#include <QGraphicsItem>
#include <QGraphicsSceneMouseEvent>
#include <QGraphicsView>
#include <QGuiApplication>
#include <QKeyEvent>
#include <QPainter>
#include <QTimer>

using GuiLib::space;
using GuiLib::Tone;
using GuiLib::tone;
using ZECore::XMLKey;

namespace Pictora {

namespace {

constexpr qreal tileRadius = 6;
// Several changes between two ticks cost one new picture.
constexpr int renewalMilliseconds = 500;

constexpr int smallestTile = 150;
constexpr int nameHeight = 28;
constexpr int inset = 4;

int tilesInARow()
{
    // At least one, because the columns are a divisor. A setting that is no number reads as 0.
    return std::max(1, GuiLib::readDesignerSetting(FlowTiles::inARowKey, FlowTiles::defaultInARow).toInt());
}

} // namespace

class FlowTiles::Tile : public QGraphicsItem
{
public:
    explicit Tile(FlowView &flow) : m_flow(&flow)
    {
        // A change only marks the tile. The costly painting is left to paintNext().
        for (const auto changed : {&FlowView::flowChanged, &FlowView::stateChanged})
            QObject::connect(&flow, changed, &m_watch, [this] { m_isStale = true; });
    }

    // The old picture is shown until the new one is painted.
    void place(const QPointF &corner, int size)
    {
        setPos(corner);
        // A tile that only moves keeps its picture.
        if (size == m_size)
            return;
        // The scene must hear of the change while boundingRect() still gives the old size.
        prepareGeometryChange();
        m_size = size;
        m_isStale = true;
    }

    FlowView *flow() const { return m_flow; }
    // The flow may be deleted before its tile. Such a tile is never stale, so renew() can rely on
    // m_flow.
    bool isStale() const { return m_isStale && m_flow; }
    void select(bool selected)
    {
        m_isSelected = selected;
        update();
    }
    bool isSelectedTile() const { return m_isSelected; }

    void renew(qreal density)
    {
        // This is cleared first, so that a change during the painting makes the tile stale again.
        m_isStale = false;
        setToolTip(GuiLib::plainToolTip(m_flow->flow()->getHeader().getFieldAsString(XMLKey::DESCRIPTION)));
        m_picture = thumbnailOf(*m_flow, pictureArea().size().toSize(), density);
        update();
    }

    // The edge of a selected tile is 2 wide and centred on the frame, so it reaches out by 1 on
    // each side.
    QRectF boundingRect() const override { return {-1, -1, m_size + 2.0, m_size + 2.0}; }

    void paint(QPainter *painter, const QStyleOptionGraphicsItem *, QWidget *) override
    {
        const QRectF frame(0, 0, m_size, m_size);
        const QRectF name(space(2), m_size - nameHeight, m_size - 2 * space(2), nameHeight);
        painter->setPen(m_isSelected ? QPen(tone(Tone::SelectionEdge), 2) : QPen(tone(Tone::Line), 1));
        painter->setBrush(m_isSelected ? tone(Tone::Selection) : tone(Tone::Canvas));
        painter->drawRoundedRect(frame, tileRadius, tileRadius);
        painter->setPen(tone(Tone::Ink));
        if (m_picture.isNull())
            painter->drawText(frame, Qt::AlignCenter, QObject::tr("Loading..."));
        else
            painter->drawPixmap(pictureArea(), m_picture, m_picture.rect());
        const QString text = m_flow ? m_flow->flowName() : QString();
        painter->drawText(name, Qt::AlignCenter, painter->fontMetrics().elidedText(text, Qt::ElideRight, int(name.width())));
    }

private:
    // The strip for the name stays free below. A tile of 150 leaves a picture of 142 by 118.
    QRectF pictureArea() const { return QRectF(inset, inset, m_size - 2 * inset, m_size - nameHeight - inset); }

    QPointer<FlowView> m_flow;
    int m_size = 0;
    QPixmap m_picture;
    bool m_isSelected = false;
    bool m_isStale = true;

    // The context of the signal connections, which end with the tile.
    QObject m_watch;
};

FlowTiles::FlowTiles(QObject *parent) : QGraphicsScene(parent)
{
    auto *renewing = new QTimer(this);
    renewing->setInterval(renewalMilliseconds);
    connect(renewing, &QTimer::timeout, this, &FlowTiles::paintNext);
    renewing->start();
}

int FlowTiles::maximum()
{
    return GuiLib::readDesignerSetting(maximumKey, defaultMaximum).toInt();
}

void FlowTiles::show(const QList<FlowView *> &flows, int width)
{
    const int gap = space(3);
    int columns = std::clamp<int>(int(flows.size()), 1, tilesInARow());
    // Columns are dropped until the tiles are large enough. With a gap of 12 and a width of 480,
    // three columns give 144, which is too small, and two give 222.
    while (columns > 1 && (width - gap) / columns - gap < smallestTile)
        --columns;
    // A single column may be wider than the given width, because tiles do not shrink below the
    // smallest size.
    const int size = std::max(smallestTile, (width - gap) / columns - gap);
    QList<Tile *> tiles;
    for (FlowView *flow : flows) {
        const int index = int(tiles.size());
        // takeTile() removes the tile from m_tiles, so only unused ones are left there after the
        // loop.
        tiles << takeTile(*flow);
        tiles.last()->place({qreal(gap + (index % columns) * (size + gap)), qreal(gap + (index / columns) * (size + gap))}, size);
    }
    // What is left belongs to flows that are no longer shown.
    qDeleteAll(std::exchange(m_tiles, tiles));
    // Rounded up: 7 flows in 3 columns need 3 rows.
    const int rows = (int(flows.size()) + columns - 1) / columns;
    setSceneRect(0, 0, columns * (size + gap) + gap, rows * (size + gap) + gap);
}

FlowTiles::Tile *FlowTiles::takeTile(FlowView &flow)
{
    for (qsizetype i = 0; i < m_tiles.size(); ++i)
        if (m_tiles[i]->flow() == &flow)
            return m_tiles.takeAt(i);
    auto *tile = new Tile(flow);
    addItem(tile);
    // By the next turn of the event loop show() has placed the tile and stored it in m_tiles,
    // where paintNext() looks for it.
    QTimer::singleShot(0, this, &FlowTiles::paintNext);
    return tile;
}

void FlowTiles::paintNext()
{
    const auto stale = std::find_if(m_tiles.begin(), m_tiles.end(), [](const Tile *tile) { return tile->isStale(); });
    // Tiles are not painted while they are hidden.
    if (stale == m_tiles.end() || views().isEmpty())
        return;
    (*stale)->renew(qGuiApp->devicePixelRatio());
    QTimer::singleShot(0, this, &FlowTiles::paintNext);
}

FlowTiles::Tile *FlowTiles::tileAt(const QPointF &point) const
{
    // The cast holds because tiles are the only items added to this scene.
    return static_cast<Tile *>(itemAt(point, {}));
}

FlowView *FlowTiles::flowAt(const QPointF &point) const
{
    const Tile *tile = tileAt(point);
    return tile ? tile->flow() : nullptr;
}

FlowView *FlowTiles::selectedFlow() const
{
    for (const Tile *tile : m_tiles)
        if (tile->isSelectedTile())
            return tile->flow();
    return nullptr;
}

void FlowTiles::mousePressEvent(QGraphicsSceneMouseEvent *event)
{
    // A click between the tiles finds none and clears the selection.
    select(tileAt(event->scenePos()));
}

void FlowTiles::select(const Tile *wanted)
{
    for (Tile *tile : std::as_const(m_tiles))
        tile->select(tile == wanted);
    emit selected(wanted ? wanted->flow() : nullptr);
}

void FlowTiles::keyPressEvent(QKeyEvent *event)
{
    const auto now = std::find_if(m_tiles.cbegin(), m_tiles.cend(), [](const Tile *tile) { return tile->isSelectedTile(); });
    const qsizetype index = now == m_tiles.cend() ? -1 : now - m_tiles.cbegin();
    if (!m_tiles.isEmpty() && (event->key() == Qt::Key_Right || event->key() == Qt::Key_Left)) {
        const int step = event->key() == Qt::Key_Right ? 1 : -1;
        // Without a selection the index is -1, and both keys lead to the first tile: Right gives
        // 0, and Left gives -2, which is clamped to 0. At either end the selection stays.
        const Tile *next = m_tiles[std::clamp<qsizetype>(index + step, 0, m_tiles.size() - 1)];
        select(next);
        for (QGraphicsView *view : views())
            view->ensureVisible(next, space(3), space(3));
    } else if ((event->key() == Qt::Key_Return || event->key() == Qt::Key_Enter) && selectedFlow()) {
        emit opened(selectedFlow());
    } else {
        event->ignore();
    }
}

void FlowTiles::mouseDoubleClickEvent(QGraphicsSceneMouseEvent *event)
{
    if (FlowView *flow = flowAt(event->scenePos()))
        emit opened(flow);
}

} // namespace Pictora
