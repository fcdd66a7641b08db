/*
 * Finds out a job file's page count, the size of its first page in points and, on request, a
 * thumbnail. measure() looks at the start of the file and hands it to measurePdf(), which reads
 * the output of outside programs, or to measurePicture(), which uses Qt's image reader. Both fill
 * the same HeavyInfoData and set it to Ready only once they have a result; an earlier return
 * leaves NotAvailable and sizes of -1.
 */
#include "corekit/jobs/job_info_manager.h"

#include "platform/process.h"

#include <QBuffer>
#include <QDataStream>
#include <QFile>
#include <QFileInfo>
#include <QImageReader>
#include <QRegularExpression>

// Pages, page size and thumbnail of a job's file.
using namespace Qt::StringLiterals;

namespace ZECore {

static QByteArray runPdfTool(const QString &program, const QStringList &arguments)
{
    // Not finishing within 60 seconds, or an exit code other than 0, gives an empty array: no
    // facts to match, or no thumbnail.
    const platform::RunResult result = platform::runProgram(program, arguments, {.timeout = std::chrono::seconds(60)});
    return result.end == platform::RunResult::Finished && result.exitCode == 0 ? result.output : QByteArray();
}

// By programs of their own: a broken PDF file must not end ours.
static void measurePdf(const QString &path, int thumbnailSize, HeavyInfoData &data)
{
    static const QRegularExpression pages(u"^Pages:\\s+(\\d+)"_s, QRegularExpression::MultilineOption);
    static const QRegularExpression size(u"^Page size:\\s+([\\d.]+) x ([\\d.]+)"_s, QRegularExpression::MultilineOption);
    const QString facts = QString::fromUtf8(runPdfTool(u"pdfinfo"_s, {path}));
    const QRegularExpressionMatch count = pages.match(facts), extent = size.match(facts);
    if (!count.hasMatch())
        return;
    data.status = InfoStatus::Ready;
    data.pages = count.captured(1).toLongLong();
    // A page size of 595.276 x 841.89 becomes 595 and 842.
    data.horizontal = qRound64(extent.captured(1).toDouble());
    data.vertical = qRound64(extent.captured(2).toDouble());
    if (thumbnailSize > 0)
        data.thumbnail =
            runPdfTool(u"pdftoppm"_s, {u"-png"_s, u"-singlefile"_s, u"-scale-to"_s, QString::number(thumbnailSize), path})
                .toBase64();
}

struct Resolution
{
    int x = 0, y = 0; // dots per meter; 0: not told
};

// The reader of PNG files scales the resolution with the picture, and rounds it.
static Resolution resolutionOfPng(const QString &path)
{
    QFile file(path);
    if (!file.open(QIODevice::ReadOnly) || !file.seek(8))
        return {};
    QDataStream stream(&file);
    // A chunk has a length, a type of four letters, its data and a checksum of four bytes. The
    // loop's last expression skips data and checksum.
    for (quint32 length = 0; !stream.atEnd(); stream.skipRawData(int(length) + 4)) {
        QByteArray type(4, 0);
        stream >> length;
        // The resolution comes before the pixels, so IDAT ends the search. The limit keeps the
        // length plus 4 within an int.
        if (stream.readRawData(type.data(), 4) != 4 || type == "IDAT" || length > 1 << 24)
            return {};
        if (type == "pHYs") {
            quint32 x = 0, y = 0;
            quint8 isMetric = 0;
            stream >> x >> y >> isMetric;
            return isMetric ? Resolution{int(x), int(y)} : Resolution();
        }
    }
    return {};
}

static void measurePicture(const QString &path, int thumbnailSize, HeavyInfoData &data)
{
    QImageReader reader(path);
    reader.setAutoTransform(true);
    const QSize size = reader.size();
    if (!reader.canRead() || size.isEmpty())
        return;
    const int pages = reader.imageCount();
    const bool isPng = reader.format() == "png";
    const int edge = thumbnailSize > 0 ? thumbnailSize : 16; // most formats tell their resolution with the pixels only
    // A picture of 10000 x 20 scaled to an edge of 128 would be 128 x 0, so both sides get at
    // least one pixel.
    reader.setScaledSize(size.scaled(edge, edge, Qt::KeepAspectRatio).expandedTo(QSize(1, 1)));
    const QImage image = reader.read();
    if (image.isNull())
        return;
    data.status = InfoStatus::Ready;
    data.pages = std::max(1, pages);
    const Resolution resolution = isPng ? resolutionOfPng(path) : Resolution{image.dotsPerMeterX(), image.dotsPerMeterY()};
    const auto points = [](int pixels, int dotsPerMeter) {
        // At 11811 dots per meter, about 300 per inch, 2480 pixels make 595 points. Without a
        // resolution, a pixel counts as a point.
        return dotsPerMeter > 0 ? qRound64(pixels * 72 / (dotsPerMeter * 0.0254)) : pixels;
    };
    data.horizontal = points(size.width(), resolution.x);
    data.vertical = points(size.height(), resolution.y);
    if (thumbnailSize > 0) {
        QBuffer png;
        png.open(QIODevice::WriteOnly);
        image.save(&png, "PNG");
        data.thumbnail = png.data().toBase64();
    }
}

HeavyInfoData JobInfoManager::measure(const QString &path, int thumbnailSize)
{
    HeavyInfoData data{.stamp = QFileInfo(path).lastModified()};
    QFile file(path);
    if (!QFileInfo(path).isFile() || !file.open(QIODevice::ReadOnly))
        return data;
    // Other bytes may precede the header of a PDF file, so it is searched for and not expected at
    // the very start.
    if (file.read(1024).contains("%PDF-"))
        measurePdf(path, thumbnailSize, data);
    else
        measurePicture(path, thumbnailSize, data);
    return data;
}

} // namespace ZECore
