#include "corekit/mail/file_mailer_manager.h"

#include "corekit/mail/mail_addresses.h"
#include "corekit/mail/mail_session.h"

#include <QDateTime>
#include <QFile>
#include <QFileInfo>
#include <QLocale>
#include <QMimeDatabase>
#include <QSysInfo>
#include <QUuid>

#include <algorithm>

using namespace Qt::StringLiterals;

namespace ZECore {

namespace {

// A server may scan a mail before it confirms it. Whoever gives up earlier sends it again, and it arrives twice.
constexpr long smtpConfirmationSeconds = 600;

// To pack a job folder may take longer than a busy server waits for the next command. The mail then goes over a new connection.
constexpr long longestIdleSeconds = 5;

using TextList = std::unique_ptr<curl_slist, decltype(&curl_slist_free_all)>;

void append(TextList &list, const QByteArray &text)
{
    list.reset(curl_slist_append(list.release(), text));
}

using Mime = std::unique_ptr<curl_mime, decltype(&curl_mime_free)>;

curl_mimepart *addPart(curl_mime *parent, const QByteArray &data, const char *type)
{
    curl_mimepart *part = curl_mime_addpart(parent);
    curl_mime_data(part, data, size_t(data.size()));
    curl_mime_type(part, type);
    return part;
}

// As "quoted-printable". A dot in front of a line would have to be doubled on the way. Captions from Photoshop and scripts may
// break lines by a carriage return alone.
QByteArray encodeText(QString text)
{
    constexpr qsizetype longestLine = 73;
    constexpr char readable[] = " !\"#$%&'()*+,/:;<>?@[\\]^`{|}";
    QByteArrayList lines;
    const auto add = [&lines](const QByteArray &line) { lines << (line.startsWith('.') ? "=2E" + line.sliced(1) : line); };
    for (const QByteArray &written : text.replace("\r\n"_L1, "\n"_L1).replace(u'\r', u'\n').toUtf8().split('\n')) {
        QByteArray line = written.toPercentEncoding(readable, {}, '=');
        if (line.endsWith(' '))
            line = line.chopped(1) + "=20";
        qsizetype start = 0;
        while (line.size() - start > longestLine) {
            qsizetype end = start + longestLine;
            while (line[end - 1] == '=' || line[end - 2] == '=')
                --end; // An encoded character stays whole.
            add(line.sliced(start, end - start) + '=');
            start = end;
        }
        add(line.sliced(start));
    }
    return lines.join("\r\n");
}

// Parts within a part; the outer one owns them from then on.
curl_mime *addParts(CURL *curl, curl_mime *parent, const char *type)
{
    curl_mime *inner = curl_mime_init(curl);
    curl_mimepart *part = curl_mime_addpart(parent);
    curl_mime_subparts(part, inner);
    curl_mime_type(part, type);
    return inner;
}

void setHeaders(curl_mimepart *part, const QByteArrayList &headers)
{
    curl_slist *list = nullptr;
    for (const QByteArray &header : headers)
        list = curl_slist_append(list, header);
    curl_mime_headers(part, list, 1); // The part owns the list.
}

bool isAscii(const QString &text)
{
    return std::all_of(text.begin(), text.end(), [](QChar c) { return c <= u'~'; });
}

QByteArray quoted(const QByteArray &text)
{
    return '"' + QByteArray(text).replace('"', '\'').replace('\\', '_') + '"';
}

QByteArray disposition(const char *kind, const QString &name)
{
    QString line = name;
    std::replace_if(line.begin(), line.end(), [](QChar c) { return c < u' '; }, u' ');
    return QByteArray("Content-Disposition: ") + kind +
           (isAscii(line) ? "; filename=" + quoted(line.toLatin1()) : "; filename*=UTF-8''" + line.toUtf8().toPercentEncoding());
}

// The text before an address may come from a job, and hold addresses of its own: "[Job.Name] <press@x.example>".
QString addressToReplyTo(const QString &text)
{
    const QList<MailAddress> addresses = parseMailAddresses(text);
    const auto hasName = [](const MailAddress &entry) { return !entry.name.isEmpty(); };
    const auto named = std::find_if(addresses.rbegin(), addresses.rend(), hasName);
    return named == addresses.rend() ? addresses.value(0).address : named->address;
}

// libcurl would not know in advance how long a text is that it encodes. Then it could not tell the size of the mail, and the
// server could refuse a too large one only after it has come.
void addTextPart(curl_mime *parent, const QString &text, const char *type)
{
    setHeaders(addPart(parent, encodeText(text), type), {"Content-Transfer-Encoding: quoted-printable"});
}

const QString cannotReadText = u"Can't read file '%1'"_s;

struct Attachment
{
    Attachment(const QString &path, QString &reason) : file(path), error(reason) {}

