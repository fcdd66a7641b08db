/*
 * Finds the picture of an element type: first the one stored at run time under the lower-case id,
 * then the icon named after the id, and last the icon for undefined types.
 */
#include "designer/elements/element_pictures.h"

#include "designer/widgets/icons.h"

#include <QHash>

using namespace Qt::StringLiterals;

namespace Pictora {

namespace {

QHash<QString, QIcon> &declaredPictures()
{
    static QHash<QString, QIcon> pictures;
    return pictures;
}

} // namespace

QIcon elementPicture(const QString &type)
{
    // A type without a stored picture gives a null icon here, which leads on to the icons.
    const QIcon declared = declaredPictures().value(type.toLower());
    if (!declared.isNull())
        return declared;
    const QIcon own = GuiLib::icon(u"elements/"_s + type);
    return own.isNull() ? GuiLib::icon(u"elements/Undefined"_s) : own;
}

void setElementPicture(const QString &type, const QIcon &picture)
{
    declaredPictures().insert(type.toLower(), picture);
}

} // namespace Pictora
