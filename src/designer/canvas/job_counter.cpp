/*
 * Counts what waits at a list of elements, over and over on a worker thread, and emits the numbers
 * by element id. watch() stores a new list and wakes the worker; work() copies it, counts without
 * the lock, emits and pauses. The list and its flag are shared, so both are touched under the
 * mutex. A stop request ends the waits and is looked for between elements.
 */
#include "designer/canvas/job_counter.h"

#include "corekit/files/file_handler.h"
#include "corekit/files/folder_listing.h"
#include "corekit/files/ignored_names.h"
#include "corekit/flow/file_filter.h"
#include "designer/canvas/backing_folders.h"
#include "designer/canvas/element_item.h"
#include "designer/canvas/shown_fields.h"
#include "env/xml_key.h"

using namespace std::chrono_literals;
using ZECore::FileFilter;
using ZECore::FlowObject;

namespace Pictora {

namespace {

// The pause grows with the time that a round takes, so that slow shares are not kept busy.
constexpr auto leastPause = 2000ms;
constexpr int pausePerTimeTaken = 10;

int countEntries(const FlowObject &element)
{
    // Where the element hides this field, its value is ignored and the filter is not used.
    const bool maySkip = !hiddenFields(element).contains(ZECore::XMLKey::SKIPTHESEFOLDERS);
    const std::unique_ptr<FileFilter> skipped = maySkip ? FileFilter::getSkipFoldersFilter(element) : nullptr;
    int count = 0;
    std::error_code error;
    std::filesystem::directory_iterator next(ZECore::diskPath(backingFolder(element)), error);
    // A folder that cannot be opened gives 0, and an error on the way ends the loop with the count
    // so far.
    for (; !error && next != end(next) && count < ElementItem::endless; next.increment(error)) {
        const QFileInfo entry(next->path());
        count += !(ZECore::isIgnoredName(entry.fileName()) || (skipped && entry.isDir() && skipped->matches(entry)));
    }
    return count;
}

// The window waits for this thread when a flow goes, and when the program ends. So the share itself is asked whether it answers,
// and not what the system remembers of the folder.
int countJobs(const FlowObject &element)
{
    if (!ZECore::FileHandler::isReachable(backingFolder(element)))
        return 0;
    if (element.is(ZECore::ElementType::ProblemFilesFolder))
        return int(std::min<qsizetype>(problemJobs(element).size(), ElementItem::endless));
    return element.getType().endsWith(u"Hierarchy") ? ZECore::countJobsOptimized(element, ElementItem::endless)
                                                    : countEntries(element);
}

} // namespace

JobCounter::JobCounter(QObject *parent) : QObject(parent), m_thread([this](const std::stop_token &stop) { work(stop); }) {}

JobCounter::~JobCounter()
{
    m_thread.request_stop();
    m_thread.join();
}

void JobCounter::watch(const QList<FlowObject> &elements)
{
    const std::lock_guard lock(m_mutex);
    // Or-ed, so that a second call with the same list does not take back a change that the worker
    // has yet to see.
    m_isNew |= m_elements != elements;
    m_elements = elements;
    m_changed.notify_one();
}

void JobCounter::work(const std::stop_token &stop)
{
    auto pause = 0ms;
    while (!stop.stop_requested()) {
        QList<FlowObject> elements;
        {
            std::unique_lock lock(m_mutex);
            m_changed.wait_for(lock, stop, pause, [this] { return m_isNew; });
            // After a stop request this still returns true when the list has elements; the check
            // in the loop below then ends the thread.
            if (!m_changed.wait(lock, stop, [this] { return !m_elements.isEmpty(); }))
                return;
            elements = m_elements;
            m_isNew = false;
        }
        const auto begin = std::chrono::steady_clock::now();
        QMap<QString, int> jobs;
        for (const FlowObject &element : std::as_const(elements)) {
            if (stop.stop_requested())
                return;
            jobs.insert(element.getId(), countJobs(element));
        }
        emit counted(jobs);
        const auto taken = std::chrono::duration_cast<std::chrono::milliseconds>(std::chrono::steady_clock::now() - begin);
        // A round of 500 ms gives a pause of 5000 ms; one of 100 ms gives 1000 and so the least
        // pause of 2000.
        pause = std::max(leastPause, taken * pausePerTimeTaken);
    }
}

} // namespace Pictora
