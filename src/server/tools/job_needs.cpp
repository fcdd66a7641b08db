#include "server/tools/job_needs.h"

#include "corekit/files/known_mounts.h"
#include "corekit/files/path_text.h"
#include "corekit/problems/in_hand.h"
#include "env/xml_values.h"
#include "platform/files.h"
#include "server/settings/settings_values.h"

#include <QFile>
#include <QFileInfo>
#include <QThread>

#include <unistd.h>

using namespace ZECore;
using namespace Qt::StringLiterals;

namespace {

// Of each kind. With fewer than there are places for scripts and applications, these could keep arrivals and moves waiting.
constexpr int mostThreads = 256;

// Jobs that are under way together share their flushes, so there are more of these than of places for moves.
constexpr int copiesOfOneOwner = 16;

// Such work is quick, unless the job has to be copied for it.
bool isQuickWork(TaskCategory category)
{
    return category == TaskCategory::Internal || category == TaskCategory::ShortProcess;
}

// Places of one kind: how many there are, how many of them one owner may have at once, and how many large jobs may.
struct Places
{
    Need all;
    int ofOwner = all.places;
    int large = all.places;
    int largeOfOwner = std::min(ofOwner, large);
};

// So many places an owner's large jobs leave to small ones.
constexpr int forSmallJobs = 2;

// Even a small file can keep a script, an application or an archiver busy for long, so two owners leave places to a third.
constexpr int ownersAtOnce = 3;

// In transfers only large jobs are long under way: one place is for small jobs, and one for large jobs of another owner. Moves
// and arrivals are quick, unless a field or filter has to measure a huge or damaged file. So one owner leaves a place to the
// others.
Places slotsFor(TaskCategory category, const SettingsValues &settings, const QString &flowId)
{
    constexpr int moves = 3;
    // A server that is to run more scripts and applications gets more files to take in, too.
    constexpr int shortBeyondExternal = 3;
    constexpr int fewestShort = 5;
    const int transfers = settings.fileTransfers;
    const int processes = settings.externalProcesses;
    Need slot{.name = "slot "_L1 + QString::number(int(category))};
    switch (category) {
    case TaskCategory::Internal:
        slot.places = moves + 1;
        return {.all = slot, .ofOwner = moves};
    case TaskCategory::ShortProcess:
        slot.places = std::max(processes + shortBeyondExternal, fewestShort) + 1;
        return {.all = slot, .ofOwner = slot.places - 1};
    case TaskCategory::FileTransfer:
        slot.places = transfers + forSmallJobs;
        return {.all = slot, .large = slot.places - 1, .largeOfOwner = transfers};
    case TaskCategory::ExternalProcess:
        slot.places = ownersAtOnce * processes;
        return {.all = slot, .ofOwner = processes};
    case TaskCategory::LongProcess:
        slot.name += " of flow "_L1 + flowId;
        slot.places = ownersAtOnce * (processes + forSmallJobs);
        return {.all = slot, .ofOwner = processes + forSmallJobs, .largeOfOwner = processes};
    }
    return {};
}

// Large jobs keep their places for minutes or hours. No disk or share is asked here: the last step has noted the size of a file.
// For a job folder it has noted 0, and that counts as large.
bool isSmall(const IJT &job, const IDawnlitPlugin &tool)
{
    if (const std::optional<qint64> size = tool.remoteSizeOf(job))
        return *size <= mostBytesOfSmallJob;
    const qint64 size = platform::sizeIn(job.getFileIdentity());
    return size > 0 && size <= mostBytesOfSmallJob;
}

// Long work has threads of its own, so that quick jobs never wait for one. Not all jobs of an element need the same kind.
Need threadFor(bool isLong)
{
    if (isLong)
        return {.name = u"long thread"_s, .places = mostThreads, .scope = Need::Scope::Job};
    return {.name = u"thread"_s, .places = mostThreads};
}

// The large copies of two owners leave places to a third. A silent share may keep as many threads as it has places.
Places copiesOn(const QString &route)
{
    const Need copy{.name = "copy "_L1 + route, .places = 2 * copiesOfOneOwner, .scope = Need::Scope::Job};
    return {.all = copy, .ofOwner = copiesOfOneOwner, .largeOfOwner = copiesOfOneOwner - forSmallJobs};
}

// For an element, no more jobs of one owner are copied at once than it can take. The copies of two owners leave a slot to others.
Places copiesFor(const Need &element)
{
    constexpr int owners = ownersAtOnce - 1;
    return {.all = {.name = "copy for "_L1 + element.name, .places = owners * element.places, .scope = Need::Scope::Job},
            .ofOwner = element.places};
}

// An element that reads the job may first have to take it to the server's own disk. Empty when it lies there.
QString routeToReader(const IJT &job, const FlowObject &element, const IDawnlitPlugin &tool, const SettingsValues &settings)
{
    // Few do, and each question for a mount is a system call.
    if (!tool.readsJob(element))
        return {};
    const QString source = KnownMounts::mountOf(folderOf(job.getActiveFileName())).name();
    const QString own = KnownMounts::mountOf(settings.taken).name();
    return source == own ? QString() : source + u'\n' + own;
}

// Of all flows together: more at once would only make each so slow that it runs out of time. Whoever asks for more of them in the
// preferences gets these.
Places packingOfLargeJobs(const SettingsValues &settings)
{
    constexpr int jobsOfOneCore = 2;
    const int most = std::max(jobsOfOneCore * QThread::idealThreadCount(), settings.externalProcesses);
    return {.all = {.name = u"packing of large jobs"_s, .places = most, .scope = Need::Scope::Job}, .largeOfOwner = most - 1};
}

// An element without a folder of its own puts its results into those behind its connections.
QStringList foldersWrittenBy(const FlowObject &element, const Flow &flow)
{
    if (const QString own = element.getFolderPath(); !own.isEmpty())
        return {own};
    if (const QString hidden = element.getFieldAsString(XMLValues::INJECTEDPATH); !hidden.isEmpty())
        return {hidden};
    QStringList folders;
    for (const FlowObject &connection : flow.getOutgoingConnections(element.getId()))
        folders << flow.getFlowObject(connection.destinationId()).getFolderPath();
    folders.removeAll(QString());
    return folders;
}

// Such a folder can't be moved out of the one in which it lies, only copied. Of a file, the last step has noted the size.
bool isClosedFolder(const IJT &job)
{
    const QString path = job.getActiveFileName();
    return platform::sizeIn(job.getFileIdentity()) == 0 && ::access(QFile::encodeName(path), W_OK) != 0 &&
           QFileInfo(path).isDir();
}

// Adds the limits that hold for this job. Those that are no lower than the one before are left out.
void add(Needs &needs, const Places &places, const IJT &job, bool isLarge)
{
    const Need &all = places.all;
    needs << all;
    if (places.ofOwner < all.places)
        needs << shareOfOwner(all, places.ofOwner, job);
    if (!isLarge)
        return;
    const Need large{.name = "large "_L1 + all.name, .places = places.large, .scope = Need::Scope::Job};
    if (places.large < all.places)
        needs << large;
    if (places.largeOfOwner < places.large)
        needs << shareOfOwner(large, places.largeOfOwner, job);
}

} // namespace

