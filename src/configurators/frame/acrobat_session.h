#pragma once

#include "configurators/frame/configurator.h"
#include "configurators/frame/job_files.h"
#include "platform/installed_programs.h"

namespace configurators {

// The two elements that drive Acrobat, each with its own script file and menu item.
enum class AcrobatUser { Acrobat, AutoOptimizer };

// The base of these two elements. They share one Acrobat, so only one of their jobs runs at a time.
class AcrobatConfigurator : public Named<IDawnlitPlugin>
{
public:
    QString getExecutionGroup() const override;

protected:
    // Uses the newest recorded Acrobat from `oldestVersion` to version 9.
    AcrobatConfigurator(const QString &name, int oldestVersion);

    // Its path is empty when no Acrobat was found.
    const platform::InstalledProgram &acrobat() const { return m_acrobat; }

private:
    const platform::InstalledProgram m_acrobat;
};

// One script run by one Acrobat. Acrobat can be given work in one way only: a script in its folder "Javascripts" adds a menu
// item at start-up, and executing that item does the work and leaves the answer in an XFDF file. Version 7 runs the script
// as soon as it has loaded it.
//
// The caller has taken AcrobatConfigurator::needs(). No script file and no process that was started here outlives run().
class AcrobatSession
{
public:
    AcrobatSession(platform::InstalledProgram acrobat, AcrobatUser user, std::stop_token stop);

    // Runs the script, which writes `resultFile`, and returns the fields of that file that have a value. It throws JobFailure
    // when there is none, and JobStopped after a stop request.
    QList<ScriptOutcome::Field> run(const QString &script, const QString &resultFile) const;

private:
    QString scriptPath(AcrobatUser user) const;
    void installScript(const QString &script) const;
    void killAcrobat() const;
    void runByStarting(const QString &resultFile) const;
    void runByMenu() const;
    void waitForResult(const QString &resultFile) const;
    bool isAcrobatRunning() const;

    const platform::InstalledProgram m_acrobat;
    const QString m_folder;
    const AcrobatUser m_user;
    const std::stop_token m_stop;
};

} // namespace configurators
