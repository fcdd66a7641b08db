#include "corekit/ftp/ftp_manager.h"

#include "corekit/files/disk_room.h"
#include "corekit/ftp/ftp_connection.h"
#include "corekit/ftp/ftp_listing.h"

#include <QDeadlineTimer>
#include <QFile>
#include <QHash>
#include <QRegularExpression>

#include <chrono>
#include <fcntl.h>
#include <thread>

using namespace Qt::StringLiterals;

namespace ZECore {

namespace {

constexpr quint16 usualFtpPort = 21;
constexpr int deepestFtpFolder = 100;

// Each line may get one more byte at its end.
constexpr int longestAsText = 2;

constexpr int mostOfLineQuoted = 200;
constexpr std::chrono::seconds fileIsClosedWithin(5);
constexpr std::chrono::milliseconds askForSizeAgainAfter(250);

QByteArray ftpCommand(const char *verb, const QString &path)
{
    return verb + (' ' + FtpConnection::commandPath(path));
}

// Where lines end with two characters, a line feed alone belongs to a name. So whoever may upload can't add entries by a name.
QByteArray withoutLineFeedsInNames(QByteArray listing)
{
    const bool hasLongLineEnds = listing.contains("\r\n");
    for (qsizetype at = listing.indexOf('\n'); hasLongLineEnds && at >= 0; at = listing.indexOf('\n', at + 1)) {
        if (at == 0 || listing[at - 1] != '\r')
            listing[at] = '\v';
    }
    return listing;
}

// Longer than a system has them. The log names each file several times, so longer ones would fill the disk.
constexpr int longestFtpPath = 4096;

// A tab can be replaced on the server.
bool canBeAskedFor(const QString &name)
{
    return std::ranges::none_of(name, [](QChar c) { return c < u' ' && c != u'\t'; });
}

QString withoutTrailingSlashes(QString path)
{
    while (path.endsWith(u'/') && path != u"//" && path != u"/")
        path.chop(1);
    return path;
}

// 500 to 504 say that the server does not know the command or its arguments.
bool isNotUnderstood(const QByteArray &reply)
{
    return reply.startsWith("50");
}

QString cannotReadText(const std::filesystem::path &path, const QString &reason)
{
    return u"Can't read file '%1': %2"_s.arg(QString::fromStdString(path.string()), reason);
}

// Compares what is written into it with a file, and takes no more after the first difference. Servers change the line ends of
// texts.
class ContentComparison : public QIODevice
{
public:
    ContentComparison(QFile &file, bool isText) : m_file(file), m_isText(isText) { open(WriteOnly | Unbuffered); }

    bool hasFoundDifference() const { return m_hasFoundDifference; }

protected:
    qint64 readData(char *, qint64) override { return -1; }

    qint64 writeData(const char *data, qint64 size) override
    {
        const QByteArray arrived = comparable(QByteArray(data, size));
        QByteArray expected;
        while (expected.size() < arrived.size()) {
            const QByteArray piece = m_file.read(arrived.size() - expected.size());
            if (piece.isEmpty())
                break;
            expected += comparable(piece);
        }
        m_hasFoundDifference = arrived != expected;
        return m_hasFoundDifference ? -1 : size;
    }

private:
    QByteArray comparable(QByteArray content) const { return m_isText ? content.replace('\r', "") : content; }

