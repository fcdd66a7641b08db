/*
 * Runs JavaScript and VBScript code that waits, loops, recurses or takes memory without end, and
 * checks that it is stopped and what becomes of its job. Tests of an abort from outside mostly go
 * through expectEnd, where a second thread aborts the job run while the test thread is still
 * inside callEntryPoint. The others use run, or set up a job run and an environment of their own.
 * Tests with a ScriptPersistentState also check what survives from one call to the next.
 */
#include "supportkit/script_bench.h"

#include "support/wait.h"
#include "supportkit/environment/call_watch.h"

#include <QElapsedTimer>
#include <QTcpServer>

#include <atomic>
#include <thread>

using namespace ZECore;

namespace {

class Stopping : public ScriptBench
{
protected:
    // Runs a script, aborts it from outside once it has begun, and expects it to be over well before it would end by itself. A
    // script with a state has been called before.
    void expectEnd(ScriptCodeAndLangStruct code, ScriptPersistentState *state = nullptr)
    {
        const QString begun = path("begun");
        // A marker left by an earlier script of the same test would let the abort come before this
        // script has begun.
        QDir().rmdir(begun);
        // The marker goes in at the first line break, so the code needs one, and what stands
        // before it on the first line runs or is declared earlier.
        code.text.insert(code.text.indexOf('\n'), "\nDir.create(\"" + begun + "\")");
        if (state) {
            run(code, enter("b.txt", "B"), "prepare", state);
            QDir().rmdir(begun);
        }
        const auto jobRun = begin(enter("a.txt", "A"));
        const auto environment = environmentFor(jobRun);
        const auto ticket = std::make_shared<IJT>(jobRun->ticket());
        Tidewell s(flow, scriptId, environment, ticket);
        Job job(ticket, environment);
        QElapsedTimer clock;
        std::jthread aborter([&] {
            EXPECT_TRUE(waitFor([&] { return QFile::exists(begun); }));
            // Either order is right; the pause makes it likely that the abort finds the script waiting.
            std::this_thread::sleep_for(std::chrono::milliseconds(100));
            clock.start();
            jobRun->abort();
        });
        manager->callEntryPoint(code, QLatin1StringView("jobArrived"), s,
                                {QVariant::fromValue<QObject *>(&s), QVariant::fromValue<QObject *>(&job)}, state);
        // The other thread starts the clock, so it must have ended before the clock is read.
        aborter.join();
        // A 60 second sleep that ran to its end would leave nearly 60000 ms on the clock, twice
        // the limit.
        EXPECT_LT(clock.elapsed(), 30000) << code.text;
        EXPECT_EQ(manager->finishEntryPoint(*environment), JobResult::Discard);
        EXPECT_EQ(log->lastRecord().text, "Job execution was aborted") << code.text;
        jobRun->close(JobResult::Discard);
    }
};

// SQLite finds the first row at once, and then looks for another one without end.
const QString endlessQuery = "q.execute(\"with recursive c(n) as (select 1 union all select n + 1 from c) "
                             "select n from c where n < 2\")\nq.fetchRow()\nq.fetchRow()";

} // namespace

TEST_F(Stopping, EndsWhateverTheScriptWaitsFor)
{
    // The server listens but never answers, so a request to it waits for a reply that does not
    // come.
    QTcpServer silent;
    ASSERT_TRUE(silent.listen(QHostAddress::LocalHost));
    const QString url = QString("http://127.0.0.1:%1/").arg(silent.serverPort());
    // Held until the test ends, so that lockGlobalData in the scripts has to wait.
    const Lease locked = manager->getUserGlobalData().lock("shop", {});
    const QString list = write("list.xml", "<list>" + QByteArray("<e/>").repeated(1000) + "</list>");
    // Evaluated step by step, each of the four nested levels goes through all 1000 elements again,
    // which makes 1000^4 = 10^12 visits.
    const QString slowXPath = "//e[count(//e[count(//e[count(//e) = 0]) = 0]) = 0]";
    // Each pair holds the JavaScript and the VBScript form of a wait. The first pair swallows
    // errors, so an abort that the script could catch like any other error would not end it.
    for (const auto &[js, vb] : std::initializer_list<std::pair<QString, QString>>{
             {"while (true) { try { for (;;); } catch (e) {} }", "On Error Resume Next\nDo\n x = 1 / 0\nLoop"},
             {"s.sleep(60)", "s.sleep 60"},
             {"Process.execute('sleep', 60)", "Process.execute \"sleep\", 60"},
             {"const p = new Process('sleep', 60); p.start(); p.wait()",
              "Set p = CreateObject(\"Process\", \"sleep\", 60)\np.start\np.wait"},
             {"s.lockGlobalData('shop')", "s.lockGlobalData \"shop\""},
             {"const d = new DataSource(), q = new Statement(d); d.connect('sqlite::memory:')\n" + endlessQuery,
              "Set d = CreateObject(\"DataSource\")\nSet q = CreateObject(\"Statement\", d)\nd.connect \"sqlite::memory:\"\n" +
                  endlessQuery},
             {"new Document('" + list + "').evalToString('" + slowXPath + "')",
              "Set d = CreateObject(\"Document\", \"" + list + "\")\nd.evalToString \"" + slowXPath + "\""},
             {"s.download('" + url + "', job.createPathWithName('x'))", "SOAP.request \"" + url + "\", \"<x/>\""}}) {
        expectEnd(javaScript(js));
        expectEnd(vbScript(vb));
    }
}

