#include "filereader/picture.h"

#include "corekit/metadata/picture_tags.h"

#include <QBuffer>
#include <QImage>
#include <QImageReader>

#include <algorithm>
#include <cstdio>

namespace {

constexpr int pointsPerInch = 72;

// Qt refuses larger pictures. The system refuses what goes beyond the memory of this program.
constexpr int mostMegabytes = 900;

qint64 toPoints(int pixels, double resolution)
{
    return resolution > 0 ? qRound64(pixels * pointsPerInch / resolution) : pixels;
}

bool print(const QByteArray &bytes)
{
    return std::fwrite(bytes.constData(), 1, size_t(bytes.size()), stdout) == size_t(bytes.size()) && std::fflush(stdout) == 0;
}

QByteArray thumbnailOf(QImageReader &reader, QSize size, int edge)
{
    QByteArray png;
    QBuffer buffer(&png);
    reader.setScaledSize(size.scaled(edge, edge, Qt::KeepAspectRatio).expandedTo(QSize(1, 1)));
    const QImage image = reader.read();
    return !image.isNull() && buffer.open(QIODevice::WriteOnly) && image.save(&buffer, "PNG") ? png : QByteArray();
}

} // namespace

bool printPicture(const QString &path, int thumbnailSize)
{
    QImageReader::setAllocationLimit(mostMegabytes);
    QImageReader reader(path);
    // An SVG may name any file of this machine, which its thumbnail would then show.
    if (!reader.canRead() || reader.format().startsWith("svg"))
        return false;
    reader.setAutoTransform(true);
    const int pages = std::max(1, reader.imageCount()); // Some readers can't count once they have been asked for the size.
    const QSize size = reader.size();
    if (size.isEmpty())
        return false;
    const ZECore::PictureTags tags = ZECore::PictureTags::of(path);
    qint64 width = toPoints(size.width(), tags.xResolution);
    qint64 height = toPoints(size.height(), tags.yResolution);
    if (reader.transformation() & QImageIOHandler::TransformationRotate90)
        std::swap(width, height);
    // A thumbnail may take more memory than there is. The measures are told by then.
    const QByteArray measures =
        QByteArray::number(pages) + ' ' + QByteArray::number(width) + ' ' + QByteArray::number(height) + '\n';
    return print(measures) && (thumbnailSize <= 0 || print(thumbnailOf(reader, size, thumbnailSize)));
}
