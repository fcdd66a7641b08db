/*
 * Runs the file functions on real temporary folders and checks afterwards what lies on the disk.
 * The program defines renameat2, renameat and lstat itself, so that two thread-local variables can
 * make a call seem to fail. Other faults come from helpers that refuse system calls or limit space
 * and handles; where calls are refused, the work runs in a thread of its own. Tests that need a
 * real move between disks use the fixture with two volumes and are skipped where there is one
 * only. The list of leftovers is one object for the whole process, so a test that opens a record
 * for it also closes it.
 */
#include "corekit/base/lease.h"
#include "corekit/files/apple_double.h"
#include "corekit/files/extent.h"
#include "corekit/files/file_handler.h"
#include "corekit/files/folder_listing.h"
#include "corekit/files/job_name.h"
#include "corekit/files/leftovers.h"
#include "corekit/files/readable_names.h"
#include "corekit/files/tree_copy.h"
#include "platform/mounts.h"
#include "support/files.h"
#include "support/full_disk.h"
#include "support/handle_shortage.h"
#include "support/refused_calls.h"

#include <gtest/gtest.h>

#include <QDir>
#include <QFile>
#include <QScopeGuard>
#include <QTemporaryDir>

#include <csignal>
#include <fcntl.h>
#include <filesystem>
#include <fstream>
#include <sched.h>
#include <sys/mount.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <sys/xattr.h>
#include <thread>
#include <unistd.h>

using namespace ZECore;

namespace {

// Hidden names, broken links and pipes are listed too, so a forgotten partial file makes a
// comparison fail. The names are sorted, so they can be compared with a fixed list.
QStringList everythingIn(const QString &folder)
{
    return QDir(folder).entryList(QDir::AllEntries | QDir::Hidden | QDir::System | QDir::NoDotAndDotDot, QDir::Name);
}

// When set, renames of this thread are carried out, but fail with this error, as on a share that loses its answer.
thread_local int errorInsteadOfAnswer = 0;

// Only a rename that has succeeded is turned into a failure; one that really fails keeps its own
// errno. The error stays set until the test clears it, so a second attempt loses its answer as
// well.
int loseAnswer(long result)
{
    if (result != 0 || errorInsteadOfAnswer == 0)
        return int(result);
    errno = errorInsteadOfAnswer;
    return -1;
}

// When set, this thread's next look at a name fails with this error, as when the line to a share breaks for a moment.
thread_local int errorOfNextLook = 0;

// A rename within one volume copies nothing, so these tests would prove nothing there. The skip in
// SetUp() keeps the test body from running, also when one of the folders could not be made.
class TwoVolumes : public testing::Test
{
protected:
    void SetUp() override
    {
        struct stat here;
        struct stat there;
        if (::stat(QFile::encodeName(dir.path()), &here) != 0 || ::stat(QFile::encodeName(other.path()), &there) != 0 ||
            here.st_dev == there.st_dev)
            GTEST_SKIP() << "there is one volume only";
    }

    const QTemporaryDir dir;
    const QTemporaryDir other{"/dev/shm/corekit-XXXXXX"};
};

} // namespace

// These take the place of the functions of the system's library.
int renameat2(int folder, const char *name, int newFolder, const char *newName, unsigned flags) noexcept
{
    // The system call is made directly, as a call of renameat2() would end up here again.
    return loseAnswer(::syscall(SYS_renameat2, folder, name, newFolder, newName, flags));
}

int renameat(int folder, const char *name, int newFolder, const char *newName) noexcept
{
    return loseAnswer(::syscall(SYS_renameat, folder, name, newFolder, newName));
}

int lstat(const char *path, struct stat *status) noexcept
{
    // This asks the same as the real lstat() without coming back to this function.
    if (errorOfNextLook == 0)
        return ::fstatat(AT_FDCWD, path, status, AT_SYMLINK_NOFOLLOW);
    // The error is cleared as it is reported, so one look fails and the next gets the true answer.
    errno = std::exchange(errorOfNextLook, 0);
    return -1;
}

TEST(JobName, APrefixIsKnownByItsCheckCharacter)
{
    const QString prefix = JobName::prefixFor(4711);
    const QString name = JobName::make(prefix, "_" + JobName::prefixFor(1) + "_a/b.pdf");
    // Two underscores enclose the new prefix and the third stands in place of the slash. An old
    // prefix that had been kept would bring more of them.
    EXPECT_EQ(name.count('_'), 3) << "the old prefix is gone, the slash is no slash";
    EXPECT_EQ(JobName::getPrefix(name), prefix);
    QString changed = name;
    // One character within the prefix becomes another one, whatever it was before, so the check
    // character no longer fits.
    changed[3] = changed[3] == '0' ? '1' : '0';
    for (const QString &other :
         {QString("_draft_v2.pdf"), QString("_example_v2.pdf"), QString("a.pdf"), changed, '_' + prefix + '_'})
        EXPECT_TRUE(JobName::getPrefix(other).isEmpty()) << qPrintable(other);
    // Each of the 300 letters takes two bytes in UTF-8, so 600 bytes have to shrink. A file name
    // may have 255 bytes, and the companion's name is longer than the file's own, so the limit is
    // checked on the companion.
    const QString longName = JobName::make(prefix, QString(300, QChar(0xe4)) + ".pdf");
    EXPECT_LE(AppleDouble::companionOf(longName).toUtf8().size(), 255);
    EXPECT_TRUE(longName.endsWith(".pdf"));
}

TEST(JobName, AChangedNameMayMeetOthersAsLongAsItIsInTheNewOne)
{
    // The changed form of "a:b" is "a_b". It is enough that a name contains it: another suffix, a
    // second suffix or words in front do no harm.
    for (const char *name : {"a_b.pdf", "a_b.eps", "a_b.pdf.zip", "Proof a_b.pdf"})
        EXPECT_TRUE(JobName::isChanged(name, "a:b.pdf")) << name;
    EXPECT_FALSE(JobName::isChanged("report.zip", "a:b.pdf"));
    // A name that needed no change is not a changed one, even if both are equal.
    EXPECT_FALSE(JobName::isChanged("a_b.pdf", "a_b.pdf"));
}

