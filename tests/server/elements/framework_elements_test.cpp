/*
 * Drives flow elements, most of them scripts and some written in C++, through the adaptors that
 * the server puts around them, and checks leases, jobs, timer ticks, questions from the designer
 * and the loading of packages. A typical test saves and loads a flow with one element, packs a
 * script, wraps it in an adaptor and calls the adaptor with the id of the element. Scripts report
 * back mostly through the user's global data, which the test reads from the script host, or
 * through the result and the log of a job. Capacity, LogManager, ElementProblems and KnownMounts
 * are shared by the whole process, so a test that leaves something there has to take it back or
 * wait until it is gone.
 */
#include "server/support/flow_maker.h"
#include "server/support/named_plugin.h"
#include "server/support/submission_parts.h"

#include "corekit/files/known_mounts.h"
#include "corekit/flow/flow_manager.h"
#include "corekit/flow/flow_static_info_manager.h"
#include "corekit/flow/script_package.h"
#include "corekit/jobs/job_step.h"
#include "corekit/log/log_manager.h"
#include "corekit/problems/element_problems.h"
#include "corekit/problems/problem_jobs.h"
#include "corekit/values/value_document.h"
#include "corekit/variables/variable_manager.h"
#include "scripthost/evaluators.h"
#include "server/elements/element_timer.h"
#include "server/elements/flow_element_adaptor.h"
#include "server/elements/plugin_loader.h"
#include "server/elements/scripted_flow_element.h"
#include "support/files.h"
#include "support/thread_shortage.h"
#include "support/wait.h"
#include "supportkit/element/brandex_plugin.h"
#include "supportkit/objects/job.h"
#include "supportkit/objects/tidewell.h"

#include <gtest/gtest.h>

#include <thread>

using namespace ZECore;
using namespace std::chrono_literals;

namespace {

// Both texts are pasted in unescaped and the part before them has no line break. A caller can
// therefore add fields or an execution mode, and a test can plant broken XML on a line that it
// knows.
QString declaration(const QString &name, const QString &more = {})
{
    return "<Object><ElementFields><Name>" + name + "</Name><PositionInElementPane>Custom:</PositionInElementPane>" + more +
           "</ElementFields></Object>";
}

// Gives each test a server in miniature whose flow has the id 1 and the name "Jobs". The helpers
// look the flow up by that id, so addFlow has to run before needs, take or startJob.
class FrameworkElements : public testing::Test
{
protected:
    FrameworkElements() : scripts(parts.settings, parts.queue, parts.flows), maker("1", "Jobs")
    {
        // Code that asks for the global flow manager now gets the one of this fixture.
        IFlowManager::setInstance(&parts.flows);
    }
    // The body of a destructor runs before the members go, so the global pointer is cleared while
    // the flows still exist.
    ~FrameworkElements() override { IFlowManager::setInstance(nullptr); }

    // Packs the script and loads it again, as a real package would be. The path is the same for
    // each call, so a second call in a test writes over the first package. A package that cannot
    // be loaded gives an empty pointer, and the reason in error is dropped here.
    std::shared_ptr<FlowElementInterface> scripted(const QString &script, const QString &more = {})
    {
        const QString package = parts.settings.values()->temp + "/test.sscript";
        EXPECT_TRUE(ScriptPackageManager::create(package, declaration("Script", more), script, true, {}));
        QString error;
        return createScriptedFlowElement(package, error);
    }

    // A flow with one element of any type, as far as the element looks at it.
    QString addFlow(const QString &field = {}, const QString &value = {})
    {
        FlowObject element = maker.element("ScriptElement", "Script");
        // Without a field name the element stays as the maker creates it.
        if (!field.isEmpty())
            element.createField(field).setValue(value);
        // The flow takes the way through the flows folder: it is written there and then read by
        // the flow manager, after which getFlow("1") finds it.
        EXPECT_TRUE(maker.save(parts.settings.values()->flows));
        EXPECT_TRUE(parts.flows.loadFlows(parts.settings.values()->flows));
        return element.getId();
    }

    // Works out what a lease would have to cover, without taking it. The id need not belong to the
    // flow: tests pass "another" for an element that is not in it.
    Needs needs(const FlowElementAdaptor &adaptor, const QString &elementId, bool isForJob = true, const QString &owner = {})
    {
        IJT job = IJT::createIJT("/a", "1", "Jobs");
        job.setOwner(owner);
        const FlowObject element = parts.flows.getFlow("1")->getFlowObject(elementId);
        // A null job tells the adaptor that the element is wanted for a timer.
        return adaptor.needs(element, isForJob ? &job : nullptr);
    }

    // Takes an element for a job, or for a timer.
    Lease take(const FlowElementAdaptor &adaptor, const QString &elementId, bool isForJob = true, const QString &owner = {})
    {
        // The lease ends with release() or with the object. One that is taken inside an EXPECT is
        // thus given back at the end of that statement, while one with a name blocks the
        // statements that follow.
        return Capacity::instance().take(needs(adaptor, elementId, isForJob, owner));
    }

