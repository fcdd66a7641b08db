/*
 * Works out which directory stands behind a flow element, and lists or counts what lies in it.
 * Problem jobs are found below the server's data root, which comes from a machine-wide setting;
 * other elements that keep jobs supply their own path. An empty string stands for "no folder", so
 * callers have to test for it before they append a name.
 */
#include "designer/canvas/backing_folders.h"

#include "corekit/files/file_handler.h"
#include "corekit/files/folder_listing.h"
#include "env/env_manager.h"
#include "env/xml_key.h"
#include "env/xml_values.h"
#include "platform/settings_store.h"

#include <QFileInfo>
#include <QSettings>

using namespace Qt::StringLiterals;
using ZECore::FlowObject;
using ZECore::XMLKey;
using ZECore::XMLValues;

namespace Pictora {

namespace {

QString serverFolder(const QString &name)
{
    const QString root = serverDataRoot();
    return root.isEmpty() ? QString() : root + u'/' + name;
}

} // namespace

QString serverDataRoot()
{
    const auto settings = platform::openSettings(platform::SettingsScope::Machine, ZECore::EnvManager::serverId());
    const QString settingsFolder = settings->value("SettingsFolder").toString();
    // The data root is the parent of the settings folder: "/srv/data/settings" gives "/srv/data".
    return settingsFolder.isEmpty() ? QString() : QFileInfo(settingsFolder).path();
}

bool hasBackingFolder(const FlowObject &element)
{
    return element.is(ZECore::ElementType::ProblemFilesFolder) || element.keepsJobs();
}

QString backingFolder(const FlowObject &element, bool whereJobsArrive)
{
    if (element.is(ZECore::ElementType::ProblemFilesFolder))
        return problemJobsFolder(element);
    if (!hasBackingFolder(element))
        return {};
    // An element that leaves its originals has two places: the one where jobs arrive, given only
    // on request, and its own folder.
    if (whereJobsArrive && element.leavesOriginals())
        return element.getFieldAsString(XMLValues::INJECTEDPATH);
    return element.getFolderPath();
}

QString existingBackingFolder(const FlowObject &element)
{
    const QString path = element.isNull() ? QString() : backingFolder(element);
    // The result is empty when nothing is known about the path, so it is tested before isDir().
    const auto folder = ZECore::FileHandler::infoOf(path);
    return folder && folder->isDir() ? path : QString();
}

QString folderForFiles(const FlowObject &element)
{
    return element.keepsJobs() ? existingBackingFolder(element) : QString();
}

QString problemJobsFolder()
{
    return serverFolder(u"ProblemFiles"_s);
}

QString problemJobsFolder(const FlowObject &element)
{
    const QString all = problemJobsFolder();
    if (all.isEmpty())
        return {};
    const bool ofAllFlows = element.getFieldAsString(XMLKey::PROBLEMFILESFOLDERSCOPE) == XMLValues::GLOBAL;
    const ZECore::FlowPtr flow = element.getFlow();
    // For a flow whose folder name is "A", this gives "<root>/ProblemFiles/A". An element that
    // belongs to no flow falls back to the shared folder.
    return ofAllFlows || !flow ? all : all + u'/' + flow->getFolderName();
}

int countFilesOf(const QList<ZECore::FlowPtr> &flows)
{
    int files = 0;
    // Without a data root both entries are empty; the test of `all` then keeps paths built on
    // nothing out of the count.
    for (const QString &all : {serverFolder(u"backing"_s), problemJobsFolder()})
        for (const ZECore::FlowPtr &flow : flows)
            if (const QString ofFlow = flow->getFlowBaseFolder(all); !all.isEmpty() && !ofFlow.isEmpty())
                files += ZECore::FileHandler::getFileCount(ofFlow);
    return files;
}

// With the scope "All flows", the jobs lie in one subfolder for each flow.
QStringList problemJobs(const FlowObject &element)
{
    const auto entries = [](const QString &folder) {
        QStringList paths;
        for (const QString &name : ZECore::namesIn(folder, ZECore::Names::OfVisible))
            paths << folder + u'/' + name;
        return paths;
    };
    const QString folder = problemJobsFolder(element);
    if (element.getFieldAsString(XMLKey::PROBLEMFILESFOLDERSCOPE) != XMLValues::GLOBAL)
        return entries(folder);
    QStringList jobs;
    // The first level holds the folders of the flows, and only the second one holds jobs.
    for (const QString &ofOneFlow : entries(folder))
        jobs << entries(ofOneFlow);
    return jobs;
}

} // namespace Pictora
