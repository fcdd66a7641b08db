#pragma once

#include "corekit/jobs/job_run.h"
#include "server/watch/ftp_watch_folder.h"

#include <QString>

// One item on its way from an FTP server into the element's internal folder.
class FtpDownload
{
public:
    FtpDownload(ZECore::JobRun &, ZECore::FtpWatchFolder &, const ZECore::FtpAccess &);
    [[nodiscard]] bool takeItem(); // true: it is a job of ours, and entered in the list of originals
    void removeOriginal();         // unless originals stay; what can't be removed now is removed later
    void reportFailure();          // the element is checked again after a while

private:
    bool fetch();
    bool fetchFolder(const QString &remote, const QString &parent, QString &local);
    bool isComplete() const;
    bool handOver();
    ZECore::LogMessage record(ZECore::LogType, const char *fileText, const char *folderText) const;

    ZECore::JobRun &m_run;
    ZECore::FtpWatchFolder &m_folder;
    const ZECore::FtpAccess m_access;
    const QString m_remote;
    const bool m_isFolder;
    const qint64 m_size;
    const QDateTime m_modified;
    ZECore::FtpManager m_server;
    const std::stop_callback<std::function<void()>> m_stopped;
    QString m_local;
};

// The place of an item below the watched folder, readable: "/acme/a.pdf".
QString placeBelow(const QString &watchedFolder, const QString &remotePath);