    // Prepares a run for the element but does not execute it; that is left to runJob. The default
    // limit is long enough to stay out of the way, and 0 s makes the job late from the beginning.
    std::shared_ptr<JobRun> startJob(const QString &elementId, std::chrono::seconds timeOut = 60s)
    {
        IJT ticket = IJT::createIJT("/a", "1", "Jobs");
        // The ticket has to name the element as its next stop, as it would when the job arrives
        // there.
        ticket.setNextAction({}, elementId, "ScriptElement");
        auto run = std::make_shared<JobRun>(JobClaim(), ticket);
        const FlowPtr flow = parts.flows.getFlow("1");
        run->prepare(flow, LogManager::instance().createLogInterface("Script", &ticket, flow.get()), timeOut,
                     parts.settings.values()->temp);
        return run;
    }

    // Members are built in the order of their declaration. The script host below takes the
    // settings, the queue and the flows from here, so this one has to stay first, and it also goes
    // last.
    SubmissionParts parts;
    ScriptEntriesManager scripts;
    FlowMaker maker;
};

} // namespace

TEST_F(FrameworkElements, JobsAndTimersTakeTurns)
{
    // Two slots, so two jobs fit and a third does not.
    const QString element = addFlow("NumberOfSlots", "2");
    FlowElementAdaptor adaptor(scripted("function timerFired(s) {}", "<ExecutionMode>Concurrent</ExecutionMode>"),
                               parts.settings);
    Lease one = take(adaptor, element);
    Lease two = take(adaptor, element);
    EXPECT_TRUE(one && two);
    EXPECT_FALSE(take(adaptor, element)) << "more than its slots";
    EXPECT_FALSE(take(adaptor, element, false)) << "a timer beside jobs";
    // Slots are counted for each element, so a busy one does not keep the timer of another from
    // its turn.
    EXPECT_TRUE(take(adaptor, "another", false));
    // Both jobs have to leave before the timer gets the element, since a timer does not share it
    // with jobs.
    one.release();
    two.release();
    // The timer's lease has a name so that it is still held when the job asks below.
    const Lease timer = take(adaptor, element, false);
    EXPECT_TRUE(timer);
    EXPECT_FALSE(take(adaptor, element)) << "a job beside the timer";
}

TEST_F(FrameworkElements, ThePreferencesSayHowManySlotsEachOwnerGets)
{
    // With "default" the number comes from the preferences, and here it is one for each owner. The
    // second lease for the same owner is refused, yet owner 1002 gets one while the first is still
    // held.
    const QString element = addFlow("NumberOfSlots", "default");
    const FlowElementAdaptor adaptor(scripted("function jobArrived(s, job) {}", "<ExecutionMode>Concurrent</ExecutionMode>"),
                                     parts.settings);
    const Lease one = take(adaptor, element);
    EXPECT_TRUE(one);
    EXPECT_FALSE(take(adaptor, element));
    const Lease ofAnother = take(adaptor, element, true, "1002");
    EXPECT_TRUE(ofAnother);
}

TEST_F(FrameworkElements, AConversationKeepsTheScriptUntilItEnds)
{
    const QString element = addFlow();
    // The counter is a global of the script, so its value tells whether two questions met the same
    // loaded script or a fresh one.
    FlowElementAdaptor adaptor(scripted("let asked = 0; function jobArrived(s, job) {}"
                                        "function getLibraryForProperty(s, tag) { return [++asked, s.getElementName()]; }"),
                               parts.settings);
    const auto ask = [&] { return adaptor.getElementData(*parts.flows.getFlow("1"), element, {}, "Colour", {}).join(' '); };
    {
        // While this object lives, questions go to one loaded script, hence the answers 1 and 2.
        const ScriptConversation conversation;
        EXPECT_EQ(ask(), "1 Script");
        EXPECT_EQ(ask(), "2 Script");
    }
    // The conversation is over, so the script is loaded anew and counts from 1 again.
    EXPECT_EQ(ask(), "1 Script");
}

TEST_F(FrameworkElements, AnElementRestsAfterAJobWhenItIsTold)
{
    // The rest belongs to the flow's element, not to the script: its length is a field of the
    // element.
    const QString element = addFlow("IdleAfterJob", "2");
    FlowElementAdaptor adaptor(scripted("function jobArrived(s, job) {}"), parts.settings);
    EXPECT_TRUE(take(adaptor, element)) << "it has done nothing yet";
    // The rest begins with a finished job. Taking a lease and giving it back, as above, does not
    // start it.
    adaptor.runJob(*startJob(element));
    EXPECT_FALSE(take(adaptor, element));
    EXPECT_TRUE(take(adaptor, element, false)) << "its timer does not";
    EXPECT_TRUE(take(adaptor, "another"));
    // It is not taken again, or it would still rest in the tests that follow.
    const auto isFree = [](const Need &need) { return Capacity::instance().isFree(need); };
    // Asking whether a need is free takes nothing. The needs are worked out again at each poll
    // until none of them is blocked.
    EXPECT_TRUE(waitFor([&] { return std::ranges::all_of(needs(adaptor, element), isFree); }));
}

