#include "server/tools/file_type.h"

#include "corekit/element/delivery.h"
#include "corekit/files/file_types.h"
#include "env/xml_key.h"

#include <QFileInfo>

using namespace Qt::StringLiterals;
using namespace ZECore;

namespace Ostrel {

FileType::FileType() : BuiltInTool("FileType", "File type", TaskCategory::ShortProcess) {}

QStringList FileType::getData(const QString &, ILogInterface &, const QString &)
{
    return PcExchange::instance()->getAllEntries();
}

QString nameForType(const QString &fileName, bool isFolder, const QString &type)
{
    const QString base = fileName.section(u'.', 0, 0);
    if (isFolder)
        return base;
    const qsizetype from = type.indexOf(u'(');
    const qsizetype to = type.lastIndexOf(u')');
    const QString pattern = (from >= 0 && from < to ? type.mid(from + 1, to - from - 1) : QString()).section(u';', 0, 0);
    const qsizetype point = pattern.indexOf(u'.');
    const bool hasSuffix = point >= 0 && !pattern.mid(point).contains(u'*');
    const QString own = fileName.mid(base.size());
    return base + (hasSuffix ? pattern.mid(point) : own).toLower();
}

JobResult FileType::executeJobImpl(JobRun &run)
{
    run.log().log(LogType::Progress, u"Changing file type..."_s);
    const QFileInfo job(run.jobPath());
    const QList<FlowObject> connections = run.flow().getOutgoingConnections(run.elementId());
    if (connections.isEmpty()) {
        run.log().log(LogType::Error, u"No outgoing connection accepts this job"_s, LogWeight::Decisive);
        return JobResult::Discard;
    }
    JobStep step = run.step();
    const QString type = run.element().getFieldAsString(XMLKey::FILETYPE);
    step.keepWholeName(addResult(step, connections.first(), run.jobPath(), nameForType(job.fileName(), job.isDir(), type)));
    const bool placed = step.commit(run.log());
    if (step.failure() == JobStep::Failure::RunClosed)
        return JobResult::Suspend;
    const QFileInfo target(step.tickets().first().getActiveFileName());
    LogMessage record{placed ? LogType::Info : LogType::Error,
                      placed ? u"Job '%4' was placed in folder '%1'"_s : u"Failed to place job '%4' in folder '%1'"_s};
    record.argument = QFileInfo(target.path()).fileName();
    record.file = target.fileName();
    record.folder = target.path();
    run.log().log(record, placed ? LogWeight::Note : LogWeight::Decisive);
    return placed ? JobResult::Finalize : JobResult::Discard;
}

} // namespace Ostrel
