// A small installation with one flow, In -> Script -> Out and further connections, in which scripts work on real jobs.
#pragma once

#include "corekit/flow/flow.h"
#include "corekit/flow/flow_static_info_manager.h"
#include "corekit/jobs/job_run.h"
#include "corekit/log/log_manager.h"
#include "corekit/metadata/metadata_manager.h"
#include "corekit/problems/element_problems.h"
#include "corekit/problems/problem_jobs.h"
#include "corekit/tickets/count_manager.h"
#include "scripthost/base_entries_manager.h"
#include "support/files.h"
#include "supportkit/environment/framework_environment.h"
#include "supportkit/objects/job.h"
#include "supportkit/objects/tidewell.h"

#include <gtest/gtest.h>

#include <QDir>
#include <QFile>
#include <QTemporaryDir>

// The constructor sets up the folders and managers, enter makes a job, and run takes it through
// begin, environmentFor, the script and close. The managers are reached through instance(), so
// they are shared by the process. A test may replace flow before it enters a job.
class ScriptBench : public testing::Test
{
protected:
    // Answers what the base class asks from plain fields: a test fills held and waitingFolder
    // beforehand and reads waiting and movedOn afterwards.
    struct Manager : BaseEntriesManager
    {
        explicit Manager(const QString &root) : BaseEntriesManager(root + "/temp", root + "/settings") {}
        ZECore::FlowPtr getFlowByName(const QString &) override { return {}; }
        QString getApplicationName() override { return {}; }
        // The exchange moves the claims out and leaves held empty, so a second call hands out
        // nothing.
        std::vector<ZECore::JobClaim> takeHeldJobs(const QString &, const QString &) override { return std::exchange(held, {}); }
        QString getWaitingFolder(const ZECore::Flow &) override { return waitingFolder; }
        void jobWaits(const ZECore::IJT &ticket) override { waiting.append(ticket); }
        void heldJobMovedOn(const ZECore::IJT &before) override { movedOn.append(before.getJobId()); }

        std::vector<ZECore::JobClaim> held;
        QStringList movedOn;
        QString waitingFolder;
        QList<ZECore::IJT> waiting;
    };

    // The folders come first, since the managers are then given paths inside them. makeFlow comes
    // last and also needs path().
    ScriptBench()
    {
        for (const char *name : {"in", "out", "logs", "tickets", "settings", "temp", "datasets", "waiting"})
            QDir(root.path()).mkpath(QLatin1String(name));
        // EXPECT and not ASSERT, because a fatal assertion returns from its function, which a
        // constructor doesn't allow.
        EXPECT_TRUE(ZECore::CountManager::instance().setFileName(path("settings/CountSettings.xml")));
        EXPECT_TRUE(ZECore::FileManager::instance().open(path("tickets")));
        ZECore::MetadataManager::instance().setDatasetsFolder(path("datasets"));
        ProblemJobManager::instance().setProblemFilesFolder(path("problems"));
        manager = std::make_unique<Manager>(root.path());
        manager->waitingFolder = path("waiting");
        flow = makeFlow();
    }
    // This body runs before the members are destroyed, so flow still has its id and the ticket
    // folder still exists when the FileManager is finalized.
    ~ScriptBench() override
    {
        ZECore::ElementProblems::instance().resetFlow(flow->getId());
        ZECore::FileManager::finalize();
    }

    QString path(const QString &name) const { return root.filePath(name); }

    QString write(const QString &name, const QByteArray &content) const
    {
        writeFile(path(name), content);
        return path(name);
    }

    // Names without their unique prefixes, each with the content of the file.
    QStringList files(const QString &folder) const
    {
        // An entry looks like "a.txt: A". The folder is read in the order of the prefixed names,
        // so the entries are sorted again once the prefixes are gone.
        QStringList entries;
        for (const QFileInfo &info : QDir(path(folder)).entryInfoList(QDir::Files, QDir::Name))
            entries.append(ZECore::JobName::fileNameWithoutPrefix(info.fileName()) + ": " + contentOf(info.filePath()));
        entries.sort();
        return entries;
    }

    ZECore::IJT enter(const QString &name, const QByteArray &content)
    {
        write(name, content);
        return enter(name);
    }

    // Makes a job of a file or folder that is there.
    ZECore::IJT enter(const QString &name)
    {
        // The new job is put into the folder of In, with Script as its next element. Nothing is
        // handed out before the commit.
        ZECore::JobStep step(flow->getId(), flow->getFlowName());
        ZECore::IJT &ticket = step.putNewJob(path(name), path("in"), {});
        ticket.setNextAction(inId, scriptId, "ScriptElement");
        // The action is changed on its own and then set again as the active one.
        ZECore::IJTAction action = ticket.getActiveAction();
        action.setProperty("SourceFileName", ticket.getActiveFileName());
        ticket.setActiveAction(action);
        EXPECT_TRUE(step.commit(ZECore::Logging::instance()));
        // Returned by value, so the ticket outlives the step, which ends here.
        return step.tickets().first();
    }

