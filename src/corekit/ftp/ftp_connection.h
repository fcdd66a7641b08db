#pragma once

#include "corekit/ftp/ftp_manager.h"

#include <QByteArrayList>
#include <QHostAddress>
#include <QSet>

#include <atomic>
#include <chrono>
#include <curl/curl.h>
#include <functional>
#include <limits>

class QIODevice;

namespace ZECore {

// Where to put what a server sends. The transfer fails when more than `most` bytes come.
struct FtpIntake
{
    QIODevice &device;
    qint64 most = std::numeric_limits<qint64>::max();
    bool isOverrun = false;
};

// The libcurl side of FtpManager: runs commands and transfers on one control connection, and opens it again when it is lost.
// Between calls the server's working folder is the one that the login leads to.
class FtpConnection
{
public:
    static constexpr std::chrono::seconds usualLoginLimit{30};

    struct Options
    {
        QByteArray host;
        long port = 0;
        QByteArray user;
        QByteArray password;
        bool passive = true;
        bool binary = true;

        // Has the server take our names for UTF-8, and give its own in it. Otherwise some on Windows use a code page for both.
        bool asksForUtf8 = false;

        // An empty host means no proxy, whatever the environment says.
        QByteArray proxyHost = "";

        long proxyPort = 0;
        long proxyType = CURLPROXY_HTTP;
        QByteArray proxyUser;
        QByteArray proxyPassword;

        // How long it may take to connect and log in.
        std::chrono::seconds loginLimit = usualLoginLimit;
    };

    FtpConnection();
    ~FtpConnection();
    FtpConnection(const FtpConnection &) = delete;
    FtpConnection &operator=(const FtpConnection &) = delete;

    // A path as it stands in a command: with a slash from the root, else relative to the login folder.
    static QByteArray commandPath(const QString &path);

    Options &options() { return m_options; }

    // Only checks that something listens at the server's port.
    bool probe();

    // Opens the control connection with the user and password of the options.
    bool logIn();

    // Sends the commands in turn until one fails.
    bool command(const QByteArrayList &commands);

    // Like command, but it is also tried after an abort, and its failure does not replace the last error. Nothing is returned
    // when the server does not answer.
    std::optional<bool> cleanUp(const QByteArray &command);

    // Whether the server lets us into the folder.
    bool visit(const QString &folder);

    // Runs a listing command with the folder as its argument.
    std::optional<QByteArray> list(const char *command, const QString &folder);

    // Runs a listing command without argument, inside the folder.
    std::optional<QByteArray> listInside(const char *command, const QString &folder);

    // Asks with SIZE and MDTM. Nothing is returned unless the server answers both.
    std::optional<FtpItem> stat(const QString &path);

    // Asks with SIZE. The size is unknown when the server does not tell it, or has no such file. Nothing is returned when it does
    // not answer.
    std::optional<qint64> sizeOf(const QString &path);

    bool download(const QString &path, FtpIntake &into);
    bool upload(QIODevice &from, const QString &path);
    QString loginFolder() const { return m_loginFolder; }

    void setLog(std::shared_ptr<ILogInterface> log) { m_log = std::move(log); }
    void setTransferSize(qint64 bytes);

    // Records the reason for a failure that the server has no part in, and returns false.
    bool fail(const QString &reason);

    // Records the reason as a refusal by the server, and returns false.
    bool refuse(const QString &reason);

    QString lastError() const { return m_lastError; }
    bool wasRefused() const { return m_wasRefused; }

    // True once the server has let a request wait in vain.
    bool hasTimedOut() const { return m_hasTimedOut; }

    // The last line that the server sent in the last call.
    QByteArray lastReply() const { return m_lastReply; }

    void abort() { m_aborted = true; }
    bool isAborted() const { return m_aborted; }

private:
    // Tells whether the running request has had no effect so far, so that it may be made again.
    using IsRepeatable = std::function<bool()>;

    bool sendCommands(const QByteArrayList &commands, const IsRepeatable &);
    bool beginInLoginFolder();
    QByteArray urlOf(const QString &path) const;
    void prepare(CURL *, const QByteArray &url);
    std::optional<QByteArray> receiveListing(const char *command, const QByteArray &url, const QByteArrayList &commandsBefore);
    std::optional<FtpItem> ask(const QString &path, bool wantsTime);
    bool transferFile(const QString &path, const QIODevice &file);
    bool perform(const IsRepeatable &);
    bool explainFailure(CURLcode, const QByteArray &lastWords, const QByteArray &problem);
    bool failWithReply(const QString &reason);
    CURLcode run(const IsRepeatable &);
    bool mayConnectAnew() const;
    void dropConnection();
    void returnToLoginFolder();
    void reportProgress(qint64 bytesOfFile);
    static int admit(void *self, curl_socket_t, curlsocktype);
    static size_t takeReply(char *buffer, size_t size, size_t count, void *self);
    static int watchProgress(void *self, curl_off_t toReceive, curl_off_t received, curl_off_t toSend, curl_off_t sent);

    CURL *m_handle = nullptr;

    // All that are open, for control and data.
    QSet<int> m_sockets;

    // Holds the connection between calls.
    CURLM *m_multi = nullptr;

    // What the present request sends before anything else.
    QByteArrayList m_commands;

    std::chrono::steady_clock::time_point m_lastUse;
    Options m_options;
    QString m_loginFolder = QStringLiteral("/");

    // True when the last request was for a path from the server's root.
    bool m_hasUsedPathFromRoot = false;

    QString m_lastError;
    QByteArray m_lastReply;

    // Who has connected in the place of the server, in the last call.
    QHostAddress m_stranger;

    bool m_wasRefused = false;
    bool m_hasTimedOut = false;
    bool m_isCleaningUp = false;
    std::atomic<bool> m_aborted = false;

    std::shared_ptr<ILogInterface> m_log;
    QString m_fileInTransfer;
    qint64 m_transferSize = 0;
    qint64 m_transferred = 0;
    std::optional<int> m_reportedPercent;
};

} // namespace ZECore
