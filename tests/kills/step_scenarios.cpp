// The kinds of steps that jobs go through: each with a file, an empty one, one with a "._" companion and a folder, and each on
// one disk and between two.
#include "scenario.h"

#include "corekit/files/leftovers.h"
#include "corekit/files/path_text.h"
#include "corekit/flow/flow_static_info_manager.h"
#include "corekit/jobs/delivered_job.h"
#include "corekit/jobs/file_manager.h"
#include "corekit/jobs/job_step.h"
#include "corekit/tickets/count_manager.h"

#include <QDir>
#include <QFile>

using namespace Qt::StringLiterals;
using namespace ZECore;

namespace {

// A job as it is first handed in, with paths relative to the folder "new" of the root.
// prepareJob() enters just the top entry of the first path, so further files must lie in that same
// folder or be the "._" companion, which nobody names and which is expected to come along.
struct Shape
{
    const char *name;

    QStringList files;

    // Each file holds its own path, unless they say something else.
    QStringList contents = files;
};

// scenarioOf() keeps references to these elements in its lambdas, so they need static storage and
// must not become temporaries.
const Shape shapes[] = {
    {"A file", {"a.pdf"}},
    {"An empty file", {"a.pdf"}, {""}},
    {"A file with a companion", {"a.pdf", "._a.pdf"}},
    {"A folder", {"Brown/a", "Brown/b/c"}},
};

struct StepKind
{
    const char *name;

    // Says what the step does with the job. `disk` has the folders "out" and "last".
    std::function<void(JobStep &, const QString &disk)> describe;

