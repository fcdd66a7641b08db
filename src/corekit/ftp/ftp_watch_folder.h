/*
 * Declares a watch folder whose items lie on an FTP server, with the settings for reaching it
 * directly or through a proxy; items are asked about and unmarked by their remote names.
 */
#pragma once

#include "corekit/log/log_interface.h"
#include "corekit/watch/watch_folder.h"

#include <QDateTime>
#include <QString>
#include <QUrl>

#include <chrono>
#include <memory>
#include <optional>

namespace ZECore {

// A thread of its own; an announced item stays marked until setUnmarked
struct FtpAccess { QString server, login, password, directory; quint16 port = 21; bool passive = true, binary = true;
                   // A proxy needs its port set, since nobody can connect to port 0.
                   QString proxyHost, proxyType, proxyUser, proxyPassword; int proxyPort = 0; };
class FtpWatchFolder : public BasicWatchFolder {
public:
    // The interval may be given as 30s, which becomes 30,000 ms, but a bare number doesn't
    // compile.
    FtpWatchFolder(const FtpAccess &, int levels, std::chrono::milliseconds interval, std::shared_ptr<ILogInterface>);
    void start() override, stop() override;
    bool hasStopped() const override;
    RunnableType getType() const override { return RunnableType::FtpFolder; }
    void forceUpdate() override;
    int getNumberOfItems() const override;
    void allowCleanUp(bool, int startingLevel);
    // The const belongs to isDir alone.
    bool setDownloadFolder(const QString &), isDir(const QString &remote) const;
    QString getDownloadFolder() const;
    QUrl getUrl() const;  // without the password
    // An empty file has size 0, so check for a value, not for zero.
    std::optional<qint64> getItemSize(const QString &remote) const;
    QDateTime getItemLastModified(const QString &remote) const;
    void setUnmarked(const QString &remote), abort();
};

} // namespace ZECore