TEST_F(FrameworkElements, TimersFireAtOnceAndFinishTheirTickWhenStopped)
{
    const QString element = addFlow();
    // The tick reports the interval that it found, sets its own and then loops until the test says
    // 'stopped'. That keeps the script inside timerFired while the test calls stop().
    FlowElementAdaptor adaptor(scripted("function timerFired(s) { const before = s.getTimerInterval(); s.setTimerInterval(7);"
                                        "s.setGlobalData('timer', 'fired', before);"
                                        "while (!s.getGlobalData('timer', 'stopped')) s.sleep(0.01);"
                                        "s.setGlobalData('timer', 'finished', 'yes'); }"),
                               parts.settings);
    FETimer timer("1", element, adaptor);
    timer.start();
    // The 0 is the interval from before the script set 7. Seeing it also proves that the first
    // tick has begun, without a wait for an interval.
    EXPECT_TRUE(waitFor([&] { return scripts.getUserGlobalData().value("timer", "fired") == "0"; }));
    // This has to return while the tick still runs: the word that lets the tick finish is given by
    // this same thread on the next line. A stop() that waited would hang here, which is why the
    // end is polled with hasStopped().
    timer.stop();
    scripts.getUserGlobalData().setValue("timer", "stopped", "yes");
    EXPECT_TRUE(waitFor([&] { return timer.hasStopped(); }));
    EXPECT_EQ(scripts.getUserGlobalData().value("timer", "finished"), "yes");
    // The interval that the script set outlives its tick, since it is kept for the flow and the
    // element.
    EXPECT_EQ(scripts.getTimerInterval("1", element), 7);
    // The timer has given its lease back, so a new one can be had.
    EXPECT_TRUE(take(adaptor, element, false));
}

TEST_F(FrameworkElements, TheDashboardNamesATimerUntilItWorks)
{
    const QString element = addFlow();
    // The script has two ways to fail, failProcess and an exception, and both carry the text 'no
    // prices'.
    FlowElementAdaptor adaptor(scripted("function timerFired(s) { const prices = s.getGlobalData('prices', 'are');"
                                        "if (prices === 'away') s.failProcess('no prices'); if (!prices) throw 'no prices'; }"),
                               parts.settings);
    // Failing and good ticks alternate. A failure of either kind has to leave one problem, and the
    // good tick after it has to take that problem off again, so the list is also empty for the
    // tests that follow.
    for (const auto &[prices, failures] : {std::pair("", 1), {"there", 0}, {"away", 1}, {"there", 0}}) {
        scripts.getUserGlobalData().setValue("prices", "are", prices);
        adaptor.runTimerFired(parts.flows.getFlow("1"), element);
        const QList<ElementProblem> problems = ElementProblems::instance().all();
        // The list is that of the whole process, so a problem that another test left behind would
        // be counted here. The assertion also guards first() below against an empty list.
        ASSERT_EQ(problems.size(), failures);
        if (failures)
            EXPECT_TRUE(problems.first().message.contains("no prices")) << problems.first().message;
    }
}

TEST_F(FrameworkElements, AJobThatTakesTooLongSaysSo)
{
    const QString element = addFlow();
    FlowElementAdaptor adaptor(scripted("function jobArrived(s, job) { s.sleep(60); }"), parts.settings);
    // With a limit of 0 s the time is already up when the abort comes, so the log has to speak of
    // the time-out and not of an abort.
    const auto run = startJob(element, 0s);
    run->abort();
    EXPECT_EQ(adaptor.runJob(*run), JobResult::Discard);
    EXPECT_EQ(run->log().lastRecord().text, "Configurator was terminated because the operation timed out");
}

