#include "configurators/velmora_server/preflight_job.h"

#include "configurators/frame/job_failure.h"
#include "configurators/frame/job_files.h"
#include "configurators/velmora_server/element_tags.h"
#include "configurators/velmora_server/parameter_lines.h"
#include "corekit/files/file_handler.h"
#include "corekit/text/name_text.h"
#include "env/xml_key.h"
#include "env/xml_values.h"
#include "platform/file_replacement.h"
#include "supportkit/datasets/dataset.h"
#include "supportkit/environment/framework_environment.h"
#include "supportkit/objects/job.h"
#include "supportkit/objects/tidewell.h"

#include <QFileInfo>

using namespace Qt::StringLiterals;
using namespace ZECore;

namespace configurators {

// A reply that is no success is thrown, and run() fails the job with it.
static HelperReply requireSuccess(const HelperReply &reply)
{
    if (!reply.isSuccess)
        throw reply;
    return reply;
}

static QString reportSuffixFor(const QString &reportType)
{
    if (reportType == XMLValues::VELMORALOGXML || reportType == XMLValues::XMLSUMMARY)
        return u"xml"_s;
    return reportType == XMLValues::VELMORALOGTXT ? u"txt"_s : u"pdf"_s;
}

PreflightJob::PreflightJob(Tidewell &element, Job &job, PreflightHelper &helper)
    : m_element(element), m_job(job), m_helper(helper), m_stop(job.environment()->stopToken()),
      m_reportType(element.getPropertyValue(XMLKey::REPORTTYPE))
{
}

void PreflightJob::run()
{
    try {
        m_job.logVariant(LogType::Progress, u"Initializing Corvane Velmora Server..."_s);
        choosePaths();
        sendSettings();
        m_job.logVariant(LogType::Progress, u"Executing task..."_s);
        execute(u"Process"_s);
        const Findings findings{.errors = execute(u"ListErrors"_s).valuesOf(u"Message"_s),
                                .warnings = execute(u"ListWarnings"_s).valuesOf(u"Message"_s),
                                .fixes = execute(u"ListFixes"_s).valuesOf(u"Message"_s)};
        writeSummary(findings);
        if (const HelperReply reply = m_helper.channel().execute(u"FinalizeProcess"_s, m_stop); !reply.isSuccess)
            m_helper.reportHelperError(reply, m_element);
        sendResults(findings);
    } catch (const HelperReply &failure) {
        m_helper.failJobOnHelperError(failure, m_job);
    } catch (const JobFailure &failure) {
        m_job.failVariant(failure.message.text, failure.message.argument);
    }
}

void PreflightJob::choosePaths()
{
    const bool hidesPrefix = m_element.getPropertyValue(ElementTag::hyperlinksIncludePrefix) == XMLValues::NO;
    m_inputPath = hidesPrefix ? copyWithoutPrefix() : m_job.getPath();
    // With a full-length name, the PDF and its report would get the same path.
    const QString baseName = QFileInfo(workingNameOf(m_inputPath)).completeBaseName();
    const QString folder = m_job.createPathWithName(baseName, true);
    if (folder.isEmpty())
        failJob(u"Could not generate temporary folder."_s);
    const QString suffix = reportSuffixFor(m_reportType);
    m_outputPath = folder + u'/' + sanitizeNameKeepTail(baseName + ".pdf"_L1);
    m_reportPath = folder + u'/' + sanitizeNameKeepTail(baseName + "_report."_L1 + suffix);
    if (suffix == "pdf"_L1)
        m_datasetName = withoutNone(m_element.getPropertyValue(ElementTag::additionalXmlReport));
    // In a folder of its own, and without separators, the name can't hit another file.
    if (!m_datasetName.isEmpty())
        m_datasetPath = m_job.createPathWithName(m_datasetName);
}

// The report's hyperlinks name the file that was checked.
QString PreflightJob::copyWithoutPrefix() const
{
    const QString copy = m_job.createPathWithName(m_job.getName());
    if (copy.isEmpty())
        failJob(u"Could not generate temporary folder."_s);
    if (!FileHandler::copy(followLink(m_job.getPath()), copy))
        failJob(u"Could not copy source file to '%1'"_s, copy);
    return copy;
}

QStringList PreflightJob::packet() const
{
    const PropertyReader property = [this](const QString &tag) { return m_element.getPropertyValue(tag); };
    // A script expression may give a list, which has no text.
    const QStringList values = m_element.getPropertyValueList(XMLKey::ACTIONLIST);
    QStringList lines = settingsLines(property, values.size() > 1 ? values : actionListsIn(values.value(0)));
    if (m_helper.generation() != HelperGeneration::Velmora3)
        lines += reportLines(property);
    lines << "Input="_L1 + m_inputPath << "Output="_L1 + m_outputPath << "Report="_L1 + m_reportPath
          << "AdditionalXMLReport="_L1 + m_datasetPath;
    if (m_helper.generation() == HelperGeneration::Velmora9) {
        const auto timeLeft = std::chrono::ceil<std::chrono::minutes>(std::chrono::seconds(m_element.getSecondsLeft()));
        lines << u"Timeout=%1"_s.arg(timeLeft.count());
    }
    for (const QString &line : std::as_const(lines)) {
        if (line.contains(u'\n') || line.contains(u'\r'))
            failJob(u"The preflight helper can't be given a value with a line break: %1"_s, line);
    }
    return lines;
}

void PreflightJob::sendSettings()
{
    const auto send = [this] {
        requireSuccess(m_helper.start(m_stop));
        return m_helper.sendSettings(packet(), m_stop);
    };
    HelperReply reply = send();
    // A helper that has died just before this job must not cost the job.
    if (!reply.isFromHelper && !m_stop.stop_requested())
        reply = send();
    requireSuccess(reply);
}

HelperReply PreflightJob::execute(const QString &command)
{
    return requireSuccess(m_helper.channel().execute(command, m_stop));
}

// For these types the helper has written a PDF report, which the summary replaces.
void PreflightJob::writeSummary(const Findings &findings) const
{
    const bool isText = m_reportType == XMLValues::VELMORALOGTXT;
    const bool lacksXml = m_reportType == XMLValues::VELMORALOGXML && m_helper.generation() == HelperGeneration::Velmora3;
    if (!isText && !lacksXml && m_reportType != XMLValues::XMLSUMMARY)
        return;
    const QByteArray summary = isText ? textSummary(findings) : xmlSummary(findings);
    if (!platform::replaceFile(m_reportPath, summary))
        m_job.logVariant(LogType::Error, u"Can't create log file '%1'"_s, m_reportPath);
}

void PreflightJob::sendResults(const Findings &findings) const
{
    enum Level { Success = 1, Warning = 2, Error = 3 };
    Level level = Success;
    if (!findings.errors.isEmpty())
        level = Error;
    else if (!findings.warnings.isEmpty())
        level = Warning;

    if (!isCompleteResult(m_outputPath))
        failJob(u"Can't find result file '%1'"_s, m_outputPath);
    if (QFileInfo::exists(m_datasetPath)) {
        const std::unique_ptr<Dataset> dataset(m_job.createDataset(u"XML"_s));
        if (!dataset || !m_element.copy(m_datasetPath, dataset->getPath()))
            failJob(u"Failed to copy file '%1'"_s, m_datasetPath);
        m_job.setDataset(m_datasetName, dataset.get());
    }
    m_job.sendToData(level, m_outputPath, QFileInfo(m_job.getPath()).completeBaseName() + ".pdf"_L1);
    const QFileInfo report(m_reportPath);
    if (report.exists())
        m_job.sendToLog(level, m_reportPath, report.fileName(), report.suffix() == "xml"_L1 ? u"XML"_s : QString());
}

} // namespace configurators
