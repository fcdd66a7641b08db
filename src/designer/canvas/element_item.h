#pragma once

#include "designer/canvas/connection_path.h"
#include "designer/canvas/flow_item.h"

#include <QIcon>
#include <QStaticText>

namespace Pictora {

class ElementPicture;

// Picture, name below, and the marks around them. The item's place is the top left corner of the 32-pixel picture.
class ElementItem : public FlowItem
{
public:
    static constexpr int pictureSize = 32;
    static constexpr int endless = 100; // jobs from which on a playing picture stands for the number

    explicit ElementItem(const ZECore::FlowObject &element);

    void setElement(const ZECore::FlowObject &element);
    void setJobs(int jobs); // -1: not counted
    int jobs() const { return m_jobs; }

    QPointF center() const override { return pos() + QPointF(pictureSize, pictureSize) / 2; }
    static QPoint cornerAround(const QPointF &center) { return (center - QPointF(pictureSize, pictureSize) / 2).toPoint(); }
    Outline outline() const;                           // in the scene
    bool hasHandleAt(const QPointF &scenePoint) const; // from which a connection is drawn
    void showHandle(bool shown);

    bool hasNameAt(const QPointF &scenePoint) const override;
    QPointF namePlace() const override;
    QRectF boundingRect() const override;
    QPainterPath shape() const override;
    void paint(QPainter *painter, const QStyleOptionGraphicsItem *option, QWidget *widget) override;

private:
    void layOutName();
    void paintGround(QPainter &painter) const;
    void paintName(QPainter &painter) const;
    void paintMarks(QPainter &painter) const;
    void paintJobs(QPainter &painter) const;

    struct NameLine
    {
        QStaticText text, strongText; // each is laid out for one font
        qreal width, strongWidth;
    };

    std::shared_ptr<ElementPicture> m_picture;
    QIcon m_program; // that an Application is known to be
    QList<NameLine> m_nameLines;
    QRectF m_nameRect; // around the picture's corner
    int m_jobs = -1;
    bool m_hasHandle = false;
};

} // namespace Pictora
