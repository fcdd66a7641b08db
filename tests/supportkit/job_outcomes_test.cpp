/*
 * Runs short scripts against a flow and checks where files, tickets and log records are once a
 * call has succeeded, failed, waited or been cut short. A typical test enters files as jobs, puts
 * claims of waiting jobs into manager->held, lets run() or fireTimer() execute the script and
 * compares the folders "in", "out", "logs", "waiting" and "problems". Other tests drive MovedFiles
 * directly, which notes moves on disk so that they can be undone even after a restart.
 * Replacements of renameat2, lstat and statx simulate a share that breaks off; a test that sets
 * their thread-local state must set it back.
 */
#include "supportkit/script_bench.h"

#include "corekit/base/capacity.h"
#include "corekit/files/known_mounts.h"
#include "corekit/files/leftovers.h"
#include "corekit/files/path_text.h"
#include "corekit/files/tree_copy.h"
#include "corekit/jobs/next_hop.h"
#include "corekit/jobs/step_work.h"
#include "corekit/log/message_text.h"
#include "corekit/problems/element_problems.h"
#include "platform/files.h"
#include "support/disk_shortage.h"
#include "support/full_disk.h"
#include "support/refused_calls.h"
#include "support/wait.h"
#include "supportkit/environment/moved_files.h"
#include "supportkit/io/file.h"

#include <sys/syscall.h>
#include <thread>

using namespace ZECore;

namespace {

// Adds to the bench a table check that runs one case in both script languages, a call without an
// arrived job, and a forged note of an interrupted move. The tests share the members of the bench,
// such as flow, manager, log and result, so a test that loops has to empty the folders itself
// before its next round.
class JobOutcomes : public ScriptBench
{
protected:
    // One row of the outcome table. Both scripts have to express the same commands, because they
    // are measured against the same result, folders and record.
    struct Case
    {
        const char *js;
        const char *vb;
        JobResult result;
        // Entries have the form "name: content", as files() lists them. The comparison covers the
        // whole folder, so an additional file fails the case just as a missing one does.
        QStringList out;
        QStringList logs;
        QString reason; // the decisive record
    };

    // Runs the case twice, first as JavaScript and then as VBScript, each time with a fresh job
    // "a.txt" that contains "A". The text of the script is attached to each expectation, because
    // otherwise a failure in the loop would not tell which language it concerns.
    void expectOutcome(const Case &entry)
    {
        for (const ScriptCodeAndLangStruct &code : {javaScript(entry.js), vbScript(entry.vb)}) {
            const IJT ticket = enter("a.txt", "A");
            run(code, ticket);
            EXPECT_EQ(result, entry.result) << code.text;
            EXPECT_EQ(files("out"), entry.out) << code.text;
            EXPECT_EQ(files("logs"), entry.logs) << code.text;
            // The job's file leaves "in" exactly when the result is Finalize. Hold, Suspend and
            // Discard each leave one file there, even if the script has removed it:
            // "File.remove(job.getPath())" ends as Discard and the count is still 1.
            EXPECT_EQ(files("in").size(), entry.result == JobResult::Finalize ? 0 : 1) << code.text;
            EXPECT_EQ(log->lastRecord().text, entry.reason) << code.text;
            // Whatever the outcome, the temporary files that the script has created through
            // createPathWithName() and its like have to be gone once the call has ended.
            EXPECT_TRUE(QDir(path("temp/12/ScriptElement/Bench")).isEmpty()) << code.text;
            // The second language has to find the same empty folders as the first. With "a.txt"
            // left over from the JavaScript round, the VBScript round would count two files in
            // "in" or "out".
            for (const char *folder : {"in", "out", "logs"})
                for (const QString &file : QDir(path(folder)).entryList(QDir::Files))
                    QFile::remove(path(folder) + '/' + file);
        }
    }

    // Calls timerFired with the commands.
    void fireTimer(const QString &commands)
    {
        // The environment gets a folder for ticks instead of a job run, and the null ticket below
        // means that no job has arrived. Such a script can work only with jobs that it makes and
        // with those in manager->held.
        const auto tick = std::make_shared<BaseFrameworkEnvironment>(FrameworkCall{.tickFolder = path("ticks")});
        Tidewell s(flow, scriptId, tick, nullptr);
        manager->callEntryPoint({"function timerFired(s) {" + commands + "}"}, QLatin1StringView("timerFired"), s,
                                {QVariant::fromValue<QObject *>(&s)});
        // The call is settled here, after the script has returned.
        // ACallWhoseRunIsClosedSendsNothing depends on this split: it closes the run between the
        // two steps, and nothing may have left by then.
        manager->finishEntryPoint(*tick);
    }

    // As a server leaves it that is killed while a script moves the job.
    void noteMoveOf(const IJT &job, const QString &to)
    {
        // The identity in the note is read from the file itself, so this has to be called while
        // the job is still at its place. Tests that need it elsewhere move or remove it
        // afterwards.
        const QString file = job.getActiveFileName();
        // Four fields: where the file came from, where it goes, an empty one, and the identity by
        // which a later start tells this file from another one at the same path. They are joined
        // by a zero character, which cannot occur in a path.
        const QStringList noted{file, to, {}, platform::identityOf(file)};
        // write() takes a path below the root, so the folder of the notes is put together again
        // from "settings" and its last part. The name starts with the job's id, which is how the
        // notes of one job are found with a pattern such as "id.*".
        write("settings/" + QFileInfo(manager->getMovedFilesFolder()).fileName() + '/' + job.getJobId() + ".1.moved",
              noted.join(QChar(0)).toUtf8());
    }
};

// To the share with the folder "outside", for this thread.
enum class Line { Whole, BreaksAtRename, BreaksBeforeRename, Broken };
// Whole lets everything through. BreaksAtRename carries out the next rename but reports a failure,
// BreaksBeforeRename reports the failure without renaming, and both then turn into Broken. The
// value outlives a test, so one that changes it has to set it back to Whole, or the next test in
// this thread would start with a broken line.
thread_local Line line = Line::Whole;

// When QFileInfo asks next.
thread_local bool losesAnswer = false;

// Follows the convention of the calls it stands for: -1 and errno. EHOSTDOWN matters, because it
// says that nobody knows about the file, whereas ENOENT would say that the file is missing, and
// the code under test has to keep these two apart.
int giveNoAnswer()
{
    errno = EHOSTDOWN;
    return -1;
}

} // namespace

// These take the place of the functions of the system's library.
int renameat2(int from, const char *name, int to, const char *newName, unsigned flags) noexcept
{
    // The real call is made directly through syscall(), since the name renameat2 now leads to this
    // very function. Its result is kept aside because BreaksAtRename needs the effect of the
    // rename without its answer.
    const int result = line == Line::BreaksBeforeRename ? -1 : int(::syscall(SYS_renameat2, from, name, to, newName, flags));
    if (line != Line::BreaksAtRename && line != Line::BreaksBeforeRename)
        return result;
    // From now on a rename reaches the system again, as neither breaking state holds any more.
    // What still fails is lstat() below "/outside/", so the caller cannot find out by asking
    // whether its rename took place.
    line = Line::Broken;
    return giveNoAnswer();
}

// Only a path with "/outside/" in it loses its answer. The folder itself, as "…/outside" without a
// slash at the end, and files elsewhere are still found. The others are passed on with
// AT_SYMLINK_NOFOLLOW, which keeps the meaning of lstat(): a link is described, not its target.
int lstat(const char *path, struct stat *status) noexcept
{
    const bool isAway = line == Line::Broken && std::string_view(path).find("/outside/") != std::string_view::npos;
    return isAway ? giveNoAnswer() : ::fstatat(AT_FDCWD, path, status, AT_SYMLINK_NOFOLLOW);
}

// Makes one question of QFileInfo fail and lets the others through. A call without
// AT_SYMLINK_NOFOLLOW is taken for one of QFileInfo.
int statx(int folder, const char *path, int flags, unsigned mask, struct statx *status) noexcept
{
    const bool isQFileInfo = !(flags & AT_SYMLINK_NOFOLLOW);
    // The order of the two conditions matters: a question that does not follow links must not use
    // up the flag. std::exchange then clears it, so the second question of QFileInfo already gets
    // its real answer.
    if (isQFileInfo && std::exchange(losesAnswer, false))
        return giveNoAnswer();
    return int(::syscall(SYS_statx, folder, path, flags, mask, status));
}

// The table of basic outcomes. If the script sends nothing, the job is discarded with a record,
// setAutoComplete(false) turns this into Hold, and failAndRetry() gives Suspend. A failure
// outweighs what was sent before: sendToSingle() followed by fail() gives Discard and an empty
// "out". The reason is compared before its placeholders are filled, hence "bad %1" and not "bad
// day".
TEST_F(JobOutcomes, FollowWhatTheScriptAskedFor)
{
    // Some rows differ in one detail only. A report sent before setAutoComplete(false) is
    // delivered, but before failAndRetry() it is not, as the next try sends it again. A job whose
    // file the script has removed cannot wait, so there setAutoComplete(false) still ends in
    // Discard. A new file that was sent and then removed is delivered nevertheless.
    for (const Case &entry : std::initializer_list<Case>{
             {"job.sendToSingle(job.getPath())", "job.sendToSingle job.getPath", JobResult::Finalize, {"a.txt: A"}, {}, {}},
             {"const p = job.createPathWithExtension('html'); File.write(p, 'B'); job.sendToData(1, p); job.sendToData(1, "
              "job.getPath())",
              "p = job.createPathWithExtension(\"html\")\nFile.write p, \"B\"\njob.sendToData 1, p\njob.sendToData 1, "
              "job.getPath",
              JobResult::Finalize,
              {"a.html: B", "a.txt: A"},
              {},
              {}},
             {"job.sendToLog(2, job.getPath(), 'report.txt'); job.sendToNull(job.getPath())",
              "job.sendToLog 2, job.getPath, \"report.txt\"\njob.sendToNull job.getPath",
              JobResult::Finalize,
              {},
              {"report.txt: A"},
              {}},
             {"job.sendToSingle(job.getPath()); job.fail('bad %1', 'day')",
              "job.sendToSingle job.getPath\njob.fail \"bad %1\", \"day\"",
              JobResult::Discard,
              {},
              {},
              "bad %1"},
             {"job.sendToSingle('/no/such/file')",
              "job.sendToSingle \"/no/such/file\"",
              JobResult::Discard,
              {},
              {},
              "The script sent '%1', which does not exist"},
             {"const p = job.createPathWithName('b'); File.write(p, 'B'); job.sendToSingle(p); File.remove(p)",
              "p = job.createPathWithName(\"b\")\nFile.write p, \"B\"\njob.sendToSingle p\nFile.remove p",
              JobResult::Finalize,
              {"b: B"},
              {},
              {}},
             {"const p = job.createPathWithName('b'); File.write(p, 'B'); job.sendToSingle(p); File.remove(p); job.fail('first')",
              "p = job.createPathWithName(\"b\")\nFile.write p, \"B\"\njob.sendToSingle p\nFile.remove p\njob.fail \"first\"",
              JobResult::Discard,
              {},
              {},
              "first"},
             {"job.sendToLog(2, job.getPath(), 'report.txt'); job.setAutoComplete(false)",
              "job.sendToLog 2, job.getPath, \"report.txt\"\njob.setAutoComplete False",
              JobResult::Hold,
              {},
              {"report.txt: A"},
              {}},
             {"job.sendToLog(2, job.getPath(), 'report.txt'); job.failAndRetry('later')",
              "job.sendToLog 2, job.getPath, \"report.txt\"\njob.failAndRetry \"later\"",
              JobResult::Suspend,
              {},
              {},
              {}},
             {"const p = job.createPathWithName('b'); File.write(p, 'B'); job.sendToSingle(p); File.remove(p); "
              "job.failAndRetry('later')",
              "p = job.createPathWithName(\"b\")\nFile.write p, \"B\"\njob.sendToSingle p\nFile.remove p\n"
              "job.failAndRetry \"later\"",
              JobResult::Suspend,
              {},
              {},
              {}},
             {"File.remove(job.getPath())",
              "File.remove job.getPath",
              JobResult::Discard,
              {},
              {},
              "Script did not send job '%1'"},
             {"File.remove(job.getPath()); job.setAutoComplete(false)",
              "File.remove job.getPath\njob.setAutoComplete False",
              JobResult::Discard,
              {},
              {},
              "Script did not send job '%1'"},
             {"job.sendTo(s.getInConnections().at(0), job.getPath())",
              "job.sendTo s.getInConnections.at(0), job.getPath",
              JobResult::Discard,
              {},
              {},
              "No outgoing connection accepts this job"},
             {"job.setAutoComplete(false)", "job.setAutoComplete False", JobResult::Hold, {}, {}, {}},
             {"job.failAndRetry('later')", "job.failAndRetry \"later\"", JobResult::Suspend, {}, {}, {}},
             {"", "", JobResult::Discard, {}, {}, "Script did not send job '%1'"}})
        expectOutcome(entry);
}

// If no connection takes failed jobs, the reason the script has logged must not be lost. The
// decisive record therefore joins both: the script's own error text first, then why the job could
// not leave.
TEST_F(JobOutcomes, WhatHasFailedIsToldWhenNoConnectionIsForErrors)
{
    // A frozen flow is shared and not changed; a test that needs another setting clones it,
    // changes the clone and freezes that. It has to happen before run(), which hands the current
    // flow to the script.
    const auto changed = flow->clone();
    changed->getOutgoingConnections(scriptId).first().getField("Error").setValue("No");
    flow = changed->freeze();
    run(javaScript("job.log(3, 'A font is missing'); job.sendToData(3, job.getPath())"), enter("a.txt", "A"));
    EXPECT_EQ(log->lastRecord().text, "A font is missing; no outgoing connection accepts failed jobs");
}

// Goes through the ways in which a script can end with an error, in both languages, and checks the
// record of each. In none of them may anything be delivered, even where sendToSingle() came first.
TEST_F(JobOutcomes, AScriptThatEndsWithAnErrorDeliversNothing)
{
    run(javaScript("job.sendToSingle(job.getPath());\nnonsense()"), enter("a.txt", "A"));
    EXPECT_EQ(result, JobResult::Discard);
    EXPECT_EQ(log->lastRecord().text, "Error in line %12 of script %13: %11");
    EXPECT_EQ(log->lastRecord().argument, QString(conv("ReferenceError: nonsense is not defined") + ",3,Bench"));
    run(javaScript("job.fail('first'); nonsense()"), enter("a.txt", "A"));
    // The job had already failed with its own message when the script broke off. That message
    // stays the last record, since it tells more than the error that followed.
    EXPECT_EQ(log->lastRecord().text, "first");
    run(javaScript("s.createNewJob().fail('other'); job.fail('own%20%1.pdf')"), enter("a.txt", "A"));
    // Percent signs in a message of the script are plain text. Filling the record must neither
    // take "%1" for a placeholder nor decode "%20", so the name comes out unchanged. The last
    // record is that of the job itself, although a new job has failed before it.
    EXPECT_EQ(fillMessage(log->lastRecord()), "own%20%1.pdf");
    run(javaScript("job.nosuch()"), enter("a.txt", "A"));
    EXPECT_TRUE(log->lastRecord().argument.contains("Property 'nosuch' of object Job is not a function"));
    run(javaScript("\n\nnew Statement()"), enter("a.txt", "A"));
    EXPECT_TRUE(log->lastRecord().argument.endsWith(",4,Bench")) << log->lastRecord().argument;
    run(javaScript("throw 'No paper'"), enter("a.txt", "A"));
    // A script may throw any value, not just an Error object. A plain string has no line, so the
    // message holds the text alone.
    EXPECT_EQ(fillMessage(log->lastRecord()), "Error in the script: No paper");
    run(vbScript("job.sendToSingle job.getPath\nx = 1 / 0"), enter("a.txt", "A"));
    EXPECT_EQ(result, JobResult::Discard);
    EXPECT_EQ(log->lastRecord().argument, QString("11," + conv("Division by zero") + ",3," + conv("x = 1 / 0")));
    run(vbScript("x = = 1"), enter("a.txt", "A"));
    // This script cannot even be parsed. The record says that the check of the syntax failed, not
    // that a line of a running script did.
    EXPECT_EQ(log->lastRecord().text, "Error while checking VBScript syntax: %1");
    EXPECT_TRUE(files("out").isEmpty());
    // Eight calls were made, six in JavaScript and two in VBScript, each with a job of its own.
    // All eight files are still here, because a discarded job keeps its file at its place.
    EXPECT_EQ(files("in").size(), 8);
}

// What a script changes in a ticket goes along with the results, or stays with the job that waits.
TEST_F(JobOutcomes, KeepTheChangesOfTheTicket)
{
    // Three jobs for three ways: one is sent on, one stays with setAutoComplete(false), and one
    // waits from an earlier call and is merely changed by the script of the first.
    const IJT sent = enter("a.txt", "A");
    const IJT waiting = enter("b.txt", "B");
    const IJT held = enter("held.txt", "H");
    manager->held.push_back(FileManager::instance().claim(held.getJobId()));
    run(javaScript("s.getJobs().at(0).setPrivateData('n', '6'); job.setPrivateData('n', '7'); "
                   "job.addBottomHierarchySegment('../x'); job.addEmailAddress('a@b.c');"
                   "job.sendToSingle(job.getPath())"),
        sent);
    run(vbScript("job.setPrivateData \"n\", \"8\"\njob.setAutoComplete False"), waiting);
    const auto ticket = FileManager::instance().getFileIJTByPrefix(sent.getJobId());
    ASSERT_TRUE(ticket);
    EXPECT_EQ(ticket->getPrivateData("n"), "7");
    // The slash within the segment has become an underscore: "../x" is kept as "/.._x". One call
    // adds one level, and the name cannot lead out of the destination folder.
    EXPECT_EQ(ticket->getLocationPath(), "/.._x");
    EXPECT_EQ(ticket->getEmailList().first().addresses, QStringList{"a@b.c"});
    // The held job was neither sent nor ended, yet its change has to be saved, or the script would
    // work with the old value when it gets the job the next time.
    EXPECT_EQ(FileManager::instance().getFileIJTByPrefix(held.getJobId())->getPrivateData("n"), "6");
    EXPECT_EQ(FileManager::instance().getFileIJTByPrefix(waiting.getJobId())->getPrivateData("n"), "8");
}

// A first failAndRetry() suspends the job, a second one in the same place discards it. Sending the
// job on starts the count anew, which the order of the four runs shows.
TEST_F(JobOutcomes, TheSecondFailureInOnePlaceIsFinal)
{
    const QString jobId = enter("a.txt", "A").getJobId();
    const QString fail = "job.failAndRetry('later')";
    const QString send = "job.sendToSingle(job.getPath())";
    // Run 1 fails and is suspended. Run 2 succeeds, which clears the mark. Run 3 is therefore a
    // first failure again and is suspended too, and only run 4, which follows a failure directly,
    // is final.
    for (const auto &[script, expected] : {std::pair(fail, JobResult::Suspend),
                                           {send, JobResult::Finalize},
                                           {fail, JobResult::Suspend},
                                           {fail, JobResult::Discard}}) {
        // The ticket is fetched anew for each run. The one from enter() would not contain what the
        // run before has noted in it, and each failure would look like the first.
        run(javaScript(script), *FileManager::instance().getFileIJTByPrefix(jobId));
        EXPECT_EQ(result, expected);
    }
    EXPECT_EQ(log->lastRecord().text, "later");
}

// A new job that was made in a call which is to be repeated must not leave, since the repeated
// script makes it again. It leaves with the last try, when no repetition follows.
TEST_F(JobOutcomes, AJobThatIsTriedAgainSendsItsNewJobsOnce)
{
    const QString note = write("note.txt", "N");
    const QString jobId = enter("a.txt", "A").getJobId();
    // The numbers are what lies in "out" after each run. failProcess() holds the job and does not
    // count as its failure: 0. The first failAndRetry() suspends it: still 0. The second one is
    // final, no further run will make the new job, so it is sent: 1.
    for (const auto &[end, sent] :
         {std::pair("failProcess('off')", 0), {"failAndRetry('busy')", 0}, {"failAndRetry('busy')", 1}}) {
        run(javaScript("s.createNewJob().sendToSingle('" + note + "'); job." + end),
            *FileManager::instance().getFileIJTByPrefix(jobId));
        EXPECT_EQ(files("out").size(), sent) << end;
    }
}

// Tells apart two kinds of changes that a script makes before it asks for another try. Folder and
// mail text are additions that the script makes again, so they are taken back; private data is
// meant to carry something from one try to the next, so it stays.
TEST_F(JobOutcomes, AJobThatIsTriedAgainGetsItsFolderAndItsMailTextOnce)
{
    const QString jobId = enter("a.txt", "A").getJobId();
    const QString add = "job.addTopHierarchySegment('alpha'); job.appendEmailBody('Thanks');"
                        "job.setPrivateData('n', job.getPrivateData('n') + 'x');";
    // Three runs of the same additions: two that end in another try and one that sends the job.
    // Each run reads the ticket as the one before has left it.
    for (const char *end : {"job.failAndRetry('away')", "job.failProcess('away')", "job.sendToSingle(job.getPath())"})
        run(javaScript(add + end), *FileManager::instance().getFileIJTByPrefix(jobId));
    const auto ticket = FileManager::instance().getFileIJTByPrefix(jobId);
    ASSERT_TRUE(ticket);
    EXPECT_EQ(ticket->getLocationPath(), "/alpha");
    EXPECT_EQ(ticket->getEmailList().first().bodyText, "Thanks");
    // Each of the three runs has added one "x" to what it found, so private data survives a retry.
    // The folder and the mail text, added three times as well, appear once.
    EXPECT_EQ(ticket->getPrivateData("n"), "xxx");
}

// A report goes to the connection for logs as a file and also travels in the ticket of its job as
// the dataset "Log". The two halves check this with a reachable destination and with one that is
// away.
TEST_F(JobOutcomes, AReportTravelsWithTheDataAndAlone)
{
    const auto script = vbScript("report = job.createPathWithExtension(\"xml\")\nFile.write report, \"<pages>7</pages>\"\n"
                                 "job.sendToLog 1, report, \"report.xml\", \"XML\"\njob.sendToData 1, job.getPath");
    // The checks with ASSERT in it leave this lambda, not the test, so a failure of the first call
    // does not keep the second one from running.
    const auto expectReport = [&](const char *folder) {
        const IJT job = enter("a.txt", "A");
        run(script, job);
        EXPECT_EQ(result, JobResult::Finalize);
        EXPECT_TRUE(files(folder).contains("report.xml: <pages>7</pages>"));
        // An absent ticket becomes an empty one. The check of the datasets then fails with a
        // message, whereas using the empty optional directly would end the program.
        const IJT sent = FileManager::instance().getFileIJTByPrefix(job.getJobId()).value_or(IJT());
        ASSERT_EQ(sent.getDatasets().size(), 1);
        EXPECT_EQ(sent.getDatasets().first().name, "Log");
        EXPECT_EQ(sent.getDatasets().first().model, "XML");
        // "<pages>7</pages>" has 7 + 1 + 8 = 16 characters, so the dataset holds the complete
        // report and not just an empty file with the right name.
        EXPECT_EQ(QFileInfo(MetadataManager::instance().getDatasetPath(sent, "Log")).size(), 16);
    };
    expectReport("logs");
    // Without "out" the data cannot be delivered and waits in "in", and the report then stays
    // there together with it.
    ASSERT_TRUE(QDir().rename(path("out"), path("away")));
    expectReport("in");

    // A plain file takes the place of the folder for datasets, so none can be stored. The job must
    // not go on without its report: it is suspended, and its file stays.
    QDir(path("datasets")).removeRecursively();
    write("datasets", "in the way");
    run(script, enter("b.txt", "B"));
    EXPECT_EQ(result, JobResult::Suspend);
    EXPECT_EQ(files("in").filter("b.txt"), QStringList{"b.txt: B"});
}

