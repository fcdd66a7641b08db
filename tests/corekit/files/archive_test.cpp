#include "corekit/files/archive.h"
#include "corekit/files/file_handler.h"

#include <gtest/gtest.h>

#include <QDir>
#include <QFile>
#include <QProcess>
#include <QTemporaryDir>

using namespace ZECore;

namespace {

void writeTo(const QString &path, const QByteArray &content)
{
    QDir().mkpath(QFileInfo(path).path());
    QFile file(path);
    ASSERT_TRUE(file.open(QIODevice::WriteOnly));
    file.write(content);
}

} // namespace

TEST(ZipHelper, WhatIsPackedComesOutAgain)
{
    QTemporaryDir dir;
    const QString job = dir.filePath("Prospekt für Köln"), archive = dir.filePath("a.zip");
    writeTo(job + "/Seite 1.pdf", QByteArray(100'000, 'a'));
    writeTo(job + "/Bilder/ä.tif", "b");
    for (const QString &password : {QString(), QStringLiteral("geheim")}) {
        SCOPED_TRACE(qPrintable(password));
        ASSERT_TRUE(ZipHelper::compressItem(job, archive, password));
        EXPECT_EQ(QProcess::execute("7z", {"t", "-bso0", "-p" + password, archive}), 0);
        const QString out = dir.filePath("out" + password);
        QDir().mkpath(out);
        EXPECT_EQ(ZipHelper::extractFiles(archive, out, "falsch"), password.isEmpty());
        FileHandler::cleanupFolder(out);
        ASSERT_TRUE(ZipHelper::extractFiles(archive, out, password));
        EXPECT_EQ(FileHandler::getFileList(out),
                  FileHandler::getFileList(dir.path()).filter("Prospekt").filter(QRegularExpression("^Pro")));
    }
}

TEST(ZipHelper, AnArchiveThatReachesOutsideIsRefusedWhole)
{
    QTemporaryDir dir;
    const QString script = R"(
import zipfile, sys
def make(path, names, link=False):
    with zipfile.ZipFile(path, "w") as z:
        z.writestr("good.txt", "good")
        for n in names:
            i = zipfile.ZipInfo(n)
            if link: i.create_system = 3; i.external_attr = 0o120777 << 16
            z.writestr(i, "/etc/passwd")
d = sys.argv[1]
make(d + "/up.zip", ["../evil.txt"]); make(d + "/root.zip", ["/tmp/evil.txt"]); make(d + "/link.zip", ["link"], True)
make(d + "/back.zip", ["..\\evil.txt"]); make(d + "/many.zip", [str(i) for i in range(50)])
)";
    ASSERT_EQ(QProcess::execute("python3", {"-c", script, dir.path()}), 0);
    const QString out = dir.filePath("a/b");
    QDir().mkpath(out);
    for (const char *name : {"up.zip", "root.zip", "link.zip", "back.zip"})
        EXPECT_FALSE(ZipHelper::extractFiles(dir.filePath(name), out)) << name;
    EXPECT_FALSE(ZipHelper::extractFiles(dir.filePath("many.zip"), out, {}, {.entries = 20}));
    EXPECT_FALSE(ZipHelper::extractFiles(dir.filePath("many.zip"), out, {}, {.bytes = 30}));
    EXPECT_TRUE(FileHandler::getFileList(dir.filePath("a")).isEmpty()) << "nothing is left behind";
}