// A value with variables, a condition or an expression counts as what it gives for the job.
TEST_F(FrameworkElements, ValuesWorkedOutForAJobAreChecked)
{
    const VariableEvaluator variables([] { return GlobalUserPreferences(); });
    const ScriptExpressionEvaluator expressions([] { return GlobalUserPreferences(); }, {});
    // The script fails the job with the value that it got. The last log record therefore shows
    // either that value or the reason why the value was refused before the script saw it.
    FlowElementAdaptor adaptor(scripted("function jobArrived(s, job) { job.fail('got ' + s.getPropertyValue('Own')); }"),
                               parts.settings);
    // Runs one job through an element whose field "Own" has the given type, editor and value, and
    // returns the last text in its log.
    const auto messageFor = [&](const QString &type, const QString &editor, const QString &value, const QString &master = {}) {
        // A maker for each call gives an element with a single "Own" field. The fixture's maker
        // would keep the elements of earlier calls.
        FlowMaker own("1", "Jobs");
        FlowObject element = own.element("ScriptElement", "Script");
        FlowObjectField field = element.createField("Own");
        field.setValue(value);
        // An empty master means that the field depends on nothing.
        for (const auto &[name, text] : std::initializer_list<std::pair<const char *, QString>>{
                 {"Type", type}, {"Editor", editor}, {"Subtype", editor}, {"Validation", "Standard"}, {"Dependency", master}})
            field.setProperty(name, text);
        IJT ticket = IJT::createIJT("/a", "1", "Jobs");
        // The value looks like a variable itself. It has to reach the script as it is, which "got
        // see [draft.b]" below checks: what a variable gives is not evaluated again.
        ticket.setPrivateData("note", "see [draft.b]");
        ticket.setNextAction({}, element.getId(), "ScriptElement");
        const auto run = std::make_shared<JobRun>(JobClaim(), ticket);
        // The flow is frozen and handed over directly, without a round through the flow manager.
        const FlowPtr flow = own.flow().freeze();
        const auto log = LogManager::instance().createLogInterface("Script", &ticket, flow.get());
        run->prepare(flow, log, 60s, parts.settings.values()->temp);
        // The job is discarded in both cases, by the script's own fail() or by the refusal, so
        // only the text in the log tells them apart.
        EXPECT_EQ(adaptor.runJob(*run), JobResult::Discard);
        return log->lastRecord().text;
    };
    const auto expression = [](const QString &text) { return XMLValueProcessor::generateXMLValue("scriptexp", {text}); };
    Condition isFolder;
    // The condition asks that Job.IsFolder be false. That holds for this job, so the property
    // becomes true.
    isFolder.terms = {{{"Job.IsFolder", {}}, VariableOperation::False, {}, VariableType::Boolean}};
    // The record keeps the text with its placeholders %11 and %12 unfilled, so the expected text
    // has them too.
    const QString refused = "Dynamic property '%11' has invalid value '%12'";
    // The ticket carries private data under the tag "note" alone, so this variable finds nothing.
    const QString missing = "[Job.PrivateData:Tag=\"none\"]";
    EXPECT_EQ(messageFor("bool", "conditionwithvar", VariableManager::getXMLfromCondition(isFolder)), "got true");
    EXPECT_EQ(messageFor("bool", "scriptexp", expression("1 > 2")), "got false");
    EXPECT_EQ(messageFor("number", "scriptexp", expression("'many'")), refused);
    // A list passes as a number although a word does not, and the script gets its entries joined
    // by a comma.
    EXPECT_EQ(messageFor("number", "scriptexp", expression("[1, 2]")), "got 1,2");
    EXPECT_EQ(messageFor("string", "sltextwithvar", "[Job.PrivateData:Tag=\"note\"]"), "got see [draft.b]");
    EXPECT_EQ(messageFor("string", "sltextwithvar", missing), refused);
    // The same missing value that is refused above passes here, because the field depends on
    // "Other" and a field that does not apply is not checked.
    EXPECT_EQ(messageFor("string", "sltextwithvar", missing, "Other"), "got ") << "it does not apply";
}

TEST_F(FrameworkElements, LearnOfTheServerAndItsFlows)
{
    // The id is not needed here, just the loaded flow.
    addFlow();
    EXPECT_EQ(scripts.getFlowByName("Jobs"), parts.flows.getFlow("1"));
    EXPECT_FALSE(scripts.getFlowByName("Other"));
    EXPECT_EQ(scripts.getApplicationName(), "server_tests");
}

TEST_F(FrameworkElements, GetOnlyHeldJobsThatAreStillThere)
{
    const QString element = addFlow();
    const QString folder = parts.settings.values()->backing;
    writeFile(folder + "/a.pdf");
    JobStep step("1", "Jobs");
    step.putNewJob(folder + "/a.pdf", folder).setNextAction(element, element, "ScriptElement");
    ASSERT_TRUE(step.commit(Logging::instance()));
    const IJT job = step.tickets().first();
    // The queue has to know the flow before a job of it is held.
    parts.queue.addFlowIJT("1");
    parts.queue.addHeldIJT(job);
    // The held job is found as long as its file is there.
    EXPECT_EQ(scripts.takeHeldJobs("1", element).size(), 1);
    // Only the file goes; nobody tells the queue.
    ASSERT_TRUE(QFile::remove(job.getActiveFileName()));
    EXPECT_TRUE(scripts.takeHeldJobs("1", element).empty());
}