// It may wait for its connection, or for the script, or become a problem job.
TEST_F(JobOutcomes, AJobThatIsItsOwnReportKeepsItsFileWhenItStays)
{
    // The first connection takes data and is on hold, so what is sent there waits in "in". The
    // same file is thus the job that stays and the source of the report that leaves.
    const auto onHold = flow->clone();
    FlowObject data = onHold->getOutgoingConnections(scriptId).first();
    data.getField("TrafficType").setValue("Data");
    data.getField("Hold").setValue("Yes");
    flow = onHold->freeze();
    const QStringList both{"a.txt: A", "report.txt: A"};
    // In the first two rows the report is a copy and the job keeps its file. In the last one
    // nothing but a report was sent, so the job is discarded, and the report is not delivered
    // either.
    for (const auto &[end, expected, files] : {std::tuple("job.sendToData(1, job.getPath())", JobResult::Finalize, both),
                                               {"job.setAutoComplete(false)", JobResult::Hold, both},
                                               {"", JobResult::Discard, {"a.txt: A"}}}) {
        const IJT job = enter("a.txt", "A");
        run(javaScript(QString("job.sendToLog(1, job.getPath(), 'report.txt');") + end), job);
        EXPECT_EQ(result, expected) << end;
        // The structured binding "files" hides the method of that name, hence "this->".
        EXPECT_EQ(this->files("in") + this->files("logs"), files) << end;
        QFile::remove(job.getActiveFileName());
        QDir(path("logs")).removeRecursively();
        QDir(root.path()).mkpath("logs");
    }
}

// A script may write its result straight into the destination folder and then send it there.
// Source and target are the same path, so there is nothing to move, but the job has to end
// properly all the same.
TEST_F(JobOutcomes, AResultThatLiesInItsPlaceAlreadyLeavesNoJobBehind)
{
    const auto stripping = flow->clone();
    FlowObject out = stripping->getFlowObject(stripping->getOutgoingConnections(scriptId).first().destinationId());
    // With the unique prefix stripped, the target of "made.txt" is exactly the path where the
    // script has put it. With a prefix the names would differ and the file would simply be
    // renamed.
    out.getField("StripUnikName").setValue("Yes");
    flow = stripping->freeze();
    const QString made = path("out/made.txt");
    const QString send = "File.write('" + made + "', 'B'); job.sendToData(1, '" + made + "');";
    run(javaScript(send), enter("a.txt", "A"));
    // "in" is empty: the job that sent nothing but this file has ended, although its own file was
    // not sent. In the second run that one is sent too, and both results lie in "out".
    EXPECT_EQ(files("in") + files("out"), QStringList{"made.txt: B"});
    run(javaScript(send + "job.sendToData(1, job.getPath())"), enter("a.txt", "A"));
    EXPECT_EQ(files("in") + files("out"), (QStringList{"a.txt: A", "made.txt: B"}));
}

TEST_F(JobOutcomes, AReportOfAWaitingJobLeavesThoughTheScriptRemovesItOrSendsItOfOthers)
{
    // Two things that might spoil the delivery of the report: the script removes the file after
    // sending it, or the job that has arrived sends the same file as well. In either case it has
    // to arrive as "r", and it must not stay in "in", where it would look like a new job.
    for (const char *then : {"File.remove(report)", "job.sendToLog(1, report, 'r')"}) {
        manager->held.push_back(FileManager::instance().claim(enter("held.txt", "H").getJobId()));
        run(javaScript("const held = s.getJobs().at(0), report = '" + path("in/report.txt") +
                       "'; File.write(report, 'R'); held.sendToLog(1, report, 'r'); job.sendToData(1, job.getPath());" + then),
            enter("a.txt", "A"));
        EXPECT_EQ(result, JobResult::Finalize) << then;
        EXPECT_EQ(files("in"), QStringList{"held.txt: H"}) << then;
        EXPECT_TRUE(files("logs").contains("r: R")) << then;
        for (const char *folder : {"in", "logs"}) {
            QDir(path(folder)).removeRecursively();
            QDir(root.path()).mkpath(folder);
        }
    }
}

// A new job need not send any data. Its report is delivered, and the job that has arrived goes on
// independently.
TEST_F(JobOutcomes, ANewJobMayBeNothingButAReport)
{
    run(javaScript("const made = s.createNewJob(), report = made.createPathWithName('report.txt'); File.write(report, 'R');"
                   "made.sendToLog(1, report, 'report.txt'); job.sendToSingle(job.getPath())"),
        enter("a.txt", "A"));
    EXPECT_EQ(files("out") + files("logs"), (QStringList{"a.txt: A", "report.txt: R"}));
}

// A job made in a call inherits the owner and the arrival stamp of the job that the call is for,
// and the ticket of the result in "out" has to show both.
TEST_F(JobOutcomes, ANewJobBelongsToTheOwnerOfTheOneThatHasArrivedAndHasArrivedWithIt)
{
    IJT job = enter("a.txt", "A");
    // The owner is set on the ticket that is handed to run(), so the new job can have it only from
    // the job of this call.
    job.setOwner("anna");
    const QString makeAnother = "const made = s.createNewJob(), path = made.createPathWithName('b.txt'); File.write(path, 'B');"
                                "made.sendToSingle(path); job.sendToNull(job.getPath());";
    run(javaScript(makeAnother), job);
    const QFileInfoList made = QDir(path("out")).entryInfoList(QDir::Files);
    ASSERT_EQ(made.size(), 1);
    const IJT ticket = FileManager::instance().getFileIJT(made.first().filePath()).value_or(IJT());
    EXPECT_EQ(ticket.getOwner(), "anna");
    EXPECT_EQ(ticket.getArrivalStamp(), job.getArrivalStamp());

    // If the script renews the stamp of its job first, a job made afterwards gets the renewed one.
    // The comparison is made in the script and comes back as the value that it returns.
    const auto isLast =
        run(javaScript("job.refreshArrivalStamp();" + makeAnother + "return made.getArrivalStamp() == job.getArrivalStamp()"),
            enter("a.txt", "A"));
    EXPECT_TRUE(isLast.toBool());
}

TEST_F(JobOutcomes, HeldJobsThatHaveArrivedTogetherComeInTheOrderInWhichTheyWereMade)
{
    // Copies are made in any order.
    for (char page = 'z'; page >= 'a'; --page) {
        IJT ticket = enter("page.txt", QByteArray(1, page));
        // The 26 tickets share one stamp, so arrival cannot decide. What remains is the family id,
        // which is derived from the letter, and the loop runs from z to a so that the order in
        // which the jobs were entered would yield the alphabet backwards.
        ticket.setArrivalStamp(1);
        ticket.setFamilyID(JobName::prefixFor(page));
        manager->held.push_back(FileManager::instance().claim(ticket.getJobId()));
        ASSERT_TRUE(manager->held.back().save(ticket));
    }
    const QVariant book = run(javaScript("const pages = s.getJobs(); let book = '';"
                                         "for (let i = 0; i < pages.length; ++i) book += File.read(pages.at(i).getPath());"
                                         "return book"),
                              enter("last.txt", "L"));
    // Each page holds one letter, so the text that the script reads together shows the order of
    // getJobs() directly.
    EXPECT_EQ(book.toString(), "abcdefghijklmnopqrstuvwxyz");
}

// First a script that breaks off after sending a held job, then one that collects both held jobs
// into a new one. The first must change nothing, so that the second still finds everything.
TEST_F(JobOutcomes, HeldJobsAreCollectedAndSentOn)
{
    const IJT first = enter("a.txt", "A");
    const IJT second = enter("b.txt", "B");
    const IJT trigger = enter("c.txt", "C");
    // Clearing the list gives up the claims of the round before. A job can be claimed again only
    // after that, which is why both steps belong together.
    const auto holdBoth = [&] {
        manager->held.clear();
        for (const IJT &ticket : {first, second})
            manager->held.push_back(FileManager::instance().claim(ticket.getJobId()));
    };
    holdBoth();
    run(javaScript("const jobs = s.getJobs(); jobs.at(0).sendToSingle(jobs.at(0).getPath()); job.setAutoComplete(false); oops()"),
        trigger);
    EXPECT_TRUE(files("out").isEmpty());
    // movedOn lists the held jobs that have ended. Here it is empty: the call ended with an error,
    // so sending the first job did not count.
    EXPECT_TRUE(manager->movedOn.isEmpty());

    holdBoth();
    run(vbScript("For Each held In s.getJobs\n text = text & File.read(held.getPath)\n held.sendToNull held.getPath\nNext\n"
                 "Set collected = s.createNewJob()\npath = collected.createPathWithName(\"all.txt\")\nFile.write path, text\n"
                 "collected.sendToSingle path\njob.setAutoComplete False"),
        trigger);
    EXPECT_EQ(files("out"), QStringList{"all.txt: AB"});
    // The trigger stays because of setAutoComplete(false), while the two collected jobs have left
    // "in". Their content is in "all.txt" in the order A, B.
    EXPECT_EQ(files("in"), QStringList{"c.txt: C"});
    EXPECT_TRUE(manager->waiting.isEmpty());
    EXPECT_EQ(FileManager::instance().getJobIds(), QStringList{trigger.getJobId()});
    EXPECT_EQ(manager->movedOn.size(), 2);
    // A job that has ended must not stay claimed, though its claim was held by the manager when
    // the call began.
    EXPECT_FALSE(FileManager::instance().isClaimed(first.getJobId()));
}

// Remote users see the records of their jobs, with the names of the files.
TEST_F(JobOutcomes, WhatIsLoggedOfAWaitingJobNamesThatOne)
{
    // The log manager is shared by the process, so it is given a database below the root here and
    // has to be closed at the end, before the folder goes.
    LogManager &logs = LogManager::instance();
    ASSERT_EQ(logs.setDatabaseFiles(path("temp")), LogManager::Opened::Ok);
    for (const char *failure : {"fail", "failAndRetry", "failProcess"}) {
        const IJT held = enter("theirs.txt", "H");
        manager->held.push_back(FileManager::instance().claim(held.getJobId()));
        // The script passes the name of the method as its message. The records of the earlier
        // rounds are still in the database, and this text picks out the one of the current round.
        run(javaScript("job.sendToSingle(job.getPath()); s.getJobs().at(0)." + QString(failure) + "('" + failure + "')"),
            enter("ours.txt", "A"));
        EXPECT_EQ(result, JobResult::Finalize) << failure;
        manager->held.clear();
        QList<LogRecord> records = logs.getLogRecords({}, allRecords);
        records.removeIf([&](const LogRecord &record) { return record.operation != failure; });
        ASSERT_EQ(records.size(), 1) << failure;
        // The failure was caused in the call for "ours.txt", yet the record has to carry the id
        // and the file of the held job, since it is that job which failed.
        EXPECT_EQ(records.first().ticket, held.getJobId()) << failure;
        EXPECT_EQ(records.first().file, fileNameOf(held.getActiveFileName())) << failure;
    }
    logs.closeDatabase();
}

// Whoever follows a job goes by its id.
TEST_F(JobOutcomes, JobsThatAreSentTogetherKeepTheirIds)
{
    // The script sends copies with new names instead of the jobs' own files. Even so the tickets
    // with the old ids have to point into "out", and no job may end while another with a new id
    // goes on in its place.
    const QList<IJT> jobs{enter("held.txt", "H"), enter("a.txt", "A")};
    manager->held.push_back(FileManager::instance().claim(jobs.first().getJobId()));
    run(javaScript("for (const one of [job, s.getJobs().at(0)]) { const path = one.createPathWithName('new ' + one.getName());"
                   "File.copy(one.getPath(), path); one.sendToSingle(path) }"),
        jobs.last());
    EXPECT_EQ(files("out"), (QStringList{"new a.txt: A", "new held.txt: H"}));
    for (const IJT &job : jobs)
        EXPECT_TRUE(FileManager::instance().getFileIJTByPrefix(job.getJobId())->getActiveFileName().startsWith(path("out")));
}

// A waiting job remembers the connection by which it came. If that was deleted and drawn again it
// has another id, and a script that asks for the jobs of the connection still has to get it.
TEST_F(JobOutcomes, HeldJobsAreFoundByTheirConnectionThoughItWasDrawnAnew)
{
    const FlowObject connection = flow->getIncomingConnections(scriptId).first();
    // One job carries the id of the connection that exists, the other an id that belongs to none.
    // Both came over the same connection according to sendOver().
    for (const QString &id : {connection.getId(), QString("removed")}) {
        JobClaim claim = FileManager::instance().claim(enter("held.txt", "H").getJobId());
        JobStep step(claim);
        // The ticket is changed through a step and committed, so that what getJobs() reads later
        // is the saved state. The claim is then handed to the manager, since without it the job
        // would not be held for the script.
        IJT &ticket = step.keepJob();
        sendOver(ticket, connection);
        ticket.setCopiedForConnection(id);
        ASSERT_TRUE(step.commit(Logging::instance()));
        manager->held.push_back(std::move(claim));
    }
    const QVariant found = run(javaScript("job.setAutoComplete(false);"
                                          "return s.getJobsForConnection(s.getInConnections().at(0)).length"),
                               enter("a.txt", "A"));
    // Two: the job with the current id and the one whose id matches nothing any more.
    EXPECT_EQ(found.toInt(), 2);
}

// Two jobs are sent to null because their content has gone into a new job. If that one can be
// neither delivered nor parked, removing the originals would lose the content.
TEST_F(JobOutcomes, JobsStayWhenWhatWasMadeOfThemIsNotDelivered)
{
    // A plain file instead of a folder: nothing can be stored below it. Together with the renamed
    // "out" a new job has no place to go, which several tests further down use in the same way.
    manager->waitingFolder = write("no folder either", "");
    const IJT held = enter("a.txt", "A");
    const IJT trigger = enter("b.txt", "B");
    manager->held.push_back(FileManager::instance().claim(held.getJobId()));
    ASSERT_TRUE(QDir().rename(path("out"), path("away")));
    run(javaScript("const held = s.getJobs().at(0), made = s.createNewJob(), path = made.createPathWithName('all.txt');"
                   "s.copy(held.getPath(), path); held.sendToNull(held.getPath()); job.sendToNull(job.getPath()); "
                   "made.sendToSingle(path)"),
        trigger);
    // Hold and not Finalize: the trigger stays for the next try, and neither file has been removed
    // in spite of the two calls of sendToNull().
    EXPECT_EQ(result, JobResult::Hold);
    EXPECT_EQ(files("in"), (QStringList{"a.txt: A", "b.txt: B"}));
    EXPECT_TRUE(manager->movedOn.isEmpty());
}

// Nobody else would send the one that lacks room.
TEST_F(JobOutcomes, AJobThatMayWaitIsTriedAgainWhenAnotherOneLacksRoom)
{
    // /dev/shm is a file system of its own, so a result made there cannot simply be renamed into
    // "out" but has to be copied, and that needs room.
    const QTemporaryDir otherDisk("/dev/shm/scripts-XXXXXX");
    // The old manager has to be gone before the new one is made. A plain assignment would
    // construct the second while the first still lives.
    manager.reset();
    manager = std::make_unique<Manager>(otherDisk.path());
    manager->held.push_back(FileManager::instance().claim(enter("a.txt", "A").getJobId()));
    const IJT arrived = enter("b.txt", "B");
    const DiskShortage shortage;
    run(javaScript("const held = s.getJobs().at(0), path = held.createPathWithName('a'); File.write(path, 'made of A');"
                   "held.sendToSingle(path); job.setAutoComplete(false)"),
        arrived);
    // The job that has arrived said only that it may wait. It is nevertheless held by a problem of
    // the element, because that is what makes the script run again and send the other job.
    EXPECT_EQ(result, JobResult::Hold);
    EXPECT_EQ(ElementProblems::instance().all().size(), 1);
}

// The script would not get the same jobs once more.
TEST_F(JobOutcomes, HeldJobsAndTheOneThatReleasesThemWaitForTheirDestination)
{
    const IJT held = enter("held.txt", "H");
    const IJT trigger = enter("a.txt", "A");
    manager->held.push_back(FileManager::instance().claim(held.getJobId()));
    ASSERT_TRUE(QDir().rename(path("out"), path("away")));
    // Both jobs are sent and also sent to null. Since "out" is away they have to wait, and
    // sendToNull() must not take the file from a job that still needs it.
    run(javaScript("for (const one of [job, s.getJobs().at(0)])"
                   "{ one.sendTo(s.getOutConnections().at(0), one.getPath()); one.sendToNull(one.getPath()) }"),
        trigger);
    EXPECT_EQ(result, JobResult::Finalize);
    EXPECT_EQ(manager->movedOn, QStringList{held.getJobId()});
    EXPECT_EQ(files("in"), (QStringList{"a.txt: A", "held.txt: H"}));
    // The files are still in "in", but as jobs that have passed the script: their state is
    // Waiting, and only the connection is left to do. That is why the result is Finalize.
    for (const IJT &job : {held, trigger})
        EXPECT_EQ(FileManager::instance().getFileIJTByPrefix(job.getJobId())->getState(), IJTState::Waiting);
}

// It would be tried again for ever.
TEST_F(JobOutcomes, AJobFailsWhenItsScriptSendsWhatCannotBeRead)
{
    ASSERT_TRUE(QDir().mkdir(path("odd")));
    // A pipe can be listed but not copied like a file. It lies in a folder of its own, because the
    // script sends that folder: what it calls "pipe" is the path of "odd".
    const QString pipe = path("odd/pipe");
    ASSERT_EQ(::mkfifo(QFile::encodeName(pipe), S_IRWXU), 0);
    // The decisive point is whether the job that has arrived depends on the unreadable thing. In
    // the first three rows it fails, in the third because only the new job would have carried on
    // its work. In the last one it is sent itself and goes on, and just the new job fails.
    for (const auto &[script, expected] :
         {std::pair("job.sendToSingle(pipe)", JobResult::Discard),
          {"job.sendToLog(2, pipe, 'r'); job.setAutoComplete(false)", JobResult::Discard},
          {"s.createNewJob().sendToSingle(pipe); job.sendToNull(job.getPath())", JobResult::Discard},
          {"s.createNewJob().sendToSingle(pipe); job.sendToSingle(job.getPath())", JobResult::Finalize}}) {
        run(javaScript("const pipe = '" + path("odd") + "';" + script), enter("a.txt", "A"));
        EXPECT_EQ(result, expected) << script;
        EXPECT_EQ(log->lastRecord().argument, path("odd")) << script;
    }
    // Four runs, four files: three discarded jobs in "in" and one delivered to "out". They look
    // the same in the list, so only their number tells that none was lost or doubled.
    EXPECT_EQ(files("in") + files("out"), QStringList(4, "a.txt: A"));

    // A held job that was sent correctly goes on, although the job that has arrived fails in the
    // same call.
    manager->held.push_back(FileManager::instance().claim(enter("held.txt", "H").getJobId()));
    run(javaScript("const held = s.getJobs().at(0); held.sendToSingle(held.getPath()); job.sendToSingle('" + path("odd") + "')"),
        enter("b.txt", "B"));
    EXPECT_EQ(result, JobResult::Discard);
    EXPECT_EQ(files("out"), (QStringList{"a.txt: A", "held.txt: H"}));
    EXPECT_EQ(manager->movedOn.size(), 1);

    // The same with a file from elsewhere instead of the held job's own: it is delivered as well,
    // beside the two files from the calls before.
    const QString found = write("found.txt", "F");
    manager->held.push_back(FileManager::instance().claim(enter("held.txt", "H").getJobId()));
    run(javaScript("s.getJobs().at(0).sendToSingle('" + found + "'); job.sendToSingle('" + path("odd") + "')"),
        enter("b.txt", "B"));
    EXPECT_EQ(files("out"), (QStringList{"a.txt: A", "found.txt: F", "held.txt: H"}));
}

// A file may be too large for the file system of one folder. What else the script has sent goes on.
TEST_F(JobOutcomes, AResultThatItsFolderRefusesWaits)
{
    // The destination lies on another file system, so the file has to be copied there and can hit
    // a limit. A rename within one file system would not write a single byte.
    const QTemporaryDir other("/dev/shm/outcomes-XXXXXX");
    const auto moved = flow->clone();
    moved->getFlowObject(moved->getOutgoingConnections(scriptId).first().destinationId()).getField("Path").setValue(other.path());
    flow = moved->freeze();
    // 2 << 20 is 2 MiB, the limit below is 1 << 20, which is 1 MiB. The copy therefore breaks off
    // in the middle.
    const IJT job = enter("a.txt", QByteArray(2 << 20, 'A'));
    {
        // The limit applies within these braces only, so that the checks afterwards can read and
        // write tickets again.
        const FullDisk limit(1 << 20);
        run(javaScript("job.sendToData(1, job.getPath())"), job);
    }
    EXPECT_EQ(result, JobResult::Finalize);
    EXPECT_EQ(FileManager::instance().getFileIJTByPrefix(job.getJobId())->getState(), IJTState::Waiting);
}

TEST_F(JobOutcomes, AJobIsTriedAgainWhenTheShareOfItsReportIsAway)
{
    // The share is renamed by another program after the report was sent from it. The server learns
    // of this only when it wants to deliver the report, and then it has to hold the job and not to
    // call the file missing.
    run(javaScript("job.sendToLog(2, '" + write("share/report.txt", "R") + "', 'r'); job.setAutoComplete(false);" +
                   "Process.execute('mv', '" + path("share") + "', '" + path("away") + "')"),
        enter("a.txt", "A"));
    EXPECT_EQ(result, JobResult::Hold);
}

// Plays a call that runs on after the server has given it up. The steps are taken by hand here,
// because the run has to be closed between two pieces of the same script.
TEST_F(JobOutcomes, AJobWhoseCallIsGivenUpFailsAsItCame)
{
    const auto jobRun = begin(enter("a.txt", "A"));
    const auto environment = environmentFor(jobRun);
    const auto ticket = std::make_shared<IJT>(jobRun->ticket());
    Tidewell s(flow, scriptId, environment, ticket);
    Job job(ticket, environment);
    const auto runScript = [&](const QString &code) {
        manager->callEntryPoint(javaScript(code), QLatin1StringView("jobArrived"), s,
                                {QVariant::fromValue<QObject *>(&s), QVariant::fromValue<QObject *>(&job)});
    };
    // The job's file is removed and a half-written one takes its place, as if the time had run out
    // in the middle of the work.
    runScript("File.remove(job.getPath()); File.write(job.getPath(), 'half')");
    // Closing the run is what gives the call up. The function passed along runs while the claim is
    // still there: it first puts back what was moved, so that the original "A" and not "half"
    // becomes the problem job.
    ASSERT_TRUE(jobRun->close(JobResult::Discard, [&](JobClaim &claim) {
        MovedFiles::putBackNoted(manager->getMovedFilesFolder(), ticket->getJobId() + ".*");
        return ProblemJobManager::instance().moveProblemFile(claim, {.message = "time out", .elementId = scriptId}, *flow, *log);
    }));
    const QString other = write("other.txt", "O");
    // The script still acts after its run was closed, and tries to bring another file to the place
    // of the job. Neither that file nor the problem job may be touched by it.
    runScript("File.move('" + other + "', job.getPath()); s.copy('" + other + "', job.getPath())");
    (void)manager->finishEntryPoint(*environment);
    const QList<ProblemJobDetails> problems = ProblemJobManager::instance().getDisplayData();
    ASSERT_EQ(problems.size(), 1);
    EXPECT_EQ(contentOf(problems[0].pathInProblemFolder), "A");
    EXPECT_EQ(contentOf(other), "O");
    // Hidden files count as well, since what is moved aside may get a hidden name and would come
    // back from there at the next start.
    EXPECT_TRUE(QDir(path("in")).isEmpty(QDir::Files | QDir::Hidden)) << "nothing comes back later";
}

// Another call has the job by then, and gets the others once more.
TEST_F(JobOutcomes, ACallWhoseRunIsClosedSendsNothing)
{
    // Four ways to send something: the jobs themselves, a new job, a held job alone, and a new job
    // beside one that waits. None of them may get through once the run is closed.
    for (const char *script : {"for (const one of [s.getJobs().at(0), job]) one.sendToSingle(one.getPath())",
                               "s.createNewJob().sendToSingle(job.getPath()); job.sendToNull(job.getPath())",
                               "const held = s.getJobs().at(0); held.sendToSingle(held.getPath()); job.sendToNull(job.getPath())",
                               "const made = s.createNewJob(), slip = made.createPathWithName('slip.txt'); File.write(slip, 'S');"
                               "made.sendToSingle(slip); job.setAutoComplete(false)"}) {
        manager->held.push_back(FileManager::instance().claim(enter("held.txt", "H").getJobId()));
        const auto jobRun = begin(enter("a.txt", "A"));
        const auto environment = environmentFor(jobRun);
        const auto ticket = std::make_shared<IJT>(jobRun->ticket());
        Tidewell s(flow, scriptId, environment, ticket);
        Job job(ticket, environment);
        manager->callEntryPoint(javaScript(script), QLatin1StringView("jobArrived"), s,
                                {QVariant::fromValue<QObject *>(&s), QVariant::fromValue<QObject *>(&job)});
        // The script has returned by now, but its results are not settled yet. Closing in exactly
        // this gap shows that finishEntryPoint() asks again whether the run is still its own.
        ASSERT_TRUE(jobRun->close(JobResult::Suspend));
        // The result is the one with which the run was closed, not one derived from the script,
        // since the ticket belongs to somebody else by then.
        EXPECT_EQ(manager->finishEntryPoint(*environment), JobResult::Suspend) << script;
        EXPECT_TRUE(ProblemJobManager::instance().getDisplayData().isEmpty()) << script;
        EXPECT_EQ(files("out"), QStringList()) << script;
        EXPECT_TRUE(manager->movedOn.isEmpty()) << script;
        EXPECT_TRUE(QFile::exists(jobRun->ticket().getActiveFileName())) << script;
    }
}

