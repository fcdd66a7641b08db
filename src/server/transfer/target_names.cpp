#include "server/transfer/target_names.h"

#include "corekit/files/job_name.h"
#include "corekit/files/path_text.h"
#include "corekit/text/name_text.h"
#include "env/xml_key.h"
#include "env/xml_values.h"
#include "server/transfer/ftp_access.h"
#include "server/transfer/sent_job.h"
#include "server/watch/ftp_originals.h"

#include <QCryptographicHash>
#include <QFileInfo>
#include <QSet>

using namespace Qt::StringLiterals;
using namespace ZECore;

// Leaves room for what a partial name adds.
static constexpr int longestNameBeforePart = 230;

TargetNames::TargetNames(JobRun &run, const FtpAccess &access, FtpManager &server, RemoteNames &names)
    : m_run(run), m_access(access), m_server(server), m_names(names), m_isFolder(QFileInfo(run.jobPath()).isDir())
{
}

std::optional<Target> TargetNames::find()
{
    if (!stripsPrefix())
        return findUniqueName();
    const QString rule = ruleForDuplicates();
    const QString name = remoteName(localName());
    std::optional<Target> target = lookAt(name);
    const DeliveredJob job = DeliveredJob::of(m_run.ticket());
    const QString ownName = remoteName(fileNameOf(job.distinctPath(localName())));
    if (target && rule == XMLValues::OVERWRITE && isForOtherJob(*target, job, ownName)) {
        target.reset();
        target = lookAt(ownName);
    }
    if (!target || !target->isTaken)
        return target;
    const DeliveredJob earlier = DeliveredJob::recordOf(recordNameOf(target->path));
    // A file replaces any other. But a folder may hold what others have put there.
    if (rule == XMLValues::OVERWRITE && (m_isFolder ? isStill(earlier, target->path) : isFolderThere(target->path) == false)) {
        // A small corrected job overtakes the large one that it corrects.
        target->isOutdated = earlier.isLaterThan(m_run.ticket().getArrivalStamp()) && isStill(earlier, target->path);
        target->warning =
            target->isOutdated
                ? "A job that came later has the name '%1' on the FTP site already and is not replaced"
                : "A file or a folder with the same name existed on the FTP site and has been overwritten by the new file '%1'";
        return target;
    }
    target.reset();
    if (rule == XMLValues::KEEPUNIQNAME)
        return findFreeName(
            uniqueName(), 1,
            "A file or a folder with the same name exists on the FTP site. The new file '%1' preserves the unique "
            "name prefix");
    if (rule == XMLValues::ADDVERSIONNUM || rule == XMLValues::OVERWRITE)
        return findFreeName(name, 2,
                            "A file or a folder with the same name exists on the FTP site. The new file '%1' got the version "
                            "number");
    m_run.log().log(LogType::Error,
                    rule == XMLValues::FAIL
                        ? u"Can't upload. A file or a folder with the same name already exists on the FTP site"_s
                        : u"Unsupported strip unique name option"_s,
                    readableRemotePath(name), LogWeight::Decisive);
    return std::nullopt;
}

// The same as DeliveredJob::answerAt() finds out. An upload-only account can't see that a name is taken, but the record tells it.
bool TargetNames::isForOtherJob(const Target &target, const DeliveredJob &job, const QString &ownName)
{
    const DeliveredJob earlier = DeliveredJob::recordOf(recordNameOf(target.path));
    const bool hasOwnName = DeliveredJob::recordOf(recordNameOf(pathOf(ownName))).arrival != 0;
    if (hasOwnName || job.isOtherPartThan(earlier))
        return true;
    if (earlier.wholeName == job.wholeName)
        return false;
    return target.isTaken || (earlier.arrival != 0 && isThere(target.path) != false);
}

// Nobody else uses this name, so a folder that has it can only be what an earlier attempt has left.
std::optional<Target> TargetNames::findUniqueName()
{
    const QString path = pathOf(uniqueName());
    Target target{.path = path, .alone = take(path), .mayReplace = true};
    if (!target.alone)
        return std::nullopt;
    target.isTaken = m_isFolder && m_server.isDirExists(path);
    if (target.isTaken)
        target.warning = "A folder with name '%1' already existed on the FTP server and has been deleted";
    return target;
}