    std::shared_ptr<ZECore::JobRun> begin(const ZECore::IJT &ticket, std::chrono::seconds timeOut = std::chrono::seconds(60))
    {
        // Claims the job by its id, so the ticket must come from a committed step, as enter gives
        // it.
        auto run = std::make_shared<ZECore::JobRun>(ZECore::FileManager::instance().claim(ticket.getJobId()), ticket);
        // Kept in the member because environmentFor passes it on. Another begin replaces it.
        log = ZECore::LogManager::instance().createLogInterface("Script", &ticket, flow.get());
        run->prepare(flow, log, timeOut, path("temp"));
        return run;
    }

    std::shared_ptr<BaseFrameworkEnvironment> environmentFor(std::shared_ptr<ZECore::JobRun> run) const
    {
        // Call begin first: until then log is null, and the environment would get no log.
        FrameworkCall call;
        call.elementName = "Bench";
        call.mode = FrameworkRunMode::Processing;
        call.preferences.serverName = "Press";
        call.log = log;
        call.run = std::move(run);
        return std::make_shared<BaseFrameworkEnvironment>(std::move(call));
    }

    // Calls a function with s and job, ends the call, and closes the run.
    QVariant run(const ScriptCodeAndLangStruct &code, const ZECore::IJT &ticket, const char *function = "jobArrived",
                 ScriptPersistentState *state = nullptr)
    {
        // The order matters: the script runs, finishEntryPoint turns the call into a result, and
        // close needs that result.
        const auto jobRun = begin(ticket);
        const auto environment = environmentFor(jobRun);
        // s and job are given the same ticket object, taken from the run and not from the caller's
        // ticket.
        const auto copy = std::make_shared<ZECore::IJT>(jobRun->ticket());
        Tidewell s(flow, scriptId, environment, copy);
        Job job(copy, environment);
        // The script gets bare pointers to s and job, which live on this stack until the function
        // returns.
        const QVariant value =
            manager->callEntryPoint(code, QLatin1StringView(function), s,
                                    {QVariant::fromValue<QObject *>(&s), QVariant::fromValue<QObject *>(&job)}, state);
        result = manager->finishEntryPoint(*environment);
        EXPECT_TRUE(jobRun->close(result));
        return value;
    }

    static ScriptCodeAndLangStruct javaScript(const QString &body)
    {
        // The flag chooses the language: true for JavaScript, false for VBScript. The body starts
        // on the second line of the script.
        return {"function jobArrived(s, job) {\n" + body + "\n}", true};
    }
    static ScriptCodeAndLangStruct vbScript(const QString &body)
    {
        return {"Sub jobArrived(s, job)\n" + body + "\nEnd Sub", false};
    }

    // Declared first and so destroyed last, after the members that may still use files in it.
    const QTemporaryDir root;
    std::unique_ptr<Manager> manager;
    ZECore::FlowPtr flow;
    QString inId;
    QString scriptId;
    std::shared_ptr<ZECore::ILogInterface> log;

    // The result of the last run.
    ZECore::JobResult result = ZECore::JobResult::Suspend;

private:
    ZECore::FlowPtr makeFlow()
    {
        // The flow can be changed until freeze, so objects and connections are added before. add
        // returns the id by which connect finds an object.
        const auto made = ZECore::Flow::createEmptyFlow("Jobs");
        made->setId("12");
        const auto add = [&](const QString &type, const QString &name, const QString &folder) {
            ZECore::FlowObject object = made->createFlowObject(ZECore::FlowStaticInfoManager::instance().getStaticObject(type));
            object.getField("Name").setValue(name);
            // Script has no folder, so its Path is left alone.
            if (!folder.isEmpty())
                object.getField("Path").setValue(path(folder));
            return object.getId();
        };
        const auto connect = [&](const QString &from, const QString &to, const QString &type, const QString &traffic = {}) {
            // Which connections exist depends on the type of the source, so that object is looked
            // up first.
            ZECore::FlowObject connection = made->createFlowObject(
                ZECore::FlowStaticInfoManager::instance().getStaticConnection(made->getFlowObject(from).getType(), type));
            connection.getField("Sourceobject").setValue(from);
            connection.getField("Destobject").setValue(to);
            // Only the two traffic light connections pass this; each lets all three outcomes
            // through. The Filter connection has no such fields.
            if (!traffic.isEmpty()) {
                connection.getField("TrafficType").setValue(traffic);
                for (const char *light : {"Success", "Warning", "Error"})
                    connection.createField(light).setValue("Yes");
            }
        };
        inId = add("Folder", "In", "in");
        scriptId = add("ScriptElement", "Script", {});
        const QString out = add("Folder", "Out", "out");
        const QString logs = add("Folder", "Logs", "logs");
        connect(inId, scriptId, "Filter");
        // Out is connected before Logs. Tests count on that order when they ask for connection 0
        // or 1.
        connect(scriptId, out, "TrafficLight", "Data with log");
        connect(scriptId, logs, "TrafficLight", "Log");
        return made->freeze();
    }
};
