#include "supportkit/io/process.h"

#include "corekit/text/encode.h"
#include "platform/process.h"
#include "supportkit/environment/framework_environment.h"

#include <QElapsedTimer>

using namespace Qt::StringLiterals;

namespace {

constexpr int millisecondsBetweenStopChecks = 100;
constexpr int millisecondsToDie = 2000;

// A missing value is an empty text, so that the arguments behind it keep their places.
QStringList flattened(const QVariantList &arguments)
{
    QStringList texts;
    for (const QVariant &argument : arguments)
        texts += argument.isNull() ? QStringList{QString()} : textList(argument);
    return texts;
}

// The parameters that a call leaves out have no value either.
QStringList flattenedParameters(QVariantList parameters)
{
    while (!parameters.isEmpty() && parameters.last().isNull())
        parameters.removeLast();
    return flattened(parameters);
}

constexpr qsizetype longestCharacter = 4;

// The number of bytes of a UTF-8 character that begins so.
qsizetype sizeOfCharacter(uchar firstByte)
{
    if (firstByte < 0xC0)
        return 1;
    if (firstByte < 0xE0)
        return 2;
    return firstByte < 0xF0 ? 3 : longestCharacter;
}

// The number of bytes at the end of a UTF-8 text that begin a character without completing it.
qsizetype sizeOfBrokenEnd(const QByteArray &text)
{
    for (qsizetype size = 1; size < longestCharacter && size <= text.size(); ++size) {
        const auto byte = uchar(text[text.size() - size]);
        const bool isContinuation = byte >= 0x80 && byte < 0xC0;
        if (!isContinuation)
            return size < sizeOfCharacter(byte) ? size : 0;
    }
    return 0;
}

} // namespace

ScriptProcess::ScriptProcess(std::shared_ptr<BaseFrameworkEnvironment> environment, const QStringList &command)
    : FrameworkObject(std::move(environment)), m_command(command)
{
}

ScriptProcess::~ScriptProcess()
{
    kill();
}

std::unique_ptr<FrameworkObject> ScriptProcess::create(const std::shared_ptr<BaseFrameworkEnvironment> &environment,
                                                       const QVariantList &arguments)
{
    return std::make_unique<ScriptProcess>(environment, flattened(arguments));
}

// Without an event loop, texts pass between us and the program only in a wait, and its end is only noticed there. A wait for the
// end may go on for as long as the program writes, so it begins only afterwards.
bool ScriptProcess::isRunning()
{
    m_process.waitForReadyRead(0);
    if (m_process.state() != QProcess::NotRunning &&
        (SystemProcess::isAlive(SystemProcess::of(m_process)) || !m_process.waitForFinished()))
        return true;
    if (m_guard && platform::wasToldToEndWithUs(m_process))
        runningCall()->endWithServer();
    m_guard.reset();
    return false;
}

bool ScriptProcess::start()
{
    if (m_command.isEmpty() || isRunning() || runningCall()->isAborting())
        return false;
    m_guard.emplace(m_process);
    if (!SystemProcess::repeatingStart(m_process, m_command.first(), m_command.mid(1), 1)) {
        m_guard.reset();
        logVariant(ZECore::LogType::Warning, u"Can't start program '%1'"_s, m_command.first());
        return false;
    }
    m_wasStarted = true;
    runningCall()->addProcess(SystemProcess::of(m_process));
    return true;
}

bool ScriptProcess::wait(double seconds)
{
    QElapsedTimer clock;
    clock.start();
    while (isRunning()) {
        if (runningCall()->isAborting() || (seconds >= 0 && double(clock.elapsed()) >= seconds * 1000))
            return false;
        m_process.waitForFinished(millisecondsBetweenStopChecks);
    }
    return true;
}

void ScriptProcess::kill()
{
    if (m_process.state() == QProcess::NotRunning)
        return;
    SystemProcess::killGroup(SystemProcess::of(m_process));
    m_process.waitForFinished(millisecondsToDie);
    m_guard.reset();
}

bool ScriptProcess::write(const QString &text)
{
    const QByteArray bytes = text.toUtf8();
    return isRunning() && m_process.write(bytes) == bytes.size();
}

void ScriptProcess::closeInput()
{
    m_process.closeWriteChannel();
}

// A character that the program has written only in part waits for the rest. It would make the whole text look like one in another
// encoding.
QString ScriptProcess::takeText(QProcess::ProcessChannel channel)
{
    m_process.setReadChannel(channel);
    const bool mayWriteMore = isRunning();
    const QByteArray text = m_process.peek(m_process.bytesAvailable());
    return Helmfern::Encode::decodeUnicodeOrLocal(m_process.read(text.size() - (mayWriteMore ? sizeOfBrokenEnd(text) : 0)));
}

QString ScriptProcess::getOutput()
{
    return takeText(QProcess::StandardOutput);
}

QString ScriptProcess::getErrors()
{
    return takeText(QProcess::StandardError);
}

int ScriptProcess::getExitCode()
{
    // An earlier wait that timed out does not count as a failure.
    const bool hasEnded = m_wasStarted && !isRunning() && m_process.error() != QProcess::FailedToStart &&
                          m_process.exitStatus() == QProcess::NormalExit;
    return hasEnded ? m_process.exitCode() : -1;
}

int ProcessFunctions::execute(const QString &program, const QVariant &a, const QVariant &b, const QVariant &c, const QVariant &d,
                              const QVariant &e, const QVariant &f, const QVariant &g, const QVariant &h) const
{
    platform::RunOptions options;
    options.stop = environment()->stopToken();
    options.attempts = 1;
    const platform::RunResult result = platform::runProgram(program, flattenedParameters({a, b, c, d, e, f, g, h}), options);
    if (result.end == platform::RunResult::NotStarted)
        logVariant(ZECore::LogType::Warning, u"Can't start program '%1'"_s, program);
    if (result.end == platform::RunResult::Stopped && !environment()->isAborting())
        environment()->endWithServer();
    return result.end == platform::RunResult::Finished ? result.exitCode : -1;
}

bool ProcessFunctions::startDetached(const QString &program, const QVariant &a, const QVariant &b, const QVariant &c,
                                     const QVariant &d, const QVariant &e, const QVariant &f, const QVariant &g,
                                     const QVariant &h) const
{
    return SystemProcess::startDetached(program, flattenedParameters({a, b, c, d, e, f, g, h})).has_value();
}
