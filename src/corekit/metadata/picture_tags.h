#pragma once

#include <QByteArray>
#include <QHash>
#include <QList>
#include <QSet>
#include <QString>

namespace ZECore {

// What cameras and older programs write into a JPEG, TIFF, PSD, PNG or BMP file beside XMP. Empty for other files. It is read
// here, because the XMP library passes over texts that are not marked as UTF-8.
struct PictureTags
{
    // Tags of EXIF that hold texts.
    enum ExifText { Description = 270, Artist = 315, Copyright = 33432 };

    static PictureTags of(const QString &path);

    // The texts of IPTC by their numbers, such as 90 for the city. A number may have several, such as that of the keywords.
    QHash<int, QList<QByteArray>> iptc;
    bool isIptcMarkedAsUtf8 = false;

    // Texts of EXIF by their tags, as the camera or program has encoded them.
    QHash<int, QByteArray> exifTexts;

    // The entries of EXIF that are not blank: the tag, with the number of its directory above it.
    QSet<quint32> exif;

    QByteArray xmp;

    // In dots per inch; 0 when the file does not tell.
    double xResolution = 0;
    double yResolution = 0;
};

} // namespace ZECore
