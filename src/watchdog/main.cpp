#include "env/env_manager.h"
#include "platform/installation.h"
#include "platform/program_help.h"
#include "platform/program_locale.h"
#include "platform/service.h"
#include "platform/single_instance.h"
#include "watchdog/command_line.h"
#include "watchdog/commands.h"
#include "watchdog/dump.h"
#include "watchdog/program_call.h"
#include "watchdog/string_files.h"
#include "watchdog/watchdog.h"

#include <QCoreApplication>
#include <QDeadlineTimer>
#include <QThread>

#include <csignal>
#include <cstdio>
#include <memory>
#include <sys/stat.h>
#include <unistd.h>

using namespace Qt::StringLiterals;

namespace {

constexpr std::chrono::seconds timeForOldWatchdog(5);
constexpr unsigned long millisecondsBetweenLooks = 100;

std::unique_ptr<platform::SingleInstance> becomeTheWatchdog()
{
    const QString folder =
        platform::specialFolderPath(platform::SpecialFolder::MachineData) + '/' + ZECore::EnvManager::storageCompany();
    return std::make_unique<platform::SingleInstance>(KRDPreferences::serviceName(), folder);
}

// A watchdog whose program file has been replaced makes room for this one. It would wait until its server has finished the
// running jobs; this one can do that as well. One that lies elsewhere stays: two that take each other's place would never end.
bool endOutdatedWatchdog()
{
    const ProcessRef old = runningWatchdog();
    if (old.pid <= 0 || SystemProcess::runsProgram(old, SystemProcess::programPath(old)) || ::kill(pid_t(old.pid), SIGTERM) != 0)
        return false;
    for (const QDeadlineTimer deadline(timeForOldWatchdog); SystemProcess::isAlive(old);) {
        if (deadline.hasExpired())
            SystemProcess::kill(old);
        QThread::msleep(millisecondsBetweenLooks);
    }
    return true;
}

// As the first process of a container, the watchdog becomes the parent of all that other programs leave behind. What has ended
// there would keep its process number until somebody asks for its exit code, and in time no program could be started any more.
void forgetEndedPrograms()
{
    constexpr pid_t firstProcess = 1;
    struct sigaction action = {};
    action.sa_flags = SA_NOCLDWAIT;
    if (::getpid() == firstProcess)
        ::sigaction(SIGCHLD, &action, nullptr);
}

int watch()
{
    forgetEndedPrograms();
    const bool asService = platform::startedAsService();
    if (!platform::isOurInstallation()) {
        // Data that were put back from a backup may still belong to somebody else.
        const QString remedy =
            asService ? u"Give it to the service, with \"chown -R nevaro:nevaro %1\"."_s.arg(platform::machineFolder())
                      : u"Start the service instead, or set NEVARO_ROOT to a folder for an installation of your own."_s;
        std::fprintf(stderr, "%s. %s\n", qUtf8Printable(platform::whoseInstallation()), qUtf8Printable(remedy));
        return EXIT_FAILURE;
    }
    if (!platform::canHoldSockets()) {
        std::fprintf(stderr,
                     "%s lies on a file system without Unix sockets, as some shares are. Move it to a local disk, or set "
                     "NEVARO_ROOT to a folder there.\n",
                     qPrintable(platform::machineFolder()));
        return EXIT_FAILURE;
    }
    std::unique_ptr<platform::SingleInstance> instance = becomeTheWatchdog();
    if (instance->isRunning() && endOutdatedWatchdog())
        instance = becomeTheWatchdog();
    if (instance->isRunning()) {
        platform::reportInUse(runningWatchdog());
        return EXIT_FAILURE;
    }
    OpenLogFile(KRDPreferences::filePath("log.txt"));
    KRDPreferences preferences;
    platform::ShutdownSignals shutdown;
    Watchdog watchdog(preferences);
    QObject::connect(&shutdown, &platform::ShutdownSignals::requested, &watchdog, &Watchdog::quit);
    QObject::connect(&watchdog, &Watchdog::finished, qApp, &QCoreApplication::quit, Qt::QueuedConnection);
    watchdog.start();
    if (asService)
        platform::notifyServiceManager("READY=1");
    const int code = QCoreApplication::exec();
    if (asService)
        platform::notifyServiceManager("STOPPING=1");
    exportStringFiles(KRDPreferences::serviceName());
    return code;
}

// These write where only root may, and touch nothing of the installation as root.
bool needsRoot(const QString &command)
{
    return QStringList{u"install"_s, u"uninstall"_s, u"startservice"_s}.contains(command);
}

} // namespace

int main(int argc, char **argv)
{
    if (platform::hasAnsweredQuestion(argc, argv, watchdogUsage))
        return EXIT_SUCCESS;
    QStringList arguments;
    for (int i = 1; i < argc; ++i)
        arguments.append(QString::fromLocal8Bit(argv[i]));
    if (const QString unknown = findUnknownArgument(arguments); !unknown.isEmpty())
        return platform::refuseArgument(qPrintable(unknown));
    ::umask(S_IWOTH);
    // Whoever reads the trace lines may close the pipe.
    std::signal(SIGPIPE, SIG_IGN);
    const QString command = arguments.value(0);
    if (!needsRoot(command) && !platform::enterInstallation())
        return EXIT_FAILURE;
    platform::chooseUtf8();
    QCoreApplication application(argc, argv);
    ZECore::EnvManager::initialize();
    if (command == u"status")
        return int(printStatus());
    if (command == u"startservice")
        return startInstalledWatchdog(arguments.mid(1));
    applyOptions(arguments);
    if (command == u"install")
        return installWatchdog();
    if (command == u"uninstall")
        return uninstallWatchdog();
    if (command == u"quit")
        return quitWatchdog();
    return watch();
}
