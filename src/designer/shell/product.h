#pragma once

#include <QPixmap>
#include <QString>

// What the splash and the about dialog show. A customised edition's own texts and pictures come first.
namespace Pictora::product {

// The maker, the product and the release number in one line.
QString shortTitle();

// The short title with the update, the release type and what else the edition adds.
QString title();

// HTML. Without a customised text it links to the web site and the mail address that the settings name, and to our help.
QString linkText();

QString shortCopyright();

// The components of others that the product contains, with their licences.
QString longCopyright();

QPixmap splashPicture(qreal density);
QPixmap aboutPicture(qreal density);

// Tells support staff what runs on which system, in five lines.
QString supportInfo();

} // namespace Pictora::product
