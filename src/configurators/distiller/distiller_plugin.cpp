/*
 * Runs one conversion for each job and sorts the outcome into data and log for the base class.
 * chosenSettings turns the property's value into a settings name or file, and works from the same
 * list that getData and hasProperty use. executeJobImplCustomPart converts into the work folder
 * and then judges by two signs: the level that Distiller's events gave, and whether the output
 * file is complete.
 */
#include "configurators/distiller/conversion.h"
#include "configurators/frame/configurator.h"
#include "configurators/frame/job_files.h"
#include "configurators/frame/pdf_settings.h"
#include "corekit/element/held_job.h"
#include "corekit/text/name_text.h"
#include "env/xml_key.h"
#include "env/xml_values.h"
#include "platform/installed_programs.h"

#include <QFileInfo>

using namespace configurators;
using namespace Qt::StringLiterals;
using namespace ZECore;

// Turns PostScript and EPS into PDF through Distiller's automation interface.
class DistillerPlugin : public QObject, public WithPdfSettings<IConfigurator>
{
    Q_OBJECT
    Q_PLUGIN_METADATA(IID CONFIGURATOR_INTERFACE)
    Q_INTERFACES(ZECore::IDawnlitPlugin)

public:
    DistillerPlugin();

    // Each run starts a bridge of its own.
    ExecutionMode getExecutionMode() const override { return ExecutionMode::Concurrent; }
    QStringList getData(const QString &property, ILogInterface &log, const QString &argument) override;
    bool hasProperty(const QString &value, const QString &field) const override;

private:
    JobResult executeJobImplCustomPart(JobRun &run, CustomPartData &data) override;
};

// The installed settings files, and the settings that the application's record says it knows by itself.
static QStringList settingsNames()
{
    QStringList names = pdf_settings::namesIn(pdf_settings::Place::User) + pdf_settings::namesIn(pdf_settings::Place::Machine);
    if (const auto program = platform::programForProgId(distillerProgId))
        names += program->settings;
    // The same settings can be found in more than one of the three sources, and should be offered
    // once.
    names.removeDuplicates();
    names.sort(Qt::CaseInsensitive);
    return names;
}

// Three forms are tried in turn. A listed name is used as it is, an existing file goes through
// settingsFor, and anything else is cut to its bare name, which must be listed. So a path whose
// file isn't here still works when settings of that name are installed.
static QString chosenSettings(JobRun &run)
{
    const QString value = requiredProperty(run, XMLKey::JOBOPTION, u"PDF settings not specified in properties"_s);
    const QStringList names = settingsNames();
    if (names.contains(value))
        return value;
    if (QFileInfo(value).isFile())
        return settingsFor(run, value);
    if (!names.contains(pdf_settings::bareName(value)))
        failJob(u"PDF settings file '%1' does not exist"_s, QFileInfo(value).absoluteFilePath());
    return pdf_settings::bareName(value);
}

// A record for the ProgID is enough to count as found. Distiller itself isn't started until a job
// runs.
DistillerPlugin::DistillerPlugin() : WithPdfSettings(XMLValues::DISTILLER)
{
    applicationFound = platform::programForProgId(distillerProgId).has_value();
}

QStringList DistillerPlugin::getData(const QString &property, ILogInterface &, const QString &)
{
    return property == XMLKey::JOBOPTION ? settingsNames() : QStringList();
}

bool DistillerPlugin::hasProperty(const QString &value, const QString &) const
{
    // The projection cuts the listed names in the same way as the value, so a stored path and a
    // plain name can match.
    return std::ranges::count(settingsNames(), pdf_settings::bareName(value), pdf_settings::bareName) > 0;
}

JobResult DistillerPlugin::executeJobImplCustomPart(JobRun &run, CustomPartData &data)
{
    run.log().log(LogType::Progress, u"Initializing Adobe Acrobat Distiller..."_s);
    Conversion conversion(run);
    // The object is created before the settings are checked. When Distiller can't be reached, the
    // job is held, even if its settings are wrong as well.
    if (!conversion.open())
        return logAndHold(run, u"Distiller COM object can't be created"_s);
    const QString settings = chosenSettings(run);
    const QFileInfo job(data.inputPath);
    // brochure.ps is handed on under the name brochure.pdf, while the file in the work folder has
    // Distiller_ in front.
    const QString outputName = job.completeBaseName() + ".pdf"_L1;
    const QString output = workFolderOf(run) + u'/' + sanitizeNameKeepTail("Distiller_"_L1 + outputName);
    run.log().log(LogType::Info, u"Distiller successfully initialized"_s);
    run.log().log(LogType::Started, u"Starting to distill"_s, u"100"_s);
    conversion.convert(output, settings);

    // These are copied before the file is checked, because the steps below may raise the level and
    // add to the text.
    data.level = conversion.level();
    data.logText = conversion.logText();
    // A complete file is passed on even when the level is an error. Without one, a conversion that
    // reported no error is turned into an error here, so a missing PDF can't pass for a success.
    if (isCompleteResult(output)) {
        data.dataPaths = {output};
        data.dataNames = {outputName};
    } else if (data.level != ResultLevel::Error) {
        data.level = ResultLevel::Error;
        data.logText += "Error: Output file does not exists";
    }
    // The source is added behind the PDF, if there is one, and is otherwise the only entry. Paths
    // and names are parallel lists, so an entry in one needs its partner in the other.
    if (data.level == ResultLevel::Error) {
        checkDiskSpace(run);
        data.dataPaths.append(job.filePath());
        data.dataNames.append(job.fileName());
    }
    // A failed conversion ends here too. It is data.level that tells it from a good one.
    return JobResult::Finalize;
}

#include "distiller_plugin.moc"
