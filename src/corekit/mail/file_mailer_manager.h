#pragma once

#include "corekit/log/log_interface.h"

#include <QString>
#include <QStringList>

#include <memory>

namespace ZECore {

// Lists of addresses are parted by commas, semicolons or line ends; an entry may have a name, "Anna <a@x>".
struct FileMailerSendParams
{
    QString subject, to, body, plainAlternative; // the alternative: for readers without HTML
    bool html = false;
    QString cc, bcc;
    QStringList attachmentPaths, attachmentNames;
    QStringList embeddedImages; // paths; the body names them by their file names
};

// Sends mails over SMTP. Calls block and belong to one thread; abort comes from any. What fails answers false and
// leaves its reason in getLastError.
class FileMailerManager
{
public:
    FileMailerManager();
    ~FileMailerManager();
    void setLogInterface(std::shared_ptr<ILogInterface>); // hears of the progress
    // On port 465 a secure connection is one from the start, on others it begins with STARTTLS.
    [[nodiscard]] bool connectToHost(const QString &server, const QString &user, const QString &password,
                                     const QString &replyAddress, const QString &userName, bool authentication, int port,
                                     bool securePasswordVerification, bool secureConnection);
    [[nodiscard]] bool send(const FileMailerSendParams &);
    void disconnectFromHost();
    void abort(); // the running call fails within a second, and so does every later one
    bool isAborted() const;
    QString getLastError() const;

private:
    struct Private;
    const std::unique_ptr<Private> d;
};

} // namespace ZECore
