// Scripts that move, remove, rewrite and send files. After the restart the script runs again for the job, as it does in a server.
// So each ends with the same files, however often it is cut short.
#include "scenario.h"

#include "corekit/files/leftovers.h"
#include "corekit/files/path_text.h"
#include "corekit/flow/flow.h"
#include "corekit/flow/flow_static_info_manager.h"
#include "corekit/jobs/job_run.h"
#include "corekit/metadata/metadata_manager.h"
#include "corekit/problems/problem_jobs.h"
#include "corekit/tickets/count_manager.h"
#include "scripthost/base_entries_manager.h"
#include "supportkit/environment/framework_environment.h"
#include "supportkit/environment/left_files.h"
#include "supportkit/environment/moved_files.h"
#include "supportkit/objects/job.h"
#include "supportkit/objects/tidewell.h"

#include <QDir>
#include <QFile>

using namespace Qt::StringLiterals;
using namespace ZECore;

namespace {

// A script together with what must be left of the files in the end. main sorts the contents it
// finds and compares whole lists, so `after` must be sorted and name a text as often as it occurs.
// The file outside of the flow contains "found", and each incoming job "job".
struct ScriptCase
{
    const char *name;

    // VBScript, which runs in this process. `archive` and `found` are paths outside of the flow; the second one is a file.
    const char *script;

    // The contents of all files in the end.
    QStringList after;

    // How many jobs lie in front of the script at the start; 0 suits a timer that works on `found`
    // alone.
    int jobs = 1;