    // How often the job is there afterwards, and the contents of what else is there.
    int copies = 1;
    // newResult() writes a file's name into it as its text, so "one" here stands for the content
    // of the file "one".
    QStringList results;
};

// Both the name and the content of the file that deliverEarlierJob() leaves in "last". A step that
// passes it as the name for "last" therefore meets a name that is taken.
const QString earlier = u"earlier"_s;

QString presentFile(const JobStep &step)
{
    return step.ticket().getActiveFileName();
}

void writeText(const QString &path, const QString &text)
{
    QDir().mkpath(folderOf(path));
    QFile file(path);
    // The count of bytes written is compared with the count of UTF-16 units, so texts must be
    // ASCII; an empty one passes as 0 == 0. flush() is part of the check because write() may only
    // fill the buffer, and a full disk would show up later.
    if (!file.open(QIODevice::WriteOnly) || file.write(text.toUtf8()) != text.size() || !file.flush())
        qFatal("Can't write '%s'", qUtf8Printable(path));
}

// Lies where an element works, so it is gone after a restart.
QString newResult(const JobStep &step, const QString &text)
{
    // For a job at root/in/a.pdf, two steps up lead to the root, which gives root/temporary/one.
    // restart() removes exactly this folder, and for a job bound for the other disk the result
    // still starts on the first.
    const QString path = folderOf(folderOf(presentFile(step))) + "/temporary/"_L1 + text;
    writeText(path, text);
    return path;
}

// Each call adds another Folder element to the one static flow, so steps can differ in their way
// with duplicates without changing each other's element.
FlowObject lastFolder(const QString &duplicates = u"Overwrite"_s)
{
    // The flow owns the element.
    static const auto flow = Flow::createEmptyFlow(u"Jobs"_s);
    const FlowObject folder = flow->createFlowObject(FlowStaticInfoManager::instance().getStaticObject(u"Folder"_s));
    folder.getField(u"StripUnikName"_s).setValue(u"Yes"_s);
    folder.getField(u"DuplicateLogic"_s).setValue(duplicates);
    return folder;
}

// A step that puts nothing, as in "ends", gives the job up, hence its 0 copies. The name "replaces
// an earlier delivery" is compared in scenarioOf(), so both places must change together.
const StepKind kinds[] = {
    {"moves on", [](JobStep &step, const QString &disk) { step.putJob(presentFile(step), disk + "/out"_L1); }},
    {"ends", [](JobStep &, const QString &) {}, 0},
    {"goes to two folders",
     [](JobStep &step, const QString &disk) {
         // Copies, because putJob() below still needs the same file for the job itself.
         step.putNewJob(presentFile(step), disk + "/out"_L1, {}, {}, JobStep::Take::Copy);
         step.putJob(presentFile(step), disk + "/out"_L1);
     },
     2},
    {"stays and is copied",
     [](JobStep &step, const QString &disk) {
         step.keepJob();
         step.putNewJob(presentFile(step), disk + "/out"_L1, {}, {}, JobStep::Take::Copy);
     },
     2},
    {"becomes two others",
     [](JobStep &step, const QString &disk) {
         step.putNewJob(newResult(step, u"one"_s), disk + "/out"_L1);
         step.putNewJob(newResult(step, u"two"_s), disk + "/last"_L1, {}, lastFolder());
     },
     0,
     {"one", "two"}},
    {"is replaced by its result",
     [](JobStep &step, const QString &) {
         // The result takes over the folder and name of the job's file, so the content alone tells
         // them apart. Afterwards "one" is expected and nothing of the shape, neither its
         // companion nor the files of a folder.
         step.putJob(newResult(step, u"one"_s), folderOf(presentFile(step)), fileNameOf(presentFile(step)));
     },
     0,
     {"one"}},
    {"joins an earlier delivery of the same name",
     [](JobStep &step, const QString &disk) {
         // An element has cut off the rest.
         step.putJob(presentFile(step), disk + "/last"_L1, earlier, lastFolder()).setOriginalName(earlier + ".2.pdf"_L1);
     }},
    {"becomes one with a companion beside an earlier delivery",
     [](JobStep &step, const QString &disk) {
         // Written but not mentioned to the step: the companion has to be found beside "one" by
         // its name.
         newResult(step, u"._one"_s);
         step.putNewJob(newResult(step, u"one"_s), disk + "/last"_L1, earlier, lastFolder(u"Add version number"_s));
     },
     0,
     {"._one", "one"}},
    {"replaces an earlier delivery",
     [](JobStep &step, const QString &disk) { step.putJob(presentFile(step), disk + "/last"_L1, earlier, lastFolder()); }},
};

void openRegistry(const QString &settings)
{
    QDir().mkpath(settings);
    Leftovers::instance().openRecord(settings + "/leftovers"_L1);
    DeliveredJob::openRecord(settings + "/delivered jobs.db"_L1);
    if (!CountManager::instance().setFileName(settings + "/CountSettings.xml"_L1) ||
        !FileManager::instance().open(settings + "/tickets"_L1))
        qFatal("Can't open the tickets");
}

void commit(JobStep &step)
{
    if (!step.commit(Logging::instance()))
        qFatal("A step has failed: %d", int(step.failure()));
}

// Takes a file in through a step of its own that starts without a claim. The job can be claimed by
// its number once that step is committed.
JobClaim enter(const QString &file, const QString &folder)
{
    JobStep step(u"1"_s, u"Jobs"_s);
    step.putNewJob(file, folder);
    commit(step);
    return FileManager::instance().claim(step.tickets().first().getJobId());
}

// A folder replaces only what a job has left there.
void deliverEarlierJob(const QString &root, const QString &disk)
{
    writeText(root + "/new/"_L1 + earlier, earlier);
    JobClaim job = enter(root + "/new/"_L1 + earlier, root + "/in"_L1);
    JobStep step(job);
    step.putJob(presentFile(step), disk + "/last"_L1, {}, lastFolder());
    commit(step);
}

JobClaim prepareJob(const Shape &shape, const QString &root, const QString &disk)
{
    for (const QString &folder : {root + "/in"_L1, disk + "/out"_L1, disk + "/last"_L1})
        QDir().mkpath(folder);
    openRegistry(root + "/settings"_L1);
    deliverEarlierJob(root, disk);
    for (qsizetype i = 0; i < shape.files.size(); ++i)
        writeText(root + "/new/"_L1 + shape.files[i], shape.contents[i]);
    // Cuts the path at its first slash: "Brown/a" enters the whole folder "Brown", while "a.pdf"
    // stays as it is.
    return enter(root + "/new/"_L1 + shape.files.first().section(u'/', 0, 0), root + "/in"_L1);
}

// As the start of a server, and its first look at each folder.
void restart(const QString &root, const QString &disk)
{
    // The records are opened again from the same settings before the folders are settled, since
    // settleStagedCopies() works with the file manager that this opens.
    openRegistry(root + "/settings"_L1);
    QDir(root + "/temporary"_L1).removeRecursively();
    for (const QString &folder : {root + "/in"_L1, disk + "/out"_L1, disk + "/last"_L1})
        (void)FileManager::instance().settleStagedCopies(folder);
}

QStringList sorted(QStringList contents)
{
    contents.sort();
    return contents;
}

Scenario scenarioOf(const StepKind &kind, const Shape &shape, const QString &root, const QString &disk)
{
    // prepare and act are separate closures that get copied, so they share the claim through a
    // pointer. act reads what prepare has stored and must run after it.
    const auto job = std::make_shared<JobClaim>();
    // The other kinds leave the earlier file in place, even those that deliver under its name.
    const bool replacesEarlier = kind.name == "replaces an earlier delivery"_L1;
    QStringList after = kind.results;
    // A folder that goes to two places gives Brown/a and Brown/b/c twice each, plus "earlier":
    // five entries. Duplicates stay in the list, so a lost copy is noticed.
    for (int copy = 0; copy < kind.copies; ++copy)
        after += shape.contents;
    if (!replacesEarlier)
        after << earlier;
    return {.name = QLatin1StringView(shape.name) + ' '_L1 + QLatin1StringView(kind.name) +
                    (disk == root ? ", on one disk"_L1 : ", between two disks"_L1),
            .prepare = [=, &shape] { *job = prepareJob(shape, root, disk); },
            .act =
                [=, &kind] {
                    JobStep step(*job);
                    kind.describe(step, disk);
                    commit(step);
                },
            .restart = [=] { restart(root, disk); },
            .outcomes = {sorted(shape.contents + QStringList{earlier}), sorted(after)}};
}

} // namespace

std::vector<Scenario> stepScenarios(const Places &places)
{
    // Nine kinds, four shapes and two places for the disk make 72 scenarios.
    std::vector<Scenario> scenarios;
    for (const StepKind &kind : kinds) {
        for (const Shape &shape : shapes) {
            for (const QString &disk : {places.root, places.elsewhere})
                scenarios.push_back(scenarioOf(kind, shape, places.root, disk));
        }
    }
    return scenarios;
}
