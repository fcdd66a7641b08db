/*
 * Checks how Application elements launch their program and how the results of several applications
 * are traced back to the jobs they came from. The first test starts real shell scripts and calls
 * addApplications() twice to see whether a second process appears. The other one only prepares
 * folders and files, adds applications and folders to an ActiveFlow, and asks the resulting output
 * folder for the originals.
 */
#include "corekit/files/job_name.h"
#include "server/processing/active_flow.h"
#include "server/settings/ostrel_settings.h"
#include "server/support/flow_maker.h"
#include "support/files.h"
#include "support/wait.h"

#include <gtest/gtest.h>

#include <QFile>
#include <QTemporaryDir>

#include <csignal>

using namespace ZECore;
using namespace std::chrono_literals;

TEST(Applications, OneThatRunsIsNotLaunchedOnceMore)
{
    const QTemporaryDir root;
    const QString program = root.filePath("watcher");
    const QString launches = root.filePath("launches");
    // The shell waits for its child, is replaced by it, or exits and leaves it in the background.
    // In the last two cases no process called "watcher" remains, although the launched work still
    // runs.
    for (const QByteArray work : {"sleep 60", "exec sleep 60", "sleep 60 &"}) {
        SCOPED_TRACE(work.constData());
        writeFile(launches, {});
        // The script adds one line with its process id per launch, so the number of line ends is
        // the number of launches.
        writeFile(program, "#!/bin/sh\necho $$ >>'" + launches.toUtf8() + "'\n" + work + '\n');
        QFile::setPermissions(program, QFile::ReadOwner | QFile::WriteOwner | QFile::ExeOwner);
        FlowMaker maker("1", "Flow");
        setFields(maker.element("Application", "RIP"), {{"KnownApp", "Yes"}, {"LaunchApp", "Yes"}, {"Path", program}});
        ActiveFlow active{.flow = maker.flow().freeze()};
        addApplications(active);
        // The line end comes last, so the id is complete when it is parsed.
        ASSERT_TRUE(waitFor([&] { return contentOf(launches).endsWith('\n'); }));
        const qint64 process = contentOf(launches).trimmed().toLongLong();
        // True once the script has given way to sleep. With plain "sleep 60" the shell stays, so
        // that case does not wait for it.
        const auto hasBegun = [&] { return SystemProcess::find("watcher", root.path()).isEmpty(); };
        EXPECT_TRUE(work == "sleep 60" || waitFor(hasBegun));
        addApplications(active);
        EXPECT_FALSE(waitFor([&] { return contentOf(launches).count('\n') > 1; }, 200ms));
        // A negative id addresses a process group. This needs the script to lead its own group,
        // and it also reaches a sleep whose shell has gone.
        EXPECT_EQ(::kill(-pid_t(process), SIGKILL), 0);
        // Signal 0 sends nothing and just tells whether the group still exists.
        EXPECT_TRUE(waitFor([&] { return ::kill(-pid_t(process), 0) != 0; })) << "the next one would be taken for it";
    }
}

TEST(Applications, TheJobsOfEachAreFoundForResultsInAFolderThatTheyShare)
{
    const QTemporaryDir root;
    FlowMaker maker("1", "Flow");
    const FlowObject results = maker.folder("Results", root.filePath("results"));
    setFields(results, {{"ScanEvery", "3600"}}); // from when it was a hot folder
    maker.connect(results, maker.folder("Out", root.filePath("out")));
    QStringList jobs;
    for (int i = 1; i <= 2; ++i) {
        const QString name = "hot" + QString::number(i);
        const FlowObject application = maker.element("Application", name);
        setFields(application, {{"Cleanup", "Yes"}});
        maker.connect(maker.folder(name, root.filePath(name)), application, "NoOp");
        maker.connect(application, results, "NoOp");
        jobs.append(root.filePath(name + "/_" + JobName::prefixFor(i) + "_a.ps"));
        writeFile(jobs.last());
    }
    const OstrelSettings settings;
    ActiveFlow active{.flow = maker.flow().freeze(), .settings = &settings};
    addApplications(active);
    addFolders(active);
    // The cast gives null for any other kind of folder, so the type is checked before use.
    const auto folder = std::dynamic_pointer_cast<GAOutputFolder>(active.runnables.back());
    ASSERT_TRUE(folder);
    // The 3600 seconds set above must have no effect on a folder that takes results.
    EXPECT_EQ(folder->scan(), std::chrono::seconds(settings.values()->scanInputSeconds));
    for (const QString &job : jobs) {
        const QString jobId = JobName::getPrefix(QFileInfo(job).fileName());
        // Both applications deliver to the same folder, yet the id from the file name must lead to
        // the one file in the right hot folder.
        EXPECT_EQ(folder->originalsOf(jobId).files, QStringList(job));
    }
}
