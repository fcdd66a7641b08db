#pragma once

#include <QGraphicsTextItem>

#include <functional>

namespace Pictora {

// The one in-place editor for names. Return or a click elsewhere takes the name, Escape leaves the old one.
class NameEditor : public QGraphicsTextItem
{
public:
    // `done` gets the new name, or null when the user has cancelled.
    NameEditor(const QString &name, const QPointF &middle, std::function<void(const QString *name)> done);

    void finish(bool take);

protected:
    void keyPressEvent(QKeyEvent *event) override;
    void focusOutEvent(QFocusEvent *event) override;
    void paint(QPainter *painter, const QStyleOptionGraphicsItem *option, QWidget *widget) override;

private:
    // The middle of the first line.
    const QPointF m_middle;

    std::function<void(const QString *)> m_done;
};

} // namespace Pictora
