#include "watchdog/command_line.h"

#include "platform/paths.h"
#include "watchdog/dump.h"

#include <QFileInfo>
#include <QThread>

#include <algorithm>
#include <cstdio>
#include <functional>

namespace {

constexpr char usage[] = R"(Usage: -h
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
    {"-h", false, {}},
    {"-q", false, {}},
};

const Option *findOption(const QString &word)
{
    const auto found = std::ranges::find_if(options, [&](const Option &option) { return word == option.word; });
    return found == std::end(options) ? nullptr : found;
}

bool isCommandWord(const QString &word)
{
    return QStringList{"install", "uninstall", "quit", "standalone"}.contains(word) || word.startsWith("-psn_0_");
}

} // namespace

bool applyOptions(const QStringList &arguments)
{
    for (int i = 0; i < arguments.size(); ++i) {
        const Option *option = findOption(arguments[i]);
        if (arguments[i] == "-h") {
            std::fputs(usage, stdout);
            return false;
        }
        if (!option || arguments[i] == "-q") {
            if (!isCommandWord(arguments[i]))
                std::printf("Watchdog error: An invalid part has been ignored: %s\n", qUtf8Printable(arguments[i]));
            continue;
        }
        const bool hasValue = option->takesValue && i + 1 < arguments.size() && !findOption(arguments[i + 1]);
        if (option->apply)
            option->apply(hasValue ? arguments[i + 1] : QString());
        if (hasValue)
            ++i;
    }
    std::fflush(stdout);
    return true;
}
