#include "supportkit/environment/moved_files.h"

#include "corekit/files/file_handler.h"
#include "corekit/files/path_text.h"
#include "corekit/jobs/file_manager.h"
#include "platform/mounts.h"

#include <QDateTime>
#include <QDir>
#include <QFile>
#include <QFileInfo>
#include <QUuid>

using namespace Qt::StringLiterals;
using ZECore::FileHandler;
using ZECore::Presence;

namespace {

constexpr auto unfinishedSuffix = ".unfinished"_L1;

bool hasNotGoneOn(const QString &jobId, const QString &jobPath)
{
    const auto ticket = ZECore::FileManager::instance().getFileIJTByPrefix(jobId);
    return ticket && !ticket->hasLeftFlow() && ticket->getActiveFileName() == jobPath;
}

// True when both are files with the same size and time, as a copy has them. A link may lead to the only file that is left.
bool isCopyOf(const QString &copy, const QString &original)
{
    const QFileInfo one(copy);
    const QFileInfo other(original);
    const bool areFiles = one.isFile() && other.isFile() && !other.isSymLink();
    return areFiles && one.size() == other.size() && one.lastModified() == other.lastModified();
}

} // namespace

MovedFiles::MovedFiles(const QString &listFolder, const QString &jobId, const QString &jobPath)
    : m_list(listFolder + u'/' + jobId), m_jobPath(jobPath)
{
}

bool MovedFiles::move(const QString &from, const QString &to, ZECore::ILogInterface &log)
{
    return moveNoted({from, to}, &log);
}

// The name is none of those that the server clears away as unfinished copies: after a kill it may be all that is left of the job.
bool MovedFiles::hide(const QString &path)
{
    const QString hidden = ZECore::folderOf(m_jobPath) + "/."_L1 + QUuid::createUuid().toString(QUuid::Id128) + ".hidden"_L1;
    if (!moveNoted({path, hidden}, nullptr))
        return false;
    m_hidden.append(hidden);
    return true;
}

// Only a move that has happened stays noted. Otherwise something else that is at its target, or that the script puts there later,
// would be put back in the place of the original.
bool MovedFiles::moveNoted(const Move &move, ZECore::ILogInterface *log)
{
    if (FileHandler::presenceOf(move.to) == Presence::There)
        return FileHandler::rename(move.from, move.to, log);
    const qint64 listed = m_moves.isEmpty() ? 0 : QFileInfo(m_list).size();
    if (note(move)) {
        if (FileHandler::rename(move.from, move.to, log))
            return true;
        m_moves.removeLast();
    }
    QFile::resize(m_list, listed);
    return false;
}

// The list holds the path of the job, and then two paths for each move. Each ends with a zero, which no path can hold.
bool MovedFiles::note(const Move &move)
{
    const bool isFirst = m_moves.isEmpty();
    QStringList paths{move.from, move.to};
    if (isFirst)
        paths.prepend(m_jobPath);
    const QByteArray entry = paths.join(QChar(0)).toUtf8() + '\0';
    QFile list(m_list);
    if (isFirst && !QDir().mkpath(ZECore::folderOf(m_list)))
        return false;
    if (!list.open(isFirst ? QIODevice::WriteOnly : QIODevice::Append) || list.write(entry) != entry.size() || !list.flush())
        return false;
    m_moves.append(move);
    return true;
}

// The last move comes first: a folder may have been moved after something had been taken out of it. A list that could not be
// finished gets a name of its own, because its job goes on without it.
bool MovedFiles::putBack()
{
    bool isComplete = true;
    while (!m_moves.isEmpty()) {
        const Move move = m_moves.takeLast();
        isComplete = putBack(move) && isComplete;
    }
    if (isComplete)
        QFile::remove(m_list);
    else if (!m_list.endsWith(unfinishedSuffix))
        (void)FileHandler::rename(m_list, m_list + u'.' + QUuid::createUuid().toString(QUuid::Id128) + unfinishedSuffix);
    return isComplete;
}

// What the script has put in the place of a part of its job gives way to the original. Elsewhere it may be the next file of a
// customer, so both stay.
bool MovedFiles::putBack(const Move &move) const
{
    const Presence moved = FileHandler::presenceOf(move.to);
    const Presence successor = FileHandler::presenceOf(move.from);
    // A file that is put below the mount point of a share vanishes when the share is back. What is hidden there is away, too.
    if (successor == Presence::Unknown && moved != Presence::Gone)
        return false;
    if (moved != Presence::There)
        return true;
    if (platform::isWithin(move.from, m_jobPath) || hasBrought(move.from))
        return FileHandler::replace(move.to, move.from);
    const QString freeName = successor == Presence::Gone
                                 ? move.from
                                 : FileHandler::getTempFilePath(ZECore::fileNameOf(move.from), ZECore::folderOf(move.from));
    return FileHandler::rename(move.to, freeName);
}

bool MovedFiles::hides(const QString &path) const
{
    return std::ranges::any_of(m_moves, [&](const Move &move) { return move.from == path && m_hidden.contains(move.to); });
}

bool MovedFiles::hasBrought(const QString &path) const
{
    return std::ranges::any_of(m_moves, [&](const Move &move) { return platform::isWithin(path, move.to); });
}

QStringList MovedFiles::leftovers() const
{
    return QStringList(m_list) + m_hidden;
}

QStringList MovedFiles::settle()
{
    m_moves.clear();
    QFile::remove(m_list);
    return std::exchange(m_hidden, {});
}

bool MovedFiles::putBackAll(const QString &listFolder)
{
    bool isComplete = true;
    for (const QString &name : QDir(listFolder).entryList(QDir::Files)) {
        const QByteArray list = FileHandler::readFile(listFolder + u'/' + name).value_or(QByteArray());
        const QStringList paths = QString::fromUtf8(list).split(QChar(0));
        MovedFiles files(listFolder, name, paths.first());
        for (qsizetype i = 1; i + 2 < paths.size(); i += 2)
            files.m_moves.append({paths[i], paths[i + 1]});
        // The last move may have been killed between the copy to another disk and the removal of the original.
        if (!files.m_moves.isEmpty() && isCopyOf(files.m_moves.last().to, files.m_moves.last().from))
            (void)FileHandler::remove(files.m_moves.last().to);
        if (name.endsWith(unfinishedSuffix) || hasNotGoneOn(name, paths.first()))
            isComplete = files.putBack() && isComplete;
    }
    return isComplete;
}