// Version 1 is the name itself. What the listing shows is passed over without a question of its own.
std::optional<Target> TargetNames::findFreeName(const QString &name, int version, const char *warning)
{
    QList<FtpItem> items;
    QSet<QString> listed;
    if (m_server.listDir(m_folder, items)) {
        for (const FtpItem &item : std::as_const(items))
            listed.insert(item.name);
    }
    for (;; ++version) {
        const QString candidate = version == 1 ? name : withVersion(name, version);
        if (listed.contains(candidate))
            continue;
        std::optional<Target> target = lookAt(candidate);
        if (!target)
            return std::nullopt;
        target->warning = warning;
        target->mayReplace = false;
        if (!target->isTaken)
            return target;
    }
}

// Programs that fetch versions from a site look for the number directly behind the name, also where that ends in one. But where
// jobs replace each other, nobody expects versions, and "Order 52" would be taken for another order.
QString TargetNames::withVersion(const QString &name, int version) const
{
    if (ruleForDuplicates() != XMLValues::ADDVERSIONNUM)
        return JobName::withVersion(name, version);
    const QFileInfo first(name);
    const QString suffix = first.suffix().isEmpty() ? QString() : u'.' + first.suffix();
    return first.completeBaseName() + QString::number(version) + suffix;
}

std::optional<Target> TargetNames::lookAt(const QString &name)
{
    const QString path = pathOf(name);
    Target target{.path = path, .alone = take(path), .mayReplace = mayReplace()};
    if (!target.alone)
        return std::nullopt;
    const std::optional<bool> isTakenNow = isTaken(path);
    if (!isTakenNow) {
        if (!m_server.isAborted())
            m_run.log().log(LogType::Error, u"Can't upload the file; error message: %1"_s, m_server.getLastError(),
                            LogWeight::Decisive);
        return std::nullopt;
    }
    target.isTaken = *isTakenNow;
    return target;
}

Lease TargetNames::take(const QString &path)
{
    Lease alone = m_names.take(placeOf(path), m_run.stopToken());
    m_isBusy = !alone && !m_run.stopToken().stop_requested();
    return alone;
}

// A file also finds its name taken by a folder, and the other way round.
std::optional<bool> TargetNames::isTaken(const QString &path)
{
    const std::optional<bool> isSameKindThere = isThere(path);
    // An upload-only account may not list. That does not matter when the file is to be replaced anyway.
    const bool doesNotMatter = !m_isFolder && mayReplace() && m_server.wasRefused();
    if (!isSameKindThere)
        return doesNotMatter ? std::optional(false) : std::nullopt;
    return *isSameKindThere || (m_isFolder ? m_server.isFileExists(path) : isFolderThere(path) == true);
}

std::optional<bool> TargetNames::isThere(const QString &path)
{
    bool failed = false;
    const bool isFound = m_isFolder ? m_server.isDirExists(path) : m_server.isFileExists(path, &failed);
    if (m_isFolder)
        failed = !isFound && !m_server.wasRefused();
    return failed ? std::nullopt : std::optional(isFound);
}

// For a file that wants the name. Some servers tell the size of a folder, too, so only this question shows it. Others, such as
// those in printers, let us enter whatever we name, also the uploaded part, which is a file.
std::optional<bool> TargetNames::isFolderThere(const QString &path)
{
    const auto canBeEntered = [&] { return m_server.isDirExists(path); };
    if (canBeEntered() || (!m_server.wasRefused() && canBeEntered())) // A connection may have been lost.
        return !m_server.isDirExists(partPath());
    return m_server.wasRefused() ? std::optional(false) : std::nullopt;
}

// False when others have put something else there since, or made something of it.
bool TargetNames::isStill(const DeliveredJob &earlier, const QString &path)
{
    return earlier.arrival != 0 && fingerprintOf(path) == earlier.fingerprint;
}

