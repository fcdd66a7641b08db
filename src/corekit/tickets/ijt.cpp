/*
 * Keeps the state of one job in an IJTData block that copies of a ticket share: const methods read
 * the shared block, and the first access from a non-const method gives the ticket a block of its
 * own. A job's ticket begins in createIJT() or createRelated(), which draw numbers from
 * CountManager. setActiveFileName() and setNextAction() then carry it along, while keepHomeOf()
 * and updatePath() correct the paths it stores. setNextAction() reads the job's path and the
 * number of the action it replaces, so a new path has to be set before it.
 */
#include "corekit/tickets/ijt.h"

#include "corekit/base/time_text.h"
#include "corekit/files/moved_data.h"
#include "corekit/files/path_text.h"
#include "corekit/tickets/count_manager.h"
#include "corekit/tickets/ijt_data.h"
#include "env/xml_key.h"
#include "env/xml_values.h"

#include <cmath>

#include <zlib.h>

using namespace Qt::StringLiterals;

namespace ZECore {

namespace {

// The upper limit for the history; addOccurrence() drops the oldest entry beyond it.
constexpr int historyLength = 200;

} // namespace

// Searches the list from the front. A missing name and an empty value look the same to the caller.
QString IJTAction::getProperty(const QString &name) const
{
    for (const auto &[key, value] : m_properties) {
        if (key == name)
            return value;
    }
    return {};
}

// Replaces a value in its place, so a name occurs once and the order stays that of the first
// setting. writeAction() writes the attributes in this order.
void IJTAction::setProperty(const QString &name, const QString &value)
{
    for (auto &[key, old] : m_properties) {
        if (key == name) {
            old = value;
            return;
        }
    }
    m_properties.emplace_back(name, value);
}

QString IJTAction::sourceId() const
{
    return getProperty(XMLKey::SOURCEOBJECT);
}

QString IJTAction::elementId() const
{
    return getProperty(XMLKey::OBJECTID);
}

// 0 for a null action or an "Id" that is no number, so the first action made by setNextAction()
// gets number 1.
int IJTAction::number() const
{
    return getProperty(XMLKey::ID_).toInt();
}

// The special members are defined here because the header only declares IJTData, and
// QSharedDataPointer needs the complete type to copy or delete it.
IJT::IJT() : m_data(new IJTData) {}
IJT::IJT(const IJT &) = default;
// The source is left without a data block, so it may only be assigned to or destroyed afterwards.
IJT::IJT(IJT &&) noexcept = default;
IJT &IJT::operator=(const IJT &) = default;
IJT &IJT::operator=(IJT &&) noexcept = default;
IJT::~IJT() = default;

IJT IJT::createEmptyIJT()
{
    return {};
}

// Each call uses up a prefix and an arrival stamp, even when the ticket is thrown away. The job
// founds its own family: its family id is its own id, and createRelated() passes that on.
IJT IJT::createIJT(const QString &path, const QString &flowId, const QString &flowName)
{
    IJT ticket;
    ticket.m_data->id = CountManager::instance().getNextPrefix();
    ticket.m_data->familyId = ticket.m_data->id;
    ticket.m_data->arrivalStamp = CountManager::instance().getNextArrivalStamp();
    ticket.setFlowInfo(flowId, flowName);
    ticket.setActiveFileName(path);
    return ticket;
}

// The copy shares this ticket's block until its id is set, which detaches it; this job stays as it
// was. Family, arrival stamp, path, action and history are carried over.
IJT IJT::createRelated() const
{
    IJT ticket = *this;
    ticket.m_data->id = CountManager::instance().getNextPrefix();
    // An open step names files that this job still has to move or drop. If the copy kept it, the
    // same work would stand in two tickets.
    ticket.m_data->step = {};
    ticket.m_data->leftFlow = false;
    return ticket;
}

// The id alone decides. fromXml() refuses a text without one, so a ticket that was read is not
// null.
bool IJT::isNull() const
{
    return m_data->id.isEmpty();
}

QString IJT::getJobId() const
{
    return m_data->id;
}

QString IJT::getFamilyID() const
{
    return m_data->familyId;
}

IJTState IJT::getState() const
{
    return m_data->state;
}

void IJT::setFamilyID(const QString &id)
{
    m_data->familyId = id;
}

void IJT::setState(IJTState state)
{
    m_data->state = state;
}

QString IJT::getFlowId() const
{
    return m_data->flowId;
}

QString IJT::getFlowName() const
{
    return m_data->flowName;
}

QString IJT::getActiveFileName() const
{
    return m_data->activeFileName;
}

QString IJT::getActiveFileNameTime() const
{
    return m_data->activeFileNameTime;
}

// Joins the home folder with the present name of the file: with home folder "/in" and the file at
// "/work/a.pdf" it gives "/in/a.pdf". A file that was renamed while away therefore shows its new
// name.
QString IJT::getHomePath() const
{
    return isTakenIn() ? m_data->homeFolder + u'/' + fileNameOf(m_data->activeFileName) : m_data->activeFileName;
}

bool IJT::isTakenIn() const
{
    return !m_data->homeFolder.isEmpty();
}

// Call it after setActiveFileName(), which clears the home folder and sets the time to now; the
// other way round, both would be lost again.
void IJT::keepHomeOf(const IJT &before)
{
    // Starting from the home path and not the active one keeps the first home over several moves.
    // From "/in/a.pdf" to "/work/a.pdf" and on to "/tmp/a.pdf", it remains "/in".
    const QString home = folderOf(before.getHomePath());
    // Once the file is back in its home folder the field is emptied, and isTakenIn() becomes
    // false.
    m_data->homeFolder = home == folderOf(m_data->activeFileName) ? QString() : home;
    m_data->activeFileNameTime = before.m_data->activeFileNameTime;
}

QString IJT::getFileIdentity() const
{
    return m_data->fileIdentity;
}

void IJT::setFileIdentity(const QString &identity)
{
    m_data->fileIdentity = identity;
}

QString IJT::getFileOwner() const
{
    return m_data->fileOwner;
}

void IJT::setFileOwner(const QString &owner)
{
    m_data->fileOwner = owner;
}

QString IJT::getOwner() const
{
    return m_data->owner;
}

void IJT::setOwner(const QString &owner)
{
    m_data->owner = owner;
}

void IJT::setFlowInfo(const QString &id, const QString &name)
{
    m_data->flowId = id;
    m_data->flowName = name;
}

// Counts as a fresh arrival even if the path is the same: the time starts anew, the home folder is
// forgotten and results are counted from 0. updatePath() changes paths without any of this.
void IJT::setActiveFileName(const QString &path)
{
    m_data->activeFileName = path;
    m_data->activeFileNameTime = ticketTime();
    m_data->homeFolder.clear();
    m_data->resultCount = 0;
}

IJTAction IJT::getActiveAction() const
{
    return m_data->action;
}

void IJT::setActiveAction(const IJTAction &action)
{
    m_data->action = action;
}

QString IJT::getActiveActionType() const
{
    return m_data->action.getProperty(XMLKey::TYPE);
}

void IJT::setNextAction(const QString &sourceId, const QString &destinationId, const QString &type)
{
    // Must be read before the action is replaced. After number 3 comes 4.
    const int last = m_data->action.number();
    // Starting from an empty action leaves behind what belonged to the old one, such as its
    // "Info".
    IJTAction action;
    action.setProperty(XMLKey::ID_, QString::number(last + 1));
    action.setProperty(XMLKey::TYPE, type);
    action.setProperty(XMLKey::SOURCEOBJECT, sourceId);
    action.setProperty(XMLKey::OBJECTID, destinationId);
    // The home path, since the active one may be a place where the file lies only for a time.
    action.setProperty(XMLKey::SOURCEFILENAME, getHomePath());
    action.setProperty(XMLKey::HOLD, XMLValues::NO);
    m_data->action = action;
}

// On a null action this adds a property, after which the action is no longer null and toXml()
// writes it.
void IJT::setHold(bool hold)
{
    m_data->action.setProperty(XMLKey::HOLD, hold ? XMLValues::YES : XMLValues::NO);
}

// A missing property or any other text counts as not held.
bool IJT::isHeld() const
{
    return m_data->action.getProperty(XMLKey::HOLD) == XMLValues::YES;
}

QString IJT::getCopiedForConnection() const
{
    return m_data->copiedForConnection;
}

QString IJT::getDeletionCheckTime() const
{
    return m_data->deletionCheckTime;
}

void IJT::setDeletionCheckTime(const QString &time)
{
    m_data->deletionCheckTime = time;
}

QString IJT::getHiddenMark() const
{
    return m_data->hiddenMark;
}

QString IJT::getLocationPath() const
{
    return m_data->locationPath;
}

QString IJT::getOriginalPath() const
{
    return m_data->originalPath;
}

void IJT::setCopiedForConnection(const QString &id)
{
    m_data->copiedForConnection = id;
}

void IJT::setHiddenMark(const QString &mark)
{
    m_data->hiddenMark = mark;
}

// Brings the path into one form, with a leading slash and none at the end: "a//b/" becomes "/a/b".
// A ".." is dropped without taking its parent along, so "a/../b" gives "/a/b" too. An empty path
// stays empty, but "/" stays "/".
void IJT::setLocationPath(const QString &path)
{
    QStringList components = path.split(u'/', Qt::SkipEmptyParts);
    components.removeIf([](const QString &name) { return name == u"." || name == u".."; });
    m_data->locationPath = path.isEmpty() ? QString() : u'/' + components.join(u'/');
}

void IJT::setOriginalPath(const QString &path)
{
    m_data->originalPath = path;
}

quint32 IJT::getPart() const
{
    return m_data->part;
}

void IJT::setPart(quint32 part)
{
    m_data->part = part;
}

// Continues the checksum from its present value, so a part taken out of a part depends on both
// places and on their order. An empty place changes nothing; fromXml() relies on that for tickets
// that have no part.
void IJT::addPartPlace(const QString &place)
{
    const QByteArray bytes = place.toUtf8();
    m_data->part = quint32(::crc32(m_data->part, reinterpret_cast<const Bytef *>(bytes.constData()), uInt(bytes.size())));
}

QString IJT::getOriginalName() const
{
    return m_data->originalName;
}

void IJT::setOriginalName(const QString &name)
{
    m_data->originalName = name;
}

QString IJT::getJobState() const
{
    return m_data->jobState;
}

QString IJT::getCheckpointEnterTime() const
{
    return m_data->checkpointEnterTime;
}

QString IJT::getCheckpointLock() const
{
    return m_data->checkpointLock;
}

QDateTime IJT::getJobStateTime() const
{
    return fromTicketTime(m_data->jobStateTime);
}

// Restarts the time even when the state is the same. Use enterJobState() where a repeated state
// should keep its time.
void IJT::setJobState(const QString &state)
{
    m_data->jobState = state;
    m_data->jobStateTime = ticketTime();
}

std::pair<QString, QDateTime> IJT::enterJobState(const QString &state)
{
    // Read before setJobState() overwrites both values.
    const std::pair former(getJobState(), getJobStateTime());
    // The state and its time stay as they are, and the empty pair tells the caller that no state
    // has ended. For a job's first state the returned name is empty as well.
    if (state.isEmpty() || state == former.first)
        return {};
    setJobState(state);
    return former;
}

void IJT::setCheckpointEnterTime()
{
    m_data->checkpointEnterTime = ticketTime();
}

void IJT::setCheckpointLock(const QString &lock)
{
    m_data->checkpointLock = lock;
}

std::pair<QString, QString> IJT::getTimeStamp() const
{
    return {m_data->stamp, m_data->stampFolder};
}

int IJT::getPriority() const
{
    return m_data->priority;
}

quint64 IJT::getArrivalStamp() const
{
    return m_data->arrivalStamp;
}

void IJT::setTimeStamp(const QString &stamp, const QString &folder)
{
    m_data->stamp = stamp;
    m_data->stampFolder = folder;
}

void IJT::setPriority(double priority)
{
    using Limits = std::numeric_limits<int>;
    // Converting NaN or a number outside the range of int is undefined, so both cases are settled
    // before rounding: NaN gives 0, 3e9 gives 2147483647, and 2.6 gives 3.
    m_data->priority = std::isnan(priority) ? 0 : qRound(std::clamp<double>(priority, Limits::min(), Limits::max()));
}

void IJT::setArrivalStamp(quint64 stamp)
{
    m_data->arrivalStamp = stamp;
}

int IJT::getResultCount() const
{
    return m_data->resultCount;
}

void IJT::setResultCount(int count)
{
    m_data->resultCount = count;
}

std::optional<IJFSubmitInfo> IJT::getSubmitInfo() const
{
    return m_data->submitInfo;
}

bool IJT::failedOnce() const
{
    return m_data->failedOnce;
}

void IJT::setSubmitInfo(const IJFSubmitInfo &info)
{
    m_data->submitInfo = info;
}

void IJT::setFailedOnce(bool failed)
{
    m_data->failedOnce = failed;
}

QList<EmailInfo> IJT::getEmailList() const
{
    return m_data->emails;
}

void IJT::addEmailInfo(const QList<EmailInfo> &emails)
{
    m_data->emails += emails;
}

void IJT::setEmailList(const QList<EmailInfo> &emails)
{
    m_data->emails = emails;
}

// An unknown tag gives an empty text; getPrivateDataTags() can tell it from a tag with an empty
// value.
QString IJT::getPrivateData(const QString &tag) const
{
    for (const auto &[key, value] : m_data->privateData) {
        if (key == tag)
            return value;
    }
    return {};
}

QStringList IJT::getPrivateDataTags() const
{
    QStringList tags;
    for (const auto &entry : m_data->privateData)
        tags << entry.first;
    return tags;
}

// A known tag keeps its place in the list. An empty value doesn't remove the tag.
void IJT::setPrivateData(const QString &tag, const QString &value)
{
    for (auto &[key, old] : m_data->privateData) {
        if (key == tag) {
            old = value;
            return;
        }
    }
    m_data->privateData.emplace_back(tag, value);
}

QList<DatasetEntry> IJT::getDatasets() const
{
    return m_data->datasets;
}

// Unlike private data, a replaced dataset moves to the end of the list.
void IJT::setDataset(const DatasetEntry &entry)
{
    m_data->datasets.removeIf([&](const DatasetEntry &old) { return old.name == entry.name; });
    m_data->datasets << entry;
}

// An entry that brings its own time keeps it; otherwise it gets the present one.
void IJT::addOccurrence(const OccurrenceFullInfo &occurrence)
{
    m_data->occurrences << occurrence;
    if (m_data->occurrences.last().time.isEmpty())
        m_data->occurrences.last().time = ticketTime();
    // Each call adds one entry and removes at most one: the 201st pushes out the first.
    if (m_data->occurrences.size() > historyLength)
        m_data->occurrences.removeFirst();
}

// When the history is empty, the result has an empty type, which marks it as no entry.
OccurrenceFullInfo IJT::takeLastOccurrence()
{
    if (m_data->occurrences.isEmpty())
        return {};
    return m_data->occurrences.takeLast();
}

QList<OccurrenceFullInfo> IJT::getOccurrences() const
{
    return m_data->occurrences;
}

ProblemJobInfo IJT::getProblem() const
{
    return m_data->problem;
}

void IJT::setProblem(const ProblemJobInfo &problem)
{
    m_data->problem = problem;
}

// Follows a folder or file that was moved or renamed. The job counts as lying where it lay, so its
// times and result count are left alone.
bool IJT::updatePath(const QString &from, const QString &to)
{
    bool isChanged = false;
    // Changes a path only if movedPath() gives a new one, and remembers that across all calls.
    const auto update = [&](QString &path) {
        const std::optional<QString> moved = movedPath(path, from, to);
        path = moved.value_or(path);
        isChanged |= moved.has_value();
    };
    update(m_data->activeFileName);
    update(m_data->homeFolder);
    update(m_data->problem.jobPath);
    // Setting the property on a null action would make it one that is not null.
    if (!m_data->action.isNull()) {
        QString source = m_data->action.getProperty(XMLKey::SOURCEFILENAME);
        update(source);
        m_data->action.setProperty(XMLKey::SOURCEFILENAME, source);
    }
    OpenStep &step = m_data->step;
    for (OpenStep::Put &put : step.puts) {
        update(put.from);
        update(put.to);
    }
    for (QString &drop : step.drops) {
        // The extents are keyed by the path in drops. The entry is taken out under the old path
        // and put back under the new one; left alone, it would no longer be found.
        const std::optional<Extent> copied = step.copied.contains(drop) ? std::optional(step.copied.take(drop)) : std::nullopt;
        update(drop);
        if (copied)
            step.copied.insert(drop, *copied);
    }
    for (OpenStep::Original &original : step.originals)
        update(original.list);
    // The step holds other jobs' tickets as XML. Each is read, updated by this same method,
    // including any tickets inside it, and written again only if a path has changed.
    for (QString &text : step.tickets) {
        IJT ticket = fromXml(text.toUtf8()).value_or(IJT());
        if (!ticket.updatePath(from, to))
            continue;
        text = QString::fromUtf8(ticket.toXml());
        isChanged = true;
    }
    return isChanged;
}

bool IJT::isWaiting() const
{
    return getState() == IJTState::Waiting && !hasLeftFlow();
}

bool IJT::hasLeftFlow() const
{
    return m_data->leftFlow;
}

bool IJT::isFinished() const
{
    // A job in its end folder may still have files to move or drop, so the open step must be empty
    // too.
    return hasLeftFlow() && openStep().isEmpty();
}

void IJT::setLeftFlow(bool left)
{
    m_data->leftFlow = left;
}

bool IJT::needsFlush() const
{
    return m_data->needsFlush;
}

void IJT::setNeedsFlush(bool isNeeded)
{
    m_data->needsFlush = isNeeded;
}

bool IJT::hasSiblings() const
{
    return m_data->hasSiblings;
}

void IJT::setHasSiblings(bool has)
{
    m_data->hasSiblings = has;
}

QString IJT::getMakerId() const
{
    return m_data->makerId;
}

void IJT::setMakerId(const QString &jobId)
{
    m_data->makerId = jobId;
}

// Refers into the ticket's data. Copy it if it is needed after the ticket is changed or destroyed.
const OpenStep &IJT::openStep() const
{
    return m_data->step;
}

// Replaces the step as a whole. An empty one means that nothing is left to do, and toXml() then
// writes none.
void IJT::setOpenStep(const OpenStep &step)
{
    m_data->step = step;
}

} // namespace ZECore
