#include "configurators/frame/program_configurator.h"

#include "configurators/frame/job_files.h"

#include <QFileInfo>

using namespace Qt::StringLiterals;
using namespace ZECore;
using platform::RunResult;

namespace configurators {

ProgramConfigurator::ProgramConfigurator(const QString &name, ProgramTexts texts)
    : PathConfigurator(name), m_texts(std::move(texts))
{
}

JobResult ProgramConfigurator::executeJobImplCustomPart(JobRun &run, CustomPartData &data)
{
    run.log().log(LogType::Progress, m_texts.starting);
    const ProgramRun call = prepare(run);
    run.log().log(LogType::Progress, m_texts.running);
    const RunResult result = runToItsEnd(run, call);

    // That says nothing about the job, which must not go on as it is.
    if (result.wasKilled())
        failJob(u"%1 was killed; the machine may have run out of memory"_s, getShortName());
    if (result.end == RunResult::Crashed)
        run.log().log(LogType::Error, u"%1 has crashed"_s, getShortName());
    // The two are one file when the job itself is called ".log".
    const bool hasResult = call.resultPath != call.logPath && isCompleteResult(call.resultPath);
    const bool succeeded = result.end == RunResult::Finished && hasResult;
    report(run.log(), call, result, succeeded);
    if (!succeeded)
        checkDiskSpace(run);

    data.level = succeeded ? ResultLevel::Success : ResultLevel::Error;
    data.dataPaths = {succeeded ? call.resultPath : data.inputPath};
    data.dataNames = {succeeded ? call.resultName : QFileInfo(data.inputPath).fileName()};
    if (QFileInfo::exists(call.logPath)) {
        data.logPaths = {call.logPath};
        data.logNames = {call.logName};
    } else if (!succeeded) {
        data.logText = result.output;
    }
    return JobResult::Finalize;
}

RunResult ProgramConfigurator::runToItsEnd(JobRun &run, const ProgramRun &call) const
{
    if (run.isTimeOver())
        failJob(m_texts.timedOut);
    // The seconds are rounded down, and a limit of zero would mean none.
    const std::chrono::seconds timeout(run.secondsLeft() + 1);
    const RunResult result = platform::runProgram(getApplicationPath(), call.arguments,
                                                  {.timeout = timeout, .stop = run.stopToken(), .folder = call.folder});
    if (result.end == RunResult::NotStarted)
        failJob(m_texts.notStarted);
    if (result.end == RunResult::TimedOut || (result.end == RunResult::Stopped && run.isTimeOver()))
        failJob(m_texts.timedOut);
    checkStop(run.stopToken());
    // The machine is being shut down. The next start repeats the job.
    if (result.end == RunResult::Stopped)
        throw JobStopped();
    return result;
}

} // namespace configurators
