#pragma once

#include "corekit/base/lease.h"
#include "corekit/log/log_interface.h"

#include <QDateTime>
#include <QList>
#include <QMap>
#include <QString>

#include <chrono>
#include <filesystem>
#include <functional>
#include <memory>
#include <optional>

class QFile;
class QIODevice;

namespace ZECore {

class FtpConnection;

struct FtpItem
{
    static constexpr qint64 unknownSize = -1;

    bool isDir = false;
    QString name;
    qint64 size = unknownSize;
    QDateTime modified;

    // For a folder that is a job: the same as long as its content is. No listing tells it.
    QString fingerprint;

    bool operator==(const FtpItem &) const = default;
};

// What lies under a remote name, compared with a local file. Part: the beginning of that file.
enum class FtpLikeness { Missing, Part, Whole, Other };

// Items by their remote paths. A folder comes before its content.
using FtpTree = QMap<QString, FtpItem>;

// A client for one FTP server. Its calls block and belong to one thread; abort may come from any. A call that fails leaves its
// reason in getLastError, which never holds the password.
//
// Remote names and paths hold one character per byte (Latin-1), as they came and as flows store them. A path that begins with
// "//" starts at the server's root, every other one in the folder that the login leads to.
class FtpManager
{
public:
    // Marks what is still being uploaded.
    static constexpr QLatin1StringView partSuffix{".part"};

    FtpManager();
    ~FtpManager();
    QString getLastError() const;

    // True when the last failure was a refusal by the server. Otherwise the server may not have heard the request.
    bool wasRefused() const;

    // True once the server has let a request wait in vain.
    bool hasTimedOut() const;

    // The log receives the progress of transfers.
    void setLogInterface(std::shared_ptr<ILogInterface>);

    void setBinary(bool binary);
    void setPassive(bool passive);

    // For names that we give. Without it, some servers on Windows make "cafÃ©" of "café". They list names in their code page
    // then, and folders and originals that are known by these are only found without it.
    void askForUtf8(bool asks);

    // The type is "No proxy", "Tunneling proxy", "SOCKS4 proxy" or "SOCKS5 proxy".
    bool setProxySettings(const QString &host, const QString &type, const QString &user, const QString &password, int port);

    // Names the server for login, which opens the connection.
    void setHost(const QString &host, int port);

    // Also checks that something listens there. That takes a connection of its own, which some servers count.
    [[nodiscard]] bool connectToHost(const QString &host, quint16 port);

    // The limit is for connecting, too. None: the usual one.
    [[nodiscard]] bool login(const QString &user, const QString &password, std::optional<std::chrono::seconds> limit = {});

    // False when the server has not sent a word since the last call began.
    bool hasAnswered() const;

    // The folder that the login leads to, as a path from the server's root: "//home/anna".
    QString requestAbsoluteRemotePath();

    // Lists hidden entries too, but never "." and "..".
    [[nodiscard]] bool listDir(const QString &folder, QList<FtpItem> &items);

    // More than anybody keeps on a site, and what their paths have together. One that lists files without end, or in folders with
    // endless names, would take all the memory.
    static constexpr qsizetype mostFiles = 1'000'000;
    static constexpr qsizetype mostOfPaths = 200 * mostFiles;
    static constexpr QStringView tooManyFilesText = u"The server lists more than a million files, or too long paths";

    // Says why a folder whose listing is cut can't be received whole.
    static constexpr QStringView listedInPartText =
        u"The server lists only a part of the folder, or a name in it is too long or holds a control character";

    // True when something is missing from the last listing. pure-ftpd lists only 10,000 files, and nobody can ask for a name with
    // a control character, or for an endless one.
    bool isListingCut() const { return m_isListingCut; }

    // True when the times of a listing have seconds.
    bool listsExactTimes() const { return m_knowsMlsd.value_or(true); }

    // Everything below the folder, or nothing. `beforeEach` is called before each listing, and ends the search with false. It may
    // use this client.
    std::optional<FtpTree> listTree(const QString &folder, const std::function<bool()> &beforeEach = {});

    // The size and time of one file, as exact as the server can tell them. Listings often give the time only to the minute.
    std::optional<FtpItem> statFile(const QString &path);

