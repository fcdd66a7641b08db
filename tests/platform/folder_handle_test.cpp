/*
 * Checks how folders and files are opened, made and changed where other users may write.
 * FolderHandle refuses links that somebody else made or could have put there; openToRead() also
 * follows foreign links, but only to what those who can write there may read. Some tests lay out
 * owners, modes and access lists and then ask, while others let a thread exchange names all the
 * time and look afterwards whether anything outside was touched. The last two run work with a
 * table of open files of its own.
 */
#include "platform/files.h"
#include "platform/folder_handle.h"
#include "platform/separate_files.h"
#include "support/files.h"
#include "support/thread_shortage.h"

#include <gtest/gtest.h>

#include <QDir>
#include <QFile>
#include <QTemporaryDir>

#include <csignal>
#include <fcntl.h>
#include <linux/posix_acl.h>
#include <linux/posix_acl_xattr.h>
#include <sys/stat.h>
#include <sys/xattr.h>
#include <thread>
#include <unistd.h>

using namespace platform;

namespace {

constexpr uid_t stranger = 65534;

// The tests of this class run only as root, since SetUp() skips them otherwise. Names given to the
// helpers are relative to m_dir, which Qt makes for its owner alone, so the rights set below it
// decide the results. The makeFolder() here hides the one of the platform, which the plain tests
// call.
class FolderHandleTest : public testing::Test
{
protected:
    void SetUp() override
    {
        if (::geteuid() != 0)
            GTEST_SKIP() << "Only root can make something that belongs to another user.";
    }

    QByteArray path(const QByteArray &name) const { return QFile::encodeName(m_dir.filePath(name)); }

    // The mode is set by chmod() at the end, because mkdir() cuts what it is given by the umask:
    // with 022, a folder meant to have 0777 would get 0755.
    void makeFolder(const char *name, mode_t mode, uid_t owner = 0, gid_t group = 0) const
    {
        ASSERT_EQ(::mkdir(path(name), 0700), 0);
        ASSERT_EQ(::chown(path(name), owner, group), 0);
        ASSERT_EQ(::chmod(path(name), mode), 0);
    }

    // An access list gives a stranger these rights, too. The mode then shows them as the group's, which has none.
    void lendFolder(const char *name, quint16 rights, const char *attribute = "system.posix_acl_access") const
    {
        // The kernel takes the header and the entries as one block and wants the entries in this
        // order. For example, reading and executing lent on a folder with 0700 makes the mask 5,
        // so the mode reads 0750 although the group's entry grants nothing.
        const struct
        {
            posix_acl_xattr_header header{POSIX_ACL_XATTR_VERSION};
            posix_acl_xattr_entry entries[5];
        } list{.entries = {{ACL_USER_OBJ, ACL_READ | ACL_WRITE | ACL_EXECUTE, quint32(ACL_UNDEFINED_ID)},
                           {ACL_USER, rights, stranger},
                           {ACL_GROUP_OBJ, 0, quint32(ACL_UNDEFINED_ID)},
                           {ACL_MASK, rights, quint32(ACL_UNDEFINED_ID)},
                           {ACL_OTHER, 0, quint32(ACL_UNDEFINED_ID)}}};
        ASSERT_EQ(::setxattr(path(name), attribute, &list, sizeof list, 0), 0);
    }

