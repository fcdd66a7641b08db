/*
 * Unpacks an archive or a mail into a subfolder of the run's work folder and delivers the content
 * as the job. The suffix decides how it is unpacked; a job with another suffix is delivered as it
 * came. Archives are tried with one password after the other, and then the outcome is sorted: a
 * stop suspends the job, lack of room holds it, and another failure logs a reason and discards it.
 * On success the content is narrowed down to a single file or folder where there is just one.
 */
#include "server/tools/uncompress.h"

#include "corekit/element/delivery.h"
#include "corekit/files/apple_double.h"
#include "corekit/files/archive.h"
#include "corekit/files/file_handler.h"
#include "corekit/files/folder_listing.h"
#include "corekit/log/silent_log.h"
#include "corekit/mail/mail_reader.h"
#include "env/xml_key.h"
#include "platform/regular_file.h"
#include "server/tools/move_failure.h"

#include <QDir>
#include <QFileInfo>

using namespace Qt::StringLiterals;
using namespace ZECore;

namespace {

enum class Packing { None, Zip, Rar, Mime };

Packing packingOf(const QFileInfo &job)
{
    // A folder does not count as packed, even when it is named "a.zip". For a file, "a.tar.ZIP"
    // gives "zip".
    const QString suffix = job.isDir() ? QString() : job.suffix().toLower();
    if (suffix == u"zip")
        return Packing::Zip;
    if (suffix == u"rar")
        return Packing::Rar;
    static const QStringList mails{"mim", "mme", "b64", "eml", "msg", "mjd"};
    return mails.contains(suffix) ? Packing::Mime : Packing::None;
}

// The text of a mail is what it brings when nothing is attached. A photo in the text may be all that there is.
ArchiveResult unpackMail(const JobRun &run, const QString &folder)
{
    MailProblem problem;
    const auto mail = readMail(run.jobPath(), folder, problem, run.stopToken());
    const bool takesText = mail && !mail->hasAttachment() && !mail->data.text.isEmpty();
    // With text and no attachment, the text has to be saved; otherwise the mail must have brought
    // at least one file.
    const bool isDone = takesText ? saveMailText(mail->data, folder, problem.text).has_value() : mail && !mail->files.isEmpty();
    // No warning about lack of room or a stop, since the caller holds or suspends the job for
    // these.
    if (!isDone && !problem.text.isEmpty() && !problem.lacksRoom && !run.stopToken().stop_requested())
        run.log().log(LogType::Warning, u"%1"_s, problem.text);
    return {.isDone = isDone, .lacksSpace = problem.lacksRoom};
}

ArchiveResult unpack(Packing packing, const JobRun &run, const QString &folder, const QString &password)
{
    if (packing == Packing::Zip)
        return ZipHelper::extractFiles(run.jobPath(), folder, password, {.stop = run.stopToken()});
    if (packing == Packing::Rar)
        return RarHelper::extractFiles(run.jobPath(), folder, password, {.stop = run.stopToken()});
    return unpackMail(run, folder);
}

bool isProtected(Packing packing, const QString &job)
{
    if (packing == Packing::Zip)
        return ZipHelper::isProtected(job);
    return packing == Packing::Rar && RarHelper::isProtected(job);
}

// Without a password first, then with each one in order; what a wrong one has left is removed before the next.
ArchiveResult unpackWithAny(Packing packing, const JobRun &run, const QString &folder)
{
    ArchiveResult result;
    SilentLog silent;
    QStringList passwords = run.element().getFieldAsValues(XMLKey::UNCOMPRESSPASSWORDS, &run.ticket(), &silent).values;
    // The empty password makes the loop try once even for an element without passwords, and it is
    // the one try that a mail gets.
    passwords.prepend({});
    for (const QString &password : std::as_const(passwords)) {
        if (run.stopToken().stop_requested())
            break;
        result = unpack(packing, run, folder, password);
        // The order counts: the folder is emptied only after a failed attempt. If emptying fails,
        // no further password is tried, as the remains would mix with the next result.
        if (result || result.lacksSpace || !FileHandler::cleanupFolder(folder) || packing == Packing::Mime)
            break;
    }
    return result;
}

// Why the job can't be unpacked. The dashboard shows it.
LogMessage reasonOf(const ArchiveResult &failed, Packing packing, const JobRun &run)
{
    // The first cause that applies is given. Whether the file can be read is tested before its
    // protection, since a file that can't be opened tells nothing about passwords.
    if (!failed.refusal.isEmpty())
        return {LogType::Error, failed.refusal, failed.refusedEntry};
    // Its owner may have kept it to himself.
    if (platform::RegularFile archive(run.jobPath()); !archive.open(QIODevice::ReadOnly))
        return {LogType::Error, u"The archive can't be unpacked: %1"_s, archive.errorString()};
    if (isProtected(packing, run.jobPath()))
        return {LogType::Error, u"The archive is protected, and no password of this element opens it"_s};
    run.log().log(LogType::Error, u"The archive is damaged or incomplete"_s);
    return {LogType::Error, u"Failed to uncompress file or folder: internal library error"_s};
}

// Nothing is returned unless the folder holds exactly one entry.
std::optional<FolderEntry> onlyEntryOf(const QString &folder)
{
    const auto entries = listFolder(diskPath(folder));
    if (!entries || entries->size() != 1)
        return std::nullopt;
    const FolderEntry &entry = entries->front();
    // A name that is not UTF-8 cannot be the path of a job, but may stay inside one.
    return entry.path.filename() == diskPath(entry.name) ? std::optional(entry) : std::nullopt;
}

// What of an unpacked archive is the job: its only file or folder, or all of it.
QString unpackedJob(const QString &folder, bool removeRedundantFolders)
{
    std::optional<FolderEntry> entry = onlyEntryOf(folder);
    if (!entry)
        return folder;
    QString job = folder + u'/' + entry->name;
    // Example: an archive holds only "a/b/x.txt". The job starts as "a"; its only entry "b" is a
    // folder, so the job becomes "a/b"; the only entry there is a file, and the loop ends. Without
    // the option the job stays "a".
    while (removeRedundantFolders && entry->isFolder()) {
        entry = onlyEntryOf(job);
        if (!entry || !entry->isFolder())
            break;
        job += u'/' + entry->name;
    }
    return job;
}

} // namespace

