/*
 * Runs small scripts on jobs through the entries manager and checks what outlasts a single run:
 * persistent state, shared data and timers. A script reports by writing a private value into its
 * job, which the test reads back after the run. State lives with the idle process of a script and
 * is lost when that dies, whereas shared data goes to a file. The last test measures the processor
 * time a job costs.
 */
#include "supportkit/script_bench.h"

#include "support/wait.h"

#include <csignal>
#include <unistd.h>

using namespace ZECore;

namespace {

class EntriesManager : public ScriptBench
{
protected:
    // Runs a script that notes its count in the job, and returns that.
    QString counted(const ScriptCodeAndLangStruct &code, ScriptPersistentState *state)
    {
        // Each call enters a new job, so a count above the first can only come from the state and
        // not from the job.
        const IJT ticket = enter("a.txt", "A");
        run(code, ticket, "jobArrived", state);
        return FileManager::instance().getFileIJTByPrefix(ticket.getJobId())->getPrivateData("n");
    }
};

} // namespace

TEST_F(EntriesManager, PersistentScriptsKeepTheirState)
{
    const QString send = "job.setPrivateData(\"n\", persistent)\njob.sendToSingle(job.getPath())";
    // VBScript allows no parentheses around two arguments in a plain call, so that line is
    // rewritten for it; with the single argument of sendToSingle they are harmless.
    for (const ScriptCodeAndLangStruct &code :
         {javaScript("persistent += 'x'\n" + send),
          vbScript("persistent = persistent & \"x\"\n" +
                   QString(send).replace("setPrivateData(\"n\", persistent)", "setPrivateData \"n\", persistent"))}) {
        ScriptPersistentState state;
        EXPECT_EQ(counted(code, &state), "x");
        EXPECT_EQ(counted(code, &state), "xx");
        // Without a state object the script starts from an empty value, even though the same code
        // has just counted to two.
        EXPECT_EQ(counted(code, nullptr), "x");
    }
    ScriptPersistentState state;
    auto counter = vbScript("persistent = persistent + 1\njob.setPrivateData \"n\", persistent\njob.sendToSingle job.getPath");
    // This line stands outside the function. It must run only at the first start: run again for
    // the second job, it would set the count back and give 1 twice.
    counter.text.prepend("persistent = 0\n");
    EXPECT_EQ(counted(counter, &state), "1");
    EXPECT_EQ(counted(counter, &state), "2");
}

TEST_F(EntriesManager, FunctionsOfStrictScriptsMayBeConstants)
{
    // Constants at the top level of a script do not become properties of the global object, so
    // looking for jobArrived there would miss it.
    const QString script = "'use strict';\nconst n = 5;\n"
                           "const jobArrived = (s, job) => { job.setPrivateData('n', n); job.sendToSingle(job.getPath()); };";
    EXPECT_EQ(counted({script, true}, nullptr), "5");
}

// The system may kill it when memory runs out.
TEST_F(EntriesManager, APersistentScriptStartsAfreshWhenItsIdleProcessHasDied)
{
    const auto counter = javaScript("persistent += 'x'; job.setPrivateData('n', persistent); job.sendToSingle(job.getPath())");
    ScriptPersistentState state;
    EXPECT_EQ(counted(counter, &state), "x");
    // Others that wait for the next script die, too.
    const auto haveDied = [] {
        bool areDead = true;
        for (const QString &process : QDir("/proc").entryList({"[0-9]*"}, QDir::Dirs)) {
            const QList<QByteArray> status = contentOf("/proc/" + process + "/stat").split(' ');
            // The fields are name, state and parent, so only children of this test are killed. A
            // killed child stays listed as Z until it is reaped and counts as dead. The name has
            // 15 characters, the most that Linux keeps.
            if (status.value(1) == "(NevaroScriptRun)" && status.value(2) != "Z" && status.value(3).toInt() == ::getpid()) {
                ::kill(process.toInt(), SIGKILL);
                areDead = false;
            }
        }
        // True only after a pass that found nothing left to kill, which is why the caller repeats
        // it.
        return areDead;
    };
    EXPECT_TRUE(waitFor([&] { return haveDied() && state.isLost(); }));
    EXPECT_EQ(counted(counter, &state), "x");
}

TEST_F(EntriesManager, SharedDataSurvivesARestartAndABrokenFile)
{
    const QString file = path("settings/UserGlobalData.xml");
    UserGlobalData &data = manager->getUserGlobalData();
    data.setValue("shop", "gone", "x");
    data.setValue("shop", "n", "a\n\"b\"");
    // Setting an empty value is how an entry is taken out.
    data.setValue("shop", "gone", {});
    EXPECT_TRUE(data.save());
    EXPECT_EQ(UserGlobalData(file).value("shop", "n"), "a\n\"b\"");
    write("settings/UserGlobalData.xml", "<broken");
    EXPECT_EQ(UserGlobalData(file).value("shop", "n"), "");
    // The unreadable file is kept under another name, so the next save does not destroy what could
    // still be rescued by hand.
    EXPECT_TRUE(QFile::exists(file + ".bad"));
}

TEST_F(EntriesManager, ScriptsReachTheTimersThatLive)
{
    // Scripts see whole seconds, so 1.5 seconds read as 1. The timer is declared outside the block
    // because it has to outlive its registration.
    TimerThread timer(std::chrono::milliseconds(1500), [](std::stop_token) {});
    {
        const Lease registered = manager->registerTimer("12", scriptId, timer);
        EXPECT_EQ(run({"Function f(s, job)\nf = s.getTimerInterval\ns.setTimerInterval 60\nEnd Function", false},
                      enter("a.txt", "A"), "f"),
                  1);
        EXPECT_EQ(timer.interval(), std::chrono::seconds(60));
    }
    // The lease ended with the block. The timer itself still exists, but scripts no longer reach
    // it and get 0.
    EXPECT_EQ(manager->getTimerInterval("12", scriptId), 0);
}

// One core takes a thousand jobs a minute through a small script, with all that belongs to a job.
TEST_F(EntriesManager, ASmallScriptLeavesTimeForAThousandJobsAMinute)
{
    constexpr int jobs = 20;
    const auto processorTime = [] {
        timespec time;
        // This clock counts only the calling thread, so neither waiting nor the work of script
        // processes is included.
        clock_gettime(CLOCK_THREAD_CPUTIME_ID, &time);
        return 1000.0 * double(time.tv_sec) + double(time.tv_nsec) / 1e6;
    };
    const double start = processorTime();
    for (int i = 0; i < jobs; ++i)
        run(javaScript("job.sendToSingle(job.getPath())"), enter("a.txt", "A"));
    const double perJob = (processorTime() - start) / jobs;
    RecordProperty("millisecondsPerJob", QByteArray::number(perJob).constData());
    // A minute has 60000 milliseconds, which leaves 60 for each of a thousand jobs.
    EXPECT_LT(perJob, 60);
}
