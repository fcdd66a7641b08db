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

constexpr std::chrono::seconds timeForPdfTool{60};
constexpr double metersPerInch = 0.0254;
constexpr int pointsPerInch = 72;

static QByteArray runPdfTool(const QString &program, const QStringList &arguments)
{
    const platform::RunResult result = platform::runProgram(program, arguments, {.timeout = timeForPdfTool});
    return result.end == platform::RunResult::Finished && result.exitCode == 0 ? result.output : QByteArray();
}

// Separate programs read the file, so that a broken PDF cannot crash this one.
static std::optional<JobMeasures> measurePdf(const QString &path, int thumbnailSize)
{
    static const QRegularExpression pages(u"^Pages:\\s+(\\d+)"_s, QRegularExpression::MultilineOption);
    static const QRegularExpression size(u"^Page size:\\s+([\\d.]+) x ([\\d.]+)"_s, QRegularExpression::MultilineOption);
    static const QRegularExpression turn(u"^Page rot:\\s+(90|270)"_s, QRegularExpression::MultilineOption);
    const QString facts = QString::fromUtf8(runPdfTool(u"pdfinfo"_s, {path}));
    const QRegularExpressionMatch count = pages.match(facts);
    const QRegularExpressionMatch extent = size.match(facts);
    if (!count.hasMatch())
        return std::nullopt;
    JobMeasures data;
    data.pages = count.captured(1).toLongLong();
    data.width = qRound64(extent.captured(1).toDouble());
    data.height = qRound64(extent.captured(2).toDouble());
    if (turn.match(facts).hasMatch())
        std::swap(data.width, data.height);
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
    // A file is its signature, and chunks of a length, a type, the data and a checksum.
    constexpr int signatureSize = 8;
    constexpr int typeSize = 4;
    constexpr int checksumSize = 4;
    constexpr quint32 largestChunk = 1 << 24;
    QFile file(path);
    if (!file.open(QIODevice::ReadOnly) || !file.seek(signatureSize))
        return {};
    QDataStream stream(&file);
    for (quint32 length = 0; !stream.atEnd(); stream.skipRawData(int(length) + checksumSize)) {
        QByteArray type(typeSize, 0);
        stream >> length;
        if (stream.readRawData(type.data(), typeSize) != typeSize || type == "IDAT" || length > largestChunk)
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
    // Most formats tell their resolution only with the pixels, so at least a few are read.
    constexpr int smallestEdge = 16;
    QImageReader reader(path);
    // An SVG may name any file of this machine, which its thumbnail would then show.
    if (reader.format().startsWith("svg"))
        return std::nullopt;
    reader.setAutoTransform(true);
    const QSize size = reader.size();
    if (!reader.canRead() || size.isEmpty())
        return std::nullopt;
    const int pages = reader.imageCount();
    const bool isPng = reader.format() == "png";
    const int edge = thumbnailSize > 0 ? thumbnailSize : smallestEdge;
    reader.setScaledSize(size.scaled(edge, edge, Qt::KeepAspectRatio).expandedTo(QSize(1, 1)));
    const QImage image = reader.read();
    if (image.isNull())
        return std::nullopt;
    JobMeasures data;
    data.pages = std::max(1, pages);
    const Resolution resolution = isPng ? resolutionOfPng(path) : Resolution{image.dotsPerMeterX(), image.dotsPerMeterY()};
    const auto points = [](int pixels, int dotsPerMeter) {
        return dotsPerMeter > 0 ? qRound64(pixels * pointsPerInch / (dotsPerMeter * metersPerInch)) : pixels;
    };
    data.width = points(size.width(), resolution.x);
    data.height = points(size.height(), resolution.y);
    if (reader.transformation() & QImageIOHandler::TransformationRotate90)
        std::swap(data.width, data.height);
    if (thumbnailSize > 0) {
        QBuffer png;
        png.open(QIODevice::WriteOnly);
        image.save(&png, "PNG");
        data.thumbnail = png.data();
    }
    return data;
}

bool beginsAsPdf(QIODevice &file)
{
    constexpr qint64 latestHeader = 1024;
    return file.peek(latestHeader).contains("%PDF-");
}

std::optional<JobMeasures> measureJob(const QString &path, int thumbnailSize)
{
    QFile file(path);
    if (!QFileInfo(path).isFile() || !file.open(QIODevice::ReadOnly))
        return std::nullopt;
    if (beginsAsPdf(file))
        return measurePdf(path, thumbnailSize);
    return measurePicture(path, thumbnailSize);
}

} // namespace ZECore