TEST_F(JobOutcomes, AJobFailsWhenItsScriptSendsALinkOutOfItsFolder)
{
    // The link is relative and is made before its target exists, which the file system allows. If
    // it were moved to another folder, it would point to nothing there.
    ASSERT_TRUE(QDir().mkdir(path("odd")) && QFile::link("file", path("odd/link")));
    writeFile(path("odd/file"), "content");
    run(javaScript("job.sendToSingle('" + path("odd/link") + "')"), enter("a.txt", "A"));
    EXPECT_EQ(result, JobResult::Discard);
}

// Otherwise the script would run every minute, with all that it orders elsewhere.
TEST_F(JobOutcomes, AJobThatWasSentWaitsForItsDestination)
{
    ASSERT_TRUE(QDir().rename(path("out"), path("away")));
    const QString archived = path("archived");
    // The second element is what lies in "in" while the job waits. In the second row the script
    // has sent the file from another place, so it waits as "archived", brought back into the
    // folder. In the third it was sent first and moved later, so it keeps the name under which it
    // was sent.
    for (const auto &[script, waiting] : {std::pair("job.sendToSingle(job.getPath())", "a.txt: A"),
                                          {"File.move(job.getPath(), archived); job.sendToSingle(archived)", "archived: A"},
                                          {"job.sendToSingle(job.getPath()); File.move(job.getPath(), archived)", "a.txt: A"}}) {
        const IJT job = enter("a.txt", "A");
        run(javaScript("const archived = '" + archived + "';" + script), job);
        EXPECT_EQ(result, JobResult::Finalize) << script;
        EXPECT_EQ(files("in"), QStringList{waiting}) << script;
        const IJT now = FileManager::instance().getFileIJTByPrefix(job.getJobId()).value_or(IJT());
        EXPECT_EQ(now.getState(), IJTState::Waiting) << script;
        // The time of the file name says since when the job has been waiting. It stays as it was
        // for a job that has not left its place, and is renewed if the script has moved it.
        const bool hasMoved = QString(script).contains("move");
        EXPECT_EQ(now.getActiveFileNameTime() != job.getActiveFileNameTime(), hasMoved) << script << " waits since it came";
        // The next round uses the same target, and a file left there would get in the way of its
        // move.
        QFile::remove(archived);
        QDir(path("in")).removeRecursively();
        QDir(root.path()).mkpath("in");
    }
}

// Otherwise the script would run again, and make the new job once more.
TEST_F(JobOutcomes, AJobAndWhatWasMadeOfItGoOnTogetherOrStay)
{
    // Connection 0 leads to "out", which is away, and connection 1 to the reachable "logs". The
    // new job could leave at once, while the arrived one has to wait.
    ASSERT_TRUE(QDir().rename(path("out"), path("away")));
    const auto script =
        javaScript("const made = s.createNewJob(), path = made.createPathWithName('slip.txt'); File.write(path, 'S');"
                   "made.sendTo(s.getOutConnections().at(1), path); job.sendTo(s.getOutConnections().at(0), job.getPath())");
    const IJT job = enter("a.txt", "A");
    // std::exchange keeps the usable folder for the second half and puts an unusable one in its
    // place, so that a new job cannot be parked.
    const QString waitingFolder = std::exchange(manager->waitingFolder, write("no folder", ""));
    run(script, job);
    // Nothing has gone on: no slip in "logs", no problem job, and the job still in "in". The
    // script may run again without making the slip twice.
    EXPECT_EQ(result, JobResult::Hold);
    EXPECT_EQ(files("logs") + files("in") + files("problems/" + flow->getFolderName()), QStringList{"a.txt: A"});
    manager->waitingFolder = waitingFolder;
    run(script, job);
    // The same script and job with a usable waiting folder: now both go on. The job waits for its
    // connection, and there is exactly one slip, whether it is parked or already delivered.
    EXPECT_EQ(result, JobResult::Finalize);
    EXPECT_EQ(files("in"), QStringList{"a.txt: A"});
    EXPECT_EQ(files("waiting") + files("logs"), QStringList{"slip.txt: S"});
}

TEST_F(JobOutcomes, JobsAndWhatWasMadeOfThemGoOnTogether)
{
    // The same for two jobs in one call, each with a slip of its own: the held job and the arrived
    // one pass the script together with what was made of them.
    manager->held.push_back(FileManager::instance().claim(enter("held.txt", "H").getJobId()));
    ASSERT_TRUE(QDir().rename(path("out"), path("away")));
    run(javaScript("for (const one of [job, s.getJobs().at(0)]) {"
                   "const made = s.createNewJob(), path = made.createPathWithName('slip.txt'); File.write(path, one.getName());"
                   "made.sendTo(s.getOutConnections().at(1), path);"
                   "one.sendTo(s.getOutConnections().at(0), one.getPath()) }"),
        enter("a.txt", "A"));
    EXPECT_EQ(result, JobResult::Finalize);
    EXPECT_EQ(manager->movedOn.size(), 1);
    EXPECT_EQ(files("in"), (QStringList{"a.txt: A", "held.txt: H"}));
    // The slips contain the names of their jobs, so two equal names in the list can still be told
    // apart, and none is missing or doubled.
    EXPECT_EQ(files("waiting") + files("logs"), (QStringList{"slip.txt: a.txt", "slip.txt: held.txt"}));
}

// The server makes it when it is asked, and the backing folder may lie on a share.
TEST_F(JobOutcomes, NobodyAsksForTheWaitingFolderWithoutANewJob)
{
    // A manager that reports a failure as soon as somebody asks for the folder. It still returns
    // the real one, so that the rest of the test can go on.
    struct Asked : Manager
    {
        using Manager::Manager;
        QString getWaitingFolder(const Flow &flow) override
        {
            ADD_FAILURE();
            return Manager::getWaitingFolder(flow);
        }
    };
    // As above, the old manager has to go first, since both would use the same root.
    manager.reset();
    manager = std::make_unique<Asked>(root.path());
    run(javaScript("job.sendToSingle(job.getPath())"), enter("a.txt", "A"));
    EXPECT_EQ(files("out"), QStringList{"a.txt: A"});
}

// A new job that is sent over a held connection does not enter the destination. It is put into the
// waiting folder, the manager is told of it through jobWaits(), and its ticket says that it is
// held.
TEST_F(JobOutcomes, NewJobsWaitInFrontOfAHeldConnection)
{
    const auto held = flow->clone();
    held->getOutgoingConnections(scriptId).first().getField("Hold").setValue("Yes");
    flow = held->freeze();
    run(javaScript("const made = s.createNewJob(), path = made.createPathWithName('new.txt'); File.write(path, 'N');"
                   "made.sendToSingle(path); job.setAutoComplete(false)"),
        enter("a.txt", "A"));
    EXPECT_TRUE(files("out").isEmpty());
    EXPECT_EQ(files("waiting"), QStringList{"new.txt: N"});
    ASSERT_EQ(manager->waiting.size(), 1);
    EXPECT_TRUE(manager->waiting.first().isHeld());
}

// Otherwise the job would wait there until the folder is scanned, which happens every 100 seconds.
TEST_F(JobOutcomes, TheNextFolderIsToldOfWhatATimerHasMade)
{
    QStringList told;
    FileManager::instance().setArrivalListener([&](const QString &path) { told << folderOf(path); });
    // The listener refers to the local list "told", while the file manager outlives this test. The
    // lease removes the listener when the test ends, on a failed check too.
    const Lease forgetsListener([] { FileManager::instance().setArrivalListener({}); });
    // The job is made by a timer, so no arriving job would lead anybody to look at the next
    // folder.
    fireTimer("const made = s.createNewJob(), path = made.createPathWithName('new.txt'); File.write(path, 'N');"
              "made.sendToSingle(path)");
    EXPECT_EQ(told, QStringList{path("out")});
}

// The next tick can copy the jobs that wait once more.
TEST_F(JobOutcomes, OnlyWhatATickHasFetchedIsKeptWhenItGoesWrong)
{
    // The script of each round puts four things into the folder of a new job: a file that it moves
    // there, an empty folder, a copy of a held job and a copy of a file that stays where it is.
    // After a failure only the moved file is irreplaceable.
    const IJT held = enter("held.txt", "H");
    const QString fetch = "const job = s.createNewJob(), path = job.createPathWithName('fetched.txt'); File.move('" +
                          path("outside.txt") +
                          "', path); job.createPathWithName('empty', true);"
                          "s.copy(s.getJobs().at(0).getPath(), job.createPathWithName('copy.txt')); File.copy('" +
                          write("elsewhere/stays.txt", "S") + "', job.createPathWithName('copy of another.txt'));";
    const QStringList kept{"fetched.txt: F"};
    // Each row has the rest of the script and what has to lie among the problem jobs. Five endings
    // keep just "fetched.txt": an error, two kinds of failure, an endless recursion in String(),
    // and a loop that is aborted. If the script has sent another file and moved it in, both are
    // kept; if it has finished without an error, none.
    for (const auto &[rest, problems] :
         std::initializer_list<std::pair<QString, QStringList>>{{"job.sendToSingle(path); oops()", kept},
                                                                {"job.fail('no')", kept},
                                                                {"job.failAndRetry('no')", kept},
                                                                {"String({toString: String.prototype.trim})", kept},
                                                                {"s.setGlobalData('tick', 'hangs', 'yes'); for (;;);", kept},
                                                                {"const other = '" + path("other.txt") +
                                                                     "'; File.write(other, 'O'); job.sendToSingle(other);"
                                                                     "File.move(other, job.createPathWithName('x')); oops()",
                                                                 {"fetched.txt: F", "x: O"}},
                                                                {"job.sendToNull(path)", {}},
                                                                {"", {}}}) {
        write("outside.txt", "F");
        manager->held.push_back(FileManager::instance().claim(held.getJobId()));
        const auto tick = std::make_shared<BaseFrameworkEnvironment>(FrameworkCall{.tickFolder = path("ticks")});
        // Stands for the time limit. It waits until the script has set the flag "hangs" and then
        // aborts the tick, so that the endless loop ends. In the other rounds the flag never
        // comes, and the end of the scope asks the thread to stop and waits for it, before the
        // tick it refers to is gone.
        const std::jthread timeOut([&](std::stop_token stop) {
            const auto hangs = [&] { return manager->getUserGlobalData().value("tick", "hangs") == "yes"; };
            if (waitFor([&] { return stop.stop_requested() || hangs(); }) && hangs())
                tick->setAborting();
        });
        Tidewell s(flow, scriptId, tick, nullptr);
        manager->callEntryPoint({"function timerFired(s) {" + fetch + rest + "}"}, QLatin1StringView("timerFired"), s,
                                {QVariant::fromValue<QObject *>(&s)});
        manager->finishEntryPoint(*tick);
        EXPECT_EQ(files("problems/" + flow->getFolderName()), problems) << rest;
        // A kept file is there because something went wrong, so its record has to be an error even
        // where the script asked just for another try.
        for (const ProblemJobDetails &problem : ProblemJobManager::instance().getDisplayData())
            EXPECT_EQ(problem.logMessage.type, LogType::Error) << rest;
        EXPECT_TRUE(QDir(path("ticks")).isEmpty()) << rest;
        // Nothing may be left directly below the root either, not even under a hidden name, which
        // a file has while it is moved aside.
        EXPECT_TRUE(QDir(root.path()).isEmpty(QDir::Files | QDir::Hidden)) << rest;
        QDir(path("problems")).removeRecursively();
        // The global data outlives the round. With the flag still set, the thread of the next
        // round would abort its script at once.
        manager->getUserGlobalData().setValue("tick", "hangs", {});
    }
}

// A timer has moved it away from where it lay, so the next tick can't make it again. What lies there then is another one.
TEST_F(JobOutcomes, WhatATickHasFetchedIsKeptWhenItIsNotDeliveredWithAHeldJob)
{
    // The script moves the file away and then writes a new one with the content "N" to the same
    // path. The original can thus not simply return there, and since neither "out" nor the waiting
    // folder can take it, it has to be kept elsewhere.
    const QString found = write("outside.txt", "F");
    manager->waitingFolder = write("no folder", "");
    ASSERT_TRUE(QDir().rename(path("out"), path("away")));
    manager->held.push_back(FileManager::instance().claim(enter("held.txt", "H").getJobId()));
    fireTimer("const held = s.getJobs().at(0), made = s.createNewJob(), path = made.createPathWithName('fetched.txt');"
              "File.move('" +
              found + "', path); File.write('" + found +
              "', 'N'); made.sendTo(s.getOutConnections().at(0), path);"
              "held.sendTo(s.getOutConnections().at(0), held.getPath())");
    // The held job is only tried again, so its file is back at its place, while the fetched one
    // becomes a problem job.
    EXPECT_EQ(files("in"), QStringList{"held.txt: H"});
    EXPECT_EQ(files("problems/" + flow->getFolderName()), QStringList{"fetched.txt: F"});
}

TEST_F(JobOutcomes, WhatATimerHasMadeAndCannotDeliverBecomesAProblemJob)
{
    // Neither destination nor waiting folder can be used. A timer has no job to hold for another
    // try, so what it has made would be lost without the problem jobs.
    manager->waitingFolder = write("no folder", "");
    ASSERT_TRUE(QDir().rename(path("out"), path("away")));
    fireTimer("for (const i of [0, 1]) { const made = s.createNewJob(), path = made.createPathWithName('made.txt');"
              "File.write(path, String(i)); made.sendTo(s.getOutConnections().at(i), path) }");
    // The second job was meant for "logs", which can be reached. It does not go on alone either:
    // both jobs of the tick end up in the same place.
    EXPECT_EQ(files("logs"), QStringList());
    EXPECT_EQ(files("problems/" + flow->getFolderName()), (QStringList{"made.txt: 0", "made.txt: 1"}));
}

// Without it, nobody could process the order again.
TEST_F(JobOutcomes, WhatBelongsToAFileThatCannotBeReadStaysWithIt)
{
    // Order "b" is a folder with a pipe in it, which cannot be sent. Order "a" is a plain file.
    // Each has a description beside it, and the script sends the order and takes away both parts.
    write("orders/b/page.txt", "B");
    ASSERT_EQ(::mkfifo(qPrintable(path("orders/b/pipe")), 0600), 0);
    for (const char *file : {"a", "a.xml", "b.xml"})
        write(QString("orders/") + file, file);
    fireTimer("for (const name of ['a', 'b']) { const made = s.createNewJob(), order = '" + path("orders/") +
              "' + name; made.sendToSingle(order); made.sendToNull(order); made.sendToNull(order + '.xml') }");
    // Order "a" has gone completely, with "a.xml". Of "b" the folder and its "b.xml" remain,
    // although only the folder could not be read.
    EXPECT_EQ(files("out"), QStringList{"a: a"});
    EXPECT_EQ(files("orders"), QStringList{"b.xml: b.xml"});
    EXPECT_EQ(contentOf(path("orders/b/page.txt")), "B");
}

TEST_F(JobOutcomes, APageThatATimerHasFetchedForAWaitingJobIsNotLostWhenThatComesBack)
{
    // In the first script the new page replaces the old one within the waiting set. In the second
    // the set itself is moved away and the page put into it. Both end with an error.
    for (const char *script : {"File.move(found, work); File.remove(page); File.move(work, page); oops()",
                               "File.move(held.getPath(), work); File.move(found, work + '/new'); oops()"}) {
        write("set/page.txt", "old");
        const IJT held = enter("set");
        manager->held.push_back(FileManager::instance().claim(held.getJobId()));
        const QString found = write("elsewhere/found.txt", "new");
        fireTimer("const held = s.getJobs().at(0), page = held.getPath() + '/page.txt', found = '" + found +
                  "', work = s.createPathWithName('work');" + script);
        EXPECT_EQ(contentOf(held.getActiveFileName() + "/page.txt"), "old") << script;
        const QString problems = path("problems/") + flow->getFolderName() + '/';
        const auto isFetched = [&](const QString &file) { return contentOf(problems + file) == "new"; };
        // The new page must exist exactly once: either back in "elsewhere" or among the problem
        // jobs, depending on the way it took. Zero would mean that it is lost, two that it would
        // be processed twice.
        EXPECT_EQ(files("elsewhere").size() + std::ranges::count_if(FileHandler::getFileList(problems), isFetched), 1) << script;
        QDir(path("problems")).removeRecursively();
    }
}

// It lies only in the temporary folder of the job that is tried again.
TEST_F(JobOutcomes, WhatWasPutIntoTheSetOfAWaitingJobIsKeptWhenThatIsTriedAgain)
{
    const QString problems = path("problems/") + flow->getFolderName();
    const QString copyInto = "const set = s.getJobs().at(0), folder = set.createPathWithName('set', true);";
    // The set keeps its id through both halves and is claimed again for the second, as it is tried
    // again each time.
    const QString set = enter("set.txt", "S").getJobId();
    manager->held.push_back(FileManager::instance().claim(set));
    run(javaScript(copyInto + "File.copy(job.getPath(), folder + '/a'); job.sendToNull(job.getPath()); set.failAndRetry('busy')"),
        enter("a.txt", "A"));
    EXPECT_EQ(files("in"), QStringList{"set.txt: S"});
    // The arrived job has ended, because it was sent to null. Its content is left only in the
    // folder of the held set, so that one file is kept as a problem.
    EXPECT_EQ(FileHandler::getFileList(problems).size(), 1);

    const QString found = write("elsewhere/b.txt", "B");
    manager->held.push_back(FileManager::instance().claim(set));
    // The same without an arrived job: the file was copied and its original removed. It adds a
    // second problem file, hence 2 below.
    fireTimer(copyInto + "File.copy('" + found + "', folder + '/b'); File.remove('" + found + "'); set.failProcess('busy')");
    EXPECT_EQ(FileHandler::getFileList(problems).size(), 2);
}

// Otherwise there would be one more problem job at each tick.
TEST_F(JobOutcomes, ATimerLeavesNothingOfWhatItsNextTickMakesAgain)
{
    const IJT held = enter("held.txt", "H");
    write("elsewhere/._found.txt", "companion");
    write("elsewhere/._order.txt", "another");
    // Copies from a held job and from two files elsewhere are spread over a new set. Their
    // originals are still there, with companions beside them, so the next tick can make everything
    // again and nothing needs to be kept.
    const QString copyInto =
        "const held = s.getJobs().at(0), made = s.createNewJob(), set = made.createPathWithName('set', true);"
        "const copy = made.createPathWithName('2'); File.copy(held.getPath(), set + '/1'); File.copy('" +
        write("elsewhere/found.txt", "F") + "', copy); File.copy('" + path("elsewhere/found.txt") +
        "', set + '/2'); const order = '" + write("elsewhere/order.txt", "O") + "';";
    // The first ending adds a file that the script has written itself, the third removes one of
    // the copies, and the fourth moves the originals. After each of them the held job is back and
    // there is no problem job.
    for (const char *end : {"File.write(set + '/imposed', 'I'); held.sendToNull(held.getPath()); made.failProcess('off')",
                            "oops()", "File.remove(copy); oops()",
                            "File.move(held.getPath(), set + '/3'); File.move(order, s.createPathWithName('order')); oops()"}) {
        manager->held.push_back(FileManager::instance().claim(held.getJobId()));
        fireTimer(copyInto + end);
        EXPECT_EQ(files("in"), QStringList{"held.txt: H"}) << end;
        EXPECT_EQ(FileHandler::getFileList(path("problems")), QStringList()) << end;
        manager->held.clear();
    }
}

// All that an old font holds lies in its companion, so without that it looks like a copy of any other one.
TEST_F(JobOutcomes, AnOldFontThatATimerHasFetchedIsKeptBesideACopyOfAnotherOne)
{
    // Both fonts are empty files, and their content is in the companion whose name starts with
    // "._". Compared by the main file alone, "Times" would equal "Garamond".
    write("elsewhere/._Garamond", "G");
    write("elsewhere/._Times", "T");
    // One font is copied, so its original remains. The other is moved, so what the script holds is
    // the only one.
    fireTimer("File.copy('" + write("elsewhere/Garamond", "") + "', s.createPathWithName('copy')); File.move('" +
              write("elsewhere/Times", "") + "', s.createPathWithName('Times')); oops()");
    const QStringList kept = FileHandler::getFileList(path("problems"));
    // Two files are one font: the empty main file and its companion. Their joined content is "T",
    // so it is the moved font that was kept, and not the copy of the other.
    ASSERT_EQ(kept.size(), 2);
    EXPECT_EQ(contentOf(path("problems/") + kept[0]) + contentOf(path("problems/") + kept[1]), "T");
}

TEST_F(JobOutcomes, ANewJobThatHasFailedIsKeptThoughAWaitingOneIsTriedAgain)
{
    manager->held.push_back(FileManager::instance().claim(enter("held.txt", "H").getJobId()));
    // The arrived job goes on, and for the held one the call is repeated. The new job asks for a
    // retry as well, but no later call would get it, so it is kept as a problem job.
    run(javaScript("const made = s.createNewJob(), slip = made.createPathWithName('slip.txt'); File.write(slip, 'S');"
                   "job.sendToSingle(job.getPath()); for (const one of [made, s.getJobs().at(0)]) one.failAndRetry('press off')"),
        enter("a.txt", "A"));
    EXPECT_EQ(files("problems/" + flow->getFolderName()), QStringList{"slip.txt: S"});
}

TEST_F(JobOutcomes, WhatATimerHasPutIntoAFolderComesBackWhenItsJobFails)
{
    // The script makes a folder, moves a file from elsewhere into it and sends the folder. As its
    // job fails, the file returns to where it was found and does not stay in the folder of the
    // script.
    const QString found = write("elsewhere/b.txt", "B");
    fireTimer("const made = s.createNewJob(), set = '" + path("set") + "'; Dir.create(set); File.move('" + found +
              "', set + '/b.txt'); made.sendToSingle(set); made.fail('not complete')");
    EXPECT_EQ(files("elsewhere"), QStringList{"b.txt: B"});
}

// Orders share their logos.
TEST_F(JobOutcomes, AFolderThatATimerHasFetchedStaysWholeWhenAPartOfItWaitsElsewhere)
{
    // write() returns the path of the logo, of which the folder is taken. The order consists of
    // two files.
    const QString order = QFileInfo(write("elsewhere/order/logo.tif", "L")).path();
    write("elsewhere/order/2.pdf", "2");
    // Creates the second set and then derives the path of its logo from the path of its page. The
    // waiting set now has a copy of the logo of the order.
    ASSERT_TRUE(FileHandler::copy(order + "/logo.tif", write("set/1.pdf", "1").replace("1.pdf", "logo.tif")));
    manager->held.push_back(FileManager::instance().claim(enter("set").getJobId()));
    fireTimer("File.move('" + order + "', s.createPathWithName('order')); oops()");
    // Both files of the order are kept together. By itself the logo could be dropped, as there is
    // a copy in the waiting set, but then the order would lack a part.
    EXPECT_EQ(FileHandler::getFileList(path("problems/") + flow->getFolderName()).size(), 2);
}

// The next tick would meet it again, and hold up all that wait.
TEST_F(JobOutcomes, AWaitingJobOfWhichATimerMakesNothingBecomesAProblemJob)
{
    // The new job sends a path at which nothing lies, so the call produces nothing. The held job
    // was given up for it, once by sending it to null and once by sending it from another place.
    for (const char *then :
         {"held.sendToNull(held.getPath())", "File.move(held.getPath(), temporary); held.sendToSingle(temporary)"}) {
        manager->held.push_back(FileManager::instance().claim(enter("held.txt", "H").getJobId()));
        fireTimer("const held = s.getJobs().at(0), made = s.createNewJob(), temporary = held.createPathWithName('t');"
                  "made.sendToSingle(made.createPathWithName('x'));" +
                  QString(then));
        // It does not return to "in", where each tick would find it again, but goes to the problem
        // jobs under its old name.
        EXPECT_EQ(files("in"), QStringList()) << then;
        EXPECT_EQ(files("problems/" + flow->getFolderName()), QStringList{"held.txt: H"}) << then;
        QDir(path("problems")).removeRecursively();
    }
}