    QFile &m_file;
    const bool m_isText;
    bool m_hasFoundDifference = false;
};

} // namespace

FtpManager::FtpManager() : m_connection(std::make_unique<FtpConnection>()) {}

FtpManager::~FtpManager() = default;

QString FtpManager::getLastError() const
{
    return m_connection->lastError();
}

bool FtpManager::wasRefused() const
{
    return m_connection->wasRefused();
}

bool FtpManager::hasTimedOut() const
{
    return m_connection->hasTimedOut();
}

void FtpManager::setLogInterface(std::shared_ptr<ILogInterface> log)
{
    m_connection->setLog(std::move(log));
}

void FtpManager::setBinary(bool binary)
{
    m_connection->options().binary = binary;
}

void FtpManager::setPassive(bool passive)
{
    m_connection->options().passive = passive;
}

void FtpManager::askForUtf8(bool asks)
{
    m_connection->options().asksForUtf8 = asks;
}

bool FtpManager::setProxySettings(const QString &host, const QString &type, const QString &user, const QString &password,
                                  int port)
{
    static const QHash<QString, long> types{{u"Tunneling proxy"_s, CURLPROXY_HTTP},
                                            {u"SOCKS4 proxy"_s, CURLPROXY_SOCKS4},
                                            {u"SOCKS5 proxy"_s, CURLPROXY_SOCKS5_HOSTNAME}};
    const bool isUsed = !host.isEmpty() && !type.isEmpty() && type != u"No proxy";
    if (isUsed && !types.contains(type))
        return m_connection->fail(u"Unknown type of proxy '%1'"_s.arg(type));
    FtpConnection::Options &options = m_connection->options();
    options.proxyHost = isUsed ? host.toUtf8() : QByteArray("");
    options.proxyType = types.value(type, CURLPROXY_HTTP);
    options.proxyPort = port;
    options.proxyUser = user.toUtf8();
    options.proxyPassword = password.toUtf8();
    return true;
}

void FtpManager::setHost(const QString &host, int port)
{
    m_connection->options().host = host.trimmed().toUtf8();
    m_connection->options().port = port ? port : usualFtpPort;
}

bool FtpManager::connectToHost(const QString &host, quint16 port)
{
    setHost(host, port);
    return hasHost() && m_connection->probe();
}

bool FtpManager::hasHost()
{
    return !m_connection->options().host.isEmpty() || m_connection->fail(u"No server is given"_s);
}

bool FtpManager::login(const QString &user, const QString &password, std::optional<std::chrono::seconds> limit)
{
    if (std::ranges::any_of(QString(user + password), [](QChar c) { return c == u'\r' || c == u'\n'; }))
        return m_connection->fail(u"The user name or the password holds a line break"_s);
    if (!hasHost())
        return false;
    const QByteArray name = user.trimmed().toUtf8(); // It may have been pasted with a blank.
    m_connection->options().user = name.isEmpty() ? QByteArray("anonymous") : name;
    m_connection->options().password = password.toUtf8();
    m_connection->options().loginLimit = limit.value_or(FtpConnection::usualLoginLimit);
    const bool isIn = m_connection->logIn();
    m_connection->options().loginLimit = FtpConnection::usualLoginLimit;
    return isIn;
}

bool FtpManager::hasAnswered() const
{
    return !m_connection->lastReply().isEmpty();
}

QString FtpManager::requestAbsoluteRemotePath()
{
    return m_connection->loginFolder();
}

// Listing

bool FtpManager::listDir(const QString &folder, QList<FtpItem> &items)
{
    items.clear();
    const auto lines = checkPath(folder) ? fetchListing(folder) : std::nullopt;
    if (!lines)
        return false;
    if (lines->count('\n') > mostFiles)
        return m_connection->refuse(tooManyFilesText.toString());
    m_isListingCut = m_connection->lastReply().contains("truncated");
    for (QByteArray line : withoutLineFeedsInNames(*lines).split('\n')) {
        if (line.endsWith('\r'))
            line.chop(1);
        if (const auto item = listsExactTimes() ? parseMlsdLine(line) : parseListLine(line))
            items.append(*item);
        else if (!listsExactTimes() && isEntryLine(line)) // Without it, a folder would be taken for complete although it is not.
            return m_connection->refuse(
                u"A line of the listing can't be read: %1"_s.arg(QString::fromLatin1(line.left(mostOfLineQuoted))));
    }
    const auto isOdd = [&](const FtpItem &item) {
        return !canBeAskedFor(item.name) || folder.size() + item.name.size() > longestFtpPath;
    };
    if (items.removeIf(isOdd) > 0)
        m_isListingCut = true;
    return true;
}

// A line break in a path would begin another command.
bool FtpManager::checkPath(const QString &path)
{
    const auto isPrintableByte = [](QChar c) { return c.unicode() >= u' ' && c.row() == 0; };
    return std::ranges::all_of(path, isPrintableByte) || m_connection->refuse(u"The path holds a control character"_s);
}

// A refusal of MLSD may be about the folder or about the command. "550 Permission denied" usually means a closed folder, but
// vsftpd says so to every command that its settings don't allow. 501 can mean a wrong argument or a missing folder. Where the
// reply leaves that open, LIST decides.
std::optional<QByteArray> FtpManager::fetchListing(const QString &folder)
{
    if (m_knowsMlsd == false)
        return fetchPlainListing(folder);
    const auto lines = m_connection->list("MLSD", folder);
    if (lines)
        m_knowsMlsd = true;
    if (lines || !wasRefused())
        return lines;
    const QString reason = getLastError();
    const QByteArray reply = m_connection->lastReply();
    const bool mayBeClosed = !isNotUnderstood(reply);
    const bool isAboutFolder = mayBeClosed && m_knowsMlsd == true;
    const bool isAboutCommand = !mayBeClosed && !reply.startsWith("501");
    if (isAboutFolder)
        return std::nullopt;
    const auto plainLines = fetchPlainListing(folder);
    if (mayBeClosed && plainLines && plainLines->isEmpty()) { // ProFTPD lists a folder like this that is closed to us.
        m_connection->refuse(reason);
        return std::nullopt;
    }
    if (plainLines || isAboutCommand)
        m_knowsMlsd = false;
    return plainLines;
}

// LIST runs inside the folder because servers take its argument for a pattern: a missing folder would look empty.
std::optional<QByteArray> FtpManager::fetchPlainListing(const QString &folder)
{
    auto lines = m_knowsListOptions ? m_connection->listInside("LIST -a", folder) : std::nullopt;
    if (m_knowsListOptions && !lines && !wasRefused())
        return std::nullopt;
    // A server that takes "-a" for a name refuses it, or lists nothing, not even ".".
    if (!lines || lines->isEmpty()) {
        lines = m_connection->listInside("LIST", folder);
        if (lines && !lines->isEmpty())
            m_knowsListOptions = false;
    }
    // vsftpd answers with success for a folder that it cannot read.
    if (lines && m_connection->lastReply().contains("failed to open directory")) {
        m_connection->refuse(QString::fromLatin1(m_connection->lastReply()));
        return std::nullopt;
    }
    return lines;
}

std::optional<FtpTree> FtpManager::listTree(const QString &folder, const std::function<bool()> &beforeEach)
{
    FtpTree tree;
    qsizetype ofPaths = 0;
    return addToTree(withoutTrailingSlashes(folder), 0, tree, ofPaths, beforeEach) ? std::optional(tree) : std::nullopt;
}

bool FtpManager::addToTree(const QString &folder, int depth, FtpTree &tree, qsizetype &ofPaths,
                           const std::function<bool()> &beforeEach)
{
    if (beforeEach && !beforeEach())
        return false;
    if (depth > deepestFtpFolder)
        return m_connection->refuse(u"Folders are nested too deeply"_s);
    QList<FtpItem> items;
    if (!listDir(folder, items))
        return false;
    if (m_isListingCut)
        return m_connection->refuse(listedInPartText.toString());
    for (const FtpItem &item : std::as_const(items)) {
        const QString path = childPath(folder, item.name);
        ofPaths += path.size();
        if (tree.size() > mostFiles || ofPaths > mostOfPaths)
            return m_connection->refuse(tooManyFilesText.toString());
        tree.insert(path, item);
        if (item.isDir && !addToTree(path, depth + 1, tree, ofPaths, beforeEach))
            return false;
    }
    return true;
}

std::optional<FtpItem> FtpManager::statFile(const QString &path)
{
    if (!checkPath(path))
        return std::nullopt;
    if (const auto exact = m_connection->stat(path))
        return exact;
    QList<FtpItem> items;
    if (!wasRefused() || !listDir(getParentDir(path), items))
        return std::nullopt;
    const auto item = std::ranges::find(items, path.section(u'/', -1), &FtpItem::name);
    if (item == items.end() || item->isDir) {
        m_connection->refuse(u"The file is no longer on the server"_s);
        return std::nullopt;
    }
    // Some servers list whole blocks.
    if (const qint64 size = m_connection->sizeOf(path).value_or(FtpItem::unknownSize); size != FtpItem::unknownSize)
        item->size = size;
    return *item;
}

bool FtpManager::isDirExists(const QString &path)
{
    return checkPath(path) && m_connection->visit(path);
}

// Not every server lists all files or knows SIZE, and a listing that a breaking line has cut looks whole.
bool FtpManager::isFileExists(const QString &path, bool *failed)
{
    const std::optional<qint64> size = sizeOf(path);
    if (size && size != FtpItem::unknownSize)
        return true;
    QList<FtpItem> items;
    const bool isListed = listDir(getParentDir(path), items);
    const QString name = withoutTrailingSlashes(path).section(u'/', -1);
    const bool isFound =
        std::ranges::any_of(std::as_const(items), [&](const FtpItem &item) { return !item.isDir && item.name == name; });
    if (failed)
        *failed = !isFound && !(size && isListed);
    return isFound;
}

// Folders and paths

bool FtpManager::checkAndMakeDir(const QString &path, bool removeExisting, bool *existed, bool *created)
{
    const bool isThere = isDirExists(path);
    if (existed)
        *existed = isThere;
    if (created)
        *created = false;
    if (isThere && !removeExisting)
        return true;
    if (!checkPath(path))
        return false;
    if (isThere && !removeTree(path))
        return false;
    if (!isThere && !wasRefused()) // The server has not answered, so the folder may be there after all.
        return false;
    const QString parent = getParentDir(path);
    const bool hasParent = !parent.split(u'/', Qt::SkipEmptyParts).isEmpty();
    // Another client may be making the parent at this moment, too.
    const auto isParentThere = [&] { return checkAndMakeDir(parent) || isDirExists(parent); };
    const bool isMade = makeDir(path) || (hasParent && isParentThere() && makeDir(path));
    if (created)
        *created = isMade;
    return isMade;
}

bool FtpManager::makeDir(const QString &path)
{
    return checkPath(path) && m_connection->command({ftpCommand("MKD", path)});
}

QString FtpManager::getParentDir(const QString &path)
{
    const QString item = withoutTrailingSlashes(path);
    const qsizetype slash = item.lastIndexOf(u'/');
    return slash < 0 ? u"/"_s : item.left(slash + 1);
}

QString FtpManager::childPath(const QString &folder, const QString &name)
{
    return folder.endsWith(u'/') || folder.isEmpty() ? folder + name : folder + u'/' + name;
}

// Transfers

void FtpManager::setTransferSize(qint64 bytes)
{
    m_connection->setTransferSize(bytes);
}

bool FtpManager::openLocalFile(const std::filesystem::path &path, QFile &file)
{
    const int handle = ::open(path.c_str(), O_RDONLY | O_CLOEXEC | O_NOFOLLOW);
    if (handle >= 0 && file.open(handle, QIODevice::ReadOnly, QFileDevice::AutoCloseHandle))
        return true;
    return m_connection->fail(cannotReadText(path, qt_error_string()));
}

std::optional<FtpLikeness> FtpManager::compare(const std::filesystem::path &local, const QString &remote)
{
    QFile file;
    if (!checkPath(remote) || !openLocalFile(local, file))
        return std::nullopt;
    ContentComparison comparison(file, !m_connection->options().binary);
    FtpIntake intake{comparison};
    if (m_connection->download(remote, intake)) {
        if (file.atEnd())
            return FtpLikeness::Whole;
        // A line that breaks can cut what comes, while the server says that it has sent all.
        const std::optional<qint64> size = sizeOf(remote);
        const bool isCut = !size || (m_connection->options().binary && *size > file.pos());
        return isCut ? std::nullopt : std::optional(FtpLikeness::Part);
    }
    if (file.error() != QFile::NoError)
        m_connection->fail(cannotReadText(local, file.errorString()));
    else if (comparison.hasFoundDifference())
        return FtpLikeness::Other;
    const bool hasBegun = file.pos() > 0;
    if (hasBegun || !wasRefused())
        return std::nullopt;
    return statFile(remote) ? FtpLikeness::Other : FtpLikeness::Missing;
}

bool FtpManager::get(const QString &remote, const QString &localFile, qint64 announced)
{
    m_hasSentTooMuch = false;
    if (!checkPath(remote))
        return false;
    FetchedFile file(localFile);
    const auto failToWrite = [&] {
        return m_connection->fail(u"Can't write file '%1': %2"_s.arg(localFile, file.errorString()));
    };
    if (!file.open(QIODevice::WriteOnly | QIODevice::NewOnly))
        return failToWrite();
    if (!file.expect(std::max<qint64>(announced, 0))) {
        failToWrite();
        file.remove();
        return false;
    }
    FtpIntake intake{file};
    if (announced != FtpItem::unknownSize)
        intake.most = m_connection->options().binary ? announced : longestAsText * announced;
    const bool isReceived = m_connection->download(remote, intake);
    m_hasSentTooMuch = intake.isOverrun;
    if ((isReceived || (!m_hasSentTooMuch && isWholeDespiteFailure(file, remote))) && file.flush())
        return true;
    if (file.error() != QFile::NoError || file.hasLackedRoom())
        failToWrite();
    file.remove();
    return false;
}

bool FtpManager::store(const std::filesystem::path &local, const QString &path)
{
    QFile file;
    m_hasSentData = false;
    if (!checkPath(path) || !openLocalFile(local, file))
        return false;
    const bool isStored = (m_connection->upload(file, path) || isWholeDespiteFailure(file, path)) && hasKeptAll(file, path);
    m_hasSentData = file.pos() > 0;
    if (!isStored && m_hasSentData)
        discard(path);
    if (!isStored && file.error() != QFile::NoError) // libcurl only says that it was stopped.
        return m_connection->fail(cannotReadText(local, file.errorString()));
    return isStored;
}

// True when both sides have the whole file, and only the reply to its last byte is missing. libcurl waits a minute for that. Some
// servers scan a large file first, and a firewall may have closed the idle control connection.
bool FtpManager::isWholeDespiteFailure(const QIODevice &file, const QString &path)
{
    const bool isStillAwaited = m_connection->lastReply().startsWith('1');
    if (!isStillAwaited || isAborted() || !m_connection->options().binary)
        return false;
    const QString reason = getLastError();
    const std::optional<FtpItem> remote = statFile(path);
    return (remote && remote->size == file.size()) || m_connection->fail(reason);
}

// A server with a full disk, or a gateway before it, may confirm half a file. Others close a file only after they have confirmed
// it, so a size that is too small is asked for again. One that encrypts keeps more than it got.
bool FtpManager::hasKeptAll(const QIODevice &file, const QString &path)
{
    if (!m_connection->options().binary)
        return true;
    const QDeadlineTimer end(fileIsClosedWithin);
    for (;;) {
        const std::optional<qint64> size = sizeOf(path);
        if (!size || *size == FtpItem::unknownSize || *size >= file.size())
            return size.has_value();
        if (end.hasExpired())
            return m_connection->fail(u"The server has kept only %1 of %2 bytes"_s.arg(*size).arg(file.size()));
        std::this_thread::sleep_for(askForSizeAgainAfter);
    }
}

std::optional<qint64> FtpManager::sizeOf(const QString &path)
{
    return checkPath(path) ? m_connection->sizeOf(path) : std::nullopt;
}

// Asked before anything is sent, since an account that may not rename can seldom delete what it has left. Servers use the same
// code for "no such file" and "not allowed", so only the words tell them apart.
bool FtpManager::mayRename(const QString &unusedPath)
{
    static const QRegularExpression forbidden(
        u"permission|privilege|denied|forbidden|not (allowed|permitted)|rename/move failure"_s,
        QRegularExpression::CaseInsensitiveOption);
    const auto isAnswered = [&] { return m_connection->command({ftpCommand("RNFR", unusedPath)}) || wasRefused(); };
    if (!m_mayRename && (isAnswered() || isAnswered())) { // A connection may have been lost.
        const QByteArray reply = m_connection->lastReply();
        const QString words = QString::fromLatin1(reply).remove(unusedPath.section(u'/', -1));
        m_mayRename = !isNotUnderstood(reply) && !words.contains(forbidden);
        // A lost connection has left the file there. Until it has a new name, some servers admit nothing else.
        if (reply.startsWith('3'))
            m_connection->command({ftpCommand("RNTO", unusedPath)});
    }
    return m_mayRename.value_or(true);
}

// A connection may break when only the last answer is missing. The server has found the item under its old name just before. When
// it no longer does, and something has the new one, that is the item.
bool FtpManager::rename(const QString &from, const QString &to)
{
    const QByteArray beginning = ftpCommand("RNFR", from);
    if (!checkPath(from) || !checkPath(to))
        return false;
    if (m_connection->command({beginning, ftpCommand("RNTO", to)}))
        return true;
    if (!m_connection->lastReply().startsWith("350") || isAborted())
        return false;
    const QString reason = getLastError();
    const std::optional<bool> hasOldName = m_connection->cleanUp(beginning);
    if (hasOldName == true)
        m_connection->cleanUp(ftpCommand("RNTO", from)); // Until it has a new name, some servers admit nothing else.
    if (hasOldName == false && (isFileExists(to) || isDirExists(to)))
        return true;
    // Somebody may have fetched it meanwhile.
    return m_connection->fail(hasOldName == true ? reason : reason + u"; it may have arrived all the same"_s);
}

// When the connection broke while the file got another name, it may be gone already.
void FtpManager::discard(const QString &path)
{
    const std::optional<bool> isRemoved = m_connection->cleanUp(ftpCommand("DELE", path));
    const bool isRefused = isRemoved == false;
    if (!isRemoved || (isRefused && m_connection->cleanUp(ftpCommand("SIZE", path)) == true))
        m_leftBehind = path;
}

bool FtpManager::replaceTabs(const QString &path)
{
    const QString target = getParentDir(path) + path.section(u'/', -1).replace(u'\t', u'_');
    bool isUnknown = false;
    const bool isFree = checkPath(target) && !isFileExists(target, &isUnknown) && !isUnknown;
    return isFree && m_connection->command({ftpCommand("RNFR", path), ftpCommand("RNTO", target)});
}

// Removal

bool FtpManager::del(const QString &path)
{
    return checkPath(path) && m_connection->command({ftpCommand("DELE", path)});
}

bool FtpManager::removeTree(const QString &folder)
{
    const QStringList parts = folder.split(u'/', Qt::SkipEmptyParts);
    if (parts.isEmpty() || parts.contains(".."_L1) || parts.contains("."_L1))
        return m_connection->fail(u"Folder '%1' is never removed"_s.arg(folder));
    const auto tree = listTree(folder);
    if (!tree)
        return false;
    for (auto item = tree->cend(); item != tree->cbegin();) {
        --item;
        if (!removeEntry(item.key(), item->isDir))
            return false;
    }
    return removeEmptyDir(folder);
}

bool FtpManager::removeEntry(const QString &path, bool isDir)
{
    if (isDir)
        return removeEmptyDir(path);
    return del(path);
}

bool FtpManager::removeEmptyDir(const QString &folder)
{
    return checkPath(folder) && m_connection->command({ftpCommand("RMD", folder)});
}

// When the connection is lost, the server may have heard it or not.
std::optional<bool> FtpManager::discardEmptyDir(const QString &folder)
{
    const QByteArray removal = ftpCommand("RMD", folder);
    const std::optional<bool> isRemoved = m_connection->cleanUp(removal);
    return isRemoved ? isRemoved : m_connection->cleanUp(removal);
}

void FtpManager::abort()
{
    m_connection->abort();
}

bool FtpManager::isAborted() const
{
    return m_connection->isAborted();
}

} // namespace ZECore
