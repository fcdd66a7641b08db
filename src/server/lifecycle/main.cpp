#include "env/env_manager.h"
#include "platform/installation.h"
#include "platform/program_help.h"
#include "platform/program_locale.h"
#include "platform/service.h"
#include "platform/settings_store.h"
#include "platform/single_instance.h"
#include "server/lifecycle/ostrel_server.h"
#include "server/settings/unreadable_settings.h"

#include <QCoreApplication>
#include <QDateTime>
#include <QTimeZone>

#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <malloc.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <syslog.h>
#include <thread>
#include <utility>

using namespace Qt::StringLiterals;

using ZECore::EnvManager;

namespace {

constexpr char usage[] = R"(Nevaro_Service [-v] [-csv]
The server. The watchdog starts it; see "NevaroWatchdog --help".
  -v, -e   also writes the log to the standard error output
  -csv     writes the text log as a table
)";

constexpr std::string_view options[] = {"-v", "-e", "-csv"};

// Files that the server makes can be changed by the members of its group, who run the designer.
constexpr mode_t groupMayWrite = 0002;

// Larger blocks go back to the system when they are freed. By itself the C library raises this limit to 32 MB, and then the heap
// of each thread keeps that much for good. Smaller ones stay: to get them anew each time takes long.
constexpr int largestBlockOnHeaps = 4 << 20;
constexpr int mostFreeBytesAtHeapEnd = 2 * largestBlockOnHeaps;

// The C library makes up to eight heaps for each processor, and each keeps memory that its threads no longer need. With one for
// each processor, threads wait for each other's heap, and 7 % fewer jobs pass in the same time.
constexpr int heapsPerProcessor = 4;

// A job folder is looked through with one open folder for each level, and some have thousands.
constexpr rlim_t mostOpenFiles = 65536;

void allowOpenFiles()
{
    rlimit limit;
    if (::getrlimit(RLIMIT_NOFILE, &limit) != 0)
        return;
    limit.rlim_cur = std::max(limit.rlim_cur, std::min(limit.rlim_max, mostOpenFiles));
    ::setrlimit(RLIMIT_NOFILE, &limit);
}

// Reports a problem while the log is not open.
void reportToSystem(const QString &sentence)
{
    std::fprintf(stderr, "%s\n", qUtf8Printable(sentence));
    ::syslog(LOG_ERR, "%s", qUtf8Printable(sentence));
}

// Returns false when an end signal arrives first.
bool waitWhile(QString (*findPlace)(), const QString &what)
{
    QString reported;
    for (QString place = findPlace(); !place.isEmpty(); place = findPlace()) {
        if (std::exchange(reported, place) != place)
            reportToSystem(what.arg(place));
        if (platform::ShutdownSignals::wasRequested())
            return false;
        std::this_thread::sleep_for(std::chrono::seconds(1));
    }
    return true;
}

// The disk with the data may be mounted later than the server starts, and it may be full. If the server ended then, the watchdog
// would soon give up on it.
bool waitForData()
{
    const QString unreadable = u"Waiting until this file can be read: %1"_s;
    // The first settings tell where the others lie.
    return waitWhile(findUnreadableSettings, unreadable) &&
           waitWhile(OstrelSettings::missingRoot, u"Waiting for the folder with the data: %1"_s) &&
           waitWhile(OstrelSettings::rootInUse, u"Waiting for another server that works on the data in this folder: %1"_s) &&
           waitWhile(findUnreadableSettings, unreadable) && waitWhile(findUnreadableFolder, unreadable) &&
           waitWhile(OstrelSettings::fullRoot, u"Waiting until the disk takes files, in the folder with the data: %1"_s) &&
           waitWhile(findUnwritablePlace, u"Waiting until this can be written: %1"_s);
}

// While TZ is unset, the C library checks /etc/localtime each time that it is asked for the local time. The programs that we
// start inherit the variable, so it is set only when the named zone gives the system's offsets in summer and winter.
void nameTimeZone()
{
    const QByteArray name = QTimeZone::systemTimeZoneId();
    const QTimeZone zone(name);
    const QDateTime now = QDateTime::currentDateTime();
    constexpr int monthsToOtherSeason = 6;
    const auto agrees = [&zone](const QDateTime &time) { return zone.offsetFromUtc(time) == time.offsetFromUtc(); };
    if (!qEnvironmentVariableIsSet("TZ") && zone.isValid() && agrees(now) && agrees(now.addMonths(monthsToOtherSeason)))
        qputenv("TZ", name);
}

} // namespace

int main(int argc, char **argv)
{
    if (platform::hasAnsweredQuestion(argc, argv, usage))
        return EXIT_SUCCESS;
    for (int i = 1; i < argc; ++i) {
        if (std::ranges::find(options, std::string_view(argv[i])) == std::end(options))
            return platform::refuseArgument(argv[i]);
    }
    mallopt(M_MMAP_THRESHOLD, largestBlockOnHeaps);
    mallopt(M_TRIM_THRESHOLD, mostFreeBytesAtHeapEnd);
    mallopt(M_ARENA_MAX, heapsPerProcessor * int(std::thread::hardware_concurrency()));
    allowOpenFiles();
    ::umask(groupMayWrite);
    if (!platform::enterInstallation())
        return 1;
    platform::keepCapabilities();
    // Whoever reads our output may close the pipe.
    std::signal(SIGPIPE, SIG_IGN);
    // A job may be larger than a limit for files. The programs that we start still end at that: it is no error to all of them.
    std::signal(SIGXFSZ, [](int) {});
    nameTimeZone();
    platform::chooseUtf8();
    QCoreApplication application(argc, argv);
    platform::keepDecimalPoint();
    EnvManager::initialize(u"Customization.xml"_s);
    if (!platform::isOurInstallation()) {
        reportToSystem(platform::whoseInstallation());
        return 1;
    }
    const QString lockFolder =
        platform::specialFolderPath(platform::SpecialFolder::MachineData) + u'/' + EnvManager::storageCompany();
    platform::SingleInstance instance(EnvManager::getServiceName(), lockFolder);
    if (instance.isRunning()) {
        platform::reportInUse(platform::SingleInstance::owner(EnvManager::getServiceName(), lockFolder));
        return 0;
    }

    platform::ShutdownSignals endSignals;
    if (!waitForData())
        return 0;

    const QStringList arguments = application.arguments();

    const bool logsToTerminal = arguments.contains(u"-e"_s) || arguments.contains(u"-v"_s);
    OstrelServer server(arguments.contains(u"-csv"_s), logsToTerminal);
    server.setStopped([&] { QMetaObject::invokeMethod(&application, &QCoreApplication::quit, Qt::QueuedConnection); });
    QObject::connect(&endSignals, &platform::ShutdownSignals::requested, [&] { server.shutdownServer(); });
    int status = 0;
    if (server.startWork()) {
        application.exec();
    } else {
        reportToSystem(server.errorText());
        status = 1;
    }
    std::fflush(nullptr);
    std::_Exit(status); // No destructor runs: a thread that hangs in foreign code may still use the server.
}