    // The script is called once for all of these jobs, which wait at its element.
    bool isTimer = false;
};

// In "collects two jobs" the first call finds no waiting job and holds its own, and the second
// writes "job, job" and ends both. A timer's script is called at the restart even if it had
// already come to its end, so each of them goes on only if its file or its waiting jobs are still
// there. A new timer case needs such a condition too, or the second call would do the work twice.
const ScriptCase cases[] = {
    {"sends its job", "job.sendToSingle job.getPath", {"found", "job"}},
    {"archives its job and sends it", "File.move job.getPath, archive\njob.sendToSingle archive", {"found", "job", "job"}},
    {"sends its job and removes it", "job.sendToSingle job.getPath\nFile.remove job.getPath", {"found", "job"}},
    {"moves its job away", "File.move job.getPath, archive\njob.sendToNull job.getPath", {"found", "job"}},
    {"moves its job twice",
     "File.move job.getPath, archive & \".x\"\nFile.move archive & \".x\", archive\njob.sendToNull job.getPath",
     {"found", "job"}},
    {"writes a result in the place of its job",
     "moved = job.createPathWithName(\"moved\")\nFile.move job.getPath, moved\nFile.write job.getPath, \"new \" & "
     "File.read(moved)\n"
     "job.sendToSingle job.getPath",
     {"found", "new job"}},
    {"fetches a file",
     "fetched = job.createPathWithName(\"fetched\")\nFile.move found, fetched\njob.sendToSingle fetched",
     {"found"}},
    {"sends a file from elsewhere and removes it",
     "s.createNewJob().sendToSingle found\nFile.remove found\njob.sendToSingle job.getPath",
     {"found", "job"}},
    {"takes a file out of a folder and sends both",
     "folder = Left(found, Len(found) - Len(\"/a.txt\"))\nDir.create folder & \"/rest\"\n"
     "fetched = job.createPathWithName(\"fetched\")\nFile.move found, fetched\ns.createNewJob().sendToSingle fetched\n"
     "s.createNewJob().sendToSingle folder\njob.sendToSingle job.getPath",
     {"found", "job"}},
    {"splits its job",
     "For Each name In Array(\"one\", \"two\")\nSet made = s.createNewJob()\npath = made.createPathWithName(name)\n"
     "File.write path, name\nmade.sendToSingle path\nNext\njob.sendToNull job.getPath",
     {"found", "one", "two"}},
    {"collects two jobs",
     "Set jobs = s.getJobs()\nIf jobs.length = 0 Then\njob.setAutoComplete False\nElse\nSet made = s.createNewJob()\n"
     "path = made.createPathWithName(\"all\")\nFile.write path, File.read(jobs.at(0).getPath) & \", \" & File.read(job.getPath)\n"
     "made.sendToSingle path\njobs.at(0).sendToNull jobs.at(0).getPath\njob.sendToNull job.getPath\nEnd If",
     {"found", "job, job"},
     2},
    {"puts two jobs in the place of one",
     "Set jobs = s.getJobs()\nIf jobs.length = 0 Then\njob.setAutoComplete False\nElse\n"
     "moved = job.createPathWithName(\"moved\")\nFile.move job.getPath, moved\n"
     "File.write job.getPath, File.read(jobs.at(0).getPath) & \", \" & File.read(moved)\njob.sendToSingle job.getPath\n"
     "jobs.at(0).sendToNull jobs.at(0).getPath\nEnd If",
     {"found", "job, job"},
     2},
    {"sends one job, and two as one",
     "Set jobs = s.getJobs()\nIf jobs.length < 2 Then\njob.setAutoComplete False\nElse\npath = job.createPathWithName(\"all\")\n"
     "File.write path, File.read(jobs.at(0).getPath) & \", \" & File.read(jobs.at(1).getPath)\njobs.at(0).sendToSingle path\n"
     "jobs.at(1).sendToNull jobs.at(1).getPath\njob.sendToSingle job.getPath\nEnd If",
     {"found", "job", "job, job"},
     3},
    {"puts two jobs in the place of the first, and sends a third",
     "Set jobs = s.getJobs()\nIf jobs.length < 2 Then\njob.setAutoComplete False\nElse\n"
     "moved = job.createPathWithName(\"moved\")\nFile.move jobs.at(0).getPath, moved\n"
     "File.write jobs.at(0).getPath, File.read(moved) & \", \" & File.read(jobs.at(1).getPath)\n"
     "jobs.at(0).sendToSingle jobs.at(0).getPath\njobs.at(1).sendToNull jobs.at(1).getPath\n"
     "job.sendToSingle job.getPath\nEnd If",
     {"found", "job", "job, job"},
     3},
    {"sends three jobs, one of them as its result, and ends a fourth",
     "Set jobs = s.getJobs()\nIf jobs.length < 3 Then\njob.setAutoComplete False\nElse\n"
     "path = jobs.at(1).createPathWithName(\"all\")\n"
     "File.write path, File.read(jobs.at(1).getPath) & \", \" & File.read(jobs.at(2).getPath)\n"
     "jobs.at(0).sendToSingle jobs.at(0).getPath\njobs.at(1).sendToSingle path\njobs.at(2).sendToNull jobs.at(2).getPath\n"
     "job.sendToSingle job.getPath\nEnd If",
     {"found", "job", "job", "job, job"},
     4},
    {"fetches a file for a timer",
     "Set made = s.createNewJob()\nfetched = made.createPathWithName(\"a.txt\")\n"
     "If File.move(found, fetched) Then made.sendToSingle fetched",
     {"found"},
     0,
     true},
    {"sends a file for a timer and removes it",
     "If File.exists(found) Then\nSet made = s.createNewJob()\nmade.sendToSingle found\nFile.remove found\nEnd If",
     {"found"},
     0,
     true},
    {"copies a file for a timer and removes it",
     "If File.exists(found) Then\nSet made = s.createNewJob()\npath = made.createPathWithName(\"a.txt\")\nFile.copy found, path\n"
     "made.sendToSingle path\nFile.remove found\nEnd If",
     {"found"},
     0,
     true},
    {"sends a file for a timer and archives it",
     "If File.exists(found) Then\nSet made = s.createNewJob()\nmade.sendToSingle found\nFile.move found, archive\nEnd If",
     {"found", "found"},
     0,
     true},
    {"sends a file for a timer, and then that to null",
     "If File.exists(found) Then\nSet made = s.createNewJob()\nmade.sendToSingle found\nmade.sendToNull found\nEnd If",
     {"found"},
     0,
     true},
    {"lets a new job of a timer fail",
     "Set made = s.createNewJob()\nfetched = made.createPathWithName(\"a.txt\")\n"
     "If File.move(found, fetched) Then made.fail \"no\"",
     {"found"},
     0,
     true},
    {"sends two waiting jobs of a timer as one",
     "Set jobs = s.getJobs()\nIf jobs.length = 2 Then\nSet made = s.createNewJob()\npath = made.createPathWithName(\"all\", "
     "True)\n"
     "File.copy jobs.at(0).getPath, path & \"/1\"\nFile.copy jobs.at(1).getPath, path & \"/2\"\nmade.sendToSingle path\n"
     "jobs.at(0).sendToNull jobs.at(0).getPath\nFile.remove jobs.at(1).getPath\nEnd If",
     {"found", "job", "job"},
     2,
     true},
    {"puts a file into a waiting job for a timer",
     "Set jobs = s.getJobs()\nIf jobs.length = 1 Then\nfolder = jobs.at(0).createPathWithName(\"set\", True)\n"
     "File.move jobs.at(0).getPath, folder & \"/1\"\nFile.move found, folder & \"/2\"\njobs.at(0).sendToSingle folder\nEnd If",
     {"found", "job"},
     1,
     true},
};

// Each case is run in each of these ways, and must leave the same contents in all of them.
struct Way
{
    // Is added to the name of the case, and so begins with a comma.
    const char *name;
    // Puts the folders "out" and "archive" into the other place. A file can't be renamed from one
    // disk to another, so it has to be copied and removed, with more calls between which a kill
    // can fall. The file `found` lies in the other place in any case.
    bool leadsToOtherDisk = false;

