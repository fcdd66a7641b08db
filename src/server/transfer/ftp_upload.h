#pragma once

#include "corekit/jobs/job_run.h"
#include "server/transfer/ftp_job_copy.h"
#include "server/transfer/remote_names.h"
#include "server/watch/ftp_login.h"

#include <QSet>
#include <QString>

// One job on its way to an FTP server. It is uploaded under a partial name of its own, which no other job shares, and gets its
// real name only when it is complete. What fails is logged, unless the run was asked to stop.
class FtpUpload
{
public:
    FtpUpload(ZECore::JobRun &, const ZECore::FtpAccess &, RemoteNames &);

    // A failure leaves nothing half done on the server, as far as the account may delete.
    [[nodiscard]] bool send();

    // True when nothing has failed, but another job has been writing under the name for long.
    bool isNameBusy() const { return m_isNameBusy; }

    // Where the job is stored.
    QString remotePath() const { return pathOf(m_name); }

private:
    // A name on the server that no other job of ours can ask for or write meanwhile.
    struct Target
    {
        QString name;
        ZECore::Lease alone;
        bool isTaken = false;

        // True when a job that came later has the name. That one stays, and this one counts as sent and replaced.
        bool isOutdated = false;

        // What the log says once the job has the name, or null.
        const char *warning = nullptr;
    };

    // Overtaken: somebody else has got the name, or is just getting it.
    enum class Naming { Done, Overtaken, Refused, Failed };

    // What an earlier attempt has left under a real name. It began there when the account may not rename, or when the server
    // admits only some names; a part of the job may then have stayed.
    struct EarlierCopy
    {
        QString name;
        bool hasBegunThere = false;
    };

    enum class NameLock { Ours, OfOther, Impossible, NoAnswer };

    bool openFolder();
    bool makeFolder(const QString &path);
    bool transfer();
    EarlierCopy earlierCopy();
    bool complete(const QString &name, ZECore::Lease alone);
    bool giveName();
    Naming takeOver(const Target &);
    Naming takeFreeName(const QString &path);
    Naming renameIfFree(const QString &path);
    NameLock lockName(const QString &lock);
    bool waitForOtherServer(const QString &lock);
    void unlockName(const QString &lock);
    bool isPartGone();
    void withdrawPart();
    Naming swap(const QString &path);
    Naming rename(const QString &from, const QString &to);
    bool storeUnderRealName();
    bool isHidden(const Target &);
    bool finish(const Target &);

    std::optional<Target> findTarget();
    std::optional<Target> findUniqueName();
    std::optional<Target> findFreeName(const QString &name, int version, const char *warning);
    std::optional<Target> lookAt(const QString &name);
    ZECore::Lease takeName(const QString &name);
    std::optional<bool> exists(const QString &path);
    bool isLaterJobAt(const QString &name);
    NamedJob thisJob() const;
    bool notePlace(const QString &name, bool beginsThere);

    bool mayReplace() const;
    bool stripsPrefix() const;
    QString ruleForDuplicates() const;
    QString uniqueName() const;
    QString strippedName() const;
    QString remoteName(const QString &name) const;
    QString partName() const;
    QString pathOf(const QString &name) const;
    QString placeOf(const QString &name) const;
    QString account() const;
    bool fail(const QString &text, const QString &reason);
    bool failToSend();
    void warn(const char *text, const QString &name);

    ZECore::JobRun &m_run;
    const ZECore::FtpAccess m_access;
    RemoteNames &m_names;
    ZECore::FtpManager m_server;
    FtpJobCopy m_copy;
    const std::stop_callback<std::function<void()>> m_stopped;

    // The folder on the server that the job goes into, and the name that it has got there.
    QString m_folder;
    QString m_name;

    // What is still to be unlocked when an attempt has failed, or empty.
    QString m_lock;

    // The names that were found taken at the last moment, although no listing shows them.
    QSet<QString> m_hiddenNames;

    bool m_isNameBusy = false;
};
