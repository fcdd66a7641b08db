/*
 * Checks what becomes of an element's results once its work is over: which connections take them,
 * what the job's ticket then says, and where files stay when they cannot go on. A test builds an
 * element and its connections, starts a run, and passes result files to deliverResults, which also
 * closes the run with the outcome. Connections must exist before startRun, since the run works on
 * a copy of the flow. Delivery is merely another name for the fixture ElementRun.
 */
#include "corekit/element/element_run.h"
#include "support/disk_shortage.h"
#include "support/handle_shortage.h"

namespace {
using Delivery = ElementRun;
} // namespace

TEST_F(Delivery, TheFirstFileContinuesTheJobAndOthersJoinItsFamily)
{
    addElement(u"Uncompress"_s);
    connect(u"Out"_s);
    startRun();
    const QString job = run->ticket().getJobId();
    const QString one = write(run->workFolder() + u"/1"_s, "one");
    const QString two = write(run->workFolder() + u"/2"_s, "two");
    EXPECT_EQ(deliverResults({.dataPaths = {one, two}, .dataNames = {u"one.txt"_s, u"two.txt"_s}}), JobResult::Finalize);
    EXPECT_EQ(filesIn(u"Out"_s), (Files{{u"one.txt"_s, "one"}, {u"two.txt"_s, "two"}}));
    EXPECT_TRUE(filesIn(u"In"_s).isEmpty());
    // The id was read before delivery; that it now leads to one.txt shows that the first result
    // took over the job's identity.
    const std::optional<IJT> ticket = FileManager::instance().getFileIJTByPrefix(job);
    ASSERT_TRUE(ticket);
    EXPECT_TRUE(ticket->getActiveFileName().endsWith(u"one.txt"_s));
    const OccurrenceFullInfo last = ticket->getOccurrences().last();
    EXPECT_EQ(last.module, u"Uncompress"_s);
    EXPECT_EQ(last.element + u'>' + last.outElement, u"Uncompress>Out"_s);
}

TEST_F(Delivery, TrafficLightsChooseByTheOutcome)
{
    const struct
    {
        ResultLevel level;
        Files good;
        Files bad;
        Files logs;
        JobResult result;
    } cases[] = {
        {ResultLevel::Success, {{u"r.pdf"_s, "result"}}, {}, {{u"l.xml"_s, "log"}}, JobResult::Finalize},
        {ResultLevel::Warning, {{u"r.pdf"_s, "result"}}, {}, {}, JobResult::Finalize},
        {ResultLevel::Error, {}, {{u"r.pdf"_s, "result"}}, {}, JobResult::Finalize},
    };
    addElement(u"FTPSend"_s);
    connect(u"Good"_s, {{u"Warning"_s, u"Yes"_s}, {u"Error"_s, u"No"_s}});
    // The lights are set by outcome: Good accepts a warning and refuses an error, Bad refuses
    // success and warning, which leaves it the error alone.
    connect(u"Bad"_s, {{u"Success"_s, u"No"_s}, {u"Warning"_s, u"No"_s}});
    connect(u"Logs"_s, {{u"TrafficType"_s, u"Log"_s}}); // its error light exists for data only
    for (const auto &[level, good, bad, logs, result] : cases) {
        startRun();
        const QString data = write(run->workFolder() + u"/r.pdf"_s, "result");
        const QString log = write(run->workFolder() + u"/l.xml"_s, "log");
        EXPECT_EQ(deliverResults({.level = level, .dataPaths = {data}, .logPaths = {log}}), result);
        EXPECT_EQ(filesIn(u"Good"_s), good);
        EXPECT_EQ(filesIn(u"Bad"_s), bad);
        EXPECT_EQ(filesIn(u"Logs"_s), logs);
        // The cases share the folders, so each must leave them empty for the next one's
        // comparison.
        for (const QString &folder : {u"Good"_s, u"Bad"_s, u"Logs"_s}) {
            for (const QString &name : QDir(root.filePath(folder)).entryList(QDir::Files))
                QFile::remove(root.filePath(folder) + u'/' + name);
        }
    }
}

