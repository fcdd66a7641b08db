/*
 * Runs the server program in a temporary installation and looks at it from outside. The
 * constructor writes the settings and reserves the ports; start() then launches the program with
 * the root folder in its environment, as often as a test likes. What the server does is learnt
 * from its port, its log files and its entry in /proc. After goOnIn() the same object works on a
 * copy of the installation, because every path is derived from root().
 */
#include "server/support/server_process.h"

#include "corekit/base/sqlite_file.h"
#include "support/reserved_port.h"

#include <gtest/gtest.h>

#include <QCoreApplication>
#include <QDir>
#include <QFile>
#include <QHostAddress>
#include <QSettings>
#include <QTcpSocket>

#include <linux/capability.h>
#include <sys/prctl.h>
#include <unistd.h>

#include <cstdio>
#include <stdexcept>

using namespace Qt::StringLiterals;

ServerProcess::ServerProcess(Pace pace, QMap<QString, QString> preferences)
{
    for (const char *key : {"Processing/ProcessFileOnlyAfterSeconds", "Processing/ScanInputFolderEverySeconds"}) {
        // A test's own value wins over the quick one, and AsInstalled writes neither key.
        if (pace == Pace::Quick && !preferences.contains(key))
            preferences.insert(key, "1");
    }
    QFile file(dataFolder("settings") + "/settingsNew.xml");
    file.open(QIODevice::WriteOnly);
    file.write("<UserPreferences><Group Name=\"Processing\">");
    const auto writeText = [&](const QString &key, const QString &value) {
        file.write("<UserPreference QSettingsKey=\"" + key.toUtf8() + "\">" + value.toUtf8() + "</UserPreference>");
    };
    const auto write = [&](const char *key, int value) { writeText(QLatin1String(key), QString::number(value)); };
    for (const auto &[key, value] : std::as_const(preferences).asKeyValueRange())
        writeText(key, value);
    // The ports are reserved anew for each object, so servers of tests that run at the same time
    // don't meet. Two of them are kept for the callers.
    write("InternalCommunication/PortForListeningToPictora", m_designerPort = reservePort());
    write("InternalCommunication/PortForListeningToQuillon", m_clientPort = reservePort());
    write("InternalCommunication/PortForWatchdogServer", reservePort());
    file.write("</Group></UserPreferences>");
    file.close();
    QSettings machine(root() + "/machine/Corvane/Nevaro Server.conf", QSettings::IniFormat);
    // This file lies below the root and tells where the settings folder is; sync() writes it
    // before any server can be started.
    machine.setValue("SettingsFolder", dataFolder("settings"));
    machine.sync();
    m_process.setProcessChannelMode(QProcess::ForwardedChannels);
}

ServerProcess::~ServerProcess()
{
    // The log is printed before the server is killed, so that the first line can still tell
    // whether it had ended by itself.
    if (testing::Test::HasFailure())
        printLog();
    kill();
}

void ServerProcess::printLog() const
{
    ZECore::SqliteFile log;
    if (!log.open(dataFolder("logs") + "/logmessages.db", ZECore::SqliteFile::Mode::ReadOnly))
        return;
    std::printf("The server %s. Its last messages:\n", isRunning() ? "runs" : "has ended");
    // The inner query takes the 50 newest messages, the outer one puts them back into the order in
    // which they were written.
    log.exec("SELECT * FROM (SELECT * FROM logmessages ORDER BY id DESC LIMIT 50) ORDER BY id", {}, [](const QVariantList &row) {
        QStringList texts;
        for (const QVariant &column : row)
            texts << column.toString();
        texts.removeAll(QString());
        std::printf("%s\n", qPrintable(texts.join(" | ")));
    });
}

QString ServerProcess::dataFolder(const QString &name) const
{
    const QString folder = root() + "/machine/Corvane/Nevaro Server/" + name;
    QDir().mkpath(folder);
    return folder;
}

void ServerProcess::reactivate(const QString &flowIds)
{
    QSettings user(root() + "/config/Corvane/Nevaro Server.conf", QSettings::IniFormat);
    user.setValue("FlowsToReactivate", flowIds);
}

void ServerProcess::goOnIn(const QString &folder)
{
    // The copy is made while the server still runs, so it holds the state of files in the middle
    // of work. Only after the kill does root() change to the copy; start() has to be called again.
    if (QProcess::execute("cp", {"-a", root(), folder}) != 0)
        throw std::runtime_error("the installation can't be copied");
    kill();
    m_copy = folder;
}

void ServerProcess::withholdLeaseCapability()
{
    // The modifier runs in the child just before the program starts, so the test itself keeps its
    // rights. There is one modifier for each process: a later call of obeyFilePermissions()
    // replaces this one, and the other way round. Both count from the next start.
    m_process.setChildProcessModifier([] { ::prctl(PR_CAPBSET_DROP, CAP_LEASE); });
}

void ServerProcess::obeyFilePermissions()
{
    m_process.setChildProcessModifier([] {
        ::prctl(PR_CAPBSET_DROP, CAP_DAC_OVERRIDE);
        ::prctl(PR_CAPBSET_DROP, CAP_DAC_READ_SEARCH);
    });
}

bool ServerProcess::start()
{
    QProcessEnvironment environment = QProcessEnvironment::systemEnvironment();
    // The root is asked for at each start, so a start after goOnIn() uses the copy.
    environment.insert("NEVARO_ROOT", root());
    if (!m_timeZone.isEmpty())
        environment.insert("TZ", m_timeZone);
    m_process.setProcessEnvironment(environment);
    m_process.start(QCoreApplication::applicationDirPath() + "/Nevaro_Service", {});
    return m_process.waitForStarted();
}

void ServerProcess::kill()
{
    m_process.kill();
    // Without this wait a start() that follows at once would meet a process that is still running.
    m_process.waitForFinished();
}

bool ServerProcess::answers() const
{
    QTcpSocket socket;
    socket.connectToHost(QHostAddress::LocalHost, quint16(m_designerPort));
    return socket.waitForConnected(200);
}

bool ServerProcess::logHolds(const QByteArray &text) const
{
    const QDir logs(dataFolder("logs"));
    const QStringList names = logs.entryList(QDir::Files);
    return std::any_of(names.begin(), names.end(), [&](const QString &name) {
        QFile file(logs.filePath(name));
        return file.open(QIODevice::ReadOnly) && file.readAll().contains(text);
    });
}

double ServerProcess::processorSeconds() const
{
    QFile file(u"/proc/%1/stat"_s.arg(m_process.processId()));
    if (!file.open(QIODevice::ReadOnly))
        return 0;
    // The name of the program stands in brackets and may hold spaces or brackets itself, so
    // counting begins after the last ")". The state is then field 0, and the user and system
    // times, fields 14 and 15 of the whole line, are 11 and 12.
    const QList<QByteArray> fields = file.readAll().split(')').last().simplified().split(' ');
    return (fields[11].toDouble() + fields[12].toDouble()) / double(::sysconf(_SC_CLK_TCK));
}

bool ServerProcess::stop()
{
    m_process.terminate();
    return m_process.waitForFinished(10'000);
}
