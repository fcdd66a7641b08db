/*
 * Checks where the program's folders and settings lie and how far they are closed to others. The
 * tests set modes, owners and environment variables, call the path functions, and compare the
 * outcome with what modeOf reads from the disk. They share the folder in NEVARO_ROOT. Those that
 * need a second user are skipped without root.
 */
#include "platform/paths.h"
#include "platform/settings_store.h"

#include <gtest/gtest.h>

#include <QFile>
#include <QFileInfo>

#include <sys/stat.h>
#include <unistd.h>

using namespace platform;

namespace {

// The two names come back as the folder "Corvane/Nevaro Server" and as the settings file
// "Corvane/Nevaro Server.conf".
const ProgramId server{"Corvane", "Nevaro Server"};

// Gives the permission bits together with setuid, setgid and sticky, or -1 if there is nothing to
// look at. All bits of -1 are set, so a missing folder also fails the checks that mask the result:
// -1 & 07 is 7, not 0.
int modeOf(const QString &path)
{
    struct stat state;
    return ::stat(QFile::encodeName(path), &state) == 0 ? state.st_mode & 07777 : -1;
}

} // namespace

TEST(Paths, EverythingOfOursLiesBelowTheRootFolderAndIsClosed)
{
    const QString root = qEnvironmentVariable("NEVARO_ROOT");
    const QString folder = programDataFolder(SpecialFolder::MachineData, server);
    EXPECT_EQ(folder, root + "/machine/Corvane/Nevaro Server");
    EXPECT_EQ(modeOf(folder), 0700);
    EXPECT_EQ(runtimeFolder(), root + "/run");
    EXPECT_EQ(modeOf(runtimeFolder()), 0700);
    EXPECT_EQ(specialFolderPath(SpecialFolder::UserData), root + "/data");
    EXPECT_TRUE(QFileInfo(specialFolderPath(SpecialFolder::Documents)).isDir());
    EXPECT_TRUE(QFileInfo(applicationFilePath()).isExecutable());
}

// Without one place for its lock, two designers could write the same flow files.
TEST(Paths, TheSessionOfAnotherUserIsLeftToHim)
{
    const QString session = qEnvironmentVariable("NEVARO_ROOT");
    const QByteArray others = QFile::encodeName(session + "/others");
    if (::geteuid() != 0)
        GTEST_SKIP() << "Only root can make a folder for another user.";
    ASSERT_TRUE(::mkdir(others, 0700) == 0 && ::chown(others, 1, 1) == 0);
    // With this variable set, the folder would be root + "/run", and XDG_RUNTIME_DIR would not
    // matter.
    qunsetenv("NEVARO_ROOT");
    const QByteArray usual = qgetenv("XDG_RUNTIME_DIR");
    qunsetenv("XDG_RUNTIME_DIR");
    const QString withoutSession = runtimeFolder();
    EXPECT_NE(withoutSession, "");
    qputenv("XDG_RUNTIME_DIR", others);
    // A session folder that belongs to user 1 is treated as if none were set.
    EXPECT_EQ(runtimeFolder(), withoutSession);
    qputenv("XDG_RUNTIME_DIR", QFile::encodeName(session));
    EXPECT_EQ(runtimeFolder(), session + "/nevaro");
    qputenv("XDG_RUNTIME_DIR", usual);
}

TEST(Paths, AnOpenFolderIsClosed)
{
    const QString folder = qEnvironmentVariable("NEVARO_ROOT") + "/open";
    ASSERT_EQ(::mkdir(QFile::encodeName(folder), 0755), 0);
    EXPECT_TRUE(makeClosedFolder(folder));
    // This looks at the bits for others alone; what the group may do is the subject of the next
    // test.
    EXPECT_EQ(modeOf(folder) & 07, 0);
    // Not even root can create folders in /proc, so this fails for every user.
    EXPECT_FALSE(makeClosedFolder("/proc/none/of/ours"));
}

TEST(Paths, AFolderThatIsOpenToTheServicesGroupHasFoldersThatAreToo)
{
    const QString moved = qEnvironmentVariable("NEVARO_ROOT") + "/moved";
    ASSERT_TRUE(makeClosedFolder(machineFolder()) && makeClosedFolder(moved));
    // The first number is the mode given to the machine folder, the second what a new folder
    // elsewhere must get.
    const std::pair<mode_t, mode_t> cases[] = {{0700, 0700}, {02770, 0770}};
    for (const auto &[machineMode, expected] : cases) {
        ASSERT_EQ(::chmod(QFile::encodeName(machineFolder()), machineMode), 0);
        // The folder above is open to its group in both cases, which leaves the machine folder's
        // mode as the one difference between them.
        ASSERT_EQ(::chmod(QFile::encodeName(moved), 02770), 0);
        // The mode is written in decimal, 448 for 0700 and 1528 for 02770, so each case creates a
        // folder of its own.
        const QString folder = moved + QString("/%1/In").arg(machineMode);
        EXPECT_TRUE(makeClosedFolder(folder));
        EXPECT_EQ(modeOf(folder) & 0777, expected);
    }
}

TEST(Paths, AnotherUsersOpenFolderCountsAsClosedOnlyInAClosedOne)
{
    if (::geteuid() != 0)
        GTEST_SKIP() << "Only root can become another user.";
    constexpr uid_t nobody = 65534;
    const QByteArray parent = qgetenv("NEVARO_ROOT");
    const QByteArray folder = parent + "/temp";
    ASSERT_EQ(::mkdir(folder, 0755), 0);
    // The inner folder stays at 0755 and belongs to root, so nobody cannot close it himself. With
    // 0770 above it others cannot get in, and it passes; with 0775 they can, and it does not.
    for (const mode_t mode : {0770, 0775}) {
        ASSERT_EQ(::chmod(parent, mode), 0);
        ASSERT_EQ(::seteuid(nobody), 0);
        EXPECT_EQ(makeClosedFolder(QFile::decodeName(folder)), mode == 0770);
        ASSERT_EQ(::seteuid(0), 0);
    }
}

TEST(SettingsStore, TheUserScopeFallsBackToTheMachineScope)
{
    openSettings(SettingsScope::Machine, server)->setValue("Port", 51003);
    openSettings(SettingsScope::User, server)->setValue("PluginsInfo/PDFEnhancer/ApplicationPath", "/opt/pdfe/pdfE");

    const auto user = openSettings(SettingsScope::User, server);
    EXPECT_EQ(user->value("Port").toInt(), 51003);
    EXPECT_EQ(user->value("PluginsInfo/PDFEnhancer/ApplicationPath"), "/opt/pdfe/pdfE");
    // Without fallbacks QSettings looks into its own file alone, which shows that the port above
    // came from the machine's.
    user->setFallbacksEnabled(false);
    EXPECT_FALSE(user->contains("Port"));
    EXPECT_TRUE(QFileInfo::exists(qEnvironmentVariable("NEVARO_ROOT") + "/machine/Corvane/Nevaro Server.conf"));
    EXPECT_TRUE(QFileInfo::exists(qEnvironmentVariable("NEVARO_ROOT") + "/config/Corvane/Nevaro Server.conf"));
}
