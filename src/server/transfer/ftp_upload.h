#pragma once

#include "corekit/files/folder_listing.h"
#include "corekit/jobs/job_run.h"
#include "server/transfer/remote_names.h"
#include "server/watch/ftp_login.h"

#include <QSet>
#include <QString>

// One job on its way to an FTP server. What fails is logged, unless the run was asked to stop.
class FtpUpload
{
public:
    FtpUpload(ZECore::JobRun &, const ZECore::FtpAccess &, RemoteNames &);

    // A failure leaves nothing half done on the server, as far as the account may delete.
    [[nodiscard]] bool send();

    // Where the job is stored.
    QString remotePath() const;

private:
    struct RemoteEntry
    {
        ZECore::FolderEntry entry;
        QString remoteName;
    };

    bool openFolder();
    bool makeFolder(const QString &path);
    bool chooseName();
    bool findOwnCopy();
    std::optional<ZECore::FtpLikeness> compare(const std::filesystem::path &local, const QString &remote);
    std::optional<ZECore::FtpLikeness> compareFolder(const std::filesystem::path &local, const QString &remote);
    bool notePlace();
    bool reserve(const QString &name);
    bool resolveDuplicate();
    bool addVersionNumber();
    std::optional<bool> exists();
    QString ruleForDuplicates() const;
    bool sendFile();
    bool sendFolder();
    std::optional<std::vector<RemoteEntry>> contentOf(const std::filesystem::path &folder);
    bool sendContent(const std::filesystem::path &local, const QString &remote);
    bool sendEntry(const RemoteEntry &, const QString &remoteFolder);
    bool put(const std::filesystem::path &local, const QString &remoteFolder, const QString &name);
    void removeRemains();
    bool fail(const char *text);
    bool warn(const char *text, const QString &name);

    ZECore::JobRun &m_run;
    const ZECore::FtpAccess m_access;
    RemoteNames &m_names;
    ZECore::FtpManager m_server;
    const std::stop_callback<std::function<void()>> m_stopped;
    const bool m_isFolder;

    // True when an earlier attempt has left the job, or a part of it, at the place where it goes now.
    bool m_hasOwnCopy = false;

    // The remote paths of the files that this attempt has left there whole.
    QSet<QString> m_arrived;

    QString m_folder;
    QString m_name;
    QString m_localError;
    ZECore::Lease m_reserved;
};