// The script moves the file of a held job into a new one that it never sends, or removes it and
// breaks off. Either way the job was not sent, so its file has to be back after each round, ready
// to be claimed for the next.
TEST_F(JobOutcomes, AWaitingJobComesBackWhenATimerHasNotSentItAfterAll)
{
    const IJT held = enter("held.txt", "H");
    for (const char *script : {"File.move(path, s.createNewJob().createPathWithName('x'))", "File.remove(path); oops()"}) {
        manager->held.push_back(FileManager::instance().claim(held.getJobId()));
        fireTimer("const path = s.getJobs().at(0).getPath();" + QString(script));
        EXPECT_EQ(files("in"), QStringList{"held.txt: H"}) << script;
    }
}

// The originals were removed right after they had been sent, when nothing was delivered yet. With
// both destinations unusable for the call, the two files have to return to the places where they
// were found.
TEST_F(JobOutcomes, WhatATimerHasRemovedComesBackWhenOneOfItsJobsCannotBeDelivered)
{
    manager->waitingFolder = write("no folder", "");
    ASSERT_TRUE(QDir().rename(path("out"), path("away")));
    for (const char *name : {"elsewhere/0.txt", "elsewhere/1.txt"})
        write(name, "F");
    fireTimer("for (const i of [0, 1]) { const made = s.createNewJob(), found = '" + path("elsewhere/") +
              "' + i + '.txt'; made.sendTo(s.getOutConnections().at(i), found); File.remove(found) }");
    EXPECT_EQ(files("elsewhere"), (QStringList{"0.txt: F", "1.txt: F"}));
}

// File 0 belongs to a job that fails, file 1 to one that succeeds, and the script takes both away
// in the same manner. Only the first may come back.
TEST_F(JobOutcomes, OneBadFileHoldsUpNoOtherThatATimerSendsAndTakesAway)
{
    struct Case
    {
        const char *failure;
        const char *takeAway;
    };
    // The rows vary how the files are taken away: removed, sent to null, or moved twice. The last
    // one varies the failure: the empty path is no file, so sending it makes that job fail.
    for (const Case &entry : {Case{"made.fail('bad')", "File.remove(found)"},
                              {"made.fail('bad')", "made.sendToNull(found)"},
                              {"made.fail('bad')", "File.move(found, found + '.x'); File.move(found + '.x', found + '.sent')"},
                              {"made.sendToSingle('')", "File.remove(found)"}}) {
        for (const char *name : {"elsewhere/0.txt", "elsewhere/1.txt"})
            write(name, "F");
        fireTimer("const folder = '" + path("elsewhere") +
                  "'; for (const i of [0, 1]) { const made = s.createNewJob(), found = folder + '/' + i + '.txt';"
                  "made.sendToSingle(found); if (!i) " +
                  entry.failure + "; " + entry.takeAway + " }");
        EXPECT_TRUE(files("elsewhere").contains("0.txt: F")) << entry.takeAway;
        EXPECT_FALSE(files("elsewhere").contains("1.txt: F")) << entry.takeAway;
        EXPECT_EQ(files("out").size(), 1) << entry.takeAway;
        // The folders are removed, and "out" is made again, since the flow needs its destination
        // in the next round. "elsewhere" comes into being again with the next write().
        for (const char *folder : {"elsewhere", "out"})
            QDir(path(folder)).removeRecursively();
        QDir(root.path()).mkpath("out");
    }
}

// What it has sent of that would come twice, or be lost.
TEST_F(JobOutcomes, AFolderThatATimerTakesAwayWaitsAsAWholeWhenSomeOfItFails)
{
    // Each script sends the files one by one and removes or moves the folder after the last one.
    // In the last script copies are sent in place of the files.
    for (const char *script : {"made.sendToSingle(found); File.remove(found); if (isLast) Dir.remove(folder)",
                               "made.sendToSingle(found); if (isLast) Dir.remove(folder)",
                               "made.sendToSingle(found); made.sendToNull(found); if (isLast) File.move(folder, archived)",
                               "const copy = made.createPathWithName('x'); File.copy(found, copy); made.sendToSingle(copy, name);"
                               "made.sendToNull(found); if (isLast) Dir.remove(folder)"}) {
        // Order 1 has four files, of which two fail, and order 2 has one good file. The folders
        // are what ties the files of an order together here.
        for (const char *name : {"orders/1/a", "orders/1/bad", "orders/1/bad too", "orders/1/c", "orders/2/d"})
            write(name, name);
        fireTimer("for (const order of ['1', '2']) { const folder = '" + path("orders/") + "' + order, archived = '" +
                  path("archived") +
                  "' + order, names = new Dir(folder).entryList(); for (const name of names) {"
                  "const made = s.createNewJob(), found = folder + '/' + name, isLast = name == names[names.length - 1];"
                  "if (name.startsWith('bad')) made.fail('bad');" +
                  script + " } }");
        // All four files of order 1 are still there, including the good ones "a" and "c", and
        // neither of those is in "out". Order 2 is not affected and has been sent.
        EXPECT_EQ(files("orders/1").size(), 4) << script;
        EXPECT_EQ(files("out"), QStringList{"d: orders/2/d"}) << script;
        EXPECT_EQ(FileHandler::getFileList(path("problems")), QStringList()) << script;
        for (const char *folder : {"orders", "out"})
            QDir(path(folder)).removeRecursively();
        QDir(root.path()).mkpath("out");
    }
}

// The file "bad" has to stay, because the job that sent it has failed. A second job that sends the
// same file, alone or within its folder, must not carry it off, or it would be delivered and
// processed again.
TEST_F(JobOutcomes, WhatComesBackForATimerGoesOnWithNoOtherJob)
{
    for (const char *script : {"File.remove(bad); other.sendToSingle(folder); other.sendToNull(folder)",
                               "other.sendToSingle(bad); s.createNewJob().sendToNull(bad)"}) {
        write("order/a", "A");
        write("order/bad", "B");
        fireTimer("const folder = '" + path("order") +
                  "', bad = folder + '/bad', made = s.createNewJob(), other = s.createNewJob();" +
                  "made.sendToSingle(bad); made.fail('bad');" + script);
        EXPECT_EQ(files("order"), (QStringList{"a: A", "bad: B"})) << script;
        EXPECT_TRUE(QDir(path("out")).isEmpty()) << script;
    }
}

// It would stay in the archive as if it had been printed, or hidden for ever, or be lost.
TEST_F(JobOutcomes, AFileOfAFailedJobComesBackWhateverTheTimerHasDoneWithItsFolder)
{
    // The file and its folder take different routes: archived on its own, removed before the
    // folder is moved, or renamed back into it. The job fails before any of it, and at the end the
    // file has to be at its first path with its first name.
    for (const char *script : {"made.sendToSingle(found); File.move(found, archived); Dir.remove(folder)",
                               "made.sendToSingle(found); File.remove(found); File.move(folder, archived)",
                               "made.sendToSingle(folder); File.move(found, archived); File.remove(archived)",
                               "File.move(found, archived); File.move(archived, folder + '/1.txt'); made.sendToSingle(folder)"}) {
        write("orders/17/found.txt", "F");
        fireTimer("const folder = '" + path("orders/17") + "', archived = '" + path("archived") +
                  "', found = folder + '/found.txt', made = s.createNewJob(); made.fail('no');" + script);
        EXPECT_EQ(files("orders/17"), QStringList{"found.txt: F"}) << script;
        EXPECT_EQ(FileHandler::getFileCount(path("archived")), 0) << script;
        QDir(path("archived")).removeRecursively();
    }
}

// "a" contains a pipe and cannot be sent, while "c.txt" can. The script then takes the whole
// folder away, yet the page "a/b.txt" beside the pipe has to remain.
TEST_F(JobOutcomes, WhatATimerCannotSendStaysThoughItTakesTheFolderAway)
{
    for (const char *takeAway : {"Dir.remove(found)", "s.createNewJob().sendToNull(found)", "File.remove(found + '/a/b.txt')"}) {
        write("found/a/b.txt", "F");
        ASSERT_EQ(::mkfifo(QFile::encodeName(path("found/a/pipe")), S_IRWXU), 0);
        write("found/c.txt", "F");
        fireTimer("const found = '" + path("found") +
                  "'; for (const name of ['a', 'c.txt']) s.createNewJob().sendToSingle(found + '/' + name);" + takeAway);
        EXPECT_EQ(files("found/a"), QStringList{"b.txt: F"}) << takeAway;
        // Whether the good file has gone or waits with the rest is left open here. It must be in
        // one of the two places.
        EXPECT_TRUE((files("found") + files("out")).contains("c.txt: F")) << takeAway;
        for (const char *folder : {"found", "out"})
            QDir(path(folder)).removeRecursively();
        QDir(root.path()).mkpath("out");
    }
}

// Scripts tidy up as soon as they have sent something.
TEST_F(JobOutcomes, AFolderThatATimerHasEmptiedAfterSendingItComesBackWhole)
{
    // A folder is sent as it is at the end of the call. By then nothing is left in it in the first
    // and third variant, and in the second the job fails, so in none of them may the originals
    // disappear.
    for (const char *tidyUp :
         {"File.remove(order + '/a'); Dir.remove(order + '/sub'); Dir.remove(order)",
          "File.remove(order + '/a'); made.fail('no')", "File.move(order + '/a', archive); Dir.remove(order + '/sub')"}) {
        write("order/a", "A");
        write("order/sub/b", "B");
        fireTimer("const order = '" + path("order") + "', archive = '" + path("archive") +
                  "', made = s.createNewJob(); made.sendToSingle(order);" + tidyUp);
        EXPECT_EQ(FileHandler::getFileList(path("order")), (QStringList{"a", "sub/b"})) << tidyUp;
        // Files that were moved aside for the time of the call get a name with ".hidden" in it.
        // None of these may remain.
        EXPECT_TRUE(FileHandler::getFileList(root.path()).filter(".hidden").isEmpty()) << tidyUp;
    }
}

TEST_F(JobOutcomes, WhatATimerHasTakenAwayForAWaitingJobComesBackForItsNextTry)
{
    manager->held.push_back(FileManager::instance().claim(enter("held.txt", "H").getJobId()));
    // The file from elsewhere was sent by the held job and then removed. As this job asks for
    // another try, its next call has to find both: the job and the file.
    fireTimer("const found = '" + write("elsewhere/found.txt", "F") +
              "', held = s.getJobs().at(0); held.sendToSingle(found); File.remove(found); held.failAndRetry('busy')");
    EXPECT_EQ(files("in") + files("elsewhere"), (QStringList{"held.txt: H", "found.txt: F"}));
}

// Otherwise it would stay there as if it had been printed.
TEST_F(JobOutcomes, WhatATimerHasArchivedForAJobThatFailsComesBackWithTheShare)
{
    QDir(root.path()).mkpath("share/archive");
    // The file is archived on the share, sent from there, and its job fails. At the very end the
    // script has the share renamed, so the call cannot bring the file back itself.
    fireTimer("const share = '" + path("share") +
              "', archived = share + '/archive/found.txt', made = s.createNewJob(); File.move('" +
              write("elsewhere/found.txt", "F") +
              "', archived); made.sendToSingle(archived); made.fail('no'); Process.execute('mv', share, share + '.away')");
    ASSERT_TRUE(QDir().rename(path("share.away"), path("share")));
    // The note of the move has survived the call. Now that the share is there again, putting back
    // what is unfinished returns the file to its first place.
    MovedFiles::putBackNoted(manager->getMovedFilesFolder(), MovedFiles::unfinished);
    EXPECT_EQ(files("elsewhere"), QStringList{"found.txt: F"});
}

// A server that is killed in between would never reject it: nobody cancels it again.
TEST_F(JobOutcomes, AWaitingJobIsRejectedBeforeTheOneGoesOnThatRejectsIt)
{
    // Looks at the problem jobs at the moment when the manager hears of a waiting job. The order
    // of the two events cannot be seen from the state after the call.
    struct Watching : Manager
    {
        using Manager::Manager;
        void jobWaits(const IJT &) override { problems = FileHandler::getFileCount(problemFolder); }
        QString problemFolder;
        int problems = 0;
    };
    manager.reset();
    auto watching = std::make_unique<Watching>(root.path());
    // The unique pointer is handed to the member of the base type below. The object itself stays
    // where it is, so this reference remains valid and gives access to the counter.
    const Watching &seen = *watching;
    watching->waitingFolder = path("waiting");
    watching->problemFolder = path("problems");
    manager = std::move(watching);
    // The new mail has to wait, since its destination is away. This is what leads to the call of
    // jobWaits().
    ASSERT_TRUE(QDir().rename(path("out"), path("away")));
    manager->held.push_back(FileManager::instance().claim(enter("order.txt", "O").getJobId()));
    run(javaScript("s.getJobs().at(0).fail('cancelled'); const made = s.createNewJob(), mail = made.createPathWithName('mail');"
                   "File.write(mail, 'M'); made.sendTo(s.getOutConnections().at(0), mail); job.sendToNull(job.getPath())"),
        enter("cancel.txt", "C"));
    // When the mail began to wait, the rejected order already lay among the problem jobs. A 0
    // would mean that the mail was parked first.
    EXPECT_EQ(seen.problems, 1);
}

// The script takes the file of the held job and then reports a problem of its element. After each
// of the two calls the file is back, so the problem may last as long as it will without harm to
// the waiting job.
TEST_F(JobOutcomes, AWaitingJobThatWasFetchedWaitsOnWhileItsElementHasAProblem)
{
    const IJT held = enter("held.txt", "H");
    for (const char *name : {"a.txt", "b.txt"}) {
        manager->held.push_back(FileManager::instance().claim(held.getJobId()));
        run(javaScript("File.move(s.getJobs().at(0).getPath(), job.createPathWithName('x')); job.failProcess('off')"),
            enter(name, "A"));
        // Gives up the claim, as the next round claims the same job again.
        manager->held.clear();
        EXPECT_EQ(contentOf(held.getActiveFileName()), "H") << name;
    }
}

TEST_F(JobOutcomes, AFileThatIsStillWrittenIsNotFetched)
{
    const QString file = write("upload", "begun");
    // The observer writes more into the file while it is being copied, as a slow upload would. It
    // returns true, so the copy itself goes on, and the change has to be noticed afterwards.
    const CopyObserver writer([&](qint64) { return (writeFile(file, "begun and done"), true); });
    // The move is refused, the source keeps its complete content, and nothing is left at the
    // target. A half-copied file would otherwise count as fetched.
    EXPECT_FALSE(MovedFiles(path("notes")).rename(file, MovedFiles::hiddenIn(root.path()), path("fetched")));
    EXPECT_EQ(contentOf(file), "begun and done");
    EXPECT_FALSE(QFileInfo::exists(path("fetched")));
}

// A script moves it to the place of a waiting job, or into a waiting set. Then its share breaks off, and the call fails.
TEST_F(JobOutcomes, AFileWhoseShareIsAwayIsKeptApartFromWaitingJobs)
{
    const QString share = path("share");
    // The share is renamed, and a link that points to itself takes its name. Each access then
    // fails in a way that differs from a missing file, as with a share that does not answer. The
    // error at the end makes the call fail.
    const QString breakOff = "Process.execute('mv', '" + share + "', '" + path("away") +
                             "'); Process.execute('ln', '-s', 'share', '" + share + "'); throw new Error('no')";
    const auto moveNew = [&](const QString &to) { return "File.move('" + share + "/new', " + to + ");"; };
    // In the first round the held job is one file, whose place the new file takes. In the second
    // it is a folder, into which the new file is put. "part" leads from the job's path to its own
    // content.
    for (const auto &[name, part, move] : {std::tuple("a", "", "File.move(place, '" + path("kept") + "');" + moveNew("place")),
                                           std::tuple("b/page", "/page", moveNew("place + '/new'"))}) {
        write(name, "H");
        write("share/new", "N");
        const IJT held = enter(QString(name).left(1));
        manager->held.push_back(FileManager::instance().claim(held.getJobId()));
        run(javaScript("const place = s.getJobs().at(0).getPath();" + move + breakOff), enter("arrived", "A"));
        manager->held.clear();
        // Checked twice: while the share is away, and after it has returned. The held job has its
        // own content, and the foreign file is not in it.
        const auto expectOnlyItsOwn = [&] {
            EXPECT_EQ(contentOf(held.getActiveFileName() + part), "H");
            EXPECT_FALSE(QFileInfo::exists(held.getActiveFileName() + "/new"));
        };
        expectOnlyItsOwn();
        // The link has to go before the real folder can get its name back.
        ASSERT_TRUE(QFile::remove(share) && QDir().rename(path("away"), share));
        MovedFiles::putBackNoted(manager->getMovedFilesFolder(), MovedFiles::unfinished);
        expectOnlyItsOwn();
        // The new file has returned to the share, from where it can be fetched again.
        EXPECT_EQ(files("share"), QStringList{"new: N"});
    }
}

// "a" and "b" go one after the other over the same path "work" to hidden places. Then a stranger
// puts a file there. On the way back the path "work" must not be mixed up: three contents, "a",
// "b" and "somebody's", have to be where they belong.
TEST_F(JobOutcomes, FilesThatWentOverOnePathComeBackToTheirOwn)
{
    const QString work = path("work");
    MovedFiles files(path("notes"));
    for (const char *name : {"a", "b"})
        ASSERT_TRUE(files.rename(write(name, name), work) && files.rename(work, MovedFiles::hiddenIn(root.path())));
    write("work", "somebody's");
    files.putBack();
    EXPECT_EQ(contentOf(path("a")) + contentOf(path("b")) + contentOf(work), "absomebody's");
}

TEST_F(JobOutcomes, AnOrderComesBackWholeBesideTheNextOneOfItsName)
{
    MovedFiles files(path("notes"));
    write("orders/17/text", "first");
    // First one file leaves the order, then the rest of the folder is moved. To undo this, both
    // parts have to find each other again.
    ASSERT_TRUE(files.rename(write("orders/17/picture", "first"), path("work")) && files.rename(path("orders/17"), path("sent")));
    write("orders/17/text", "next");
    files.putBack();
    QStringList names = FileHandler::getFileList(path("orders"));
    ASSERT_TRUE(names.removeOne("17/text"));
    ASSERT_EQ(names.size(), 2);
    // The next order keeps the name "17" and its file "text". The remaining two files belong to
    // the first order, and they share one folder beside it, not two.
    EXPECT_EQ(QFileInfo(names[0]).path(), QFileInfo(names[1]).path());
}

TEST_F(JobOutcomes, AFileThatComesBackFollowsNoLinkOfACustomer)
{
    if (::geteuid() != 0)
        GTEST_SKIP() << "Only root can make a link that belongs to another user.";
    MovedFiles files(path("notes"));
    // The file has left its folder, which then disappears. The way back leads over "orders", where
    // a link to another folder lies now.
    ASSERT_TRUE(files.rename(write("orders/17/text", "T"), path("work")));
    ASSERT_TRUE(QDir(path("orders")).removeRecursively() && QDir(root.path()).mkdir("elsewhere"));
    ASSERT_TRUE(QFile::link(path("elsewhere"), path("orders")));
    // The link gets an owner other than this process, as if a customer had made it. Only root may
    // do so, hence the condition at the start.
    ASSERT_EQ(::lchown(QFile::encodeName(path("orders")), 1002, 1002), 0);
    files.putBack();
    // The file has not been put through the link. Its note is kept, though, so that it comes back
    // as soon as the link has gone and the path can be made anew.
    EXPECT_TRUE(QDir(path("elsewhere")).isEmpty());
    ASSERT_TRUE(QFile::remove(path("orders")));
    MovedFiles::putBackNoted(path("notes"), MovedFiles::unfinished);
    EXPECT_EQ(contentOf(path("orders/17/text")), "T");
}

TEST_F(JobOutcomes, OneBadFileHoldsUpNoOtherThatWentOverTheSamePath)
{
    // Three files pass through the one path "work", once as the files themselves and once as
    // copies. The middle one fails, and only this one may come back to "elsewhere".
    for (const char *send : {"File.move(found, work); made.sendToSingle(work, name); File.remove(work);",
                             "File.remove(work); File.copy(found, work); made.sendToSingle(found); File.remove(found);"}) {
        for (const char *name : {"elsewhere/a", "elsewhere/b", "elsewhere/c"})
            write(name, "F");
        fireTimer("const work = '" + path("work") +
                  "'; for (const name of ['a', 'b', 'c']) { const made = s.createNewJob(), found = '" + path("elsewhere/") +
                  "' + name; " + send + "if (name == 'b') made.fail('no') }");
        EXPECT_EQ(files("out"), (QStringList{"a: F", "c: F"})) << send;
        EXPECT_EQ(files("elsewhere"), QStringList{"b: F"}) << send;
        FileHandler::cleanupFolder(path("out"));
    }
}

// Otherwise the next tick would send the set without its first file.
TEST_F(JobOutcomes, ASetThatATickHasArchivedAndFetchedStaysTogetherWhenItGoesWrong)
{
    for (const char *name : {"elsewhere/a", "elsewhere/b", "archive/earlier"})
        write(name, "F");
    // Each file is copied to the archive and then moved into the new set. The copy must not be
    // taken as a reason to drop or return one of them alone.
    fireTimer("const set = s.createNewJob().createPathWithName('set', true); for (const name of ['/a', '/b']) { const found = '" +
              path("elsewhere") + "' + name; File.copy(found, '" + path("archive") + "' + name); File.move(found, set + name) }" +
              "throw new Error('no')");
    EXPECT_EQ(files("elsewhere"), QStringList());
    // Both files are kept together as a problem, and "elsewhere" is empty. If one of them had gone
    // back, the next tick would find an incomplete set.
    EXPECT_EQ(FileHandler::getFileList(path("problems")).size(), 2);
}

TEST_F(JobOutcomes, TicketsThatATimerHasArchivedOverOnePathStayThereWhenOneOrderFails)
{
    const QStringList numbers{"1", "2", "3"};
    for (const QString &number : numbers)
        for (const char *part : {"/ticket", "/page"})
            write(("orders/" + number + part).toUtf8(), number.toUtf8());
    write("archive/earlier", "F");
    // The three tickets go over one temporary path into the archive, while the orders themselves
    // are sent as folders. Order 2 fails, but its ticket was not part of what was sent.
    fireTimer("const orders = '" + path("orders/") + "', ticket = s.createNewJob().createPathWithName('ticket');" +
              "for (const n of ['1', '2', '3']) { File.move(orders + n + '/ticket', ticket); File.move(ticket, '" +
              path("archive/") +
              "' + n); const made = s.createNewJob(); made.sendToSingle(orders + n); if (n == '2') made.fail('no') }");
    // Each ticket in the archive still has the content of its own number, so none has been taken
    // back or exchanged with that of another order.
    for (const QString &number : numbers)
        EXPECT_EQ(contentOf(path("archive/") + number), number.toLatin1());
}

TEST_F(JobOutcomes, AnOrderThatATimerHasSplitStaysTogetherWhenItFails)
{
    for (const char *name : {"orders/1.pdf", "orders/1.xml", "orders/2.pdf", "orders/2.xml", "archive/earlier"})
        write(name, "F");
    // Each order is split: the page goes into the set that is sent, the description to the
    // archive. Order 2 fails after both moves.
    fireTimer("const orders = '" + path("orders/") + "'; for (const n of ['1', '2']) { const made = s.createNewJob(), set = " +
              "made.createPathWithName(n, true); File.move(orders + n + '.pdf', set + '/pdf'); File.move(orders + n + '.xml', '" +
              path("archive/") + "' + n); made.sendToSingle(set); if (n == '2') made.fail('no') }");
    EXPECT_EQ(files("orders"), QStringList());
    // Nothing returns to "orders", since its description has left for good and the page alone
    // would look like a new order. The page is kept as a single problem file.
    EXPECT_EQ(FileHandler::getFileList(path("problems")).size(), 1);
}

