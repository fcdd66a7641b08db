#pragma once

#include "corekit/jobs/job_run.h"
#include "server/transfer/remote_names.h"
#include "server/watch/ftp_watch_folder.h"

#include <QString>

// One job on its way to an FTP server. What fails is logged, unless the run was asked to stop.
class FtpUpload
{
public:
    FtpUpload(ZECore::JobRun &, const ZECore::FtpAccess &, RemoteNames &);
    [[nodiscard]] bool send(); // a failure leaves nothing half done on the server
    QString remotePath() const { return m_path; }

private:
    bool openFolder();
    bool makeFolder(const QString &path);
    bool chooseName();
    bool reserve(const QString &name);
    bool resolveDuplicate();
    bool addVersionNumber();
    std::optional<bool> exists();
    bool sendFile();
    bool sendFolder();
    bool sendContent(const QString &local, const QString &remote);
    void removeRemains();
    QString place() const; // where the job will be
    bool fail(const char *text);
    bool warn(const char *text, const QString &name);

    ZECore::JobRun &m_run;
    const ZECore::FtpAccess m_access;
    RemoteNames &m_names;
    ZECore::FtpManager m_server;
    const std::stop_callback<std::function<void()>> m_stopped;
    const bool m_isFolder;
    QString m_folder, m_name, m_path;
    ZECore::Lease m_reserved;
};
