#include "server/processing/active_flow.h"
#include "server/support/flow_maker.h"
#include "support/files.h"

#include <gtest/gtest.h>

#include <QFile>
#include <QTemporaryDir>

using namespace ZECore;

TEST(Applications, OneThatRunsIsNotLaunchedOnceMore)
{
    const QTemporaryDir root;
    const QString program = root.filePath("watcher");
    writeFile(program, "#!/bin/sh\nsleep 60\n");
    QFile::setPermissions(program, QFile::ReadOwner | QFile::ExeOwner);
    FlowMaker maker("1", "Flow");
    setFields(maker.element("Application", "RIP"), {{"KnownApp", "Yes"}, {"LaunchApp", "Yes"}, {"Path", program}});
    ActiveFlow active{.flow = maker.flow().freeze()};
    addApplications(active);
    addApplications(active);
    const QList<ProcessRef> running = SystemProcess::find("watcher", root.path());
    EXPECT_EQ(running.size(), 1);
    for (const ProcessRef &process : running)
        EXPECT_TRUE(SystemProcess::killGroup(process));
}
