#include "watchdog/command_line.h"

#include "platform/paths.h"
#include "watchdog/dump.h"

#include <QFileInfo>
#include <QThread>

#include <algorithm>
#include <cstdio>
#include <functional>

const char watchdogUsage[] = R"(NevaroWatchdog [COMMAND] [OPTION...]
Starts the server, and again when it crashes or hangs.
  standalone     does so for this user, or for the owner of the installation when root starts it
  quit           ends watchdog and server when the running jobs are done
  status         tells whether both run: 0 yes, 3 no watchdog, 4 no server
  install        makes or renews the system's service, with the user and group that it needs; as root
  uninstall      removes the service, and leaves all data
  startservice   starts the service with these options

Usage: -h
        Help - print this information.
        -c :show console (Windows only).
        -dc: Log to the console.
        -dd: Log to the debugger.
        -df (path) : log info to file.
         path : Optional. The location of the output file, cross platform description.
        -ds : Log info to stdout.
        -dw (time) : Wait <time> in seconds as soon as this flag is encountered, to attach your debugger. Default is 30.
        -dl: level of information logged. Value going from 0 (minimum) to 6 (maximum) - 3 = normal level.
        -dsoap: Log the soap communication.
)";

namespace {

constexpr unsigned long secondsToAttachDebugger = 30;

void dumpToFile(const QString &path)
{
    const QString standard = platform::runtimeFolder() + "/Dump/VMDumpfile.log";
    const QString file = path.isEmpty() ? standard : path;
    if (path.isEmpty())
        platform::makeClosedFolder(QFileInfo(file).path());
    KRDDump::turnOn(KRDDump::File, file);
}

void showLevel(const QString &level)
{
    if (!level.isEmpty())
        KRDDump::setShownLevel(level.toInt());
}

void wait(const QString &seconds)
{
    QThread::sleep(seconds.isEmpty() ? secondsToAttachDebugger : seconds.toULong());
}

// Qt's warnings and failed assertions go to the trace.
void writeFailedCheck(QtMsgType, const QMessageLogContext &where, const QString &what)
{
    KRDDump::write(QString("\n---> BEGIN ASSERT <---\nCondition  : %1\nFile name  : %2\nLine number: %3\n---> End ASSERT <---\n")
                       .arg(what, where.file)
                       .arg(where.line));
}

struct Option
{
    const char *word;
    bool takesValue;
    std::function<void(const QString &value)> apply;
};

const Option options[] = {
    {"-ds", false, [](const QString &) { KRDDump::turnOn(KRDDump::StandardOutput); }},
    {"-dc", false, [](const QString &) { KRDDump::turnOn(KRDDump::Terminal); }},
    {"-dd", false, [](const QString &) { KRDDump::turnOn(KRDDump::SystemLog); }},
    {"-dt", false, [](const QString &) { qInstallMessageHandler(writeFailedCheck); }},
    {"-df", true, dumpToFile},
    {"-dl", true, showLevel},
    {"-dw", true, wait},
    {"-c", false, {}},
    {"-da", false, {}},
    {"-dui", false, {}},
    {"-dsoap", false, {}},
    {"-q", false, {}},
};

const Option *findOption(const QString &word)
{
    const auto found = std::ranges::find_if(options, [&](const Option &option) { return word == option.word; });
    return found == std::end(options) ? nullptr : found;
}

bool isCommandWord(const QString &word)
{
    return QStringList{"install", "uninstall", "startservice", "quit", "status", "standalone"}.contains(word) ||
           word.startsWith("-psn_0_");
}

// Tells each option with its value, and each word that is none with a null pointer.
void walk(const QStringList &arguments, const std::function<void(const Option *option, const QString &value)> &visit)
{
    for (int i = 0; i < arguments.size(); ++i) {
        const Option *option = findOption(arguments[i]);
        const bool hasValue = option && option->takesValue && i + 1 < arguments.size() && !findOption(arguments[i + 1]);
        if (!option)
            visit(nullptr, arguments[i]);
        else if (hasValue)
            visit(option, arguments[++i]);
        else
            visit(option, {});
    }
}

} // namespace

QString findUnknownArgument(const QStringList &arguments)
{
    QString unknown;
    walk(arguments, [&](const Option *option, const QString &word) {
        if (!option && unknown.isEmpty() && !isCommandWord(word))
            unknown = word;
    });
    return unknown;
}

void applyOptions(const QStringList &arguments)
{
    walk(arguments, [](const Option *option, const QString &value) {
        if (option && option->apply)
            option->apply(value);
    });
}