TEST(JobName, AVersionDoesNotLookLikeAnotherNumber)
{
    // The number goes before the last dot only. Where the name in front of it ends with a digit, a
    // "v" comes between, as "page 12.pdf" would be another page and "Order 523" another order.
    EXPECT_EQ(JobName::withVersion("cover.tar.gz", 2), "cover.tar2.gz");
    EXPECT_EQ(JobName::withVersion("page 1.pdf", 2), "page 1v2.pdf");
    EXPECT_EQ(JobName::withVersion("Order 52", 3), "Order 52v3");
}

// Asked, never tried: a fault here would cost the machine.
TEST(FileHandler, WhatLeadsToTooMuchIsNotRemovable)
{
    // Refused are relative paths, the root, what climbs by "..", and folders directly below the
    // root, with or without a slash at the end. "/tmp/a/../.." shows that the number of parts
    // alone does not decide.
    for (const char *path :
         {"", "/", ".", "job", "//", "/..", "/../..", "/tmp/..", "/tmp/a/../..", "/tmp/./..", "/etc", "/home/", "../a/b"})
        EXPECT_FALSE(FileHandler::isRemovable(path)) << path;
    EXPECT_TRUE(FileHandler::isRemovable("/tmp/a"));
    // Dots within a name are harmless; only a part that is exactly ".." climbs.
    EXPECT_TRUE(FileHandler::isRemovable("/data/jobs/..a/b..pdf"));
}

TEST(FileHandler, ALinkIsRemovedAndNotWhatItLeadsTo)
{
    QTemporaryDir dir;
    QDir(dir.path()).mkpath("job/inner");
    QDir(dir.path()).mkpath("outside/kept");
    // The link lies inside the folder that is removed and leads out of it. A removal that followed
    // it would empty the folder outside.
    ASSERT_TRUE(QFile::link(dir.filePath("outside"), dir.filePath("job/link")));
    EXPECT_TRUE(FileHandler::remove(dir.filePath("job")));
    EXPECT_FALSE(QFile::exists(dir.filePath("job")));
    EXPECT_TRUE(QFile::exists(dir.filePath("outside/kept")));
}

TEST(FileHandler, TheTrashTakesTheLongestNames)
{
    const QTemporaryDir folder;
    const QByteArray home = qgetenv("HOME");
    const QByteArray userData = qgetenv("XDG_DATA_HOME");
    // The environment belongs to the whole process, so later tests would otherwise use a home
    // folder that is gone.
    const auto restore = qScopeGuard([&] {
        qputenv("HOME", home);
        qputenv("XDG_DATA_HOME", userData);
    });
    qputenv("HOME", folder.path().toUtf8());
    qputenv("XDG_DATA_HOME", folder.path().toUtf8());
    // The name has 9 + 240 + 4 = 253 bytes, as each "ü" takes two. That fits into 255, but the
    // trash also keeps a file of the same name with ".trashinfo" added, which would not fit, so
    // the name has to be shortened.
    const QString path = folder.filePath("_0000017_" + QString(120, QChar(0xfc)) + ".pdf");
    writeFile(path);
    EXPECT_TRUE(FileHandler::moveToRecycleBin(path));
    const QStringList trashed = QDir(folder.filePath("Trash/files")).entryList(QDir::Files);
    ASSERT_EQ(trashed.size(), 1);
    // Both the prefix and the suffix survive, so what is cut out comes from between them.
    EXPECT_TRUE(trashed.first().startsWith(QString::fromUtf8("_0000017_üü")) && trashed.first().endsWith("ü.pdf"));
}

// Otherwise a folder to which somebody has added something would seem to be as it was, and be removed.
TEST(Extent, AFolderThatCannotBeOpenedNowHasNone)
{
    const QTemporaryDir dir;
    writeFile(dir.filePath("job/a.pdf"));
    const HandleShortage shortage;
    // The result has to be empty, not an extent of zero, which would look like that of an empty
    // folder.
    EXPECT_FALSE(Extent::of(QFile::encodeName(dir.filePath("job"))));
}

// One to "/" in a hot folder would keep the server reading the whole disk.
TEST(Extent, ALinkToAFolderCountsNothingThatIsThere)
{
    const QTemporaryDir dir;
    writeFile(dir.filePath("job/a.pdf"), "12345");
    ASSERT_TRUE(QFile::link("job", dir.filePath("link")) && QFile::link("job/a.pdf", dir.filePath("a.pdf")));
    const auto sizeOf = [&](const char *name) { return Extent::of(QFile::encodeName(dir.filePath(name)))->bytes; };
    EXPECT_EQ(sizeOf("job"), 5);
    // A link to a file counts with the 5 bytes of the file, unlike the link to a folder below.
    EXPECT_EQ(sizeOf("a.pdf"), 5);
    EXPECT_EQ(sizeOf("link"), 0);
}

TEST(FileHandler, AFileReplacesAnotherLinkToItself)
{
    QTemporaryDir dir;
    writeFile(dir.filePath("job"));
    // Both names now belong to one file. For these, rename() reports success and does nothing, so
    // the old name would stay if replace() relied on it alone.
    ASSERT_EQ(::link(QFile::encodeName(dir.filePath("job")), QFile::encodeName(dir.filePath("delivered"))), 0);
    EXPECT_TRUE(FileHandler::replace(dir.filePath("job"), dir.filePath("delivered")));
    EXPECT_EQ(everythingIn(dir.path()), QStringList{"delivered"});
}

// A share that is asked twice finds the file missing, or its new name taken.
TEST(FileHandler, AFileIsMovedAlsoWhenOnlyTheAnswerIsLost)
{
    const QTemporaryDir dir;
    const QString from = dir.filePath("a");
    const QString to = dir.filePath("b");
    for (const int error : {EIO, ENOENT, EEXIST}) {
        for (const bool replaces : {false, true}) {
            writeFile(from, "new");
            if (replaces)
                writeFile(to, "old");
            // From here a rename is carried out and then reported as failed. Neither the result
            // nor the error tells the truth, so success can only be found by looking at the names
            // on the disk.
            errorInsteadOfAnswer = error;
            EXPECT_TRUE(replaces ? FileHandler::replace(from, to) : FileHandler::rename(from, to)) << error;
            errorInsteadOfAnswer = 0;
            EXPECT_EQ(everythingIn(dir.path()), QStringList{"b"});
            EXPECT_EQ(contentOf(to), "new");
            // The next round begins without a target again, as rename() would refuse a name that
            // is taken.
            QFile::remove(to);
        }
    }
}

