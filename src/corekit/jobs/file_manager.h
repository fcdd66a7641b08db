#pragma once

#include "corekit/base/timer_thread.h"
#include "corekit/files/job_name.h"
#include "corekit/flow/flow.h"
#include "corekit/jobs/job_claim.h"
#include "corekit/tickets/ijt.h"

#include <QSet>
#include <QString>
#include <QStringList>

#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <vector>

namespace ZECore {

enum class Presence;

// What a file in a watched folder is. Busy: somebody holds the claim on its job.
enum class Newcomer { Ignore, Busy, KnownJob, NewJob };

// The registry of jobs: who may change what, and what a file in a watched folder is. Any thread.
class FileManager
{
public:
    // Never destroyed.
    static FileManager &instance();

    // Closes the registry; every later call is harmless and answers empty.
    static void finalize();

    // Reads the tickets of all jobs on their way and completes their open steps; call it before the temporary folder is emptied.
    // After the data were moved from oldRoot to newRoot, the paths in all tickets follow them.
    [[nodiscard]] bool open(const QString &ticketFolder, const QString &oldRoot = {}, const QString &newRoot = {});

    // The ticket of the job whose file has exactly this path. See presenceOf().
    std::optional<IJT> getFileIJT(const QString &path) const;

    std::optional<IJT> getFileIJTByPrefix(const QString &jobId) const;

    // The jobs on their way in one flow, or in all.
    QStringList getJobIds(const QString &flowId = {}) const;

    // Never waits: it refuses while somebody else works on the job, and when the text is no prefix.
    JobClaim claim(const QString &jobId);
    bool isClaimed(const QString &jobId) const;

    // The listener is called for each job that a step has put into a folder, when the claim ends.
    void setArrivalListener(std::function<void(const QString &path)>);

    // Tells the listener of a job that has entered the system in a watched folder, so that it need not wait for a scan.
    void tellArrivals(const QStringList &paths) const;

    // Ignored are hidden names, "._" companions, leftovers that could not be deleted, and jobs that wait here with their next
    // step decided by a flow that exists. A file with the prefix of a job that stood elsewhere is that job, moved by hand,
    // when it is gone from there and the file belongs to the same user. Any other is a new job.
    //
    // The caller has read the ticket for the file's prefix, and uses it when he acts on the answer: the job may have gone on by
    // now.
    Newcomer identify(const QString &path, const std::optional<IJT> &ticket) const;

    bool isIgnoredFile(const QString &path) const;

    // False in end folders and archives, and once the file is gone: nothing more happens to the job.
    bool fileIsMobile(const IJT &, const Flow &) const;

    // Where the job's file lies in a sticky folder, one that others have written in its place is not the job: its owner must have
    // removed that. Anywhere else people may replace each other's files, as when a colleague saves a job that he has edited.
    // A job is gone with the subfolder in which it waited, but not with the folder of its element: that may lie on a share.
    Presence presenceOf(const IJT &) const;

    // True when the job's file is gone although its folder is there: somebody has taken it away. Also when the folder is gone
    // with its flow; otherwise it may only lie on a share that is away.
    bool hasVanished(const IJT &) const;

    // For a job that is to go back to its subfolder. That may have been cleaned up, or deleted by somebody who saw nothing in it,
    // while the job was elsewhere. True when it was missing and is there again.
    bool bringBackSubfolder(const IJT &) const;

    // True while something that the job's last step was to remove is still there. Without its ticket that would become a new job.
    bool hasLeftovers(const IJT &) const;

    // What the jobs' steps are still to move or remove. They may be waiting for a share. This reads all tickets on their way.
    QSet<QString> filesInOpenSteps() const;

    // Renames a folder of a stopped flow, in the tickets too. Waits for those who work on a job in it, but not for long.
    bool renameFolder(const QString &from, const QString &to);

    // The second half of renameFolder(): the tickets of the jobs in it get its new path.
    void followRenamedFolder(const QString &from, const QString &to);

    // Completes the open step in the decider's ticket, now or when its folders can be reached. Until then its jobs stay claimed.
    void finishStep(JobClaim decider, std::vector<JobClaim> furtherJobs = {});

    // Removes all but jobs and their staged copies. A job stays even if a power cut has spoilt its ticket.
    void removeForeignFiles(const QString &folder);

    // Deals with the hidden copies that steps have left in the folder when they were cut short: one that a ticket knows to be
    // complete gets its name, the others are removed. False when one of them has to be looked at again.
    bool settleStagedCopies(const QString &folder);

private:
    // A step that could not be completed yet, or whose ticket a start could not read. Its jobs stay claimed, so that no folder
    // takes their sources for newcomers.
    struct UnfinishedStep
    {
        JobClaim decider;
        std::vector<JobClaim> furtherJobs;
    };

    FileManager();

    bool moveTickets(const QString &oldRoot, const QString &newRoot);
    bool completeStep(JobClaim &);
    bool readTicketOf(JobClaim &);
    void postponeReading(const QStringList &jobIds);
    void claimFurtherJobs(const QList<IJT> &tickets);
    void retryUnfinishedSteps();
    void dropUnfinishedSteps();
    std::optional<std::vector<JobClaim>> claimJobsOf(const QString &from, const QString &to);
    bool settleStagedCopy(const QString &path);
    QString targetOfStagedCopy(const QString &path, const IJT &) const;

    mutable std::mutex m_mutex;
    std::function<void(const QString &)> m_arrivalListener;
    std::vector<UnfinishedStep> m_unfinished;
    QDateTime m_openedAt;
    TimerThread m_retry;
};

} // namespace ZECore
