#include "corekit/metadata/job_measures.h"

#include "corekit/log/log_interface.h"
#include "platform/helper_process.h"
#include "platform/process.h"
#include "platform/regular_file.h"
#include "platform/spare_memory.h"

#include <QRegularExpression>

#include <atomic>

using namespace Qt::StringLiterals;

namespace ZECore {

constexpr std::chrono::seconds timeForPdfTool{60};
constexpr std::chrono::minutes timeForPicture{5};

// A file of a kilobyte may hold a picture that takes gigabytes.
static QByteArray runPdfTool(const QString &program, const QStringList &arguments, const QString &file,
                             const std::stop_token &stop)
{
    const platform::RunResult result = platform::runProgram(
        program, arguments + QStringList(platform::standardInput),
        {.timeout = timeForPdfTool, .stop = stop, .inputFile = file, .mostMemory = platform::memoryForOneFile()});
    // Otherwise a connection that goes by the number of pages would take the file for one that has none.
    if (result.end == platform::RunResult::NotStarted) {
        static std::atomic_flag isReported; // Each waiting job asks again.
        if (!isReported.test_and_set())
            Logging::instance().log(LogType::Error, u"The program '%1' can't be started"_s, program);
        platform::countLostAnswer();
    }
    return result.end == platform::RunResult::Finished && result.exitCode == 0 ? result.output : QByteArray();
}

// Separate programs read the file, so that a broken PDF cannot crash this one.
static std::optional<JobMeasures> measurePdf(const QString &file, int thumbnailSize, const std::stop_token &stop)
{
    static const QRegularExpression pages(u"^Pages:\\s+(\\d+)"_s, QRegularExpression::MultilineOption);
    static const QRegularExpression size(u"^Page size:\\s+([\\d.]+) x ([\\d.]+)"_s, QRegularExpression::MultilineOption);
    static const QRegularExpression turn(u"^Page rot:\\s+(90|270)"_s, QRegularExpression::MultilineOption);
    // The document's title and its other texts come first, and may hold lines that look like facts.
    const QString answer = QString::fromUtf8(runPdfTool(u"pdfinfo"_s, {}, file, stop));
    const QString facts = answer.mid(answer.lastIndexOf("\nPages:"_L1) + 1);
    const QRegularExpressionMatch count = pages.match(facts);
    const QRegularExpressionMatch extent = size.match(facts);
    if (!count.hasMatch())
        return std::nullopt;
    JobMeasures data;
    data.pages = count.captured(1).toLongLong();
    data.width = qRound64(extent.captured(1).toDouble());
    data.height = qRound64(extent.captured(2).toDouble());
    // Pages above five meters can only be written in larger units, which pdfinfo doesn't tell.
    const auto unitInPoints = platform::runOwnProgram(u"NevaroPdfReader"_s, {u"unit"_s, platform::standardInput},
                                                      {.timeout = timeForPdfTool, .stop = stop, .inputFile = file});
    // When the upload of a linearized file has broken off, pdfinfo counts also the pages that are missing.
    if (unitInPoints.end == platform::RunResult::Finished && unitInPoints.exitCode != 0)
        return std::nullopt;
    if (const double unit = unitInPoints.output.toDouble(); unit > 0) {
        data.width = qRound64(extent.captured(1).toDouble() * unit);
        data.height = qRound64(extent.captured(2).toDouble() * unit);
    }
    if (turn.match(facts).hasMatch())
        std::swap(data.width, data.height);
    // Viewers show no more of a page than its crop box, and that is what was measured.
    const QStringList drawing{u"-png"_s, u"-singlefile"_s, u"-cropbox"_s, u"-scale-to"_s, QString::number(thumbnailSize)};
    if (thumbnailSize > 0)
        data.thumbnail = runPdfTool(u"pdftoppm"_s, drawing, file, stop);
    return data;
}

// The pixels of a poster may take gigabytes, so they are read there, too. Its measures are told before the thumbnail is made.
static std::optional<JobMeasures> measurePicture(const QString &file, int thumbnailSize, const std::stop_token &stop)
{
    const QStringList arguments{u"picture"_s, platform::standardInput, QString::number(thumbnailSize)};
    const QByteArray output =
        platform::runOwnProgram(u"NevaroFileReader"_s, arguments, {.timeout = timeForPicture, .stop = stop, .inputFile = file})
            .output;
    const qsizetype endOfLine = output.indexOf('\n');
    if (endOfLine < 0)
        return std::nullopt;
    const QList<QByteArray> numbers = output.first(endOfLine).split(' ');
    return JobMeasures{.pages = numbers.value(0).toLongLong(),
                       .width = numbers.value(1).toLongLong(),
                       .height = numbers.value(2).toLongLong(),
                       .thumbnail = output.sliced(endOfLine + 1)};
}

bool beginsAsPdf(QIODevice &file)
{
    constexpr qint64 latestHeader = 1024;
    return file.peek(latestHeader).contains("%PDF-");
}

std::optional<JobMeasures> measureJob(const QString &path, int thumbnailSize, std::stop_token stop)
{
    platform::RegularFile file(path);
    if (!file.open(QIODevice::ReadOnly))
        return std::nullopt;
    const QString openFile = QString::fromLatin1(file.pathForLibraries());
    if (beginsAsPdf(file))
        return measurePdf(openFile, thumbnailSize, stop);
    return measurePicture(openFile, thumbnailSize, stop);
}

} // namespace ZECore
