#include "configurators/frame/job_files.h"

#include "configurators/frame/job_failure.h"
#include "corekit/element/delivery.h"
#include "corekit/element/held_job.h"
#include "corekit/files/extent.h"
#include "corekit/files/file_handler.h"
#include "corekit/files/folder_listing.h"
#include "corekit/files/job_name.h"
#include "corekit/files/tree_copy.h"
#include "corekit/text/name_text.h"
#include "platform/file_replacement.h"
#include "platform/files.h"
#include "platform/mounts.h"

#include <QDir>
#include <QFile>
#include <QFileInfo>

#include <cerrno>
#include <cstdio>
#include <map>

using namespace Qt::StringLiterals;
using namespace ZECore;

namespace configurators {

QString followLink(const QString &path)
{
    const QFileInfo file(path);
    if (!file.exists())
        failJob(u"Input file '%1' does not exist"_s, path);
    if (!file.isSymLink())
        return path;
    if (!file.isReadable() || !(file.isFile() || file.isDir()))
        failJob(u"Link '%1' does not lead to a readable file or folder"_s, path);
    return file.canonicalFilePath();
}

QString workFolderOf(const JobRun &run)
{
    const QString folder = run.workFolder();
    if (folder.isEmpty() || !QFileInfo(folder).isDir())
        failJob(u"Temporary folder '%1' does not exist"_s, folder);
    return folder;
}

QString makeSubfolder(const JobRun &run, const QString &name)
{
    const QString path = workFolderOf(run) + u'/' + sanitizeNameKeepTail(name);
    if (!QDir().mkdir(path))
        failJob(u"Can't create folder '%1'"_s, path);
    return path;
}

// A path for a file of this name, in a folder of its own.
static QString makePlaceFor(const JobRun &run, const QString &name)
{
    const QString folder = FileHandler::createTempFolderForFile(name, workFolderOf(run));
    if (folder.isEmpty())
        failJob(u"Can't create folder '%1'"_s, workFolderOf(run) + u'/' + name);
    return folder + u'/' + name;
}

[[noreturn]] static void waitForDiskSpace(JobRun &run)
{
    throw JobStopped{logAndHold(run, u"There is not enough free disk space"_s)};
}

bool copyForWork(JobRun &run, const QString &source, const QString &copy)
{
    // Otherwise one large job stops all flows.
    TreeCopy work(TreeCopy::Leaves::RoomForFlows);
    const bool isCopied = work.copy(source, copy);
    if (!isCopied && platform::meansNoSpace(work.error()))
        waitForDiskSpace(run);
    // Another machine may also have just replaced the file on its share.
    if (!isCopied && (work.hasTargetOrShareFailed() || work.error() == ESTALE))
        throw JobStopped{logAndHold(run, u"The job waits for its disk or share: %1"_s, work.problem())};
    return isCopied;
}

QString copyJobToWorkFolder(JobRun &run)
{
    const QString copy = workFolderOf(run) + u'/' + workingNameOf(run.jobPath());
    if (!copyForWork(run, followLink(run.jobPath()), copy))
        failJobAboutFiles(u"Can't copy file '%1' to file '%4' in folder '%3'"_s, run.jobPath(), copy);
    log_debug("File was copied successfully: "_L1 + run.jobPath(), "copyJobToWorkFolder");
    return copy;
}

void checkDiskSpace(JobRun &run)
{
    const auto free = platform::freeDiskSpace(run.workFolder());
    const auto job = Extent::of(QFile::encodeName(run.jobPath()));
    if (free && job && *free < quint64(job->bytes))
        waitForDiskSpace(run);
}

QFileInfoList listCopiedFolder(const QString &folder)
{
    const auto entries = listFolder(diskPath(folder));
    if (!entries)
        failJob(u"Can't read folder '%1'"_s, folder);
    QFileInfoList files;
    for (const FolderEntry &entry : *entries) {
        const QString path = folder + u'/' + entry.name;
        const bool needsRenaming = entry.path.filename() != diskPath(entry.name);
        if (needsRenaming && (QFileInfo::exists(path) || ::rename(entry.path.c_str(), diskPath(path).c_str()) != 0))
            failJob(u"Can't rename file '%1'"_s, path);
        files.append(QFileInfo(path));
    }
    return files;
}

QString settingsFor(const JobRun &run, const QString &value)
{
    // What lies there now may be something else when the application opens it.
    if (!QDir::isAbsolutePath(value))
        return value;
    const std::optional<QByteArray> content = FileHandler::readFile(value, &run.log());
    const QString copy = makePlaceFor(run, QFileInfo(value).fileName());
    if (!content || !platform::replaceFile(copy, *content))
        failJob(u"Failed to copy file '%1'"_s, value);
    return copy;
}

QString workingNameOf(const QString &path)
{
    // A file name may have 255 bytes.
    constexpr int mostBytes = 220;
    return JobName::shortened(QFileInfo(path).fileName(), mostBytes);
}

bool isCompleteResult(const QString &path)
{
    // Readers tolerate some rubbish behind the end marker, so the search covers more than the last line.
    constexpr qint64 searchedTail = 64 * 1024;
    // A page without words gives an empty text, and a script may leave an empty file as a sign.
    static const QStringList neverEmpty = u"pdf ps eps ai svg svgz psd raw tif jpg jpf png indd doc rtf xml html"_s.split(u' ');
    const QFileInfo result(path);
    const QString suffix = result.suffix().toLower();
    if (!result.isFile())
        return result.exists();
    if (result.size() == 0 && neverEmpty.contains(suffix))
        return false;
    if (suffix != "pdf"_L1)
        return true;
    QFile file(path);
    if (!file.open(QIODevice::ReadOnly))
        return false;
    if (file.peek(5) != "%PDF-")
        return true;
    if (!file.seek(std::max<qint64>(0, file.size() - searchedTail)))
        return false;
    const QByteArray tail = file.readAll();
    const qsizetype end = tail.lastIndexOf("%%EOF");
    // Files for the web and files with updates have several end marks. When objects follow the last one, the rest was cut off.
    return end >= 0 && !tail.mid(end).contains(" obj");
}

ScriptOutcome ScriptOutcome::fromFields(const QList<Field> &fields)
{
    const QLatin1StringView fileField = "Outfile_"_L1;
    ScriptOutcome outcome;
    std::map<int, QString> filesByNumber;
    for (const auto &[name, value] : fields) {
        bool hasNumber = false;
        const int number = QString(name).remove(fileField).toInt(&hasNumber);
        if (name == "Outfolder"_L1)
            outcome.folderName = value;
        else if (name == "Error"_L1)
            outcome.error = value;
        else if (name.startsWith(fileField) && hasNumber && number >= 0)
            filesByNumber.emplace(number, value);
    }
    for (const auto &[number, path] : filesByNumber)
        outcome.files.append(path);
    return outcome;
}

static QStringList completeFiles(const QStringList &reported)
{
    QStringList files;
    for (const QString &path : reported) {
        // An export to HTML or XML names its folder of images whether or not the document has any.
        if (path.endsWith("/images"_L1) && !QFileInfo::exists(path))
            continue;
        if (!isCompleteResult(path))
            failJob(u"Can't find script execution result file %1"_s, path);
        if (!files.contains(path))
            files.append(path);
    }
    if (files.isEmpty())
        failJob(u"Script returned empty file list"_s);
    return files;
}

// Files inside a job folder carry no unique prefix. A result that the script wrote elsewhere is copied in.
static void gatherInFolder(const QStringList &files, const QString &folder, ILogInterface &log)
{
    for (const QString &path : files) {
        const QString name = JobName::fileNameWithoutPrefix(QFileInfo(path).fileName());
        if (!path.startsWith(folder + u'/')) {
            if (path != folder && !FileHandler::copy(path, folder + u'/' + name))
                failJobAboutFiles(u"Can't copy file '%1' to file '%4' in folder '%3'"_s, path, folder + u'/' + name);
            continue;
        }
        const QString target = QFileInfo(path).path() + u'/' + name;
        if (target != path && !FileHandler::rename(path, target))
            log.log(messageAboutFiles(LogType::Warning, u"Can't rename file '%1' to '%4' in folder '%3'"_s, path, target));
    }
}

QStringList keepOlderFiles(const JobRun &run, const QStringList &results, const QString &outputFolder)
{
    const QDateTime begin = QFileInfo(outputFolder).birthTime();
    QStringList files;
    for (const QString &path : results) {
        // Any clock may have given its content a time to come.
        const bool isNew = begin.isValid() && QFileInfo(path).metadataChangeTime() >= begin;
        if (isNew || platform::isWithin(path, run.jobPath()) || platform::isWithin(path, workFolderOf(run))) {
            files.append(path);
            continue;
        }
        files.append(makePlaceFor(run, QFileInfo(path).fileName()));
        if (!FileHandler::copy(path, files.last()))
            failJobAboutFiles(u"Can't copy file '%1' to file '%4' in folder '%3'"_s, path, files.last());
    }
    return files;
}

static QString makeSafeFileName(const QString &name)
{
    return sanitizeNameKeepTail(name.normalized(QString::NormalizationForm_C));
}

JobResult deliverOutcome(JobRun &run, const ScriptOutcome &outcome, const QString &outputFolder)
{
    CustomPartData data{.workFolder = run.workFolder(), .inputPath = run.jobPath(), .element = run.element()};
    const QStringList files = completeFiles(outcome.files);
    if (outcome.folderName.isEmpty()) {
        data.dataPaths = keepOlderFiles(run, files, outputFolder);
        for (const QString &path : files)
            data.dataNames.append(makeSafeFileName(QFileInfo(path).fileName()));
    } else {
        gatherInFolder(files, outputFolder, run.log());
        data.dataPaths = {outputFolder};
        data.dataNames = {makeSafeFileName(outcome.folderName)};
    }
    return deliver(run, data);
}

void requireOutputFolder(const JobRun &run)
{
    const QList<FlowObject> connections = run.flow().getOutgoingConnections(run.elementId());
    if (connections.isEmpty())
        failJob(u"Configurator has no outgoing connections"_s);
    const FlowObject destination = run.flow().getFlowObject(connections.first().destinationId());
    if (destination.isNull())
        failJob(u"Flow definition is corrupt: missing output folder for configurator"_s);
    // The result waits for a share that is away.
    if (FileHandler::exists(destination.getFolderPath()) == false)
        failJob(u"Backing folder '%1' for outgoing connection does not exist"_s, destination.getFolderPath());
}

} // namespace configurators