TEST_F(Delivery, TheLogTravelsAsDatasetWithEveryCopy)
{
    addElement(u"MailSend"_s);
    connect(u"One"_s, {{u"TrafficType"_s, u"Data with log"_s}, {u"DatasetName"_s, u"Report"_s}});
    connect(u"Two"_s);
    startRun();
    EXPECT_EQ(deliverResults({.dataPaths = {run->jobPath()}, .logText = "<r/>"}), JobResult::Finalize);
    EXPECT_EQ(filesIn(u"One"_s), (Files{{u"a.pdf"_s, "job"}}));
    EXPECT_EQ(filesIn(u"Two"_s), (Files{{u"a.pdf"_s, "job"}}));
    const QList<JobDataset> datasets = MetadataManager::instance().getJobDatasets(ticketIn(u"One"_s));
    ASSERT_EQ(datasets.size(), 1);
    EXPECT_EQ(datasets[0].name + u' ' + datasets[0].model, u"Report XML"_s);
    EXPECT_EQ(datasets[0].body, "<r/>");
    // Only the connection set to "Data with log" adds the dataset; the plain copy carries none.
    EXPECT_TRUE(ticketIn(u"Two"_s).getDatasets().isEmpty());
}

TEST_F(Delivery, AJobDoesNotLeaveWithoutTheLogThatItShouldCarry)
{
    addElement(u"MailSend"_s);
    connect(u"One"_s, {{u"TrafficType"_s, u"Data with log"_s}, {u"DatasetName"_s, u"Report"_s}});
    startRun();
    // A plain file now stands where the folder for datasets should be, so nothing can be stored
    // below it. The job must then stay in In rather than reach One without its log.
    MetadataManager::instance().setDatasetsFolder(write(root.filePath(u"no folder"_s), {}));
    EXPECT_EQ(deliverResults({.dataPaths = {run->jobPath()}, .logText = "<r/>"}), JobResult::Discard);
    EXPECT_EQ(filesIn(u"One"_s), Files());
    EXPECT_EQ(filesIn(u"In"_s), (Files{{u"a.pdf"_s, "job"}}));
}

// An element without connections can end in three ways here: a sender that succeeded is finished
// and its job vanishes, a sender that failed keeps the job in In, and an element such as Compress,
// whose result was meant for a successor, fails even after success.
TEST_F(Delivery, WhatNobodyTakesBecomesAProblemJobUnlessItWasSent)
{
    addElement(u"MailSend"_s);
    startRun();
    EXPECT_EQ(deliverResults({.dataPaths = {run->jobPath()}}), JobResult::Finalize) << "sent, and nothing left to do";
    EXPECT_TRUE(filesIn(u"In"_s).isEmpty());

    startRun();
    run->log().log(LogType::Error, u"'%1' has no addresses"_s, u"a.pdf"_s, LogWeight::Decisive);
    EXPECT_EQ(deliverResults({.level = ResultLevel::Error, .dataPaths = {run->jobPath()}}), JobResult::Discard);
    EXPECT_EQ(filesIn(u"In"_s), (Files{{u"a.pdf"_s, "job"}}));
    EXPECT_EQ(run->log().lastRecord().text, u"'%1' has no addresses; no outgoing connection accepts failed jobs"_s);

    addElement(u"Compress"_s);
    startRun();
    EXPECT_EQ(deliverResults({.dataPaths = {run->jobPath()}}), JobResult::Discard) << "it was to go on";
}

TEST_F(Delivery, OnlyLightsSendOneResultOverSeveralConnections)
{
    addElement(u"Compress"_s);
    connect(u"Out"_s);
    connect(u"Further"_s);
    startRun();
    EXPECT_EQ(deliverResults({.dataPaths = {run->jobPath()}}), JobResult::Finalize);
    EXPECT_EQ(filesIn(u"Out"_s), (Files{{u"a.pdf"_s, "job"}}));
    // Out was connected first and takes the result alone, whereas MailSend above gives each of its
    // two connections a copy.
    EXPECT_EQ(filesIn(u"Further"_s), Files());
}

