#pragma once

#include "corekit/base/lease.h"
#include "corekit/log/log_interface.h"

#include <QDateTime>
#include <QList>
#include <QString>

#include <functional>
#include <memory>

namespace ZECore {

// Blocking client over one libcurl handle; used by one thread, aborted by any
// Remote names and paths hold one character per byte (Latin-1), as they came and as flows store them.
struct FtpItem { bool isDir = false; QString name; qint64 size = -1; QDateTime modified; };
class FtpManager {
public:
    explicit FtpManager(const QString &jobId = {});
    ~FtpManager();
    QString getJobId() const, getLastError() const;  // never holds the password
    void setLogInterface(std::shared_ptr<ILogInterface>), setBinary(bool), setTimedOut();
    void setListListener(std::function<void(const FtpItem &)>);  // per entry, during listDir
    bool setPassive(bool), setProxySettings(const QString &host, const QString &type, const QString &user, const QString &password, int port);
    bool connectToHost(const QString &host, quint16 port), login(const QString &user, const QString &password);
    QString requestAbsoluteRemotePath();  // the folder after login
    bool cd(const QString &path), listDir(const QString &folder, QList<FtpItem> &);  // empty: the current folder; "." and ".." never listed
    bool isDirExists(const QString &path), isFileExists(const QString &path, bool *failed = nullptr);
    bool checkAndMakeDir(const QString &path, bool removeExisting = false, bool *existed = nullptr, bool *created = nullptr);
    static QString getParentDir(const QString &path);  // ends with "/"
    void setTransferSize(qint64 bytes);  // progress records in per cent of it
    bool get(const QString &remote, const QString &localFolder, QString &localPath, bool required = true);  // not required: no error logged
    bool put(const QString &local, const QString &remoteFolder, const QString &name, QString &remotePath);  // as ".part", then renamed
    bool del(const QString &path), removeTree(const QString &folder);  // refuses "", "/" and anything with ".."
    void abort();  // the running call fails within a second
    bool isAborted() const, isTimedOut() const;
};
class FtpServersAcquisition {
public:
    static FtpServersAcquisition &instance();  // never dies
    static void finalize();  // closes it; every later call is harmless and answers empty
    void setMaxConnections(int);
    Lease acquire(const QString &server);  // refuses at the server's limit
};

} // namespace ZECore