TEST_F(JobOutcomes, AJobWaitsOnWithTheNewVersionThatAScriptPutsInItsPlace)
{
    for (const char *old : {"File.remove(place);", "File.move(place, kept);"}) {
        const IJT held = enter("held.txt", "H");
        manager->held.push_back(FileManager::instance().claim(held.getJobId()));
        // The script writes a new version beside the job, removes or moves the old one and puts
        // the new one at its path, for the held job and the arrived one alike. "kept" is removed
        // afterwards, so the old version is gone entirely.
        run(javaScript(
                "const kept = '" + path("kept") + "'; for (const one of [s.getJobs().at(0), job]) {" +
                "const place = one.getPath(), fresh = one.createPathWithName('new'); File.write(fresh, File.read(place) + '2');" +
                old + "File.move(fresh, place); File.remove(kept) } job.setAutoComplete(false)"),
            enter("a.txt", "A"));
        manager->held.clear();
        EXPECT_EQ(result, JobResult::Hold);
        // Both jobs wait with the content plus "2". Had the server put the old files back as for a
        // failure, "A" and "H" would be here.
        EXPECT_EQ(files("in"), (QStringList{"a.txt: A2", "held.txt: H2"}));
        FileHandler::cleanupFolder(path("in"));
    }
}

// Otherwise only copies would be left of them, in a folder that the next tick empties, or sends with another order.
TEST_F(JobOutcomes, FilesThatATimerHasCopiedAndRemovedComeBackWhenItsJobFails)
{
    // The loop is left open; the scripts below that use this piece close its brace. It rebuilds
    // the one folder "set" for each file, so both jobs send the same path with different content.
    const QString pack =
        "for (const name of names) { Dir.create(set); File.copy(found + name, set + name); File.remove(found + name);";
    // The second value is what leaves for "out". Job 1 always fails. In the first two rows both
    // files share the rebuilt folder, so job 2 is not sent either; in the other rows it has a path
    // of its own and goes on.
    const std::pair<QString, QStringList> cases[] = {
        {pack + "send(name, set); Dir.remove(set) }", {}},
        {pack + "File.move(set, archive + name); send(name, archive + name) }", {}},
        {"File.copy(found, set); for (const name of names) { send(name, set + name); File.remove(found + name) }", {"2: 2"}},
        {"for (const name of names) { File.copy(found + name, archive + name); File.move(found + name, '" + path("done") +
             "'); File.remove('" + path("done") + "'); send(name, archive + name) }",
         {"2: 2"}},
        {"for (const name of names) { File.move(found + name, archive + 'busy'); File.copy(archive + 'busy', archive + name);"
         "File.remove(archive + 'busy'); send(name, archive + name) }",
         {"2: 2"}},
    };
    for (const auto &[script, sent] : cases) {
        write("found/1", "1");
        write("found/2", "2");
        fireTimer("const names = ['1', '2'], found = '" + path("found/") + "', set = '" + path("press/set/") + "', archive = '" +
                  path("press/") +
                  "', send = (name, path) => { const made = s.createNewJob(); made.sendToSingle(path, name);"
                  "if (name == '1') made.fail('no') };" +
                  script);
        // Each of the two files exists once, either still in "found" or delivered. This holds for
        // all rows, whatever the way through the archive was.
        EXPECT_EQ(files("found") + files("out"), QStringList({"1: 1", "2: 2"})) << script;
        EXPECT_EQ(files("out"), sent) << script;
        // If nothing was sent, the copies in "press" have to be gone too, since their originals
        // are back and the next tick makes them again.
        EXPECT_EQ(QDir(path("press")).isEmpty(), sent.isEmpty()) << script;
        for (const char *folder : {"found", "out", "press"})
            ZECore::FileHandler::cleanupFolder(path(folder));
    }
}

// Scripts claim what they have found, and put it into sets.
TEST_F(JobOutcomes, FilesThatATimerHasMovedSeveralTimesComeBackToWhereItHasFoundThem)
{
    const QStringList both{"a: a", "b: b"};
    // The scripts claim their files in different ways: the whole folder at once, each under a name
    // with ".busy", or through one path "work/page" used for both. In the last the second file is
    // neither sent nor failed, but comes back as well.
    for (const char *script :
         {"File.move(found, work); for (const name of names) { fail(work + name); File.remove(work + name) }",
          "for (const name of names) { const set = work + name; Dir.create(set); File.move(found + name, found + name + '.busy');"
          "File.move(found + name + '.busy', set + '/page'); fail(set) }",
          "for (const name of names) { Dir.create(work); File.move(found + name, work + 'page');"
          "if (name == 'a') { File.move(work, archive); fail(archive) } }"}) {
        write("found/a", "a");
        write("found/b", "b");
        fireTimer("const names = ['a', 'b'], found = '" + path("found/") + "', work = '" + path("work/") + "', archive = '" +
                  path("archive") +
                  "', fail = path => { const made = s.createNewJob(); made.sendToSingle(path); made.fail('no') };" + script);
        EXPECT_EQ(files("found"), both) << script;
        for (const char *folder : {"found", "work", "archive"})
            QDir(path(folder)).removeRecursively();
    }
}

// A share breaks just as the file is to move on. What a customer puts there later is not what has to come back.
TEST_F(JobOutcomes, AFileThatCouldNotMoveOnComesBackFromWhereItIs)
{
    const IJT job = enter("a.txt", "A");
    for (const char *folder : {"outside", "found"})
        ASSERT_TRUE(QDir(root.path()).mkpath(folder));
    // The moves are noted under the id of the job. First it goes to "outside", which stands for
    // the share, and that succeeds.
    MovedFiles moved(manager->getMovedFilesFolder(), job.getJobId());
    ASSERT_TRUE(moved.rename(job.getActiveFileName(), path("outside/a")));
    // The second move fails without having taken place, and from then on nothing can be learned
    // about files in "outside".
    line = Line::BreaksBeforeRename;
    EXPECT_FALSE(moved.rename(path("outside/a"), path("found/b.txt")));
    // Nothing can be put back while the line is broken. The note has to stay, with the place where
    // the file really is and not the target of the move that failed.
    moved.putBack();
    line = Line::Whole;
    // A customer now uses the name to which the file never got. This one has to stay where it is,
    // while "A" returns from "outside/a".
    write("found/b.txt", "B");
    MovedFiles::putBackNoted(manager->getMovedFilesFolder(), MovedFiles::unfinished);
    EXPECT_EQ(files("in") + files("found"), QStringList({"a.txt: A", "b.txt: B"}));
}

// Both orders name it, and the one that failed needs it again.
TEST_F(JobOutcomes, ATicketThatATimerHasUsedForTwoJobsStaysForTheOneThatFailed)
{
    for (const char *name : {"orders/a", "orders/bad", "orders/ticket"})
        write(name, name);
    // The ticket is sent to null by both jobs. For the good one it could go, but the failed one
    // needs it at its next try, and that decides.
    fireTimer("for (const name of ['a', 'bad']) { const made = s.createNewJob(), found = '" + path("orders/") +
              "' + name; made.sendToSingle(found); made.sendToNull(found); made.sendToNull('" + path("orders/ticket") +
              "'); if (name == 'bad') made.fail('no') }");
    EXPECT_EQ(files("out"), QStringList{"a: orders/a"});
    EXPECT_EQ(files("orders"), (QStringList{"bad: orders/bad", "ticket: orders/ticket"}));
}

TEST_F(JobOutcomes, AWaitingJobIsTriedAgainWhenItsNewOneCannotBeDelivered)
{
    // The arrived job asked only to wait, and the new one can be neither delivered nor parked. The
    // new job is dropped, and Hold lets the script run again and make it once more.
    manager->waitingFolder = write("no folder", "");
    ASSERT_TRUE(QDir().rename(path("out"), path("away")));
    run(javaScript("const made = s.createNewJob(), path = made.createPathWithName('x'); File.write(path, 'X');"
                   "made.sendTo(s.getOutConnections().at(0), path); job.setAutoComplete(false)"),
        enter("a.txt", "A"));
    EXPECT_EQ(result, JobResult::Hold);
}

TEST_F(JobOutcomes, AFileThatOneJobCannotDeliverIsNotRemovedForAnother)
{
    manager->waitingFolder = write("no folder", "");
    ASSERT_TRUE(QDir().rename(path("out"), path("away")));
    // One job could not deliver the file, another one sends it to null. Removing it would take it
    // from the first before it has arrived anywhere.
    fireTimer("const found = '" + write("elsewhere/found.txt", "F") +
              "'; s.createNewJob().sendTo(s.getOutConnections().at(0), found); s.createNewJob().sendToNull(found)");
    EXPECT_EQ(files("elsewhere"), QStringList{"found.txt: F"});

    // The same with a job that has failed, and with a script that removes or renames the file in
    // addition. The file has to be under its first name after each round.
    for (const char *takeAway : {"File.remove(found)", "File.move(found, found + '.x')"}) {
        fireTimer("const found = '" + path("elsewhere/found.txt") +
                  "', bad = s.createNewJob(); bad.sendToSingle(found); bad.fail('no'); s.createNewJob().sendToNull(found);" +
                  takeAway);
        EXPECT_EQ(files("elsewhere"), QStringList{"found.txt: F"}) << takeAway;
    }
}

// Each of these once lost the waiting job or what came with it, or left more behind at each tick.
TEST_F(JobOutcomes, TimersKeepWhatCannotGoOnYet)
{
    // The expected lists describe the state after two ticks of the same script.
    struct Case
    {
        const char *script;
        QStringList in;
        QStringList elsewhere;
        QStringList problems;
    };
    // "over" leads to the folder that is away, so what is sent there cannot leave. In the third
    // row the held file was led over a path beside the found one and then on, without ever being
    // sent, so it becomes a problem job. In the last two the fetched file "F" is kept, since the
    // call ends with an error after it was moved.
    const Case cases[] = {
        {"made.sendTo(over, path); held.sendToNull(path)", {"held.txt: H"}, {"found.txt: F"}, {}},
        {"const p = held.createPathWithName('p'); File.write(p, 'P'); held.failProcess('no printer')",
         {"held.txt: H"},
         {"found.txt: F"},
         {}},
        {"const p = made.createPathWithName('p'); File.move(path, found + '.x'); File.move(found + '.x', p); File.move(p, p + "
         "'q')",
         {},
         {"found.txt: F"},
         {"held.txt: H"}},
        {"const p = made.createPathWithName('p'); File.move(found, p); made.sendTo(over, p); File.move(p, found + '.x'); oops()",
         {"held.txt: H"},
         {},
         {"p: F"}},
        {"const p = made.createPathWithName('p'); File.move(found, p); File.move(p, found + '.x'); File.move(found + '.x', p); "
         "oops()",
         {"held.txt: H"},
         {},
         {"p: F"}},
    };
    manager->waitingFolder = write("no folder", "");
    ASSERT_TRUE(QDir().rename(path("out"), path("away")));
    for (const Case &each : cases) {
        const IJT held = enter("held.txt", "H");
        const QString found = write("elsewhere/found.txt", "F");
        // Two ticks in a row show that nothing piles up: the second must leave the same files as
        // the first. In the last two rows the found file is already gone at the second tick, and
        // still there is one problem file only.
        for (int tick = 0; tick < 2; ++tick) {
            manager->held.push_back(FileManager::instance().claim(held.getJobId()));
            fireTimer("const held = s.getJobs().at(0), path = held.getPath(), over = s.getOutConnections().at(0), found = '" +
                      found + "', made = s.createNewJob();" + each.script);
            manager->held.clear();
        }
        EXPECT_EQ(files("in"), each.in) << each.script;
        EXPECT_EQ(files("elsewhere"), each.elsewhere) << each.script;
        EXPECT_EQ(files("problems/" + flow->getFolderName()), each.problems) << each.script;
        for (const char *folder : {"in", "elsewhere", "problems"})
            for (const QString &file : FileHandler::getFileList(path(folder)))
                QFile::remove(path(folder) + '/' + file);
    }
}

// The script sees that only when it has put its files together.
TEST_F(JobOutcomes, ATimerWhoseProcessIsOffKeepsAllFiles)
{
    for (const char *name : {"another.txt", "held.txt"})
        manager->held.push_back(FileManager::instance().claim(enter(name, "H").getJobId()));
    // The script has already copied one held job and sent it to null when it notices the problem.
    // As the whole process is off, both jobs have to stay as if the call had not begun.
    fireTimer("const held = s.getJobs().at(1), path = held.getPath(); File.copy(path, s.createPathWithName('set'));"
              "held.sendToNull(path); s.failProcess('off')");
    EXPECT_EQ(files("in"), (QStringList{"another.txt: H", "held.txt: H"}));

    manager->held.clear();
    // Without held jobs, but with a file that was moved away from elsewhere. It lies only in the
    // temporary folder by now, so it is kept as a problem job.
    fireTimer("File.move('" + write("elsewhere/found.txt", "F") + "', s.createPathWithName('found.txt')); s.failProcess('off')");
    EXPECT_EQ(files("problems/" + flow->getFolderName()), QStringList{"found.txt: F"});
}

TEST_F(JobOutcomes, AWaitingJobStaysThoughItIsSentAsAReport)
{
    const auto reporting = flow->clone();
    // The connection to "logs" now takes plain data. A held job that is sent over it as a report
    // is still just a report, so the job must not end with it.
    for (FlowObject connection : reporting->getOutgoingConnections(scriptId))
        if (connection.getFieldAsString("TrafficType") == "Data with log")
            connection.getField("TrafficType").setValue("Data");
    flow = reporting->freeze();
    manager->held.push_back(FileManager::instance().claim(enter("held.txt", "H").getJobId()));
    run(javaScript("const held = s.getJobs().at(0); held.sendToLog(2, held.getPath(), 'r'); job.sendToNull(job.getPath())"),
        enter("a.txt", "A"));
    EXPECT_EQ(files("in") + files("logs"), (QStringList{"held.txt: H", "r: H"}));
}

TEST_F(JobOutcomes, AJobWhoseFileOnlyAFailingOneSendsStays)
{
    manager->held.push_back(FileManager::instance().claim(enter("held.txt", "H").getJobId()));
    // The two jobs send each other's files. The held one asks for another try, so what it has sent
    // does not go, and this is the file of the arrived job. Neither may therefore leave "in".
    run(javaScript("const held = s.getJobs().at(0); job.sendToSingle(held.getPath()); held.sendToSingle(job.getPath());"
                   "held.failAndRetry('no')"),
        enter("a.txt", "A"));
    EXPECT_EQ(files("in"), (QStringList{"a.txt: A", "held.txt: H"}));
}

TEST_F(JobOutcomes, ACallThatMovesFilesOrEndsJobsSendsNothingUntilItSucceeds)
{
    const QString found = write("elsewhere/found.txt", "F");
    // Each of the three takes something from the job or ends it, and after that two further things
    // are sent. The call then asks for another try.
    for (const char *take : {"File.move(page, archive)", "File.remove(page)", "job.sendToNull(job.getPath())"}) {
        write("set/1.txt", "1");
        write("set/2.txt", "2");
        const IJT job = enter("set");
        run(javaScript("const page = job.getPath() + '/1.txt', archive = '" + path("logs/1.txt") + "';" + take +
                       "; s.createNewJob().sendToSingle('" + found + "'); job.sendToSingle(job.getPath());" +
                       "job.failAndRetry('later')"),
            job);
        // Both pages are in the job again, also the one that was archived or removed.
        EXPECT_EQ(FileHandler::getFileList(job.getActiveFileName()).size(), 2) << take;
        // Even the new job with the unrelated file has not left. If it had been sent at once, it
        // would go out again at the next try.
        EXPECT_EQ(files("out"), QStringList()) << take;
    }
}

TEST_F(JobOutcomes, ACopyOfAJobThatFailsGoesOn)
{
    manager->held.push_back(FileManager::instance().claim(enter("held.txt", "H").getJobId()));
    // A new job sends the file of a job that then fails, as a way to pass a bad file on. The
    // copies are delivered under the names of the originals, for the arrived job as for the held
    // one.
    run(javaScript(
            "for (const bad of [job, s.getJobs().at(0)]) { s.createNewJob().sendToSingle(bad.getPath()); bad.fail('no PDF') }"),
        enter("a.txt", "A"));
    EXPECT_EQ(result, JobResult::Discard);
    EXPECT_EQ(files("out"), (QStringList{"a.txt: A", "held.txt: H"}));
}

// An archive is full, for instance. Otherwise the job would be printed at each tick.
TEST_F(JobOutcomes, NothingOfAWaitingJobGoesOnWhileItIsTriedAgain)
{
    for (const char *name : {"a.txt", "b.txt"})
        manager->held.push_back(FileManager::instance().claim(enter(name, name).getJobId()));
    // Copies of both jobs are sent. Then the first reports a problem, and the second is sent to
    // null. As the call will be repeated for the first, nothing may leave, not even the copy of
    // the second.
    fireTimer("const jobs = s.getJobs(); for (const i of [0, 1]) { const job = jobs.at(i); "
              "s.createNewJob().sendToSingle(job.getPath(), "
              "job.getName()); if (i == 0) job.failProcess('archive is full'); else job.sendToNull(job.getPath()) }");
    EXPECT_EQ(files("in"), (QStringList{"a.txt: a.txt", "b.txt: b.txt"}));
    EXPECT_TRUE(files("out").isEmpty());
}

// Its script may send it at the next try.
TEST_F(JobOutcomes, AWaitingSetThatWasFetchedButNotSentComesBackAsItWas)
{
    write("set/1.txt", "1");
    const IJT set = enter("set");
    // The companion of the set lies beside it under "._" and the full name of the folder. It has
    // to take part in the move and in the return, or the set would come back without it.
    write("in/._" + QFileInfo(set.getActiveFileName()).fileName(), "companion");
    manager->held.push_back(FileManager::instance().claim(set.getJobId()));
    // The arrived job is moved into the waiting set, then the set is moved away and just a proof
    // of one page is sent. The set itself was not sent, so its next call has to find it as before.
    run(javaScript("const set = s.getJobs().at(0), work = set.createPathWithName('work'), proof = set.createPathWithName('p');"
                   "File.move(job.getPath(), set.getPath() + '/2.txt'); job.sendToNull(job.getPath());"
                   "File.move(set.getPath(), work); File.copy(work + '/1.txt', proof); s.createNewJob().sendToSingle(proof)"),
        enter("a.txt", "A"));
    // "2.txt" is not in the set any more, since it belongs to the arrived job, which is back in
    // "in" as "a.txt".
    EXPECT_EQ(FileHandler::getFileList(set.getActiveFileName()), QStringList{"1.txt"});
    EXPECT_EQ(files("in"), QStringList{"a.txt: A"});
    EXPECT_TRUE(QFile::exists(path("in/._") + QFileInfo(set.getActiveFileName()).fileName()));
}

TEST_F(JobOutcomes, APersistentScriptCannotEndAJobOfAnEarlierCall)
{
    for (const QString kept : {"job", "s.createNewJob()"}) {
        // The state outlives the single call, so a variable of the script does too. That is how a
        // job object of the first call gets into the second.
        ScriptPersistentState state;
        ScriptCodeAndLangStruct code = javaScript("if (!kept) { kept = " + kept +
                                                  "; job.setAutoComplete(false); return; }"
                                                  "kept.sendToNull(kept.getPath()); job.sendToNull(job.getPath());");
        // Declared in front of the function that the bench wraps around the code, so that the
        // variable is not made anew with each call.
        code.text.prepend("let kept; ");
        for (const char *name : {"a.txt", "b.txt"})
            run(code, enter(name, "A"), "jobArrived", &state);
        // The second call sends an object to null that belongs to the first. This has no effect on
        // that job, and the call is discarded.
        EXPECT_EQ(result, JobResult::Discard) << kept;
    }
    // Two rounds with two jobs each: all four files are still here.
    EXPECT_EQ(files("in"), (QStringList{"a.txt: A", "a.txt: A", "b.txt: A", "b.txt: A"}));
}

// Otherwise a timer would find it again at its next tick.
TEST_F(JobOutcomes, AFolderThatWasSentAndSentToNullIsRemoved)
{
    write("elsewhere/sent/a.txt", "F");
    write("elsewhere/other/a.txt", "F");
    write("elsewhere/other/next.txt", "F");
    write("elsewhere/old.txt", "F");
    // "sent" was sent as a whole and sent to null, so it goes. Of "other" only one file was sent,
    // so the folder stays with the rest. "old.txt" was merely sent to null and goes too.
    run(javaScript("const folder = '" + path("elsewhere") + "', made = s.createNewJob(); made.sendToSingle(folder + '/sent');" +
                   "made.sendToNull(folder + '/sent'); s.createNewJob().sendToSingle(folder + '/other/a.txt');"
                   "made.sendToNull(folder + '/other'); job.sendToNull(job.getPath());"
                   "s.createNewJob().sendToNull(folder + '/old.txt')"),
        enter("a.txt", "A"));
    EXPECT_EQ(QDir(path("elsewhere")).entryList(QDir::AllEntries | QDir::NoDotAndDotDot), QStringList{"other"});
    EXPECT_EQ(files("elsewhere/other"), QStringList{"next.txt: F"}) << "it would be sent again at the next tick, or lost";
    EXPECT_EQ(QDir(path("out")).entryList(QDir::Dirs | QDir::NoDotAndDotDot).size(), 1);
}

TEST_F(JobOutcomes, AFolderThatWasSentIsRemovedWhereverAndWheneverThatWasSaid)
{
    // The file is renamed between sending and sending to null, or the two calls come in reverse
    // order. Both mean the same: delivered, and no longer at its old place under either name.
    for (const char *send : {"job.sendToSingle(sent); File.move(sent, sent + 'b'); job.sendToNull(sent + 'b')",
                             "job.sendToNull(sent); job.sendToSingle(sent)"}) {
        write("elsewhere/sent/a.txt", "F");
        run(javaScript("const sent = '" + path("elsewhere/sent") + "';" + send), enter("a.txt", "A"));
        EXPECT_TRUE(QDir(path("elsewhere")).isEmpty()) << send;
    }
}

TEST_F(JobOutcomes, SendingToNullRemovesNothingThatSomebodyNeeds)
{
    // "in" and "elsewhere" are what has to remain after the call. Where the lists are empty, the
    // files were taken along or given up by all that had named them.
    struct Case
    {
        const char *script;
        QStringList in;
        QStringList elsewhere;
    };
    const QString found = path("elsewhere/found.txt");
    const QStringList both{"a.txt: A", "held.txt: H"};
    const QStringList foundStays{"found.txt: F"};
    // Among the rows are a file that has failed with its job, a file that was replaced by "next",
    // and one that was moved away and back. In the last two rows the found file is delivered by
    // one job while the other sends it to null, and then it has to go.
    for (const Case &entry :
         {Case{"job.sendToSingle(job.getPath()); s.createNewJob().sendToNull(job.getPath())", both, foundStays},
          {"s.createNewJob().sendToNull(found); job.fail('no')", both, foundStays},
          {"job.sendToNull(found); File.write(found, 'next')", {"held.txt: H"}, {"found.txt: next"}},
          {"job.sendToNull(found); job.sendToNull(held.getPath())", {}, {}},
          {"job.sendToNull(held.getPath()); job.fail('no')", both, foundStays},
          {"held.sendToNull(found); held.fail('no'); job.sendToSingle(job.getPath())", {"a.txt: A"}, foundStays},
          {"held.sendToSingle(found + 'x'); job.sendToNull(job.getPath())", {"a.txt: A"}, foundStays},
          {"held.setPrivateData('a', 'b'); held.fail('no'); job.sendToSingle(job.getPath())", {"a.txt: A"}, foundStays},
          {"File.move(found, found + 'x'); File.move(found + 'x', found); job.sendToNull(job.getPath())",
           {"held.txt: H"},
           foundStays},
          {"held.sendTo(s.getOutConnections().at(1), found); job.sendTo(s.getOutConnections().at(1), found); "
           "held.sendToNull(found)",
           {},
           {}},
          {"held.sendToNull(found); job.sendTo(s.getOutConnections().at(1), found)", {}, {}}}) {
        write("elsewhere/found.txt", "F");
        // What is sent there waits in its place.
        ASSERT_TRUE(QDir().rename(path("out"), path("away")));
        // A held job and a found file are made anew for each row, since some rows consume both.
        const IJT held = enter("held.txt", "H");
        manager->held.push_back(FileManager::instance().claim(held.getJobId()));
        run(javaScript("const held = s.getJobs().at(0), found = '" + found + "';" + entry.script), enter("a.txt", "A"));
        EXPECT_EQ(files("in"), entry.in) << entry.script;
        EXPECT_EQ(files("elsewhere"), entry.elsewhere) << entry.script;
        // The held job counts as moved on exactly if its file is no longer in "in". std::exchange
        // also empties the list for the next row.
        EXPECT_EQ(std::exchange(manager->movedOn, {}).isEmpty(), entry.in.contains("held.txt: H")) << entry.script;
        ASSERT_TRUE(QDir().rename(path("away"), path("out")));
        for (const char *folder : {"in", "logs"}) {
            QDir(path(folder)).removeRecursively();
            QDir(root.path()).mkpath(folder);
        }
    }
}