TEST_F(Delivery, ResultsWaitWhereTheWayIsClosed)
{
    addElement(u"Compress"_s);
    const FlowObject connection = connect(u"Out"_s);
    for (const bool isHeld : {false, true}) {
        if (isHeld) {
            // The edit is made on a clone, and the second prepare() replaces the flow that
            // startRun gave this run. The fixture's own flow stays as it was.
            const auto edited = flow->clone();
            edited->getFlowObject(connection.getId()).getField(u"Hold"_s).setValue(u"Yes"_s);
            startRun();
            run->prepare(edited->freeze(), LogManager::instance().createLogInterface(u"Test"_s), std::chrono::hours(1),
                         root.path());
        } else {
            startRun();
            ASSERT_TRUE(QDir(root.filePath(u"Out"_s)).removeRecursively());
        }
        const QString result = write(run->workFolder() + u"/a.zip"_s, "zip");
        EXPECT_EQ(deliverResults({.dataPaths = {result}}), JobResult::Finalize);
        EXPECT_EQ(filesIn(u"In"_s), (Files{{u"a.zip"_s, "zip"}})) << "the work is done once";
        const IJT waiting = ticketIn(u"In"_s);
        EXPECT_EQ(waiting.getState(), IJTState::Waiting);
        EXPECT_EQ(waiting.isHeld(), isHeld);
        EXPECT_EQ(waiting.getActiveActionType(), u"Folder"_s);
        // ticketIn looks at the first file in the folder, so this one may not stay for the second
        // pass.
        QFile::remove(waiting.getActiveFileName());
    }
}

TEST_F(Delivery, TheDashboardTellsWhyFinishedWorkHasNoPlace)
{
    addElement(u"Compress"_s);
    connect(u"Out"_s);
    startRun();
    // Normally another file system than that of root, so that the result must be copied instead of
    // renamed; a rename would need no space.
    const QTemporaryDir otherDisk(u"/dev/shm/delivery-XXXXXX"_s);
    const QString result = write(otherDisk.filePath(u"a.zip"_s), "zip");
    const DiskShortage shortage;
    EXPECT_EQ(deliverResults({.dataPaths = {result}}), JobResult::Hold);
    const QList<ElementProblem> problems = ElementProblems::instance().all();
    ASSERT_EQ(problems.size(), 1);
    EXPECT_EQ(problems[0].message, u"Failed to move file; insufficient disk space on target volume"_s);
}

TEST_F(Delivery, AResultThatCannotBeReadFailsTheJob)
{
    addElement(u"Compress"_s);
    connect(u"Out"_s);
    startRun();
    const QString unreadable = u"/sys/class/net/lo/speed"_s; // It can be opened, and has a size.
    // So only reading it fails. That is the result's fault and discards the job, unlike the lack
    // of handles below, which only suspends it.
    EXPECT_EQ(deliverResults({.dataPaths = {unreadable}}), JobResult::Discard);
    EXPECT_EQ(run->log().lastRecord().argument, unreadable);
    EXPECT_EQ(filesIn(u"In"_s), (Files{{u"a.pdf"_s, "job"}}));
}

TEST_F(Delivery, WhatCannotBeOpenedBecauseTooMuchIsOpenFailsNoJob)
{
    addElement(u"Compress"_s);
    connect(u"Out"_s);
    startRun();
    const QString result = write(run->workFolder() + u"/a.zip"_s, "zip");
    // Starts only now, because writing the result and starting the run must still open files.
    const HandleShortage shortage;
    EXPECT_EQ(deliverResults({.dataPaths = {result}}), JobResult::Suspend);
}

