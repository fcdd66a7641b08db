#include "corekit/jobs/open_step.h"

#include "corekit/base/time_text.h"
#include "corekit/base/timer_thread.h"
#include "corekit/files/archive.h"
#include "corekit/files/file_handler.h"
#include "corekit/files/job_name.h"
#include "corekit/jobs/ticket_store.h"
#include "corekit/log/log_interface.h"

#include <QDir>
#include <QFile>
#include <QFileInfo>
#include <QSet>

#include <mutex>

namespace ZECore {

namespace {

const QString versionNumber = QStringLiteral("Add version number"), keepPrefix = QStringLiteral("Keep unique name"),
              refuse = QStringLiteral("Fail");

bool existsHere(const QString &path)
{
    const QFileInfo info(path);
    return info.exists() || info.isSymLink();
}

// "a.pdf", "a2.pdf", "a3.pdf" ...
QString versionedPath(const QString &path, int version)
{
    const QFileInfo info(path);
    const QString suffix = info.suffix();
    const QString base = suffix.isEmpty() || info.completeBaseName().isEmpty() ? info.fileName() : info.completeBaseName();
    return info.path() + u'/' + base + QString::number(version) + (base == info.fileName() ? QString() : u'.' + suffix);
}

// The name is chosen by the rename itself, so two jobs never meet under one.
bool renameUnderFreeName(OpenStep::Put &put, ILogInterface *log)
{
    const QString wanted = put.to, from = put.from;
    if (FileHandler::rename(from, put.to))
        return true;
    if (!existsHere(wanted) || put.duplicates == refuse)
        return false;
    if (put.duplicates == versionNumber) {
        for (int version = 2; version < 100'000; ++version) {
            put.to = versionedPath(wanted, version);
            if (!existsHere(put.to) && FileHandler::rename(from, put.to))
                return true;
        }
        put.to = wanted;
        return false;
    }
    if (put.duplicates.startsWith(keepPrefix)) {
        put.to = QFileInfo(wanted).path() + u'/' +
                 JobName::make(put.duplicates.mid(keepPrefix.size() + 1), QFileInfo(wanted).fileName());
        return FileHandler::rename(from, put.to);
    }
    if (!FileHandler::replace(from, wanted))
        return false;
    if (log)
        log->log(LogType::Warning, QStringLiteral("Replaced a job of the same name in folder '%1'"),
                 QFileInfo(QFileInfo(wanted).path()).fileName());
    return true;
}

// Where the job stood before the step, if it is still there. A result may lie in the temporary folder, which is emptied after the
// start.
QString whereItStood(const IJT &ticket, const OpenStep::Put &put)
{
    for (const QString &path : ticket.openStep().drops)
        if (JobName::getPrefix(QFileInfo(path).fileName()) == ticket.getJobId() && existsHere(path))
            return path;
    return put.from;
}

// A step found at start has no old ticket to go back to: the job becomes a problem job.
void makeProblem(IJT &ticket, const OpenStep::Put &put)
{
    ProblemJobInfo problem;
    problem.message = QStringLiteral("Failed to move job to folder '%1'");
    problem.logMessage = {LogType::Error, problem.message, QFileInfo(put.to).path()};
    problem.flowId = ticket.getFlowId();
    problem.elementId = ticket.getActiveAction().getProperty(QStringLiteral("ObjectId"));
    problem.jobPath = whereItStood(ticket, put);
    problem.time = ticketTime();
    ticket.setProblem(problem);
    ticket.setActiveFileName(problem.jobPath);
    ticket.setState(IJTState::EndedBadly);
    ticket.setLeftFlow(false);
}

// On a share an empty file or folder of ours takes the name first.
void removePlaceholder(const OpenStep::Put &put)
{
    const QFileInfo target(put.to);
    if (target.isSymLink() || !existsHere(put.from))
        return;
    if (target.isDir())
        QDir().rmdir(put.to); // refuses one that holds something
    else if (target.isFile() && target.size() == 0) // what is not there has no size either
        QFile::remove(put.to);
}

// A name with a prefix belongs to one job alone: when it is there, the rename was done, whatever lies under the old name now.
bool hasArrived(const OpenStep::Put &put)
{
    return put.duplicates.isEmpty() && existsHere(put.to);
}

// Nobody knows yet whether the rename was done, or it can't be done yet.
bool mustWait(const OpenStep::Put &put)
{
    const bool isTargetAway = FileHandler::isAway(put.to);
    return FileHandler::isAway(put.from) ? isTargetAway || !hasArrived(put) : isTargetAway && existsHere(put.from);
}

JobStep::Failure whyNot(const OpenStep::Put &put)
{
    const QString folder = QFileInfo(put.to).path();
    if (!QFileInfo::exists(folder + QStringLiteral("/.")))
        return JobStep::Failure::FolderUnreachable;
    if (!QFileInfo(folder).isWritable())
        return JobStep::Failure::NoPermission;
    if (existsHere(put.to))
        return JobStep::Failure::NameTaken;
    return JobStep::Failure::Other;
}

// A file whose folder is away may come back with it.
bool isGone(const QString &path)
{
    return !FileHandler::isAway(path) && (!existsHere(path) || FileHandler::remove(path));
}

// Files that should be gone but could not be removed. Their folders pass over them.
class Leftovers
{
public:
    static Leftovers &instance()
    {
        static Leftovers *leftovers = new Leftovers;
        return *leftovers;
    }

