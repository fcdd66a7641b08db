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
    void setLogin(const QString &user, const QString &password, bool isPasswordSecured); // secured: never readable without TLS
    // Connects and logs in with whatever `prepare` asks for beyond that. Ways to log in are tried in turn.
    bool logIn(const std::function<void(CURL *)> &prepare);
    bool perform(const std::function<void(CURL *)> &prepare); // again, in the way that worked

    void close(); // says goodbye

    CURL *handle() const { return curl; }
    QString lastError() const { return error; }
    void abort() { aborted = true; }
    bool isAborted() const { return aborted; }

private:
    CURLcode run(const std::function<void(CURL *)> &prepare);
    QList<QByteArray> waysToLogIn() const;
    static int watch(void *self, curl_off_t, curl_off_t, curl_off_t, curl_off_t);

    const MailProtocol protocol;
    CURL *curl;
    QByteArray url, user, password, wayToLogIn;
    bool isSecure = false, isPasswordSecured = false;
    QString error;
    std::atomic<bool> aborted = false;
};

} // namespace ZECore