// That of a file is its size.
std::optional<quint64> TargetNames::fingerprintOf(const QString &path)
{
    const auto ask = [&] { return m_isFolder ? fingerprintOfFolder(path) : std::optional<quint64>(m_server.sizeOf(path)); };
    const std::optional<quint64> fingerprint = ask();
    return fingerprint || m_server.wasRefused() ? fingerprint : ask(); // A connection may have been lost.
}

std::optional<quint64> TargetNames::fingerprintOfFolder(const QString &path)
{
    const std::optional<FtpTree> tree = m_server.listTree(path);
    if (!tree)
        return std::nullopt;
    QCryptographicHash hash(QCryptographicHash::Sha1);
    for (const auto &[place, item] : tree->asKeyValueRange()) {
        if (!isLeftByFileManager(*tree, place))
            hash.addData(place.mid(path.size()).toUtf8() + '/' + QByteArray::number(item.isDir ? 0 : item.size) + '\n');
    }
    return hash.result().first(sizeof(quint64)).toHex().toULongLong(nullptr, 16);
}

void TargetNames::measurePart()
{
    m_fingerprint = m_isFolder ? fingerprintOf(partPath()) : std::nullopt;
}

// A job that has kept its name replaces any file that has it, unless the record tells of another job.
void TargetNames::noteAttempt(const Target &target)
{
    if (!target.isTaken && !DeliveredJob::of(m_run.ticket()).wholeName.isEmpty())
        note(target);
}

void TargetNames::note(const Target &target)
{
    // Another job may come with this version for its own name, and it would replace a folder that is in the record.
    const bool isVersion = mayReplace() && !target.mayReplace;
    if (target.isOutdated || isVersion)
        return;
    std::optional<quint64> fingerprint = m_fingerprint;
    if (!fingerprint)
        fingerprint = m_isFolder ? fingerprintOf(target.path) : std::optional(quint64(QFileInfo(m_run.jobPath()).size()));
    if (!fingerprint)
        return;
    DeliveredJob job = DeliveredJob::of(m_run.ticket());
    job.fingerprint = *fingerprint;
    job.record(recordNameOf(target.path));
}

bool TargetNames::mayReplace() const
{
    return !stripsPrefix() || ruleForDuplicates() == XMLValues::OVERWRITE;
}

bool TargetNames::failsWhenTaken() const
{
    return stripsPrefix() && ruleForDuplicates() == XMLValues::FAIL;
}

bool TargetNames::stripsPrefix() const
{
    return m_run.element().getFieldAsBool(XMLKey::STRIPUNIKNAME);
}

QString TargetNames::ruleForDuplicates() const
{
    return m_run.element().getFieldAsString(XMLKey::DUPLICATELOGIC);
}

QString TargetNames::uniqueName() const
{
    return remoteName(QFileInfo(m_run.jobPath()).fileName());
}

QString TargetNames::localName() const
{
    return JobName::fileNameWithoutPrefix(QFileInfo(m_run.jobPath()).fileName());
}

QString TargetNames::remoteName(const QString &name) const
{
    return toRemoteName(m_isFolder ? sanitizeFileName(name) : name);
}

QString TargetNames::partPath() const
{
    constexpr int idLength = 8;
    const QString id = QString::fromLatin1(sendingIdOf(m_run).first(idLength));
    return pathOf(toRemoteName(shortenName(localName(), longestNameBeforePart)) + u'.' + id + FtpManager::partSuffix);
}

QString TargetNames::pathOf(const QString &name) const
{
    return FtpManager::childPath(m_folder, name);
}

// Two accounts may each see a folder of their own under the same path.
QString TargetNames::recordNameOf(const QString &path) const
{
    return m_access.login + u'@' + placeOf(path);
}

// On a Windows server, "A.PDF" and "a.pdf" are one file.
QString TargetNames::placeOf(const QString &path) const
{
    return QString(m_access.server + u':' + QString::number(m_access.port) + path).toLower();
}