    // What the script sends waits where its jobs lie, and may have to take the place of one.
    bool isOnHold = false;
};

const Way ways[] = {{", on one disk"}, {", between two disks", true}, {", while its connection is on hold", false, true}};

// Makes the folder as well. It runs while a scenario is prepared, before calls are counted.
void writeText(const QString &path, const char *text)
{
    QDir().mkpath(folderOf(path));
    QFile file(path);
    // qFatal aborts the process, which killAtCall reports as Failed and main counts as a fault.
    if (!file.open(QIODevice::WriteOnly) || file.write(text) < 0)
        qFatal("Can't write '%s'", qUtf8Printable(path));
}

// A server with one flow, In -> Script -> Out, in one process.
class ScriptServer : public BaseEntriesManager
{
public:
    // Serves both the first start and the restart, so each step must cope with what a killed
    // process has left. Records and tickets are opened first, then the leftovers are dealt with,
    // and the flow comes last. No script may be called before all this is done.
    ScriptServer(const Places &places, const Way &way)
        : BaseEntriesManager(places.root + "/temporary"_L1, places.root + "/settings"_L1), m_places(places),
          m_disk(way.leadsToOtherDisk ? places.elsewhere : places.root)
    {
        // mkpath also succeeds for a folder that is there already, as after a restart.
        for (const QString &folder : {places.root + "/in"_L1, places.root + "/waiting"_L1, m_disk + "/out"_L1,
                                      m_disk + "/archive"_L1, places.root + "/settings/datasets"_L1})
            QDir().mkpath(folder);
        const QString settings = places.root + "/settings"_L1;
        // The records lie in "settings", which main leaves out when it collects the contents.
        Leftovers::instance().openRecord(settings + "/leftovers"_L1);
        if (!CountManager::instance().setFileName(settings + "/CountSettings.xml"_L1) ||
            !FileManager::instance().open(settings + "/tickets"_L1))
            qFatal("Can't open the tickets");
        MetadataManager::instance().setDatasetsFolder(settings + "/datasets"_L1);
        // This folder does count. A job that has failed must still be found here with its file, as
        // in the case that lets a new job fail and expects "found".
        ProblemJobManager::instance().setProblemFilesFolder(places.root + "/problems"_L1);
        // Comes before the temporary folder is removed and before the script runs again, as the
        // script looks for its files at their old paths.
        MovedFiles::putBackNoted(getMovedFilesFolder());
        QDir(places.root + "/temporary"_L1).removeRecursively();
        // These are the folders between which jobs and archived files travel. main sees hidden
        // files too, so a copy left unsettled in one of them would count as one content too many.
        for (const QString &folder :
             {places.root + "/in"_L1, places.root + "/waiting"_L1, m_disk + "/out"_L1, m_disk + "/archive"_L1})
            (void)FileManager::instance().settleStagedCopies(folder);
        makeFlow(way.isOnHold);
    }

