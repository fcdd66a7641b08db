#include "corekit/files/job_name.h"
#include "server/watch/submit_hierarchy.h"
#include "server/watch/watch_folder_manager.h"
#include "support/files.h"
#include "support/wait.h"

#include <gtest/gtest.h>

#include <QDir>
#include <QFile>
#include <QFileInfo>
#include <QTemporaryDir>

using namespace ZECore;

namespace {

// Takes files as the server does: they get another name.
class Taker : public Observer
{
public:
    bool update(BasicWatchFolder &, FolderEvent event, const QString &path) override
    {
        if (event == FolderEvent::Found) {
            ++taken;
            QFile::rename(path, QFileInfo(path).path() + "/.taken" + QString::number(taken));
        }
        return true;
    }
    std::atomic<int> taken{0};
};

class WatchFolders : public testing::Test
{
protected:
    void drop(const QString &name) const { writeFile(root_.filePath(name), {}); }

    QTemporaryDir root_;
    const std::shared_ptr<Taker> taker_ = std::make_shared<Taker>();
};

// As the listing of a share that no longer answers.
class HangingFolder : public WatchFolder
{
public:
    HangingFolder(const QString &path, std::atomic<bool> &answers) : WatchFolder(path, 1), answers_(answers) {}

protected:
    bool takes(const QString &, bool) const override
    {
        answers_.wait(false);
        return true;
    }

private:
    std::atomic<bool> &answers_;
};

} // namespace

TEST_F(WatchFolders, TakeOneFileAfterTheOtherUnderTheSameName)
{
    const auto rest = BasicWatchFolder::checkSizeThenMovePeriod();
    BasicWatchFolder::setCheckSizeThenMovePeriod(0);
    WatchFolder folder(root_.path(), 1);
    folder.addObserver(taker_);
    folder.start();
    for (int number = 1; number <= 3; ++number) {
        drop("a.pdf");
        folder.scan();
        EXPECT_EQ(taker_->taken, number);
    }
    BasicWatchFolder::setCheckSizeThenMovePeriod(int(rest.count()));
}

TEST_F(WatchFolders, WaitForFilesThatOnlyLookLikeJobs)
{
    WatchFolder folder(root_.path(), 1);
    folder.addObserver(taker_);
    folder.start();
    drop('_' + JobName::prefixFor(5) + "_still being copied.pdf");
    folder.scan();
    EXPECT_EQ(taker_->taken, 0);
}

TEST_F(WatchFolders, LeaveJobsInFoldersBelowAlone)
{
    SubmitHierarchy folder(root_.path(), FlowObject(), 1, 1);
    folder.addObserver(taker_);
    folder.start();
    ASSERT_TRUE(QDir(root_.path()).mkpath("one/two"));
    EXPECT_TRUE(folder.takeArrival(root_.filePath("one/a.pdf")));
    EXPECT_FALSE(folder.takeArrival(root_.filePath("one/two/a.pdf")));
}

TEST_F(WatchFolders, GoOnWhileAllFoldersOfAShareHang)
{
    std::atomic<bool> answers = false;
    WatchFolderManager manager;
    std::vector<std::shared_ptr<WatchFolder>> folders;
    for (int number = 0; number < 12; ++number) {
        const QString path = root_.filePath("share" + QString::number(number));
        ASSERT_TRUE(QDir().mkpath(path));
        drop(QFileInfo(path).fileName() + "/a.pdf");
        folders.push_back(std::make_shared<HangingFolder>(path, answers));
    }
    for (const auto &folder : folders) {
        manager.registerWatchFolder(folder);
        folder->start();
    }
    ASSERT_TRUE(QDir().mkpath(root_.filePath("here")));
    const auto here = std::make_shared<WatchFolder>(root_.filePath("here"), 1);
    here->addObserver(taker_);
    manager.registerWatchFolder(here);
    here->start();
    drop("here/a.pdf");
    EXPECT_TRUE(waitFor([&] { return taker_->taken == 1; }, std::chrono::seconds(40)));
    answers = true;
    answers.notify_all();
    manager.stop();
}
