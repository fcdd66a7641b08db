#pragma once

#include <QByteArray>
#include <QByteArrayList>
#include <QString>

#include <atomic>
#include <chrono>
#include <curl/curl.h>
#include <functional>

namespace ZECore {

enum class MailProtocol { Smtp, Pop3, Imap4 };

// For a name or password in a command: behind a line break, the server would read another one.
QByteArray withoutLineBreaks(const QString &);

// One connection to a mail server, up to the login: it chooses the port, the encryption and the login mechanism. What happens on
// the connection afterwards is its owner's business. It is used by one thread and may be aborted by any.
class MailSession
{
public:
    // Sets the options for a request on the libcurl handle.
    using Request = std::function<void(CURL *)>;

    explicit MailSession(MailProtocol);
    ~MailSession();
    MailSession(const MailSession &) = delete;
    MailSession &operator=(const MailSession &) = delete;

    // The server's name may include a port: "mail.example:2525". Port 0 means the protocol's usual one.
    void setServer(const QString &server, int port, bool isSecure);

    // A secured password is never sent in readable form without TLS.
    void setLogin(const QString &user, const QString &password, bool isPasswordSecured);

    // Connects and logs in, trying the login mechanisms in turn. Each attempt to secure the password and a refused certificate
    // leave debug records.
    bool logIn(const Request &);

    // True when the last login was refused, but perhaps only for its mechanism, and the password need not be secured.
    bool mayTakeReadablePassword() const;

    // Runs another request with the mechanism that worked.
    bool perform(const Request &);

    // Logs out and closes the connection.
    void close();

    CURL *handle() const { return m_curl; }

    // All that an SMTP server has replied in the last request.
    const QByteArrayList &replies() const { return m_replies; }

    QString lastError() const { return m_error; }
    bool hasTimedOut() const { return m_result == CURLE_OPERATION_TIMEDOUT; }
    void abort() { m_aborted = true; }
    bool isAborted() const { return m_aborted; }

private:
    bool logInSecurely(const Request &);
    bool logInReadably(const Request &);
    void limitGoodbye() const;
    CURLcode run(const Request &);
    void noteReply(const QByteArray &line);
    void expectAnswer(const QByteArray &lastReply);
    bool isAnswerOverdue() const { return std::chrono::steady_clock::now() > m_answerDue; }
    void prepareConnection(CURL *) const;
    void describeRefusedCertificate() const;
    static size_t takeReply(char *buffer, size_t size, size_t count, void *self);
    static int watch(void *self, curl_off_t toReceive, curl_off_t received, curl_off_t toSend, curl_off_t sent);

    const MailProtocol m_protocol;
    CURL *m_curl;
    QByteArray m_url;
    QByteArray m_user;
    QByteArray m_password;

    // libcurl's name of the login mechanism. Empty lets libcurl choose among those that the server offers.
    QByteArray m_mechanism;

    bool m_isSecure = false;
    bool m_isPasswordSecured = false;
    CURLcode m_result = CURLE_OK;
    QString m_error;

    // True when the server has offered a mechanism that doesn't send the password itself.
    bool m_offersSecuredPassword = false;

    // What has come so far of a reply.
    QByteArray m_reply;

    QByteArrayList m_replies;

    // The last refusal in the last request.
    QByteArray m_refusal;

    // When a silent server is given up, before it has asked for the mail.
    std::chrono::steady_clock::time_point m_answerDue;

    std::atomic<bool> m_aborted = false;
};

} // namespace ZECore
