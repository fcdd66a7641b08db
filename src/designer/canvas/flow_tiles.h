#pragma once

#include <QGraphicsScene>

namespace Pictora {

class FlowView;

// Several flows as pictures, in rows. One is painted a turn of the event loop, and again when its flow changes.
class FlowTiles : public QGraphicsScene
{
    Q_OBJECT

public:
    explicit FlowTiles(QObject *parent = nullptr);

    // Lays the flows out in rows of the given width.
    void show(const QList<FlowView *> &flows, int width);

    FlowView *flowAt(const QPointF &point) const;
    FlowView *selectedFlow() const;

    // The most tiles that are shown. A negative number means no limit.
    static int maximum();

    // The settings that shape the tiles, and their defaults.
    static inline const QString inARowKey = QStringLiteral("Workspace/Canvas/TilesInARow");
    static inline const QString maximumKey = QStringLiteral("Workspace/Canvas/MaximumTiles");
    static constexpr int defaultInARow = 3;
    static constexpr int defaultMaximum = 16;

signals:
    // The flow is null when no tile is selected.
    void selected(Pictora::FlowView *flow);

    void opened(Pictora::FlowView *flow);

protected:
    void mousePressEvent(QGraphicsSceneMouseEvent *event) override;
    void mouseDoubleClickEvent(QGraphicsSceneMouseEvent *event) override;
    void keyPressEvent(QKeyEvent *event) override;

private:
    class Tile;
    void paintNext();
    Tile *tileAt(const QPointF &point) const;
    Tile *takeTile(FlowView &flow);
    void select(const Tile *wanted);

    QList<Tile *> m_tiles;
};

} // namespace Pictora