    QFile file;
    QString &error;
};

// libcurl's own reader takes a file that can't be read any further for one that ends there.
size_t readAttachment(char *buffer, size_t size, size_t count, void *attachment)
{
    auto &[file, error] = *static_cast<Attachment *>(attachment);
    const qint64 length = file.read(buffer, qint64(size * count));
    if (length >= 0)
        return size_t(length);
    error = cannotReadText.arg(file.fileName());
    return CURL_READFUNC_ABORT;
}

void closeAttachment(void *attachment)
{
    delete static_cast<Attachment *>(attachment);
}

// Old readers look for the name here. A part that names itself a message may not be encoded, and many readers don't decode it.
QByteArray typeWithName(const QString &name)
{
    const QString known = QMimeDatabase().mimeTypeForFile(name, QMimeDatabase::MatchExtension).name();
    const QString type = known.startsWith("message/"_L1) ? u"application/octet-stream"_s : known;
    return type.toLatin1() + "; name=" + quoted(encodeMailHeader(name));
}

} // namespace

struct FileMailerManager::Private
{
    Mime compose(const FileMailerSendParams &);
    void addText(curl_mime *parent, const FileMailerSendParams &);
    bool addAttachments(curl_mime *parent, const FileMailerSendParams &);
    TextList headers(const FileMailerSendParams &) const;

    QString takeReplies(QStringList &missing);