TEST_F(FrameworkElements, PersistentOnesLiveOnOneThread)
{
    const QString element = addFlow();
    const QString list = parts.settings.values()->temp + "/list.txt";
    // The script collects its calls in a global list. A single 'begin' followed by two 'fired' can
    // come only from one script that stayed loaded between the ticks.
    FlowElementAdaptor adaptor(
        scripted("let calls = []; function initializeProcessing(e) { calls.push('begin'); return true; }"
                 "function timerFired(s) { calls.push('fired'); s.setGlobalData('log', 'calls', calls.join(' ')); }"
                 "function finalizeProcessing(e) { e.setGlobalData('log', 'calls', calls.join(' ') + ' end');"
                 "File.write('" +
                     list + ".part', calls.join(' ')); File.move('" + list + ".part', '" + list + "'); }",
                 "<ExecutionMode>Persistent</ExecutionMode>"),
        parts.settings);
    const FlowPtr flow = parts.flows.getFlow("1");
    // The first tick is asked for by a thread that has ended before the second one, so the element
    // cannot depend on the thread of its caller. The join also fixes the order of the two ticks.
    std::thread([&] { adaptor.runTimerFired(flow, element); }).join();
    adaptor.runTimerFired(flow, element);
    EXPECT_EQ(scripts.getUserGlobalData().value("log", "calls"), "begin fired fired");
    LogManager &logs = LogManager::instance();
    // The database is opened just before the end of the element, so the first record read below
    // stems from finalizing and not from the ticks.
    ASSERT_EQ(logs.setDatabaseFiles(parts.settings.values()->temp), LogManager::Opened::Ok);
    // Returns after finalizeProcessing is done, since the records, the global data and the file
    // are read right after it without a wait.
    adaptor.finalize();
    const QList<LogRecord> records = logs.getLogRecords({}, allRecords);
    logs.closeDatabase();
    EXPECT_EQ(scripts.getUserGlobalData().value("log", "calls"), "begin fired fired end");
    EXPECT_EQ(records.value(0).module, "Script") << "its last words have its name";
    // The file lacks the word 'end' because the script adds it only to the text for the global
    // data and not to the list itself.
    EXPECT_EQ(contentOf(list), "begin fired fired");
    EXPECT_TRUE(QDir(scripts.getMovedFilesFolder()).isEmpty()) << "the next start undoes nothing";
}

TEST_F(FrameworkElements, PersistentOnesCleanUpAfterAnAbort)
{
    const QString element = addFlow();
    // The first call of initializeProcessing hangs, as the list then has one entry. After the
    // clean-up the second 'begin' is the third entry, so it returns at once and the job is
    // reached, which hangs in its turn.
    FlowElementAdaptor adaptor(
        scripted("let calls = []; function note(e, call) { calls.push(call); e.setGlobalData('log', 'calls', calls.join(' ')); }"
                 "function initializeProcessing(e) { note(e, 'begin'); if (calls.length == 1) e.sleep(60); return true; }"
                 "function jobArrived(s, job) { note(s, 'job'); s.sleep(60); }"
                 "function cleanupAfterAbort(e) { note(e, 'clean'); }",
                 "<ExecutionMode>Persistent</ExecutionMode>"),
        parts.settings);
    LogManager &logs = LogManager::instance();
    ASSERT_EQ(logs.setDatabaseFiles(parts.settings.values()->temp), LogManager::Opened::Ok);
    // Each text is the state in which a run hangs and can be aborted: the first in
    // initializeProcessing, the other two in jobArrived. The list keeps growing from run to run,
    // so the script itself survives an abort, and it has to clean up and begin again before it
    // gets the next job.
    for (const char *calls : {"begin", "begin clean begin job", "begin clean begin job clean begin job"}) {
        const auto run = startJob(element);
        // The abort needs a thread of its own, since runJob blocks this one. The jthread is
        // declared after the run and so is joined before the run goes.
        const std::jthread aborting([&] {
            EXPECT_TRUE(waitFor([&] { return scripts.getUserGlobalData().value("log", "calls") == calls; })) << calls;
            run->abort();
        });
        EXPECT_EQ(adaptor.runJob(*run), JobResult::Discard);
    }
    const auto isAbort = [](const LogRecord &record) { return record.operation == "Job execution was aborted"; };
    // One record for each of the three runs, including the one that was aborted before the element
    // had begun.
    EXPECT_EQ(std::ranges::count_if(logs.getLogRecords({}, allRecords), isAbort), 3);
    logs.closeDatabase();
}

