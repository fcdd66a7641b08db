/*
 * Checks how a program is installed as a systemd service of the user, how it reports to the
 * service manager, and how a request to end reaches it. A script named systemctl takes the place
 * of the real one and writes down its arguments, so the test can compare the calls and the files
 * that installService, startService and removeService leave. The other tests use a real datagram
 * socket and a real signal.
 */
#include "platform/service.h"

#include "platform/process.h"
#include "support/files.h"

#include <gtest/gtest.h>

#include <QCoreApplication>
#include <QDeadlineTimer>
#include <QFile>
#include <QTemporaryDir>

#include <csignal>
#include <cstring>
#include <sys/socket.h>
#include <sys/un.h>
#include <unistd.h>

using namespace platform;

TEST(Service, IsInstalledStartedAndRemoved)
{
    QTemporaryDir dir;
    QFile manager(dir.filePath("systemctl")); // none runs in a container
    ASSERT_TRUE(manager.open(QIODevice::WriteOnly));
    manager.write("#!/bin/sh\necho \"$@\" >> '" + dir.path().toLocal8Bit() + "/calls'\n");
    manager.setPermissions(QFile::ReadOwner | QFile::ExeOwner);
    // Closing writes the script out, and it could not be executed while still open for writing.
    manager.close();
    const QByteArray path = qgetenv("PATH");
    // The folder comes first, so this script is found before a systemctl of the system. The old
    // value is put back at the end.
    qputenv("PATH", dir.path().toLocal8Bit() + ':' + path);

    const QString root = qEnvironmentVariable("NEVARO_ROOT");
    const QString name = "Corvane Nevaro Watchdog";
    const QString unit = root + "/config/systemd/user/corvane-nevaro-watchdog.service";
    QString error;
    // Nothing is installed yet: this has to fail with a message, and it leaves no call in the list
    // that is compared below.
    EXPECT_FALSE(removeService(name, error));
    EXPECT_FALSE(error.isEmpty());
    ASSERT_TRUE(installService({name, "/bin/false"}, error)) << qPrintable(error);
    ASSERT_TRUE(installService({name, "/bin/true"}, error)) << qPrintable(error);
    EXPECT_TRUE(contentOf(unit).contains("ExecStart=\"/bin/true\"")) << "an update renews it";
    EXPECT_TRUE(contentOf(unit).contains("\nEnvironment=OPTIONS=\n")) << "systemd warns of an unset one";
    EXPECT_TRUE(startService(name, {"-df", "/tmp/a file"}, error)) << qPrintable(error);
    // How this run ended is not checked, so the test also passes where systemd-analyze is missing;
    // its errors are then free of the unit's name.
    const RunResult check = runProgram("systemd-analyze", {"verify", "--user", "--man=no", unit}, {.attempts = 1});
    EXPECT_FALSE(check.errors.contains("corvane-nevaro-watchdog.service")) << check.errors.constData();
    QFile options(root + "/run/corvane-nevaro-watchdog.env");
    QFile calls(dir.filePath("calls"));
    ASSERT_TRUE(options.open(QIODevice::ReadOnly));
    // The arguments become one line: "-df" stays as it is, the path with a space gets single
    // quotes, and the whole value double ones.
    EXPECT_EQ(options.readAll(), "OPTIONS=\"-df '/tmp/a file'\"\n");
    EXPECT_TRUE(removeService(name, error)) << qPrintable(error);
    EXPECT_FALSE(QFile::exists(unit));
    ASSERT_TRUE(calls.open(QIODevice::ReadOnly));
    // In order: one reload for each of the two installations, two calls for the start, two for the
    // removal.
    EXPECT_EQ(calls.readAll(), "--user daemon-reload\n--user daemon-reload\n--user reset-failed corvane-nevaro-watchdog\n"
                               "--user start corvane-nevaro-watchdog\n--user disable --now corvane-nevaro-watchdog\n"
                               "--user daemon-reload\n");

    ASSERT_TRUE(installService({"Müller & Söhne Watchdog", "/bin/true"}, error)) << qPrintable(error);
    // Letters become lower case and spaces dashes; other bytes are written as _ and two hex
    // digits. So "ü", in UTF-8 the bytes C3 BC, becomes _C3_BC, and "&" becomes _26.
    EXPECT_TRUE(QFile::exists(root + "/config/systemd/user/m_C3_BCller-_26-s_C3_B6hne-watchdog.service"));
    EXPECT_TRUE(removeService("Müller & Söhne Watchdog", error)) << qPrintable(error);
    qputenv("PATH", path);
}

TEST(Service, TellsTheServiceManagerAndNobodyElse)
{
    QTemporaryDir dir;
    const QByteArray name = dir.filePath("notify").toLocal8Bit();
    sockaddr_un address{AF_UNIX, {}};
    // The name with its closing zero has to fit into sun_path, which has 108 bytes on Linux.
    std::strcpy(address.sun_path, name);
    const int manager = ::socket(AF_UNIX, SOCK_DGRAM, 0);
    ASSERT_EQ(::bind(manager, reinterpret_cast<const sockaddr *>(&address), sizeof address), 0);
    qputenv("NOTIFY_SOCKET", name);
    EXPECT_TRUE(startedAsService());
    // Asking removes the variable, so programs started later do not inherit it, yet the message
    // below still finds its way.
    EXPECT_FALSE(qEnvironmentVariableIsSet("NOTIFY_SOCKET"));
    notifyServiceManager("READY=1");
    char state[20] = {};
    // "READY=1" has 7 bytes. The message is already there when the call before returns, and
    // without waiting a missing one fails the test instead of blocking it.
    EXPECT_EQ(::recv(manager, state, sizeof state, MSG_DONTWAIT), 7);
    EXPECT_STREQ(state, "READY=1");
    ::close(manager);
}

TEST(ShutdownSignals, ReachTheEventLoop)
{
    // Has to exist before the signal is raised, since SIGTERM ends a program by default.
    ShutdownSignals shutdown;
    bool requested = false;
    QObject::connect(&shutdown, &ShutdownSignals::requested, [&] { requested = true; });
    EXPECT_FALSE(ShutdownSignals::wasRequested());
    ::raise(SIGTERM);
    // Known at once, before any event has been processed, whereas the Qt signal needs the event
    // loop.
    EXPECT_TRUE(ShutdownSignals::wasRequested());
    // Each round waits at most 50 ms, so the loop notices the end of the five seconds even if no
    // event comes.
    for (const QDeadlineTimer deadline(5000); !requested && !deadline.hasExpired();)
        QCoreApplication::processEvents(QEventLoop::WaitForMoreEvents, 50);
    EXPECT_TRUE(requested);
}