    // Reads the remote file as far as it is like the local one. One that may not be read counts as another. Nothing is returned
    // when the server does not answer.
    std::optional<FtpLikeness> compare(const std::filesystem::path &local, const QString &remote);

    // Makes one folder. Of several who try that at once, only one succeeds.
    [[nodiscard]] bool makeDir(const QString &path);

    bool isDirExists(const QString &path);

    // Sets `failed` when the file is not found, and the server has not told all that it was asked.
    bool isFileExists(const QString &path, bool *failed = nullptr);

    // Creates the folder and those above it. With removeExisting, a folder that is there is emptied first.
    [[nodiscard]] bool checkAndMakeDir(const QString &path, bool removeExisting = false, bool *existed = nullptr,
                                       bool *created = nullptr);

    // The result ends with "/".
    static QString getParentDir(const QString &path);

    static QString childPath(const QString &folder, const QString &name);

    // Progress is reported in per cent of this amount.
    void setTransferSize(qint64 bytes);

    // Downloads into a new file. Nothing is replaced, and a failure leaves no file. When more comes than was announced, it stops.
    [[nodiscard]] bool get(const QString &remote, const QString &localFile, qint64 announced = FtpItem::unknownSize);

    // True when the last get() has failed because more came than was announced.
    bool hasSentTooMuch() const { return m_hasSentTooMuch; }

    // Uploads a file under this very path, and replaces one that is there. It counts as stored when the server has kept all of
    // it. A failure leaves nothing, as far as the account may delete.
    [[nodiscard]] bool store(const std::filesystem::path &local, const QString &path);

    // True when the last store() has sent some of the file, whether it succeeded or not.
    bool hasSentData() const { return m_hasSentData; }

    // The size of a file, in bytes. It is unknown when there is no such file or the server doesn't tell. Nothing is returned when
    // the server does not answer.
    std::optional<qint64> sizeOf(const QString &path);

    // False when the server has said that this account may not rename. It is asked once, with a path under which nothing lies.
    bool mayRename(const QString &unusedPath);

    // Moves a file or a folder. Many servers replace a file that has the new name, others refuse.
    [[nodiscard]] bool rename(const QString &from, const QString &to);

    [[nodiscard]] bool del(const QString &path);

    // Removes a file that must not stay, also after an abort. The last error remains what it was.
    void discard(const QString &path);

    // The file that could not be discarded, or empty.
    QString leftBehind() const { return m_leftBehind; }

    // Gives a file a name that can be asked for: libcurl refuses tabs. False when another file has that name.
    [[nodiscard]] bool replaceTabs(const QString &path);

    // Refuses "", "/" and any path with "..".
    [[nodiscard]] bool removeTree(const QString &folder);

    [[nodiscard]] bool removeEmptyDir(const QString &folder);

    // The same also after an abort, and the last error remains what it was. Nothing is returned when the server does not answer.
    std::optional<bool> discardEmptyDir(const QString &folder);

    // Removes a file or an empty folder.
    [[nodiscard]] bool removeEntry(const QString &path, bool isDir);

    // Makes the running call fail within a second, and every later one at once.
    void abort();

    bool isAborted() const;

private:
    bool hasHost();
    bool checkPath(const QString &path);
    bool openLocalFile(const std::filesystem::path &, QFile &);
    std::optional<QByteArray> fetchListing(const QString &folder);
    std::optional<QByteArray> fetchPlainListing(const QString &folder);
    bool addToTree(const QString &folder, int depth, FtpTree &tree, qsizetype &ofPaths, const std::function<bool()> &beforeEach);
    bool isWholeDespiteFailure(const QIODevice &file, const QString &path);
    bool hasKeptAll(const QIODevice &file, const QString &path);

    const std::unique_ptr<FtpConnection> m_connection;

    // Unknown until a listing has succeeded or the server has refused the command.
    std::optional<bool> m_knowsMlsd;

    bool m_knowsListOptions = true;
    bool m_isListingCut = false;
    std::optional<bool> m_mayRename;
    bool m_hasSentData = false;
    bool m_hasSentTooMuch = false;
    QString m_leftBehind;
};

} // namespace ZECore
