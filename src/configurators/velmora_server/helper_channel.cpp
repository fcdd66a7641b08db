/*
 * Starts a helper process and talks with it in lines over its standard input and output. Each
 * exchange ends in readReply(), which gathers lines until one begins with the command and "=", and
 * has parse() judge that line. If the process ends first, readReply() discards it and returns a
 * reply that is not marked as coming from the helper. The mutex guards the process reference,
 * since a stop request may call kill() from another thread while this one waits.
 */
#include "configurators/velmora_server/helper_channel.h"

#include "corekit/files/file_handler.h"

using namespace Qt::StringLiterals;

namespace configurators {

static HelperReply abortedReply(const QString &command)
{
    return {.status = HelperReply::Aborted, .message = u"Aborted command: %1"_s.arg(command)};
}

HelperReply HelperReply::parse(const QString &command, const QString &line)
{
    // Skips the command and its "=": for "Exit=Done" and the command "Exit", mid(5) leaves "Done".
    const QString result = line.mid(command.size() + 1);
    if (result.startsWith("Done"_L1))
        return {.isFromHelper = true, .isSuccess = true};
    if (result.startsWith("Unknown"_L1))
        return {.status = UnknownCommand, .message = u"Unknown process command: %1"_s.arg(command), .isFromHelper = true};
    // An error carries a code and a text: "Error:12:No file: a.pdf" gives the status 12 and the
    // message "No file: a.pdf".
    bool hasCode = false;
    const int code = result.section(u':', 1, 1).toInt(&hasCode);
    // The text may hold further colons.
    if (result.startsWith("Error:"_L1) && hasCode && result.count(u':') >= 2)
        return {.status = code, .message = result.section(u':', 2), .isFromHelper = true};
    return {.status = WrongResult, .message = u"Wrong result statement: %1"_s.arg(line), .isFromHelper = true};
}

QStringList HelperReply::valuesOf(const QString &key) const
{
    QStringList values;
    for (const QString &line : lines) {
        // The "=" belongs to the test, so that the key "Page" does not match "PageCount=3".
        if (line.startsWith(key + u'='))
            values.append(line.mid(key.size() + 1));
    }
    return values;
}

HelperChannel::~HelperChannel()
{
    discard();
}

HelperReply HelperChannel::start(const QString &program, const std::stop_token &stop)
{
    constexpr int attempts = 3;
    discard();
    // Must follow discard(), whose kill() sets the flag. If it stayed set, isStarted() would
    // discard the new helper.
    m_isKilled = false;
    m_process = std::make_unique<QProcess>();
    m_guard.emplace(*m_process);
    // Only standard output is read here. Unread error output would otherwise pile up in the
    // process object.
    m_process->setStandardErrorFile(QProcess::nullDevice());
    // Helpers make folders that are named after their ids. In /tmp anybody could have taken these names before, and none would
    // start.
    m_folder = ZECore::FileHandler::createTempFolderForFile(u"preflight"_s);
    QProcessEnvironment environment = QProcessEnvironment::systemEnvironment();
    environment.insert(u"TMPDIR"_s, m_folder);
    m_process->setProcessEnvironment(environment);
    if (!SystemProcess::repeatingStart(*m_process, program, {}, attempts)) {
        // discard() does nothing without a process, so the folder has to be removed here.
        m_process.reset();
        removeFolder();
        return {.status = HelperReply::Crashed, .message = u"Failed to start helper process: %1"_s.arg(program)};
    }
    {
        // From here on kill() can reach the helper. The lock is not held during the wait below, or
        // a stop request could not get through.
        const std::lock_guard lock(m_mutex);
        m_helper = SystemProcess::of(*m_process);
    }
    const HelperReply reply = readReply(u"Startup"_s, stop);
    if (!reply.isSuccess)
        discard();
    return reply;
}

HelperReply HelperChannel::execute(const QString &command, const std::stop_token &stop)
{
    return exchange(command.section(u'=', 0, 0), command, stop);
}

HelperReply HelperChannel::sendPacket(const QStringList &lines, const std::stop_token &stop)
{
    const QString command = u"CommandPacketSize"_s;
    HelperReply reply = exchange(command, command + u'=' + QString::number(lines.size()) + u'\n' + lines.join(u'\n'), stop);
    // Each parameter line is answered by one line before the closing one. Three lines sent and two
    // answered is a failure, even if the closing line says "Done".
    if (reply.isSuccess && reply.lines.size() != lines.size()) {
        reply.isSuccess = false;
        reply.status = HelperReply::WrongResult;
        reply.message = u"Wrong result statement: %1"_s.arg(reply.lines.join(u' '));
    }
    return reply;
}

HelperReply HelperChannel::exchange(const QString &command, const QString &text, const std::stop_token &stop)
{
    if (!isStarted())
        return abortedReply(command);
    m_process->write(text.toUtf8() + '\n');
    return readReply(command, stop);
}

HelperReply HelperChannel::readReply(const QString &command, const std::stop_token &stop)
{
    constexpr int pollMilliseconds = 200;
    // If the stop was requested before, kill() runs right here. The callback ends with this call,
    // so a later request does not touch an idle helper.
    const std::stop_callback onStop(stop, [this] { kill(); });
    QStringList lines;
    // Buffered lines are tested first, so that an answer written just before the helper ended is
    // still read.
    while (m_process->canReadLine() || m_process->state() != QProcess::NotRunning) {
        if (!m_process->canReadLine()) {
            m_process->waitForReadyRead(pollMilliseconds);
            continue;
        }
        const QString line = QString::fromUtf8(m_process->readLine()).remove(u'\n').remove(u'\r');
        // A line that is exactly the command and "=Data" is neither kept nor taken as the end.
        if (!line.startsWith(command + u'=')) {
            lines.append(line);
        } else if (line != command + "=Data"_L1) {
            HelperReply reply = HelperReply::parse(command, line);
            reply.lines = lines;
            return reply;
        }
    }
    // Both facts must be read before discard(), which sets the flag and destroys the process
    // object. The flag tells a crash from our own kill.
    const bool hasCrashed = !m_isKilled && m_process->exitStatus() == QProcess::CrashExit;
    const bool hasEndedWithUs = hasCrashed && platform::wasToldToEndWithUs(*m_process);
    discard();
    if (hasCrashed) {
        return {.status = HelperReply::Crashed,
                .message = u"Crashed on command: %1"_s.arg(command),
                .hasEndedWithUs = hasEndedWithUs};
    }
    return abortedReply(command);
}

bool HelperChannel::isStarted()
{
    // This thread has no event loop, so the process object learns of an end only when it is asked.
    if (m_process && (m_isKilled || m_process->waitForFinished(0) || m_process->state() == QProcess::NotRunning))
        discard();
    return m_process != nullptr;
}

void HelperChannel::stop(const std::stop_token &stop)
{
    constexpr int exitMilliseconds = 2000;
    // After a success the process object still exists, because readReply() discards it only when
    // no closing line came.
    if (execute(u"Exit"_s, stop).isSuccess)
        m_process->waitForFinished(exitMilliseconds);
    discard();
}

void HelperChannel::discard()
{
    if (!m_process)
        return;
    // Killing comes before waiting, or the wait would last until its timeout for a helper that
    // goes on running. The folder goes last, when the helper no longer uses it.
    kill();
    m_process->waitForFinished();
    m_process.reset();
    m_guard.reset();
    {
        const std::lock_guard lock(m_mutex);
        m_helper = {};
    }
    removeFolder();
}

void HelperChannel::removeFolder()
{
    // The member is emptied in the same step, so a second call removes nothing.
    if (!m_folder.isEmpty())
        ZECore::FileHandler::remove(std::exchange(m_folder, {}));
}

void HelperChannel::kill()
{
    const std::lock_guard lock(m_mutex);
    // Set before the kill, so that readReply() finds it set when it sees the process end.
    m_isKilled = true;
    SystemProcess::killGroup(m_helper);
}

} // namespace configurators