TEST_F(JobOutcomes, APartThatWasSentToNullWaitsForTheConnectionWithItsJob)
{
    write("set/piece.txt", "P");
    const IJT job = enter("set");
    ASSERT_TRUE(QDir().rename(path("out"), path("away")));
    // The piece is part of the folder that is sent. The job has to wait for its destination, and
    // if the piece were removed now, the folder would arrive incomplete.
    run(javaScript("job.sendToSingle(job.getPath()); job.sendToNull(job.getPath() + '/piece.txt')"), job);
    EXPECT_EQ(contentOf(job.getActiveFileName() + "/piece.txt"), "P");
}

// On some shares a file can't be removed while somebody has it open.
TEST_F(JobOutcomes, AFileThatWasSentIsNotSeenAgainWhileItCannotBeRemoved)
{
    const QString sent = write("elsewhere/sent.txt", "F");
    write("elsewhere/next.txt", "F");
    // Registers the file as one that was dealt with but could not be removed. The script then acts
    // as if it were gone, although it is still on the disk.
    Leftovers::instance().add(sent, Extent::of(QFile::encodeName(sent)));
    // The script goes over the folder as a timer would, and then asks for the file by name. It
    // must not get it from the list, and exists(), copy() and move() must refuse it too; otherwise
    // the undefined oops() would end the call with an error.
    run(javaScript("const folder = '" + path("elsewhere") +
                   "/'; for (const name of new Dir(folder).entryList()) s.createNewJob().sendToSingle(folder + name);"
                   "job.sendToNull(job.getPath()); const sent = folder + 'sent.txt';"
                   "if (File.exists(sent) || File.copy(sent, folder + 'copy') || File.move(sent, folder + 'x')) oops()"),
        enter("a.txt", "A"));
    EXPECT_EQ(result, JobResult::Finalize);
    EXPECT_EQ(files("out"), QStringList{"next.txt: F"});
}

TEST_F(JobOutcomes, WhatWasSentFromElsewhereGoesOnThoughItIsMovedOrRemoved)
{
    // The third variant moves the file within its folder after sending it. It has left its old
    // path then as well, which is why one check covers all three.
    for (const char *then : {"File.remove(found)", "Dir.remove(folder)", "File.move(found, folder + '/archived')"}) {
        QDir(root.path()).mkpath("elsewhere");
        const QString found = write("elsewhere/found.txt", "F");
        run(javaScript("const folder = '" + path("elsewhere") +
                       "', found = folder + '/found.txt';"
                       "s.createNewJob().sendToSingle(found); " +
                       then + "; job.sendToNull(job.getPath())"),
            enter("a.txt", "A"));
        EXPECT_EQ(result, JobResult::Finalize) << then;
        EXPECT_FALSE(QFile::exists(found)) << then;
        EXPECT_EQ(files("out"), QStringList{"found.txt: F"}) << then;
        QDir(path("out")).removeRecursively();
        QDir(root.path()).mkpath("out");
    }
}

TEST_F(JobOutcomes, AJobThatWasSentGoesOnThoughTheScriptThenRemovesIt)
{
    manager->held.push_back(FileManager::instance().claim(enter("held.txt", "H").getJobId()));
    // The held file is sent by a new job under another name and then removed, the arrived one is
    // sent by itself and removed. Both removals come after the sending and must not stop the
    // delivery.
    run(javaScript("const held = s.getJobs().at(0).getPath(); s.createNewJob().sendToSingle(held, 'held'); File.remove(held);"
                   "job.sendToSingle(job.getPath()); File.remove(job.getPath())"),
        enter("a.txt", "A"));
    // Removing a file that was sent is the same as giving up the original: "in" is empty, and
    // neither job comes back.
    EXPECT_EQ(files("out"), (QStringList{"a.txt: A", "held: H"}));
    EXPECT_EQ(files("in"), QStringList());
}

// It may be the next file of a customer.
TEST_F(JobOutcomes, WhatTakesThePlaceOfAFileFromElsewhereStays)
{
    for (const QString &then : {"File.move(found, '" + path("archived") + "')", QString("File.remove(found)")}) {
        const QString found = write("elsewhere/found.txt", "F");
        // After the file was sent and sent to null, the script takes it away and writes another
        // one to the same path. Sending to null applies to the file it was said of, not to the
        // path.
        run(javaScript("const found = '" + found +
                       "', made = s.createNewJob(); made.sendToSingle(found); made.sendToNull(found);" + then +
                       "; File.write(found, 'next'); job.sendToNull(job.getPath())"),
            enter("a.txt", "A"));
        // The old content "F" has been delivered, and "next" is still in its place.
        EXPECT_EQ(files("out") + files("elsewhere"), (QStringList{"found.txt: F", "found.txt: next"})) << then;
        QDir(path("out")).removeRecursively();
        QDir(root.path()).mkpath("out");
    }
}

// Otherwise a timer would send it again at its next tick.
TEST_F(JobOutcomes, WhatWasSentToNullGoesThoughTheScriptCouldNotRemoveItOrHasPutItBack)
{
    const QString lists = manager->getMovedFilesFolder();
    // In the first variant a file lies where the notes of moves are kept, so the removal cannot be
    // noted and is refused; the script then clears the way again. In the second the file is moved
    // and moved back. It lies at its old place either way when the call ends.
    for (const QString &then : {"File.write('" + lists + "', 'in the way'); File.remove(found); File.remove('" + lists + "')",
                                QString("File.move(found, found + '.x'); File.move(found + '.x', found)")}) {
        fireTimer("const found = '" + write("elsewhere/found.txt", "F") +
                  "', made = s.createNewJob(); made.sendToSingle(found); made.sendToNull(found);" + then);
        EXPECT_EQ(files("elsewhere"), QStringList()) << then;
    }
    // Each of the two ticks has delivered the file once.
    EXPECT_EQ(files("out"), (QStringList{"found.txt: F", "found.txt: F"}));
}

TEST_F(JobOutcomes, WhatWasTakenOutOfAFolderDoesNotGoAlong)
{
    // The folder is sent from its own place, after a move, after a move into the folder of the new
    // job, or as a copy of a copy. In each case "order.txt" was taken out before.
    for (const char *send : {"made.sendToSingle(folder)", "File.move(folder, folder + 'b'); made.sendToSingle(folder + 'b')",
                             "File.move(folder, path); made.sendToSingle(path)",
                             "File.copy(folder, path + 'b'); File.copy(folder, path); made.sendToSingle(path)"}) {
        write("orders/17/order.txt", "O");
        write("orders/17/page.txt", "P");
        const QString script = "const made = s.createNewJob(), path = made.createPathWithName('17'), folder = '" +
                               path("orders/17") + "'; File.move(folder + '/order.txt', job.createPathWithName('x'));" + send;
        // First with an error at the end: both files have to be in the folder again. The second
        // run depends on it, since it starts from just these files.
        run(javaScript(script + "; oops()"), enter("a.txt", "A"));
        EXPECT_EQ(files("orders/17"), (QStringList{"order.txt: O", "page.txt: P"})) << send;
        run(javaScript(script + "; job.sendToNull(job.getPath())"), enter("a.txt", "A"));
        const QStringList sent = FileHandler::getFileList(path("out"));
        // One file is delivered, "page.txt" in its folder. Its sibling was taken out before the
        // folder was sent, so it is not in it, even though the server could still put it back.
        EXPECT_TRUE(sent.size() == 1 && sent.first().endsWith("/page.txt")) << send << sent.join(' ');
        EXPECT_TRUE(FileHandler::getFileList(root.path()).filter(".hidden").isEmpty()) << send;
        for (const char *folder : {"orders", "out"})
            QDir(path(folder)).removeRecursively();
        QDir(root.path()).mkpath("out");
    }
}

TEST_F(JobOutcomes, AFolderGoesOnAsItIsWhenTheCallEnds)
{
    // These pieces act after the folder was sent. What goes out is its state at the end of the
    // call, so a page that was archived by then is missing, and one that was replaced goes in its
    // new version.
    const QString pageToArchive = "File.move(folder + '/page.txt', '" + path("logs/p") + "');";
    const QString better = "const path = made.createPathWithName('p'); File.write(path, 'better');"
                           "File.remove(folder + '/page.txt'); File.move(path, folder + '/page.txt');";
    const QString removeOrder = "File.remove(folder + '/order.txt');";
    // The number is how many files remain in "orders". If the folder is merely sent, it stays with
    // 2. If it is removed, all has gone and 0 remain. If the script has taken out the last file
    // too, nothing is left to send: nothing is delivered, and 2 files are back.
    for (const auto &[then, sent, left] : {std::tuple(better, QStringList{"better", "O"}, 2),
                                           {"Dir.remove(folder);", {"O", "P"}, 0},
                                           {pageToArchive, {"O"}, 1},
                                           {pageToArchive + removeOrder, {}, 2},
                                           {pageToArchive + removeOrder + "Dir.remove(folder);", {}, 2}}) {
        write("orders/17/order.txt", "O");
        write("orders/17/page.txt", "P");
        run(javaScript("const folder = '" + path("orders/17") + "', made = s.createNewJob(); made.sendToSingle(folder);" +
                       "job.sendToNull(job.getPath());" + then),
            enter("a.txt", "A"));
        QStringList contents;
        for (const QString &file : FileHandler::getFileList(path("out")))
            contents << contentOf(path("out/") + file);
        // Compared as sets, because the order of the list depends on the names of the folders and
        // not on the contents.
        EXPECT_EQ(QSet(contents.begin(), contents.end()), QSet(sent.begin(), sent.end())) << then;
        EXPECT_EQ(FileHandler::getFileList(path("orders")).size(), left) << then;
        for (const char *folder : {"orders", "out", "logs"}) {
            QDir(path(folder)).removeRecursively();
            QDir(root.path()).mkpath(folder);
        }
    }
}

TEST_F(JobOutcomes, WhatWasArchivedButNotDeliveredComesBackOnce)
{
    const QString found = write("there/found.txt", "F");
    // Four ways to take the file away, each followed by an error or a failed job. As it was not
    // delivered, it has to be back alone under its old name, with nothing like ".archived" beside
    // it.
    for (const char *then : {"File.move(found, archived); oops()", "File.move(found, archived); made.fail('no')",
                             "File.remove(found); oops()", "File.move(found, job.createPathWithName('x')); oops()"}) {
        run(javaScript("const found = '" + found + "', archived = found + '.archived', made = s.createNewJob();" +
                       "made.sendToSingle(found); job.sendToSingle(job.getPath());" + then),
            enter("a.txt", "A"));
        EXPECT_EQ(files("there"), QStringList{"found.txt: F"}) << then;
    }
}

TEST_F(JobOutcomes, AFailureLosesNoOriginal)
{
    const QString outside = write("outside.txt", "O");
    // The script moves its job and sends an unrelated file to null, and then breaks off. Both
    // originals have to be there: the job under its old name, and the file outside.
    run(javaScript("const moved = job.createPathWithName('moved.txt'); File.move(job.getPath(), moved); job.sendToNull('" +
                   outside + "'); oops()"),
        enter("a.txt", "A"));
    EXPECT_EQ(files("in"), QStringList{"a.txt: A"});
    EXPECT_TRUE(QFile::exists(outside));

    manager->held.push_back(FileManager::instance().claim(enter("held.txt", "H").getJobId()));
    // A held job is given up for a new one that sends a missing file. As the new one cannot go,
    // the held one has to stay.
    run(javaScript("const held = s.getJobs().at(0), made = s.createNewJob(); held.sendToNull(held.getPath());"
                   "made.sendToSingle('/no/such/file'); job.setAutoComplete(false)"),
        enter("b.txt", "B"));
    EXPECT_EQ(files("in"), (QStringList{"a.txt: A", "b.txt: B", "held.txt: H"}));

    manager->held.push_back(FileManager::instance().claim(enter("set.txt", "S").getJobId()));
    // The content of a held job was copied into the result, but another program removes the result
    // before it is delivered. Then the held job is the only original left.
    run(javaScript("const held = s.getJobs().at(0), all = job.createPathWithName('all'); File.copy(held.getPath(), all);"
                   "job.sendToSingle(all); held.sendToNull(held.getPath()); Process.execute('rm', all)"),
        enter("c.txt", "C"));
    // "a.txt", "b.txt" and "held.txt" from before, and now "set.txt" and "c.txt" as well.
    EXPECT_EQ(files("in").size(), 5);

    // Each round enters two more jobs and loses none: 5 + 2 = 7 after the first, 7 + 2 = 9 after
    // the second. The second script does not fail by itself, but it sends nothing.
    for (const auto &[end, staying] : {std::pair("job.fail('incomplete')", 7), {"", 9}}) {
        manager->held.push_back(FileManager::instance().claim(enter("set.txt", "S").getJobId()));
        run(javaScript("const held = s.getJobs().at(0); File.copy(held.getPath(), job.createPathWithName('all'));"
                       "held.sendToNull(held.getPath());" +
                       QString(end)),
            enter("e.txt", "E"));
        EXPECT_EQ(files("in").size(), staying) << end;
    }

    run(javaScript("const made = s.createNewJob(); made.sendToSingle('" + outside + "'); made.fail('no'); job.sendToNull('" +
                   outside + "'); job.sendToSingle(job.getPath())"),
        enter("d.txt", "D"));
    // The arrived job was sent too, but the failure of the new one concerns the same call, so
    // nothing is in "out", and the file outside remains for the next try.
    EXPECT_EQ(files("out"), QStringList());
    EXPECT_TRUE(QFile::exists(outside));

    fireTimer("const made = s.createNewJob(), found = '" + outside +
              "'; made.sendToSingle(found); made.sendToNull(found); oops()");
    EXPECT_TRUE(QFile::exists(outside));
}

TEST_F(JobOutcomes, AFailurePutsBackWhatTheScriptHasMoved)
{
    const QString outside = "'" + path("outside.txt") + "'";
    const QString own = "job.getPath()";
    const QString piece = own + " + '/piece.txt'";
    QDir(root.path()).mkpath("archive");
    // Each script takes files from their places by another route: the job itself, a piece of it or
    // a file from outside, into the temporary folder, beside the job or into an archive. Some
    // remove the target folder or write something else to it. All end with an error, and all must
    // lead to the same state.
    for (const QString &script :
         {"File.move(" + own + ", path)",
          "File.move(" + own + ", path); Dir.remove(path)",
          "File.move(" + outside + ", path)",
          "File.move(" + piece + ", path)",
          "File.remove(" + piece + ")",
          "Dir.remove(" + own + ")",
          "File.write(path, 'X'); File.move(" + piece + ", path)",
          "File.move(" + piece + ", path + '/x'); Dir.create(path); File.write(path + '/x', 'X')",
          "File.move(" + piece + ", path); Dir.remove(" + own + "); Dir.create(" + own + "); Dir.remove(" + own + ")",
          "File.move(" + own + ", " + own + " + '.x')",
          "File.move(" + own + ", beside)",
          "File.move(" + own + ", beside); File.move(beside, beside + '.x')",
          "File.move(" + own + ", path); Dir.remove(folder)",
          "File.move(" + outside + ", path); Dir.remove(folder)",
          "File.copy(" + outside + ", path); File.remove(" + outside + ")",
          "File.move(" + piece + ", path); File.write(path, 'X')",
          "File.move(" + piece + ", path); File.move(path, " + piece + "); File.write(path, 'X')",
          "File.move(" + own + ", archive)",
          "File.move(" + own + ", archive); File.move(archive, archive + '.x')",
          "File.move(" + own + ", archive); File.write(path, 'X'); File.move(path, archive + '/x'); Dir.remove(archive)"}) {
        write("outside.txt", "O");
        write("set/piece.txt", "P");
        const IJT job = enter("set");
        // Defines the names that the scripts use: "path" in the temporary folder and "folder"
        // around it, "beside" next to the job, and "archive" in another folder. The error that is
        // appended makes the call fail.
        run(javaScript(
                "const path = job.createPathWithName('moved.txt'), folder = path.slice(0, path.lastIndexOf('/')), beside = '" +
                path("in/b") + "', archive = '" + path("archive/set") + "';" + script + "; oops()"),
            job);
        EXPECT_EQ(result, JobResult::Discard);
        EXPECT_EQ(contentOf(path("outside.txt")), "O") << script;
        EXPECT_EQ(contentOf(job.getActiveFileName() + "/piece.txt"), "P") << script;
        EXPECT_TRUE(QDir(path("archive")).isEmpty()) << script;
        // One entry: the folder of the job. A second one would be a hidden remainder or a file
        // that came back to the wrong place.
        EXPECT_EQ(QDir(path("in")).entryList(QDir::AllEntries | QDir::Hidden | QDir::NoDotAndDotDot).size(), 1) << script;
        EXPECT_EQ(files("problems/" + flow->getFolderName()), QStringList()) << script;
        // With all files back, their notes have to be gone. A leftover note would be carried out
        // at the next start, when other files may lie there.
        EXPECT_TRUE(QDir(manager->getMovedFilesFolder()).isEmpty()) << script;
        QDir(job.getActiveFileName()).removeRecursively();
    }
}

// The alert about it names this flow.
TEST_F(JobOutcomes, AFailedProcessIsReportedWithItsFlowAndKeepsItsJob)
{
    // The job was sent before the problem is reported. It nevertheless stays, since the call is
    // repeated once the problem is over.
    run(javaScript("job.sendToSingle(job.getPath()); s.failProcess('The engine is off')"), enter("a.txt", "A"));
    EXPECT_EQ(files("in"), QStringList{"a.txt: A"});
    const QList<ElementProblem> problems = ElementProblems::instance().all();
    ASSERT_EQ(problems.size(), 1);
    EXPECT_EQ(problems.first().logMessage.flow, flow->getFlowName());
}

// Only the held job reports the problem. The problem itself is recorded, but the run of the
// arrived job must not be marked with it.
TEST_F(JobOutcomes, AProblemWithAHeldJobLeavesTheOneThatArrivedAlone)
{
    manager->held.push_back(FileManager::instance().claim(enter("held.txt", "H").getJobId()));
    const auto jobRun = begin(enter("a.txt", "A"));
    const auto environment = environmentFor(jobRun);
    Tidewell s(flow, scriptId, environment, std::make_shared<IJT>(jobRun->ticket()));
    manager->callEntryPoint(javaScript("s.getJobs().at(0).failProcess('The engine is off')"), QLatin1StringView("jobArrived"), s,
                            {QVariant::fromValue<QObject *>(&s)});
    manager->finishEntryPoint(*environment);
    EXPECT_FALSE(jobRun->hasProblem());
    EXPECT_EQ(ElementProblems::instance().all().size(), 1);
}

// As on a full disk.
TEST_F(JobOutcomes, NothingIsRemovedThatCouldNotBePutBack)
{
    // The folder for the notes cannot be made, because a file has its name. Without a note nothing
    // could be put back later, so removing and moving have to be refused.
    writeFile(manager->getMovedFilesFolder(), "in the way");
    write("set/piece.txt", "P");
    const IJT job = enter("set");
    // The script checks this itself: if one of the moves reports success, or if the piece is gone,
    // it fails with "removed". The check afterwards therefore asks for any other record.
    run(javaScript("const piece = job.getPath() + '/piece.txt', path = job.createPathWithName('x');"
                   "File.remove(piece); Dir.remove(job.getPath());"
                   "if (File.move(piece, piece + '.x') || File.move(piece, path) || File.exists(path) || !File.exists(piece))"
                   "job.fail('removed'); oops()"),
        job);
    EXPECT_NE(log->lastRecord().text, "removed");
    EXPECT_EQ(contentOf(job.getActiveFileName() + "/piece.txt"), "P");
}

TEST_F(JobOutcomes, AFailurePutsBackTheHeldJobs)
{
    for (const char *name : {"changed.txt", "removed.txt"})
        manager->held.push_back(FileManager::instance().claim(enter(name, "H").getJobId()));
    // One held job is removed, and the other is moved away and replaced by a half-written file.
    // After the error both have to contain "H" again.
    run(javaScript("for (const held of [s.getJobs().at(0), s.getJobs().at(1)])"
                   "if (held.getName() == 'removed.txt') File.remove(held.getPath());"
                   "else { File.move(held.getPath(), job.createPathWithName('x')); File.write(held.getPath(), 'half') }"
                   "oops()"),
        enter("a.txt", "A"));
    EXPECT_EQ(files("in"), (QStringList{"a.txt: A", "changed.txt: H", "removed.txt: H"}));
}

// Its script needs it once more.
TEST_F(JobOutcomes, APartOfAWaitingJobComesBackWhenTheOneThatHasArrivedIsTriedAgain)
{
    // Three endings that bring the piece back, and one that does not: if the arrived job goes on,
    // the script has taken the piece on purpose. contentOf() then gives "missing", as there is no
    // file.
    for (const auto &[end, piece] : {std::pair("job.fail('no')", "P"),
                                     {"job.failAndRetry('later')", "P"},
                                     {"job.failProcess('The engine is off')", "P"},
                                     {"job.sendToSingle(job.getPath())", "missing"}}) {
        write("set/piece.txt", "P");
        const IJT held = enter("set");
        manager->held.push_back(FileManager::instance().claim(held.getJobId()));
        run(javaScript("File.move(s.getJobs().at(0).getPath() + '/piece.txt', job.createPathWithName('x'));" + QString(end)),
            enter("a.txt", "A"));
        EXPECT_EQ(contentOf(held.getActiveFileName() + "/piece.txt"), piece) << end;
    }
}

TEST_F(JobOutcomes, AWaitingJobStaysWhenTheOneThatHoldsItsContentFails)
{
    for (const char *name : {"first.txt", "second.txt"})
        manager->held.push_back(FileManager::instance().claim(enter(name, "H").getJobId()));
    // The first held job collects the content of both and then fails. The second was sent to null
    // for it, but its content has not gone anywhere, so it has to remain.
    run(javaScript("const first = s.getJobs().at(0), second = s.getJobs().at(1), both = first.createPathWithName('both');"
                   "File.write(both, File.read(first.getPath()) + File.read(second.getPath())); first.sendToSingle(both);"
                   "second.sendToNull(second.getPath()); first.fail('no'); job.sendToSingle(job.getPath())"),
        enter("a.txt", "A"));
    EXPECT_TRUE(files("in").contains("second.txt: H"));
}

TEST_F(JobOutcomes, AWaitingJobComesBackOutOfTheOneThatWasArchived)
{
    const IJT first = enter("first.txt", "F");
    write("set/piece.txt", "P");
    const IJT set = enter("set");
    const IJT last = enter("last.txt", "L");
    for (const IJT &held : {first, last})
        manager->held.push_back(FileManager::instance().claim(held.getJobId()));
    // Both held files are moved into the arrived set, and the set with them into an archive. To
    // undo this, the set has to return first and then give the two back.
    run(javaScript(
            "for (const i of [0, 1]) { const held = s.getJobs().at(i); File.move(held.getPath(), job.getPath() + '/' + i) }"
            "File.move(job.getPath(), '" +
            path("archived") + "'); oops()"),
        set);
    EXPECT_EQ(files("in"), (QStringList{"first.txt: F", "last.txt: L"}));
    EXPECT_EQ(files("in/" + QFileInfo(set.getActiveFileName()).fileName()), QStringList{"piece.txt: P"});
}

TEST_F(JobOutcomes, AFailureSparesAFileThatHasArrivedMeanwhile)
{
    const QString outside = "'" + write("outside/a.txt", "first") + "'";
    // The file is fetched, and then a new one with the content "next" appears at its old path. The
    // error must not overwrite the new one.
    run(javaScript("File.move(" + outside + ", job.createPathWithName('a.txt')); File.write(" + outside + ", 'next'); oops()"),
        enter("a.txt", "A"));
    EXPECT_EQ(contentOf(path("outside/a.txt")), "next");
    // The fetched file is in the same folder again, under some other name, so neither of the two
    // is lost.
    EXPECT_TRUE(files("outside").join(u' ').contains("first"));
    EXPECT_TRUE(QDir(manager->getMovedFilesFolder()).isEmpty());
}

TEST_F(JobOutcomes, WhatABrokenLineHasLeftAtItsPlaceComesBackOnce)
{
    const QString outside = write("outside/a.txt", "O");
    const QString fetched = path("fetched.txt");
    MovedFiles moved(manager->getMovedFilesFolder());
    // The file has been moved, but a copy of it is still at its old place, as when a share breaks
    // off before the source is removed. It is registered as a leftover with the extent of the
    // moved file.
    ASSERT_TRUE(moved.rename(outside, fetched));
    ASSERT_TRUE(FileHandler::copy(fetched, outside));
    Leftovers::instance().add(outside, Extent::of(QFile::encodeName(fetched)));
    // The way back finds the same content at the target. It must neither give it a second name nor
    // let the pending removal take the last copy.
    moved.putBack();
    Leftovers::instance().settle(outside);
    EXPECT_EQ(files("outside"), QStringList{"a.txt: O"});
    EXPECT_FALSE(QFile::exists(fetched));
}

