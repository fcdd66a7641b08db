#pragma once

#include "configurators/frame/job_failure.h"
#include "corekit/element/dawnlit_plugin.h"
#include "corekit/element/delivery.h"
#include "corekit/element/held_job.h"
#include "corekit/jobs/job_run.h"

#include <QtPlugin>

#include <mutex>

#define CONFIGURATOR_INTERFACE "com.helmfern.IDawnlitPlugin/1.0"
Q_DECLARE_INTERFACE(ZECore::IDawnlitPlugin, CONFIGURATOR_INTERFACE)

// A configurator is a plug-in that hands jobs to an outside application. Its class derives from QObject and from one of the
// bases in this folder; pdf_enhancer/ is the shortest example.
namespace configurators {

struct ConfiguratorNames
{
    // The element type: "PDFEnhancer".
    QString name;
    QString shortName;
    QString fullName;
};

// The names in the definition of that element type, which the plug-in carries as a resource.
ConfiguratorNames namesOf(const QString &elementType);

// What every configurator answers from its definition. It also turns the exceptions of job_failure.h into the result of a run.
template<class Base>
class Named : public Base
{
public:
    explicit Named(const QString &elementType) : m_names(namesOf(elementType)) {}

    QString getName() const override { return m_names.name; }
    QString getShortName() const override { return m_names.shortName; }
    QString getFullName() const override { return m_names.fullName; }
    ZECore::TaskCategory getTaskCategory() const override { return ZECore::TaskCategory::ExternalProcess; }

    // The tool box shows the short name, and so is sorted by it.
    QString getElementsPanePosition() const override { return m_names.shortName.toLower(); }

protected:
    // Does the work for one job. It may throw JobFailure and JobStopped.
    virtual ZECore::JobResult runJob(ZECore::JobRun &run) = 0;

private:
    ZECore::JobResult executeJobImpl(ZECore::JobRun &run) final
    {
        try {
            if (run.element().isNull())
                failJob(QStringLiteral("Flow definition is corrupt: missing configurator object"));
            if (const auto held = ZECore::holdWhileAway(run, this->getApplicationPath()))
                return *held;
            return runJob(run);
        } catch (const JobFailure &failure) {
            run.log().log(failure.message, ZECore::LogWeight::Decisive);
            return ZECore::JobResult::Discard;
        } catch (const JobStopped &stopped) {
            // The dispatcher fails a suspended job whose time is over. Any other runs again, after a restart for example.
            return stopped.result;
        }
    }

    const ConfiguratorNames m_names;
};

// An element that does one outside operation for each job. The custom part describes the outcome; what it describes is then
// delivered.
class IConfigurator : public Named<ZECore::IDawnlitPlugin>
{
public:
    using CustomPartData = ZECore::CustomPartData;
    using Named::Named;

private:
    // Does the work and describes its outcome in `data`, which is delivered when the result is Finalize. Every other result
    // ends the run at once.
    virtual ZECore::JobResult executeJobImplCustomPart(ZECore::JobRun &run, CustomPartData &data) = 0;
    ZECore::JobResult runJob(ZECore::JobRun &run) final;
};

// A configurator whose application is a program file that the user may choose. Until then it is the program of
// the newest record in installed-programs.ini that is named like the element.
class PathConfigurator : public IConfigurator
{
public:
    explicit PathConfigurator(const QString &name);

    bool isSettableAppPath() const override { return true; }
    QString getApplicationPath() const override;
    void setApplicationPath(const QString &path) final;

private:
    mutable std::mutex m_mutex;
    QString m_path;
};

// The value of one of the element's properties for this job, with variables and script expressions worked out. When it names a
// file on a share that is away, the job waits.
QString propertyFor(ZECore::JobRun &run, const QString &name);

// The same for a property that must have a value. When it has none, the job fails with the message.
QString requiredProperty(ZECore::JobRun &run, const QString &name, const QString &message);

} // namespace configurators
