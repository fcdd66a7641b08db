#include "corekit/mail/mail_session.h"

#include "corekit/log/log_message.h"

#include <QList>

namespace ZECore {

namespace {

constexpr long connectSeconds = 30, stalledSeconds = 60;

struct Schemes
{
    MailProtocol protocol;
    const char *plain, *secure;
    int plainPort, securePort;
};

constexpr Schemes schemes[] = {
    {MailProtocol::Smtp, "smtp", "smtps", 25, 465},
    {MailProtocol::Pop3, "pop3", "pop3s", 110, 995},
    {MailProtocol::Imap4, "imap", "imaps", 143, 993},
};

const Schemes &schemesOf(MailProtocol protocol)
{
    return *std::find_if(std::begin(schemes), std::end(schemes), [&](const Schemes &s) { return s.protocol == protocol; });
}

QByteArray withoutLineBreaks(const QString &text)
{
    return QString(text).remove(u'\r').remove(u'\n').toUtf8();
}

CURL *makeHandle()
{
    static const CURLcode initialized = curl_global_init(CURL_GLOBAL_DEFAULT);
    return initialized == CURLE_OK ? curl_easy_init() : nullptr;
}

} // namespace

MailSession::MailSession(MailProtocol theProtocol) : protocol(theProtocol), curl(makeHandle()) {}

MailSession::~MailSession()
{
    curl_easy_cleanup(curl);
}

void MailSession::close()
{
    curl_easy_cleanup(curl);
    curl = makeHandle();
}

void MailSession::setServer(const QString &server, int port, bool secure)
{
    const Schemes &names = schemesOf(protocol);
    const QByteArray host = withoutLineBreaks(server.trimmed());
    const qsizetype colon = host.lastIndexOf(':');
    const bool bringsPort = colon > 0 && host.indexOf(':') == colon;
    const int ownPort = bringsPort ? host.mid(colon + 1).toInt() : port > 0 ? port : secure ? names.securePort : names.plainPort;
    // Mail is also handed over on ports where a server begins readable and then turns to TLS.
    const bool isSecureFromTheStart = secure && (protocol != MailProtocol::Smtp || ownPort == names.securePort);
    isSecure = secure;
    url = QByteArray(isSecureFromTheStart ? names.secure : names.plain) + "://" + (bringsPort ? host.left(colon) : host) + ':' +
          QByteArray::number(ownPort) + '/';
}

void MailSession::setLogin(const QString &name, const QString &secret, bool secured)
{
    user = withoutLineBreaks(name);
    password = withoutLineBreaks(secret);
    isPasswordSecured = secured;
}

// Empty: what the server offers and curl likes best.
QList<QByteArray> MailSession::waysToLogIn() const
{
    if (!isPasswordSecured || user.isEmpty())
        return {""};
    QList<QByteArray> ways{"NTLM", "DIGEST-MD5", "CRAM-MD5"};
    if (protocol == MailProtocol::Pop3)
        ways.append("+APOP");
    if (isSecure)
        ways.append("PLAIN");
    return ways;
}

bool MailSession::logIn(const std::function<void(CURL *)> &prepare)
{
    QStringList errors;
    for (const QByteArray &way : waysToLogIn()) {
        wayToLogIn = way;
        if (perform(prepare))
            return true;
        errors.append(way.isEmpty() ? error : QStringLiteral("%1 authentication: %2").arg(QString::fromLatin1(way), error));
        if (aborted)
            break;
    }
    error = errors.join(QStringLiteral("; "));
    return false;
}

bool MailSession::perform(const std::function<void(CURL *)> &prepare)
{
    char problem[CURL_ERROR_SIZE] = "";
    curl_easy_reset(curl);
    curl_easy_setopt(curl, CURLOPT_ERRORBUFFER, problem);
    const CURLcode result = run(prepare);
    curl_easy_setopt(curl, CURLOPT_ERRORBUFFER, nullptr);
    if (result != CURLE_OK)
        error = QString::fromUtf8(*problem ? problem : curl_easy_strerror(result));
    return result == CURLE_OK;
}

CURLcode MailSession::run(const std::function<void(CURL *)> &prepare)
{
    const QByteArray loginOptions = "AUTH=" + wayToLogIn;
    curl_easy_setopt(curl, CURLOPT_URL, url.constData());
    curl_easy_setopt(curl, CURLOPT_NOSIGNAL, 1L);
    curl_easy_setopt(curl, CURLOPT_PROXY, "");
    curl_easy_setopt(curl, CURLOPT_CONNECTTIMEOUT, connectSeconds);
    curl_easy_setopt(curl, CURLOPT_SERVER_RESPONSE_TIMEOUT, stalledSeconds);
    curl_easy_setopt(curl, CURLOPT_USE_SSL, long(isSecure ? CURLUSESSL_ALL : CURLUSESSL_NONE));
    curl_easy_setopt(curl, CURLOPT_NOPROGRESS, 0L);
    curl_easy_setopt(curl, CURLOPT_XFERINFOFUNCTION, watch);
    curl_easy_setopt(curl, CURLOPT_XFERINFODATA, this);
    if (!user.isEmpty()) {
        curl_easy_setopt(curl, CURLOPT_USERNAME, user.constData());
        curl_easy_setopt(curl, CURLOPT_PASSWORD, password.constData());
    }
    if (!wayToLogIn.isEmpty())
        curl_easy_setopt(curl, CURLOPT_LOGIN_OPTIONS, loginOptions.constData());
    prepare(curl);
    return aborted ? CURLE_ABORTED_BY_CALLBACK : curl_easy_perform(curl);
}

int MailSession::watch(void *self, curl_off_t, curl_off_t, curl_off_t, curl_off_t)
{
    return static_cast<const MailSession *>(self)->aborted;
}

} // namespace ZECore