TEST_F(FrameworkElements, WhatAPersistentOneFetchesBeforeItFailsToBeginIsKept)
{
    const QString element = addFlow();
    ProblemJobManager::instance().setProblemFilesFolder(parts.settings.values()->problemFiles);
    // The script writes a file into a path that it got from the element and then throws, so the
    // element never gets as far as its timerFired.
    FlowElementAdaptor adaptor(scripted("function initializeProcessing(e) {"
                                        "File.write(e.createPathWithName('prices.txt'), 'dear'); throw 'no prices'; }"
                                        "function timerFired(s) {}",
                                        "<ExecutionMode>Persistent</ExecutionMode>"),
                               parts.settings);
    adaptor.runTimerFired(parts.flows.getFlow("1"), element);
    const QList<ProblemJobDetails> problems = ProblemJobManager::instance().getDisplayData();
    // The file is not lost with the failed start: it becomes a problem job that names the element.
    ASSERT_EQ(problems.size(), 1);
    EXPECT_EQ(problems.first().elementId, element);
}

TEST_F(FrameworkElements, APersistentOneStartsWhenTheSystemHasThreadsAgain)
{
    const QString element = addFlow();
    FlowElementAdaptor adaptor(scripted("function timerFired(s) { s.setGlobalData('log', 'call', 'fired'); }",
                                        "<ExecutionMode>Persistent</ExecutionMode>"),
                               parts.settings);
    ElementProblems::instance(); // The server has started its thread by then.
    {
        // While this lives the system gives out no threads, and a persistent element needs one of
        // its own. The tick has to be given up quietly instead of throwing at its caller.
        const ThreadShortage shortage;
        EXPECT_NO_THROW(adaptor.runTimerFired(parts.flows.getFlow("1"), element));
    }
    EXPECT_EQ(scripts.getUserGlobalData().value("log", "call"), "");
    // The same adaptor is used again: the failed start must not have marked the element as broken
    // or as running.
    adaptor.runTimerFired(parts.flows.getFlow("1"), element);
    EXPECT_EQ(scripts.getUserGlobalData().value("log", "call"), "fired");
}

TEST_F(FrameworkElements, AQuestionThatABusyOneHasNotHeardRefusesNothing)
{
    const QString element = addFlow("Colour", "blue");
    // The script would answer 'red' and refuse whatever it is asked about, so "blue" and true
    // below can come only from the adaptor.
    FlowElementAdaptor adaptor(
        scripted("function jobArrived(s, job) {} function getLibraryForProperty(s, tag) { return ['red']; }"
                 "function isPropertyValid(s, tag, value) { return false; }",
                 "<ExecutionMode>Persistent</ExecutionMode>"),
        parts.settings);
    const FlowPtr flow = parts.flows.getFlow("1");
    const ThreadShortage shortage; // That gives up a question as a long job does, but at once.
    // Without an answer from the script the element's present value is offered, so the choice in
    // the flow does not vanish.
    EXPECT_EQ(adaptor.getElementData(*flow, element, {}, "Colour", {}), QStringList("blue"));
    EXPECT_TRUE(adaptor.isPropertyValid(*flow, element, {}, "Colour", "blue"));
}

TEST_F(FrameworkElements, AnswerTheDesigner)
{
    const QString element = addFlow();
    FlowElementAdaptor adaptor(scripted("function jobArrived(s, job) {}"
                                        "function getLibraryForProperty(s, tag) { return [tag, s.getElementName()]; }"
                                        "function isPropertyValid(s, tag, value) { return value === 'good'; }"
                                        "function findApplicationPath(environment, atStartUp) { return '/bin/sh'; }",
                                        "<Tooltip>Does it</Tooltip><ApplicationPath Editor=\"hide\"/>"),
                               parts.settings);
    const FlowPtr flow = parts.flows.getFlow("1");
    EXPECT_EQ(adaptor.getElementData(*flow, element, {}, "Colour", {}), (QStringList{"Colour", "Script"}));
    LogManager &logs = LogManager::instance();
    // The database is opened after the first question, so the record read below comes from the
    // check of the property. It has to name the flow and the element although no job is involved.
    ASSERT_EQ(logs.setDatabaseFiles(parts.settings.values()->temp), LogManager::Opened::Ok);
    EXPECT_TRUE(adaptor.isPropertyValid(*flow, element, {}, "Colour", "good"));
    const LogRecord record = logs.getLogRecords({}, allRecords).value(0);
    logs.closeDatabase();
    EXPECT_EQ(record.flow + '/' + record.element, "Jobs/Script");
    EXPECT_FALSE(adaptor.isPropertyValid(*flow, element, {}, "Colour", "bad"));
    // The search goes on after this call has returned, so its result is polled.
    adaptor.findApplicationPath();
    EXPECT_TRUE(waitFor([&] { return adaptor.getApplicationPath() == "/bin/sh"; }));
    const QString xml = adaptor.getUIXml();
    // The declaration's Tooltip arrives as the Description, and the path that the script found
    // stands in the XML as well.
    for (const char *part : {"Name=\"Script\"", "<Description>Does it</Description>", "<PluginSettable>/bin/sh</PluginSettable>"})
        EXPECT_TRUE(xml.contains(part)) << xml;
}

