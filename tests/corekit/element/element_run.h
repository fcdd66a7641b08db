/*
 * Builds a small flow in a temporary folder and takes one job through it, so that tests can watch
 * real files and tickets. The calls have an order: addElement, then connect, which starts from the
 * element added last, then startRun, which copies the flow for the run, then deliverResults.
 * FileManager and the other managers are reached through shared instances, so SetUp points them to
 * the temporary folder, and the destructor clears tickets and problems that could reach the next
 * test.
 */
#pragma once

#include "corekit/element/delivery.h"
#include "corekit/flow/flow_static_info_manager.h"
#include "corekit/jobs/ijt_queue.h"
#include "corekit/log/log_manager.h"
#include "corekit/metadata/metadata_manager.h"
#include "corekit/problems/element_problems.h"
#include "corekit/tickets/count_manager.h"

#include <gtest/gtest.h>

#include <QDir>
#include <QFile>
#include <QTemporaryDir>

using namespace ZECore;
using namespace Qt::StringLiterals;

// In -> an element -> Out, Errors ...; a job waits in the folder In for the element.
class ElementRun : public testing::Test
{
protected:
    void SetUp() override
    {
        ASSERT_TRUE(root.isValid()); // without it the paths below are empty, and tests remove folders
        EXPECT_TRUE(CountManager::instance().setFileName(root.filePath(u"CountSettings.xml"_s)));
        EXPECT_TRUE(FileManager::instance().open(root.filePath(u"tickets"_s)));
        MetadataManager::instance().setDatasetsFolder(root.filePath(u"datasets"_s));
        flow->setId(u"1"_s);
        queue.addFlowIJT(u"1"_s);
        in = addFolder(u"In"_s);
    }
    // Runs while the members still exist, so FileManager is finalized before root removes the
    // folder of the tickets.
    ~ElementRun() override
    {
        FileManager::finalize();
        ElementProblems::instance().resetFlow(u"1"_s);
    }

    FlowObject addFolder(const QString &name)
    {
        FlowObject folder = flow->createFlowObject(FlowStaticInfoManager::instance().getStaticObject(u"Folder"_s));
        folder.getField(u"Name"_s).setValue(name);
        folder.getField(u"Path"_s).setValue(root.filePath(name));
        EXPECT_TRUE(QDir(root.path()).mkpath(name));
        return folder;
    }

    FlowObject addElement(const QString &type)
    {
        element = flow->createFlowObject(FlowStaticInfoManager::instance().getStaticObject(type));
        return element;
    }

    // To a new folder of that name.
    FlowObject connect(const QString &name, const QMap<QString, QString> &fields = {})
    {
        // The kind of connection is asked of the element, which must therefore have been added
        // before.
        const QString type = element.getFieldAsString(u"ConnectionType"_s);
        FlowObject connection =
            flow->createFlowObject(FlowStaticInfoManager::instance().getStaticConnection(element.getType(), type));
        connection.getField(u"Sourceobject"_s).setValue(element.getId());
        connection.getField(u"Destobject"_s).setValue(addFolder(name).getId());
        for (auto field = fields.cbegin(); field != fields.cend(); ++field)
            connection.createField(field.key()).setValue(field.value());
        return connection;
    }

    QString write(const QString &path, const QByteArray &content)
    {
        QFile file(path);
        EXPECT_TRUE(file.open(QIODevice::WriteOnly));
        file.write(content);
        return path;
    }

    void startRun() { startRun(write(root.filePath(u"a.pdf"_s), "job"), in.getFolderPath(), std::chrono::hours(1)); }

    // The file becomes a job that waits in the folder.
    void startRun(const QString &file, const QString &folder, std::chrono::seconds timeout)
    {
        JobStep step(u"1"_s, u"Jobs"_s);
        step.putNewJob(file, folder, {});
        ASSERT_TRUE(step.commit(Logging::instance()));
        IJT ticket = step.tickets().first();
        ticket.setNextAction(in.getId(), element.getId(), element.getType());
        queue.addIJT(ticket);
        run = queue.start(ticket);
        ASSERT_TRUE(run);
        // The run gets a frozen copy: later additions to flow reach only later runs. A test may
        // thus add another element and call startRun again.
        run->prepare(flow->clone()->freeze(), LogManager::instance().createLogInterface(u"Test"_s), timeout, tempFolder);
    }

    JobResult deliverResults(CustomPartData data)
    {
        // These three come from the run and overwrite whatever the caller set; results, names and
        // level are his.
        data.workFolder = run->workFolder();
        data.inputPath = run->jobPath();
        data.element = run->element();
        const JobResult result = deliver(*run, data);
        EXPECT_TRUE(run->close(result));
        return result;
    }

    // The contents of the files in a folder, by their names without prefix.
    QMap<QString, QByteArray> filesIn(const QString &folder) const
    {
        QMap<QString, QByteArray> found;
        for (const QFileInfo &info : QDir(root.filePath(folder)).entryInfoList(QDir::Files)) {
            QFile file(info.filePath());
            EXPECT_TRUE(file.open(QIODevice::ReadOnly));
            // Two files that differ in their prefix alone become one entry, so a test that counts
            // copies must list the folder itself.
            found.insert(JobName::fileNameWithoutPrefix(info.fileName()), file.readAll());
        }
        return found;
    }

    IJT ticketIn(const QString &folder) const
    {
        const QFileInfoList files = QDir(root.filePath(folder)).entryInfoList(QDir::Files);
        // Takes the first file listed, and gives an empty ticket if there is no file or no ticket
        // for its prefix.
        return files.isEmpty()
                   ? IJT()
                   : FileManager::instance().getFileIJTByPrefix(JobName::getPrefix(files[0].fileName())).value_or(IJT());
    }

    using Files = QMap<QString, QByteArray>;
    // Stands before tempFolder, which takes its path. Members are destroyed in reverse order, so
    // the run and the queue go before the folder is removed.
    QTemporaryDir root;
    QString tempFolder = root.path();
    IJTQueue queue;
    const std::shared_ptr<Flow> flow = Flow::createEmptyFlow(u"Jobs"_s);
    FlowObject in;
    FlowObject element;
    std::shared_ptr<JobRun> run;
};
