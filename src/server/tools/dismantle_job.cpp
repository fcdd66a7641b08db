#include "server/tools/dismantle_job.h"

#include "server/tools/move_failure.h"

#include <QDir>
#include <QFileInfo>

using namespace ZECore;

namespace {

struct Piece
{
    QString path, place; // place: below the job
};

// Hidden entries go with the job folder; their companions travel with the files that they belong to.
void collectPieces(const QString &folder, const QString &place, int level, int deepest, QList<Piece> &pieces)
{
    for (const QFileInfo &entry :
         QDir(folder).entryInfoList(QDir::AllEntries | QDir::System | QDir::NoDotAndDotDot, QDir::Name)) {
        const QString inner = place + u'/' + entry.fileName();
        if (entry.fileName().startsWith(u'.'))
            continue;
        if (entry.isDir() && !entry.isSymLink() && level < deepest)
            collectPieces(entry.absoluteFilePath(), inner, level + 1, deepest, pieces);
        else
            pieces << Piece{entry.absoluteFilePath(), inner};
    }
}

QString locationOf(const FlowObject &dismantler, const IJT &job, const QString &jobName, const QString &place)
{
    QString location = hierarchyOf(place, dismantler.getFieldAsInt(QStringLiteral("IncludeSubfolderLevels")),
                                   dismantler.getFieldAsBool(QStringLiteral("SaveTopSubfolders")));
    if (dismantler.getFieldAsBool(QStringLiteral("IncludeJobName")) && !jobName.isEmpty())
        location = u'/' + jobName + location;
    if (dismantler.getFieldAsBool(QStringLiteral("IncludeDismantlerName")))
        location = u'/' + dismantler.getName() + location;
    if (dismantler.getFieldAsBool(QStringLiteral("KeepExistingInfo")))
        location = job.getLocationPath() + location;
    return location;
}

} // namespace

QString hierarchyOf(const QString &relativePath, int levels, bool fromTop)
{
    QStringList folders = relativePath.split(u'/', Qt::SkipEmptyParts);
    if (!folders.isEmpty())
        folders.removeLast();
    if (levels >= 0)
        folders = fromTop ? folders.mid(0, levels) : folders.mid(std::max<qsizetype>(0, folders.size() - levels));
    return folders.isEmpty() ? QString() : u'/' + folders.join(u'/');
}

ActionDismantleJob::ActionDismantleJob() : BuiltInTool("JobDismantler", "Job dismantler", TaskCategory::ShortProcess, 2) {}

JobResult ActionDismantleJob::executeJobImpl(JobRun &run)
{
    run.log().log(LogType::Progress, QStringLiteral("Dismantling job..."));
    const FlowObject dismantler = run.element();
    const QString folder = dismantler.getFieldAsString(QStringLiteral("InjectedPath"));
    if (folder.isEmpty() || !QFileInfo(folder).isDir()) {
        const QString message = QStringLiteral("Failed to find Job dismantler backing folder");
        run.log().log(LogType::Error, message);
        return holdForRetry(run, message);
    }

    const QFileInfo job(run.jobPath());
    const bool isFolder = job.isDir() && !job.isSymLink();
    const QString jobName = isFolder ? JobName::fileNameWithoutPrefix(job.fileName()) : QString();
    QList<Piece> pieces;
    if (isFolder)
        collectPieces(run.jobPath(), {}, 1, dismantler.getFieldAsInt(QStringLiteral("SubfolderLevels")), pieces);
    else
        pieces << Piece{run.jobPath(), {}};

    const bool attaches = dismantler.getFieldAsBool(QStringLiteral("AttachHierarchyInfo"));
    const QList<EmailInfo> emails = dismantler.getEmailInfoFromMap(jobName, &run.ticket(), &run.log());
    JobStep step = run.step();
    for (const Piece &piece : std::as_const(pieces)) {
        IJT &ticket = step.putNewJob(piece.path, folder, QFileInfo(piece.path).fileName());
        ticket.setState(IJTState::New);
        if (attaches)
            ticket.setLocationPath(locationOf(dismantler, run.ticket(), jobName, piece.place));
        ticket.setOriginalPath(piece.place);
        ticket.addEmailInfo(emails);
        OccurrenceFullInfo processed;
        processed.type = QStringLiteral("Processed");
        processed.module = getName();
        processed.flow = run.flow().getFlowName();
        processed.element = dismantler.getName();
        processed.elementId = dismantler.getId();
        ticket.addOccurrence(processed);
    }
    if (!step.commit(run.log())) {
        run.log().log(LogType::Error, QStringLiteral("Can't rename file %1 from the job"), run.jobPath(), LogWeight::Decisive);
        return step.failure() == JobStep::Failure::RunClosed ? JobResult::Suspend : JobResult::Discard;
    }
    run.log().log(LogType::Info, QStringLiteral("Job dismantler operation completed"));
    return JobResult::Finalize;
}
