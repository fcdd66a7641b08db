#pragma once

#include "configurators/frame/configurator.h"
#include "platform/process.h"

namespace configurators {

// One run of the program: how it is called, and what it is expected to leave.
struct ProgramRun
{
    QStringList arguments;
    // The program's working directory. Empty means the server's.
    QString folder;
    QString resultPath;
    // The name under which the result travels on.
    QString resultName;
    QString logPath;
    QString logName;
};

// The messages in which the program's name appears.
struct ProgramTexts
{
    QString starting;
    QString running;
    QString notStarted;
    QString timedOut;
};

// Runs its program once for each job. The result travels on when it is complete and the program did not crash; otherwise the
// job itself goes the error way. The exit code is not looked at. The log file goes along, or else what the program printed. When
// the program was killed, the job fails.
class ProgramConfigurator : public PathConfigurator
{
public:
    // Nothing is shared between the runs.
    ZECore::ExecutionMode getExecutionMode() const override { return ZECore::ExecutionMode::Concurrent; }

protected:
    ProgramConfigurator(const QString &name, ProgramTexts texts);

    // Puts in place what the program needs, and says how to call it.
    virtual ProgramRun prepare(ZECore::JobRun &run) = 0;

    // Logs how a run went that ended by itself.
    virtual void report(ZECore::ILogInterface &log, const ProgramRun &call, const platform::RunResult &result,
                        bool succeeded) = 0;

private:
    ZECore::JobResult executeJobImplCustomPart(ZECore::JobRun &run, CustomPartData &data) final;
    platform::RunResult runToItsEnd(ZECore::JobRun &run, const ProgramRun &call) const;

    const ProgramTexts m_texts;
};

} // namespace configurators
