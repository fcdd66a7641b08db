#include "supportkit/script_bench.h"

#include <QElapsedTimer>
#include <QTcpServer>

#include <thread>

using namespace ZECore;

namespace {

class Stopping : public ScriptBench
{
protected:
    // Runs a script, aborts it from outside, and expects it to be over within two seconds.
    void expectEnd(const ScriptCodeAndLangStruct &code)
    {
        const auto jobRun = begin(enter("a.txt", "A"));
        const auto environment = environmentFor(jobRun);
        const auto ticket = std::make_shared<IJT>(jobRun->ticket());
        Tidewell s(flow, scriptId, environment, ticket);
        Job job(ticket, environment);
        QElapsedTimer clock;
        std::jthread aborter([&] {
            std::this_thread::sleep_for(std::chrono::milliseconds(150));
            clock.start();
            jobRun->abort();
        });
        manager->callEntryPoint(code, QLatin1StringView("jobArrived"), s,
                                {QVariant::fromValue<QObject *>(&s), QVariant::fromValue<QObject *>(&job)});
        aborter.join();
        EXPECT_LT(clock.elapsed(), 2000) << code.text.toStdString();
        EXPECT_EQ(manager->finishEntryPoint(*environment), JobResult::Discard);
        EXPECT_EQ(log->lastRecord().text, "Job execution was aborted") << code.text.toStdString();
        jobRun->close(JobResult::Discard);
    }
};

} // namespace

TEST_F(Stopping, EndsWhateverTheScriptWaitsFor)
{
    QTcpServer silent;
    ASSERT_TRUE(silent.listen(QHostAddress::LocalHost));
    const QString url = QString("http://127.0.0.1:%1/").arg(silent.serverPort());
    const Lease locked = manager->getUserGlobalData().lock("shop", {});
    for (const auto &[js, vb] : std::initializer_list<std::pair<QString, QString>>{
             {"while (true) { try { for (;;); } catch (e) {} }", "On Error Resume Next\nDo\n x = 1 / 0\nLoop"},
             {"s.sleep(60)", "s.sleep 60"},
             {"Process.execute('sleep', 60)", "Process.execute \"sleep\", 60"},
             {"const p = new Process('sleep', 60); p.start(); p.wait()",
              "Set p = CreateObject(\"Process\", \"sleep\", 60)\np.start\np.wait"},
             {"s.lockGlobalData('shop')", "s.lockGlobalData \"shop\""},
             {"s.download('" + url + "', job.createPathWithName('x'))", "SOAP.request \"" + url + "\", \"<x/>\""}}) {
        expectEnd(javaScript(js));
        expectEnd(vbScript(vb));
    }
}

TEST_F(Stopping, EndlessRecursionEndsTheScriptOnly)
{
    for (const char *script :
         {"const f = x => f(x + 1) + 1; f(0)", "const a = [1]; a.push(a); s.log(1, 'x' + a)",
          "const a = [1]; a.push(a); a.flat(Infinity)", "const a = [1]; a.push(a); a.toLocaleString()",
          "function* g() { yield* g(); } [...g()]", "let p = {}; for (let i = 0; i < 100000; ++i) p = new Proxy(p, {}); p.x",
          "const o = {}, p = Proxy.revocable(o, {}).proxy; Object.setPrototypeOf(o, p); p.x",
          "const o = {}; o.toString = String.bind(null, o); 'x' + o",
          "const o = {}; Object.defineProperty(o, 'x', {get: Reflect.get.bind(null, o, 'x')}); o.x",
          "const o = {join: [].toString}; o.join()", "const o = {toISOString: Date.prototype.toJSON}; o.toISOString()",
          "const a = [Reflect.apply, null]; a.push(a); Reflect.apply(...a)",
          "const f = Function.apply, a = [f]; a.push(a); f.apply(f, a)"}) {
        run(javaScript(script), enter("a.txt", "A"));
        EXPECT_EQ(result, JobResult::Discard);
        EXPECT_TRUE(log->lastRecord().argument.contains("call stack")) << script;
    }
    run({"Sub jobArrived(s, job)\njobArrived s, job\nEnd Sub", false}, enter("a.txt", "A"));
    EXPECT_TRUE(log->lastRecord().argument.startsWith("28,")) << log->lastRecord().argument.toStdString();
}

TEST_F(Stopping, DeeplyNestedValuesFailTheirJobOnly)
{
    const QString nest = "let o = {}, a = []; for (let i = 0; i < 100000; ++i) { o = {o}; a = [a]; }";
    for (const char *use :
         {"return o", "s.log(1, '%1', a)", "new Process('true', a)", "Process.execute('true', a, [])", "JSON.stringify(o)"}) {
        run(javaScript(nest + "job.sendToSingle(job.getPath());" + use), enter("a.txt", "A"));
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
    const IJT first = enter("a.txt", "A"), second = enter("b.txt", "B"), third = enter("c.txt", "C");
    run(code, first, "jobArrived", &state);
    {
        const auto jobRun = begin(second, std::chrono::seconds(0));
        const auto environment = environmentFor(jobRun);
        Tidewell s(flow, scriptId, environment, nullptr);
        std::jthread aborter([&] { jobRun->abort(); });
        manager->callEntryPoint(code, QLatin1StringView("hang"), s, {}, &state);
        manager->finishEntryPoint(*environment);
    }
    run(code, third, "jobArrived", &state);
    EXPECT_EQ(FileManager::instance().getFileIJTByPrefix(third.getJobId())->getPrivateData("n"), "2");
}
