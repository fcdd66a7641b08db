#pragma once

#include "corekit/jobs/job_run.h"
#include "server/watch/ftp_watch_folder.h"

#include <QString>

// One item on its way from an FTP server into the element's internal folder.
class FtpDownload
{
public:
    FtpDownload(ZECore::JobRun &, ZECore::FtpWatchFolder &, const ZECore::FtpAccess &);

    // Fetches the item, makes a job of it, and only then removes it from the server, unless originals stay. A failure is put on
    // the dashboard. An item that changes meanwhile is left for the next scan.
    void run();

private:
    enum class Fetched { Whole, Changed, Failed };

    Fetched fetch();
    Fetched downloadSnapshot();
    bool isAsAnnounced() const;
    bool isListedAsAnnounced();
    bool handOver();
    void removeOriginal();
    void reportFailure(const QString &path);
    ZECore::LogMessage record(ZECore::LogType, const char *fileText, const char *folderText, const QString &error = {}) const;

    ZECore::JobRun &m_run;
    ZECore::FtpWatchFolder &m_folder;
    const ZECore::FtpAccess m_access;
    const QString m_remote;
    const bool m_isFolder;
    const qint64 m_size;
    const QDateTime m_modified;
    const QString m_fingerprint;
    ZECore::FtpManager m_server;
    const std::stop_callback<std::function<void()>> m_stopped;

    // What the server held before the download began.
    ZECore::FtpTree m_snapshot;

    QString m_local;
    QString m_localError;
};

// The place of an item below the watched folder, readable: "/acme/a.pdf".
QString placeBelow(const QString &watchedFolder, const QString &remotePath);
