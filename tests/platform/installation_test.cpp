/*
 * Checks to which user a process of root switches before it works in an installation, and which
 * users isOurInstallation accepts. userIn points NEVARO_ROOT at a folder and lets doInInstallation
 * run a lambda that writes its user id and HOME to a file, from which the test reads them back.
 * What decides is the real owner and mode of folders and links, so most of the checks need root.
 * NEVARO_ROOT has to name a folder that the tests may fill and change.
 */
#include "platform/installation.h"
#include "platform/paths.h"
#include "support/files.h"

#include <gtest/gtest.h>

#include <QDir>
#include <QFile>

#include <grp.h>
#include <sys/stat.h>
#include <unistd.h>

using namespace platform;

namespace {

constexpr uid_t nobody = 65534;

// What becomes of root there: the user id, or nothing when the program refuses.
std::optional<uid_t> userIn(const QString &root)
{
    const QByteArray before = qgetenv("NEVARO_ROOT");
    qputenv("NEVARO_ROOT", QFile::encodeName(root));
    // The answer lies in the usual root, outside the folder under test, so that its owner and mode
    // stay as the test set them.
    const QString answer = QString::fromLocal8Bit(before) + "/answer";
    writeFile(answer, {});
    // The file belongs to the caller, and the lambda may run as another user, who could not open
    // it for writing otherwise.
    EXPECT_EQ(::chmod(QFile::encodeName(answer), 0666), 0);
    const bool isDone = doInInstallation([&] {
        QFile file(answer);
        return file.open(QIODevice::WriteOnly) && file.write(QByteArray::number(::getuid()) + ' ' + qgetenv("HOME")) > 0;
    });
    // Put back before any check, as the next call and the tests build their paths from it.
    qputenv("NEVARO_ROOT", before);
    const QByteArray text = contentOf(answer);
    EXPECT_FALSE(text.startsWith("65534 /root")) << "root's folders are closed to others";
    // The answer has the form "id home": of "65534 /somewhere" the part before the space gives
    // 65534.
    return isDone ? std::optional(text.split(' ').first().toUInt()) : std::nullopt;
}

} // namespace

TEST(Installation, RootBecomesWhoeverDecidesWhatLiesThere)
{
    if (::geteuid() != 0)
        GTEST_SKIP() << "Only root has to become somebody else.";
    const QString root = qEnvironmentVariable("NEVARO_ROOT");
    // Another user has to pass through this folder to reach the answer file.
    ASSERT_EQ(::chmod(QFile::encodeName(root), 0755), 0);
    for (const char *folder : {"ours/machine", "theirs/machine", "team/machine", "team/theirs/machine", "data"})
        ASSERT_TRUE(QDir().mkpath(root + '/' + folder));
    ASSERT_TRUE(QFile::link(root + "/ours", root + "/link"));
    ASSERT_TRUE(QFile::link(root + "/ours", root + "/their link"));
    ASSERT_EQ(::chown(QFile::encodeName(root + "/theirs"), nobody, nobody), 0);
    // lchown changes the link itself, where chown would change the folder behind it. Both links
    // lead to root's own folder and differ just in their owner.
    ASSERT_EQ(::lchown(QFile::encodeName(root + "/their link"), nobody, nobody), 0);
    ASSERT_EQ(::chown(QFile::encodeName(root + "/team"), 0, ::getgrnam("users")->gr_gid), 0);
    ASSERT_EQ(::chmod(QFile::encodeName(root + "/team"), 0775), 0);
    ASSERT_EQ(::chown(QFile::encodeName(root + "/team/theirs"), nobody, nobody), 0);

    EXPECT_EQ(userIn(root + "/ours"), 0u);
    EXPECT_EQ(userIn(root + "/link"), 0u);
    EXPECT_EQ(userIn(root + "/theirs"), nobody) << "its inner folder is root's";
    // For a folder that does not exist yet, the owner of the one above it counts.
    EXPECT_EQ(userIn(root + "/theirs/not yet made"), nobody);
    EXPECT_EQ(userIn(root + "/their link"), nobody);
    EXPECT_EQ(userIn(root + "/team"), std::nullopt) << "its members may put another folder in the place of root's";
    EXPECT_EQ(userIn(root + "/team/theirs"), nobody);
    // Becoming another user must not reach this process, or the tests after this one would lose
    // root's rights.
    EXPECT_EQ(::getuid(), 0u);
}

TEST(Installation, OnlyItsOwnerStartsIt)
{
    const QString root = qEnvironmentVariable("NEVARO_ROOT");
    EXPECT_TRUE(isOurInstallation());
    if (::geteuid() != 0)
        return;
    ASSERT_TRUE(QDir().mkpath(root + "/machine"));
    const QByteArray folder = QFile::encodeName(root + "/machine");
    ASSERT_EQ(::chmod(QFile::encodeName(root), 0755), 0);
    // Just the effective id changes. The real one stays root's, which is why the way back to 0 is
    // open.
    const auto mayStart = [] {
        EXPECT_EQ(::seteuid(nobody), 0);
        const bool isOurs = isOurInstallation() && !specialFolderPath(SpecialFolder::MachineData).isEmpty();
        EXPECT_EQ(::seteuid(0), 0);
        return isOurs;
    };
    EXPECT_FALSE(mayStart());
    ASSERT_EQ(::chmod(folder, 0777), 0);
    EXPECT_TRUE(mayStart()) << "a container's volume";
    // The mode is still 0777, so it is the new owner, 1000 instead of root, that turns the answer.
    ASSERT_EQ(::chown(folder, 1000, 1000), 0);
    EXPECT_FALSE(mayStart()) << "a member of the group may write there, too";
}
