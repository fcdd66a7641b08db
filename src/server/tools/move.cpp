#include "server/tools/move.h"

#include "server/tools/move_failure.h"

#include <QDir>
#include <QFile>
#include <QFileInfo>

using namespace ZECore;

namespace {

// What the connection that the job came over is called in its history.
QString connectionKind(const FlowObject &connection)
{
    if (connection.getType() != u"TrafficLight")
        return connection.getType();
    const QString traffic = connection.getFieldAsString(QStringLiteral("TrafficType"));
    if (traffic == u"Data")
        return QStringLiteral("Traffic-data");
    if (traffic == u"Log")
        return QStringLiteral("Traffic-log");
    return traffic == u"Data with log" ? QStringLiteral("Traffic-datawithlog") : QString();
}

// A job that comes from a tool already has an entry for its last step; it only learns where it went.
void noteMove(IJT &ticket, const JobRun &run, const QString &module)
{
    const FlowObject destination = run.element();
    if (destination.getType() == u"Checkpoint")
        return;
    const FlowObject source = run.flow().getFlowObject(ticket.getActiveAction().getProperty(QStringLiteral("Sourceobject")));
    OccurrenceFullInfo moved;
    if (source.getType() != u"Folder" && source.getType() != u"SubmitHierarchy")
        moved = ticket.takeLastOccurrence();
    if (moved.type.isEmpty()) {
        moved.type = QStringLiteral("Moved");
        moved.module = module;
        moved.flow = run.flow().getFlowName();
        moved.element = source.getName();
        moved.elementId = source.getId();
    }
    moved.outElement = destination.getName();
    moved.connectionType = connectionKind(run.flow().getFlowObject(ticket.getCopiedForConnection()));
    ticket.addOccurrence(moved);
}

LogMessage moveRecord(const JobRun &run, const QString &path)
{
    LogMessage record{LogType::Info, QStringLiteral("Moved job to folder '%1'")};
    const QFileInfo target(path);
    record.file = target.fileName();
    record.folder = target.path();
    record.argument = QFileInfo(target.path()).fileName().isEmpty() ? target.path() : QFileInfo(target.path()).fileName();
    record.element =
        run.flow().getFlowObject(run.ticket().getActiveAction().getProperty(QStringLiteral("Sourceobject"))).getName();
    return record;
}

} // namespace

ActionMove::ActionMove() : ActionMove("Move", "Folder") {}
ActionMove::ActionMove(const char *name, const char *shortName) : BuiltInTool(name, shortName, TaskCategory::Internal) {}

JobResult ActionMove::executeJobImpl(JobRun &run)
{
    run.log().log(LogType::Progress, QStringLiteral("Moving job..."));
    LogMessage trouble;
    const QString folder = targetFolder(run, trouble);
    if (folder.isEmpty()) {
        run.log().log(trouble);
        return holdForRetry(run, QString(trouble.text).replace(QStringLiteral("%1"), trouble.argument));
    }
    JobStep step = run.step();
    IJT &ticket = step.putJob(run.jobPath(), folder, {}, run.element());
    ticket.setState(IJTState::New);
    noteMove(ticket, run, getName());
    if (step.commit(run.log())) {
        run.log().log(moveRecord(run, step.tickets().first().getActiveFileName()));
        return JobResult::Finalize;
    }
    return explainFailedMove(run, step, folder);
}

QString ActionMove::targetFolder(const JobRun &run, LogMessage &trouble) const
{
    const QString folder = run.element().getFolderPath();
    if (folder.isEmpty())
        trouble = {LogType::Error, QStringLiteral("Failed to move job; can't access target folder")};
    return folder;
}

ArchiveHierarchy::ArchiveHierarchy() : ActionMove("ArchiveHierarchy", "Archive hierarchy") {}

QString ArchiveHierarchy::targetFolder(const JobRun &run, LogMessage &trouble) const
{
    const QString archive = run.element().getFolderPath();
    if (archive.isEmpty() || !QFileInfo(archive).isDir()) {
        trouble = {LogType::Error, QStringLiteral("Can not create hierarchy path: path '%1' does not exist"), archive};
        return {};
    }
    QStringList levels =
        run.ticket().getLocationPath().split(u'/', Qt::SkipEmptyParts); // without "." and "..": the ticket sees to it
    const int wanted = run.element().getFieldAsInt(QStringLiteral("SubfolderLevels"));
    if (wanted > 0)
        levels = levels.mid(0, wanted);
    QString folder = archive;
    for (const QString &level : std::as_const(levels)) {
        const QFile::Permissions permissions = QFile::permissions(folder);
        folder += u'/' + JobName::fixupUnallowedSymbols(level);
        if (QFileInfo(folder).isDir())
            continue;
        if (!QDir().mkdir(folder) && !QFileInfo(folder).isDir()) {
            trouble = {LogType::Error, QStringLiteral("Can not create hierarchy path '%1'"), u'/' + levels.join(u'/')};
            return {};
        }
        QFile::setPermissions(folder, permissions);
    }
    return folder;
}
