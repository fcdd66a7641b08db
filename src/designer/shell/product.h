#pragma once

#include <QPixmap>
#include <QString>

namespace Pictora {

// What splash and about dialog show of this edition.
QString productTitle(); // maker, product, release
QPixmap productPicture(qreal density);
QString supportInfo(); // for people who help: what runs on which system

} // namespace Pictora
