/*
 * Finds a helper generation that works on this machine and keeps its process for later calls.
 * start() tries the programs in turn and records the one that answered with success, and
 * sendSettings() then passes a job's parameters through the channel. Both ways of reporting an
 * error end in endAfter(), which discards the helper, so that the next start() begins with a new
 * process.
 */
#include "configurators/velmora_server/preflight_helper.h"

#include "platform/paths.h"
#include "supportkit/environment/framework_environment.h"
#include "supportkit/objects/job.h"

#include <QFileInfo>

using namespace Qt::StringLiterals;
using ZECore::LogType;

namespace configurators {

static constexpr QLatin1StringView processingError("Error while processing file: %11, %12");

// The order counts: the status fills the first place in the error text, the message the second.
static QStringList argumentsOf(const HelperReply &failure)
{
    return {QString::number(failure.status), failure.message};
}

PreflightHelper::PreflightHelper(std::shared_ptr<std::atomic<HelperGeneration>> lastStarted)
    : m_lastStarted(std::move(lastStarted))
{
}

HelperReply PreflightHelper::start(const std::stop_token &stop)
{
    // The order of this list is the order of the attempts, from the newest generation to the
    // oldest.
    static const QList<std::pair<HelperGeneration, QString>> programs{{HelperGeneration::Velmora9, u"/Velmora9Helper"_s},
                                                                      {HelperGeneration::Velmora8, u"/Velmora8Helper"_s},
                                                                      {HelperGeneration::Velmora4, u"/Velmora4Helper"_s},
                                                                      {HelperGeneration::Velmora3, u"/Velmora3Helper"_s}};
    // A running helper is used again, and the recorded generation stays valid.
    if (m_channel.isStarted())
        return {.isSuccess = true};
    HelperReply reply;
    for (const auto &[generation, name] : programs) {
        reply = m_channel.start(QFileInfo(platform::applicationFilePath()).path() + name, stop);
        if (reply.isSuccess) {
            m_generation = generation;
            *m_lastStarted = generation;
            ZECore::log_debug(u"Velmora Server Helper index is %1"_s.arg(int(generation)), "PreflightHelper::start");
        }
        // The next program is tried only if this one answered and refused. If it could not be
        // started, crashed or was stopped, the loop ends with that reply, so a stop request does
        // not lead to further starts. If all refuse, the last refusal is returned.
        if (reply.isSuccess || !reply.isFromHelper)
            break;
    }
    return reply;
}

// A helper keeps its parameters, and "FontFolder" is the one that a job may leave out.
HelperReply PreflightHelper::sendSettings(const QStringList &lines, const std::stop_token &stop)
{
    const bool hasFontFolder = std::ranges::any_of(lines, [](const QString &line) { return line.startsWith("FontFolder="_L1); });
    const bool hadFontFolder = std::exchange(m_hasFontFolder, hasFontFolder);
    // Without the reset, the folder of the previous job would still apply to this one. It has to
    // come before the packet, so that it does not undo the new settings.
    if (hadFontFolder && !hasFontFolder) {
        if (const HelperReply reply = m_channel.execute(u"ResetParams"_s, stop); !reply.isSuccess)
            return reply;
    }
    return m_channel.sendPacket(lines, stop);
}

void PreflightHelper::reportHelperError(const HelperReply &failure, const FrameworkObject &call)
{
    // Logs the error without failing a job, unlike failJobOnHelperError().
    call.logVariant(LogType::Error, processingError, argumentsOf(failure));
    endAfter(failure, call);
}

void PreflightHelper::failJobOnHelperError(const HelperReply &failure, Job &job)
{
    job.failVariant(processingError, argumentsOf(failure));
    endAfter(failure, job);
}

void PreflightHelper::endAfter(const HelperReply &failure, const FrameworkObject &call)
{
    constexpr int engineIsNotRunning = 2004;
    // The helper was ended together with the server, so the environment is told to end as well.
    if (failure.hasEndedWithUs)
        call.environment()->endWithServer();
    // The advice is added to the error that the caller has already reported.
    if (failure.status == engineIsNotRunning) {
        call.logVariant(LogType::Error,
                        u"Starting Velmora Server before you start your copy of Tidewell might remedy this problem"_s);
    }
    // A helper is not used again after an error, whatever its status.
    m_channel.discard();
}

} // namespace configurators
