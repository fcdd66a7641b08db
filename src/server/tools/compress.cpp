#include "server/tools/compress.h"

#include "corekit/element/delivery.h"
#include "corekit/files/archive.h"
#include "corekit/files/folder_listing.h"
#include "server/tools/move_failure.h"

#include <QFileInfo>

using namespace Qt::StringLiterals;
using namespace ZECore;

static constexpr int defaultCompression = -1;
static constexpr int noCompression = 0;

Compress::Compress() : BuiltInTool("Compress", "Compress", TaskCategory::ExternalProcess) {}

JobResult Compress::executeJobImpl(JobRun &run)
{
    const QString name = QFileInfo(run.jobPath()).fileName();
    run.log().log(LogType::Progress, u"Preparing job '%1'"_s, name);
    if (const QString fault = findUnreadableEntry(run.jobPath()); !fault.isEmpty()) {
        run.log().log(LogType::Error, u"Job can't be compressed: %1"_s, fault, LogWeight::Decisive);
        return JobResult::Discard;
    }
    run.log().log(LogType::Progress, u"Compressing job '%1'"_s, name);
    const FlowObject element = run.element();
    const QString password =
        element.getFieldAsBool(QStringLiteral("UsePassword")) ? element.getFieldAsString(QStringLiteral("Password")) : QString();
    const int level = element.getFieldAsBool(QStringLiteral("CompressionLevel")) ? defaultCompression : noCompression;
    const QString archive = run.workFolder() + QStringLiteral("/packed.zip"); // the job's name may be as long as a name can be
    LogMessage record{LogType::Info, QStringLiteral("Job was compressed")};
    record.file = name + QStringLiteral(".zip");
    takeArchiveLackOfSpace();
    if (!ZipHelper::compressItem(run.jobPath(), archive, password, level, JobName::fileNameWithoutPrefix(name))) {
        if (takeArchiveLackOfSpace())
            return holdForLackOfSpace(run);
        record.type = LogType::Error;
        record.text = QStringLiteral("Job can't be compressed: internal library error");
        run.log().log(record, LogWeight::Decisive);
        return JobResult::Discard;
    }
    run.log().log(record);
    CustomPartData result;
    result.workFolder = run.workFolder();
    result.inputPath = run.jobPath();
    result.element = element;
    result.dataPaths << archive;
    result.dataNames << record.file;
    return deliver(run, result);
}
