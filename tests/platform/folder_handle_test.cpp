#include "platform/files.h"
#include "platform/folder_handle.h"
#include "support/files.h"

#include <gtest/gtest.h>

#include <QDir>
#include <QFile>
#include <QTemporaryDir>

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

using namespace platform;

namespace {

constexpr uid_t stranger = 65534;

class FolderHandleTest : public testing::Test
{
protected:
    void SetUp() override
    {
        if (::geteuid() != 0)
            GTEST_SKIP() << "Only root can make something that belongs to another user.";
    }

    QByteArray path(const char *name) const { return QFile::encodeName(m_dir.filePath(name)); }

    void makeFolder(const char *name, mode_t mode, uid_t owner = 0, gid_t group = 0) const
    {
        ASSERT_EQ(::mkdir(path(name), 0700), 0);
        ASSERT_EQ(::chown(path(name), owner, group), 0);
        ASSERT_EQ(::chmod(path(name), mode), 0);
    }

    void makeLink(const char *name, const QByteArray &target, uid_t owner) const
    {
        ASSERT_EQ(::symlink(target, path(name)), 0);
        ASSERT_EQ(::lchown(path(name), owner, owner), 0);
    }

    QTemporaryDir m_dir;
};

} // namespace

TEST_F(FolderHandleTest, FollowsOurLinksAndNobodyElses)
{
    writeFile(m_dir.filePath("secrets/login"));
    makeLink("ours", "./ours2/", 0);
    makeLink("ours2", path("secrets"), 0);
    makeLink("theirs", path("secrets"), stranger);
    makeLink("ring", "ring", 0);
    EXPECT_TRUE(FolderHandle(path("ours")).isOpen());
    EXPECT_TRUE(FolderHandle(path("secrets/../ours")).isOpen());
    for (const char *name : {"theirs", "ours/../theirs", "ring"}) {
        EXPECT_FALSE(FolderHandle(path(name)).isOpen()) << name;
        EXPECT_EQ(errno, ELOOP) << name;
    }
    // Somebody may have brought it there.
    makeFolder("open", 0777);
    makeLink("open/ours", path("secrets"), 0);
    EXPECT_FALSE(FolderHandle(path("open/ours")).isOpen());
    EXPECT_FALSE(FolderHandle(path("secrets/login")).isOpen());
    EXPECT_EQ(errno, ENOTDIR);
    EXPECT_FALSE(FolderHandle(path("missing/inner")).isOpen());
    EXPECT_EQ(errno, ENOENT);
    EXPECT_EQ(moveWithoutReplacing(m_dir.filePath("theirs/login"), m_dir.filePath("stolen")), MoveResult::Failed);
    EXPECT_EQ(moveWithoutReplacing(m_dir.filePath("ours/login"), m_dir.filePath("moved")), MoveResult::Moved);
    EXPECT_FALSE(FolderHandle(path("")).inner("theirs").isOpen());
}

TEST_F(FolderHandleTest, TellsWhatOthersCanRename)
{
    makeFolder("closed", 0755);
    makeFolder("group", 02770);
    makeFolder("foreign group", 0770, 0, stranger);
    makeFolder("foreign group/inner", 0700);
    makeFolder("sticky", 01777);
    makeFolder("sticky/inner", 0700);
    makeFolder("sticky/theirs", 0700, stranger);
    makeFolder("open", 0777);
    makeFolder("open/inner", 0700);
    makeFolder("theirs", 0755, stranger);
    makeLink("open/link", path("closed"), 0);
    const std::pair<const char *, Renaming> folders[] = {
        {"closed", Renaming::Nothing},           {"group", Renaming::Nothing},
        {"foreign group", Renaming::Everything}, {"foreign group/inner", Renaming::Everything},
        {"sticky", Renaming::TheirOwn},          {"sticky/inner", Renaming::Nothing},
        {"sticky/theirs", Renaming::Everything}, {"open", Renaming::Everything},
        {"open/inner", Renaming::Everything},    {"open/link", Renaming::Everything},
        {"theirs", Renaming::Everything},        {"missing", Renaming::Everything},
    };
    for (const auto &[folder, renaming] : folders)
        EXPECT_EQ(whatOthersRenameIn(m_dir.filePath(folder)), renaming) << folder;
}
