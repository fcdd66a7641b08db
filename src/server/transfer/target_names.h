#pragma once

#include "corekit/jobs/delivered_job.h"
#include "corekit/jobs/job_run.h"
#include "server/transfer/remote_names.h"
#include "server/watch/ftp_login.h"

#include <QString>

#include <optional>

// A name on an FTP server that no other job of ours can ask for or write meanwhile.
struct Target
{
    QString path;
    ZECore::Lease alone;

    // Keeps other servers from the name, too, while the job gets it.
    ZECore::Lease lock;

    bool isTaken = false;

    // False when the job gets the name only while nobody has it.
    bool mayReplace = false;

    // True when a job that came later has the name. That one stays, and this one counts as sent and replaced.
    bool isOutdated = false;

    // What the log says once the job has the name, or null.
    const char *warning = nullptr;
};

// Chooses the name of one job in its folder on the server, by the element's rule for names that are taken.
class TargetNames
{
public:
    // The client is logged in.
    TargetNames(ZECore::JobRun &, const ZECore::FtpAccess &, ZECore::FtpManager &, RemoteNames &);

    // The folder on the server that the job goes into.
    void setFolder(const QString &path) { m_folder = path; }

    // Looks at the names as they are at this moment. Why there is none for the job is logged.
    std::optional<Target> find();

    // Where the job lies until it is complete: "cover.pdf.1f0c93ab.part". No other job has that name, not even one of another
    // server, and this one has the same at each attempt.
    QString partPath() const;

    // Keeps other jobs of ours from the path. When one has been writing there for long, the lease is empty.
    ZECore::Lease take(const QString &path);

    // True when that has happened.
    bool isBusy() const { return m_isBusy; }

    // True when the job gets no other name where its own is taken.
    bool failsWhenTaken() const;

    // Whether a file lies at the path, or a folder for a folder. Nothing is returned when the server does not tell.
    std::optional<bool> isThere(const QString &path);

    // Remembers how a job folder looks that is complete under its partial name. When it gets its own, the connection may be lost
    // before anybody can ask.
    void measurePart();

    // A file is about to get its name. If nobody hears that it has arrived, the next attempt must not take it for another job.
    void noteAttempt(const Target &);

    // The job has got its name.
    void note(const Target &);

private:
    std::optional<Target> findUniqueName();
    std::optional<Target> findFreeName(const QString &name, int version, const char *warning);
    QString withVersion(const QString &name, int version) const;
    std::optional<Target> lookAt(const QString &name);
    std::optional<bool> isTaken(const QString &path);
    std::optional<bool> isFolderThere(const QString &path);

    // True when the name belongs to a job that this one must not replace: another part of the same order, or one that came with
    // another name, which the server had to change. Then this one gets its own name, and keeps it.
    bool isForOtherJob(const Target &, const ZECore::DeliveredJob &, const QString &ownName);

    bool isStill(const ZECore::DeliveredJob &earlier, const QString &path);
    std::optional<quint64> fingerprintOf(const QString &path);
    std::optional<quint64> fingerprintOfFolder(const QString &path);

    // False when nothing that lies in the folder may be replaced.
    bool mayReplace() const;

    bool stripsPrefix() const;
    QString ruleForDuplicates() const;
    QString uniqueName() const;
    QString localName() const;
    QString remoteName(const QString &name) const;
    QString pathOf(const QString &name) const;
    QString recordNameOf(const QString &path) const;
    QString placeOf(const QString &path) const;

    ZECore::JobRun &m_run;
    const ZECore::FtpAccess &m_access;
    ZECore::FtpManager &m_server;
    RemoteNames &m_names;
    const bool m_isFolder;
    QString m_folder;
    std::optional<quint64> m_fingerprint;
    bool m_isBusy = false;
};