TEST(FileHandler, AFileIsReplacedAlsoWhenItsShareDoesNotAnswerForAMoment)
{
    const QTemporaryDir dir;
    writeFile(dir.filePath("a"), "new");
    writeFile(dir.filePath("b"), "old");
    errorOfNextLook = EHOSTDOWN;
    EXPECT_TRUE(FileHandler::replace(dir.filePath("a"), dir.filePath("b")));
    // The error has been used up, so replace() really met it. Without this check the test would
    // also pass if no look had taken place.
    EXPECT_EQ(errorOfNextLook, 0);
    EXPECT_EQ(contentOf(dir.filePath("b")), "new");
    // An earlier job folder has been set aside.
    writeFile(dir.filePath("pages/1"), "new");
    errorOfNextLook = EHOSTDOWN;
    // Here the target does not exist, and a failed look must not be taken for a name that is in
    // use.
    EXPECT_TRUE(FileHandler::replace(dir.filePath("pages"), dir.filePath("free")));
    EXPECT_EQ(contentOf(dir.filePath("free/1")), "new");
}

TEST_F(TwoVolumes, AFileKeepsItsNameUntilItsSuccessorHasComeFromAnotherVolume)
{
    const QString job = dir.filePath("job");
    writeFile(job, "old");
    writeFile(other.filePath("changed"), "new");
    // The round with the broken line comes first: it must leave both files as they were, so the
    // second round can use them again.
    for (const bool lineHolds : {false, true}) {
        QByteArray meanwhile;
        // The observer is called while the copy is under way and looks at the target at that
        // moment. Its return value decides whether the copy goes on; false breaks it off.
        const CopyObserver observer([&](qint64) {
            meanwhile = contentOf(job);
            return lineHolds;
        });
        EXPECT_EQ(FileHandler::replace(other.filePath("changed"), job), lineHolds);
        EXPECT_EQ(meanwhile, "old");
        EXPECT_EQ(contentOf(job), lineHolds ? "new" : "old");
        // The new content has to lie under another name until it is complete. That name must be
        // gone in both rounds, after success and after failure.
        EXPECT_EQ(everythingIn(dir.path()), QStringList{"job"});
        EXPECT_EQ(everythingIn(other.path()).isEmpty(), lineHolds);
    }
}

TEST(FileHandler, FoldersAreCopiedWithNamesOfAnyEncoding)
{
    QTemporaryDir dir;
    QDir(dir.path()).mkpath("job/inner");
    // The byte 0xe4 alone is not valid UTF-8, and such a name does not survive the way through a
    // QString. So the path is put together from bytes and opened with fopen().
    const QByteArray odd = QFile::encodeName(dir.filePath("job/inner/")) + "\xe4.tif";
    FILE *file = ::fopen(odd, "w");
    ASSERT_TRUE(file);
    ::fputs("content", file);
    ::fclose(file);
    ASSERT_TRUE(FileHandler::copy(dir.filePath("job"), dir.filePath("copy")));
    EXPECT_EQ(FileHandler::getByteCount(dir.filePath("copy")), 7);
    EXPECT_FALSE(FileHandler::copy(dir.filePath("job"), dir.filePath("copy"))) << "nothing is replaced";
    // The refused second copy has left nothing behind under a temporary name.
    EXPECT_EQ(everythingIn(dir.path()), (QStringList{"copy", "job"}));
    EXPECT_TRUE(FileHandler::cleanupFolder(dir.path()));
}

TEST_F(TwoVolumes, AFolderIsMovedToAnotherVolumeWhole)
{
    writeFile(dir.filePath("job/a/.b"), "content");
    ASSERT_TRUE(QFile::link("a/.b", dir.filePath("job/link")));
    const QString there = other.filePath("job");
    const QString back = dir.filePath("back");
    EXPECT_TRUE(FileHandler::rename(dir.filePath("job"), there));
    EXPECT_EQ(everythingIn(dir.path()), QStringList());
    EXPECT_EQ(everythingIn(other.path()), QStringList{"job"});
    // Qt resolves a relative target from the folder of the link. That it now leads into the new
    // place shows that the link was copied as a link and still leads to its own tree.
    EXPECT_EQ(QFile::symLinkTarget(there + "/link"), there + "/a/.b");
    writeFile(back, "other");
    EXPECT_FALSE(FileHandler::rename(there, back));
    writeFile(dir.filePath(".hidden"), "kept");
    // A hidden file also counts as a name that is taken; rename() replaces neither of the two.
    EXPECT_FALSE(FileHandler::rename(there, dir.filePath(".hidden")));
    EXPECT_EQ(everythingIn(dir.path()), (QStringList{".hidden", "back"}));
    EXPECT_EQ(FileHandler::getFileList(there), QStringList{"a/.b"});
}

TEST_F(TwoVolumes, WhatIsStillWrittenStaysWhereItIs)
{
    const QStringList files{"a", "b"};
    const auto writeAll = [&](const QByteArray &content) {
        for (const QString &file : files)
            writeFile(dir.filePath("job/" + file), content);
    };
    writeAll("begun");
    // The second call rewrites both files when the first has been copied already, so its copy is
    // out of date. The move has to notice this before it removes the source, or the last words
    // written would be lost.
    const CopyObserver writer([&, copied = 0](qint64) mutable {
        if (++copied == files.size()) // The first one is copied already.
            writeAll("begun and done");
        return true;
    });
    EXPECT_FALSE(FileHandler::rename(dir.filePath("job"), other.filePath("job")));
    EXPECT_EQ(everythingIn(other.path()), QStringList());
    for (const QString &file : files)
        EXPECT_EQ(contentOf(dir.filePath("job/" + file)), "begun and done");
}

TEST_F(TwoVolumes, ACopyThatABrokenLineKeepsFromBeingTakenBackGoesLater)
{
    const QString copy = other.filePath("job");
    writeFile(dir.filePath("a.pdf"));
    // Of a link only the folder is flushed, and that is where the line breaks.
    ASSERT_TRUE(QFile::link(dir.filePath("a.pdf"), dir.filePath("job")));
    Leftovers &leftovers = Leftovers::instance();
    std::thread([&] {
        // The failed flush makes the move fail, and the refused removal keeps it from taking its
        // copy back. The refusals are set in a thread of their own, so that settle() below can
        // remove files again.
        refuseCalls({{SYS_fsync, EIO}, {SYS_unlinkat, EIO}});
        EXPECT_FALSE(FileHandler::rename(dir.filePath("job"), copy));
    }).join();
    ASSERT_TRUE(QFile::exists(copy));
    // The failed move has noted its copy as a leftover, and this call tries the removal once more.
    leftovers.settle(copy);
    EXPECT_FALSE(QFile::exists(copy));
    EXPECT_TRUE(QFile::exists(dir.filePath("job")));
}