    FlowPtr getFlowByName(const QString &) override { return {}; }
    QString getApplicationName() override { return {}; }
    // Lies below the root and is not left out by main, so the file of a job that waits here counts
    // like any other.
    QString getWaitingFolder(const Flow &) override { return m_places.root + "/waiting"_L1; }
    void jobWaits(const IJT &) override {}
    // Without this, takeHeldJobs would go on claiming a job that the script has already sent or
    // ended. An id that isn't in the list changes nothing.
    void heldJobMovedOn(const IJT &before) override { m_held.removeOne(before.getJobId()); }
    // Both arguments can be ignored, as there is only one script element at which jobs wait. The
    // list itself stays as it is; jobs leave it through heldJobMovedOn. It lives in memory only,
    // so after a restart run() has to fill it again.
    std::vector<JobClaim> takeHeldJobs(const QString &, const QString &) override
    {
        std::vector<JobClaim> claims;
        for (const QString &job : std::as_const(m_held))
            claims.push_back(FileManager::instance().claim(job));
        return claims;
    }

    // Brings a job in by a step of its own, as if it had arrived in the first folder. The original
    // is written to "new", which main leaves out, so only the job's own file counts.
    void addJob()
    {
        writeText(m_places.root + "/new/a.txt"_L1, "job");
        JobStep step(m_flow->getId(), m_flow->getFlowName());
        IJT &ticket = step.putNewJob(m_places.root + "/new/a.txt"_L1, m_places.root + "/in"_L1);
        // run() calls the script only for tickets that stand at m_scriptId, so this has to be set
        // before the step is committed.
        ticket.setNextAction(m_inId, m_scriptId, u"ScriptElement"_s);
        if (!step.commit(Logging::instance()))
            qFatal("The job can't come in");
    }

