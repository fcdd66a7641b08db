/*
 * Finds the FlightCheck program and gives each job a FlightCheckJob of its own. The constructor
 * searches the programs folder only if the base class hasn't found the application. getData turns
 * a failure into a log entry and an empty list, while a failure in a running job is left to the
 * caller.
 */
#include "configurators/flight_check/flight_check_job.h"
#include "configurators/flight_check/ground_controls.h"
#include "configurators/frame/configurator.h"
#include "env/xml_key.h"
#include "env/xml_values.h"
#include "platform/paths.h"

using namespace configurators;
using namespace Qt::StringLiterals;
using namespace ZECore;

// Preflights layout and graphics files with FlightCheck, and routes them by what it finds.
class FlightCheckPlugin : public QObject, public PathConfigurator
{
    Q_OBJECT
    Q_PLUGIN_METADATA(IID CONFIGURATOR_INTERFACE)
    Q_INTERFACES(ZECore::IDawnlitPlugin)

public:
    FlightCheckPlugin();

    bool libraryRequiresAdditionalInfo() const override { return true; }
    QStringList getData(const QString &property, ILogInterface &log, const QString &elementXml) override;

private:
    JobResult executeJobImplCustomPart(JobRun &run, CustomPartData &data) override;
};

// Takes the first executable file with one of the two names, with or without .exe, from the first
// folder that has one. An empty string means that none was found.
static QString findInProgramsFolder()
{
    const QDir programs(platform::specialFolderPath(platform::SpecialFolder::Programs));
    for (const QFileInfo &folder : programs.entryInfoList({u"FlightCheck Professional *"_s}, QDir::Dirs)) {
        const QStringList names{u"FLIGHTCHECK_Professional"_s, u"FLIGHTCHECK_Professional.exe"_s};
        const QFileInfoList found = QDir(folder.filePath()).entryInfoList(names, QDir::Files | QDir::Executable);
        if (!found.isEmpty())
            return found.first().filePath();
    }
    return {};
}

FlightCheckPlugin::FlightCheckPlugin() : PathConfigurator(XMLValues::FLIGHTCHECK)
{
    if (!applicationFound)
        setApplicationPath(findInProgramsFolder());
}

QStringList FlightCheckPlugin::getData(const QString &property, ILogInterface &log, const QString &elementXml)
{
    try {
        // groundControlsSetsOf throws when it can't give a list. No job is running here that could
        // fail, so the message goes to the log instead.
        return property == XMLKey::GROUNDCONTROLSSET ? groundControlsSetsOf(elementXml) : QStringList();
    } catch (const JobFailure &failure) {
        log.log(failure.message, LogWeight::Decisive);
        return {};
    }
}

JobResult FlightCheckPlugin::executeJobImplCustomPart(JobRun &run, CustomPartData &data)
{
    run.log().log(LogType::Progress, u"Initializing Markzware FlightCheck Professional..."_s);
    if (!isReadyForUse())
        failJob(u"Error while starting FlightCheck"_s);
    // The object lives only to the end of this statement, so its files beside the program are
    // cleaned up before the method returns, also when check() throws.
    FlightCheckJob(run, getApplicationPath()).check(data);
    return JobResult::Finalize;
}

#include "flight_check_plugin.moc"