TEST_F(TwoVolumes, ACopyIsTakenBackOnlyWhenTheFileIsSurelyWhereItWas)
{
    const QString job = dir.filePath("job");
    // It is written under this name from the beginning.
    const QString copy = other.filePath('.' + QString(32, 'c') + ".part");
    // EACCES is a clear no: the source is still there, so the copy goes. After EHOSTDOWN nobody
    // knows whether the source still has its name, so the copy stays, as it may be the only one.
    // The move then counts as done, and the source is noted as a leftover.
    const struct
    {
        int error;
        bool isMoved;
    } cases[] = {{EACCES, false}, {EHOSTDOWN, true}};
    for (const auto &each : cases) {
        writeFile(job, "content");
        std::thread([&] {
            refuseNewNames(each.error);
            EXPECT_EQ(FileHandler::rename(job, copy), each.isMoved) << each.error;
        }).join();
        EXPECT_EQ(QFile::exists(copy), each.isMoved) << each.error;
        EXPECT_EQ(Leftovers::instance().contains(job), each.isMoved) << "its folder would take it as a new job";
    }
    // The file of the last round still lies under this name. rename() replaces it only because it
    // is noted as a leftover, and the note has to go with it, or the job that has come back would
    // be removed later.
    EXPECT_TRUE(FileHandler::rename(copy, job)) << "what was left there gives way";
    EXPECT_FALSE(Leftovers::instance().contains(job));
    EXPECT_EQ(contentOf(job), "content");
}

TEST(FileHandler, WhatABrokenLineHasLeftGivesWayToTheNextFile)
{
    QTemporaryDir dir;
    const QString job = dir.filePath("job");
    const QString taken = dir.filePath("taken");
    writeFile(job, "content");
    writeFile(taken);
    // Without this note the rename below would be refused, as the name is taken.
    Leftovers::instance().add(taken);
    EXPECT_TRUE(FileHandler::rename(job, taken));
    EXPECT_FALSE(Leftovers::instance().contains(taken)) << "the next minute would remove the job";
    EXPECT_EQ(contentOf(taken), "content");
}

TEST(FileHandler, WhatABrokenLineHasLeftIsRemovedAlsoByTheNextServer)
{
    QTemporaryDir dir;
    Leftovers &leftovers = Leftovers::instance();
    // The record lies in the temporary folder, but the list of leftovers outlives the test. The
    // lease closes the record even when an ASSERT leaves early.
    const Lease closesRecord([&] { leftovers.openRecord({}); });
    // A note may say what the leftover looked like, and then only a file that still matches is
    // removed. The empty "a.pdf" goes; "b.pdf" has content by now and stays. "c.pdf" has the 14
    // bytes that were noted, but another time, and stays too. The first note says nothing of the
    // kind, and there the file goes although it has content.
    const struct
    {
        const char *name;
        const char *content;
        std::optional<Extent> copied;
        bool stays;
    } cases[] = {{".0123456789abcdef0123456789abcdef.part", "half", {}, false},
                 {".0000017.part", "a job's copy", emptyItem, true},
                 {"a.pdf", "", emptyItem, false},
                 {"b.pdf", "written since", emptyItem, true},
                 {"c.pdf", "copied by hand", Extent{.content = 14, .entries = 1, .written = emptyItem.written}, true}};
    leftovers.openRecord(dir.filePath("record"));
    for (const auto &each : cases)
        leftovers.add(dir.filePath(each.name), each.copied);
    const QString taken = dir.filePath("taken for a rename.pdf");
    {
        // The note lasts as long as the lease. Copying the record in between gives the state that
        // a server leaves behind if it is killed during the rename.
        const Lease note = leftovers.noteTarget(taken);
        ASSERT_TRUE(QFile::copy(dir.filePath("record"), dir.filePath("record of a killed server")));
    }
    for (const auto &each : cases)
        leftovers.forget(dir.filePath(each.name));

    for (const auto &each : cases)
        writeFile(dir.filePath(each.name), each.content);
    writeFile(taken, {});
    // Opening the copied record plays the start of the next server.
    leftovers.openRecord(dir.filePath("record of a killed server"));
    leftovers.settle(taken);
    EXPECT_FALSE(QFile::exists(taken));
    for (const auto &each : cases) {
        leftovers.settle(dir.filePath(each.name));
        EXPECT_EQ(QFile::exists(dir.filePath(each.name)), each.stays) << each.name;
    }
}

// A hot folder would make an empty job of it.
TEST(FileHandler, AnEmptyFileThatHeldANameGoesAlsoWhenTheJobHasGoneOnUnderAnother)
{
    const QTemporaryDir dir;
    const QString job = dir.filePath("a.pdf");
    const QString held = dir.filePath("_0000017_a.pdf");
    for (const bool isRenamedLate : {false, true}) {
        writeFile(job);
        std::thread([&] {
            // The file system knows no rename that refuses to replace, so an empty file holds the
            // new name first. Then the real rename fails, and so does the removal of the empty
            // file, which leaves the move halfway.
            refuseCalls({{SYS_renameat2, EINVAL}, {SYS_renameat, EIO}, {SYS_unlinkat, EIO}});
            EXPECT_EQ(moveOverLeftover(job, held), platform::MoveResult::FailedHalfway);
        }).join();
        ASSERT_TRUE(QFile::exists(held));
        // The rename comes to its end after all, either onto the held name or onto another. In the
        // first case the job itself lies there and must stay; in the second the empty file is left
        // and has to go.
        std::filesystem::rename(job.toStdString(), (isRenamedLate ? held : dir.filePath("_000002E_a.pdf")).toStdString());
        Leftovers::instance().settle(held);
        EXPECT_EQ(QFile::exists(held), isRenamedLate);
    }
}

// It is the job, if the server was killed just after the rename on a share.
TEST(FileHandler, ALinkIsNotTakenForAnEmptyLeftover)
{
    const QTemporaryDir dir;
    const QString link = dir.filePath("link");
    for (const QString &target : {dir.path(), dir.filePath("missing")}) {
        ASSERT_TRUE(QFile::link(target, link));
        Leftovers::instance().add(link, emptyItem);
        Leftovers::instance().settle(link);
        // That the removal succeeds shows that the link was still there. It also frees the name
        // for the next target, which is missing, where the first one is a folder.
        EXPECT_TRUE(QFile::remove(link)) << target;
    }
}

