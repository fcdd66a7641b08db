#pragma once

#include "corekit/log/log_interface.h"

#include <QString>
#include <QStringList>

#include <memory>

namespace ZECore {

// SMTP, for mail send and alerts
struct FileMailerSendParams { QString subject, to, body, plainAlternative; bool html = false; QString cc, bcc; QStringList attachmentPaths, attachmentNames, embeddedImages; };
class FileMailerManager {
public:
    explicit FileMailerManager(const QString &jobPath = {});
    ~FileMailerManager();
    void setLogInterface(std::shared_ptr<ILogInterface>), disconnectFromHost(), abort();
    bool connectToHost(const QString &server, const QString &user, const QString &password, const QString &replyAddress, const QString &userName,
                       bool authentication, int port, bool securePasswordVerification, bool secureConnection);
    bool send(const FileMailerSendParams &), isAborted() const;  // lists parted by , ; or line ends
    QString getLastError() const, getJobId() const;
};

} // namespace ZECore
