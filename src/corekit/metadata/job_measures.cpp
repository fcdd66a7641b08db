#include "corekit/metadata/job_measures.h"

#include "platform/process.h"

#include <QBuffer>
#include <QDataStream>
#include <QFile>
#include <QFileInfo>
#include <QImageReader>
#include <QRegularExpression>

using namespace Qt::StringLiterals;

namespace ZECore {

static QByteArray runPdfTool(const QString &program, const QStringList &arguments)
{
    const platform::RunResult result = platform::runProgram(program, arguments, {.timeout = std::chrono::seconds(60)});
    return result.end == platform::RunResult::Finished && result.exitCode == 0 ? result.output : QByteArray();
}

// Separate programs read the file, so that a broken PDF cannot crash this one.
static std::optional<JobMeasures> measurePdf(const QString &path, int thumbnailSize)
{
    static const QRegularExpression pages(u"^Pages:\\s+(\\d+)"_s, QRegularExpression::MultilineOption);
    static const QRegularExpression size(u"^Page size:\\s+([\\d.]+) x ([\\d.]+)"_s, QRegularExpression::MultilineOption);
    const QString facts = QString::fromUtf8(runPdfTool(u"pdfinfo"_s, {path}));
    const QRegularExpressionMatch count = pages.match(facts);
    const QRegularExpressionMatch extent = size.match(facts);
    if (!count.hasMatch())
        return std::nullopt;
    JobMeasures data;
    data.pages = count.captured(1).toLongLong();
    data.width = qRound64(extent.captured(1).toDouble());
    data.height = qRound64(extent.captured(2).toDouble());
    if (thumbnailSize > 0)
        data.thumbnail =
            runPdfTool(u"pdftoppm"_s, {u"-png"_s, u"-singlefile"_s, u"-scale-to"_s, QString::number(thumbnailSize), path});
    return data;
}

// In dots per meter; 0 when the file does not tell.
struct Resolution
{
    int x = 0;
    int y = 0;
};

// The reader of PNG files scales the resolution with the picture, and rounds it.
static Resolution resolutionOfPng(const QString &path)
{
    QFile file(path);
    if (!file.open(QIODevice::ReadOnly) || !file.seek(8))
        return {};
    QDataStream stream(&file);
    for (quint32 length = 0; !stream.atEnd(); stream.skipRawData(int(length) + 4)) {
        QByteArray type(4, 0);
        stream >> length;
        if (stream.readRawData(type.data(), 4) != 4 || type == "IDAT" || length > 1 << 24)
            return {};
        if (type == "pHYs") {
            quint32 x = 0;
            quint32 y = 0;
            quint8 isMetric = 0;
            stream >> x >> y >> isMetric;
            return isMetric ? Resolution{int(x), int(y)} : Resolution();
        }
    }
    return {};
}

static std::optional<JobMeasures> measurePicture(const QString &path, int thumbnailSize)
{
    QImageReader reader(path);
    if (reader.format().startsWith("svg")) // It may name any file of this machine, which its thumbnail would then show.
        return std::nullopt;
    reader.setAutoTransform(true);
    const QSize size = reader.size();
    if (!reader.canRead() || size.isEmpty())
        return std::nullopt;
    const int pages = reader.imageCount();
    const bool isPng = reader.format() == "png";
    const int edge = thumbnailSize > 0 ? thumbnailSize : 16; // most formats tell their resolution with the pixels only
    reader.setScaledSize(size.scaled(edge, edge, Qt::KeepAspectRatio).expandedTo(QSize(1, 1)));
    const QImage image = reader.read();
    if (image.isNull())
        return std::nullopt;
    JobMeasures data;
    data.pages = std::max(1, pages);
    const Resolution resolution = isPng ? resolutionOfPng(path) : Resolution{image.dotsPerMeterX(), image.dotsPerMeterY()};
    const auto points = [](int pixels, int dotsPerMeter) {
        return dotsPerMeter > 0 ? qRound64(pixels * 72 / (dotsPerMeter * 0.0254)) : pixels;
    };
    data.width = points(size.width(), resolution.x);
    data.height = points(size.height(), resolution.y);
    if (thumbnailSize > 0) {
        QBuffer png;
        png.open(QIODevice::WriteOnly);
        image.save(&png, "PNG");
        data.thumbnail = png.data();
    }
    return data;
}

std::optional<JobMeasures> measureJob(const QString &path, int thumbnailSize)
{
    QFile file(path);
    if (!QFileInfo(path).isFile() || !file.open(QIODevice::ReadOnly))
        return std::nullopt;
    if (file.read(1024).contains("%PDF-"))
        return measurePdf(path, thumbnailSize);
    return measurePicture(path, thumbnailSize);
}

} // namespace ZECore