TEST(FileHandler, TheNextServerRemovesWhatAKilledOneHadCopied)
{
    const QTemporaryDir dir;
    const QString from = dir.filePath("a.pdf");
    const QString killed = dir.filePath("record of a killed server");
    writeFile(from, "content");
    Leftovers &leftovers = Leftovers::instance();
    const Lease closesRecord([&] { leftovers.openRecord({}); });
    leftovers.openRecord(dir.filePath("record"));
    QString half;
    // The partial file has a name made up by the copy, so it is looked up while it exists. The
    // record is saved at the same moment, and the result is false in either case, which breaks the
    // copy off.
    const CopyObserver observer([&](qint64) {
        half = dir.filePath(QDir(dir.path()).entryList({".*.part"}, QDir::Files | QDir::Hidden).value(0));
        return QFile::copy(dir.filePath("record"), killed) && false;
    });
    EXPECT_FALSE(FileHandler::copy(from, dir.filePath("b.pdf")));
    // The copy that broke off has cleaned up after itself. A killed one could not have done so, so
    // its first three bytes are put back by hand.
    writeFile(half, "con");
    leftovers.openRecord(killed);
    leftovers.settle(half);
    // The pattern fits "a.pdf", "b.pdf" and partial files alike, so only the source may be left.
    EXPECT_EQ(QDir(dir.path()).entryList({"*.p*"}, QDir::Files | QDir::Hidden), QStringList{"a.pdf"});
}

TEST(FileHandler, ARecordThatAFullDiskCutsOffCostsNobodyAFolder)
{
    QTemporaryDir dir;
    Leftovers &leftovers = Leftovers::instance();
    const Lease closesRecord([&] { leftovers.openRecord({}); });
    const QString folder = dir.filePath("in/");
    writeFile(folder + "a.pdf");
    leftovers.openRecord(dir.filePath("record"));
    {
        // A file can now grow only to the length of the folder's path. A line of the record that
        // begins with the path is cut off right after "in/", and what is left reads like a note
        // about the folder itself.
        const FullDisk disk(rlim_t(folder.size()));
        leftovers.add(folder + ".0123456789abcdef0123456789abcdef.part");
    }
    leftovers.openRecord(dir.filePath("record"));
    leftovers.settle(folder);
    EXPECT_TRUE(QFile::exists(folder + "a.pdf"));
}

TEST(FileHandler, AnEarlierVersionInThePlaceOfALeftoverStays)
{
    QTemporaryDir dir;
    const QString file = dir.filePath("a.pdf");
    writeFile(file, "earlier");
    // The note speaks of 100 bytes and the file has 7, so it is not what was left there.
    Leftovers::instance().add(file, Extent{.content = 100, .entries = 1, .written = emptyItem.written});
    Leftovers::instance().settle(file);
    EXPECT_TRUE(QFile::exists(file));
}

TEST(FileHandler, AnEmptyFileOfABrokenLineIsNotForgottenWhileItsFolderIsAway)
{
    QTemporaryDir dir;
    const QString file = dir.filePath("out/a.pdf");
    writeFile(file, {});
    Leftovers::instance().add(file, emptyItem);
    ASSERT_TRUE(QDir(dir.path()).rename("out", "away"));
    // The file cannot be found now, but that does not mean it is gone. The note has to survive
    // this call, or the second one below would have nothing to remove.
    Leftovers::instance().settle(file);
    ASSERT_TRUE(QDir(dir.path()).rename("away", "out"));
    Leftovers::instance().settle(file);
    EXPECT_FALSE(QFile::exists(file));
}

