/*
 * Starts the real program twice, each time with one sample package, and counts the flow files in
 * the server's folder. The first process goes on running. The second must end with exit code 0
 * while its package raises the count from 1 to 2.
 */
#include "designer/shell/road.h"
#include "support/wait.h"

#include <QDir>
#include <QScopeGuard>

namespace {

qsizetype flowsOfServer()
{
    return QDir(companyFolder() + u"/Nevaro Server/flows"_s).entryList({u"Flow_*.xml"_s}).size();
}

} // namespace

TEST_F(Road, TheProgramStartsItsServerAndImportsThePackagesOfAFirstAndASecondStart)
{
    const QDir programs(QCoreApplication::applicationDirPath());
    const QFileInfoList packages = QDir(programs.filePath(u"samples/flows"_s)).entryInfoList({u"*.sflow"_s});
    ASSERT_GE(packages.size(), 2);

    QProcess designer;
    designer.setProcessChannelMode(QProcess::ForwardedChannels);
    designer.start(programs.filePath(u"Nevaro"_s), {packages[0].filePath()});
    // Runs also when an ASSERT leaves the test early, so no designer process is left behind.
    const auto end = qScopeGuard([&] {
        designer.kill();
        designer.waitForFinished();
    });
    ASSERT_TRUE(waitFor([] { return flowsOfServer() == 1; }));

    EXPECT_EQ(QProcess::execute(programs.filePath(u"Nevaro"_s), {packages[1].filePath()}), 0);
    EXPECT_TRUE(waitFor([] { return flowsOfServer() == 2; }));
    EXPECT_EQ(designer.state(), QProcess::Running);
}
