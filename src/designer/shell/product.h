#pragma once

#include <QPixmap>
#include <QString>

namespace Pictora {

// What splash and about dialog show of this edition.
// The maker, the product and the release in one line.
QString productTitle();

QPixmap productPicture(qreal density);

// Tells support staff what runs on which system.
QString supportInfo();

} // namespace Pictora
