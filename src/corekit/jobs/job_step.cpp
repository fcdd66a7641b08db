#include "corekit/jobs/job_step.h"

#include "corekit/base/lease.h"
#include "corekit/files/apple_double.h"
#include "corekit/files/file_handler.h"
#include "corekit/files/ignored_names.h"
#include "corekit/files/known_mounts.h"
#include "corekit/files/leftovers.h"
#include "corekit/files/path_text.h"
#include "corekit/files/tree_copy.h"
#include "corekit/flow/flow_manager.h"
#include "corekit/jobs/delivered_job.h"
#include "corekit/jobs/step_gate.h"
#include "corekit/jobs/step_work.h"
#include "corekit/jobs/ticket_store.h"
#include "corekit/log/log_interface.h"
#include "env/xml_key.h"
#include "platform/files.h"
#include "platform/folder_handle.h"

#include <QDir>
#include <QFile>
#include <QFileInfo>
#include <QSet>

#include <algorithm>
#include <cerrno>
#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

using namespace Qt::StringLiterals;

namespace ZECore {

namespace {

std::optional<struct statx> statusOf(const QByteArray &path, int flags)
{
    struct statx status = {};
    const bool isThere = ::statx(AT_FDCWD, path, flags, STATX_TYPE | STATX_MODE | STATX_MNT_ID, &status) == 0;
    return isThere ? std::optional(status) : std::nullopt;
}

// Empty when the folder can't be reached.
std::optional<struct statx> statusOfFolder(const QString &folder)
{
    if (folder.isEmpty() || !FileHandler::answers(folder) || KnownMounts::isUnmounted(folder))
        return std::nullopt;
    return statusOf(QFile::encodeName(folder + "/."_L1), 0);
}

// A rename works within one volume. Two bind mounts of one disk are two volumes, and so are two subvolumes of one mount.
bool areOnOneVolume(const struct statx &item, const struct statx &folder)
{
    return item.stx_mnt_id == folder.stx_mnt_id && item.stx_dev_major == folder.stx_dev_major &&
           item.stx_dev_minor == folder.stx_dev_minor;
}

// A folder that this user may not write can't be moved to another one, and nothing can be moved out of it. A relative link leads
// elsewhere when its folder changes.
bool isBoundToPlace(const QByteArray &path, const struct statx &status)
{
    char firstLetter = 0;
    return S_ISDIR(status.stx_mode) ? ::access(path, W_OK) != 0
                                    : S_ISLNK(status.stx_mode) && ::readlink(path, &firstLetter, 1) == 1 && firstLetter != '/';
}

// Whether an item can be renamed into that folder, and is the same there. A piece of a job folder can't leave a closed subfolder.
// The folder around the job itself is not asked: it may be a link, and when it is closed, a copy would leave a source that can't
// be removed.
bool canBeRenamed(const QByteArray &item, const QString &newFolder, const struct statx &newFolderStatus, const QString &job)
{
    const auto status = statusOf(item, AT_SYMLINK_NOFOLLOW);
    if (!status || !areOnOneVolume(*status, newFolderStatus))
        return false;
    const QString folder = folderOf(QFile::decodeName(item));
    if (folder == newFolder)
        return true;
    if (isBoundToPlace(item, *status))
        return false;
    const bool isPiece = !job.isEmpty() && platform::isWithin(folder, job);
    const auto folderStatus = isPiece ? statusOf(QFile::encodeName(folder), AT_SYMLINK_NOFOLLOW) : std::nullopt;
    return !folderStatus || !isBoundToPlace(QFile::encodeName(folder), *folderStatus);
}

// For a link to something in its own folder. Empty for all else.
QByteArray contentBehindLink(const QByteArray &path)
{
    struct stat status;
    if (::lstat(path, &status) != 0 || !S_ISLNK(status.st_mode))
        return {};
    const int item = platform::openToRead(path);
    const QString content = QFile::symLinkTarget(QFile::decodeName(platform::pathOfOpen(item)));
    ::close(item);
    const QString folder = QFileInfo(QFile::decodeName(path)).dir().canonicalPath();
    return platform::isWithin(content, folder) ? QFile::encodeName(content) : QByteArray();
}

TicketStore::Flush flushIf(bool isWanted)
{
    return isWanted ? TicketStore::Flush::Yes : TicketStore::Flush::No;
}

// Whose job it is for good.
QString senderOf(const IJT &arrived, const QString &fileOwner)
{
    const QString user = arrived.getSubmitInfo().value_or(IJFSubmitInfo()).userName;
    return user.isEmpty() ? fileOwner : user;
}

// True when somebody has written to an item between two looks at it, or has cut it or removed a part.
bool differ(const std::optional<Extent> &before, const std::optional<Extent> &after)
{
    return before && after && (after->hasGrownSince(*before) || before->hasGrownSince(*after));
}

void reportUnsaved(const IJT &ticket)
{
    log_assert("Job ticket can't be saved: "_L1 + ticket.getJobId(), "JobStep::commit");
}

} // namespace

JobStep::JobStep(JobClaim &claim) : JobStep(claim, claim.ticket(), {}) {}

JobStep::JobStep(JobClaim &claim, const IJT &base, std::shared_ptr<StepGate> gate) : m_gate(std::move(gate))
{
    addJob(claim, base);
}

JobStep::JobStep(const QString &flowId, const QString &flowName) : m_flowId(flowId), m_flowName(flowName) {}

void JobStep::addJob(JobClaim &claim, const IJT &ticket)
{
    m_jobs.push_back({&claim, ticket});
    m_base = ticket;
}

void JobStep::setTicket(const IJT &ticket)
{
    m_base = ticket;
    if (!m_jobs.empty())
        m_jobs.back().ticket = ticket;
}

IJT &JobStep::keepJob()
{
    return addItem(Item::Kept, {}, {}, Take::Move).ticket;
}

IJT &JobStep::putJob(const QString &source, const QString &folder, const QString &name, const FlowObject &destination, Take take)
{
    Item &item = addItem(Item::Put, source, destination, take);
    nameItem(item, folder, name, destination);
    return item.ticket;
}

IJT &JobStep::putNewJob(const QString &source, const QString &folder, const QString &name, const FlowObject &destination,
                        Take take)
{
    Item &item = addItem(Item::New, source, destination, take);
    nameItem(item, folder, name, destination);
    return item.ticket;
}

IJT &JobStep::putCopyOf(const QByteArray &source, const QString &folder, const QString &name)
{
    IJT &ticket = putNewJob(QFile::decodeName(source), folder, name, {}, Take::Copy);
    m_items.back().sourceOnDisk = source;
    return ticket;
}

void JobStep::keepWholeName(IJT &result) const
{
    const QString file = m_base.getActiveFileName();
    const QString present = JobName::fileNameWithoutPrefix(fileNameOf(file));
    const QString name = JobName::fileNameWithoutPrefix(fileNameOf(result.getActiveFileName()));
    if (result.getOriginalName().isEmpty() && JobName::isCut(name, present, QFileInfo(file).isDir()))
        result.setOriginalName(present);
}

void JobStep::takeOriginal(std::shared_ptr<LeaveOriginalsList> list, const QString &entry, const QDateTime &modified, qint64 size,
                           const QString &fingerprint)
{
    m_originals << OpenStep::Original{list->getFile(), list->getBackingFolderPath(), entry, modified, size, fingerprint};
    m_lists << std::move(list);
}

void JobStep::keepLateAdditions()
{
    // No entry at all says that the folder can't be measured now.
    m_listed = Extent::of(QFile::encodeName(m_base.getActiveFileName())).value_or(Extent());
}

// Until it can be removed, somebody may write to it. Its extent tells that later, and it stays.
void JobStep::removeWithStep(const QString &path)
{
    for (const QString &item : {path, AppleDouble::getDotUnderScore(path)}) {
        if (item.isEmpty())
            continue;
        m_absorbed.drops << item;
        if (const auto extent = Extent::of(QFile::encodeName(item)))
            m_absorbed.copied.insert(item, *extent);
    }
}

bool JobStep::jobGoesOn() const
{
    return !m_jobs.empty() && m_jobs.back().item;
}

QList<IJT> JobStep::tickets() const
{
    QList<IJT> tickets;
    for (const Item &item : m_items)
        tickets << item.ticket;
    return tickets;
}

JobStep::Item &JobStep::addItem(Item::Kind kind, const QString &source, const FlowObject &destination, Take take)
{
    Item &item = m_items.emplace_back(Item{.kind = kind, .ticket = m_base, .source = source, .take = take});
    item.sourceOnDisk = QFile::encodeName(source);
    item.job = m_jobs.empty() ? nullptr : &m_jobs.back();
    if (kind == Item::New)
        item.ticket = m_base.isNull() ? IJT::createIJT(source, m_flowId, m_flowName) : m_base.createRelated();
    else if (item.job)
        item.job->item = &item;
    item.ticket.setOpenStep({});
    item.ticket.setLeftFlow(destination.isEndFolder());
    if (destination.is(ElementType::Checkpoint)) {
        item.ticket.setCheckpointEnterTime();
        item.ticket.setCheckpointLock({});
    }
    return item;
}

void JobStep::nameItem(Item &item, const QString &folder, const QString &name, const FlowObject &destination)
{
    const QString wanted = JobName::fileNameWithoutPrefix(name.isEmpty() ? fileNameOf(item.source) : name);
    // Names that are too long may differ only in what is cut off, such as a page number. So they get a checksum.
    QString fileName = JobName::fixupUnallowedSymbols(JobName::fitting(wanted));
    if (fileName != wanted)
        item.ticket.setOriginalName(wanted);
    const bool losesPrefix = item.ticket.hasLeftFlow() && destination.getFieldAsBool(XMLKey::STRIPUNIKNAME);
    item.isForNextFlow = losesPrefix && IFlowManager::instance()->takesJobsFrom(folder);
    if (item.isForNextFlow)
        fileName = visibleName(fileName);
    fileName = JobName::make(item.ticket.getJobId(), fileName);
    if (losesPrefix) {
        item.duplicates = StepWork::duplicateRule(destination.getFieldAsString(XMLKey::DUPLICATELOGIC), item.ticket.getJobId());
        // It was shortened with its prefix, so there is room for a version number and the "._" of a companion.
        fileName = JobName::fileNameWithoutPrefix(fileName);
        // Other changes only matter where another job has the name; see DeliveredJob.
        if (item.duplicates == StepWork::overwrite || item.isForNextFlow)
            fileName = JobName::withAccentsOf(item.ticket.getOriginalName(), fileName);
        if (item.isForNextFlow && (item.duplicates == StepWork::overwrite || item.duplicates == StepWork::addVersion))
            item.duplicates = StepWork::forNextFlow;
    }
    // An element without a folder has none at all, and the step refuses to go there.
    item.ticket.setActiveFileName(folder.isEmpty() ? QString() : QDir::cleanPath(folder) + u'/' + fileName);
}

// What the job is about to leave in a last folder is noted before the rename: nothing may lie there unknown. Of jobs whose names
// differ only in what an element has cut off, none may replace another. Where the disk keeps no notes, a checksum in the name
// tells these apart, however long that ago was.
void JobStep::noteDelivery(Item &item, const QString &file)
{
    // A result that takes the place of its own job overwrites, too.
    const bool mayReplace = item.duplicates == StepWork::overwrite;
    if (!item.ticket.hasLeftFlow() || (!mayReplace && !item.isForNextFlow))
        return;
    DeliveredJob job = DeliveredJob::of(item.ticket, file);
    if (!mayReplace)
        job = job.forNextFlow(item.ticket.getActiveFileName());
    if (job.writeTo(file))
        return;
    if (mayReplace && !job.wholeName.isEmpty()) {
        item.ticket.setActiveFileName(job.distinctPath(item.ticket.getActiveFileName()));
        job = DeliveredJob::of(item.ticket, file);
    }
    item.delivered = job.toText();
}

// That of the latest job, or of the first file that enters.
IJT &JobStep::decidingTicket()
{
    return m_jobs.empty() ? m_items.front().ticket : ticketOf(m_jobs.back());
}

bool JobStep::Item::takesJobItself() const
{
    return job && take == Take::Move && source == job->file();
}

bool JobStep::Item::takesPlaceOfJob() const
{
    return job && ticket.getActiveFileName() == job->file();
}

// Other files may stay in place, too: a script may have written its result where it is to go.
bool JobStep::Job::stays() const
{
    return item && item->staysInPlace() && (item->kind == Item::Kept || item->takesPlaceOfJob());
}

bool JobStep::commit(ILogInterface &log)
{
    if (m_gate && !m_gate->enter())
        return refuse(Failure::RunClosed);
    const Lease insideGate([this] {
        if (m_gate)
            m_gate->leave();
    });
    const bool hasJobs =
        m_jobs.empty() ? !m_items.empty() : std::ranges::all_of(m_jobs, [](const Job &job) { return bool(*job.claim); });
    if (!hasJobs)
        return refuse(Failure::Other);
    // One without an item ends here; its results are jobs of their own.
    for (Job &job : m_jobs) {
        job.ticket.setLeftFlow(true);
        job.ticket.setOpenStep({});
    }
    if (stage() && prepareDecision() && decide() && carryOut(log))
        return true;
    takeBack();
    return false;
}

// Makes the copies and lists what is to be renamed and removed. Nothing of the job moves yet.
bool JobStep::stage()
{
    // Nobody could tell afterwards whether something was added to the folder, so the whole step has to be tried again.
    if (m_listed && m_listed->entries == 0)
        return refuse(Failure::SourceChanged);
    m_step = {.originals = m_originals, .copied = m_absorbed.copied};
    // A job itself is moved last, or replaced last by its result: that can't always be undone.
    const auto comesFirst = [](const Item *item) { return !item->takesJobItself() && !item->takesPlaceOfJob(); };
    // What this step removes may have just been written into a file that stays.
    const bool removesOthers = !m_absorbed.drops.isEmpty() || m_jobs.size() > 1;
    std::vector<Item *> moving;
    for (Item &item : m_items) {
        // Until its connection is free, the job waits in its place, or a result of the same name does. A script may have sent the
        // job as a further one, too, and then that needs a file of its own.
        if (item.takesJobItself() && item.job->item && item.job->item->takesPlaceOfJob())
            item.take = Take::Copy;
        if (!item.staysInPlace())
            moving.push_back(&item);
        else if (removesOthers && !flush(item.ticket.getActiveFileName()))
            return false;
    }
    std::ranges::stable_partition(moving, comesFirst);
    if (!std::ranges::all_of(moving, [this](Item *item) { return stageItem(*item); }))
        return false;
    return dropWhatIsLeft();
}

bool JobStep::stageItem(Item &item)
{
    const QString folder = folderOf(item.ticket.getActiveFileName());
    std::optional<struct statx> folderStatus = statusOfFolder(folder);
    // A source that lay in the missing folder has gone with it.
    const bool comesFromElsewhere = folderOf(item.source) != folder;
    if (!folderStatus && comesFromElsewhere && FileManager::instance().bringBackSubfolder(item.ticket))
        folderStatus = statusOfFolder(folder);
    if (!folderStatus)
        return refuse(Failure::FolderUnreachable);
    if (item.takesPlaceOfJob())
        item.duplicates = StepWork::overwrite;
    if (item.kind == Item::New) {
        item.isClaimed = TicketStore::instance().claim(item.ticket.getJobId());
        if (!item.isClaimed)
            return refuse(Failure::Other);
    }
    const QByteArray companion = AppleDouble::getDotUnderScore(item.sourceOnDisk);
    if (companion.isEmpty() && platform::meansNoAnswer(errno)) // It may hold all data of the job.
        return refuse(Failure::FolderUnreachable);
    // A link to something beside it would lead nowhere afterwards: that may be removed with the run's folder, or get another name
    // in a watched one.
    const bool isResult = !m_base.isNull() && item.take == Take::Move && !item.takesJobItself();
    if (const QByteArray content = isResult ? contentBehindLink(item.sourceOnDisk) : QByteArray(); !content.isEmpty()) {
        item.sourceOnDisk = content;
        return stageCopy(item, companion);
    }
    if (item.take == Take::Move &&
        canBeRenamed(item.sourceOnDisk, folder, *folderStatus, item.job ? item.job->file() : QString()))
        return stageRename(item, QFile::decodeName(companion));
    return stageCopy(item, companion);
}

bool JobStep::stageRename(Item &item, const QString &companion)
{
    platform::inheritRights(item.source, item.ticket.getActiveFileName());
    if (!companion.isEmpty())
        platform::inheritRights(companion, item.ticket.getActiveFileName());
    noteDelivery(item, item.source);
    addPut(item, item.source, companion);
    const QString job = item.job ? item.job->file() : QString();
    const bool isPartOfJob = !job.isEmpty() && platform::isWithin(item.source, job);
    const bool onlyGetsItsPrefix = m_jobs.empty() && folderOf(item.source) == folderOf(item.ticket.getActiveFileName());
    if (isPartOfJob || onlyGetsItsPrefix)
        return true;
    // Somebody has just written this file, and what it was made from goes with this step or after it.
    m_bringsNewContent = true;
    return flush(item.source);
}

bool JobStep::flush(const QString &file)
{
    if (FileHandler::flush(file))
        return true;
    if (platform::meansNoSpace(errno))
        return refuse(Failure::NoSpace);
    if (platform::meansNoAnswer(errno))
        return refuse(Failure::FolderUnreachable);
    return refuseFile(file, errno);
}

// While the server has too much open, no file can be read, and that is no file's own fault.
bool JobStep::refuseFile(const QString &file, int error)
{
    if (error != EMFILE && error != ENFILE && error != ENOMEM)
        m_failedSource = file;
    return refuse(Failure::Other);
}

bool JobStep::stageCopy(Item &item, const QByteArray &companion)
{
    // It would stay there beside its copy, as if it still had to go on.
    if (item.takesJobItself() && platform::isClosed(folderOf(item.source)))
        return refuse(Failure::NoPermission);
    const QString target = item.ticket.getActiveFileName();
    const QString staged = StepWork::stagedPath(folderOf(target), item.ticket.getJobId());
    const QString stagedCompanion = companion.isEmpty() ? QString() : AppleDouble::companionOf(staged);
    const std::optional<Extent> before = Extent::of(item.sourceOnDisk);
    item.isStaged = true;
    m_bringsNewContent = true;
    if (!copyTo(item, item.sourceOnDisk, staged, before))
        return false;
    if (!companion.isEmpty() && !copyTo(item, companion, stagedCompanion, before))
        return false;
    // A share that was unmounted after the first look has let the copy land below its mount point.
    if (KnownMounts::isUnmounted(folderOf(target)))
        return refuse(Failure::FolderUnreachable);
    const std::optional<Extent> after = Extent::of(item.sourceOnDisk);
    const bool leadsNowhere = !before && !after && QFileInfo(item.source).isSymLink();
    const bool isMeasured = before && after;
    // Of unknown size, the source would later seem to have grown. So it would stay, and come twice.
    if (differ(before, after) || (!isMeasured && !leadsNowhere))
        return refuse(Failure::SourceChanged);
    noteDelivery(item, staged);
    addPut(item, staged, stagedCompanion);
    m_step.copied.insert(item.source, before.value_or(Extent()));
    if (item.take == Take::Move) {
        m_step.drops << item.source;
        if (!companion.isEmpty())
            m_step.drops << QFile::decodeName(companion);
    }
    return true;
}

bool JobStep::copyTo(const Item &item, const QByteArray &source, const QString &staged, const std::optional<Extent> &before)
{
    // A step that was killed may have left one.
    (void)FileHandler::remove(staged);
    // Otherwise one large file stops all flows.
    TreeCopy copy(TreeCopy::Leaves::RoomForFlows);
    if (copy.copy(source, staged))
        return true;
    log_debug("Failed to copy "_L1 + copy.problem(), "JobStep::commit");
    if (platform::meansNoSpace(copy.error()))
        return refuse(Failure::NoSpace);
    // Another machine has just replaced the file on its share.
    if (copy.error() == ESTALE)
        return refuse(Failure::SourceChanged);
    const QString original = QFile::decodeName(source);
    if (copy.hasTargetOrShareFailed() || FileHandler::isAway(staged) || FileHandler::isAway(original))
        return refuse(Failure::FolderUnreachable);
    if (differ(before, Extent::of(item.sourceOnDisk)))
        return refuse(Failure::SourceChanged);
    if (platform::lacksRightsIn(folderOf(staged)))
        return refuse(Failure::NoPermission);
    // The element can only tell that it could not move the job.
    if (!m_jobs.empty())
        Logging::instance().log({.type = LogType::Warning,
                                 .text = u"Failed to copy %1"_s,
                                 .argument = copy.problem(),
                                 .ticket = m_base.getJobId(),
                                 .flow = m_base.getFlowName()});
    return refuseFile(item.source, copy.error());
}

void JobStep::addPut(Item &item, const QString &from, const QString &companionFrom)
{
    const QString target = item.ticket.getActiveFileName();
    item.put = m_step.puts.size();
    m_step.puts << OpenStep::Put{from, target, item.duplicates, item.delivered};
    if (!companionFrom.isEmpty())
        m_step.puts << OpenStep::Put{companionFrom, AppleDouble::companionOf(target), StepWork::overwrite, {}};
}

// Has the jobs removed that neither go on nor stay where they are.
bool JobStep::dropEndedJobs()
{
    QSet<QString> renamed;
    for (const OpenStep::Put &put : std::as_const(m_step.puts))
        renamed << put.from;
    QStringList ended;
    for (const Job &job : m_jobs) {
        const QString present = job.file();
        if (present.isEmpty() || job.stays() || renamed.contains(present))
            continue;
        // Its parts go with it. There may be thousands.
        m_step.drops.removeIf([&](const QString &drop) { return platform::isWithin(drop, present); });
        ended << present;
        if (m_listed) {
            const std::optional<Extent> rest = extentWithoutPieces();
            if (!rest)
                return refuse(Failure::SourceChanged);
            m_step.copied.insert(present, *rest);
        }
        if (const QString companion = AppleDouble::getDotUnderScore(present); !companion.isEmpty())
            ended << companion;
    }
    m_step.drops << ended;
    return true;
}

bool JobStep::dropWhatIsLeft()
{
    if (!dropEndedJobs())
        return false;
    QStringList &drops = m_step.drops;
    // A part of a job that waits in its place for its connection goes on with that.
    QStringList staying;
    for (const Item &item : m_items)
        if (item.kind != Item::Kept && item.staysInPlace())
            staying << item.ticket.getActiveFileName() << AppleDouble::companionOf(item.ticket.getActiveFileName());
    const auto staysInPlace = [&](const QString &path) {
        return std::ranges::any_of(staying, [&](const QString &file) { return platform::isWithin(path, file); });
    };
    std::ranges::remove_copy_if(m_absorbed.drops, std::back_inserter(drops), staysInPlace);
    // What an earlier step could not remove is still to be removed.
    for (const Job &job : m_jobs) {
        const OpenStep earlier = StepWork::leftoversOf(job.claim->ticket().openStep());
        drops << earlier.drops;
        m_step.copied.insert(earlier.copied);
    }
    drops.removeDuplicates();
    // A result may take the place of the job, and a job may come back to where it was.
    QSet<QString> places;
    for (const OpenStep::Put &put : std::as_const(m_step.puts))
        places << put.to;
    drops.removeIf([&](const QString &drop) { return places.contains(drop); });
    return true;
}

// The most that the job folder may hold once the renames have taken their pieces out of it. Empty when one of them can't be
// measured now.
std::optional<Extent> JobStep::extentWithoutPieces() const
{
    Extent rest = *m_listed;
    const QString present = m_jobs.back().file();
    for (const OpenStep::Put &put : m_step.puts) {
        // What file managers leave doesn't count among the entries.
        if (!platform::isWithin(put.from, present) || isLeftByFileManager(fileNameOf(put.from).toStdString()))
            continue;
        const std::optional<Extent> piece = Extent::of(QFile::encodeName(put.from));
        if (!piece && !QFileInfo(put.from).isSymLink())
            return std::nullopt;
        // A link that leads nowhere can't be measured, but is one entry, too.
        rest.entries -= piece ? piece->entries : 1;
    }
    return rest;
}

// Also true when a job ends, and for several jobs.
bool JobStep::makesSomethingNew() const
{
    return m_bringsNewContent || m_items.size() != 1 || m_jobs.size() > 1;
}

// A start may repeat it: the job is under one of its two names.
bool JobStep::isLoneRename() const
{
    return !makesSomethingNew() && m_step.drops.isEmpty();
}

bool JobStep::mustFlush() const
{
    if (!isLoneRename())
        return true;
    const IJT &next = m_items.front().ticket;
    const IJT before = m_jobs.empty() ? IJT() : m_jobs.back().claim->ticket();
    // No folder reports a job that was taken in, so its ticket must tell where it is, whatever a power cut brings back. For the
    // others see IJT::needsFlush().
    return next.isTakenIn() || before.isTakenIn() || next.getState() == IJTState::EndedBadly || before.needsFlush();
}

// Puts on disk all that the decision counts on: the job's present name, and the tickets of the further jobs.
bool JobStep::prepareDecision()
{
    m_isFlushed = mustFlush();
    // Otherwise a power cut could bring back a source under an earlier name, which the decision does not remove.
    QStringList sources = m_absorbed.drops;
    if (makesSomethingNew())
        std::ranges::transform(m_jobs, std::back_inserter(sources), &Job::file);
    sources.removeAll(QString());
    // What lies on a share that is away is removed when that is back.
    sources.removeIf(FileHandler::isAway);
    QSet<QString> folders;
    for (const QString &source : std::as_const(sources))
        folders << folderOf(source);
    if (!std::ranges::all_of(folders, platform::flushFolder))
        return refuse(Failure::FolderUnreachable);
    const IJT &deciding = decidingTicket();
    for (Item &item : m_items) {
        const bool isFurtherJob = item.kind == Item::New && &item.ticket != &deciding;
        const QString file = item.put ? m_step.puts[*item.put].from : item.ticket.getActiveFileName();
        const platform::ItemMarks marks = platform::marksOf(file);
        item.ticket.setFileOwner(marks.owner);
        if (item.ticket.getOwner().isEmpty())
            item.ticket.setOwner(senderOf(item.ticket, item.isStaged ? platform::ownerOf(item.source) : marks.owner));
        item.ticket.setFileIdentity(marks.identity);
        if (item.put)
            m_step.puts[*item.put].identity = marks.identity;
        // One that has just arrived may be taken for a newcomer: it begins where it lies in either case.
        item.ticket.setNeedsFlush(m_isFlushed && item.ticket.getState() != IJTState::New);
        item.ticket.setMakerId(isFurtherJob ? deciding.getJobId() : QString());
        if (isFurtherJob && !TicketStore::instance().create(item.ticket, TicketStore::Flush::Yes))
            return refuse(Failure::NoSpace);
    }
    return !hasJobChanged() || refuse(Failure::SourceChanged);
}

// While copies were made, somebody had time to move or rename the job, or to change a folder that is taken apart. What stays then
// would come again.
bool JobStep::hasJobChanged() const
{
    const auto hasLeft = [](const Item &item) {
        return item.isStaged && item.takesJobItself() && FileHandler::presenceOf(item.source) == Presence::Gone;
    };
    if (!m_listed || std::ranges::none_of(m_items, &Item::isStaged))
        return std::ranges::any_of(m_items, hasLeft);
    const std::optional<Extent> now = Extent::of(QFile::encodeName(m_jobs.back().file()));
    return !now || differ(m_listed, now);
}

bool JobStep::decide()
{
    m_decider = decidingTicket();
    for (Job &job : m_jobs) {
        if (&job != &m_jobs.back())
            m_step.tickets << QString::fromUtf8(ticketOf(job).toXml());
    }
    m_decider.setOpenStep(m_step);
    TicketStore &store = TicketStore::instance();
    const auto flush = flushIf(m_isFlushed);
    const bool isWritten = !m_jobs.empty() ? store.write(m_decider, flush) : store.create(m_decider, flush);
    if (!isWritten)
        return refuse(Failure::NoSpace);
    return true;
}

bool JobStep::carryOut(ILogInterface &log)
{
    const auto flush = m_isFlushed ? StepWork::Flush::Targets : StepWork::Flush::Nothing;
    // Empty when the renames can be neither completed nor undone now.
    std::optional<Failure> failure = Failure::NoSpace;
    if (enterOriginals())
        failure = StepWork::rename(m_step, flush, log);
    if (!failure) {
        leaveOpen();
        return true;
    }
    if (*failure != Failure::None) {
        for (qsizetype i = 0; i < m_originals.size(); ++i)
            m_lists[i]->removeFile(m_originals[i].entry);
        return refuse(*failure);
    }
    // Where a name was taken, the job has got another one. Only then is it set, since that also forgets the job's home folder.
    for (Item &item : m_items) {
        if (!item.put || item.ticket.getActiveFileName() == m_step.puts[*item.put].to)
            continue;
        item.ticket.setActiveFileName(m_step.puts[*item.put].to);
        const bool isFurtherJob = item.kind == Item::New && &item.ticket != &decidingTicket();
        if (isFurtherJob && !TicketStore::instance().write(item.ticket, TicketStore::Flush::No))
            reportUnsaved(item.ticket);
    }
    for (Job &job : m_jobs) {
        const IJT &ticket = ticketOf(job);
        // close() writes the one that carries the decision.
        if (&job == &m_jobs.back())
            continue;
        if (!job.claim->save(ticket))
            reportUnsaved(ticket);
        else if (ticket.isFinished())
            TicketStore::instance().finish(ticket.getJobId());
    }
    close(StepWork::remove(m_step, log));
    for (const Item &item : m_items) {
        noteArrival(item);
        handOver(item);
    }
    return true;
}

// From now on FileManager has the claims. The caller goes on as if the step were done.
void JobStep::leaveOpen()
{
    JobClaim decider(m_decider.getJobId(), m_decider);
    std::vector<JobClaim> furtherJobs;
    const auto handOver = [&](const QString &jobId) {
        if (jobId != decider.m_jobId)
            furtherJobs.push_back(JobClaim(jobId, {}));
    };
    for (const Item &item : m_items) {
        noteArrival(item);
        if (item.isClaimed)
            handOver(item.ticket.getJobId());
    }
    for (Job &job : m_jobs) {
        job.claim->m_ticket = ticketOf(job);
        decider.m_reached << std::exchange(job.claim->m_reached, {});
        handOver(std::exchange(job.claim->m_jobId, {}));
    }
    FileManager::instance().finishStep(std::move(decider), std::move(furtherJobs));
}

// This comes before the job appears: an original that is not in its list would become a job again and again.
bool JobStep::enterOriginals() const
{
    for (qsizetype i = 0; i < m_originals.size(); ++i) {
        const OpenStep::Original &original = m_originals[i];
        if (!m_lists[i]->addFile(original.entry, original.modified, original.size, original.fingerprint))
            return false;
    }
    return std::ranges::all_of(m_lists, [](const auto &list) { return FileHandler::flush(list->getFile()); });
}

// Takes the decision out of the ticket; `rest` is what could not be removed.
void JobStep::close(const OpenStep &rest)
{
    IJT &deciding = decidingTicket();
    const bool hasOtherName = deciding.getActiveFileName() != m_decider.getActiveFileName();
    deciding.setOpenStep(rest);
    m_decider = deciding;
    // What a finished job has done may stay in its ticket: no start repeats that.
    TicketStore &store = TicketStore::instance();
    const bool couldBeRepeated = !m_decider.isFinished() && !m_step.isEmpty();
    const bool mustNotBeRepeated = couldBeRepeated && !isLoneRename();
    bool isSaved = true;
    if (hasOtherName || mustNotBeRepeated)
        isSaved = store.write(m_decider, flushIf(mustNotBeRepeated));
    else if (couldBeRepeated)
        isSaved = store.noteStepDone(m_decider);
    if (!isSaved)
        reportUnsaved(m_decider);
    if (m_decider.isFinished())
        store.finish(m_decider.getJobId());
    if (!m_jobs.empty())
        m_jobs.back().claim->m_ticket = m_decider;
}

// Folders are told of what has reached them when the claim on its job ends. What a script has made beside its jobs has none, and
// goes with the latest of them.
void JobStep::noteArrival(const Item &item)
{
    if (m_jobs.empty() || item.kind == Item::Kept)
        return;
    const Job &job = item.job ? *item.job : m_jobs.back();
    // A job that was taken in, or comes back from there, has not arrived anywhere.
    const bool isTakenIn = job.ticket.isTakenIn() || item.ticket.isTakenIn();
    if (!isTakenIn || item.ticket.getHomePath() != job.ticket.getHomePath())
        job.claim->m_reached << item.ticket.getActiveFileName();
}

void JobStep::handOver(const Item &item)
{
    if (!item.isClaimed)
        return;
    if (item.ticket.hasLeftFlow() && item.ticket.getJobId() != m_decider.getJobId())
        TicketStore::instance().finish(item.ticket.getJobId());
    TicketStore::instance().release(item.ticket.getJobId());
}

// The decision is withdrawn first. If that fails, the copies stay, and the next start completes the step unless this server has
// repeated it.
void JobStep::takeBack()
{
    TicketStore &store = TicketStore::instance();
    const bool isWithdrawn = m_decider.isNull() || withdraw();
    if (!isWithdrawn)
        reportUnsaved(m_decider);
    for (Item &item : m_items) {
        const QString jobId = item.ticket.getJobId();
        if (isWithdrawn && item.isStaged)
            StepWork::removeStaged(StepWork::stagedPath(folderOf(item.ticket.getActiveFileName()), jobId));
        // withdraw() has settled that of the decider.
        if (isWithdrawn && item.isClaimed && jobId != m_decider.getJobId())
            store.remove(jobId);
        if (item.isClaimed)
            store.release(jobId);
    }
}

bool JobStep::withdraw()
{
    TicketStore &store = TicketStore::instance();
    JobClaim *const claim = m_jobs.empty() ? nullptr : m_jobs.back().claim;
    if (!claim || claim->ticket().isNull()) {
        store.remove(m_decider.getJobId());
        return true;
    }
    IJT ticket = claim->ticket();
    // It is unchanged when the decision could not be written, as on a full disk. That must not fail a second time.
    const bool isUnchanged = store.find(ticket.getJobId()).value_or(IJT()).toXml() == ticket.toXml();
    StepWork::forgetWhatIsDone(ticket);
    const bool isWithdrawn = isUnchanged || store.write(ticket, flushIf(m_isFlushed));
    // Otherwise the job would seem to have been moved back by hand, and begin anew where it lies.
    if (!isWithdrawn)
        store.keepInMemory(ticket);
    claim->m_ticket = ticket;
    return isWithdrawn;
}

bool JobStep::refuse(Failure failure)
{
    m_failure = failure;
    return false;
}

} // namespace ZECore
