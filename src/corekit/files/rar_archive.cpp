// The archive library does not open protected and solid RAR archives, nor all that Windows packs; the program unar does.
#include "corekit/base/timer_thread.h"
#include "corekit/files/archive.h"
#include "corekit/files/disk_room.h"
#include "corekit/files/extent.h"
#include "corekit/files/rar_index.h"
#include "corekit/files/unpacking.h"
#include "corekit/log/log_interface.h"
#include "platform/process.h"

#include <QDir>
#include <QFile>
#include <QFileInfo>

#include <atomic>
#include <filesystem>

namespace fs = std::filesystem;
using namespace Qt::StringLiterals;

namespace ZECore {

namespace {

// Names and sizes may be encrypted, too: the program is ended when it has written more than it may, or than there is room for.
// Quiet, it would not ask for the password.
ArchiveResult runUnpacker(const QString &archive, const QString &folder, const QString &password, const QString &codePage,
                          const ArchiveLimits &limits, DiskRoom &room)
{
    // Nobody is there to answer questions, so a file that exists already is skipped. An archive
    // inside the archive stays packed.
    QStringList arguments{u"-force-skip"_s, u"-no-directory"_s, u"-no-recursion"_s, u"-forks"_s, u"hidden"_s};
    if (!codePage.isEmpty())
        arguments << u"-encoding"_s << codePage;
    arguments << u"-output-directory"_s << folder << QFileInfo(archive).absoluteFilePath();
    // The watch ends the program through this, as runProgram() holds its token. lacksSpace is
    // atomic because the watch writes it and this thread reads it.
    std::stop_source end;
    qint64 bytesSeen = 0;
    std::atomic<bool> lacksSpace = false;
    TimerThread watch(std::chrono::milliseconds(200), [&](std::stop_token) {
        const auto extent = Extent::of(QFile::encodeName(folder));
        // When the folder can't be measured, the last figure stands, and nothing new is taken from
        // the room.
        const qint64 bytes = extent ? extent->space() : bytesSeen;
        // Only the growth is taken: after 30 MB at one look and 50 MB at the next, that is 20 MB.
        // Once space is lacking, that stays so and the room is not asked again.
        lacksSpace = lacksSpace || !room.take(std::max<qint64>(bytes - bytesSeen, 0));
        bytesSeen = bytes;
        if (limits.stop.stop_requested() || bytes > limits.bytes || lacksSpace)
            end.request_stop();
    });
    watch.start();
    const auto run =
        platform::runProgram(u"unar"_s, arguments, {.stop = end.get_token(), .password = password.toUtf8(), .attempts = 1});
    if (run.end == platform::RunResult::NotStarted)
        Logging::instance().log(LogType::Error, u"This archive can only be unpacked by the program '%1'"_s, u"unar"_s);
    // A program that came to its end may still report a failure by its exit code, so both are
    // asked.
    return {.isDone = run.end == platform::RunResult::Finished && run.exitCode == 0, .lacksSpace = lacksSpace};
}

// Only plain files and folders within the limits. They get the rights of new ones, not those that the archive asks for.
bool adoptEntries(const QString &folder, fs::perms ofFolders, ArchiveLimits limits)
{
    // Folders need the right to execute so that one can enter them, files do not: 0775 for folders
    // gives 0664 for files.
    const fs::perms ofFiles = ofFolders & ~(fs::perms::owner_exec | fs::perms::group_exec | fs::perms::others_exec);
    std::error_code error;
    auto entry = fs::recursive_directory_iterator(QFile::encodeName(folder).toStdString(), error);
    for (; !error && entry != fs::recursive_directory_iterator(); entry.increment(error)) {
        // Looks at the link itself, not at what it leads to. So a link is neither a file nor a
        // folder here, and the whole archive is refused.
        const auto status = entry->symlink_status(error);
        const bool isFile = fs::is_regular_file(status);
        if (!isFile && !fs::is_directory(status))
            return false;
        limits.bytes -= isFile ? qint64(entry->file_size(error)) : 0;
        // A folder gets its rights before increment() enters it, so one that the archive has
        // closed to its owner can still be walked.
        fs::permissions(entry->path(), isFile ? ofFiles : ofFolders, error);
        // The limits are a copy that counts down. With two entries allowed, the third brings the
        // count to -1 and ends the walk.
        if (error || --limits.entries < 0 || limits.bytes < 0)
            return false;
    }
    return !error;
}

// Only the nine bits for owner, group and others: the mask drops the set-user-ID, set-group-ID and
// sticky bits.
fs::perms rightsOf(const QString &folder)
{
    std::error_code error;
    return fs::status(QFile::encodeName(folder).toStdString(), error).permissions() & fs::perms::all;
}

} // namespace

ArchiveResult unpackByProgram(const QString &archive, const QString &folder, const QString &password, const QString &codePage,
                              const ArchiveLimits &limits, qint64 listedBytes)
{
    DiskRoom room(folder);
    // Refuses before the program starts when the listed size does not fit. The watch in
    // runUnpacker() takes from the same room while files appear.
    if (!room.reserve(listedBytes))
        return {.lacksSpace = true};
    return unpackBeside(folder, [&](const QString &fresh) {
        ArchiveResult result = runUnpacker(archive, fresh, password, codePage, limits, room);
        // The entries are adopted only after a successful run. A folder that is still empty then
        // counts as a failure, whatever the exit code said; hidden files are enough to fill it.
        result.isDone = result.isDone && adoptEntries(fresh, rightsOf(folder), limits) &&
                        !QDir(fresh).isEmpty(QDir::AllEntries | QDir::Hidden | QDir::NoDotAndDotDot);
        return result;
    });
}

ArchiveResult RarHelper::extractFiles(const QString &archive, const QString &folder, const QString &password,
                                      ArchiveLimits limits)
{
    const auto index = RarIndex::read(archive);
    if (!index)
        return {};
    if (!index->isProtected)
        return unpackRar(archive, folder, *index, limits);
    // Without a password the program is not even started, as it would ask for one.
    return password.isEmpty() ? ArchiveResult() : unpackRarByProgram(archive, folder, password, limits);
}

// Also false when the file can't be read as a whole RAR archive, so false does not mean that it
// can be unpacked.
bool RarHelper::isProtected(const QString &archive)
{
    const auto index = RarIndex::read(archive);
    return index && index->isProtected;
}

} // namespace ZECore
