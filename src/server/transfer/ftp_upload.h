#pragma once

#include "corekit/jobs/job_run.h"
#include "server/transfer/ftp_job_copy.h"
#include "server/transfer/name_locks.h"
#include "server/transfer/target_names.h"

#include <QString>

// One job on its way to an FTP server. It guarantees:
//
// - A job counts as sent when all of it lies on the server under its name, and it lies there once.
// - What others have there is replaced only where the element's rule says so, and only by a job that is complete.
// - A job that fails stays here, and leaves nothing half done there, as far as the account may delete.
//
// So it is uploaded under a partial name of its own, and gets its real name only when it is complete. Before that its ticket
// notes the name: when the answer is lost, the next attempt finds the job by its content. What fails is logged, unless the run
// was asked to stop.
class FtpUpload
{
public:
    FtpUpload(ZECore::JobRun &, const ZECore::FtpAccess &, RemoteNames &);

    [[nodiscard]] bool send();

    // True when nothing has failed, but another job has been writing under the name for long.
    bool isNameBusy() const { return m_targets.isBusy(); }

    // Where the job is stored.
    QString remotePath() const { return m_path; }

private:
    // Overtaken: somebody else has got the name.
    enum class Naming { Done, Overtaken, Refused, Failed };

    // Whether the job is uploaded under its real name from the beginning, since the server or the account allows nothing else.
    enum class Way { ByRename, Directly };

    bool upload();
    bool openFolder();
    bool makeFolder(const QString &path);
    bool transfer();
    std::optional<bool> endEarlierAttempt();
    bool storeDirectly();
    bool giveName();
    Naming takeOver(Target &);
    Naming takeFreeName(Target &);
    Naming swap(const QString &path);
    Naming rename(const QString &from, const QString &to);
    void withdrawPart();
    bool notePlace(const Target &, Way);
    bool finish(const Target &);

    bool fail(const QString &text, const QString &reason);
    bool failToSend();
    void warn(const char *text, const QString &path);

    ZECore::JobRun &m_run;
    const ZECore::FtpAccess m_access;
    ZECore::FtpManager m_server;
    FtpJobCopy m_copy;
    TargetNames m_targets;
    NameLocks m_locks;
    const std::stop_callback<std::function<void()>> m_stopped;

    // The folder on the server that the job goes into, and the path that it has got there.
    QString m_folder;
    QString m_path;
};