TEST_F(FrameworkElements, AFaultyDeclarationIsNamedWithItsLine)
{
    const QString package = parts.settings.values()->temp + "/test.sscript";
    for (const auto &[text, reason] : std::initializer_list<std::pair<QString, QString>>{
             {declaration("Script", "\n\n<Tooltip>a & b</Tooltip>"), "line 3"}, {declaration(""), "Name is missing"}}) {
        // Packing does not look into the declaration, so both packages are made and the faults
        // show when they are loaded.
        ASSERT_TRUE(ScriptPackageManager::create(package, text, "function jobArrived(s, job) {}", true, {}));
        QString error;
        EXPECT_FALSE(createScriptedFlowElement(package, error));
        EXPECT_TRUE(error.startsWith("declaration.xml") && error.contains(reason, Qt::CaseInsensitive)) << error;
    }
}

TEST_F(FrameworkElements, EntryPointsMayBeArrowFunctionsInAnyLetterCase)
{
    const QString element = addFlow();
    // The forms differ in the kind of function and in letter case. Each script stores its own
    // beginning, so the value read back shows that this very form was called and not the one from
    // the round before.
    for (const QString start : {"const timerFired = (s) =>", "let TimerFired = s =>", "function TIMERFIRED(s)"}) {
        // The script ends in a line comment without a line break, which must not hide the entry
        // point either.
        FlowElementAdaptor adaptor(scripted(start + " { s.setGlobalData('timer', 'form', '" + start + "'); } // end"),
                                   parts.settings);
        adaptor.runTimerFired(parts.flows.getFlow("1"), element);
        EXPECT_EQ(scripts.getUserGlobalData().value("timer", "form"), start);
    }
}

TEST_F(FrameworkElements, TheDashboardNamesAPackageThatCannotBeLoaded)
{
    const QString package = parts.settings.values()->root + "/third-party-plugins/1/half.sscript";
    // Two letters with which a zip file begins, but no archive after them.
    writeFile(package, "PK");
    ToolRegistry tools;
    // One broken package does not make the loading fail as a whole.
    EXPECT_TRUE(PluginLoader::load(tools, parts.settings));
    const QList<ElementProblem> problems = ElementProblems::instance().all();
    ASSERT_EQ(problems.size(), 1);
    EXPECT_TRUE(problems.first().message.contains("half.sscript")) << problems.first().message;
    // The list of problems outlives this test and others count its entries, so the problem is
    // removed by hand. It is kept under the path of the package, with no flow.
    ElementProblems::instance().remove({}, package);
}

// Ours keep their names, those of others make way.
TEST_F(FrameworkElements, PackagesGetNamesOfTheirOwn)
{
    const auto install = [&](const QString &kind, const QString &folder, const QString &name, const QString &more = {}) {
        const QString path = parts.settings.values()->root + '/' + kind + '/' + folder;
        QDir().mkpath(path);
        EXPECT_TRUE(ScriptPackageManager::create(path + "/a.sscript", declaration(name, more), "function jobArrived(s, job) {}",
                                                 true, {}));
    };
    const QString others = "<ThirdParty>Yes</ThirdParty>";
    // The packages search for their applications on threads of their own, which must end before the script host goes.
    ToolRegistry tools;
    // Stands for a tool that has its name before the packages are loaded.
    tools.addPlugin("Taken", std::make_shared<NamedPlugin>("Taken"));
    install("scripted-plugins", "1", "Ours");
    install("scripted-plugins", "2", "Taken");
    install("third-party-plugins", "1", "Free", others + "<FullName>First</FullName>");
    install("third-party-plugins", "2", "Free", others);
    install("third-party-plugins", "3", "Ours", others);
    // "Taken" is in use, so the second of our packages becomes "_Taken". "Ours" belongs to our
    // first package, so the other one of that name becomes "_Ours". Two packages claim "Free", but
    // one entry comes out of them and there is no "_Free".
    EXPECT_TRUE(PluginLoader::load(tools, parts.settings));
    QStringList names;
    for (const auto &[name, tool] : tools.plugins())
        names.append(name);
    // The configurators beside the program have been loaded too.
    EXPECT_EQ(names.filter(QRegularExpression("Free|Ours|Taken")).join(' '), "Free Ours Taken _Ours _Taken");
    // The new name also stands in the declaration that the package registers, not just in the list
    // of tools.
    EXPECT_EQ(FlowStaticInfoManager::instance().getStaticObject("_Taken").getType(), "_Taken");

    // Otherwise the flows with this element would run a stranger's script from the next start on.
    install("third-party-plugins", "0", "Free", others);
    install("scripted-plugins", "0", "Free");
    // A registry without entries stands for the next start, so what it knows of names cannot come
    // from the first one.
    ToolRegistry toolsOfNextStart;
    EXPECT_TRUE(PluginLoader::load(toolsOfNextStart, parts.settings));
    // Both newcomers lie in a folder "0", which sorts before "1", and one of them is ours. The
    // name still stays with the package that had it before, known here by its full name.
    EXPECT_EQ(toolsOfNextStart.findPlugin("Free")->getFullName(), "First");
}

