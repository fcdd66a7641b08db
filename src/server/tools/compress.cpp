/*
 * Packs a job into one zip file in the run's work folder and hands that to deliver, which decides
 * the result. A job with an unreadable entry is discarded before any packing. Afterwards a stop, a
 * lack of space and other failures are told apart in this order, since only the last discards the
 * job.
 */
#include "server/tools/compress.h"

#include "corekit/element/delivery.h"
#include "corekit/files/archive.h"
#include "corekit/files/folder_listing.h"
#include "env/xml_key.h"
#include "server/tools/move_failure.h"

#include <QFileInfo>

using namespace Qt::StringLiterals;
using namespace ZECore;

// With no limit passed, needs() returns nothing, so this tool doesn't restrict how many jobs are
// packed at once.
Compress::Compress() : BuiltInTool("Compress", "Compress", TaskCategory::LongProcess) {}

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
    // The entry inside the archive loses the job's prefix, while the archive's own name below
    // keeps it.
    PackOptions options{.compresses = element.getFieldAsBool(XMLKey::COMPRESSLEVEL),
                        .innerName = JobName::fileNameWithoutPrefix(name),
                        .stop = run.stopToken()};
    if (element.getFieldAsBool(XMLKey::USECOMPRESSPASSWORD))
        options.password = element.getFieldAsString(XMLKey::PASSWORD);
    const QString archive = run.workFolder() + u"/packed.zip"_s; // The job's name may leave no room for a suffix.
    LogMessage record{LogType::Info, u"Job was compressed"_s};
    record.file = name + u".zip"_s;
    const ArchiveResult packed = ZipHelper::compressItem(run.jobPath(), archive, options);
    // This comes before the look at the result: a packing cut short could otherwise count as an
    // error and cost the job.
    if (run.stopToken().stop_requested())
        return JobResult::Suspend;
    if (packed.lacksSpace)
        return holdForShortage(run);
    if (!packed) {
        record.type = LogType::Error;
        record.text = u"Job can't be compressed: internal library error"_s;
        run.log().log(record, LogWeight::Decisive);
        return JobResult::Discard;
    }
    run.log().log(record);
    CustomPartData result;
    result.workFolder = run.workFolder();
    result.inputPath = run.jobPath();
    result.element = element;
    // The path and the name belong together: packed.zip is delivered under the job's name with
    // .zip added.
    result.dataPaths << archive;
    result.dataNames << record.file;
    return deliver(run, result);
}
