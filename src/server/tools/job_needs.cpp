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

constexpr int mostRuns = 50;

constexpr int mostLongRuns = 256;

// Jobs that are under way together share their flushes, so there are more of these than of places for moves.
constexpr int copiesOfOneRoute = 16;

int placesFor(TaskCategory category, const SettingsValues &settings)
{
    constexpr int moves = 3;
    constexpr int shortBeyondExternal = 3;
    constexpr int fewestShort = 5;
    switch (category) {
    case TaskCategory::Internal:
        return moves;
    case TaskCategory::FileTransfer:
        return std::max(1, settings.fileTransfers);
    case TaskCategory::ExternalProcess:
    case TaskCategory::Packing:
        return std::max(1, settings.externalProcesses);
    case TaskCategory::ShortProcess:
        return std::max(settings.externalProcesses + shortBeyondExternal, fewestShort);
    }
    return 1;
}

bool isBuiltInWork(TaskCategory category)
{
    return category == TaskCategory::Internal || category == TaskCategory::ShortProcess;
}

// One of the places for these kinds of work is for small jobs, and one for large jobs of another owner than the rest.
int placesForOthers(TaskCategory category)
{
    return category == TaskCategory::FileTransfer || category == TaskCategory::Packing ? 2 : 0;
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

// Of several places, the large jobs of one owner leave one to others.
Need shareOfOwner(const Need &places, const IJT &job)
{
    return {.name = places.name + " for large jobs of owner "_L1 + job.getFileOwner(),
            .places = std::max(1, places.places - 1),
            .isOfJob = true};
}

Need threadForJob()
{
    return {.name = u"thread"_s, .places = mostRuns};
}

// There are more of these, since whoever has one may keep it for long.
Need threadForLongJob()
{
    return {.name = u"long thread"_s, .places = mostLongRuns, .isOfJob = true};
}

// Of all flows together: more at once would only make each so slow that it runs out of time.
Need placeForLargePacking(const SettingsValues &settings)
{
    constexpr int jobsOfOneCore = 2;
    return {.name = u"packing of large jobs"_s,
            .places = std::max(jobsOfOneCore * QThread::idealThreadCount(), settings.externalProcesses),
            .isOfJob = true};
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

} // namespace

Need slotFor(TaskCategory category, const SettingsValues &settings, const QString &flowId)
{
    const QString flow = category == TaskCategory::Packing ? u" of flow "_s + flowId : QString();
    return {.name = "slot "_L1 + QString::number(int(category)) + flow,
            .places = placesFor(category, settings) + placesForOthers(category)};
}

Need placeForMail(const SettingsValues &settings)
{
    return {.name = u"mail"_s, .places = placesFor(TaskCategory::FileTransfer, settings)};
}

// What all jobs of an element need comes first: it is asked only once for them.
Needs needsOf(const IJT &job, const Flow &flow, const IDawnlitPlugin &tool, const SettingsValues &settings)
{
    const TaskCategory category = tool.getTaskCategory();
    const QString route = isBuiltInWork(category) ? copyRouteOf(job, flow) : QString();
    const Need slot = slotFor(category, settings, flow.getId());
    Needs needs{category == TaskCategory::Packing || !route.isEmpty() ? threadForLongJob() : threadForJob()};
    if (route.isEmpty())
        needs << slot;
    const Needs ofTool = tool.needs(flow.getFlowObject(job.getActiveAction().elementId()), &job);
    needs << ofTool;
    needs << InHand::needs(InHand::keyOf(job));
    if (!route.isEmpty())
        needs << Need{.name = "copy "_L1 + route, .places = copiesOfOneRoute, .isOfJob = true};
    // Thousands of small jobs may wait. With a limit of their own they would lack now that, now a connection to their FTP site,
    // so that the queue would try them all each time.
    if (placesForOthers(category) == 0 || isSmall(job, tool))
        return needs;
    const Need amongLarge{.name = slot.name + " beside small jobs"_L1, .places = slot.places - 1, .isOfJob = true};
    needs << amongLarge << shareOfOwner(amongLarge, job);
    for (const Need &places : ofTool)
        needs << shareOfOwner(places, job);
    if (category == TaskCategory::Packing)
        needs << placeForLargePacking(settings);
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
