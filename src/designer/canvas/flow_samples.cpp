/*
 * Gathers the jobs that lie in the folders a subclass returns from sampleFolders(), and passes
 * questions about one chosen job to the server connection. The folders are listed in a background
 * task, one after the other, and their jobs join one list in that order. Each job keeps the flow
 * and element ids of its folder, which sampleValues() later sends along with the job's prefix.
 */
#include "designer/canvas/flow_samples.h"

#include "corekit/files/file_handler.h"
#include "corekit/files/folder_listing.h"
#include "corekit/files/job_name.h"
#include "designer/connection/ostrel_connection.h"
#include "designer/widgets/background.h"

#include <QFileInfo>

using GuiLib::SampleJob;

namespace Pictora {

namespace {

// The limit holds for each folder, so that a full one does not hide the jobs of the others.
constexpr int mostSamplesPerFolder = 500;

QList<SampleJob> sampleJobsIn(const BackingFolderInfo &folder)
{
    QList<SampleJob> jobs;
    if (folder.folderPath.isEmpty() || !ZECore::FileHandler::isReachable(folder.folderPath))
        return jobs;
    for (const QString &name : ZECore::namesIn(folder.folderPath, ZECore::Names::OfVisible)) {
        const QFileInfo file(folder.folderPath + u'/' + name);
        const QString prefix = ZECore::JobName::getPrefix(name);
        if (prefix.isEmpty())
            continue;
        // Names without a prefix have been skipped before this test, so they don't use up the
        // limit. The 501st job ends the loop for this folder, and the caller goes on with the next
        // one.
        if (jobs.size() == mostSamplesPerFolder)
            break;
        jobs.append({.path = file.absoluteFilePath(),
                     .prefix = prefix,
                     .flowId = folder.flowId,
                     .elementId = folder.elementId,
                     .elementName = folder.elementName,
                     .size = ZECore::FileHandler::getByteCount(file.filePath()),
                     .modified = file.lastModified(),
                     .isFolder = file.isDir()});
    }
    return jobs;
}

} // namespace

QFuture<QList<SampleJob>> FlowSamples::sampleJobs() const
{
    // sampleFolders() runs here in the capture, on the caller's side. The task works on its own
    // list and never touches this object, which may change or go meanwhile.
    return GuiLib::inBackground([folders = sampleFolders()] {
        QList<SampleJob> jobs;
        for (const BackingFolderInfo &folder : folders)
            jobs << sampleJobsIn(folder);
        return jobs;
    });
}

QFuture<QStringList> FlowSamples::sampleValues(QStringList texts, SampleJob job, QString propertyName, bool lastIsCondition)
{
    return m_connection.getVariableValue({.texts = texts,
                                          .jobPrefix = job.prefix,
                                          .flowId = job.flowId,
                                          .propertyName = propertyName,
                                          .elementId = job.elementId,
                                          .lastIsCondition = lastIsCondition});
}

QFuture<QList<ZECore::JobDataset>> FlowSamples::jobDatasets(SampleJob job)
{
    return m_connection.getJobDatasets(job.prefix);
}

} // namespace Pictora
