#pragma once

#include <QByteArray>
#include <QString>

#include <atomic>
#include <curl/curl.h>
#include <functional>

namespace ZECore {

enum class MailProtocol { Smtp, Pop3, Imap4 };

// One connection to a mail server, up to the login: which port, which protection, which way to show the password.
// What happens on it afterwards is its owner's business. Used by one thread, aborted by any.
class MailSession
{
public:
    explicit MailSession(MailProtocol);
    ~MailSession();
    MailSession(const MailSession &) = delete;
    MailSession &operator=(const MailSession &) = delete;

    // The server may bring its port, "mail.example:2525"; port 0 is the usual one.
    void setServer(const QString &server, int port, bool isSecure);

    // A secured password is never sent in readable form without TLS.
    void setLogin(const QString &user, const QString &password, bool isPasswordSecured);

    // Connects and logs in, trying the login mechanisms in turn. `prepare` sets further options on the handle.
    bool logIn(const std::function<void(CURL *)> &prepare);

    // Runs another request with the mechanism that worked.
    bool perform(const std::function<void(CURL *)> &prepare);

    // Logs out and closes the connection.
    void close();

    CURL *handle() const { return curl; }
    QString lastError() const { return error; }
    void abort() { aborted = true; }
    bool isAborted() const { return aborted; }

private:
    CURLcode run(const std::function<void(CURL *)> &prepare);
    QList<QByteArray> waysToLogIn() const;
    static int watch(void *self, curl_off_t toReceive, curl_off_t received, curl_off_t toSend, curl_off_t sent);

    const MailProtocol protocol;
    CURL *curl;
    QByteArray url;
    QByteArray user;
    QByteArray password;
    QByteArray wayToLogIn;
    bool isSecure = false;
    bool isPasswordSecured = false;
    QString error;
    std::atomic<bool> aborted = false;
};

} // namespace ZECore
