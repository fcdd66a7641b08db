#pragma once

#include "designer/canvas/flow_scene.h"

namespace Pictora {

// What follows the pointer: the line of a connection in the making, with the folder that would come in between, or the frame
// that selects.
class FlowScene::Band : public QGraphicsItem
{
public:
    Band();

    void showLine(const QLineF &line, bool isAllowed, bool withFolder);
    void showFrame(const QRectF &frame);
    void setCopying(bool copies);

    QRectF boundingRect() const override;
    void paint(QPainter *painter, const QStyleOptionGraphicsItem *option, QWidget *widget) override;

private:
    QLineF m_line;
    QRectF m_frame;
    bool m_isAllowed = false;
    bool m_withFolder = false;
    bool m_copies = false;
};

} // namespace Pictora
