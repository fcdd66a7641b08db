#include "server/watch/ftp_originals.h"

#include "corekit/files/extent.h"
#include "corekit/files/path_text.h"
#include "corekit/jobs/leave_originals_list.h"

#include <QCryptographicHash>

using namespace Qt::StringLiterals;

namespace ZECore {

namespace {

using RemovalOutcome = RemoteRemoval::Outcome;

std::optional<FtpTree> entriesOfRemote(FtpManager &server, const QString &path, bool isDir)
{
    std::optional<FtpTree> tree = isDir ? server.listTree(path) : FtpTree();
    if (tree)
        tree->insert(path, {.isDir = isDir, .name = path.section(u'/', -1)});
    return tree;
}

RemovalOutcome removeIfFetched(FtpManager &server, LeaveOriginalsList &originals, const QString &path, bool isDir)
{
    const QString key = fetchedEntryKey(path);
    const bool isContent = isDir || !isLeftByFileManager(path.section(u'/', -1).toStdString());
    if (isContent && !originals.hasFile(key))
        return RemovalOutcome::NewContentLeft;
    if (isContent && !isDir) {
        const auto file = server.statFile(path);
        if (!file)
            return RemovalOutcome::Failed;
        if (originals.hasChanged(key, file->modified, file->size))
            return RemovalOutcome::NewContentLeft;
    }
    return server.removeEntry(path, isDir) ? RemovalOutcome::Removed : RemovalOutcome::Failed;
}

// Some servers confirm a removal and keep the file.
bool isStillThere(FtpManager &server, const QString &path, bool isDir)
{
    return isDir ? server.isDirExists(path) : server.sizeOf(path).value_or(FtpItem::unknownSize) != FtpItem::unknownSize;
}

void forgetRemoteJob(LeaveOriginalsList &originals, const QString &job)
{
    for (const QString &key : originals.getStoredFilesPath()) {
        if (key.startsWith(fetchedEntryKey(job)))
            originals.removeFile(key);
    }
    originals.removeFile(job);
}

} // namespace

std::optional<FtpTree> snapshotOfRemote(FtpManager &server, const QString &path, bool isDir)
{
    std::optional<FtpTree> tree = entriesOfRemote(server, path, isDir);
    if (!tree)
        return std::nullopt;
    // Asking for each file takes longer than fetching a folder of small ones. So once the listing has proved right, it is
    // believed. Some servers list local times and answer in UTC.
    bool isListingRight = false;
    for (auto entry = tree->begin(); entry != tree->end(); ++entry) {
        if (entry->isDir) {
            *entry = {.isDir = true, .name = entry->name, .size = 0, .modified = QDateTime::fromSecsSinceEpoch(0)};
            continue;
        }
        const bool isComplete = entry->size != FtpItem::unknownSize && entry->modified.isValid();
        if (isListingRight && isComplete)
            continue;
        const auto exact = server.statFile(entry.key());
        if (!exact)
            return std::nullopt;
        isListingRight = server.listsExactTimes() && *entry == *exact;
        *entry = *exact;
    }
    return tree;
}

qint64 sizeOfContent(const FtpTree &content)
{
    qint64 sum = 0;
    for (const FtpItem &entry : content) {
        if (!entry.isDir && entry.size == FtpItem::unknownSize)
            return FtpItem::unknownSize;
        sum += entry.isDir ? 0 : entry.size;
    }
    return sum;
}

bool isLeftByFileManager(const FtpTree &content, const QString &path)
{
    const auto hasData = [&](const std::string &other) {
        const FtpItem shown = content.value(FtpManager::childPath(folderOf(path), QString::fromStdString(other)));
        return shown.isDir || shown.size > 0;
    };
    return isLeftByFileManager(content.value(path).name.toStdString(), hasData);
}

QString fingerprintOfContent(const FtpTree &content)
{
    QCryptographicHash hash(QCryptographicHash::Sha1);
    for (const auto &[path, item] : content.asKeyValueRange()) {
        if (isLeftByFileManager(content, path))
            continue;
        const QString state = item.isDir ? QString() : u"%1/%2"_s.arg(item.size).arg(item.modified.toSecsSinceEpoch());
        hash.addData((path + u'/' + state + u'\n').toUtf8());
    }
    return QString::fromLatin1(hash.result().toHex());
}

QString fetchedEntryKey(const QString &path)
{
    return path + u'/';
}

RemoteRemoval removeFetchedEntries(FtpManager &server, LeaveOriginalsList &originals, const QString &job, bool isDir)
{
    const auto tree = entriesOfRemote(server, job, isDir);
    if (!tree)
        return {RemovalOutcome::Failed, server.getLastError()};
    bool hasNewContent = false;
    std::optional<QString> firstRefusal;
    for (auto entry = tree->cend(); entry != tree->cbegin();) {
        --entry;
        const RemovalOutcome outcome = removeIfFetched(server, originals, entry.key(), entry->isDir);
        hasNewContent |= outcome == RemovalOutcome::NewContentLeft;
        if (outcome == RemovalOutcome::Failed && !server.wasRefused())
            return {RemovalOutcome::Failed, server.getLastError()};
        if (outcome == RemovalOutcome::Failed && !firstRefusal)
            firstRefusal = server.getLastError();
    }
    // New content must be received even where nothing may be deleted.
    if (firstRefusal && !hasNewContent)
        return {RemovalOutcome::Failed, *firstRefusal};
    if (!hasNewContent && isStillThere(server, job, isDir))
        return {RemovalOutcome::Failed, u"The server has confirmed the removal, but has kept the job"_s};
    forgetRemoteJob(originals, job);
    return {hasNewContent ? RemovalOutcome::NewContentLeft : RemovalOutcome::Removed};
}

} // namespace ZECore