    void makeLink(const QByteArray &name, const QByteArray &target, uid_t owner) const
    {
        ASSERT_EQ(::symlink(target, path(name)), 0);
        // Changes the link itself; chown() would follow it and give away the target.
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
    // Since ours leads into secrets, the two dots after it lead back to the test folder, and from
    // there the path meets the foreign link. The ring never ends. All three must give the same
    // error.
    for (const char *name : {"theirs", "ours/../theirs", "ring"}) {
        EXPECT_FALSE(FolderHandle(path(name)).isOpen()) << name;
        EXPECT_EQ(errno, ELOOP) << name;
    }
    // Somebody may have brought it there.
    makeFolder("open", 0777);
    // The link belongs to us, but everybody may write in this folder, so its owner alone must not
    // decide.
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

// The links that others have made, and where they lead to within their folder.
TEST_F(FolderHandleTest, ReadsForOthersOnlyWhatTheyMayRead)
{
    constexpr gid_t team = 1234;
    makeFolder("open", 0777);
    makeFolder("open/closed", 0750, 0, team);
    makeFolder("open/shown", 0755);
    makeFolder("team", 02770, 0, team);
    makeFolder("team/closed", 0700);
    makeFolder("team/shown", 02770, 0, team);
    // Its mode will read 0750 with the group team, as if the team could read it, but the list
    // gives that group nothing. Hence it counts as not readable below.
    makeFolder("team/lent", 0700, 0, team);
    lendFolder("team/lent", ACL_READ | ACL_EXECUTE);
    makeFolder("theirs", 0750, stranger);
    makeFolder("theirs/ours", 0700);
    makeFolder("theirs/shown", 0700, stranger);
    makeFolder("lent", 0700);
    lendFolder("lent", ACL_READ | ACL_WRITE | ACL_EXECUTE);
    makeFolder("lent/closed", 0750);
    makeFolder("lent/shown", 0755);
    makeFolder("shown", 0700, stranger);
    lendFolder("shown", ACL_READ | ACL_EXECUTE);
    makeFolder("shown/his", 0700, stranger);
    lendFolder("shown/his", ACL_READ | ACL_EXECUTE);
    const std::pair<QByteArray, bool> folders[] = {
        {"open/closed", false}, {"open/shown", true},   {"team/closed", false}, {"team/shown", true}, {"team/lent", false},
        {"theirs/ours", false}, {"theirs/shown", true}, {"lent/closed", false}, {"lent/shown", true}, {"shown/his", true},
    };
    for (const auto &[folder, isRead] : folders) {
        const QByteArray name = folder.mid(folder.indexOf('/') + 1);
        const QByteArray above = folder.first(folder.indexOf('/'));
        writeFile(m_dir.filePath(folder + "/file"));
        makeLink(above + "/to file", name + "/file", stranger);
        makeLink(above + "/to folder", name, stranger);
        // This one is ours but leads on to the stranger's link, so it has to give the same answer
        // as that one.
        makeLink(above + "/to link", "to file", 0);
        for (const char *link : {"/to file", "/to folder/file", "/to link"}) {
            const int file = openToRead(path(above + link));
            EXPECT_EQ(file >= 0, isRead) << folder.constData() << link;
            EXPECT_TRUE(isRead || errno == ELOOP);
            ::close(file);
        }
        // The next folder may lie in the same one above, where its links get the same names.
        for (const char *link : {"/to file", "/to folder", "/to link"})
            ::unlink(path(above + link));
    }
    // A file that is closed itself.
    ASSERT_EQ(::chmod(path("open/shown/file"), 0640), 0);
    makeLink("open/to file", "shown/file", stranger);
    EXPECT_EQ(openToRead(path("open/to file")), -1);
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
    // Being closed is not enough: inner has 0700, yet in open and in the foreign group it can be
    // exchanged as a whole. The sticky bit prevents that for what is ours, but not for what is
    // theirs. The link leads to closed and can still be exchanged itself. A missing folder gets
    // the worst answer.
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

// Whoever may write in a folder can put something else in the place of a new one as soon as it has been made.
TEST(NewFolder, GivesItsRightsToNothingElse)
{
    const QTemporaryDir dir;
    const QByteArray place = QFile::encodeName(dir.path());
    ASSERT_EQ(::mkdir(place + "/secrets", 0700) | ::mkdir(place + "/open", 0777) | ::chmod(place + "/open", 0777), 0);
    const FolderHandle open(place + "/open");
    const std::jthread stranger([&](const std::stop_token &stop) {
        // Each round tries to move the new folder aside and to put a link to secrets in its place.
        // Rights given by path at that moment would land on secrets, whose mode is therefore
        // compared at the end.
        while (!stop.stop_requested()) {
            ::symlink(place + "/secrets", place + "/open/link");
            if (::rename(place + "/open/new", place + "/open/old") == 0)
                ::rename(place + "/open/link", place + "/open/new");
            ::rmdir(place + "/open/old");
            ::unlink(place + "/open/new");
        }
    });
    for (int i = 0; i < 2'000; ++i) {
        const FolderHandle made = open.makeInner("new", 0777);
        // Losing the race may leave the handle closed, but one that is open must have the full
        // rights, whatever the umask.
        ASSERT_TRUE(!made.isOpen() || made.rights() == 0777);
        ::rmdir(place + "/open/new");
    }
    EXPECT_EQ(FolderHandle(place + "/secrets").rights(), 0700);
}

TEST(NewFolder, IsMadeWithThoseAboveItButBehindNoLinkOfOthers)
{
    const QTemporaryDir dir;
    writeFile(dir.filePath("open/file"));
    ASSERT_EQ(::chmod(QFile::encodeName(dir.filePath("open")), 0777), 0);
    ASSERT_TRUE(QFile::link(dir.path(), dir.filePath("open/link")) && QFile::link(dir.filePath("open"), dir.filePath("ours")));
    // The third path goes through ours into open, up to the test folder and through ours into open
    // again, so d is made there. The fourth would put e into the test folder, and in the fifth a
    // file stands where a folder is needed.
    const std::pair<const char *, bool> folders[] = {
        {"a/b//c/", true}, {"a/b", true}, {"ours/../ours/d", true}, {"open/link/e/f", false}, {"open/file/g", false}};
    for (const auto &[folder, isMade] : folders)
        EXPECT_EQ(makeFolder(dir.filePath(folder)).isOpen(), isMade) << folder;
    EXPECT_TRUE(QFileInfo(dir.filePath("a/b/c")).isDir() && QFileInfo(dir.filePath("open/d")).isDir());
    EXPECT_FALSE(QFileInfo::exists(dir.filePath("e")));
    EXPECT_FALSE(makeFolder("/proc/missing/logs").isOpen());
    EXPECT_EQ(errno, ENOENT);
}

// Whoever may write in a folder can exchange one in it for a link at any moment, also between two looks at one path.
TEST(FileInOpenFolder, IsChangedNowhereElse)
{
    const QTemporaryDir dir;
    const QByteArray open = QFile::encodeName(dir.filePath("open"));
    const QByteArray login = QFile::encodeName(dir.filePath("secrets/login"));
    writeFile(dir.filePath("secrets/login"));
    writeFile(dir.filePath("open/folder/login"));
    ASSERT_EQ(::chmod(open, 0777) | ::symlink("../secrets", open + "/link"), 0);
    {
        const std::jthread stranger([&](const std::stop_token &stop) {
            // The exchange is atomic, so open/folder is at each moment either the real folder or
            // the link to secrets, and never missing.
            while (!stop.stop_requested())
                ::renameat2(AT_FDCWD, open + "/folder", AT_FDCWD, open + "/link", RENAME_EXCHANGE);
        });
        // Either outcome of a call is fine, so the results are dropped. What counts is that login
        // in secrets has one name and no note afterwards.
        for (int i = 0; i < 5'000; ++i) {
            (void)addName(dir.filePath("open/folder/login"), QString::number(i));
            (void)setNote(dir.filePath("open/folder/login"), "note");
        }
    }
    struct stat status;
    ASSERT_EQ(::stat(login, &status), 0);
    EXPECT_EQ(status.st_nlink, 1U);
    EXPECT_EQ(noteOf(dir.filePath("secrets/login")), "");
}

TEST_F(FolderHandleTest, WhatMovesIntoAFolderGetsTheRightsOfWhatIsMadeThere)
{
    const auto makeJob = [&](const QByteArray &name) {
        ASSERT_EQ(::mkdir(path(name), 0770), 0);
        writeFile(m_dir.filePath(name + "/page"));
        ASSERT_EQ(::chmod(path(name + "/page"), 0660), 0);
    };
    const auto rightsOf = [&](const QByteArray &name) {
        char list[1024];
        struct stat status;
        EXPECT_EQ(::stat(path(name), &status), 0);
        // Without a list this gives -1, which becomes an empty text, so that plain modes can be
        // compared in the same way.
        const ssize_t size = ::getxattr(path(name), "system.posix_acl_access", list, sizeof list);
        return std::tuple(status.st_mode, status.st_gid, QByteArray(list, std::max<ssize_t>(0, size)));
    };
    const mode_t usualMask = ::umask(S_IWOTH); // As the server does.
    makeFolder("team", 02770, 0, 4242);
    for (const QByteArray name : {"plain", "with list"}) {
        if (name == "with list")
            lendFolder("team", ACL_READ | ACL_WRITE | ACL_EXECUTE, "system.posix_acl_default");
        // The job made inside team shows what the kernel gives there, and the one outside must get
        // the same from inheritRights(), with group and list. The test itself moves nothing, so
        // both are compared where they were made.
        const QByteArray there = "team/" + name;
        makeJob(there);
        makeJob(name);
        inheritRights(m_dir.filePath(name), m_dir.filePath("team/new"));
        EXPECT_EQ(rightsOf(name), rightsOf(there)) << name.data();
        EXPECT_EQ(rightsOf(name + "/page"), rightsOf(there + "/page")) << name.data();
    }
    ::umask(usualMask);
}

TEST_F(FolderHandleTest, ThePathOfAnOpenFolderHoldsAmongSeparateFiles)
{
    runWithSeparateFiles([&] {
        // The number of an open file means something only in its own table. A path that went
        // through the table of another thread would find something else there, or nothing.
        const FolderHandle folder(QFile::encodeName(m_dir.path()));
        EXPECT_EQ(QFile::symLinkTarget(QFile::decodeName(pathOfOpen(folder.number()))), m_dir.path());
    });
    const ThreadShortage shortage;
    bool isDone = false;
    // Even when no thread can be had, the work must be done by the time the call returns.
    runWithSeparateFiles([&] { isDone = true; });
    EXPECT_TRUE(isDone);
}

// A handler would write into a file of the work that has the number of another thread's.
TEST_F(FolderHandleTest, NoSignalIsHandledAmongSeparateFiles)
{
    sigset_t blocked;
    // Without a new set the call changes nothing and only reads the mask of the thread that does
    // the work.
    runWithSeparateFiles([&] { ::pthread_sigmask(SIG_BLOCK, nullptr, &blocked); });
    EXPECT_TRUE(sigismember(&blocked, SIGTERM));
}