    QString error;
    QStringList reached;
    std::optional<std::chrono::seconds> loginLimit;
    std::shared_ptr<ILogInterface> log;
    MailAddress sender;
    MailSession session{MailProtocol::Smtp};
};

FileMailerManager::FileMailerManager() : m_private(std::make_unique<Private>()) {}

FileMailerManager::~FileMailerManager() = default;

void FileMailerManager::setLogInterface(std::shared_ptr<ILogInterface> log)
{
    m_private->log = std::move(log);
}

void FileMailerManager::setLoginLimit(std::chrono::seconds limit)
{
    m_private->loginLimit = limit;
}

bool FileMailerManager::connectToHost(const QString &server, const QString &user, const QString &password,
                                      const QString &replyAddress, const QString &userName, bool authentication, int port,
                                      bool securePasswordVerification, bool secureConnection)
{
    const QString reply = addressToReplyTo(replyAddress);
    const QString ownAddress = user.contains(u'@') ? user.trimmed() : u"nevaro@"_s + QSysInfo::machineHostName();
    m_private->sender = {userName, reply.isEmpty() ? ownAddress : reply};
    m_private->session.setServer(server, port, secureConnection);
    m_private->session.setLogin(authentication ? user : QString(), password, securePasswordVerification);
    const bool isIn = m_private->session.logIn([this](CURL *curl) {
        if (m_private->loginLimit)
            curl_easy_setopt(curl, CURLOPT_CONNECTTIMEOUT, long(m_private->loginLimit->count()));
        curl_easy_setopt(curl, CURLOPT_CUSTOMREQUEST, "NOOP");
        curl_easy_setopt(curl, CURLOPT_NOBODY, 1L);
    });
    m_private->error = isIn ? QString() : m_private->session.lastError();
    return isIn;
}

bool FileMailerManager::send(const FileMailerSendParams &mail)
{
    m_private->reached = mail.reached;
    QStringList missing;
    TextList recipients(nullptr, curl_slist_free_all);
    for (const MailAddress &recipient : parseMailAddresses(QStringList{mail.to, mail.cc, mail.bcc}.join(u'\n'))) {
        if (mail.reached.contains(recipient.address, Qt::CaseInsensitive))
            continue;
        missing << recipient.address;
        append(recipients, '<' + transportForm(recipient.address) + '>');
    }
    if (missing.isEmpty()) {
        m_private->error = u"The mail has no recipient"_s;
        return !mail.reached.isEmpty(); // Those who lacked it may be recipients no longer.
    }
    const Mime message = m_private->compose(mail);
    if (!message)
        return false;
    if (m_private->log)
        m_private->log->log(LogType::Progress, u"Sending message..."_s);
    const TextList headers = m_private->headers(mail);
    const QByteArray from = '<' + transportForm(m_private->sender.address) + '>';
    m_private->error.clear();
    const bool isSent = m_private->session.perform([&](CURL *curl) {
        curl_easy_setopt(curl, CURLOPT_MAIL_FROM, from.constData());
        curl_easy_setopt(curl, CURLOPT_MAIL_RCPT, recipients.get());
        curl_easy_setopt(curl, CURLOPT_MAIL_RCPT_ALLLOWFAILS, long(missing.size() > 1));
        curl_easy_setopt(curl, CURLOPT_HTTPHEADER, headers.get());
        curl_easy_setopt(curl, CURLOPT_MIMEPOST, message.get());
        curl_easy_setopt(curl, CURLOPT_MAXAGE_CONN, longestIdleSeconds);
        curl_easy_setopt(curl, CURLOPT_LOW_SPEED_LIMIT, 1L);
        curl_easy_setopt(curl, CURLOPT_LOW_SPEED_TIME, smtpConfirmationSeconds);
        curl_easy_setopt(curl, CURLOPT_SERVER_RESPONSE_TIMEOUT, smtpConfirmationSeconds);
    });
    if (isSent)
        m_private->error = m_private->takeReplies(missing);
    else if (m_private->error.isEmpty())
        m_private->error = m_private->session.lastError();
    if (!missing.isEmpty() && !m_private->reached.isEmpty())
        m_private->error += u"; all have got the mail but %1"_s.arg(missing.join(u", "_s));
    return missing.isEmpty();
}

// The server has answered to each recipient before it asked for the mail. Leaves those in the list whom it has refused, and
// returns what it said.
QString FileMailerManager::Private::takeReplies(QStringList &missing)
{
    const QByteArrayList &replies = session.replies();
    const auto request = std::ranges::find_if(replies, [](const QByteArray &reply) { return reply.startsWith("354"); });
    qsizetype next = request - replies.begin() - missing.size();
    QStringList reasons;
    for (const QString &recipient : std::exchange(missing, {})) {
        const QByteArray reply = replies.value(next++);
        if (reply.startsWith('2')) {
            reached << recipient;
        } else {
            missing << recipient;
            reasons << QString::fromUtf8(reply);
        }
    }
    reasons.removeDuplicates(); // As of a server that takes only a hundred recipients at once.
    return reasons.join(u"; "_s);
}

Mime FileMailerManager::Private::compose(const FileMailerSendParams &mail)
{
    Mime message(curl_mime_init(session.handle()), curl_mime_free);
    addText(message.get(), mail);
    return addAttachments(message.get(), mail) ? std::move(message) : Mime(nullptr, curl_mime_free);
}

void FileMailerManager::Private::addText(curl_mime *parent, const FileMailerSendParams &mail)
{
    if (!mail.html) {
        addTextPart(parent, mail.body, "text/plain; charset=UTF-8");
        return;
    }
    QString body = mail.body;
    for (const QString &image : mail.embeddedImages) {
        const QString name = QFileInfo(image).fileName();
        body.replace(u'"' + name + u'"', u"\"cid:%1\""_s.arg(name));
    }
    curl_mime *related = mail.embeddedImages.isEmpty() ? parent : addParts(session.handle(), parent, "multipart/related");
    curl_mime *forms = mail.plainAlternative.isEmpty() ? related : addParts(session.handle(), related, "multipart/alternative");
    if (!mail.plainAlternative.isEmpty())
        addTextPart(forms, mail.plainAlternative, "text/plain; charset=UTF-8");
    addTextPart(forms, body, "text/html; charset=UTF-8");
    for (const QString &image : mail.embeddedImages) {
        QFile file(image);
        if (!file.open(QIODevice::ReadOnly))
            continue; // The mail can be read without the picture.
        const QString name = QFileInfo(image).fileName();
        curl_mimepart *picture = addPart(related, file.readAll(), typeWithName(name));
        curl_mime_encoder(picture, "base64");
        setHeaders(picture, {"Content-ID: <" + name.toLatin1() + '>', disposition("inline", name)});
    }
}

bool FileMailerManager::Private::addAttachments(curl_mime *parent, const FileMailerSendParams &mail)
{
    for (int i = 0; i < mail.attachmentPaths.size(); ++i) {
        const QString path = mail.attachmentPaths[i];
        const QString name = mail.attachmentNames.value(i, QFileInfo(path).fileName());
        auto attachment = std::make_unique<Attachment>(path, error);
        if (!attachment->file.open(QIODevice::ReadOnly)) {
            error = cannotReadText.arg(path);
            return false;
        }
        const qint64 size = attachment->file.size();
        curl_mimepart *part = curl_mime_addpart(parent);
        curl_mime_data_cb(part, size, readAttachment, nullptr, closeAttachment, attachment.release());
        curl_mime_type(part, typeWithName(name));
        curl_mime_encoder(part, "base64");
        setHeaders(part, {disposition("attachment", name)});
    }
    return true;
}

TextList FileMailerManager::Private::headers(const FileMailerSendParams &mail) const
{
    const QString date = QLocale::c().toString(QDateTime::currentDateTimeUtc(), u"ddd, dd MMM yyyy hh:mm:ss"_s);
    TextList headers(nullptr, curl_slist_free_all);
    append(headers, "Date: " + date.toLatin1() + " +0000");
    append(headers, "From: " + formatMailAddresses({sender}));
    if (const QString reply = addressToReplyTo(mail.replyTo); !reply.isEmpty())
        append(headers, "Reply-To: " + formatMailAddresses({{.address = reply}}));
    append(headers, "To: " + formatMailAddresses(parseMailAddresses(mail.to)));
    if (const auto copies = parseMailAddresses(mail.cc); !copies.isEmpty())
        append(headers, "Cc: " + formatMailAddresses(copies));
    append(headers, "Subject: " + encodeMailHeader(mail.subject));
    const QByteArray id = mail.id.isEmpty() ? QUuid::createUuid().toByteArray(QUuid::Id128) : mail.id;
    append(headers, "Message-ID: <" + id + '@' + transportForm(sender.address).split('@').last() + '>');
    // Programs that answer by themselves, such as out-of-office notices, leave such mails alone. Some of them know only the
    // second.
    append(headers, "Auto-Submitted: auto-generated");
    append(headers, "X-Auto-Response-Suppress: OOF, AutoReply");
    return headers;
}

void FileMailerManager::disconnectFromHost()
{
    m_private->session.close();
}

void FileMailerManager::abort()
{
    m_private->session.abort();
}

bool FileMailerManager::isAborted() const
{
    return m_private->session.isAborted();
}

bool FileMailerManager::hasTimedOut() const
{
    return m_private->session.hasTimedOut();
}

QStringList FileMailerManager::reached() const
{
    return m_private->reached;
}

QString FileMailerManager::getLastError() const
{
    return m_private->error;
}

} // namespace ZECore
