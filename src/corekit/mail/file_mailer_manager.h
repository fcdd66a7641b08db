#pragma once

#include "corekit/log/log_interface.h"

#include <QString>
#include <QStringList>

#include <chrono>
#include <memory>

namespace ZECore {

// Lists of addresses are separated by commas, semicolons or line ends. An entry may have a name: "Anna <a@x>".
struct FileMailerSendParams
{
    // The same for each attempt to send one mail, so that readers can tell when it arrives twice. Empty: a new id for each
    // attempt.
    QByteArray id;

    QString subject;
    QString to;

    // Whom to answer. Empty: the sender.
    QString replyTo;

    QString body;

    // The text for readers that show no HTML.
    QString plainAlternative;

    bool html = false;
    QString cc;
    QString bcc;
    QStringList attachmentPaths;
    QStringList attachmentNames;

    // Paths of pictures that the body refers to by their file names.
    QStringList embeddedImages;

    // These addresses have got the mail at an earlier attempt.
    QStringList reached;
};

// Sends mails over SMTP. Calls block and belong to one thread; abort comes from any. What fails answers false and
// leaves its reason in getLastError.
class FileMailerManager
{
public:
    FileMailerManager();
    ~FileMailerManager();

    // The log receives the progress records.
    void setLogInterface(std::shared_ptr<ILogInterface>);

    // How long connectToHost() may take instead of the usual time.
    void setLoginLimit(std::chrono::seconds);

    // On port 465 a secure connection is one from the start, on others it begins with STARTTLS.
    [[nodiscard]] bool connectToHost(const QString &server, const QString &user, const QString &password,
                                     const QString &replyAddress, const QString &userName, bool authentication, int port,
                                     bool securePasswordVerification, bool secureConnection);

    // True when all recipients have got the mail. When the server refuses some of them, the others get it all the same.
    [[nodiscard]] bool send(const FileMailerSendParams &);

    // The addresses that have got the last mail, at this attempt or earlier.
    QStringList reached() const;

    void disconnectFromHost();

    // Makes the running call fail within a second, and every later one at once.
    void abort();

    bool isAborted() const;

    // True when the last call has failed because the server did not answer.
    bool hasTimedOut() const;

    QString getLastError() const;

private:
    struct Private;
    const std::unique_ptr<Private> m_private;
};

} // namespace ZECore
