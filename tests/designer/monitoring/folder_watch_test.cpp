/*
 * Checks that a folder watch tells by its return value, and not through Qt's warnings, whether a
 * folder could be watched.
 */
#include "designer/monitoring/folder_watch.h"

#include <gtest/gtest.h>

#include <QDir>
#include <QTemporaryDir>

#include <unistd.h>

TEST(FolderWatch, WritesNoWarningAboutFoldersThatMayNotBeRead)
{
    if (::geteuid() == 0)
        GTEST_SKIP() << "root may read every folder";
    const QTemporaryDir folder;
    const QString closed = folder.filePath(QStringLiteral("closed"));
    const QString inside = closed + QStringLiteral("/inside");
    ASSERT_TRUE(QDir().mkpath(inside));
    // Execute without read lets a process pass through the folder but not list it, so inside stays
    // reachable.
    ASSERT_TRUE(QFile::setPermissions(closed, QFile::ExeOwner));

    // Static, because a message handler is a plain function pointer and its lambda cannot capture.
    static QStringList warnings;
    const QtMessageHandler usual =
        qInstallMessageHandler([](QtMsgType, const QMessageLogContext &, const QString &text) { warnings << text; });
    GuiLib::FolderWatch watch;
    EXPECT_FALSE(watch.watch(closed));
    EXPECT_TRUE(watch.watch(inside));
    qInstallMessageHandler(usual);
    EXPECT_TRUE(warnings.isEmpty()) << warnings.join(u'\n').toStdString();
    // Without these rights the temporary folder could not be emptied and deleted.
    QFile::setPermissions(closed, QFile::ReadOwner | QFile::WriteOwner | QFile::ExeOwner);
}