TEST_F(Stopping, EndsWhatAPersistentScriptDoesWithObjectsOfAnEarlierCall)
{
    // The process and the statement are made by prepare, in a call with another job run. The abort
    // of the later call must still end the waits on them.
    for (const QString &use : {QString("p.start(); p.wait()"), endlessQuery}) {
        ScriptPersistentState state;
        ScriptCodeAndLangStruct code = javaScript(use);
        // The added text has no line break, so expectEnd still puts its marker into the function
        // that is called second and not into prepare.
        code.text.prepend("let p, d, q; function prepare() { p = new Process('sleep', 60); d = new DataSource();"
                          "q = new Statement(d); d.connect('sqlite::memory:'); } ");
        expectEnd(code, &state);
    }
}

TEST_F(Stopping, ASearchThatIgnoresTheInterruptIsKilled)
{
    // Without a z in the text, one starting point alone allows about n^3/6 ways to share the
    // letters among the three stars, some 10^17 for a million letters.
    expectEnd(javaScript("RegExp('.*.*.*z').test('a'.repeat(1e6))"));
}

TEST_F(Stopping, EndlessRecursionEndsTheScriptOnly)
{
    // Some of these recurse without any script function: trim turns its object into a string,
    // which calls toString, which is trim again. The job is sent before each failure, so the end
    // of the test can check that nothing has gone out.
    for (const char *script :
         {"const f = x => f(x + 1) + 1; f(0)", "const a = [1]; a.push(a); s.log(1, 'x' + a)",
          "function* g() { yield* g(); } [...g()]", "let p = {}; for (let i = 0; i < 1e6; ++i) p = new Proxy(p, {}); p.x",
          "const o = {}; o.toString = String.bind(null, o); 'x' + o", "const o = {toString: String.prototype.trim}; 'x' + o",
          "const o = {}; Object.defineProperty(o, 'length', {get: Array.prototype.pop}); o.length",
          "const c = Function.prototype.call; c.apply(c, Array(1e6).fill(c))", "new RegExp('('.repeat(1e5) + ')'.repeat(1e5))"}) {
        run(javaScript(QString("job.sendToSingle(job.getPath());") + script), enter("a.txt", "A"));
        EXPECT_EQ(result, JobResult::Discard) << script;
        EXPECT_TRUE(log->lastRecord().argument.contains("call stack")) << script << log->lastRecord().argument;
    }
    run({"Sub jobArrived(s, job)\njobArrived s, job\nEnd Sub", false}, enter("a.txt", "A"));
    EXPECT_TRUE(log->lastRecord().argument.startsWith("28,")) << log->lastRecord().argument;
    EXPECT_TRUE(files("out").isEmpty());
}

TEST_F(Stopping, AScriptThatTakesMemoryWithoutEndIsStopped)
{
    run(javaScript("const all = []; for (;;) all.push('a'.repeat(1e7))"), enter("a.txt", "A"));
    EXPECT_EQ(result, JobResult::Discard);
    EXPECT_TRUE(log->lastRecord().argument.contains("too much memory")) << log->lastRecord().argument;

    // One statement would take 6 GB.
    run(vbScript("t = Space(1e7)\nall = Array(" + QString("t & 1, ").repeated(300) + "1)\njob.sendToSingle job.getPath"),
        enter("a.txt", "A"));
    // 300 strings of 10^7 characters take 6 GB at two bytes each. The send comes after the array,
    // so a script that got the memory would reach it.
    EXPECT_EQ(result, JobResult::Discard);
}

// None of them causes most of the growth.
TEST_F(Stopping, ScriptsThatTakeMemoryTogetherAreStopped)
{
    // d.Count is a new key in each turn, so no earlier string is replaced and freed.
    const ScriptCodeAndLangStruct code =
        vbScript("Set d = CreateObject(\"Scripting.Dictionary\")\nDo\nd(d.Count) = Space(1e6)\nLoop");
    // The threads are joined when the vector goes, before the test returns, as they use members of
    // the fixture.
    std::vector<std::jthread> scripts;
    for (const char *name : {"a", "b", "c"}) {
        // The long time limit keeps a timeout from being the cause of the stop, which the check of
        // the seconds left confirms.
        const auto jobRun = begin(enter(name, name), std::chrono::seconds(600));
        scripts.emplace_back([this, code, environment = environmentFor(jobRun), ticket = jobRun->ticket()] {
            const auto copy = std::make_shared<IJT>(ticket);
            Tidewell s(flow, scriptId, environment, copy);
            Job job(copy, environment);
            manager->callEntryPoint(code, QLatin1StringView("jobArrived"), s,
                                    {QVariant::fromValue<QObject *>(&s), QVariant::fromValue<QObject *>(&job)});
            EXPECT_TRUE(environment->isAborting());
            EXPECT_GT(environment->getSecondsLeft(), 0);
        });
    }
}