TEST(FileHandler, AFailedCopyLeavesNothing)
{
    QTemporaryDir dir;
    writeFile(dir.filePath("job/small"), "x");
    writeFile(dir.filePath("job/large"), QByteArray(500'000, 'x'));
    {
        // The small file fits and the large one does not, so the copy fails when part of it may
        // already be there.
        const FullDisk disk(100'000);
        EXPECT_FALSE(FileHandler::copy(dir.filePath("job"), dir.filePath("copy")));
    }
    EXPECT_FALSE(FileHandler::copy(dir.filePath("job"), dir.filePath("job/copy"))) << "into itself";
    ASSERT_EQ(::mkfifo(QFile::encodeName(dir.filePath("job/pipe")), 0600), 0);
    EXPECT_FALSE(FileHandler::copy(dir.filePath("job"), dir.filePath("copy"))) << "a pipe would never end";
    EXPECT_EQ(everythingIn(dir.path()), QStringList{"job"});
    // The source still has its two files and the pipe, and no "copy" from the attempt to copy it
    // into itself.
    EXPECT_EQ(everythingIn(dir.filePath("job")).size(), 3);
}

// Disks that keep whole seconds only give the same time to many files.
TEST(FileHandler, OnlyTheSameContentCountsAsACopy)
{
    const QTemporaryDir dir;
    const QString job = dir.filePath("job");
    const QString copy = dir.filePath("copy");
    writeFile(job + "/page", "1");
    writeFile(job + "/font", "");
    writeFile(job + "/.DS_Store", "a window");
    writeFile(job + "/._page", "no colour");
    ASSERT_TRUE(FileHandler::copy(job, copy));
    writeFile(copy + "/.DS_Store", "another window");
    writeFile(copy + "/._page", "a colour");
    // The companion of "page" now differs, which does not matter as "page" has content of its own.
    EXPECT_TRUE(FileHandler::isCopyOf(copy + "/page", job + "/page") && FileHandler::isCopyOf(copy + "/font", job + "/font"));
    // "font" is empty, so what it holds can only be in its companion. There a difference counts.
    writeFile(copy + "/._font", "another font");
    EXPECT_FALSE(FileHandler::isCopyOf(copy + "/font", job + "/font"));
    ASSERT_TRUE(QFile::remove(copy + "/._font"));
    EXPECT_TRUE(FileHandler::isCopyOf(copy, job));
    // A file or folder is no copy of itself: whoever removed the "copy" would lose the only one.
    EXPECT_FALSE(FileHandler::isCopyOf(job, job) || FileHandler::isCopyOf(dir.filePath("nothing"), job));
    const QDateTime written = QFileInfo(job + "/page").lastModified();
    QFile page(copy + "/page");
    // The new content is as long as the old. It must be flushed before the time is set back, as a
    // later write would change the time again. Then length and time are equal, and only reading
    // the content shows the difference.
    ASSERT_TRUE(page.open(QIODevice::ReadWrite) && page.write("2") == 1 && page.flush());
    ASSERT_TRUE(page.setFileTime(written, QFileDevice::FileModificationTime));
    EXPECT_FALSE(FileHandler::isCopyOf(copy, job) || FileHandler::isCopyOf(copy + "/page", job + "/page"));
}

TEST(FileHandler, WhatCannotBeReadToItsEndIsNotFetched)
{
    const QTemporaryDir dir;
    // This file can be opened, but reading from its beginning fails. The failure must not be taken
    // for the end of an empty file.
    EXPECT_FALSE(FileHandler::fetch("/proc/self/mem", dir.filePath("copy")));
    EXPECT_FALSE(FileHandler::fetch(dir.filePath("missing"), dir.filePath("copy")));
}

TEST(FileHandler, WhatAKilledCopyHasLeftCanBeRemoved)
{
    QTemporaryDir dir;
    writeFile(dir.filePath("job/small"), "x");
    writeFile(dir.filePath("job/large"), QByteArray(500'000, 'x'));
    // EXPECT_EXIT runs this in a child process, so neither the limits nor the signal reach the
    // other tests.
    const auto copyUntilKilled = [&] {
        const rlimit noCore{0, 0};
        ::setrlimit(RLIMIT_CORE, &noCore);
        const rlimit limit{100'000, 100'000};
        ::setrlimit(RLIMIT_FSIZE, &limit);
        // The default action kills the process as soon as a file exceeds 100,000 bytes. If the
        // signal were ignored, the write would merely fail and the copy could clean up.
        std::signal(SIGXFSZ, SIG_DFL);
        (void)FileHandler::copy(dir.filePath("job"), dir.filePath("copy"));
    };
    EXPECT_EXIT(copyUntilKilled(), testing::KilledBySignal(SIGXFSZ), "");
    // Beside the job lies the unfinished copy, which removeUnfinished() has to tell from the job.
    EXPECT_EQ(everythingIn(dir.path()).size(), 2);
    FileHandler::removeUnfinished(dir.path());
    EXPECT_EQ(everythingIn(dir.path()), QStringList{"job"});
    EXPECT_EQ(everythingIn(dir.filePath("job")).size(), 2);
}

TEST(FileHandler, ATreeMayHaveMoreLevelsThanTheProcessHandles)
{
    QTemporaryDir dir;
    ASSERT_TRUE(QDir().mkdir(dir.filePath("top")));
    int folder = ::open(QFile::encodeName(dir.filePath("top")), O_PATH);
    // The path grows by 6 characters a level to about 9000, more than the 4096 that a system call
    // accepts. So each level is made from the handle of the one above.
    for (int level = 0; level < 1500; ++level) {
        ASSERT_EQ(::mkdirat(folder, "inner", 0700), 0);
        const int inner = ::openat(folder, "inner", O_PATH);
        // fchmod() refuses handles opened with O_PATH, hence the way by ".". Each second folder
        // loses its write permission, but only after its inner folder has been made, and remove()
        // has to cope with that.
        ASSERT_EQ(::fchmodat(folder, ".", level % 2 ? 0700 : 0500, 0), 0);
        ::close(std::exchange(folder, inner));
    }
    ::close(folder);
    rlimit usual{};
    ASSERT_EQ(::getrlimit(RLIMIT_NOFILE, &usual), 0);
    // 300 handles are far fewer than the 1500 levels, so the removal cannot keep one open for
    // each. The hard limit stays as it is, so that the usual value can be set again.
    const rlimit few{300, usual.rlim_max};
    ::setrlimit(RLIMIT_NOFILE, &few);
    EXPECT_TRUE(FileHandler::remove(dir.filePath("top")));
    ::setrlimit(RLIMIT_NOFILE, &usual);
    EXPECT_EQ(everythingIn(dir.path()), QStringList());
}

TEST(TreeCopy, ColleaguesMayUseTheCopy)
{
    const QTemporaryDir dir;
    const auto rightsOf = [&](const char *name) {
        struct stat status = {};
        return ::stat(QFile::encodeName(dir.filePath(name)), &status) == 0 ? status.st_mode & ACCESSPERMS : 0;
    };
    const uid_t us = ::geteuid();
    const uid_t stranger = us + 1;
    // With this umask the group may write: 0644 becomes 0664. A write-protected file stays
    // protected, and our own private file stays private. A stranger's private file is opened to
    // the group, as the copy belongs to us and no longer to its owner.
    const struct
    {
        uid_t owner;
        mode_t source;
        mode_t copy;
    } files[] = {{us, 0644, 0664}, {us, 0444, 0444}, {us, 0600, 0600}, {stranger, 0600, 0660}};
    // The umask belongs to the whole process and is put back at the end.
    const mode_t usual = ::umask(S_IWOTH);
    for (const auto &[owner, source, copy] : files) {
        writeFile(dir.filePath("job/file"));
        ::chmod(QFile::encodeName(dir.filePath("job/file")), source);
        ::chmod(QFile::encodeName(dir.filePath("job")), 0755);
        if (::chown(QFile::encodeName(dir.filePath("job/file")), owner, gid_t(-1)) != 0)
            continue; // Only root may give a file away.
        EXPECT_TRUE(TreeCopy().copy(dir.filePath("job"), dir.filePath("copy")));
        EXPECT_EQ(rightsOf("copy"), mode_t(0775));
        EXPECT_EQ(rightsOf("copy/file"), copy);
        EXPECT_TRUE(FileHandler::remove(dir.filePath("job")) && FileHandler::remove(dir.filePath("copy")));
    }
    ::umask(usual);
}

TEST(TreeCopy, AProtectedFileKeepsItsAttributes)
{
    const QTemporaryDir dir;
    const auto path = [&](const char *name) { return QFile::encodeName(dir.filePath(name)); };
    writeFile(dir.filePath("font"));
    writeFile(dir.filePath("plain"));
    if (::setxattr(path("font"), "user.fork", "data", 4, 0) != 0)
        GTEST_SKIP() << "This disk keeps no attributes.";
    ::chmod(path("font"), 0444);
    ::chmod(path("plain"), 0444);
    std::thread([&] {
        // Root may otherwise write to protected files, which would hide a wrong order: attributes
        // can only be set on the copy as long as it may be written.
        obeyFilePermissions();
        EXPECT_TRUE(TreeCopy().copy(path("font"), path("copied font")));
        refuseCalls({{SYS_fchmod, EPERM}}); // As some shares do.
        EXPECT_TRUE(TreeCopy().copy(path("plain"), path("copied plain")));
    }).join();
    // With no buffer given, the call returns the length of the value, here the 4 bytes of "data".
    EXPECT_EQ(::getxattr(path("copied font"), "user.fork", nullptr, 0), 4);
    // The copy of "plain" is protected as well, although fchmod() was refused.
    for (const char *name : {"copied font", "copied plain"})
        EXPECT_FALSE(QFile::permissions(dir.filePath(name)) & QFile::WriteOwner) << name;
}

// A program that starts has to close what was open here, and waits for a share that has fallen silent.
TEST(TreeCopy, ProgramsThatStartGetNoOpenFilesOnShares)
{
    const QTemporaryDir dir;
    const QString share = dir.filePath("share");
    QDir().mkdir(share);
    // The mounts are separated from those of the system first, so that the one made here is seen
    // nowhere else. The ramfs plays the share.
    if (::unshare(CLONE_NEWNS) != 0 || ::mount(nullptr, "/", nullptr, MS_REC | MS_PRIVATE, nullptr) != 0 ||
        ::mount("share", QFile::encodeName(share), "ramfs", 0, nullptr) != 0)
        GTEST_SKIP() << "This user may not mount file systems.";
    // The guard is made after the temporary folder and so runs before the folder is removed.
    // MNT_DETACH works even if something there is still in use.
    const auto unmount = qScopeGuard([&] { ::umount2(QFile::encodeName(share), MNT_DETACH); });
    if (platform::mountOf(share, platform::MountsAsOf::Now).isLocal)
        GTEST_SKIP() << "An earlier test of this process has opened the list of mounts.";
    writeFile(dir.filePath("job/a.pdf"), "job");
    QStringList openFiles;
    // The list is taken in the middle of the copy, when its files are open.
    const CopyObserver observer([&](qint64) {
        for (const QFileInfo &file : QDir("/proc/self/fd").entryInfoList(QDir::Files | QDir::Dirs | QDir::System))
            openFiles << file.symLinkTarget();
        return true;
    });
    EXPECT_TRUE(TreeCopy().copy(dir.filePath("job"), share + "/job"));
    // Without this check the next one would also pass if the observer had never been called.
    EXPECT_FALSE(openFiles.isEmpty());
    EXPECT_EQ(openFiles.filter(share + '/'), QStringList());
    EXPECT_EQ(contentOf(share + "/job/a.pdf"), "job");
}

// Whoever sends a folder keeps a hand on it.
TEST(TreeCopy, AFolderThatIsExchangedForALinkWhileItIsCopiedLeadsNowhere)
{
    QTemporaryDir dir;
    // There are two files because their order is not known: whichever is copied first, the other
    // is read after the exchange.
    for (const char *name : {"login", "other"}) {
        writeFile(dir.filePath(QString("job/d/") + name), "harmless");
        writeFile(dir.filePath(QString("secrets/") + name), "secret");
    }
    const CopyObserver sender([&](qint64) {
        // The first call renames the folder and puts the link in its place; later ones fail
        // because "job/e" exists. The copy has to stay with the folder it has opened, as its path
        // now leads to the secrets.
        if (QDir().rename(dir.filePath("job/d"), dir.filePath("job/e")))
            QFile::link(dir.filePath("secrets"), dir.filePath("job/d"));
        return true;
    });
    EXPECT_TRUE(TreeCopy().copy(dir.filePath("job"), dir.filePath("copy")));
    EXPECT_EQ(contentOf(dir.filePath("copy/d/login")), "harmless");
    EXPECT_EQ(contentOf(dir.filePath("copy/d/other")), "harmless");
}

TEST(TreeCopy, OfTheLinksOfOthersOnlyThoseAreCopiedThatLeadDown)
{
    if (::geteuid() != 0)
        GTEST_SKIP() << "Only root can make a link that belongs to another user.";
    constexpr uid_t stranger = 65534;
    // Inside a folder, our own links are copied wherever they lead. A link that leads down is
    // refused when it is copied alone, even if it is ours: it may come from a stranger's folder,
    // copied earlier. The other two cannot have come that way, as they are not copied from
    // strangers, so they are our own.
    for (const auto &[target, isCopied] : {std::pair("Versions/Current", true), {"../secrets", false}, {"/etc/shadow", false}}) {
        QTemporaryDir dir;
        const QString link = dir.filePath("job/link");
        ASSERT_TRUE(QDir(dir.path()).mkdir("job") && QFile::link(target, link));
        EXPECT_TRUE(TreeCopy().copy(dir.filePath("job"), dir.filePath("ours"))) << target;
        // The folder may be a copy of theirs.
        EXPECT_EQ(TreeCopy().copy(link, dir.filePath("ours alone")), !isCopied) << target;
        // lchown() changes the owner of the link, not of what it leads to.
        ASSERT_EQ(::lchown(QFile::encodeName(link), stranger, stranger), 0);
        EXPECT_EQ(TreeCopy().copy(dir.filePath("job"), dir.filePath("theirs")), isCopied) << target;
        EXPECT_FALSE(TreeCopy().copy(link, dir.filePath("alone"))) << target;
    }
}

// File servers hold one on what their clients have open, and give it back when they are asked to.
TEST(TreeCopy, AFileWhoseLeaseIsGivenBackIsCopied)
{
    QTemporaryDir dir;
    writeFile(dir.filePath("job"), "content");
    // SIGURG is ignored by default, so the kernel's request to give the lease back does no harm
    // here.
    const int leased = ::open(QFile::encodeName(dir.filePath("job")), O_RDONLY | O_CLOEXEC);
    // SIGIO would end this program.
    ASSERT_EQ(::fcntl(leased, F_SETSIG, SIGURG) | ::fcntl(leased, F_SETLEASE, F_WRLCK), 0);
    // As soon as somebody else opens the file, F_GETLEASE no longer reports the write lease, and
    // closing the handle gives it back. The stop token ends the loop if nobody ever opens the
    // file.
    const std::jthread fileServer([&](const std::stop_token &stop) {
        while (!stop.stop_requested() && ::fcntl(leased, F_GETLEASE) == F_WRLCK)
            std::this_thread::yield();
        ::close(leased);
    });
    EXPECT_TRUE(TreeCopy().copy(dir.filePath("job"), dir.filePath("copy")));
}

TEST(TreeCopy, AFileThatEndsEarlyIsNotTakenForWhole)
{
    QTemporaryDir dir;
    constexpr qint64 size = 20 << 20;
    writeFile(dir.filePath("job"), QByteArray(size, 'x'));
    // After each step the source is cut to what has been copied so far, so the next read finds the
    // end long before the 20 MiB.
    const CopyObserver brokenLine([&](qint64 bytes) { return QFile::resize(dir.filePath("job"), bytes); });
    // Some file systems copy all at once.
    const bool isWhole = TreeCopy().copy(dir.filePath("job"), dir.filePath("copy"));
    // A file that does not exist has the size 0 as well, so after a failure nothing may be left
    // there.
    EXPECT_EQ(QFileInfo(dir.filePath("copy")).size(), isWhole ? size : 0);
}

// People change the disk that the message names, and jobs wait for the one to which they are to go.
TEST(TreeCopy, ItIsKnownWhichDiskHasErrors)
{
    QTemporaryDir dir;
    writeFile(dir.filePath("job"));
    for (const auto &[call, file] : {std::pair(SYS_read, "job"), std::pair(SYS_write, "copy")}) {
        std::thread([&] {
            // Cloning and copying within the kernel are refused, so the copy falls back on read()
            // and write(). Only these tell which side failed: an error of copy_file_range() may
            // come from either disk.
            refuseCalls({{SYS_ioctl, ENOTTY}, {SYS_copy_file_range, EIO}, {call, EIO}});
            TreeCopy copy;
            EXPECT_FALSE(copy.copy(dir.filePath("job"), dir.filePath("copy")));
            EXPECT_TRUE(copy.problem().contains(dir.filePath(file))) << copy.problem();
            EXPECT_EQ(copy.hasTargetOrShareFailed(), call == SYS_write);
        }).join();
    }
}

TEST(TreeCopy, WhatIsLargerThanTheDiskIsRefusedAtOnce)
{
    QTemporaryDir dir;
    writeFile(dir.filePath("job/small"));
    // Each file takes two thirds of the free space: with 90 GB free, 60 each and 120 together. One
    // alone would fit, so the sizes have to be added up before the copy begins. The files are only
    // resized and take hardly any space themselves.
    const quint64 free = FileHandler::getFreeSpace(dir.path()).value();
    for (const char *name : {"job/a", "job/b"}) {
        QFile large(dir.filePath(name));
        ASSERT_TRUE(large.open(QIODevice::WriteOnly) && large.resize(qint64(free / 3 * 2)));
    }
    // Should the check be missing, this keeps the test from filling the disk.
    const FullDisk limit(1 << 20);
    TreeCopy copy;
    EXPECT_FALSE(copy.copy(dir.filePath("job"), dir.filePath("copy")));
    EXPECT_EQ(copy.error(), ENOSPC) << copy.problem().toStdString();
}

TEST(FileHandler, FilesWithNamesOfAnyEncodingCount)
{
    QTemporaryDir dir;
    QFile file;
    ASSERT_TRUE(
        file.open(::fopen(QFile::encodeName(dir.filePath("caf")) + "\xE9", "w"), QIODevice::WriteOnly, QFile::AutoCloseHandle));
    file.close();
    EXPECT_EQ(FileHandler::getFileCount(dir.path()), 1);
    EXPECT_TRUE(FileHandler::cleanupFolder(dir.path()));
    EXPECT_EQ(FileHandler::getFileCount(dir.path()), 0);
    // The cleanup has emptied the folder but left the folder itself.
    EXPECT_TRUE(FileHandler::isReachable(dir.path()));
    EXPECT_FALSE(FileHandler::isReachable(dir.filePath("missing")));
}

// The QDir of Qt 6.8 breaks off at such a name.
TEST(FolderListing, NamesThatAreNotUtf8HideNoOthers)
{
    const QTemporaryDir dir;
    const std::string cafe = dir.path().toStdString() + "/caf\xE9 ";
    // With nine such names some are likely to come before the good ones when the folder is read,
    // where breaking off would hide the rest.
    for (int number = 0; number < 9; ++number) // They may lie in any order.
        std::ofstream(cafe + std::to_string(number));
    writeFile(dir.filePath("a.pdf"));
    writeFile(dir.filePath(".hidden"));
    ASSERT_TRUE(QDir(dir.path()).mkdir("jobs") && QDir(dir.path()).mkdir(".old") && QFile::link("nowhere", dir.filePath("lost")));
    EXPECT_EQ(namesIn(dir.path(), Names::OfAll), QStringList({".hidden", ".old", "a.pdf", "jobs", "lost"}));
    // The link leads nowhere and is neither a file nor a folder, so it appears only in the list of
    // everything above.
    EXPECT_EQ(namesIn(dir.path(), Names::OfFilesAndFolders), QStringList({".hidden", ".old", "a.pdf", "jobs"}));
    EXPECT_EQ(namesIn(dir.path(), Names::OfVisible), QStringList({"a.pdf", "jobs"}));
    EXPECT_EQ(namesIn(dir.path(), Names::OfFolders), QStringList({".old", "jobs"}));
    EXPECT_EQ(namesIn(dir.path(), Names::OfVisibleFolders), QStringList{"jobs"});
    EXPECT_TRUE(FileHandler::cleanupFolder(dir.path())); // QTemporaryDir can't.
}

// Scripts would not see the others, and lose them.
TEST(ReadableNames, AreGivenAlsoOnShares)
{
    const QTemporaryDir dir;
    // The three names say "café" in Latin-1, in the old encoding of the Mac and in UTF-8. Made
    // readable, they would all be the same.
    for (const char *name : {"/caf\xE9", "/caf\x8E", "/caf\xC3\xA9"})
        std::ofstream(dir.path().toStdString() + name);
    std::thread([&] {
        refuseCalls({{SYS_renameat2, EINVAL}}); // Network file systems know no renames that never replace.
        EXPECT_TRUE(makeNamesReadable(dir.path()));
    }).join();
    // None has replaced another, even without the help of the file system: the later ones have got
    // a number.
    EXPECT_EQ(everythingIn(dir.path()), QStringList({"café", "café-2", "café-3"}));
}