UnCompress::UnCompress() : BuiltInTool("Uncompress", "Uncompress", TaskCategory::LongProcess) {}

JobResult UnCompress::executeJobImpl(JobRun &run)
{
    run.log().log(LogType::Progress, u"Performing uncompress..."_s);
    const QFileInfo job(run.jobPath());
    CustomPartData result;
    result.workFolder = run.workFolder();
    result.inputPath = run.jobPath();
    result.element = run.element();
    const Packing packing = packingOf(job);
    if (packing == Packing::None) {
        run.log().log(LogType::Warning, u"File or folder '%1' is not compressed"_s, run.jobPath());
        result.dataPaths << run.jobPath();
        return deliver(run, result);
    }

    const QString folder = run.workFolder() + u"/unpacked"_s;
    const ArchiveResult unpacking = QDir().mkpath(folder) ? unpackWithAny(packing, run, folder) : ArchiveResult();
    // Comes first, since an interrupted unpacking can look like a failed one, and the job would be
    // discarded.
    if (run.stopToken().stop_requested())
        return JobResult::Suspend;
    if (unpacking.lacksSpace)
        return holdForShortage(run);
    if (!unpacking) {
        run.log().log(reasonOf(unpacking, packing, run), LogWeight::Decisive);
        return JobResult::Discard;
    }
    // Before unpackedJob(): beside a single "photo.jpg" the folder '__MACOSX' would count as a
    // second entry, and the job would be the whole folder.
    if (!AppleDouble::dismantle__MACOSXFolder(folder))
        run.log().log(LogType::Warning, u"The folder '__MACOSX' of the archive could not be merged with its files"_s);
    const QString unpacked = unpackedJob(folder, run.element().getFieldAsBool(XMLKey::REMOVEREDUNDANTFOLDERS));
    // The whole folder is called "unpacked", so the job is named after the archive, up to the
    // first dot: "report.v2.zip" gives "report".
    if (unpacked == folder)
        result.dataNames << job.fileName().section(u'.', 0, 0);
    LogMessage record{LogType::Info, u"File or folder was uncompressed"_s};
    record.file = JobName::fileNameWithoutPrefix(result.dataNames.value(0, QFileInfo(unpacked).fileName()));
    run.log().log(record);
    result.dataPaths << unpacked;
    return deliver(run, result);
}
