#pragma once

#include "corekit/ftp/ftp_manager.h"

namespace ZECore {

class SilentSites;

// What is needed to reach a folder on an FTP server.
struct FtpAccess
{
    QString server;
    QString login;
    QString password;

    // A remote path, with one character per byte.
    QString directory;

    int port = 21;
    bool passive = true;
    bool binary = true;
    QString proxyHost;
    QString proxyType;
    QString proxyUser;
    QString proxyPassword;
    int proxyPort = 0;

    // Where to ask whether the server is worth a try. Null: it always is.
    SilentSites *silentSites = nullptr;

    // Whose flow needs the site.
    QString flowId;

    // For a job that gets a short try when the server is not worth a long one.
    bool triesSilentSite = false;
};

enum class FtpDirection { Receive, Send };

// Connects and logs in, and tells the alert manager whether the site is up. Returns the error record when that fails; at a silent
// site at once or soon.
std::optional<LogMessage> logInToFtp(FtpManager &, const FtpAccess &, FtpDirection);

// A remote path as people read it.
QString readableRemotePath(const QString &path);

} // namespace ZECore
