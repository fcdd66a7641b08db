#pragma once

#include "corekit/base/lease.h"
#include "corekit/log/log_interface.h"

#include <QDateTime>
#include <QList>
#include <QString>

#include <functional>
#include <memory>

namespace ZECore {

struct FtpItem
{
    bool isDir = false;
    QString name;
    qint64 size = -1; // -1: not told
    QDateTime modified;
};

// A client for one FTP server. Calls block and belong to one thread; abort comes from any. What fails answers false and
// leaves its reason in getLastError, which never holds the password.
//
// Remote names and paths hold one character per byte (Latin-1), as they came and as flows store them. A path that
// begins with "//" begins at the server's root, every other one in the folder that the login leads to.
class FtpManager
{
public:
    FtpManager();
    ~FtpManager();
    QString getLastError() const;
    bool wasRefused() const; // the last call failed because the server said no; else it may not have been heard
    void setLogInterface(std::shared_ptr<ILogInterface>); // hears of the progress of transfers
    void setBinary(bool);
    void setPassive(bool);
    // Type: "No proxy", "Tunneling proxy", "SOCKS4 proxy" or "SOCKS5 proxy".
    bool setProxySettings(const QString &host, const QString &type, const QString &user, const QString &password, int port);
    [[nodiscard]] bool connectToHost(const QString &host, quint16 port);
    [[nodiscard]] bool login(const QString &user, const QString &password);
    QString requestAbsoluteRemotePath(); // the folder after login, from the server's root: "//home/anna"
    [[nodiscard]] bool listDir(const QString &folder, QList<FtpItem> &); // "." and ".." are never listed
    bool isDirExists(const QString &path);
    bool isFileExists(const QString &path, bool *failed = nullptr);
    // Makes the folder and those above it. With removeExisting one that is there is emptied first.
    [[nodiscard]] bool checkAndMakeDir(const QString &path, bool removeExisting = false, bool *existed = nullptr,
                                       bool *created = nullptr);
    static QString getParentDir(const QString &path); // ends with "/"
    void setTransferSize(qint64 bytes);               // progress records in per cent of it
    // The local name is the remote one made fit for us; nothing there is replaced. Not required: a missing file is no news.
    [[nodiscard]] bool get(const QString &remote, const QString &localFolder, QString &localPath, bool required = true);
    // Sent as "<name>.part", then renamed: the other side never sees half a file.
    [[nodiscard]] bool put(const QString &local, const QString &remoteFolder, const QString &name, QString &remotePath);
    [[nodiscard]] bool del(const QString &path);
    [[nodiscard]] bool rename(const QString &from, const QString &to);
    [[nodiscard]] bool removeTree(const QString &folder);     // refuses "", "/" and anything with ".."
    [[nodiscard]] bool removeEmptyDir(const QString &folder); // refuses when something has come
    void abort(); // the running call fails within a second, and so does every later one
    bool isAborted() const;

private:
    struct Private;
    const std::unique_ptr<Private> d;
};

// How many connections a server gets at once.
class FtpServersAcquisition
{
public:
    static FtpServersAcquisition &instance(); // never dies
    static void finalize();                   // forgets the limit
    void setMaxConnections(int);
    [[nodiscard]] Lease acquire(const QString &server); // refuses at the server's limit

private:
    FtpServersAcquisition();
    struct Private;
    const std::shared_ptr<Private> d; // leases may come back late
};

} // namespace ZECore