namespace {

// An element in C++ that counts its ticks and lets a test act in the middle of the first one.
struct Instance : FlowElementBase
{
    QString getFlowElementDeclaration() override { return declaration("Many", "<ExecutionMode>Concurrent</ExecutionMode>"); }
    bool allowsConcurrentRun() const override { return true; }
    void timerFired(Tidewell &) override
    {
        // The count goes up before the callback, so a tick started from inside it finds 2 and does
        // not call again. An empty std::function would throw here, so a test sets duringFirstTick
        // before it lets an instance tick.
        if (++ticks == 1)
            duringFirstTick();
    }

    int ticks = 0;
    std::function<void()> duringFirstTick;
};

struct Library : IBrandexPlugin
{
    QList<std::shared_ptr<FlowElementInterface>> elementList() override { return instances; }
    // The same object as the first entry of the list, which lets a test reach it. It has to be
    // declared before the list that is built from it.
    const std::shared_ptr<Instance> first = std::make_shared<Instance>();
    const QList<std::shared_ptr<FlowElementInterface>> instances{first, std::make_shared<Instance>()};
};

} // namespace

TEST_F(FrameworkElements, AJobWaitsForTheNextStartWhenTheServerEndsWhileItsElementBegins)
{
    struct Beginner : Instance
    {
        QString getFlowElementDeclaration() override { return declaration("One", "<ExecutionMode>Persistent</ExecutionMode>"); }
        bool initializeProcessing(Environment &environment) override
        {
            // The end of the server is announced while the element is still beginning, and the
            // false that follows would otherwise count as a failed start. The job has to be
            // suspended and not fail.
            environment.environment()->endWithServer();
            return false;
        }
    };
    const QString element = addFlow();
    FlowElementAdaptor adaptor(std::make_shared<Beginner>(), parts.settings);
    EXPECT_EQ(adaptor.runJob(*startJob(element)), JobResult::Suspend);
}

TEST_F(FrameworkElements, AnInstanceForEachUse)
{
    const QString element = addFlow();
    Library library;
    // The library hands out two instances, so two leases fit without any field for slots, and the
    // third has to wait for a release.
    FlowElementMultiAdaptor pool(library, parts.settings);
    Lease first = take(pool, element);
    const Lease second = take(pool, element);
    EXPECT_TRUE(first && second);
    EXPECT_FALSE(take(pool, element));
    first.release();
    EXPECT_TRUE(take(pool, element));
}

TEST_F(FrameworkElements, AProfileOnAShareThatIsAwayIsNotMissing)
{
    const QString share = parts.settings.values()->temp + "/share";
    // The element names a file below the share, and neither the file nor its folder exists.
    const QString element = addFlow("ScriptPackage", share + "/any file");
    const QString list = parts.settings.values()->temp + "/mounts.list";
    // The list declares the folder as a mount, which is what sets a share that is away apart from
    // a wrong path.
    writeFile(list, QString("<Mounts><Mount Folder=\"%1\" Point=\"%1\"/></Mounts>").arg(share).toUtf8());
    Library library;
    FlowElementMultiAdaptor pool(library, parts.settings);
    KnownMounts::open(list);
    // The job is held, so it can go on when the share is back.
    EXPECT_EQ(pool.executeJob(*startJob(element)), JobResult::Hold);
    // The known mounts are shared by the process, so the list is dropped again for the tests that
    // follow.
    KnownMounts::open({});
}

TEST_F(FrameworkElements, TheFirstInstanceRunsEveryTick)
{
    const QString element = addFlow();
    Library library;
    FlowElementMultiAdaptor pool(library, parts.settings);
    const auto tick = [&] { pool.runTimerFired(parts.flows.getFlow("1"), element, {}); };
    // The second tick starts inside the first, when the first instance is busy and the second one
    // is idle. It still has to go to the first, which then counts 2.
    library.first->duringFirstTick = tick;
    tick();
    EXPECT_EQ(library.first->ticks, 2);
}

// Thrown on, it would end the server from the timer's thread.
TEST_F(FrameworkElements, ATickThatThrowsEndsAlone)
{
    const QString element = addFlow();
    Library library;
    FlowElementMultiAdaptor pool(library, parts.settings);
    library.first->duringFirstTick = [] { throw std::runtime_error("No answer from the database"); };
    EXPECT_TRUE(pool.runTimerFired(parts.flows.getFlow("1"), element, {}));
    // The callback throws in the first tick alone, so this one shows that the instance can still
    // be used after the exception.
    EXPECT_TRUE(pool.runTimerFired(parts.flows.getFlow("1"), element, {}));
    EXPECT_EQ(library.first->ticks, 2);
}
