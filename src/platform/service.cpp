#include "platform/service.h"

#include "platform/file_replacement.h"
#include "platform/paths.h"
#include "platform/process.h"

#include <QDir>
#include <QFile>
#include <QFileInfo>

#include <grp.h>
#include <pwd.h>
#include <sys/stat.h>
#include <unistd.h>

namespace platform {

namespace {

constexpr char user[] = "nevaro";

// A second installation, in a folder of its own, is never the machine's.
bool forTheMachine()
{
    return ::geteuid() == 0 && !qEnvironmentVariableIsSet("NEVARO_ROOT");
}

// systemd takes only ASCII letters, digits and a few signs. Each other byte becomes "_" and its number.
QString unitName(const QString &service)
{
    return QString::fromLatin1(service.toLower().replace(' ', '-').toUtf8().toPercentEncoding({}, "~", '_'));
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

// Others may have reserved ports, too. The "+" runs the command as root. A container may refuse it, so the "-" ignores a failure.
QString reservation(const QList<quint16> &ports)
{
    QStringList numbers;
    for (const quint16 port : ports)
        numbers << QString::number(port);
    return QString(R"(ExecStartPre=-+/bin/sh -c 'list=/proc/sys/net/ipv4/ip_local_reserved_ports; others=$$(cat $$list); )"
                   R"(echo "$${others:+$$others,}%1" >$$list')"
                   "\n")
        .arg(numbers.join(','));
}

// CAP_LEASE lets the server see whether another user's program is still writing a file.
//
// The rest keeps from the rest of the machine what a script or an outside program does that a hostile file has taken over.
// Folders for jobs may lie anywhere but in /usr, /boot and /etc, and shares that are mounted later are seen. docs/operating.md
// tells how to loosen it for programs that need more. What is forbidden fails with an error, and kills nobody.
//
// PrivateTmp would harm: systemd removes that folder when the watchdog ends, and the server goes on working without any /tmp.
QString machineSettings(const QList<quint16> &ports)
{
    return QString(R"(User=%1
AmbientCapabilities=CAP_LEASE
CapabilityBoundingSet=CAP_LEASE
NoNewPrivileges=yes
LockPersonality=yes
PrivateDevices=yes
ProtectClock=yes
ProtectControlGroups=yes
ProtectHostname=yes
ProtectKernelLogs=yes
ProtectKernelModules=yes
ProtectKernelTunables=yes
ProtectProc=invisible
ProtectSystem=full
RestrictAddressFamilies=AF_UNIX AF_INET AF_INET6 AF_NETLINK
RestrictNamespaces=yes
RestrictRealtime=yes
SystemCallArchitectures=native
SystemCallErrorNumber=EPERM
SystemCallFilter=@system-service
)")
               .arg(user) +
           (ports.isEmpty() ? QString() : reservation(ports));
}

QString sessionSettings()
{
    const QString root = qEnvironmentVariable("NEVARO_ROOT");
    return root.isEmpty() ? QString()
                          : "Environment=" + quoted("NEVARO_ROOT=" + QDir(root).absolutePath().replace('%', "%%")) + '\n';
}

// The limit of starts is meant for crashes, but systemd counts starts by hand too. So an orderly stop resets the count.
// The "+" runs the command as root.
QString resetAfterOrderlyStop()
{
    const QString command = R"(%1/bin/sh -c 'test "$$SERVICE_RESULT" != success || systemctl %2 reset-failed %n')";
    return forTheMachine() ? command.arg("+", "--system") : command.arg("", "--user");
}

// The machine folder may be on a disk of its own. With the mount option "nofail", systemd would start the service before that is
// there, and the server would make an empty installation below the mount point.
//
// KillMode leaves the server alive when the watchdog ends, so that the next watchdog takes it over. Without OOMPolicy systemd
// would stop the service whenever the system runs out of memory and kills one of the programs that a job uses. The watchdog
// itself ends after five minutes, whatever the server does. Without a first value for OPTIONS, systemd would write a warning into
// the journal at each start.
QString unitText(const ServiceDescription &service)
{
    const QString text = R"([Unit]
Description=%1
After=network-online.target remote-fs.target
RequiresMountsFor=%S/nevaro
StartLimitIntervalSec=86400
StartLimitBurst=3

[Service]
Type=notify
Environment=OPTIONS=
EnvironmentFile=-%t/nevaro/%2.env
ExecStart=%3 $OPTIONS
ExecStopPost=-%6
Restart=on-failure
RestartSec=0
KillMode=process
OOMPolicy=continue
TimeoutStopSec=330
%4
[Install]
WantedBy=%5
)";
    const QString program = quoted(QString(service.program).replace('%', "%%").replace('$', "$$"));
    const QString reset = resetAfterOrderlyStop();
    if (forTheMachine())
        return text.arg(service.name, unitName(service.name), program, machineSettings(service.ports), "multi-user.target",
                        reset);
    return text.arg(service.name, unitName(service.name), program, sessionSettings(), "default.target", reset);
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
    FileReplacement file(path);
    if (file.open(QIODevice::WriteOnly) && file.write(text.toUtf8()) >= 0 && file.flush() && file.commit())
        return true;
    error = QString("%1 cannot be written: %2").arg(path, file.errorString());
    return false;
}

bool runTool(const QString &program, const QStringList &arguments, QString &error)
{
    const RunResult result = runProgram(program, arguments, {.attempts = 1});
    if (result.end == RunResult::Finished && result.exitCode == 0)
        return true;
    if (result.end == RunResult::NotStarted)
        error = QString("The program %1 is needed, but cannot be started").arg(program);
    else
        error = QString::fromUtf8(result.errors).trimmed();
    return false;
}

bool callServiceManager(QStringList arguments, QString &error)
{
    if (!forTheMachine())
        arguments.prepend("--user");
    return runTool("systemctl", arguments, error);
}

bool makeAccount(QString &error)
{
    if (!::getgrnam(user) && !runTool("/usr/sbin/groupadd", {"--system", user}, error))
        return false;
    return ::getpwnam(user) || runTool("/usr/sbin/useradd",
                                       {"--system", "--gid", user, "--home-dir", serviceMachineFolder, "--no-create-home",
                                        "--shell", "/usr/sbin/nologin", user},
                                       error);
}

// An existing one may have been given to another user, who runs the service then.
bool makeMachineFolder(QString &error)
{
    constexpr mode_t sharedWithGroup = 02770;
    constexpr uint rootUser = 0;
    if (const QFileInfo present(serviceMachineFolder); present.isDir() && present.ownerId() != rootUser)
        return true;
    const passwd *const account = ::getpwnam(user);
    const group *const team = ::getgrnam(user);
    if (account && team && QDir().mkpath(serviceMachineFolder) && ::chmod(serviceMachineFolder, sharedWithGroup) == 0 &&
        ::chown(serviceMachineFolder, account->pw_uid, team->gr_gid) == 0)
        return true;
    error = QString("%1 cannot be made: %2").arg(serviceMachineFolder, qt_error_string());
    return false;
}

} // namespace

bool installService(const ServiceDescription &service, QString &error)
{
    const QString path = unitPath(service.name);
    const bool isUpdate = QFile::exists(path);
    if (!forTheMachine())
        makeClosedFolder(QFileInfo(path).path());
    else if (!makeAccount(error) || !makeMachineFolder(error))
        return false;
    if (!writeText(path, unitText(service), error))
        return false;
    QFile::setPermissions(path, QFile::ReadOwner | QFile::WriteOwner | QFile::ReadGroup | QFile::ReadOther);
    if (callServiceManager({"daemon-reload"}, error))
        return true;
    if (!isUpdate)
        QFile::remove(path);
    return false;
}

bool removeService(const QString &name, QString &error)
{
    QFile unit(unitPath(name));
    if (!unit.exists()) {
        error =
            QString(forTheMachine() ? "There is no service \"%1\"" : "You have no service \"%1\". For the machine's, use sudo")
                .arg(name);
        return false;
    }
    if (!callServiceManager({"disable", "--now", unitName(name)}, error))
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
    if (!writeText(environmentFolder() + '/' + unitName(name) + ".env", options, error))
        return false;
    // This fails for a unit that has not run since it was loaded, which needs no reset.
    QString notLoaded;
    callServiceManager({"reset-failed", unitName(name)}, notLoaded);
    return callServiceManager({"start", unitName(name)}, error);
}

} // namespace platform
