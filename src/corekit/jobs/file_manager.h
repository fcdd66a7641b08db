#pragma once

#include "corekit/files/job_name.h"
#include "corekit/flow/flow.h"
#include "corekit/tickets/ijt.h"

#include <QString>
#include <QStringList>

#include <functional>
#include <memory>
#include <mutex>
#include <optional>

namespace ZECore {

// The right to change one job; there is one for each job, and asking never waits. Moves, gives itself back; then the
// folders that the job reached are told.
class JobClaim
{
public:
    JobClaim(); // refused
    JobClaim(JobClaim &&) noexcept;
    JobClaim &operator=(JobClaim &&) noexcept;
    ~JobClaim();
    explicit operator bool() const { return held_ != nullptr; }
    const IJT &ticket() const;            // as it stands; null for a job without ticket
    [[nodiscard]] bool save(const IJT &); // same job, same file
    bool removeTicket();                  // the job is gone
    void release();

private:
    friend class FileManager;
    friend class JobStep;
    struct Held;
    explicit JobClaim(std::unique_ptr<Held>);
    std::unique_ptr<Held> held_;
};

enum class Newcomer { Ignore, Busy, KnownJob, NewJob };

// The registry of jobs: who may change what, and what a file in a watched folder is. Any thread.
class FileManager : public JobName
{
public:
    static FileManager &instance(); // never dies
    static void finalize();         // closes it; every later call is harmless and answers empty

    // Reads the tickets of all jobs on their way (after a move of the data those of finished ones too, and turns oldRoot into
    // newRoot), completes open steps. Before the temporary folder is emptied.
    [[nodiscard]] bool open(const QString &ticketFolder, const QString &oldRoot = {}, const QString &newRoot = {});
    std::optional<IJT> getFileIJT(const QString &path) const, getFileIJTByPrefix(const QString &jobId) const;
    QStringList getJobIds(const QString &flowId = {}) const;

    JobClaim claim(const QString &jobId); // refuses at once while somebody else works on the job, and what is no prefix
    bool isClaimed(const QString &jobId) const;
    void setArrivalListener(
        std::function<void(const QString &path)>); // WatchFolderManager: called when the claim of a moved job ends

    // What a file in a watched folder is. Ignored: hidden names, "._" companions, leftovers that could not be deleted, and jobs
    // that wait here with their next step decided by a flow that exists. A second file with the prefix of a job that stands
    // elsewhere is a new job.
    Newcomer identify(const QString &path) const;
    bool fileIsMobile(const IJT &, const Flow &)
        const; // false in end folders and archives, and once the file is gone: nothing more happens to the job
    bool hasVanished(const IJT &) const; // its file is gone although the folder is there: somebody has taken it away
    bool isIgnoredFile(const QString &path) const;

    bool renameFolder(const QString &from,
                      const QString &to); // of a stopped flow, with its jobs' tickets; refuses while one of the jobs is claimed
    void removeForeignFiles(const QString &folder); // all but jobs, also those whose ticket a power cut has spoilt

private:
    friend class JobClaim;
    void tellArrivals(const QStringList &paths) const;

    mutable std::mutex mutex_;
    std::function<void(const QString &)> arrivalListener_;
};

} // namespace ZECore