// A script may fetch all that is in a folder, and then remove it, or make it anew.
TEST_F(JobOutcomes, AFailurePutsBackAFolderThatTheScriptHasEmptied)
{
    write("found/a.txt", "F");
    // The folder is emptied, removed and made again before the error. The file has to be put into
    // the new folder.
    run(javaScript("const found = '" + path("found") +
                   "'; s.createNewJob().sendToSingle(found + '/a.txt'); Dir.remove(found); Dir.create(found); oops()"),
        enter("b.txt", "B"));
    EXPECT_EQ(files("found"), QStringList{"a.txt: F"});
    // Here one file is moved out before the folder is removed with the other one in it. Both
    // return, wherever the first had gone.
    for (const QString &target : {QString("job.createPathWithName('a.txt')"), "'" + path("archived.txt") + "'"}) {
        write("outside/a.txt", "O");
        write("outside/b.txt", "O");
        run(javaScript("const outside = '" + path("outside") + "'; File.move(outside + '/a.txt', " + target +
                       "); Dir.remove(outside); oops()"),
            enter("b.txt", "B"));
        EXPECT_EQ(files("outside"), (QStringList{"a.txt: O", "b.txt: O"})) << target;
    }
}

// The next try moves it once more.
TEST_F(JobOutcomes, WhatComesBackForOneJobDoesNotGoOnWithAnother)
{
    // The new job sends something that was fetched from elsewhere or from the held set. In the
    // first four scripts the arrived job fails, in the last the held one is tried again. The
    // fetched thing returns for that, so it must not be delivered as well.
    for (const char *script :
         {"File.move(found, path); made.sendToSingle(path); job.fail('no')",
          "File.move(found, path); File.move(path, path + '.x'); made.sendToSingle(path + '.x'); job.fail('no')",
          "File.move(piece, path); made.sendToSingle(path); job.fail('no')",
          "const set = made.createPathWithName('set', true); File.write(set + '/order', 'O');"
          "File.move(found, set + '/x'); made.sendToSingle(set); job.fail('no')",
          "File.move(piece, path); made.sendToSingle(path); held.failAndRetry('later'); job.sendToSingle(job.getPath())"}) {
        const QString found = write("elsewhere/found.txt", "F");
        write("set/piece.txt", "P");
        const IJT held = enter("set");
        manager->held.push_back(FileManager::instance().claim(held.getJobId()));
        run(javaScript("const made = s.createNewJob(), path = made.createPathWithName('x'), held = s.getJobs().at(0), piece = "
                       "held.getPath() + '/piece.txt', found = '" +
                       found + "';" + script),
            enter("a.txt", "A"));
        EXPECT_EQ(contentOf(found), "F") << script;
        EXPECT_EQ(contentOf(held.getActiveFileName() + "/piece.txt"), "P") << script;
        EXPECT_TRUE(QDir(path("out")).isEmpty()) << script;
    }
}

TEST_F(JobOutcomes, WhatWasFetchedForAWaitingJobThatFailsIsKept)
{
    // The file was moved, or copied with the original sent to null. The held job for which it was
    // fetched fails, so both become problem jobs, the file under the name "x" that it had by then.
    for (const char *fetch : {"File.move(found, path)", "File.copy(found, path); job.sendToNull(found)"}) {
        manager->held.push_back(FileManager::instance().claim(enter("held.txt", "H").getJobId()));
        run(javaScript("const held = s.getJobs().at(0), path = held.createPathWithName('x'), found = '" +
                       write("found.txt", "F") + "';" + fetch + "; held.fail('no'); job.sendToSingle(job.getPath())"),
            enter("a.txt", "A"));
        EXPECT_EQ(files("problems/" + flow->getFolderName()), (QStringList{"held.txt: H", "x: F"})) << fetch;
        QDir(path("problems")).removeRecursively();
        manager->held.clear();
    }
}

TEST_F(JobOutcomes, AJobEndsWhenAnotherOneTakesItsFileAlong)
{
    for (const char *end : {"", "job.setAutoComplete(false)"}) {
        // The script has moved its own file into a new job and sent that. Nothing is left that
        // could wait or fail, so the job ends, even with setAutoComplete(false).
        run(javaScript("const made = s.createNewJob(), path = made.createPathWithName('b.txt'); File.move(job.getPath(), path);"
                       "made.sendToSingle(path);" +
                       QString(end)),
            enter("a.txt", "A"));
        EXPECT_EQ(result, JobResult::Finalize) << end;
    }
    // The two rounds share the folders, hence two results, both with the content of the arrived
    // job. "in" is empty.
    EXPECT_EQ(files("in") + files("out"), (QStringList{"b.txt: A", "b.txt: A"}));
}

// It would leave with the other one.
TEST_F(JobOutcomes, AJobThatStaysComesBackOutOfTheOneThatGoesOn)
{
    for (const char *end : {"", "job.fail('no')", "job.failAndRetry('later')"}) {
        write("set/piece.txt", "P");
        manager->held.push_back(FileManager::instance().claim(enter("set").getJobId()));
        const IJT job = enter("a.txt", "A");
        // The file of the arrived job is put into the held set, but what the held job sends is
        // only its own book. The set ends with that, and the arrived job has to be taken out of it
        // first.
        run(javaScript("const held = s.getJobs().at(0), book = held.createPathWithName('book'); File.write(book, 'B');"
                       "File.move(job.getPath(), held.getPath() + '/a.txt'); held.sendToSingle(book);" +
                       QString(end)),
            job);
        EXPECT_EQ(contentOf(job.getActiveFileName()), "A") << end;
    }
}

TEST_F(JobOutcomes, AJobThatFailsGetsItsFileBackAndNothingOfItGoesOn)
{
    for (const char *then :
         {"File.remove(own)", "File.move(own, own + 'b')", "File.move(own, own + 'b'); File.remove(own + 'b')"}) {
        // A new job sends the file under another name, the script takes it away, and the job
        // fails. The file then has to return to the job, so it cannot go on with the new one.
        run(javaScript("const own = job.getPath(); s.createNewJob().sendToSingle(own, 'a.txt');" + QString(then) +
                       "; job.fail('no')"),
            enter("a.txt", "A"));
        EXPECT_EQ(files("in") + files("out"), QStringList{"a.txt: A"}) << then;
        QDir(path("in")).removeRecursively();
        QDir(root.path()).mkpath("in");
    }
}

TEST_F(JobOutcomes, WhatTheScriptHasPutInThePlaceOfItsJobComesBack)
{
    const QString found = write("elsewhere/found.txt", "F");
    // The place of the job is taken by a file from elsewhere. On the way back this one has to
    // leave first, so that "a.txt" can return to its own path.
    run(javaScript("File.move(job.getPath(), job.createPathWithName('x')); File.move('" + found + "', job.getPath()); oops()"),
        enter("a.txt", "A"));
    EXPECT_EQ(files("in") + files("elsewhere"), (QStringList{"a.txt: A", "found.txt: F"}));
}

// What stays there comes in as a new job, and the script runs again.
TEST_F(JobOutcomes, AResultBesideTheJobLeavesItsFolder)
{
    for (const char *script : {"File.move(job.getPath(), made)", "File.write(made, 'A')"}) {
        const QString other = enter("other.txt", "O").getActiveFileName();
        // The script sends three files that lie in "in": one it has made there, the file of
        // another job, and a log beside its own. The first and the third have to leave the folder;
        // the second is a job of its own and is only copied.
        run(javaScript("const made = '" + path("in/made.txt") + "', other = '" + other + "';" + script +
                       "; const log = job.getPath() + '.log'; File.write(log, 'L');"
                       "for (const each of [made, other, log]) job.sendToData(1, each)"),
            enter("a.txt", "A"));
        EXPECT_EQ(files("out"), (QStringList{"a.txt.log: L", "made.txt: A", "other.txt: O"})) << script;
        EXPECT_EQ(files("in"), QStringList{"other.txt: O"}) << script;
        QFile::remove(other);
        QDir(path("out")).removeRecursively();
        QDir(root.path()).mkpath("out");
    }
}

// The script would write a report about the report, without end.
TEST_F(JobOutcomes, AReportBesideTheJobLeavesItsFolder)
{
    // In both rows the report lies beside the job in "in". It is delivered and disappears from
    // there, while the job goes on or waits as its ending says.
    for (const auto &[end, left] :
         {std::pair("job.sendToData(1, job.getPath())", QStringList()), {"job.setAutoComplete(false)", {"a.txt: A"}}}) {
        run(javaScript("const report = job.getPath() + '.log'; File.write(report, 'R'); job.sendToLog(1, report, 'r.txt');" +
                       QString(end)),
            enter("a.txt", "A"));
        EXPECT_EQ(files("in"), left) << end;
        EXPECT_TRUE(files("logs").contains("r.txt: R")) << end;
        QDir(path("logs")).removeRecursively();
        QDir(root.path()).mkpath("logs");
    }
}

TEST_F(JobOutcomes, WhatAScriptHasFetchedAndPutElsewhereStaysThere)
{
    const QString fetched = write("outside/a.txt", "O");
    const QString other = write("other.txt", "O");
    // The fetched file is overwritten and then moved to "logs", so what lies there is a work of
    // the script. The original is put back separately. The other file was simply removed, without
    // being sent or fetched, and stays removed.
    run(javaScript("const path = job.createPathWithName('a.txt'); File.copy(job.getPath(), path + '.x'); File.move('" + fetched +
                   "', path); File.write(path, 'better'); File.move(path, '" + path("logs/a.txt") + "'); File.remove('" + other +
                   "'); oops()"),
        enter("b.txt", "B"));
    EXPECT_FALSE(QFile::exists(other));
    EXPECT_EQ(files("outside") + files("logs"), (QStringList{"a.txt: O", "a.txt: better"}));
}

// A property may be empty.
TEST_F(JobOutcomes, AnEmptyPathIsNotTheWorkingFolderOfTheServer)
{
    const QString folder = QDir::currentPath();
    // Looks for unfinished copies directly below the root of the file system, where an empty
    // target would lead if it were taken for a folder. The list is compared with the state before,
    // as others may have left some.
    const auto copiesAtTheTop = [] { return QDir::root().entryList({".*.part"}, QDir::Files | QDir::Hidden); };
    const QStringList before = copiesAtTheTop();
    write("working/b.txt", "W");
    // An empty path, made absolute, is the working folder. This one has a file in it, so that a
    // wrong move or copy would be noticed. It is set back before the checks, so that the next
    // tests are not affected.
    ASSERT_TRUE(QDir::setCurrent(path("working")));
    run(javaScript("const path = job.createPathWithName('x'), own = job.getPath();"
                   "if (File.copy('', path) || File.move('', path) || File.copy(own, '') || File.move(own, '')) job.fail('done');"
                   "job.sendToSingle(own)"),
        enter("a.txt", "A"));
    EXPECT_TRUE(QDir::setCurrent(folder));
    EXPECT_EQ(files("working") + files("out"), (QStringList{"b.txt: W", "a.txt: A"}));
    EXPECT_EQ(copiesAtTheTop(), before);
}

TEST_F(JobOutcomes, NothingIsArchivedBelowAShareThatIsNotMounted)
{
    const QString share = path("archive");
    ASSERT_TRUE(QDir().mkdir(share));
    // The share is listed as a mount but is an ordinary folder here, just as a mount point is
    // while nothing is mounted. Writing to it would succeed and put the files onto the wrong disk.
    KnownMounts::open(write("mounts.list", QString("<Mounts><Mount Folder=\"%1\" Point=\"%1\"/></Mounts>").arg(share).toUtf8()));
    // Each of these has to return false instead of writing, and the folder has to remain empty.
    // The script then fails with its own message, which proves that it has seen the refusal.
    for (const char *archive :
         {"File.move(job.getPath(), path)", "File.copy(job.getPath(), path)", "s.copy(job.getPath(), path)",
          "File.write(path, 'A')", "new File(path).open('a')", "new Document().save(path)", "Dir.create(path)"}) {
        run(javaScript("const path = '" + share + "/a.txt'; if (!" + archive + ") job.fail('The archive is away')"),
            enter("a.txt", "A"));
        EXPECT_EQ(result, JobResult::Discard) << archive;
        EXPECT_TRUE(QDir(share).isEmpty()) << archive;
        EXPECT_EQ(log->lastRecord().text, "The archive is away") << archive;
    }
    const auto changed = flow->clone();
    // The mask asks for folders, so the type of what is sent has to be known. While the share is
    // away it is not, and the job must not be rejected for that.
    for (FlowObject connection : changed->getOutgoingConnections(scriptId))
        connection.createField("IncludeMask").setValue("*/"); // Nobody knows yet whether it is a folder.
    flow = changed->freeze();
    for (const char *send :
         {"job.sendToSingle(path)", "job.sendToSingle(job.getPath()); job.sendToNull(path)", "job.sendToFilter(path)"}) {
        const QString jobId = enter("b.txt", "B").getJobId();
        const auto job = [&] { return *FileManager::instance().getFileIJTByPrefix(jobId); };
        // Three tries in a row give Hold. This is more than the two failures that are allowed in
        // one place, so waiting for the share is not counted as a failure.
        for (int tries = 0; tries < 3; ++tries) {
            run(javaScript("const path = '" + share + "/pages'; " + send), job());
            EXPECT_EQ(result, JobResult::Hold) << send << " waits for the share";
        }
        run(javaScript("job.failAndRetry('later')"), job());
        // The first real failure after these tries leads to Suspend and not to Discard, which
        // confirms that none of them was counted.
        EXPECT_EQ(result, JobResult::Suspend) << send << " has not failed before";
    }
    // The list of mounts belongs to the process and is emptied for the tests that follow.
    KnownMounts::open({});
}

// A share may be away when a script fails, and after a power cut the server may be back before it.
TEST_F(JobOutcomes, OriginalsComeBackWhenTheirFolderCanBeReached)
{
    const QString lists = manager->getMovedFilesFolder();
    const QString outside = write("outside/a.txt", "O");
    manager->held.push_back(FileManager::instance().claim(enter("held.txt", "H").getJobId()));
    // A held job is removed, a file from outside is fetched, and then both folders are renamed
    // before the error. The call can thus put back nothing by itself.
    run(javaScript("File.remove(s.getJobs().at(0).getPath()); File.move('" + outside +
                   "', job.createPathWithName('a.txt'));"
                   "for (const folder of ['in', 'outside']) Process.execute('mv', '" +
                   root.path() + "/' + folder, '" + path("away ") + "' + folder); oops()"),
        enter("a.txt", "A"));
    std::thread([&] {
        // In a thread of its own writing fails as on a full disk, and the thread ends after it.
        // The notes have to survive an attempt that can neither reach the folders nor write.
        refuseCalls({{SYS_write, ENOSPC}});
        MovedFiles::putBackNoted(lists);
    }).join();
    for (const char *folder : {"in", "outside"})
        ASSERT_TRUE(QDir().rename(path("away ") + folder, path(folder)));
    // With the folders at their places again, the notes bring back all three files, and then no
    // note is left.
    MovedFiles::putBackNoted(lists, MovedFiles::unfinished);
    EXPECT_EQ(files("in") + files("outside"), (QStringList{"a.txt: A", "held.txt: H", "a.txt: O"}));
    EXPECT_TRUE(QDir(lists).isEmpty());
}

// The server had taken the job to a place of its own, which goes with the end of the run.
TEST_F(JobOutcomes, AnArchivedJobComesBackToThePlaceWhereTheServerLooksForIt)
{
    const IJT arrived = enter("a.txt", "A");
    for (const char *folder : {"taken", "taken/1", "archive"})
        ASSERT_TRUE(QDir().mkdir(path(folder)));
    // Builds the state that the server makes when it takes a job: the file moves to "taken/1",
    // while the ticket still remembers its home. The claim is released so that run() can take the
    // job.
    JobClaim claim = FileManager::instance().claim(arrived.getJobId());
    JobStep step(claim);
    step.putJob(arrived.getActiveFileName(), path("taken/1")).keepHomeOf(arrived);
    ASSERT_TRUE(step.commit(Logging::instance()));
    claim.release();
    // The archive disappears before the error, so the job cannot return during the call.
    run(javaScript("File.move(job.getPath(), '" + path("archive/a.txt") + "'); Process.execute('mv', '" + path("archive") +
                   "', '" + path("away") + "'); oops()"),
        step.tickets().first());
    // rmdir() succeeds only with an empty folder, so nothing of the job was left there. The place
    // has to be made anew for the return.
    ASSERT_TRUE(QDir().rmdir(path("taken/1")));
    ASSERT_TRUE(QDir().rename(path("away"), path("archive")));
    MovedFiles::putBackNoted(manager->getMovedFilesFolder(), MovedFiles::unfinished);
    // The job is back in the folder that its ticket names and not in "in", where it lay at first.
    EXPECT_EQ(files("taken/1"), QStringList{"a.txt: A"});
    EXPECT_EQ(files("archive"), QStringList());
}

TEST_F(JobOutcomes, AStartPutsBackWhatWasMovedForJobsThatHaveNotGoneOn)
{
    const QString lists = manager->getMovedFilesFolder();
    const IJT job = enter("a.txt", "A");
    // The object is destroyed at once, without accepting or putting back. Its note stays on the
    // disk, as with a server that was killed.
    ASSERT_TRUE(MovedFiles(lists).rename(write("outside/killed.txt", "O"), MovedFiles::hiddenIn(path("outside"))));
    MovedFiles moved(lists);
    // Two moves of one file. A start has to follow them back from "archived.txt" over "b.txt" to
    // the job's own place.
    ASSERT_TRUE(moved.rename(job.getActiveFileName(), path("b.txt")) && moved.rename(path("b.txt"), path("archived.txt")));
    const IJT removed = enter("removed.txt", "R");
    // The note is written while the file is there, and then the file goes. It is at neither end of
    // the move, so nothing can come back, and the note still has to disappear.
    noteMoveOf(removed, path("removed.txt"));
    QFile::remove(removed.getActiveFileName());
    MovedFiles::putBackNoted(lists);
    EXPECT_EQ(files("outside"), QStringList{"killed.txt: O"});
    EXPECT_EQ(files("in"), QStringList{"a.txt: A"});
    EXPECT_TRUE(QDir(lists).isEmpty());
}

// On its way to another disk it is there twice for a moment.
TEST_F(JobOutcomes, AJobThatHadNotYetLeftWhenTheServerWasKilledStaysOnce)
{
    const QString lists = manager->getMovedFilesFolder();
    const IJT job = enter("a.txt", "A");
    noteMoveOf(job, path("outside/a.txt"));
    // The copy on the other side is complete, but the original is not removed yet. The job stays
    // at its place, and the copy goes.
    ASSERT_TRUE(QDir().mkdir(path("outside")) && FileHandler::copy(job.getActiveFileName(), path("outside/a.txt")));
    // For this job the note names a target at which another file lies. Its identity differs from
    // the one in the note, so it is not touched, and neither is its companion.
    noteMoveOf(enter("b.txt", "B"), write("outside/taken.txt", "T"));
    const QString companion = write("outside/._taken.txt", "companion");
    MovedFiles::putBackNoted(lists);
    EXPECT_EQ(files("in") + files("outside"), (QStringList{"a.txt: A", "b.txt: B", "taken.txt: T"}));
    EXPECT_TRUE(QFile::exists(companion) && QDir(lists).isEmpty());
}

TEST_F(JobOutcomes, AFileThatWasJustBackFromAnotherDiskWhenTheServerWasKilledStaysOnce)
{
    const QString found = write("outside/found.txt", "F");
    // The file was moved and then copied back, but its source was not removed: the moment just
    // before the end of a return. The start has to complete this and not make a second file beside
    // the first.
    ASSERT_TRUE(MovedFiles(manager->getMovedFilesFolder()).rename(found, path("archived.txt")));
    ASSERT_TRUE(FileHandler::copy(path("archived.txt"), found));
    MovedFiles::putBackNoted(manager->getMovedFilesFolder());
    EXPECT_EQ(files("outside"), QStringList{"found.txt: F"});
    EXPECT_FALSE(QFile::exists(path("archived.txt")));
}

TEST_F(JobOutcomes, AJobComesBackToAFolderThatHasNotMovedWithTheData)
{
    const IJT job = enter("a.txt", "A");
    // The notes contain absolute paths. This job lies in "in", which does not move along, whereas
    // the file of the second note lies within "settings", which does.
    noteMoveOf(job, path("archived.txt"));
    ASSERT_TRUE(QDir().rename(job.getActiveFileName(), path("archived.txt")));
    ASSERT_TRUE(MovedFiles(manager->getMovedFilesFolder()).rename(write("settings/b.txt", "B"), path("settings/c.txt")));
    const QTemporaryDir moved;
    ASSERT_TRUE(QDir().rename(path("settings"), moved.filePath("settings")));
    const QString lists = "settings/" + QFileInfo(manager->getMovedFilesFolder()).fileName();
    // The old and the new root are given. For "b.txt" the path from the note has to be translated
    // to the new place, while for the job the old path is still the right one.
    MovedFiles::putBackNoted(moved.filePath(lists), "*", {root.path(), moved.path()});
    EXPECT_EQ(files("in"), QStringList{"a.txt: A"});
    EXPECT_EQ(contentOf(moved.filePath("settings/b.txt")), "B");
}

// After a power cut the server may be back before the share.
TEST_F(JobOutcomes, AJobThatHasRunAgainSinceTheServerWasKilledDoesNotComeBack)
{
    const QString lists = manager->getMovedFilesFolder();
    const IJT job = enter("a.txt", "A");
    noteMoveOf(job, path("outside/a.txt"));
    // The target of the noted move cannot be reached yet, so it is unknown whether the job is
    // there. The note is kept for later.
    MovedFiles::putBackNoted(lists);
    ASSERT_TRUE(QDir().mkdir(path("outside")));
    // The job is at its place and runs again. This time the script moves it to the same target and
    // ends it, which is a finished move and no longer an interrupted one.
    run(javaScript("File.move(job.getPath(), '" + path("outside/a.txt") + "'); job.sendToNull(job.getPath())"), job);
    // The old note has to be void by now. Carried out, it would bring a job back that has properly
    // ended.
    MovedFiles::putBackNoted(lists, MovedFiles::unfinished);
    EXPECT_EQ(files("outside"), QStringList{"a.txt: A"});
    EXPECT_TRUE(QDir(lists).isEmpty());
}

TEST_F(JobOutcomes, WhatHasLeftAMovedFolderComesBackIntoIt)
{
    const IJT job = enter("a.txt", "A");
    write("outside/b/x.txt", "X");
    write("outside/b/y.txt", "Y");
    MovedFiles moved(manager->getMovedFilesFolder());
    // The folder is renamed, one file leaves it, and it is renamed again. Undone in reverse order,
    // the folder is "c" again when the file returns to it, and both then go back to "b".
    for (const auto &[from, to] : {std::pair("outside/b", "outside/c"), {"outside/c/x.txt", "x.txt"}, {"outside/c", "outside/d"}})
        ASSERT_TRUE(moved.rename(path(from), path(to)));
    moved.putBack();
    EXPECT_EQ(files("outside/b"), (QStringList{"x.txt: X", "y.txt: Y"}));
}

// A corrected page has taken the place of the one in a waiting job.
TEST_F(JobOutcomes, AStartPutsBackTheLatestChangeFirst)
{
    write("set/page.txt", "old");
    const IJT held = enter("set");
    const IJT job = enter("page.txt", "new");
    const QString page = held.getActiveFileName() + "/page.txt";
    MovedFiles moved(manager->getMovedFilesFolder());
    // Two moves over one path: the old page is moved aside, and then the new one takes its place.
    // Undone in the wrong order, the old page would find its path taken.
    ASSERT_TRUE(moved.rename(page, MovedFiles::hiddenIn(path("in"))));
    ASSERT_TRUE(moved.rename(job.getActiveFileName(), page));
    MovedFiles::putBackNoted(manager->getMovedFilesFolder());
    EXPECT_EQ(contentOf(page), "old");
    EXPECT_EQ(contentOf(job.getActiveFileName()), "new");
}

