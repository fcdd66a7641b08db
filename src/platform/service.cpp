#include "platform/service.h"

#include "platform/paths.h"
#include "platform/process.h"

#include <QFile>
#include <QSaveFile>

#include <pwd.h>
#include <unistd.h>

namespace platform {

namespace {

constexpr char user[] = "nevaro";

// A second installation, in a folder of its own, is never the machine's.
bool forTheMachine()
{
    return ::geteuid() == 0 && !qEnvironmentVariableIsSet("NEVARO_ROOT");
}

QString unitName(const QString &service)
{
    return service.toLower().replace(' ', '-');
}

QString unitPath(const QString &service)
{
    const QString folder = forTheMachine() ? "/etc/systemd/system" : configFolder() + "/systemd/user";
    return folder + '/' + unitName(service) + ".service";
}

QString quoted(QString text)
{
    return '"' + text.replace('\\', "\\\\").replace('"', "\\\"") + '"';
}

// The watchdog's end must leave the server alive, so that the next one takes it over: hence KillMode.
QString unitText(const ServiceDescription &service)
{
    QString text = R"([Unit]
Description=%1
StartLimitIntervalSec=86400
StartLimitBurst=3

[Service]
Type=notify
EnvironmentFile=-%t/nevaro/%2.env
ExecStart=%3 $OPTIONS
Restart=on-failure
RestartSec=0
KillMode=process
TimeoutStopSec=5min
)";
    const QString program = quoted(QString(service.program).replace('%', "%%").replace('$', "$$"));
    text.replace("%1", service.name).replace("%2", unitName(service.name)).replace("%3", program);
    if (forTheMachine())
        text += QString("User=%1\n").arg(user);
    if (const QString root = qEnvironmentVariable("NEVARO_ROOT"); !root.isEmpty())
        text += "Environment=" + quoted("NEVARO_ROOT=" + QString(root).replace('%', "%%")) + '\n';
    return text;
}

QString environmentFolder()
{
    const QString folder = "/run/nevaro";
    if (!forTheMachine())
        return runtimeFolder();
    return makeClosedFolder(folder) ? folder : QString();
}

bool writeText(const QString &path, const QString &text, QString &error)
{
    QSaveFile file(path);
    if (file.open(QIODevice::WriteOnly) && file.write(text.toUtf8()) >= 0 && file.commit())
        return true;
    error = QString("%1 cannot be written: %2").arg(path, file.errorString());
    return false;
}

bool callServiceManager(QStringList arguments, QString &error)
{
    if (!forTheMachine())
        arguments.prepend("--user");
    const RunResult result = runProgram("systemctl", arguments, {.attempts = 1});
    if (result.end == RunResult::Finished && result.exitCode == 0)
        return true;
    error = result.end == RunResult::NotStarted ? "There is no service manager (systemctl)"
                                                : QString::fromUtf8(result.errors).trimmed();
    return false;
}

} // namespace

bool installService(const ServiceDescription &service, QString &error)
{
    if (forTheMachine() && !::getpwnam(user)) {
        error = QString("The service needs a user \"%1\" that does not exist").arg(user);
        return false;
    }
    const QString path = unitPath(service.name);
    if (!forTheMachine())
        makeClosedFolder(QFileInfo(path).path());
    return writeText(path, unitText(service), error) && callServiceManager({"daemon-reload"}, error);
}

bool removeService(const QString &name, QString &error)
{
    QFile unit(unitPath(name));
    if (!unit.exists()) {
        error = QString("There is no service \"%1\"").arg(name);
        return false;
    }
    if (!callServiceManager({"stop", unitName(name)}, error))
        return false;
    if (!unit.remove()) {
        error = QString("%1 cannot be removed: %2").arg(unit.fileName(), unit.errorString());
        return false;
    }
    return callServiceManager({"daemon-reload"}, error);
}

// `systemctl start` hands no arguments on, and counts against the limit of starts.
bool startService(const QString &name, const QStringList &arguments, QString &error)
{
    QStringList words;
    for (const QString &argument : arguments)
        words.append(argument.contains(' ') ? '\'' + argument + '\'' : argument);
    const QString options = "OPTIONS=" + quoted(words.join(' ')) + '\n';
    return writeText(environmentFolder() + '/' + unitName(name) + ".env", options, error) &&
           callServiceManager({"reset-failed", unitName(name)}, error) && callServiceManager({"start", unitName(name)}, error);
}

} // namespace platform
