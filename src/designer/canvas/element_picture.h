#pragma once

#include <QIcon>
#include <QPainter>

#include <memory>

namespace Pictora {

// The picture of one element type, rendered once for the scale in use.
class ElementPicture
{
public:
    static std::shared_ptr<ElementPicture> of(const QString &type);

    explicit ElementPicture(const QIcon &icon) : m_icon(icon) {}
    void paint(QPainter &painter, const QRectF &place);

private:
    const QIcon m_icon;
    QPixmap m_rendered;
};

} // namespace Pictora
