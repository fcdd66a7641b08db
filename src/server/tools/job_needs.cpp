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
constexpr int copiesOfOneRoute = 16;

bool isBuiltInWork(TaskCategory category)
{
    return category == TaskCategory::Internal || category == TaskCategory::ShortProcess;
}

// How many jobs may be under way at once.
struct Places
{
    int all = 1;
    int ofOwner = all;

    // Of one owner, too.
    int large = ofOwner;
};

// Even a small file can keep a script, an application or an archiver busy for long. So these work for as many further owners as
// there are processors. In transfers only large jobs are long under way: one place is for small jobs, and one for large jobs of
// another owner.
Places placesFor(TaskCategory category, const SettingsValues &settings)
{
    constexpr int moves = 3;
    constexpr int shortBeyondExternal = 3;
    constexpr int fewestShort = 5;
    constexpr int forSmallJobs = 2;
    const int transfers = std::max(1, settings.fileTransfers);
    const int processes = std::max(1, settings.externalProcesses);
    const int processors = QThread::idealThreadCount();
    switch (category) {
    case TaskCategory::Internal:
        return {moves};
    case TaskCategory::ShortProcess:
        return {std::max(processes + shortBeyondExternal, fewestShort)};
    case TaskCategory::FileTransfer:
        return {transfers + forSmallJobs, transfers + forSmallJobs, transfers};
    case TaskCategory::ExternalProcess:
        return {processes + processors, processes};
    case TaskCategory::LongProcess:
        return {processes + forSmallJobs + processors, processes + forSmallJobs, processes};
    }
    return {};
}

// Large jobs keep their places for minutes or hours. No disk or share is asked here: the last step has noted the size of a file.
// A job folder counts as large.
bool isSmall(const IJT &job, const IDawnlitPlugin &tool)
{
    constexpr qint64 mostOfSmallJob = 100 << 20;
    if (const std::optional<qint64> size = tool.remoteSizeOf(job))
        return *size <= mostOfSmallJob;
    const qint64 size = platform::sizeIn(job.getFileIdentity());
    return size > 0 && size <= mostOfSmallJob;
}

Need threadForJob()
{
    return {.name = u"thread"_s, .places = mostThreads};
}

// Whoever has one may keep it for long.
Need threadForLongJob()
{
    return {.name = u"long thread"_s, .places = mostThreads, .scope = Need::Scope::Job};
}

Need placeOnRoute(const QString &route)
{
    return {.name = "copy "_L1 + route, .places = copiesOfOneRoute, .scope = Need::Scope::Job};
}

// An element that reads the job may first have to take it to the server's own disk. Empty when it lies there.
QString routeToReader(const IJT &job, const FlowObject &element, const IDawnlitPlugin &tool, const SettingsValues &settings)
{
    // Few do, and each question for a mount is a system call.
    if (!tool.readsJob(element))
        return {};
    const QString source = KnownMounts::mountOf(folderOf(job.getActiveFileName())).point;
    const QString own = KnownMounts::mountOf(settings.taken).point;
    return source == own ? QString() : source + u'\n' + own;
}

// Of all flows together: more at once would only make each so slow that it runs out of time.
Need placeForLargePacking(const SettingsValues &settings)
{
    constexpr int jobsOfOneCore = 2;
    return {.name = u"packing of large jobs"_s,
            .places = std::max(jobsOfOneCore * QThread::idealThreadCount(), settings.externalProcesses),
            .scope = Need::Scope::Job};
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

// Such a folder can't be moved out of the one in which it lies.
bool isClosedFolder(const QString &path)
{
    return ::access(QFile::encodeName(path), W_OK) != 0 && QFileInfo(path).isDir();
}

// Small jobs do without this.
Need shareOfLargeJobs(const Need &places, int most, const IJT &job)
{
    Need share = shareOfOwner(places, most, job);
    share.scope = Need::Scope::Job;
    return share;
}

} // namespace

Need shareOfOwner(Need places, int most, const IJT &job)
{
    places.name += " for owner "_L1 + job.getOwner();
    places.places = std::max(1, most);
    places.scope = Need::Scope::Owner;
    return places;
}

Need slotFor(TaskCategory category, const SettingsValues &settings, const QString &flowId)
{
    const QString flow = category == TaskCategory::LongProcess ? u" of flow "_s + flowId : QString();
    return {.name = "slot "_L1 + QString::number(int(category)) + flow, .places = placesFor(category, settings).all};
}

Need placeForMail(const SettingsValues &settings)
{
    return {.name = u"mail"_s, .places = placesFor(TaskCategory::FileTransfer, settings).large};
}

// What all jobs of an element need comes first: it is asked only once for them.
Needs needsOf(const IJT &job, const Flow &flow, const IDawnlitPlugin &tool, const SettingsValues &settings)
{
    const TaskCategory category = tool.getTaskCategory();
    const FlowObject element = flow.getFlowObject(job.getActiveAction().elementId());
    QString route = isBuiltInWork(category) ? copyRouteOf(job, flow) : QString();
    if (isBuiltInWork(category) && route.isEmpty())
        route = routeToReader(job, element, tool, settings);
    const Need place = route.isEmpty() ? slotFor(category, settings, flow.getId()) : placeOnRoute(route);
    const Need thread = category == TaskCategory::LongProcess || !route.isEmpty() ? threadForLongJob() : threadForJob();
    const Needs ofTool = tool.needs(element, &job);
    Needs needs{thread, place};
    needs << ofTool << InHand::needs(InHand::keyOf(job));
    const Places places = placesFor(category, settings);
    if (places.ofOwner < places.all)
        needs << shareOfOwner(place, places.ofOwner, job);
    // Small jobs may also have the places that large ones leave free.
    const bool countsSize = !route.isEmpty() || places.large < places.ofOwner;
    if (!countsSize || isSmall(job, tool))
        return needs;
    const Need amongLarge{.name = place.name + " beside small jobs"_L1, .places = place.places - 1, .scope = Need::Scope::Job};
    needs << amongLarge << shareOfLargeJobs(amongLarge, route.isEmpty() ? places.large : amongLarge.places - 1, job);
    needs << shareOfLargeJobs(thread, thread.places - 1, job);
    if (category == TaskCategory::FileTransfer) {
        for (const Need &need : ofTool)
            needs << shareOfLargeJobs(need, need.places - 1, job);
    }
    if (category == TaskCategory::LongProcess) {
        const Need packing = placeForLargePacking(settings);
        needs << packing << shareOfLargeJobs(packing, packing.places - 1, job);
    }
    return needs;
}

QString copyRouteOf(const IJT &job, const Flow &flow)
{
    const QString elementId = job.getActiveAction().elementId();
    const bool isArrival = job.getActiveActionType() == IJTAction::arrivalType;
    const platform::Mount source = KnownMounts::mountOf(folderOf(job.getActiveFileName()));
    QStringList mounts{source.point};
    for (const QString &folder : isArrival ? QStringList() : foldersWrittenBy(flow.getFlowObject(elementId), flow))
        mounts << KnownMounts::mountOf(folder).point;
    mounts.removeDuplicates();
    if (!source.isLocal || mounts.size() > 1)
        return mounts.join(u'\n');
    // Whether a branch copies shows only in the run. By flow, so that one flow's large copies don't hold up another's mere
    // sorting.
    const bool mayCopy = isArrival && flow.getOutgoingConnections(elementId).size() > 1;
    const bool copies = mayCopy || job.needsFlush() || (!isArrival && isClosedFolder(job.getActiveFileName()));
    return copies ? source.point + u'\n' + flow.getId() : QString();
}
