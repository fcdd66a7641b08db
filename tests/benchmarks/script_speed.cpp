// What scripts cost. Prints the milliseconds of one call, alone and with as many threads as the machine has cores.
#include "corekit/variables/variable_manager.h"
#include "scripthost/evaluators.h"
#include "supportkit/script_bench.h"

#include <QCoreApplication>
#include <QElapsedTimer>

#include <chrono>
#include <cstdio>
#include <ctime>
#include <thread>

namespace {

class ScriptSpeed : public ScriptBench
{
public:
    void TestBody() override
    {
        measureSending();
        const ZECore::IJT job = enter("Day.One.txt", "0123456789");
        const auto textOf = [&](const char *text) { variables.evaluateText(text, "Name", flow.get(), scriptId, &job, &log); };
        const auto valueOf = [&](const char *text) { expressions.evaluate(text, flow.get(), scriptId, &job, "Name", &log); };
        measure("variable", [&] { textOf("[Job.Name]"); });
        measure("script expression", [&] { valueOf("job.getByteCount() > 1e6 ? 'large' : 'small'"); });
        measure("JavaScript job", [&] { callJob(job, javaScript("job.setPrivateData('a', job.getName());")); });
        measure("VBScript job", [&] { callJob(job, vbScript("job.setPrivateData \"a\", job.getName")); });
    }

private:
    // The processor time of this thread says what the server does for a job that its script only sends on.
    void measureSending()
    {
        constexpr int jobs = 2000;
        const ScriptCodeAndLangStruct code = javaScript("job.sendToSingle(job.getPath())");
        std::chrono::nanoseconds time{0};
        for (int i = 0; i < jobs; ++i) {
            const ZECore::IJT job = enter(QStringLiteral("%1.txt").arg(i), "0123456789");
            const std::chrono::nanoseconds before = threadTime();
            run(code, job);
            time += threadTime() - before;
        }
        std::printf("%-20s %6.3f of processor time\n", "job that is sent", double(time.count()) / 1e6 / jobs);
    }

    static std::chrono::nanoseconds threadTime()
    {
        timespec time{};
        clock_gettime(CLOCK_THREAD_CPUTIME_ID, &time);
        return std::chrono::seconds(time.tv_sec) + std::chrono::nanoseconds(time.tv_nsec);
    }

    void callJob(const ZECore::IJT &job, const ScriptCodeAndLangStruct &code)
    {
        FrameworkCall call;
        call.elementName = "Bench";
        const auto environment = std::make_shared<BaseFrameworkEnvironment>(std::move(call));
        const auto ticket = std::make_shared<ZECore::IJT>(job);
        Tidewell s(flow, scriptId, environment, ticket);
        Job object(ticket, environment);
        manager->callEntryPoint(code, QLatin1StringView("jobArrived"), s,
                                {QVariant::fromValue<QObject *>(&s), QVariant::fromValue<QObject *>(&object)});
    }

    template<class Work>
    static double millisecondsOf(int threads, Work work)
    {
        constexpr int calls = 500;
        work();
        QElapsedTimer time;
        time.start();
        {
            std::vector<std::jthread> running;
            for (int i = 0; i < threads; ++i)
                running.emplace_back([&work] {
                    for (int call = 0; call < calls; ++call)
                        work();
                });
        }
        return double(time.nsecsElapsed()) / 1e6 / calls / threads;
    }

    template<class Work>
    static void measure(const char *name, Work work)
    {
        const int cores = int(std::thread::hardware_concurrency());
        std::printf("%-20s %6.3f alone, %6.3f on %d threads\n", name, millisecondsOf(1, work), millisecondsOf(cores, work),
                    cores);
    }

    ZECore::ILogInterface &log = ZECore::Logging::instance();
    VariableEvaluator variables{[] { return GlobalUserPreferences(); }};
    ScriptExpressionEvaluator expressions{[] { return GlobalUserPreferences(); }, "/data"};
};

} // namespace

int main(int argc, char *argv[])
{
    const QTemporaryDir root;
    qputenv("NEVARO_ROOT", root.path().toUtf8());
    const QCoreApplication application(argc, argv);
    ScriptSpeed().TestBody();
    return EXIT_SUCCESS;
}