TEST_F(JobOutcomes, AMoveThatFailsLeavesTheListOfTheOthers)
{
    const IJT job = enter("a.txt", "A");
    MovedFiles moved(manager->getMovedFilesFolder());
    ASSERT_TRUE(moved.rename(job.getActiveFileName(), path("archived")));
    // The second move fails because its source does not exist. The note of the first one must
    // survive this, so that the job still comes back.
    ASSERT_FALSE(moved.rename(path("missing"), path("b")));
    MovedFiles::putBackNoted(manager->getMovedFilesFolder());
    EXPECT_EQ(files("in"), QStringList{"a.txt: A"});
}

// The share has renamed it before the line broke, but could not say so any more.
TEST_F(JobOutcomes, AFileThatHasLeftWithoutAnAnswerComesBack)
{
    const QString lists = manager->getMovedFilesFolder();
    const QString file = write("outside/a.txt", "O");
    // The rename takes place, but the caller is told that it has failed. It has to keep its note
    // in spite of that, as the file may be under its hidden name.
    line = Line::BreaksAtRename;
    EXPECT_FALSE(MovedFiles(lists).rename(file, MovedFiles::hiddenIn(path("outside"))));
    line = Line::Whole;
    MovedFiles::putBackNoted(lists, MovedFiles::unfinished);
    EXPECT_EQ(files("outside"), QStringList{"a.txt: O"});
    EXPECT_TRUE(QDir(lists).isEmpty());
}

// It would be there and among the problem jobs.
TEST_F(JobOutcomes, AJobDoesNotFailWhenTheLineBreaksAgainAsItsStepIsCompleted)
{
    IJT job = enter("a.txt", "A");
    const QString copy = write("outside/.part", "A");
    job.setActiveFileName(path("outside/") + fileNameOf(job.getActiveFileName()));
    // The ticket describes a step that is still open: the copy has to be put into the place of the
    // active file.
    job.setOpenStep({.puts = {{copy, job.getActiveFileName()}}});
    line = Line::BreaksAtRename;
    // The rename is carried out, but neither its answer nor a later question about the file gets
    // through. The step counts as not completed, which is not the same as failed.
    EXPECT_FALSE(StepWork::complete(job));
    line = Line::Whole;
    // At the second attempt the source is gone and the target is there. This has to be recognized
    // as the work of the first one, so the job is not ended badly.
    EXPECT_TRUE(StepWork::complete(job));
    EXPECT_NE(job.getState(), IJTState::EndedBadly);
    EXPECT_TRUE(QFile::exists(job.getActiveFileName()));
}

// The share breaks as a script moves the file, and is back at its next try.
TEST_F(JobOutcomes, AFileThatIsMovedAgainAfterALineBrokeStaysWhereItWent)
{
    const QString lists = manager->getMovedFilesFolder();
    const QString file = write("outside/a.txt", "O");
    const QString there = path("archive.txt");
    // After the first attempt a note remains that says the file may be at its target.
    line = Line::BreaksAtRename;
    EXPECT_FALSE(MovedFiles(lists).rename(file, there));
    line = Line::Whole;
    // The share had not carried it out.
    ASSERT_EQ(::rename(qPrintable(there), qPrintable(file)), 0);
    MovedFiles again(lists);
    ASSERT_TRUE(again.rename(file, there));
    // What is left of the notes is removed first, then the move is accepted. The note of the first
    // attempt has to go with it, since the same file is now at its target on purpose.
    for (const QString &note : again.leavings())
        EXPECT_TRUE(QFile::remove(note));
    again.accept();
    MovedFiles::putBackNoted(lists, MovedFiles::unfinished);
    EXPECT_TRUE(QFile::exists(there));
    EXPECT_FALSE(QFile::exists(file)) << "it would be processed again";
}

TEST_F(JobOutcomes, AnotherFileOnTheWayBackStaysWhereItIs)
{
    const IJT job = enter("a.txt", "A");
    MovedFiles moved(manager->getMovedFilesFolder());
    // The job goes over "out/b" to "out/c". Then another file takes the path in between, and the
    // way back has to lead past it.
    ASSERT_TRUE(moved.rename(job.getActiveFileName(), path("out/b")) && moved.rename(path("out/b"), path("out/c")));
    write("out/b", "other");
    moved.putBack();
    EXPECT_EQ(files("in") + files("out"), (QStringList{"a.txt: A", "b: other"}));
}

TEST_F(JobOutcomes, AJobThatFailsKeepsWhatOthersHaveReportedOrSentToNull)
{
    // The arrived job is not sent and is therefore discarded. Meanwhile a new job has reported,
    // sent or sent to null parts of it or of the held set, and none of this may take a piece away
    // from either of them.
    for (const char *script : {"made.sendToLog(1, job.getPath(), 'r'); File.move(job.getPath(), job.getPath() + '.x')",
                               "made.sendToSingle(other); made.sendToNull(job.getPath() + '/piece.txt')",
                               "const piece = job.getPath() + '/piece.txt'; made.sendToSingle(piece); made.sendToNull(piece)",
                               "made.sendToSingle(other); made.sendToNull(held.getPath() + '/piece.txt')"}) {
        const QString other = write("other.txt", "O");
        write("held/piece.txt", "P");
        const IJT held = enter("held");
        manager->held.push_back(FileManager::instance().claim(held.getJobId()));
        write("set/piece.txt", "P");
        const IJT job = enter("set");
        run(javaScript("const made = s.createNewJob(), held = s.getJobs().at(0), other = '" + other + "';" + script), job);
        EXPECT_EQ(result, JobResult::Discard) << script;
        for (const IJT &one : {held, job})
            EXPECT_EQ(contentOf(one.getActiveFileName() + "/piece.txt"), "P") << script;
    }
}

TEST_F(JobOutcomes, AJobThatWaitsForItsConnectionKeepsThePartThatANewOneHasSentToNull)
{
    write("set/piece.txt", "P");
    const IJT job = enter("set");
    ASSERT_TRUE(QDir().rename(path("out"), path("away")));
    // The piece is sent to null by a new job before the set is sent. As "out" is away, the set
    // waits, and it has to wait with all its parts.
    run(javaScript("s.createNewJob().sendToNull(job.getPath() + '/piece.txt'); job.sendToSingle(job.getPath())"), job);
    EXPECT_EQ(contentOf(job.getActiveFileName() + "/piece.txt"), "P");
}

TEST_F(JobOutcomes, AJobThatWasArchivedComesBackThoughANewOneHasSentThatToNull)
{
    // The job is archived, and a new job sends the archived file and sends it to null. The job
    // fails, so the file returns to it instead of being removed.
    run(javaScript("const made = s.createNewJob(), archived = '" + path("archived") +
                   "'; File.move(job.getPath(), archived);"
                   "made.sendToSingle(archived); made.sendToNull(archived); job.fail('no')"),
        enter("a.txt", "A"));
    EXPECT_EQ(files("in"), QStringList{"a.txt: A"});
}

TEST_F(JobOutcomes, AResultThatWaitsForItsConnectionIsNotRemovedForAnotherJob)
{
    ASSERT_TRUE(QDir().rename(path("out"), path("away")));
    // The result lies in "in" and waits there for the connection. Another job sends it to null,
    // which must not remove it before it has been delivered.
    run(javaScript("const made = job.getPath() + '.x'; File.write(made, 'M'); job.sendToSingle(made); "
                   "s.createNewJob().sendToNull(made)"),
        enter("a.txt", "A"));
    EXPECT_EQ(files("in"), QStringList{"a.txt.x: M"});
}

// Sending the others may take minutes.
TEST_F(JobOutcomes, TheNextFileOfACustomerStaysThoughTheLastOneWasSentToNull)
{
    struct Busy : Manager
    {
        using Manager::Manager;
        // The manager is asked for this folder while the call is being settled. The override uses
        // that moment to put a new file at the path of the one that was sent to null.
        QString getWaitingFolder(const Flow &flow) override
        {
            writeFile(found, "next");
            return Manager::getWaitingFolder(flow);
        }
        QString found;
    };
    manager.reset();
    auto busy = std::make_unique<Busy>(root.path());
    busy->waitingFolder = path("waiting");
    // The path is needed both here and in the manager, which afterwards belongs to the member of
    // the base type.
    const QString found = busy->found = write("elsewhere/found.txt", "F");
    manager = std::move(busy);
    fireTimer("s.createNewJob().sendToNull('" + found + "'); s.createNewJob().sendToSingle('" + write("other.txt", "O") + "')");
    EXPECT_EQ(files("elsewhere"), QStringList{"found.txt: next"});
}

// What stays there comes in as a new job.
TEST_F(JobOutcomes, AJobThatAWaitingOneHasSentFromBesideLeavesTheFolder)
{
    manager->held.push_back(FileManager::instance().claim(enter("held.txt", "H").getJobId()));
    // The arrived job renames its file within "in", and the held job sends it from there. It
    // leaves together with that one, although the job it came from goes on with another file.
    run(javaScript("const beside = '" + path("in/b.txt") +
                   "', made = job.createPathWithName('made.txt'); File.write(made, 'M'); File.move(job.getPath(), beside);"
                   "s.getJobs().at(0).sendToSingle(beside); job.sendToSingle(made)"),
        enter("a.txt", "A"));
    EXPECT_EQ(files("in"), QStringList());
    EXPECT_EQ(files("out"), (QStringList{"b.txt: A", "made.txt: M"}));
}

TEST_F(JobOutcomes, APartOfAWaitingJobThatWasSentFromBesideLeavesTheFolder)
{
    write("set/piece.txt", "P");
    manager->held.push_back(FileManager::instance().claim(enter("set").getJobId()));
    // A piece is moved out of a held set to a place in "in" and sent by the arrived job. Only the
    // folder of the set remains there, and no file beside it.
    run(javaScript("const beside = '" + path("in/b.txt") +
                   "'; File.move(s.getJobs().at(0).getPath() + '/piece.txt', beside); job.sendToSingle(beside)"),
        enter("a.txt", "A"));
    EXPECT_EQ(files("in") + files("out"), QStringList{"b.txt: P"});
    EXPECT_TRUE(QDir(path("in")).isEmpty(QDir::Files));
}

// The script makes them again when the job is retried.
TEST_F(JobOutcomes, WhenOnePartFailsTheOthersAreNeitherSentNorKept)
{
    const IJT job = enter("a.txt", "A");
    // Part 1 succeeds, part 2 fails, in four ways. The third value decides about the whole call:
    // discarded, suspended or held. In the last row the script also moves the job away and returns
    // before it sends it to null.
    for (const auto &[fail, expected] :
         {std::pair("made.fail('bad page')", JobResult::Discard), std::pair("job.fail('bad page')", JobResult::Discard),
          std::pair("made.failAndRetry('bad page')", JobResult::Suspend),
          std::pair("{ File.move(job.getPath(), path + 3); made.failProcess('no archive'); return }", JobResult::Hold)}) {
        run(javaScript("for (const name of ['1', '2']) { const made = s.createNewJob(), path = made.createPathWithName(name);"
                       "File.write(path, name); made.sendToSingle(path); if (name == '2') " +
                       QString(fail) + " } job.sendToNull(job.getPath())"),
            job);
        EXPECT_EQ(result, expected) << fail;
        EXPECT_EQ(files("in") + files("out") + files("problems/" + flow->getFolderName()), QStringList{"a.txt: A"}) << fail;
        // The ticket of the job is the only one. The two new jobs have left neither files nor
        // tickets behind.
        EXPECT_EQ(FileManager::instance().getJobIds(), QStringList{job.getJobId()}) << fail;
    }
}

TEST_F(JobOutcomes, AJobThatIsTriedAgainMayBeCopiedToTheSamePlaceAgain)
{
    for (const char *name : {"a.txt", "set"}) {
        write("set/1.txt", "1");
        write("a.txt", "A");
        const IJT job = enter(name);
        // Each job runs twice, and the second run finds the copy of the first at the target.
        // s.copy() has to report success there too, or the job would fail with "no archive". This
        // is checked for a file and for a folder.
        for (const auto &[end, expected] : {std::pair("job.failAndRetry('busy')", JobResult::Suspend),
                                            {"job.sendToSingle(job.getPath())", JobResult::Finalize}}) {
            run(javaScript("if (!s.copy(job.getPath(), '" + path("archived ") + name + "')) job.fail('no archive');" + end), job);
            EXPECT_EQ(result, expected) << name;
        }
    }
}

// One that fails holds up no other.
TEST_F(JobOutcomes, AHeldJobThatStaysGetsItsFileBack)
{
    for (const char *name : {"archived.txt", "copied.txt", "failed.txt", "removed.txt", "renamed.txt"})
        manager->held.push_back(FileManager::instance().claim(enter(name, "H").getJobId()));
    // The name of each held job selects what the script does with it. The jobs are thus treated
    // differently in one call, and one that fails must not hold up the others.
    run(javaScript("const jobs = s.getJobs(), ways = {"
                   "'archived.txt': path => File.move(path, '" +
                   path("archived.txt") +
                   "'),"
                   "'copied.txt': path => s.createNewJob().sendToSingle(path),"
                   "'failed.txt': (path, held) => held.fail('no'),"
                   "'removed.txt': path => File.remove(path),"
                   "'renamed.txt': path => File.move(path, path + '.x') };"
                   "for (let i = 0; i < jobs.length; ++i) ways[jobs.at(i).getName()](jobs.at(i).getPath(), jobs.at(i));"
                   "job.sendToSingle(job.getPath())"),
        enter("a.txt", "A"));
    EXPECT_EQ(result, JobResult::Finalize);
    // The copied job was not sent itself, so it stays. The renamed one has ended, but its file is
    // left under the new name, since the script has put it there.
    EXPECT_EQ(files("in"), (QStringList{"copied.txt: H", "renamed.txt.x: H"}));
    EXPECT_EQ(files("problems/" + flow->getFolderName()), QStringList{"failed.txt: H"});
    // Archived, failed, removed and renamed: four jobs have ended. The copied one is the fifth and
    // waits on.
    EXPECT_EQ(manager->movedOn.size(), 4);
}

TEST_F(JobOutcomes, AJobThatWaitsKeepsWhatTheScriptHasChangedInIt)
{
    const QStringList before{"changed.txt: C", "removed.txt: R"};
    // If the job waits because the script says so, its changes are kept. If the process is off or
    // nothing was sent, the set is put back as it was before the call.
    for (const auto &[end, expected, pieces] :
         {std::tuple("job.setAutoComplete(false)", JobResult::Hold, QStringList{"changed.txt: new"}),
          {"job.failProcess('The engine is off')", JobResult::Hold, before},
          {"", JobResult::Discard, before}}) {
        write("set/removed.txt", "R");
        write("set/changed.txt", "C");
        const IJT job = enter("set");
        run(javaScript("const piece = job.getPath() + '/changed.txt', path = job.createPathWithName('x');"
                       "File.remove(job.getPath() + '/removed.txt'); File.move(piece, path); File.write(path, 'new');"
                       "File.move(path, piece); " +
                       QString(end)),
            job);
        EXPECT_EQ(result, expected) << end;
        EXPECT_EQ(files("in/" + QFileInfo(job.getActiveFileName()).fileName()), pieces) << end;
        EXPECT_TRUE(QDir(path("in")).isEmpty(QDir::Files | QDir::Hidden)) << end;
    }
}

// A flow would take a job that its script has put into one of its folders, and the script might still fail.
TEST_F(JobOutcomes, NobodyTakesWhatAScriptHasMovedBeforeItEnds)
{
    const QString moved = path("out/b.txt");
    // The lease that take() returns is turned into a bool and given up at once, so asking does not
    // occupy the file itself.
    const auto isFree = [&] { return bool(Capacity::instance().take({{moved}})); };
    const auto jobRun = begin(enter("a.txt", "A"));
    const auto environment = environmentFor(jobRun);
    const Job job(std::make_shared<IJT>(jobRun->ticket()), environment);
    // The move itself takes effect during the call. It is the claim on the new path that keeps a
    // flow from taking the file before the script has ended.
    ASSERT_TRUE(environment->jobs().moveFile(job.getPath(), moved));
    EXPECT_FALSE(isFree());
    manager->finishEntryPoint(*environment);
    EXPECT_TRUE(isFree());
}

TEST_F(JobOutcomes, AFolderKeepsItsNameWhenItIsSentWithASlash)
{
    // The last part of a path that ends with a slash is empty. Without care the folder would
    // arrive without a name, whereas here it still has to be "set".
    run(javaScript("job.sendToSingle(job.createPathWithName('set', true) + '/')"), enter("a.txt", "A"));
    const QStringList folders = QDir(path("out")).entryList(QDir::Dirs | QDir::NoDotAndDotDot);
    ASSERT_EQ(folders.size(), 1);
    EXPECT_EQ(JobName::fileNameWithoutPrefix(folders.first()), "set");
}

TEST_F(JobOutcomes, SeveralJobsMaySendTheSameFile)
{
    const QString list = "const list = job.createPathWithName('list.txt'); File.write(list, 'L');";
    const QString set = "const set = job.createPathWithName('set', true); File.write(set + '/piece.txt', 'P');";
    // The first rows send one file through several jobs, and each gets its own. In the rows with a
    // set, the set and its piece are sent separately, so the piece arrives twice: once in the
    // folder and once beside it, whichever came first.
    for (const auto &[script, out] : std::initializer_list<std::pair<QString, QStringList>>{
             {list + "for (const each of [job, s.createNewJob(), s.createNewJob()]) each.sendToData(1, list)",
              {"list.txt: L", "list.txt: L", "list.txt: L"}},
             {list + "for (const each of [job, s.getJobs().at(0)]) each.sendToData(1, list)", {"list.txt: L", "list.txt: L"}},
             {"s.createNewJob().sendToData(1, job.getPath(), 'copy.txt'); job.sendToData(1, job.getPath())",
              {"a.txt: A", "copy.txt: A"}},
             {set + "job.sendToData(1, set); job.sendToData(1, set + '/piece.txt')", {"piece.txt: P"}},
             {set + "job.sendToData(1, set + '/piece.txt'); job.sendToData(1, set)", {"piece.txt: P"}},
             {set + "s.createNewJob().sendToData(1, set + '/piece.txt'); job.sendToData(1, set)", {"piece.txt: P"}},
             {"const held = s.getJobs().at(0), set = held.getPath(); held.sendToData(1, set); job.sendToData(1, set + "
              "'/piece.txt')",
              {"piece.txt: P"}}}) {
        write("set/piece.txt", "P");
        manager->held.clear();
        manager->held.push_back(FileManager::instance().claim(enter("set").getJobId()));
        run(javaScript(script), enter("a.txt", "A"));
        EXPECT_EQ(result, JobResult::Finalize) << script;
        EXPECT_EQ(files("out"), out) << script;
        const QStringList folders = QDir(path("out")).entryList(QDir::Dirs | QDir::NoDotAndDotDot);
        // The script contains "set)" where the folder itself is sent, and then exactly one folder
        // has to arrive. The other scripts send plain files only.
        EXPECT_EQ(folders.size(), script.contains("set)") ? 1 : 0) << script;
        for (const QString &folder : folders)
            EXPECT_EQ(files("out/" + folder), QStringList{"piece.txt: P"});
        QDir(path("out")).removeRecursively();
        QDir(root.path()).mkpath("out");
    }
}

TEST_F(JobOutcomes, APartOfAWaitingJobIsSentOnce)
{
    write("set/1.txt", "1");
    write("set/2.txt", "2");
    const IJT job = enter("set");
    // The page is sent by a new job and taken out of the set, which waits on. Together the two
    // places have each page once, so the page will not be sent again with the set.
    run(javaScript(
            "const page = job.getPath() + '/1.txt', made = s.createNewJob(); made.sendToSingle(page); made.sendToNull(page);"
            "job.setAutoComplete(false)"),
        job);
    EXPECT_EQ(result, JobResult::Hold);
    EXPECT_EQ(files("out") + files("in/" + QFileInfo(job.getActiveFileName()).fileName()), (QStringList{"1.txt: 1", "2.txt: 2"}));
}

// The next file with this name would get it.
TEST_F(JobOutcomes, WhatWasSentToNullTakesItsCompanionAlong)
{
    write("elsewhere/a.txt", "F");
    write("elsewhere/._a.txt", QByteArray::fromHex("0005160700020000") + QByteArray(90, 0));
    fireTimer("const found = '" + path("elsewhere/a.txt") + "', made = s.createNewJob(); made.sendToSingle(found);" +
              "made.sendToNull(found)");
    // Hidden files have to be included in this check, because the name of the companion starts
    // with a dot.
    EXPECT_TRUE(QDir(path("elsewhere")).isEmpty(QDir::Files | QDir::Hidden));
}

// As on a full disk.
TEST_F(JobOutcomes, APartThatCouldNotBeDeliveredStaysInTheJobThatWaits)
{
    for (const char *then : {"File.remove(page)", "made.sendToNull(page)", "File.move(page, page + '.sent')"}) {
        // The new job with the page can be neither delivered nor parked in this round. Both
        // obstacles are removed at the end of it, so that the next one starts like the first.
        const QString folder = std::exchange(manager->waitingFolder, write("no folder", ""));
        ASSERT_TRUE(QDir().rename(path("out"), path("away")));
        write("set/1.txt", "1");
        const IJT job = enter("set");
        run(javaScript("const page = job.getPath() + '/1.txt', made = s.createNewJob();"
                       "made.sendTo(s.getOutConnections().at(0), page); job.setAutoComplete(false); " +
                       QString(then)),
            job);
        // Whatever the script has done with the page after sending it, there is one copy of it
        // below the root. It lies in the waiting set or among the problem jobs.
        EXPECT_EQ(FileHandler::getFileList(root.path()).filter("1.txt").size(), 1) << then;
        EXPECT_EQ(files("in/" + QFileInfo(job.getActiveFileName()).fileName()) + files("problems/" + flow->getFolderName()),
                  QStringList{"1.txt: 1"})
            << then << int(result);
        ASSERT_TRUE(QDir().rename(path("away"), path("out")));
        manager->waitingFolder = folder;
        QDir(path("in")).removeRecursively();
        QDir(root.path()).mkpath("in");
    }
}

TEST_F(JobOutcomes, AWaitingJobThatWasMovedIntoASetEndsWithThat)
{
    manager->held.push_back(FileManager::instance().claim(enter("held.txt", "H").getJobId()));
    const IJT job = enter("a.txt", "A");
    // Both jobs are moved into one set that the arrived one sends. The held job has nothing left
    // at its place and was delivered as a part of the set, so it ends and does not come back.
    run(javaScript("const set = job.createPathWithName('set', true); for (const one of [s.getJobs().at(0), job])"
                   "File.move(one.getPath(), set + '/' + one.getName()); job.sendToSingle(set)"),
        job);
    EXPECT_EQ(files("in"), QStringList());
    EXPECT_EQ(manager->movedOn.size(), 1);
    // The arrived job goes on under its own id, although what was sent is a folder that the script
    // has made.
    EXPECT_TRUE(FileManager::instance().getFileIJTByPrefix(job.getJobId())->getActiveFileName().startsWith(path("out")));
}

// For QFileInfo such a file is missing.
TEST_F(JobOutcomes, AFileThatAShareDoesNotShowComesBackAfterItsRemoval)
{
    const auto run = begin(enter("a.txt", "A"));
    const auto environment = environmentFor(run);
    const auto ticket = std::make_shared<IJT>(run->ticket());
    const Job job(ticket, environment);
    // The next question of QFileInfo gets no answer. For it the file does not exist then, although
    // it lies there, so the removal must not rely on it when it decides whether something has to
    // be noted.
    losesAnswer = true;
    EXPECT_TRUE(FileFunctions(environment).remove(job.getPath()));
    // The call is given up as after an error. The file then has to return, which works only if its
    // removal was noted.
    environment->jobs().abandon({LogType::Error, "The script has failed", {}});
    manager->finishEntryPoint(*environment);
    EXPECT_EQ(files("in"), QStringList("a.txt: A"));
}

// Nobody could tell whether it has come back.
TEST_F(JobOutcomes, AFileOfWhichAShareTellsNothingDoesNotMove)
{
    const IJT job = enter("a.txt", "A");
    MovedFiles moved(manager->getMovedFilesFolder(), job.getJobId());
    // In a thread of its own the system call for the state of a file fails, and this thread alone
    // is affected. Without that state the identity of the file cannot be noted, so the move is
    // refused and the job stays where it is.
    std::thread([&] {
        refuseCalls({{SYS_statx, EHOSTDOWN}});
        EXPECT_FALSE(moved.rename(job.getActiveFileName(), path("found.txt")));
    }).join();
    EXPECT_EQ(files("in"), QStringList("a.txt: A"));
}
