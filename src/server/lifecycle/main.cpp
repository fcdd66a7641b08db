#include "env/env_manager.h"
#include "platform/service.h"
#include "platform/settings_store.h"
#include "platform/single_instance.h"
#include "server/lifecycle/ostrel_server.h"

#include <QCoreApplication>
#include <QDateTime>
#include <QTimeZone>

#include <cstdio>
#include <cstdlib>
#include <sys/stat.h>
#include <syslog.h>
#include <thread>

using namespace Qt::StringLiterals;

using ZECore::EnvManager;

namespace {

// There is no log yet, or none any more.
void tell(const QString &sentence)
{
    std::fprintf(stderr, "%s\n", qUtf8Printable(sentence));
    ::syslog(LOG_ERR, "%s", qUtf8Printable(sentence));
}

// False: somebody wants us to end meanwhile.
bool waitForData()
{
    QString missing = OstrelSettings::missingRoot();
    if (!missing.isEmpty())
        tell("Waiting for the folder with the data: " + missing);
    for (; !missing.isEmpty() && !platform::ShutdownSignals::wasRequested(); missing = OstrelSettings::missingRoot())
        std::this_thread::sleep_for(std::chrono::seconds(1));
    return missing.isEmpty();
}

// Without a name, each look at the clock asks the disk whether the machine is still in the same zone. The programs that we start
// get the name as well, so it must be the right one.
void nameTimeZone()
{
    const QByteArray name = QTimeZone::systemTimeZoneId();
    const QTimeZone zone(name);
    const QDateTime now = QDateTime::currentDateTime();
    const auto agrees = [&zone](const QDateTime &time) { return zone.offsetFromUtc(time) == time.offsetFromUtc(); };
    if (!qEnvironmentVariableIsSet("TZ") && zone.isValid() && agrees(now) && agrees(now.addMonths(6)))
        qputenv("TZ", name);
}

} // namespace

int main(int argc, char **argv)
{
    ::umask(0002);
    nameTimeZone();
    QCoreApplication application(argc, argv);
    EnvManager::initialize(u"Customization.xml"_s);
    const QString machineFolder = platform::specialFolderPath(platform::SpecialFolder::MachineData);
    platform::SingleInstance instance(EnvManager::getServiceName(), machineFolder + u'/' + EnvManager::storageCompany());
    if (instance.isRunning())
        return 0;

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
        tell(server.errorText());
        status = 1;
    }
    std::fflush(nullptr);
    std::_Exit(status); // all is stored and closed; a thread that hangs in foreign code may still use the server
}
