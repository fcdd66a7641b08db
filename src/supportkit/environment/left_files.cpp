/*
 * Turns what a script has left in its temporary folders into problem jobs, once mere copies are
 * out of the way. keepLeftFiles() runs three passes: it clears unfinished files, compares what is
 * left in all folders with the waiting jobs and the noted copies, then makes jobs folder by
 * folder. The passes share no list: the folders are read anew for each, so a later one sees what
 * an earlier one has removed. The list of copied paths lives on disk, written by noteCopied() and
 * read by notedCopied().
 */
#include "supportkit/environment/left_files.h"

#include "corekit/files/apple_double.h"
#include "corekit/files/extent.h"
#include "corekit/files/file_handler.h"
#include "corekit/files/folder_listing.h"
#include "corekit/files/readable_names.h"
#include "corekit/flow/flow.h"
#include "corekit/jobs/job_step.h"
#include "corekit/log/message_text.h"
#include "corekit/problems/problem_jobs.h"
#include "supportkit/environment/moved_files.h"

#include <QFileInfo>

#include <map>

using namespace Qt::StringLiterals;
using ZECore::AppleDouble;
using ZECore::FileHandler;

namespace {

// A "._" companion goes along with its file, so it is gone when its turn comes.
QFileInfoList itemsToKeep(const QString &folder)
{
    QFileInfoList items;
    for (const QString &name : ZECore::namesIn(folder, ZECore::Names::OfFilesAndFolders))
        items << QFileInfo(folder + u'/' + name);
    // A folder without files does not count as left, so a folder that holds only such ones passes
    // for empty in the last look of makeProblemJobsOf().
    items.removeIf([](const QFileInfo &item) { return item.isDir() && FileHandler::getFileCount(item.filePath()) == 0; });
    // Moves hidden items behind the others without changing the order within each group:
    // "._a.pdf", "a.pdf" becomes "a.pdf", "._a.pdf".
    std::ranges::stable_partition(items, [](const QFileInfo &item) { return !item.isHidden(); });
    return items;
}

// A folder without files would give an empty list, which all_of() in removeCopies() takes for a
// copy. itemsToKeep() drops those before.
QStringList filesOf(const QString &item)
{
    if (!QFileInfo(item).isDir())
        return {item};
    QStringList files = FileHandler::getFileList(item);
    for (QString &file : files)
        file.prepend(item + u'/');
    return files;
}

// Copies have the same.
quint64 fingerprintOf(const QString &file)
{
    // Files whose extent can't be read all share the fingerprint of a default Extent, so an equal
    // one proves nothing yet.
    return ZECore::Extent::of(QFile::encodeName(file)).value_or(ZECore::Extent()).fingerprint;
}

QStringList waitingJobs(const ZECore::FlowObject &element)
{
    QStringList paths;
    for (const QString &jobId : ZECore::FileManager::instance().getJobIds(element.getFlow()->getId())) {
        const auto job = ZECore::FileManager::instance().getFileIJTByPrefix(jobId);
        if (job && !job->hasLeftFlow() && job->getActiveAction().elementId() == element.getId())
            paths << job->getActiveFileName();
    }
    return paths;
}

// The item gets its ticket where it lies.
ZECore::JobClaim makeJob(const QFileInfo &item, const ZECore::Flow &flow, ZECore::ILogInterface &log)
{
    ZECore::JobStep step(flow.getId(), flow.getFlowName());
    step.putNewJob(item.filePath(), item.path());
    if (!step.commit(log))
        return {};
    return ZECore::FileManager::instance().claim(step.tickets().first().getJobId());
}

// Reading all jobs takes long when many wait, so it is done once for all folders.
void removeCopies(const QStringList &folders, const QStringList &copied, const ZECore::FlowObject &element)
{
    QFileInfoList items;
    for (const QString &folder : folders)
        items += itemsToKeep(folder);
    // Spares the reading of all jobs when nothing was left.
    if (items.isEmpty())
        return;
    std::multimap<quint64, QString> originals;
    for (const QString &original : copied + waitingJobs(element)) {
        // Without a clear answer, as from a share that is away, the original does not count, and
        // the left file is kept.
        if (FileHandler::presenceOf(original) != ZECore::Presence::There)
            continue;
        for (const QString &file : filesOf(original) + QStringList{AppleDouble::companionOf(original)})
            originals.emplace(fingerprintOf(file), file);
    }
    // The fingerprint only narrows the choice; isCopyOf() decides for each candidate.
    const auto isCopy = [&](const QString &file) {
        const auto [first, last] = originals.equal_range(fingerprintOf(file));
        return std::any_of(first, last, [&](const auto &candidate) { return FileHandler::isCopyOf(file, candidate.second); });
    };
    for (const QFileInfo &item : std::as_const(items)) {
        // A companion goes or stays with its file, where that is there.
        if (AppleDouble::isDotUnderScore(item.fileName()) && QFileInfo::exists(item.path() + u'/' + item.fileName().sliced(2)))
            continue;
        // One file without an original keeps the whole folder: with two copies and one new file,
        // all three stay.
        if (std::ranges::all_of(filesOf(item.filePath()), isCopy))
            AppleDouble::removeBoth(item.filePath());
    }
}

// False when some of it is still in the folder.
bool makeProblemJobsOf(const QString &folder, const ZECore::FlowObject &element, const ZECore::LogMessage &reason,
                       const QString &module, ZECore::ILogInterface &log)
{
    // What can't be renamed stays in the folder, and the last look does not find it.
    const bool areSeen = ZECore::makeNamesReadable(folder);
    for (const QFileInfo &item : itemsToKeep(folder)) {
        // The list was made before the loop, and an earlier item may have taken this one along.
        if (!QFileInfo::exists(item.filePath()))
            continue;
        ZECore::JobClaim claim = makeJob(item, *element.getFlow(), log);
        if (claim && makeProblemJob(claim, element, reason, module, log))
            log.log(ZECore::LogType::Warning, u"The script has left '%1' behind; it is kept as a problem job"_s, item.fileName());
    }
    // Only this look decides, not the single jobs: an item whose job failed is still listed here.
    if (areSeen && itemsToKeep(folder).isEmpty())
        return true;
    log.log(ZECore::LogType::Error, u"Files that the script has left behind stay in folder '%1'"_s, folder);
    return false;
}

} // namespace

