#pragma once

#include "corekit/files/folder_listing.h"
#include "server/watch/ftp_login.h"

#include <QSet>
#include <QString>

// Copies one job, a file or a folder with all in it, to a path on an FTP server.
class FtpJobCopy
{
public:
    // The client is logged in.
    FtpJobCopy(ZECore::FtpManager &, const ZECore::FtpAccess &, const QString &jobPath);

    bool isFolder() const { return m_isFolder; }

    enum class OldFolder { Emptied, Kept };

    // Uploads the job under this very path. A failure leaves nothing there, as far as the account may delete, except in a folder
    // that was to be kept.
    [[nodiscard]] bool store(const QString &path, OldFolder = OldFolder::Emptied);

    // True when the last store() failed before anything had been sent: perhaps the server does not admit such names.
    bool wasRefusedAtOnce() const { return m_wasRefusedAtOnce; }

    // Whether the job lies there. A folder counts as a part of it while nothing in it differs, since somebody may have added
    // files. What is found whole is not uploaded again. Nothing is returned when the server does not answer.
    std::optional<ZECore::FtpLikeness> compare(const QString &path);

    // Removes what a store() has left there, also after an abort.
    void discard(const QString &path);

    // The items that could not be removed.
    QStringList leftBehind() const;

    // Why the last call has failed.
    QString lastError() const;

private:
    struct RemoteEntry
    {
        ZECore::FolderEntry entry;
        QString remoteName;
    };

    std::optional<std::vector<RemoteEntry>> contentOf(const std::filesystem::path &folder);
    bool storeContent(const std::filesystem::path &local, const QString &remote);
    bool storeEntry(const RemoteEntry &, const QString &remoteFolder);
    bool storeInFolder(const std::filesystem::path &local, const QString &path);
    std::optional<ZECore::FtpLikeness> compareFile(const std::filesystem::path &local, const QString &remote);
    std::optional<ZECore::FtpLikeness> compareFolder(const std::filesystem::path &local, const QString &remote);

    ZECore::FtpManager &m_server;
    const ZECore::FtpAccess &m_access;
    const std::filesystem::path m_job;
    const bool m_isFolder;
    bool m_wasRefusedAtOnce = false;

    // False once the server has refused to rename a file.
    bool m_renames = true;

    // The remote paths of the files that compare() has found whole.
    QSet<QString> m_arrived;
    QStringList m_foldersLeft;
    QString m_localError;
};
