#include "corekit/mail/mail_session.h"

#include "corekit/log/log_message.h"

#include <QHostInfo>
#include <QRegularExpression>
#include <QStringList>
#include <QSysInfo>
#include <QUrl>

#include <netinet/in.h>
#include <netinet/tcp.h>
#include <sys/socket.h>

using namespace Qt::StringLiterals;

namespace ZECore {

namespace {

constexpr long mailConnectSeconds = 30;
constexpr long mailStalledSeconds = 60;
constexpr long longestGoodbyeSeconds = 5;

// A mail server may ask others about the sender and each recipient before it answers, and it may greet late to tire out those who
// send unwanted mails.
constexpr std::chrono::seconds longestSmtpAnswer = std::chrono::minutes(5);

// The system then gives up a computer that is off after half a minute.
constexpr int repeatedConnectionRequests = 4;

struct ProtocolInfo
{
    MailProtocol protocol;
    const char *plainScheme;
    const char *secureScheme;
    int plainPort;
    int securePort;

    // The place that debug records name.
    const char *loginPlace;
};

constexpr ProtocolInfo mailProtocols[] = {
    {MailProtocol::Smtp, "smtp", "smtps", 25, 465, "FileMailerManager::connectToHost"},
    {MailProtocol::Pop3, "pop3", "pop3s", 110, 995, "POPManager::connectToHost"},
    {MailProtocol::Imap4, "imap", "imaps", 143, 993, "IMAPManager::connectToHost"},
};

struct LoginMechanism
{
    const char *curlName;
    const char *name;
    std::optional<MailProtocol> onlyFor;
    bool needsTls = false;
};

// In the order in which they are tried when the password is to be secured.
constexpr LoginMechanism loginMechanisms[] = {
    {"NTLM", "NTLM"},
    {"DIGEST-MD5", "SASL DIGEST-MD5"},
    {"CRAM-MD5", "CRAM-MD5"},
    {.curlName = "+APOP", .name = "APOP", .onlyFor = MailProtocol::Pop3},
    {.curlName = "PLAIN", .name = "SASL Plain", .needsTls = true},
    {.curlName = "LOGIN", .name = "SASL Login", .onlyFor = MailProtocol::Smtp, .needsTls = true},
};

const ProtocolInfo &infoOf(MailProtocol protocol)
{
    return *std::ranges::find(mailProtocols, protocol, &ProtocolInfo::protocol);
}

// For libcurl, the greeting and the login belong to the connection, so its limit can't tell a late greeting from a dead computer.
int limitConnecting(void *, curl_socket_t socket, curlsocktype)
{
    ::setsockopt(socket, IPPROTO_TCP, TCP_SYNCNT, &repeatedConnectionRequests, sizeof repeatedConnectionRequests);
    return CURL_SOCKOPT_OK;
}

CURL *makeHandle()
{
    static const CURLcode initialized = curl_global_init(CURL_GLOBAL_DEFAULT);
    return initialized == CURLE_OK ? curl_easy_init() : nullptr;
}

// No other mechanism can help after these.
bool isConnectionFailure(CURLcode result)
{
    return result == CURLE_COULDNT_RESOLVE_HOST || result == CURLE_COULDNT_CONNECT || result == CURLE_OPERATION_TIMEDOUT ||
           result == CURLE_PEER_FAILED_VERIFICATION || result == CURLE_SSL_CONNECT_ERROR || result == CURLE_ABORTED_BY_CALLBACK;
}

// "552 ..." by SMTP, "-ERR ..." by POP3, "A002 NO ..." by IMAP.
bool isRefusalByMailServer(const QByteArray &reply)
{
    const QByteArray second = reply.split(' ').value(1);
    return reply.startsWith('4') || reply.startsWith('5') || reply.startsWith("-ERR") || second == "NO" || second == "BAD";
}

// By SMTP this computer tells its name, and some servers refuse one without a domain. libcurl by itself always leaves it out, and
// that is still better than a name that is no domain name. Some networks end theirs with a dot.
QByteArray fullHostName()
{
    static const QRegularExpression domainName(u"^[a-zA-Z0-9-]+(\\.[a-zA-Z0-9-]+)+$"_s);
    QString name = QSysInfo::machineHostName();
    if (!name.contains(u'.'))
        name += u'.' + QHostInfo::localDomainName();
    if (name.endsWith(u'.'))
        name.chop(1);
    const QByteArray encoded = QUrl::toAce(name);
    return domainName.match(QString::fromLatin1(encoded)).hasMatch() ? encoded : QByteArray();
}

QString certificateField(const curl_slist *fields, QLatin1StringView label)
{
    for (; fields; fields = fields->next) {
        if (const QString field = QString::fromUtf8(fields->data); field.startsWith(label))
            return field.mid(label.size());
    }
    return {};
}

} // namespace

QByteArray withoutLineBreaks(const QString &text)
{
    return QString(text).remove(u'\r').remove(u'\n').toUtf8();
}

MailSession::MailSession(MailProtocol protocol) : m_protocol(protocol), m_curl(makeHandle()) {}

MailSession::~MailSession()
{
    limitGoodbye();
    curl_easy_cleanup(m_curl);
}

void MailSession::close()
{
    limitGoodbye();
    curl_easy_cleanup(m_curl);
    m_curl = makeHandle();
}

// libcurl says goodbye before it closes a connection, and waits for the answer for as long as for any other: ten minutes. It
// takes a new limit only when a request begins, be it one without a URL that does nothing.
void MailSession::limitGoodbye() const
{
    curl_socket_t socket = CURL_SOCKET_BAD;
    if (m_result == CURLE_OPERATION_TIMEDOUT || m_result == CURLE_ABORTED_BY_CALLBACK)
        curl_easy_getinfo(m_curl, CURLINFO_ACTIVESOCKET, &socket);
    if (socket != CURL_SOCKET_BAD)
        ::shutdown(socket, SHUT_RDWR);
    curl_easy_setopt(m_curl, CURLOPT_URL, nullptr);
    curl_easy_setopt(m_curl, CURLOPT_SERVER_RESPONSE_TIMEOUT, longestGoodbyeSeconds);
    curl_easy_perform(m_curl);
}

void MailSession::setServer(const QString &server, int port, bool isSecure)
{
    const ProtocolInfo &info = infoOf(m_protocol);
    QByteArray host = withoutLineBreaks(server.trimmed());
    if (host.count(':') == 1) {
        port = host.split(':').last().toInt();
        host = host.split(':').first();
    }
    if (host.contains(':') && !host.startsWith('[')) // An IPv6 address.
        host = '[' + host + ']';
    if (port <= 0)
        port = isSecure ? info.securePort : info.plainPort;
    // On other ports than 465, SMTP begins in the clear and then turns to TLS.
    const bool isSecureFromTheStart = isSecure && (m_protocol != MailProtocol::Smtp || port == info.securePort);
    m_isSecure = isSecure;
    m_url = (isSecureFromTheStart ? info.secureScheme : info.plainScheme) + ("://" + host) + ':' + QByteArray::number(port) + '/';
    if (m_protocol == MailProtocol::Smtp)
        m_url += fullHostName();
}

void MailSession::setLogin(const QString &user, const QString &password, bool isPasswordSecured)
{
    m_user = withoutLineBreaks(user.trimmed()); // It may have been pasted with a blank.
    m_password = withoutLineBreaks(password);
    m_isPasswordSecured = isPasswordSecured;
}

bool MailSession::logIn(const Request &request)
{
    m_mechanism.clear();
    m_offersSecuredPassword = false;
    if (m_isPasswordSecured && !m_user.isEmpty())
        return logInSecurely(request);
    return perform(request) || logInReadably(request);
}

// Without a word of the server, libcurl has found no mechanism that both know.
bool MailSession::mayTakeReadablePassword() const
{
    return m_result == CURLE_LOGIN_DENIED && !m_isPasswordSecured && (m_offersSecuredPassword || m_refusal.isEmpty());
}

// Many servers offer mechanisms for which they would have to know the passwords, and only know hashes of them. libcurl prefers
// these, and tries no other. By POP3, the mailbox does that with USER and PASS, which every server knows: each wrong try may
// bring the account nearer to being locked.
bool MailSession::logInReadably(const Request &request)
{
    if (m_protocol == MailProtocol::Pop3 || !mayTakeReadablePassword())
        return false;
    const QString reason = m_error;
    for (const char *mechanism : {"PLAIN", "LOGIN"}) {
        m_mechanism = mechanism;
        if (perform(request))
            return true;
        if (!m_refusal.isEmpty()) // Otherwise the server doesn't offer this one.
            return false;
        m_error = reason;
    }
    return false;
}

bool MailSession::logInSecurely(const Request &request)
{
    const char *place = infoOf(m_protocol).loginPlace;
    QStringList errors;
    for (const LoginMechanism &mechanism : loginMechanisms) {
        if (mechanism.onlyFor.value_or(m_protocol) != m_protocol || (mechanism.needsTls && !m_isSecure))
            continue;
        m_mechanism = mechanism.curlName;
        const QString label = QLatin1StringView(mechanism.name) + " authentication"_L1;
        if (perform(request)) {
            log_debug("Successfully connected to mail server by using "_L1 + label, place);
            return true;
        }
        log_debug("Failed to connect to mail server by using "_L1 + label, place);
        errors.append(label + ": "_L1 + m_error);
        const bool hasRefusedPassword = mechanism.needsTls && !m_refusal.isEmpty();
        if (isConnectionFailure(m_result) || hasRefusedPassword)
            break;
    }
    m_error = errors.join("; "_L1);
    return false;
}

bool MailSession::perform(const Request &request)
{
    char problem[CURL_ERROR_SIZE] = "";
    curl_easy_reset(m_curl);
    curl_easy_setopt(m_curl, CURLOPT_ERRORBUFFER, problem);
    m_result = run(request);
    if (m_result == CURLE_ABORTED_BY_CALLBACK && isAnswerOverdue()) { // watch() has ended it.
        m_result = CURLE_OPERATION_TIMEDOUT;
        *problem = '\0';
    }
    curl_easy_setopt(m_curl, CURLOPT_ERRORBUFFER, nullptr);
    if (m_result != CURLE_OK)
        m_error = QString::fromUtf8(*problem ? problem : curl_easy_strerror(m_result));
    // libcurl's number is that of an earlier, harmless step. Where it tells more, as of TLS, that is the reason.
    if (m_result == CURLE_RECV_ERROR && m_error.startsWith("response reading failed"_L1))
        m_error = u"The mail server has closed the connection"_s;
    if (m_result == CURLE_WEIRD_SERVER_REPLY && !m_refusal.isEmpty()) // As when a server takes a mail before it refuses it.
        m_error = u"The server has refused the request"_s;
    // libcurl only tells the number: "RCPT failed: 552". The server says that the mailbox is full.
    if (m_result != CURLE_OK && !m_refusal.isEmpty())
        m_error += u" (%1)"_s.arg(QString::fromUtf8(m_refusal));
    if (m_result == CURLE_PEER_FAILED_VERIFICATION)
        describeRefusedCertificate();
    return m_result == CURLE_OK;
}

CURLcode MailSession::run(const Request &request)
{
    prepareConnection(m_curl);
    if (!m_user.isEmpty()) {
        curl_easy_setopt(m_curl, CURLOPT_USERNAME, m_user.constData());
        curl_easy_setopt(m_curl, CURLOPT_PASSWORD, m_password.constData());
    }
    if (!m_mechanism.isEmpty())
        curl_easy_setopt(m_curl, CURLOPT_LOGIN_OPTIONS, QByteArray("AUTH=" + m_mechanism).constData());
    m_reply.clear();
    m_replies.clear();
    m_refusal.clear();
    curl_easy_setopt(m_curl, CURLOPT_HEADERFUNCTION, takeReply);
    curl_easy_setopt(m_curl, CURLOPT_HEADERDATA, this);
    request(m_curl);
    expectAnswer({});
    return m_aborted ? CURLE_ABORTED_BY_CALLBACK : curl_easy_perform(m_curl);
}

void MailSession::prepareConnection(CURL *curl) const
{
    curl_easy_setopt(curl, CURLOPT_URL, m_url.constData());
    curl_easy_setopt(curl, CURLOPT_NOSIGNAL, 1L);
    curl_easy_setopt(curl, CURLOPT_PROXY, "");
    const bool isSmtp = m_protocol == MailProtocol::Smtp;
    curl_easy_setopt(curl, CURLOPT_SOCKOPTFUNCTION, limitConnecting);
    curl_easy_setopt(curl, CURLOPT_CONNECTTIMEOUT, isSmtp ? long(longestSmtpAnswer.count()) : mailConnectSeconds);
    curl_easy_setopt(curl, CURLOPT_SERVER_RESPONSE_TIMEOUT, isSmtp ? long(longestSmtpAnswer.count()) : mailStalledSeconds);
    curl_easy_setopt(curl, CURLOPT_USE_SSL, long(m_isSecure ? CURLUSESSL_ALL : CURLUSESSL_NONE));
    curl_easy_setopt(curl, CURLOPT_NOPROGRESS, 0L);
    curl_easy_setopt(curl, CURLOPT_XFERINFOFUNCTION, watch);
    curl_easy_setopt(curl, CURLOPT_XFERINFODATA, this);
}

// libcurl tells nothing about a certificate that it has refused. So it is fetched again, over a connection that trusts any
// certificate and therefore gets neither the login nor a mail.
void MailSession::describeRefusedCertificate() const
{
    const std::unique_ptr<CURL, decltype(&curl_easy_cleanup)> probe(makeHandle(), curl_easy_cleanup);
    prepareConnection(probe.get());
    curl_easy_setopt(probe.get(), CURLOPT_SSL_VERIFYPEER, 0L);
    curl_easy_setopt(probe.get(), CURLOPT_SSL_VERIFYHOST, 0L);
    curl_easy_setopt(probe.get(), CURLOPT_CERTINFO, 1L);
    curl_easy_setopt(probe.get(), CURLOPT_CONNECT_ONLY, 1L);
    curl_easy_perform(probe.get());
    const char *place = infoOf(m_protocol).loginPlace;
    const curl_certinfo *chain = nullptr;
    if (curl_easy_getinfo(probe.get(), CURLINFO_CERTINFO, &chain) == CURLE_OK && chain && chain->num_of_certs > 0) {
        log_debug(u"Server provided the following certificate: Issuer: %1; Subject: %2"_s.arg(
                      certificateField(chain->certinfo[0], "Issuer:"_L1), certificateField(chain->certinfo[0], "Subject:"_L1)),
                  place);
    }
    log_debug("The following problems have been determined for this certificate: "_L1 + m_error, place);
}

// With "354" the server asks for the mail. Whoever gives up after that may send it twice, so only the request's own limits count.
void MailSession::expectAnswer(const QByteArray &lastReply)
{
    using Clock = std::chrono::steady_clock;
    const bool isBeforeMail = m_protocol == MailProtocol::Smtp && !lastReply.startsWith("354");
    m_answerDue = isBeforeMail ? Clock::now() + longestSmtpAnswer : Clock::time_point::max();
}

// By SMTP, a long reply comes in lines such as "554-Rejected", and the last one often only says where to read more. After a
// refusal libcurl still says goodbye.
void MailSession::noteReply(const QByteArray &line)
{
    constexpr int longestReply = 500;
    constexpr int sizeOfCode = 3;
    if (m_reply.size() < longestReply)
        m_reply += m_reply.isEmpty() ? line : line.mid(sizeOfCode + 1).prepend(' ');
    if (m_protocol == MailProtocol::Smtp && line.mid(sizeOfCode).startsWith('-'))
        return;
    const QByteArray reply = std::exchange(m_reply, {});
    if (m_protocol == MailProtocol::Smtp)
        m_replies << reply;
    if (isRefusalByMailServer(reply))
        m_refusal = reply;
}

size_t MailSession::takeReply(char *buffer, size_t size, size_t count, void *self)
{
    const QByteArray line = QByteArray(buffer, qsizetype(size * count)).trimmed();
    auto &session = *static_cast<MailSession *>(self);
    session.noteReply(line);
    const bool offersApop = line.startsWith("+OK") && line.contains('<');
    session.m_offersSecuredPassword |= offersApop || line.contains("-MD5") || line.contains("NTLM");
    session.expectAnswer(line);
    return size * count;
}

int MailSession::watch(void *self, curl_off_t, curl_off_t, curl_off_t, curl_off_t)
{
    const auto &session = *static_cast<const MailSession *>(self);
    return session.m_aborted || session.isAnswerOverdue();
}

} // namespace ZECore
