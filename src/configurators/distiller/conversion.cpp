/*
 * Drives Distiller through its automation object and turns the events it sends into a level, a log
 * text and log entries. open() creates the object and connects onEvent, so it must have succeeded
 * before convert() is called. While convert() waits in its one call, the event methods set m_level
 * and fill m_logText, which the caller reads afterwards.
 */
#include "configurators/distiller/conversion.h"

#include "configurators/frame/job_failure.h"
#include "platform/installed_programs.h"
#include "platform/service.h"

using namespace Qt::StringLiterals;
using namespace ZECore;

namespace configurators {

Conversion::Conversion(JobRun &run) : m_run(run) {}

bool Conversion::open()
{
    // The handler holds a bare pointer to this object, so the object must stay where it is for as
    // long as events can arrive.
    m_distiller = platform::createObject(distillerProgId, m_run.stopToken(), std::bind_front(&Conversion::onEvent, this));
    return m_distiller != nullptr;
}

void Conversion::convert(const QString &output, const QString &settings)
{
    constexpr int firstWithNewerInterface = 6;
    const auto program = platform::programForProgId(distillerProgId);
    const QString job = m_run.jobPath();
    try {
        // Only a known version below 6 gets the older method, which takes no fourth argument.
        // Without a record of the program the newer one is used.
        if (program && program->version < firstWithNewerInterface)
            m_distiller->invoke(u"FileToPDF"_s, platform::Dispatch::Call, {job, output, settings});
        else
            m_distiller->invoke(u"FileToPDF2"_s, platform::Dispatch::Call, {job, output, settings, 1});
    } catch (const platform::AutomationError &error) {
        // A call that broke because of a stop request must end as a stop and not as a failed
        // conversion, so this is looked at before the error is logged.
        checkStop(m_run.stopToken());
        if (error.hasEndedWithUs)
            throw JobStopped();
        log_assert(u"Unhandled exception"_s, "Conversion::convert");
        log_debug(error.description, "Conversion::convert");
        failJobAboutFiles(u"Exception while distilling file '%1'; destination file '%4' in folder '%3'"_s, job, output);
    }
    // The call can also return normally after a stop was requested, so this is checked again
    // before the level is used.
    checkStop(m_run.stopToken());
    // The machine is being shut down. The next start repeats the job.
    if (m_level == ResultLevel::Error && platform::ShutdownSignals::wasRequested())
        throw JobStopped();
}

void Conversion::onEvent(const QString &event, const QVariantList &arguments)
{
    // value() gives an empty string for an argument that isn't there, so an event with fewer
    // arguments needs no check of its own.
    const QString first = arguments.value(0).toString();
    const QString second = arguments.value(1).toString();
    ILogInterface &log = m_run.log();
    if (event == "OnJobStart"_L1) {
        log_debug("Job started: "_L1 + first, "Conversion::onEvent");
        // Each start clears the text and the level, so both describe only the job that was started
        // last.
        m_logText.clear();
        m_level = ResultLevel::Success;
    } else if (event == "OnLogMessage"_L1) {
        onLogMessage(first);
    } else if (event == "OnPercentDone"_L1) {
        log.log(LogType::Progress, u"Distilling file..."_s, first);
    } else if (event == "OnJobDone"_L1) {
        const QString text = u"File '%1' was distilled; destination file '%4' in folder '%3'"_s;
        log.log(messageAboutFiles(LogType::Info, text, first, second));
    } else if (event == "OnJobFail"_L1) {
        // convert() doesn't throw for this event alone. The error reaches the caller through
        // level().
        const QString text = u"Failed to distill file '%1'; destination file '%4' in folder '%3'"_s;
        log.log(messageAboutFiles(LogType::Error, text, first, second), LogWeight::Decisive);
        m_level = ResultLevel::Error;
    }
}

void Conversion::onLogMessage(const QString &message)
{
    // These are tested before the plain "Warning:" below, because the last of them begins with
    // that word too and yet has to count as an error.
    static const QStringList errorMarks{u"Error:"_s, u"No PDF file produced"_s,
                                        u"Warning: Distiller will not process .Log, .PDF or .JDF file extensions"_s};
    // The text keeps each message, also the errors after the first, which don't reach the log.
    m_logText += message.toUtf8();
    if (std::ranges::any_of(errorMarks, [&](const QString &mark) { return message.contains(mark); })) {
        // What follows the first error is often caused by it, and may come without end.
        if (std::exchange(m_level, ResultLevel::Error) != ResultLevel::Error)
            m_run.log().log(LogType::Error, u"Distiller returned: %1"_s, message.trimmed());
    } else if (message.contains("Warning:"_L1)) {
        // std::max keeps an earlier error in place, which relies on the levels rising from Success
        // to Error.
        m_level = std::max(m_level, ResultLevel::Warning);
    }
}

} // namespace configurators