void noteCopied(const QString &tickFolder, const QString &path)
{
    QFile list(tickFolder + copiedList);
    // No path can hold a zero.
    if (list.open(QIODevice::Append))
        list.write(QFile::encodeName(path) + '\0');
}

QStringList notedCopied(const QString &tickFolder)
{
    QFile list(tickFolder + copiedList);
    // Each path ends with a zero, so the last entry is empty: two noted paths give three entries.
    return list.open(QIODevice::ReadOnly) ? QFile::decodeName(list.readAll()).split(QChar(0)) : QStringList();
}

QStringList keepLeftFiles(const QStringList &folders, const QStringList &copied, const ZECore::FlowObject &element,
                          const ZECore::LogMessage &reason, const QString &module, ZECore::ILogInterface &log)
{
    std::ranges::for_each(folders, FileHandler::removeUnfinished);
    removeCopies(folders, copied, element);
    QStringList staying;
    // copy_if() calls its predicate exactly once for each folder, which matters because the call
    // makes the jobs.
    std::ranges::copy_if(folders, std::back_inserter(staying),
                         [&](const QString &folder) { return !makeProblemJobsOf(folder, element, reason, module, log); });
    return staying;
}

bool makeProblemJob(ZECore::JobClaim &claim, const ZECore::FlowObject &element, const ZECore::LogMessage &reason,
                    const QString &module, ZECore::ILogInterface &log)
{
    const ZECore::ProblemJobInfo problem{
        .message = ZECore::fillMessage(reason), .elementId = element.getId(), .module = module, .logMessage = reason};
    return ProblemJobManager::instance().moveProblemFile(claim, problem, *element.getFlow(), log);
}