    // Calls the script for each job that lies in front of it, or once for all.
    void run(const ScriptCase &each)
    {
        // All four places are filled in one pass, so a percent sign in a script or path is not
        // taken for another place. For a job the text begins with "Sub jobArrived(s, job)", whose
        // parameters are the names that the scripts use, and sets `archive` and `found` before the
        // script's own lines.
        const QString code = u"Sub %4\narchive = \"%1/archive/a.txt\"\nfound = \"%2/found/a.txt\"\n%3\nEnd Sub"_s.arg(
            m_disk, m_places.elsewhere, QLatin1StringView(each.script),
            each.isTimer ? u"timerFired(s)"_s : u"jobArrived(s, job)"_s);
        QStringList jobs = FileManager::instance().getJobIds(m_flow->getId());
        // main kills at call 1, 2, 3 and so on, each in a new process. The jobs must come in the
        // same order each time, so that the numbers walk through the same sequence of calls.
        jobs.sort();
        for (const QString &id : std::as_const(jobs)) {
            // The ticket is read anew for each id, as an earlier call of the script may have ended
            // this job or sent it on since the list was made.
            const auto ticket = FileManager::instance().getFileIJTByPrefix(id);
            // Keeps the script from running again for a job it has finished with: after a restart,
            // only a job that still stands at the script, with its file in the first folder, is
            // taken.
            const bool isThere = ticket && ticket->getActiveAction().elementId() == m_scriptId &&
                                 folderOf(ticket->getActiveFileName()) == m_places.root + "/in"_L1 &&
                                 QFile::exists(ticket->getActiveFileName());
            // For a timer the jobs only wait; the script gets at them through takeHeldJobs.
            if (isThere && each.isTimer)
                m_held << id;
            else if (isThere)
                call({code, false}, *ticket);
        }
        // Comes after the loop, so that all waiting jobs are in the list. The script that wants
        // jobs.length = 2 would otherwise do nothing. It is also called when there are no jobs at
        // all.
        if (each.isTimer)
            callTimer({code, false});
    }

private:
    // What a killed call has left becomes problem jobs first, as in a server.
    void callTimer(const ScriptCodeAndLangStruct &code)
    {
        // The path is the same in every process, so that a restart finds what the killed call has
        // left.
        const QString tickFolder = m_places.root + "/ticks"_L1;
        QStringList left = QDir(tickFolder).entryList(QDir::Dirs | QDir::NoDotAndDotDot);
        // entryList gives bare names, and whole paths are needed below. At the first start the
        // folder is missing and the list is empty.
        for (QString &folder : left)
            folder.prepend(tickFolder + u'/');
        if (!keepLeftFiles(left, notedCopied(tickFolder), m_flow->getFlowObject(m_scriptId), {}, {}, Logging::instance())
                 .isEmpty())
            qFatal("Something is left");
        // Must come after the check above, as it deletes whatever still lies there. The new call
        // then begins with an empty place.
        QDir(tickFolder).removeRecursively();
        const auto environment = std::make_shared<BaseFrameworkEnvironment>(FrameworkCall{.tickFolder = tickFolder});
        // A timer has no job of its own, so no ticket is given, and the script gets only `s`.
        Tidewell s(m_flow, m_scriptId, environment, nullptr);
        callEntryPoint(code, "timerFired"_L1, s, {QVariant::fromValue<QObject *>(&s)});
        (void)finishEntryPoint(*environment);
    }

    void call(const ScriptCodeAndLangStruct &code, const IJT &ticket)
    {
        // The job is claimed for the time of the run, and the run works with that claim.
        const auto run = std::make_shared<JobRun>(FileManager::instance().claim(ticket.getJobId()), ticket);
        // Shares no ownership: the pointer is built on an empty one, so the log, which is a single
        // instance for the whole process, is not deleted when the last user lets go.
        const std::shared_ptr<ILogInterface> log(std::shared_ptr<void>(), &Logging::instance());
        // What a killed run leaves in this folder is removed by the constructor at the next start.
        run->prepare(m_flow, log, std::chrono::minutes(1), m_places.root + "/temporary"_L1);
        const auto environment = std::make_shared<BaseFrameworkEnvironment>(
            FrameworkCall{.elementName = u"Script"_s, .mode = FrameworkRunMode::Processing, .log = log, .run = run});
        // `s` and the job share this one copy, so each sees what the other changes in it, while
        // the ticket of the run stays untouched by them.
        const auto copy = std::make_shared<IJT>(run->ticket());
        Tidewell s(m_flow, m_scriptId, environment, copy);
        Job job(copy, environment);
        // The order must match the parameters in the first line of the script that run() puts
        // together.
        callEntryPoint(code, "jobArrived"_L1, s, {QVariant::fromValue<QObject *>(&s), QVariant::fromValue<QObject *>(&job)});
        const JobResult result = finishEntryPoint(*environment);
        // Any other result means that the script itself went wrong. Ending here makes main report
        // a fault instead of comparing files that say little.
        if (result != JobResult::Finalize && result != JobResult::Hold)
            qFatal("The script has failed");
        run->close(result);
        // The job is listed after its run is closed, so the call for the next job can take it.
        // With three jobs, the first two are held one after the other, and the third call finds
        // both.
        if (result == JobResult::Hold)
            m_held << ticket.getJobId();
    }

