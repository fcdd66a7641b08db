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

    // From this many jobs on, a symbol is shown in place of the number.
    static constexpr int endless = 100;

    explicit ElementItem(const ZECore::FlowObject &element);

    void setElement(const ZECore::FlowObject &element);

    // A negative number means that the jobs are not counted.
    void setJobs(int jobs);

    int jobs() const { return m_jobs; }

    QPointF center() const override { return pos() + QPointF(pictureSize, pictureSize) / 2; }
    static QPoint cornerAround(const QPointF &center) { return (center - QPointF(pictureSize, pictureSize) / 2).toPoint(); }

    // In scene coordinates.
    Outline outline() const;

    // True on the handle from which a connection is drawn.
    bool hasHandleAt(const QPointF &scenePoint) const;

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
        // Each text is laid out for one font.
        QStaticText text;
        QStaticText strongText;

        qreal width;
        qreal strongWidth;
    };

    std::shared_ptr<ElementPicture> m_picture;

    // The icon of the program that an Application element runs, when it is known.
    QIcon m_program;

    QList<NameLine> m_nameLines;

    // Relative to the top left corner of the picture.
    QRectF m_nameRect;

    int m_jobs = -1;
    bool m_hasHandle = false;
};

} // namespace Pictora
