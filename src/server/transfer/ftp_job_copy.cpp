/*
 * Puts a file or folder on an FTP server under a given path and tells how much of it is already
 * there. store() and compare() walk the job's folder the same way, with the remote names that
 * contentOf() works out, so both look at the same paths. Files that compare() finds whole are
 * remembered, and a later store() on the same object skips them. The client belongs to the caller
 * and is shared, so its last error and refusal state always concern its latest command.
 */
#include "server/transfer/ftp_job_copy.h"

#include "corekit/text/name_text.h"
#include "server/transfer/ftp_access.h"

#include <QFileInfo>

using namespace Qt::StringLiterals;
using namespace ZECore;

FtpJobCopy::FtpJobCopy(FtpManager &server, const FtpAccess &access, const QString &jobPath)
    : m_server(server), m_access(access), m_job(diskPath(jobPath)), m_isFolder(QFileInfo(jobPath).isDir())
{
}

QString FtpJobCopy::lastError() const
{
    return m_localError.isEmpty() ? m_server.getLastError() : m_localError;
}

QStringList FtpJobCopy::leftBehind() const
{
    return m_server.leftBehind().isEmpty() ? m_foldersLeft : m_foldersLeft + QStringList{m_server.leftBehind()};
}

bool FtpJobCopy::store(const QString &path, OldFolder old)
{
    m_localError.clear();
    if (!m_isFolder) {
        const bool isStored = m_arrived.contains(path) || m_server.store(m_job, path);
        // A refusal after data has flowed can't be about the name, so it doesn't count here.
        m_wasRefusedAtOnce = !isStored && m_server.wasRefused() && !m_server.hasSentData();
        return isStored;
    }
    const bool isMade = m_server.checkAndMakeDir(path, old == OldFolder::Emptied);
    m_wasRefusedAtOnce = !isMade && m_server.wasRefused();
    if (isMade && storeContent(m_job, path))
        return true;
    // Kept before discard(), which sends further commands through the same client.
    m_localError = lastError();
    if (isMade && old == OldFolder::Emptied)
        discard(path);
    return false;
}

bool FtpJobCopy::storeContent(const std::filesystem::path &local, const QString &remote)
{
    const auto content = contentOf(local);
    // Stops at the first item that fails. An empty folder counts as stored, an unreadable one does
    // not.
    return content && std::ranges::all_of(*content, [&](const RemoteEntry &item) { return storeEntry(item, remote); });
}

bool FtpJobCopy::storeEntry(const RemoteEntry &item, const QString &remoteFolder)
{
    const QString path = FtpManager::childPath(remoteFolder, item.remoteName);
    if (item.entry.isFolder())
        return m_server.checkAndMakeDir(path) && storeContent(item.entry.path, path);
    return m_arrived.contains(path) || storeInFolder(item.entry.path, path);
}

// Programs on the other side may look for files in subfolders, too. So each has a partial name until it is complete, unless the
// server does not rename.
bool FtpJobCopy::storeInFolder(const std::filesystem::path &local, const QString &path)
{
    const QString part = path + FtpManager::partSuffix;
    m_renames = m_renames && m_server.mayRename(part);
    if (!m_renames)
        return m_server.store(local, path);
    if (m_server.store(local, part)) {
        if (m_server.rename(part, path))
            return true;
        // A refused rename turns partial names off for the remaining files, and this one is sent
        // again under its final name. After a lost connection the setting stays and the file
        // fails.
        m_renames = !m_server.wasRefused();
        m_server.discard(part);
        return !m_renames && m_server.store(local, path);
    }
    const bool mayBeAboutTheName = m_server.wasRefused() && !m_server.hasSentData();
    return mayBeAboutTheName && m_server.store(local, path);
}

std::optional<std::vector<FtpJobCopy::RemoteEntry>> FtpJobCopy::contentOf(const std::filesystem::path &folder)
{
    const auto entries = listFolder(folder);
    if (!entries) {
        m_localError = u"Can't read folder '%1'"_s.arg(QString::fromStdString(folder.string()));
        return std::nullopt;
    }
    std::vector<RemoteEntry> content;
    QSet<QString> names; // Names in two encodings can read the same.
    for (const FolderEntry &entry : *entries) {
        const QString wanted = entry.isFolder() ? sanitizeFileName(entry.name) : plainRemoteName(entry.name);
        QString name = wanted;
        // Each try starts from the wanted name, so numbers don't pile up: of three entries that
        // read the same, the first keeps the name, the others get 2 and 3.
        for (int number = 2; names.contains(name); ++number)
            name = numberedName(wanted, number);
        names.insert(name);
        content.push_back({entry, toRemoteName(name)});
    }
    return content;
}

std::optional<FtpLikeness> FtpJobCopy::compare(const QString &path)
{
    return m_isFolder ? compareFolder(m_job, path) : compareFile(m_job, path);
}

std::optional<FtpLikeness> FtpJobCopy::compareFile(const std::filesystem::path &local, const QString &remote)
{
    const std::optional<FtpLikeness> found = m_server.compare(local, remote);
    if (found == FtpLikeness::Whole)
        m_arrived.insert(remote);
    return found;
}

std::optional<FtpLikeness> FtpJobCopy::compareFolder(const std::filesystem::path &local, const QString &remote)
{
    // Only a refusal proves that the folder is missing; otherwise the server has not answered.
    if (!m_server.isDirExists(remote))
        return m_server.wasRefused() ? std::optional(FtpLikeness::Missing) : std::nullopt;
    const auto content = contentOf(local);
    if (!content)
        return std::nullopt;
    FtpLikeness likeness = FtpLikeness::Whole;
    for (const RemoteEntry &item : *content) {
        const QString path = FtpManager::childPath(remote, item.remoteName);
        const auto found = item.entry.isFolder() ? compareFolder(item.entry.path, path) : compareFile(item.entry.path, path);
        if (!found || found == FtpLikeness::Other)
            return found;
        // A missing item makes the folder a part, not a different one: Whole, Missing, Whole gives
        // Part.
        if (found != FtpLikeness::Whole)
            likeness = FtpLikeness::Part;
    }
    return likeness;
}

// After an abort, a folder takes a connection of its own.
void FtpJobCopy::discard(const QString &path)
{
    if (!m_isFolder)
        return m_server.discard(path);
    if (!m_server.isAborted() && m_server.removeTree(path))
        return;
    // Also reached when removal over the old connection has failed. Only if this second try fails
    // too is the folder reported by leftBehind().
    FtpManager server;
    const auto loginFailure = logInToFtp(server, m_access, FtpDirection::Send);
    if (loginFailure || !server.removeTree(path))
        m_foldersLeft << path;
}
