/*
 * Shares one picture among the elements of a type and keeps its pixmap until another size is
 * needed.
 */
#include "designer/canvas/element_picture.h"

#include "designer/elements/element_pictures.h"
#include "designer/widgets/icons.h"

#include <QHash>

namespace Pictora {

std::shared_ptr<ElementPicture> ElementPicture::of(const QString &type)
{
    // Weak pointers let a picture go with its last user. The entry stays, lock() then gives null,
    // and the next call replaces it.
    static QHash<QString, std::weak_ptr<ElementPicture>> known;
    std::shared_ptr<ElementPicture> picture = known.value(type).lock();
    if (!picture) {
        picture = std::make_shared<ElementPicture>(elementPicture(type));
        known.insert(type, picture);
    }
    return picture;
}

void ElementPicture::paint(QPainter &painter, const QRectF &place)
{
    const QSize size = (place.size() * GuiLib::densityOf(painter)).toSize();
    if (m_rendered.size() != size)
        m_rendered = m_icon.pixmap(size, 1);
    painter.drawPixmap(place, m_rendered, m_rendered.rect());
}

} // namespace Pictora