Need shareOfOwner(Need places, int most, const IJT &job)
{
    places.name += " for owner "_L1 + job.getOwner();
    places.places = std::max(1, most);
    // The jobs of other owners don't need it, even if all jobs of the element need the places.
    places.scope = std::max(places.scope, Need::Scope::Owner);
    return places;
}

Need slotFor(TaskCategory category, const SettingsValues &settings)
{
    return slotsFor(category, settings, {}).all;
}

Needs placesForMail(const SettingsValues &settings, const QString &server)
{
    return {{.name = "mail of "_L1 + server.trimmed().toLower(), .places = settings.fileTransfers},
            {.name = u"mail"_s, .places = settings.fileTransfers + 1}};
}

// Arrivals and moves have no time limit, and nothing that others could have meanwhile.
bool leavesElementToOthers(const IJT &job, const FlowObject &element, const IDawnlitPlugin &tool)
{
    if (job.isTakenIn() || isSmall(job, tool) || !tool.readsJob(element))
        return false;
    return !isQuickWork(tool.getTaskCategory()) || !tool.needs(element, &job).isEmpty();
}

JobNeeds needsOf(const IJT &job, const Flow &flow, const IDawnlitPlugin &tool, const SettingsValues &settings)
{
    const TaskCategory category = tool.getTaskCategory();
    const FlowObject element = flow.getFlowObject(job.getActiveAction().elementId());
    QString route = isQuickWork(category) ? copyRouteOf(job, flow) : QString();
    if (isQuickWork(category) && route.isEmpty())
        route = routeToReader(job, element, tool, settings);
    const bool isLong = category == TaskCategory::LongProcess || !route.isEmpty();
    const bool isTransfer = category == TaskCategory::FileTransfer;
    // Moves are quick for large jobs, too, and a small one may keep a script or an application busy just as long.
    const bool isLarge = (isLong || isTransfer) && !isSmall(job, tool);

    JobNeeds needs{.work = {threadFor(isLong)}};
    add(needs.work, route.isEmpty() ? slotsFor(category, settings, flow.getId()) : copiesOn(route), job, isLarge);
    const bool leavesElement = leavesElementToOthers(job, element, tool);
    for (const Need &need : tool.needs(element, &job)) {
        // Of several connections to an FTP site, the large jobs of one owner leave one to others.
        add(needs.element, {.all = need, .largeOfOwner = isTransfer ? need.places - 1 : need.places}, job, isLarge);
        if (leavesElement)
            add(needs.work, copiesFor(need), job, false);
    }
    if (isLarge && category == TaskCategory::LongProcess)
        add(needs.work, packingOfLargeJobs(settings), job, isLarge);
    needs.work << InHand::needs(InHand::keyOf(job));
    // What all jobs of an element need comes first: it is asked only once for them.
    for (Needs *part : {&needs.element, &needs.work})
        std::ranges::stable_sort(*part, {}, &Need::scope);
    return needs;
}

QString copyRouteOf(const IJT &job, const Flow &flow)
{
    const QString elementId = job.getActiveAction().elementId();
    const bool isArrival = job.getActiveActionType() == IJTAction::arrivalType;
    const platform::Mount source = KnownMounts::mountOf(folderOf(job.getActiveFileName()));
    QStringList mounts{source.name()};
    for (const QString &folder : isArrival ? QStringList() : foldersWrittenBy(flow.getFlowObject(elementId), flow))
        mounts << KnownMounts::mountOf(folder).name();
    mounts.removeDuplicates();
    if (!source.isLocal || mounts.size() > 1)
        return mounts.join(u'\n');
    // Whether a branch copies shows only in the run. A job that needs a flush waits for the disk as a copy does.
    const bool mayCopy = isArrival && flow.getOutgoingConnections(elementId).size() > 1;
    const bool takesLong = mayCopy || job.needsFlush() || (!isArrival && isClosedFolder(job));
    // By flow, so that one flow's large copies don't hold up another's mere sorting.
    return takesLong ? source.name() + u'\n' + flow.getId() : QString();
}