// Senders hand on the job itself. Were it tried again, it would be sent again.
TEST_F(Delivery, AJobThatWasSentWaitsInItsPlace)
{
    addElement(u"MailSend"_s);
    connect(u"Out"_s);
    connect(u"Copy"_s);
    startRun();
    const QString job = run->jobPath();
    // Only Out vanishes, yet two files are expected in In: the share of Copy waits there too.
    ASSERT_TRUE(QDir(root.filePath(u"Out"_s)).removeRecursively());
    EXPECT_EQ(deliverResults({.dataPaths = {job}, .dataNames = {QFileInfo(job).fileName()}}), JobResult::Finalize);
    EXPECT_TRUE(QFile::exists(job));
    EXPECT_EQ(QDir(root.filePath(u"In"_s)).entryList(QDir::Files).size(), 2) << "one for each connection";
    EXPECT_EQ(FileManager::instance().getFileIJTByPrefix(run->ticket().getJobId())->getState(), IJTState::Waiting);
}

// The folder is removed with the run.
TEST_F(Delivery, ALinkToWhatLiesInItsOwnFolderBringsThat)
{
    addElement(u"Compress"_s);
    connect(u"Out"_s);
    startRun();
    const QString folder = run->workFolder();
    ASSERT_TRUE(QDir(folder).mkdir(u"parts"_s));
    write(folder + u"/parts/real.pdf"_s, "result");
    const QString elsewhere = write(root.filePath(u"elsewhere.pdf"_s), "elsewhere");
    QStringList results{folder + u"/parts/real.pdf"_s};
    // The list starts with the real file, so size() names the links 1.pdf to 4.pdf in the order of
    // the targets: a relative path, an absolute one, a folder, and a file outside the work folder.
    for (const QString &target : {u"parts/real.pdf"_s, results[0], folder + u"/parts"_s, elsewhere}) {
        results << folder + u"/%1.pdf"_s.arg(results.size());
        ASSERT_TRUE(QFile::link(target, results.last()));
    }
    EXPECT_EQ(deliverResults({.dataPaths = results}), JobResult::Finalize);
    const QDir out(root.filePath(u"Out"_s));
    // 1.pdf and 2.pdf arrive with the content of a file that is itself delivered. 3.pdf is absent
    // because it arrives as a folder, and filesIn lists files only.
    EXPECT_EQ(filesIn(u"Out"_s),
              (Files{{u"real.pdf"_s, "result"}, {u"1.pdf"_s, "result"}, {u"2.pdf"_s, "result"}, {u"4.pdf"_s, "elsewhere"}}));
    EXPECT_EQ(contentOf(out.filePath(out.entryList({u"*_3.pdf"_s}).value(0)) + u"/real.pdf"_s), "result");
    // The target outside the work folder remains when that is removed, so this one may stay a
    // link.
    EXPECT_EQ(QFile::symLinkTarget(out.filePath(out.entryList({u"*_4.pdf"_s}).value(0))), elsewhere);
}

// It may lead to a share that is away.
TEST_F(Delivery, ALinkThatLeadsNowhereGoesOn)
{
    addElement(u"FileType"_s);
    connect(u"Out"_s);
    startRun();
    const QString job = run->jobPath();
    ASSERT_TRUE(QFile::remove(job) && QFile::link(root.filePath(u"away"_s), job));
    EXPECT_EQ(deliverResults({.dataPaths = {job}}), JobResult::Finalize);
    // Qt lists a link without a target only with the System filter.
    EXPECT_EQ(QDir(root.filePath(u"Out"_s)).entryList(QDir::System).size(), 1);
}

TEST_F(Delivery, AJobWhoseShareIsAwayStaysAJob)
{
    addElement(u"FTPSend"_s);
    connect(u"Out"_s);
    const QString share = in.getFolderPath();
    for (const ResultLevel level : {ResultLevel::Success, ResultLevel::Error}) {
        startRun();
        // In itself goes away after the run began, so the job cannot be found. It must be kept for
        // later, whatever the outcome was.
        ASSERT_TRUE(QDir().rename(share, root.filePath(u"away"_s)));
        EXPECT_EQ(deliverResults({.level = level, .dataPaths = {run->jobPath()}}), JobResult::Suspend);
        // The next startRun needs the folder to put its job into.
        ASSERT_TRUE(QDir().rename(root.filePath(u"away"_s), share));
    }
}
