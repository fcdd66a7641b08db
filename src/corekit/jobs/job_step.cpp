#include "corekit/jobs/job_step.h"

#include "corekit/base/lease.h"
#include "corekit/files/archive.h"
#include "corekit/files/file_handler.h"
#include "corekit/jobs/job_claim.h"
#include "corekit/jobs/open_step.h"
#include "corekit/jobs/step_gate.h"
#include "corekit/jobs/ticket_store.h"

#include <QDir>
#include <QFile>
#include <QFileInfo>

#include <sys/stat.h>

namespace ZECore {

namespace {

bool onOneVolume(const QString &path, const QString &folder)
{
    struct stat one, other;
    return ::lstat(QFile::encodeName(path), &one) == 0 && ::stat(QFile::encodeName(folder), &other) == 0 &&
           one.st_dev == other.st_dev;
}

QString stagedPath(const IJT &ticket)
{
    return QFileInfo(ticket.getActiveFileName()).path() + QStringLiteral("/.") + ticket.getJobId() + QStringLiteral(".part");
}

bool isWithin(const QString &path, const QString &fileOrFolder)
{
    return path == fileOrFolder || path.startsWith(fileOrFolder + u'/');
}

} // namespace

JobStep::JobStep(JobClaim &claim) : claim_(&claim), base_(claim.ticket()) {}
JobStep::JobStep(JobClaim &claim, const IJT &base, std::shared_ptr<StepGate> gate)
    : claim_(&claim), gate_(std::move(gate)), base_(base)
{
}
JobStep::JobStep(const QString &flowId, const QString &flowName) : flowId_(flowId), flowName_(flowName) {}
void JobStep::setTicket(const IJT &ticket)
{
    base_ = ticket;
}

JobStep::Item &JobStep::addItem(Item::Kind kind, const QString &source, const QString &folder, const QString &name,
                                const FlowObject &destination)
{
    Item &item = items_.emplace_back();
    item.kind = kind;
    item.source = source;
    if (kind == Item::New) {
        item.ticket = base_.isNull() ? IJT::createIJT(source, flowId_, flowName_) : base_.createRelated();
    } else {
        item.ticket = base_;
    }
    item.ticket.setOpenStep({});
    item.ticket.setLeftFlow(!destination.isNull() && destination.isEndFolder());
    if (kind == Item::Kept)
        return item;
    const QString wanted = JobName::fileNameWithoutPrefix(name.isEmpty() ? QFileInfo(source).fileName() : name);
    const bool strip = item.ticket.hasLeftFlow() && destination.getFieldAsBool(QStringLiteral("StripUnikName"));
    if (strip) {
        item.duplicates = destination.getFieldAsString(QStringLiteral("DuplicateLogic"));
        if (item.duplicates.isEmpty())
            item.duplicates = QStringLiteral("Overwrite");
        if (item.duplicates == u"Keep unique name")
            item.duplicates += u':' + item.ticket.getJobId();
    }
    const QString jobName = strip ? JobName::fixupUnallowedSymbols(wanted) : JobName::make(item.ticket.getJobId(), wanted);
    item.ticket.setActiveFileName(folder.isEmpty() ? QString() : QDir::cleanPath(folder) + u'/' + jobName);
    return item;
}

IJT &JobStep::keepJob()
{
    return addItem(Item::Kept, {}, {}, {}, {}).ticket;
}

IJT &JobStep::putJob(const QString &source, const QString &folder, const QString &name, const FlowObject &destination, Take take)
{
    Item &item = addItem(Item::Put, source, folder, name, destination);
    item.take = take;
    return item.ticket;
}

IJT &JobStep::putNewJob(const QString &source, const QString &folder, const QString &name, Take take,
                        const FlowObject &destination)
{
    Item &item = addItem(Item::New, source, folder, name, destination);
    item.take = take;
    return item.ticket;
}

void JobStep::takeOriginal(std::shared_ptr<LeaveOriginalsList> list, const QString &entry, const QDateTime &modified, qint64 size)
{
    originals_ << OpenStep::Original{list->getFile(), list->getBackingFolderPath(), entry, modified, size};
    lists_ << std::move(list);
}

bool JobStep::refuse(Failure failure)
{
    failure_ = failure;
    return false;
}

bool JobStep::commit(ILogInterface &log)
{
    failure_ = Failure::None;
    if (gate_ && !gate_->enter())
        return refuse(Failure::RunClosed);
    const Lease inside([this] {
        if (gate_)
            gate_->leave();
    });
    if ((claim_ && !*claim_) || (!claim_ && items_.empty()))
        return refuse(Failure::Other);
    OpenStep step;
    if (stage(step) && decide(step) && carryOut(step, log))
        return true;
    takeBack();
    return false;
}

// Nothing of the job moves here: copies get hidden names, and tickets of new jobs are written ahead of their files.
bool JobStep::stage(OpenStep &step)
{
    const QString present = claim_ ? claim_->ticket().getActiveFileName() : QString();
    const auto isAtHome = [&](const Item &item) { return !present.isEmpty() && item.ticket.getActiveFileName() == present; };
    for (const bool last : {false, true}) { // what takes the job's own place comes last: nothing can fail any more
        for (Item &item : items_)
            if (isAtHome(item) == last && !item.staysInPlace() && !stageItem(item, step))
                return false;
    }
    const bool stays = std::any_of(items_.begin(), items_.end(), [](const Item &item) { return item.staysInPlace(); });
    const bool moves =
        std::any_of(step.puts.begin(), step.puts.end(), [&](const OpenStep::Put &put) { return put.from == present; });
    if (!present.isEmpty() && !stays) {
        if (!moves)
            step.drops << present;
        const QString companion = AppleDouble::getDotUnderScore(present);
        if (!moves && !companion.isEmpty())
            step.drops << companion;
    }
    if (claim_) { // what an earlier step could not remove is still to be removed
        for (const QString &drop : claim_->ticket().openStep().drops)
            if (!step.drops.contains(drop) && StepWork::isLeftover(drop))
                step.drops << drop;
    }
    step.drops.removeDuplicates();
    for (const OpenStep::Put &put : std::as_const(step.puts))
        step.drops.removeAll(put.to); // a result takes the place of the job, or the job comes back to where it was
    step.originals = originals_;
    return true;
}

bool JobStep::stageItem(Item &item, OpenStep &step)
{
    const QString target = item.ticket.getActiveFileName();
    const QString folder = QFileInfo(target).path();
    if (target.isEmpty() || FileHandler::isAway(target))
        return refuse(Failure::FolderUnreachable);
    if (claim_ && target == claim_->ticket().getActiveFileName())
        item.duplicates = QStringLiteral("Overwrite");
    const bool sameVolume = onOneVolume(item.source, folder);
    const bool isWrittenWithStep = !claim_ && &item == &items_.front() && item.take == Take::Move && sameVolume;
    if (item.kind == Item::New && (!TicketStore::instance().claim(item.ticket.getJobId()) ||
                                   (!isWrittenWithStep && !TicketStore::instance().write(item.ticket))))
        return refuse(Failure::Other);
    const bool isCopied = item.isStaged = item.take == Take::Copy || !sameVolume;
    const QString companion = AppleDouble::getDotUnderScore(item.source);
    const QString from = isCopied ? stagedPath(item.ticket) : item.source;
    const QString companionFrom = isCopied ? AppleDouble::companionOf(from) : companion;
    if (isCopied && (!stageCopy(item.source, from) || (!companion.isEmpty() && !stageCopy(companion, companionFrom))))
        return false;
    // A result that somebody has just written: the job it was made from goes with this step.
    const bool isResult =
        claim_ && item.take == Take::Move && sameVolume && !isWithin(item.source, claim_->ticket().getActiveFileName());
    if (isResult && !FileHandler::flush(item.source))
        return refuse(Failure::Other);
    item.put = step.puts.size();
    step.puts << OpenStep::Put{from, target, item.duplicates};
    if (!companion.isEmpty())
        step.puts << OpenStep::Put{companionFrom, AppleDouble::companionOf(target),
                                   QString::fromLatin1(item.duplicates.isEmpty() ? "" : "Overwrite")};
    if (item.take == Take::Move && isCopied)
        step.drops += companion.isEmpty() ? QStringList{item.source} : QStringList{item.source, companion};
    return true;
}

bool JobStep::stageCopy(const QString &source, const QString &staged)
{
    (void)FileHandler::remove(staged); // of a step that was killed
    if (FileHandler::copy(source, staged))
        return true;
    const QString folder = QFileInfo(staged).path();
    const auto space = FileHandler::getFreeSpace(folder);
    const bool isFull = space && qint64(*space) < FileHandler::getByteCount(source);
    return refuse(isFull ? Failure::NoSpace : !QFileInfo(folder).isWritable() ? Failure::NoPermission : Failure::Other);
}

// One ticket carries the step: the job's own, or that of the first file that enters.
bool JobStep::decide(OpenStep &step)
{
    const auto own = std::find_if(items_.begin(), items_.end(), [](const Item &item) { return item.kind != Item::New; });
    if (own != items_.end()) {
        decider_ = own->ticket;
    } else if (claim_) { // the job ends here; its results are jobs of their own
        decider_ = base_;
        decider_.setLeftFlow(true);
    } else {
        decider_ = items_.front().ticket;
    }
    decider_.setOpenStep(step);
    return TicketStore::instance().write(decider_) || refuse(Failure::NoSpace);
}

bool JobStep::carryOut(OpenStep &step, ILogInterface &log)
{
    const Failure failure = enterOriginals() ? StepWork::rename(step, &log) : Failure::NoSpace;
    if (failure != Failure::None) {
        for (qsizetype i = 0; i < originals_.size(); ++i)
            lists_[i]->removeFile(originals_[i].entry);
        return refuse(failure);
    }
    OpenStep rest;
    rest.drops = StepWork::remove(step.drops, &log);

    for (Item &item : items_) {
        if (item.put >= 0)
            item.ticket.setActiveFileName(step.puts[item.put].to); // a taken name may have become another
        settle(item, rest);
    }
    if (claim_ && decider_.hasLeftFlow() && claim_->ticket().getJobId() == decider_.getJobId()) {
        decider_.setOpenStep(rest);
        claim_->held_->ticket = decider_;
        if (rest.isEmpty())
            TicketStore::instance().finish(decider_);
    }
    return true;
}

// Before the job appears: an original that is not in its list would become a job again and again.
bool JobStep::enterOriginals() const
{
    for (qsizetype i = 0; i < originals_.size(); ++i)
        if (!lists_[i]->addFile(originals_[i].entry, originals_[i].modified, originals_[i].size))
            return false;
    return true;
}

void JobStep::settle(Item &item, const OpenStep &rest)
{
    TicketStore &store = TicketStore::instance();
    const bool isDecider = item.ticket.getJobId() == decider_.getJobId();
    if (isDecider) {
        const bool renamed = item.ticket.getActiveFileName() != decider_.getActiveFileName();
        const bool hadDrops = !decider_.openStep().drops.isEmpty(); // a start would remove what has come there since
        item.ticket.setOpenStep(rest);
        decider_ = item.ticket;
        if ((renamed || hadDrops) && !store.write(decider_))
            log_assert(QStringLiteral("Job ticket can't be saved: ") + decider_.getJobId(), "JobStep::settle");
    }
    if (claim_ && item.kind != Item::Kept)
        claim_->held_->reached << item.ticket.getActiveFileName();
    if (claim_ && item.kind != Item::New)
        claim_->held_->ticket = item.ticket;
    if (item.kind == Item::New) {
        if (item.ticket.hasLeftFlow() && !(isDecider && !rest.isEmpty()))
            store.finish(item.ticket);
        store.release(item.ticket.getJobId());
    }
}

// The decision goes first: a start that found it without the copies would take them for delivered, and remove the job.
void JobStep::takeBack()
{
    TicketStore &store = TicketStore::instance();
    const bool hadTicket = claim_ && !claim_->ticket().isNull();
    const bool isWithdrawn = decider_.isNull() || !hadTicket || store.write(claim_->ticket());
    if (!isWithdrawn)
        log_assert(QStringLiteral("Job ticket can't be saved: ") + claim_->ticket().getJobId(), "JobStep::commit");
    if (!decider_.isNull() && !hadTicket)
        store.remove(decider_.getJobId());
    for (const Item &item : items_) {
        if (isWithdrawn && item.isStaged)
            removeStaged(item.ticket);
        if (isWithdrawn && item.kind == Item::New)
            store.remove(item.ticket.getJobId());
        if (item.kind == Item::New)
            store.release(item.ticket.getJobId());
    }
}

bool JobStep::jobGoesOn() const
{
    return std::any_of(items_.begin(), items_.end(), [](const Item &item) { return item.kind != Item::New; });
}

void JobStep::removeStaged(const IJT &ticket)
{
    const QString staged = stagedPath(ticket);
    (void)FileHandler::remove(staged);
    (void)FileHandler::remove(AppleDouble::companionOf(staged));
}

QList<IJT> JobStep::tickets() const
{
    QList<IJT> tickets;
    for (const Item &item : items_)
        tickets << item.ticket;
    return tickets;
}

} // namespace ZECore
