#include "watchdog/dump.h"

#include "foundation/text/date_time.h"
#include "foundation/text/messages.h"

#include <QFile>

#include <fcntl.h>
#include <mutex>
#include <syslog.h>
#include <unistd.h>

namespace {

// Guards the variables below.
std::mutex outputMutex;
int channels = 0;
int shownLevel = KRDDump::normalLevel;
QString dumpPath;
QString logPath;

// Links are not followed: others may have planted them where the file is to be.
bool appendTo(const QString &path, const QByteArray &text)
{
    const int file = ::open(QFile::encodeName(path), O_WRONLY | O_CREAT | O_APPEND | O_CLOEXEC | O_NOFOLLOW, 0660);
    if (file < 0)
        return false;
    const bool written = ::write(file, text, size_t(text.size())) == text.size();
    ::close(file);
    return written;
}

bool writeTo(KRDDump::Channel channel, const QByteArray &text)
{
    switch (channel) {
    case KRDDump::StandardOutput:
        return ::write(STDOUT_FILENO, text, size_t(text.size())) == text.size();
    case KRDDump::SystemLog:
        ::syslog(LOG_DAEMON | LOG_INFO, "%s", text.constData());
        return true;
    case KRDDump::File:
        return appendTo(dumpPath, text);
    case KRDDump::Terminal:
        return appendTo("/dev/tty", text);
    }
    return false;
}

void writeLogFileLine(const QString &text)
{
    const GDateTime now;
    const QString line = QString::fromStdString(now.FormatDate() + " - " + now.FormatTime() + ": ") + text + '\n';
    std::unique_lock lock(outputMutex);
    const bool written = logPath.isEmpty() || appendTo(logPath, line.toUtf8());
    lock.unlock();
    if (!written)
        KRDDump::write(" -!- Logging to file failed with Exception: " +
                       QString::fromStdString(GSystemException().GetFullDescription()));
}

} // namespace

void KRDDump::turnOn(Channel channel, const QString &file)
{
    const std::lock_guard lock(outputMutex);
    channels |= channel;
    if (channel == File)
        dumpPath = file;
}

void KRDDump::setShownLevel(int level)
{
    const std::lock_guard lock(outputMutex);
    shownLevel = level >= 0 && level <= detailLevel ? level : normalLevel;
}

void KRDDump::write(const QString &line, int level)
{
    const std::lock_guard lock(outputMutex);
    if (level > shownLevel)
        return;
    for (const Channel channel : {StandardOutput, SystemLog, File, Terminal})
        if (channels & channel && !writeTo(channel, line.toUtf8() + '\n'))
            channels &= ~channel;
}

void OpenLogFile(const QString &path)
{
    if (!appendTo(path, {}))
        return KRDDump::write(" -!- Creating log file failed with Exception: " +
                              QString::fromStdString(GSystemException().GetFullDescription()));
    const std::lock_guard lock(outputMutex);
    logPath = path;
}

void LogEvent(int code, const QStringList &arguments)
{
    GMessageText event{.code = code};
    for (const QString &argument : arguments)
        event.arguments.push_back(argument.toStdString());
    LogText(QString::fromStdString(event.ToString()));
}

void LogText(const QString &text)
{
    KRDDump::write(" -!- Log Event: " + text);
    writeLogFileLine(text);
}

void LogException(const GException &error, const QString &where)
{
    const QString text = QString::fromStdString(error.GetFullDescription()) + " at " + where;
    KRDDump::write(" -!- Log GException: " + text);
    writeLogFileLine(text);
}
