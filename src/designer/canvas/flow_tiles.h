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

    // The setting "Workspace/Canvas/MaximumTiles". A negative number means no limit.
    static int maximum();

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
