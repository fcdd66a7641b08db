#include "corekit/files/archive.h"
#include "corekit/files/file_handler.h"
#include "corekit/files/unpacking.h"

#include <gtest/gtest.h>

#include <QDir>
#include <QFile>
#include <QProcess>
#include <QTemporaryDir>

#include <cstdio>
#include <sys/stat.h>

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
        EXPECT_EQ(isProtected(ArchiveFormat::Zip, archive), !password.isEmpty());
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

TEST(ZipHelper, NamesOfOtherSystemsAreRead)
{
    QTemporaryDir dir;
    const QString script = R"(
import zipfile, sys
with zipfile.ZipFile(sys.argv[1], "w") as z:
    z.writestr("folder/", "")
    z.writestr(zipfile.ZipInfo("m?ller.pdf"), "x")
data = open(sys.argv[1], "rb").read().replace(b"m?ller", b"m\x81ller")
open(sys.argv[1], "wb").write(data)
)";
    ASSERT_EQ(QProcess::execute("python3", {"-c", script, dir.filePath("a.zip")}), 0);
    QDir().mkpath(dir.filePath("out"));
    ASSERT_TRUE(ZipHelper::extractFiles(dir.filePath("a.zip"), dir.filePath("out")));
    EXPECT_EQ(FileHandler::getFileList(dir.filePath("out")), QStringList{u"müller.pdf"_qs});
    writeTo(dir.filePath("taken/müller.pdf"), "mine");
    EXPECT_FALSE(ZipHelper::extractFiles(dir.filePath("a.zip"), dir.filePath("taken")));
    EXPECT_EQ(QDir(dir.filePath("taken")).entryList(QDir::AllEntries | QDir::Hidden | QDir::NoDotAndDotDot),
              QStringList{u"müller.pdf"_qs});
}

TEST(ZipHelper, WhatCannotBePackedWholeGivesNoArchive)
{
    QTemporaryDir dir;
    const QByteArray odd = QFile::encodeName(dir.filePath("job/")) + "caf\xE9";
    QDir().mkpath(dir.filePath("job"));
    std::fclose(std::fopen(odd, "w"));
    ASSERT_TRUE(ZipHelper::compressFolderContents(dir.filePath("job"), dir.filePath("a.zip")));
    QDir().mkpath(dir.filePath("out"));
    ASSERT_TRUE(ZipHelper::extractFiles(dir.filePath("a.zip"), dir.filePath("out")));
    EXPECT_EQ(FileHandler::getFileCount(dir.filePath("out")), 1) << "no name is passed over";
    ASSERT_EQ(::mkfifo(QFile::encodeName(dir.filePath("job/pipe")), 0600), 0);
    EXPECT_FALSE(ZipHelper::compressItem(dir.filePath("job"), dir.filePath("b.zip")));
    EXPECT_EQ(QDir(dir.path()).entryList(QDir::Files | QDir::Hidden), QStringList{"a.zip"});
    FileHandler::cleanupFolder(dir.path());
}

// Two archives with one stored file each, "a/b.txt" and "../b.txt".
TEST(RarHelper, UnpacksWithTheSameChecks)
{
    QTemporaryDir dir;
    const QByteArray start = "526172211a0700cf907300000d00000000000000", end = "74657874c43d7b00400700";
    writeTo(dir.filePath("good.rar"),
            QByteArray::fromHex(start + "24f07400802700040000000400000003c7a78b3b0050a25814300700a4810000612f622e747874" + end));
    writeTo(
        dir.filePath("bad.rar"),
        QByteArray::fromHex(start + "60e97400802800040000000400000003c7a78b3b0050a25814300800a48100002e2e2f622e747874" + end));
    const QString out = dir.filePath("out");
    QDir().mkpath(out);
    EXPECT_TRUE(RarHelper::extractFiles(dir.filePath("good.rar"), out));
    EXPECT_FALSE(RarHelper::extractFiles(dir.filePath("bad.rar"), out));
    EXPECT_FALSE(ZipHelper::extractFiles(dir.filePath("good.rar"), out));
    EXPECT_EQ(FileHandler::getFileList(out), QStringList{"a/b.txt"});
}

TEST(AppleDouble, CompanionsTravelInTheirOwnFolder)
{
    QTemporaryDir dir;
    writeTo(dir.filePath("job/a.pdf"), "a");
    writeTo(dir.filePath("job/._a.pdf"), "resources");
    writeTo(dir.filePath("._job"), "own");
    const QString assembled = dir.filePath("assembled");
    ASSERT_TRUE(AppleDouble::assemble__MACOSXFolder(dir.filePath("job"), assembled));
    EXPECT_EQ(FileHandler::getFileList(assembled), (QStringList{"__MACOSX/._job", "__MACOSX/job/._a.pdf", "job/a.pdf"}));
    ASSERT_TRUE(AppleDouble::dismantle__MACOSXFolder(assembled));
    EXPECT_EQ(FileHandler::getFileList(assembled), (QStringList{"._job", "job/._a.pdf", "job/a.pdf"}));
}