    // Builds the same flow in each process. Tickets outlive a kill and name the flow and its
    // elements by id, and run() compares these with m_scriptId. So the id of the flow is fixed,
    // and the elements should be made in the same order each time.
    void makeFlow(bool isOnHold)
    {
        const auto flow = Flow::createEmptyFlow(u"Jobs"_s);
        flow->setId(u"1"_s);
        const FlowStaticInfoManager &types = FlowStaticInfoManager::instance();
        const auto add = [&](const QString &type, const QString &folder) {
            FlowObject element = flow->createFlowObject(types.getStaticObject(type));
            element.getField(u"Path"_s).setValue(folder);
            return element.getId();
        };
        // Which kind of connection is made depends on the type of the element it starts from, so
        // both elements must exist before they are connected.
        const auto connect = [&](const QString &from, const QString &to) {
            FlowObject connection =
                flow->createFlowObject(types.getStaticConnection(flow->getFlowObject(from).getType(), u"Filter"_s));
            connection.getField(u"Sourceobject"_s).setValue(from);
            connection.getField(u"Destobject"_s).setValue(to);
            return connection;
        };
        m_inId = add(u"Folder"_s, m_places.root + "/in"_L1);
        // The script element has no folder of its own, so its path stays empty.
        m_scriptId = add(u"ScriptElement"_s, {});
        connect(m_inId, m_scriptId);
        FlowObject toOut = connect(m_scriptId, add(u"Folder"_s, m_disk + "/out"_L1));
        // Only the connection behind the script can be on hold, as that is the way its results
        // take. The one in front of it stays open, or no job would reach the script.
        toOut.createField(u"Hold"_s).setValue(isOnHold ? u"Yes"_s : u"No"_s);
        // Comes last, when elements, connections and fields are complete. m_flow is null until
        // here, so nothing above may use it.
        m_flow = flow->freeze();
    }

    const Places m_places;
    // The place of "out" and "archive": the root, or the other folder if the way leads to another
    // disk.
    const QString m_disk;
    FlowPtr m_flow;
    QString m_inId;
    QString m_scriptId;

    // The jobs that wait, by their ids.
    QStringList m_held;
};

// Ties a case and a way to the functions that killAtCall runs. There is just one outcome,
// whichever call is hit, because the restart always follows and has to complete the work. `each`
// and `way` are captured by reference, so they must outlive the scenario; the places are copied.
Scenario scenarioOf(const ScriptCase &each, const Places &places, const Way &way)
{
    // `prepare` fills this and `act` uses it, both in the same forked process. The parent's
    // pointer stays empty, so every run begins with a new server. The outer shared pointer lets
    // the two functions, which have to be copyable, refer to the same one.
    const auto server = std::make_shared<std::unique_ptr<ScriptServer>>();
    // Reads like "A script sends its job, on one disk". The part of a name given on the command
    // line is looked for in this text.
    return {.name = "A script "_L1 + QLatin1StringView(each.name) + QLatin1StringView(way.name),
            .prepare =
                [=, &way] {
                    // Written here and not at the restart, so a file that gets lost on the way
                    // stays lost and shows as a fault. The same holds for the jobs below.
                    writeText(places.elsewhere + "/found/a.txt"_L1, "found");
                    *server = std::make_unique<ScriptServer>(places, way);
                    for (int job = 0; job < each.jobs; ++job)
                        (*server)->addJob();
                },
            .act = [=, &each] { (*server)->run(each); },
            .restart = [=, &each, &way] { ScriptServer(places, way).run(each); },
            .outcomes = {each.after}};
}

} // namespace

// Makes a scenario for every pair of a case and a way, in the order of the two lists.
std::vector<Scenario> scriptScenarios(const Places &places)
{
    std::vector<Scenario> scenarios;
    // Must stay a reference into the static list, as the scenarios keep referring to the element
    // after this function has returned. The same goes for the ways.
    for (const ScriptCase &each : cases) {
        for (const Way &way : ways)
            scenarios.push_back(scenarioOf(each, places, way));
    }
    return scenarios;
}