    void add(const QString &path)
    {
        const std::lock_guard lock(mutex_);
        paths_.insert(path);
        retry_.start();
    }

    void forget(const QString &path)
    {
        const std::lock_guard lock(mutex_);
        paths_.remove(path);
    }

    bool contains(const QString &path)
    {
        const std::lock_guard lock(mutex_);
        return paths_.contains(path);
    }

private:
    void tryAgain()
    {
        QSet<QString> paths;
        {
            const std::lock_guard lock(mutex_);
            paths = paths_;
        }
        for (const QString &path : std::as_const(paths)) {
            if (contains(path) && isGone(path))
                forget(path);
        }
        const std::lock_guard lock(mutex_);
        if (paths_.isEmpty())
            retry_.stop();
    }

    std::mutex mutex_;
    QSet<QString> paths_;
    TimerThread retry_{std::chrono::minutes(1), [this](std::stop_token) { tryAgain(); }};
};

bool isCompanion(const OpenStep &step, qsizetype entry, const QString &path)
{
    return entry < step.puts.size() && step.puts[entry].to == AppleDouble::companionOf(path);
}

// Its companion, if there is one, comes next.
bool renameEntry(OpenStep &step, qsizetype entry, ILogInterface *log = nullptr)
{
    OpenStep::Put &put = step.puts[entry];
    const QString wanted = put.to;
    Leftovers::instance().forget(wanted); // a job may come back to where it was
    if (!(put.duplicates.isEmpty() ? FileHandler::rename(put.from, put.to) : renameUnderFreeName(put, log)))
        return false;
    if (isCompanion(step, entry + 1, wanted))
        step.puts[entry + 1].to = AppleDouble::companionOf(put.to);
    return true;
}

} // namespace

JobStep::Failure StepWork::rename(OpenStep &step, ILogInterface *log)
{
    for (qsizetype i = 0; i < step.puts.size(); ++i) {
        if (renameEntry(step, i, log) || AppleDouble::isDotUnderScore(QFileInfo(step.puts[i].to).fileName()))
            continue;
        const JobStep::Failure reason = whyNot(step.puts[i]);
        for (qsizetype done = i - 1; done >= 0; --done)
            (void)FileHandler::rename(step.puts[done].to, step.puts[done].from);
        return reason;
    }
    return JobStep::Failure::None;
}

void StepWork::enterOriginals(const OpenStep &step)
{
    for (const OpenStep::Original &original : step.originals) {
        auto list = LeaveOriginalsList::open(original.list);
        if (!list || list->getBackingFolderPath() != original.backing)
            list = LeaveOriginalsList::create(original.list, original.backing);
        if (!list || !list->addFile(original.entry, original.modified, original.size))
            log_assert(QStringLiteral("Original is not entered in its list: ") + original.entry, "StepWork::enterOriginals");
    }
}

QStringList StepWork::remove(const QStringList &drops, ILogInterface *log)
{
    QStringList left;
    for (const QString &path : drops) {
        if (isGone(path))
            continue;
        left << path;
        Leftovers::instance().add(path);
        if (log)
            log->log(LogType::Warning, QStringLiteral("Failed to remove file '%1'"), path);
    }
    return left;
}

bool StepWork::isLeftover(const QString &path)
{
    return Leftovers::instance().contains(path);
}

bool StepWork::complete(IJT &ticket)
{
    OpenStep step = ticket.openStep();
    bool isWaiting = false, isRefused = false;
    for (qsizetype i = 0; i < step.puts.size(); ++i) {
        const OpenStep::Put put = step.puts[i];
        if (mustWait(put)) {
            isWaiting = true; // the others go on: what lies in the temporary folder is gone after this start
            continue;
        }
        removePlaceholder(put);
        if (hasArrived(put) || !existsHere(put.from))
            continue;
        const bool isDone = renameEntry(step, i);
        if (put.to == ticket.getActiveFileName())
            isDone ? ticket.setActiveFileName(step.puts[i].to) : makeProblem(ticket, put);
        if (isDone || AppleDouble::isDotUnderScore(QFileInfo(put.to).fileName()))
            continue;
        isRefused = true;
        if (isCompanion(step, i + 1, put.to))
            ++i; // it stays with its file
    }
    if (isWaiting)
        return false;
    OpenStep rest;
    if (!isRefused) { // else what the step was made from stays as it was
        enterOriginals(step);
        rest.drops = remove(step.drops, nullptr);
    }
    ticket.setOpenStep(rest);
    return true;
}

} // namespace ZECore