// The script makes them again when its job is tried again.
TEST_F(Stopping, NewJobsOfAStoppedScriptBecomeNoProblemJobs)
{
    // The first line break stands after the sends, so the marker appears, and the abort comes,
    // only once the new job has been made and sent.
    expectEnd({"function jobArrived(s, job) { const made = s.createNewJob(), path = made.createPathWithName('part.txt');"
               "File.write(path, 'P'); made.sendToSingle(path); job.sendToNull(job.getPath());\nfor (;;); }",
               true});
    EXPECT_EQ(files("problems/" + flow->getFolderName()), QStringList());
}

TEST_F(Stopping, DeeplyNestedValuesFailTheirJobOnly)
{
    // Each turn wraps both values once more, so the depth of nesting equals the number put in for
    // depth.
    const QString nest = "let o = {}, a = []; for (let i = 0; i < depth; ++i) { o = {o}; a = [a]; }";
    // The nested values leave the script in different ways: as a return value, in a log message,
    // as process arguments and as JSON.
    for (const auto &[depth, use] : {std::pair("1e6", "return o"),
                                     {"1e5", "s.log(1, '%1', a)"},
                                     {"1e5", "s.log(1, a)"},
                                     {"1e3", "new Process('true', a)"},
                                     {"1e5", "JSON.stringify(o)"}}) {
        run(javaScript(QString(nest).replace("depth", depth) + "job.sendToSingle(job.getPath());" + use), enter("a.txt", "A"));
        EXPECT_EQ(result, JobResult::Discard) << use;
    }
}

TEST_F(Stopping, APersistentScriptGoesOnAfterAnAbort)
{
    const ScriptCodeAndLangStruct code{
        "let n = 0; function jobArrived(s, job) { ++n; job.setPrivateData('n', n); job.sendToSingle(job.getPath()); }"
        "function hang() { for (;;); }",
        true};
    ScriptPersistentState state;
    const IJT first = enter("a.txt", "A");
    const IJT second = enter("b.txt", "B");
    const IJT third = enter("c.txt", "C");
    run(code, first, "jobArrived", &state);
    {
        const auto jobRun = begin(second, std::chrono::seconds(0));
        const auto environment = environmentFor(jobRun);
        Tidewell s(flow, scriptId, environment, nullptr);
        // The abort may come before or after hang begins; the endless loop must end in both cases.
        // The thread is joined before jobRun goes, since it is declared later.
        std::jthread aborter([&] { jobRun->abort(); });
        manager->callEntryPoint(code, QLatin1StringView("hang"), s, {}, &state);
        manager->finishEntryPoint(*environment);
    }
    run(code, third, "jobArrived", &state);
    // The first call makes n 1, hang leaves it alone, and the third call makes it 2. A state
    // started afresh after the abort would give 1.
    EXPECT_EQ(FileManager::instance().getFileIJTByPrefix(third.getJobId())->getPrivateData("n"), "2");
}

// After a job that is to be retried, finalizeProcessing belongs to the call. What a script has kept from other calls goes on.
TEST_F(Stopping, WhatFollowsATickHasNoMoreTimeThanTheTick)
{
    // Both environments share one timeout, so only setRetried can make the difference between
    // them.
    const auto timeout = std::make_shared<TimeoutController>();
    BaseFrameworkEnvironment other({.log = log, .timeout = timeout});
    BaseFrameworkEnvironment retried({.log = log, .timeout = timeout});
    retried.setRetried();
    manager->finishEntryPoint(other);
    manager->finishEntryPoint(retried);

    // The poll that may still have been running has ended when the next one comes.
    const auto isPolled = std::make_shared<std::atomic<bool>>(false);
    const auto nextPoll = CallWatch::watch([isPolled] { *isPolled = true; });
    ASSERT_TRUE(waitFor([&] { return isPolled->load(); }));

    // The time runs out only after both calls are finished. Waiting for the retried environment
    // first gives the check of the other one its meaning, as before a poll neither would be
    // aborting.
    timeout->initTimeOut(0);
    EXPECT_TRUE(waitFor([&] { return retried.isAborting(); }));
    EXPECT_FALSE(other.isAborting());
}

TEST_F(Stopping, APersistentScriptStartsAfreshAfterACrash)
{
    const ScriptCodeAndLangStruct code{"let n = 0; function count() { return ++n; }"
                                       "function crash() { return '' + {toString: String.prototype.trim}; }",
                                       true};
    ScriptPersistentState state;
    QStringList answers;
    // The two counts give 1 and 2, the crash gives an empty answer, and the last count gives 1
    // because n is set up again. With the old state it would be 3.
    for (const char *function : {"count", "count", "crash", "count"})
        answers.append(run(code, enter("a.txt", "A"), function, &state).toString());
    EXPECT_EQ(answers.join(','), "1,2,,1");
}
