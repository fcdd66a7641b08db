/*
 * Packs and unpacks real archives in temporary folders and compares what comes out with what went
 * in, down to names and passwords. Foreign archives come from Python's zipfile, from 7z or from
 * encoded text in the tests, and show names, methods and damage that other programs bring. Several
 * refusals are checked twice: by the result, and by the target folder, which must hold nothing new
 * afterwards. Targets are created first, and emptied before they are used again, because a name
 * that is already taken makes ZIP extraction fail.
 */
#include "corekit/files/apple_double.h"
#include "corekit/files/archive.h"
#include "corekit/files/file_handler.h"
#include "support/disk_shortage.h"
#include "support/files.h"
#include "support/refused_calls.h"

#include <gtest/gtest.h>

#include <QDir>
#include <QFile>
#include <QProcess>
#include <QTemporaryDir>

#include <cstdio>
#include <filesystem>
#include <sys/stat.h>
#include <thread>

using namespace Qt::StringLiterals;
using namespace ZECore;

TEST(ZipHelper, WhatIsPackedComesOutAgain)
{
    QTemporaryDir dir;
    const QString job = dir.filePath("Prospekt für Köln");
    const QString archive = dir.filePath("a.zip");
    writeFile(job + "/Seite 1.pdf", QByteArray(100'000, 'a'));
    writeFile(job + "/Bilder/ä.tif", "b");
    for (const QString &password : {QString(), u"geheim"_s}) {
        SCOPED_TRACE(qPrintable(password));
        ASSERT_TRUE(ZipHelper::compressItem(job, archive, {.password = password}));
        // A foreign program tests the archive too; a mistake made alike in packing and unpacking
        // would otherwise pass.
        EXPECT_EQ(QProcess::execute("7z", {"t", "-bso0", "-p" + password, archive}), 0);
        const QString out = dir.filePath("out" + password);
        QDir().mkpath(out);
        EXPECT_EQ(ZipHelper::isProtected(archive), !password.isEmpty());
        // A password that is not needed does no harm: the wrong one fails only for the protected
        // archive.
        EXPECT_EQ(ZipHelper::extractFiles(archive, out, "falsch").isDone, password.isEmpty());
        FileHandler::cleanupFolder(out);
        ASSERT_TRUE(ZipHelper::extractFiles(archive, out, password));
        // The expected list is taken from the source. Only paths beginning with Pro count, which
        // drops the same files below the out folders.
        EXPECT_EQ(FileHandler::getFileList(out),
                  FileHandler::getFileList(dir.path()).filter("Prospekt").filter(QRegularExpression("^Pro")));
    }
}

TEST(ZipHelper, AnArchiveThatReachesOutsideIsRefusedWhole)
{
    QTemporaryDir dir;
    // Every archive starts with a harmless good.txt, so a refusal that came too late would leave
    // that file behind. In link.zip, system 3 and mode 0o120777 declare a Unix symbolic link, and
    // the content is its target.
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
    // The bytes are counted over all entries: 4 for good.txt and 11 for each of the others, so the
    // third of these brings the sum to 37, though none alone exceeds 30.
    EXPECT_FALSE(ZipHelper::extractFiles(dir.filePath("many.zip"), out, {}, {.bytes = 30}));
    // Looks from the parent of out, since ../evil.txt would land in a.
    EXPECT_TRUE(FileHandler::getFileList(dir.filePath("a")).isEmpty()) << "nothing is left behind";
}

TEST(ZipHelper, NamesOfOtherSystemsAreRead)
{
    QTemporaryDir dir;
    // zipfile itself would store such names as UTF-8, with a mark. So it writes an ASCII
    // placeholder, which is replaced in the finished file by one byte of the DOS code page, 0x81
    // for ü and 0xE1 for ß. The length is the same, so all offsets stay right.
    const QString script = R"(
import zipfile, sys
with zipfile.ZipFile(sys.argv[1], "w") as z:
    z.writestr("folder/", "")
    z.writestr(zipfile.ZipInfo("m?ller.pdf"), "x")
    z.writestr(zipfile.ZipInfo("Gru?"), "x")
data = open(sys.argv[1], "rb").read().replace(b"m?ller", b"m\x81ller").replace(b"Gru?", b"Gru\xe1")
open(sys.argv[1], "wb").write(data)
)";
    ASSERT_EQ(QProcess::execute("python3", {"-c", script, dir.filePath("a.zip")}), 0);
    QDir().mkpath(dir.filePath("out"));
    ASSERT_TRUE(ZipHelper::extractFiles(dir.filePath("a.zip"), dir.filePath("out")));
    EXPECT_EQ(FileHandler::getFileList(dir.filePath("out")), (QStringList{u"Gruß"_qs, u"müller.pdf"_qs}));
    // One name in the way refuses the whole archive: neither folder nor Gruß may appear, nor,
    // hence the Hidden filter, a hidden leftover of the attempt.
    writeFile(dir.filePath("taken/müller.pdf"), "mine");
    EXPECT_FALSE(ZipHelper::extractFiles(dir.filePath("a.zip"), dir.filePath("taken")));
    EXPECT_EQ(QDir(dir.filePath("taken")).entryList(QDir::AllEntries | QDir::Hidden | QDir::NoDotAndDotDot),
              QStringList{u"müller.pdf"_qs});
}

TEST(ZipHelper, PasswordsOfBothWindowsCodePagesOpen)
{
    QTemporaryDir dir;
    // A ZIP password counts as bytes, and größe has different ones in each code page: ö is 0x94 in
    // 850 and 0xF6 in 1252. The caller gives the same text for both archives.
    for (const char *packed :
         {"UEsDBAoACQAAAAAAIVCDFtyMDQAAAAEAAAABAAAAYaPR0EGK86RPrtP3INpQSwcIgxbcjA0AAAABAAAAUEsBAh4DCgAJAAAAAAAhUIMW3IwNAA"
          "AAAQAAAAEAAAAAAAAAAAAAAKSBAAAAAGFQSwUGAAAAAAEAAQAvAAAAPAAAAAAA",
          "UEsDBAoACQAAAAAAIVCDFtyMDQAAAAEAAAABAAAAYUmDZw/xpFOVI71GImRQSwcIgxbcjA0AAAABAAAAUEsBAh4DCgAJAAAAAAAhUIMW3IwNAA"
          "AAAQAAAAEAAAAAAAAAAAAAAKSBAAAAAGFQSwUGAAAAAAEAAQAvAAAAPAAAAAAA"}) {
        writeFile(dir.filePath("a.zip"), QByteArray::fromBase64(packed));
        QDir().mkpath(dir.filePath("out"));
        EXPECT_TRUE(ZipHelper::extractFiles(dir.filePath("a.zip"), dir.filePath("out"), u"größe"_s));
        FileHandler::cleanupFolder(dir.filePath("out"));
    }
}

TEST(ZipHelper, NamesThatOnlyOtherSystemsCanHaveAreShortened)
{
    QTemporaryDir dir;
    writeFile(dir.filePath("a.txt"), "x");
    // 180 letters of two bytes and .pdf make 364 bytes in UTF-8, while Linux file systems usually
    // take 255. Windows counts 184 characters, which fit.
    const QString russian = QString(180, u'\u0436') + ".pdf";
    ASSERT_TRUE(ZipHelper::compressItem(dir.filePath("a.txt"), dir.filePath("a.zip"), {.innerName = russian}));
    QDir().mkpath(dir.filePath("out"));
    ASSERT_TRUE(ZipHelper::extractFiles(dir.filePath("a.zip"), dir.filePath("out")));
    const QString name = FileHandler::getFileList(dir.filePath("out")).value(0);
    EXPECT_TRUE(name.startsWith(russian.first(100)) && name.endsWith(".pdf")) << name;
}

TEST(ZipHelper, LargeFilesPackedByWindowsComeOut)
{
    QTemporaryDir dir;
    const QByteArray content = QByteArray("plates").repeated(1000);
    writeFile(dir.filePath("Köln/a.tif"), content);
    for (const QString &password : {QString(), u"geheim"_s}) {
        const QString archive = dir.filePath("a" + password + ".zip");
        // Windows uses Deflate64 for large files; here -mm forces it for one of 6000 bytes.
        QStringList arguments{"a", "-bso0", "-tzip", "-mm=Deflate64", archive, dir.filePath("Köln")};
        if (!password.isEmpty())
            arguments << "-p" + password;
        ASSERT_EQ(QProcess::execute("7z", arguments), 0);
        const QString out = dir.filePath("out" + password);
        QDir().mkpath(out);
        EXPECT_TRUE(ZipHelper::extractFiles(archive, out, password));
        EXPECT_EQ(contentOf(out + "/Köln/a.tif"), content);
    }
    // Windows writes the names in the code page of its console.
    writeFile(dir.filePath("M_ller.tif"), content);
    ASSERT_EQ(
        QProcess::execute("7z", {"a", "-bso0", "-tzip", "-mm=Deflate64", dir.filePath("b.zip"), dir.filePath("M_ller.tif")}), 0);
    // M_ller has as many bytes as its replacement, and both places of the name, before the content
    // and in the index, are replaced at once.
    writeFile(dir.filePath("b.zip"), contentOf(dir.filePath("b.zip")).replace("M_ller", "M\x81ller"));
    EXPECT_TRUE(ZipHelper::extractFiles(dir.filePath("b.zip"), dir.filePath("out")));
    EXPECT_EQ(contentOf(dir.filePath("out/Müller.tif")), content);
    QFile cut(dir.filePath("a.zip"));
    // The closing record of a ZIP without a comment has 22 bytes, so 30 take it off whole together
    // with the end of the index.
    ASSERT_TRUE(cut.resize(cut.size() - 30));
    QDir().mkpath(dir.filePath("cut"));
    EXPECT_FALSE(ZipHelper::extractFiles(cut.fileName(), dir.filePath("cut")));
}

// Their index states the places of entries behind 4 GB without the upper bits: as if the holes were not there.
TEST(ZipHelper, LargeArchivesPackedByMacsComeOut)
{
    QTemporaryDir dir;
    ASSERT_TRUE(QDir(dir.path()).mkpath("job/1"));
    writeFile(dir.filePath("job/2.pdf"), "x");
    ASSERT_TRUE(ZipHelper::compressItem(dir.filePath("job"), dir.filePath("a.zip")));
    QByteArray packed = contentOf(dir.filePath("a.zip"));
    QFile large(dir.filePath("large.zip"));
    ASSERT_TRUE(large.open(QIODevice::WriteOnly));
    // Each of the two folders gets a hole of 2 GB for its content. That is passed over, which takes no time.
    constexpr int upperByteOfSize = 21;
    // Needs the entries of job and job/1 to come first. After two rounds 2.pdf lies 4 GB further
    // back than the index says.
    for (int folder = 0; folder < 2; ++folder) {
        // A local header holds the packed size in bytes 18 to 21, lowest first. 0x80 in the last
        // makes it 2,147,483,648, exactly the hole of 2ll << 30 below.
        packed[upperByteOfSize] = char(0x80);
        const qsizetype next = packed.indexOf("PK\3\4", 1);
        large.write(packed.first(next));
        large.seek(large.pos() + (2ll << 30));
        packed.remove(0, next);
    }
    large.write(packed);
    large.close();
    QDir().mkpath(dir.filePath("out"));
    EXPECT_TRUE(ZipHelper::extractFiles(large.fileName(), dir.filePath("out")));
    EXPECT_EQ(FileHandler::getFileList(dir.filePath("out")), QStringList("job/2.pdf"));
}

TEST(ZipHelper, FilesWhoseNamesReadAlikeAreAllPacked)
{
    QTemporaryDir dir;
    ASSERT_TRUE(QDir(dir.path()).mkpath("job"));
    // 0xE4 alone is ä in Latin-1 and invalid in UTF-8; 0xC3 0xA4 is ä in UTF-8. Both are legal
    // names on Linux, but a QString cannot carry the first one faithfully, which is why fopen gets
    // raw bytes.
    for (const char *name : {"/job/\xE4.pdf", "/job/\xC3\xA4.pdf"}) {
        FILE *file = std::fopen(dir.path().toUtf8() + name, "w");
        ASSERT_TRUE(file);
        std::fclose(file);
    }
    ASSERT_TRUE(ZipHelper::compressItem(dir.filePath("job"), dir.filePath("a.zip")));
    ASSERT_TRUE(FileHandler::remove(dir.filePath("job")));
    ASSERT_TRUE(ZipHelper::extractFiles(dir.filePath("a.zip"), dir.path()));
    EXPECT_EQ(FileHandler::getFileList(dir.filePath("job")).size(), 2);
}

TEST(ZipHelper, BothSpellingsOfANameComeOutAgain)
{
    QTemporaryDir dir;
    // The same word to the eye: ü is one character here, and u with a combining mark in the next.
    // File systems that compare bytes keep both.
    const QString composed = u"Auftrag/M\u00fcller.pdf"_s;
    const QString decomposed = u"Auftrag/Mu\u0308ller.pdf"_s;
    writeFile(dir.filePath(composed), "from a PC");
    writeFile(dir.filePath(decomposed), "from a Mac");
    ASSERT_TRUE(ZipHelper::compressItem(dir.filePath("Auftrag"), dir.filePath("a.zip")));
    // Some programs pack names in UTF-8 without the mark that says so, and some write "./" in front of them. Windows uses its
    // code page where that has all letters.
    const QString script = R"(
import sys, zipfile
def make(archive, start, encode):
    class Entry(zipfile.ZipInfo):
        def _encodeFilenameFlags(self):
            return encode(self.filename)
    with zipfile.ZipFile(sys.argv[1] + archive, "w") as z:
        for name, content in ("Mu\u0308ller", "from a Mac"), ("M\u00fcller", "from a PC"):
            z.writestr(Entry(start + "Auftrag/" + name + ".pdf"), content)
make("/b.zip", "", lambda name: (name.encode(), 0))
make("/c.zip", "./", lambda name: (name.encode(), 0x800))
make("/d.zip", "", lambda name: (name.encode(), 0x800) if "\u0308" in name else (name.encode("cp850"), 0))
)";
    // Flag 0x800 is the ZIP mark for UTF-8 names. b.zip omits it, c.zip sets it and begins names
    // with ./, and d.zip mixes: code page 850 has no combining mark, so only that name is UTF-8.
    // Entry overrides the step in which zipfile would choose the flag itself.
    ASSERT_EQ(QProcess::execute("python3", {"-c", script, dir.path()}), 0);
    for (const QString archive : {"a.zip", "b.zip", "c.zip", "d.zip"}) {
        const QString out = dir.filePath("out of " + archive);
        QDir().mkpath(out);
        EXPECT_TRUE(ZipHelper::extractFiles(dir.filePath(archive), out)) << archive;
        EXPECT_EQ(contentOf(out + '/' + composed), "from a PC");
        EXPECT_EQ(contentOf(out + '/' + decomposed), "from a Mac");
    }
}

TEST(ZipHelper, WhatCannotBePackedWholeGivesNoArchive)
{
    QTemporaryDir dir;
    // 0xE9 at the end is no valid UTF-8, so the name stays a byte string and goes to fopen
    // directly.
    const QByteArray odd = QFile::encodeName(dir.filePath("job/")) + "caf\xE9";
    QDir().mkpath(dir.filePath("job"));
    std::fclose(std::fopen(odd, "w"));
    ASSERT_TRUE(ZipHelper::compressFolderContents(dir.filePath("job"), dir.filePath("a.zip")));
    QDir().mkpath(dir.filePath("out"));
    ASSERT_TRUE(ZipHelper::extractFiles(dir.filePath("a.zip"), dir.filePath("out")));
    EXPECT_EQ(FileHandler::getFileCount(dir.filePath("out")), 1) << "no name is passed over";
    // A pipe has no stored content that could be packed, and one such entry must fail the whole
    // archive instead of being left out.
    ASSERT_EQ(::mkfifo(QFile::encodeName(dir.filePath("job/pipe")), 0600), 0);
    EXPECT_FALSE(ZipHelper::compressItem(dir.filePath("job"), dir.filePath("b.zip")));
    {
        writeFile(dir.filePath("out/flow.xml"), "small");
        const DiskShortage shortage;
        EXPECT_TRUE(ZipHelper::compressItem(dir.filePath("a.zip"), dir.filePath("b.zip")).lacksSpace);
        EXPECT_TRUE(ZipHelper::compressFolderContents(dir.filePath("out"), dir.filePath("job/flow.sflow")));
    }
    // b.zip failed twice, once for the pipe and once for lack of space, and neither attempt may
    // leave it or a hidden part behind.
    EXPECT_EQ(QDir(dir.path()).entryList(QDir::Files | QDir::Hidden), QStringList{"a.zip"});
    FileHandler::cleanupFolder(dir.path());
}

// Whoever hears that it is damaged asks the customer for another one.
TEST(ZipHelper, AFaultOfTheDiskIsNotBlamedOnTheArchive)
{
    const QTemporaryDir dir;
    const QString archive = dir.filePath("a.zip");
    writeFile(dir.filePath("a.txt"));
    ASSERT_TRUE(ZipHelper::compressItem(dir.filePath("a.txt"), archive));
    ASSERT_TRUE(QDir(dir.path()).mkdir("out"));
    // Making a folder, writing, and flushing to the disk are refused one at a time. EIO is a fault
    // of the device, EDQUOT an exhausted quota.
    for (const int call : {SYS_mkdir, SYS_write, SYS_fsync}) {
        for (const int error : {EIO, EDQUOT}) {
            ArchiveResult result;
            std::thread([&] {
                refuseCalls({{call, error}});
                result = ZipHelper::extractFiles(archive, dir.path() + "/out");
            }).join();
            EXPECT_FALSE(result.isDone);
            EXPECT_EQ(result.lacksSpace, error == EDQUOT) << call;
            // EIO gives a reason in words and no lack of space; EDQUOT the reverse, with
            // lacksSpace set and refusal empty.
            EXPECT_EQ(result.refusal.isEmpty(), error == EDQUOT) << call;
        }
    }
}

TEST(ZipHelper, AFailureLeavesNoFileOpen)
{
    QTemporaryDir dir;
    writeFile(dir.filePath("job.pdf"));
    // The iterator itself has a handle open while counting. It is included both times, so the
    // numbers compare.
    const auto openFiles = [] { return std::ranges::distance(std::filesystem::directory_iterator("/proc/self/fd")); };
    const auto before = openFiles();
    EXPECT_FALSE(ZipHelper::compressItem(dir.filePath("job.pdf"), dir.filePath("missing/a.zip")));
    EXPECT_EQ(openFiles(), before);
}

// Archives of both generations with stored entries, made by hand. The password of the protected ones is "secret".
TEST(RarHelper, DeliversOnlyWhatIsSoundAndPlain)
{
    const auto rar4 = [](const char *entry) {
        return "526172211a0700cf907300000d00000000000000" + QByteArray(entry) + "c43d7b00400700";
    };
    // The end block is 16 hex digits long, so chopped(16) below removes precisely these 8 bytes
    // and leaves the entry itself whole. Such an archive must be refused although its file could
    // be read.
    const auto rar5 = [](const QByteArray &entries) { return "526172211a070100c51a333203010000" + entries + "19b23a3503050000"; };
    const QByteArray key = "300100010453535353535353535353535353535353494949494949494949494949494949496997fb8b55d14fb460438f1b";
    const QByteArray locked =
        rar5("8be42fd746020331100410a4830233f0c468000105612e747874" + key + "9f31eca18aa0ced7c273a05a7c8c7cc6");
    const QByteArray lockedWithUmlauts =
        rar5("265c34284a020331100410a4830233f0c4680001094bc3b66c6e2e74787430010001045353535353535353535353535353535349494949"
             "494949494949494949494949dd939fe3f9b0832044a21191d94d7835b7b348d0bcde35b2478699b6");
    const QByteArray oldLocked = rar4("dcd77404802700040000000400000003c7a78b3b0050a25814300700a4810000615c622e74787474657874");
    // An entry's header without its content, which the cases append. The damaged one has 58 for 70
    // as its first byte under the same header.
    const QByteArray plain = "79ef978d140202060406a48302a0d9c6e7000105612e747874";
    std::stop_source stopped;
    stopped.request_stop();
    const struct
    {
        const char *what;
        QByteArray archive;
        const char *password;
        // Null for an archive that is refused.
        const char *file = nullptr;
        const char *content = nullptr;
        // With 10 bytes allowed, the 16 of the protected file are too many even though the
        // password is right.
        ArchiveLimits limits = {};
    } cases[] = {
        {"old", rar4("4b8f7400802700040000000400000003c7a78b3b0050a25814300700a4810000615c622e74787474657874"), "", "a/b.txt",
         "text"},
        {"old, damaged", rar4("4b8f7400802700040000000400000003c7a78b3b0050a25814300700a4810000615c622e74787474657875"), ""},
        {"old, solid", rar4("17ed7410802700040000000400000003c7a78b3b0050a25814300700a4810000615c622e74787474657874"), "",
         "a/b.txt", "text"},
        {"old, solid, empty", rar4("9b2b7410802700000000000000000003000000000050a25814300700a4810000615c622e747874"), "",
         "a/b.txt", ""},
        {"old, solid, damaged", rar4("17ed7410802700040000000400000003c7a78b3b0050a25814300700a4810000615c622e74787474657875"),
         ""},
        {"old, ../b.txt", rar4("60e97400802800040000000400000003c7a78b3b0050a25814300800a48100002e2e2f622e74787474657874"), ""},
        {"new", rar5(plain + "706c61746573"), "", "a.txt", "plates"},
        {"new, damaged", rar5(plain + "586c61746573"), ""},
        {"new, cut off behind an entry", rar5(plain + "706c61746573").chopped(16), ""},
        {"new, continued in another volume", rar5("73d4d59e140212060406a48302a0d9c6e7000105612e747874706c61746573"), ""},
        {"old, protected, no password", oldLocked, ""},
        {"protected", locked, "secret", "a.txt", "0123456789abcdef"},
        {"protected, not ASCII", lockedWithUmlauts, "größe", "Köln.txt", "0123456789abcdef"},
        {"protected, no password", locked, ""},
        {"protected, wrong password", locked, "guess"},
        {"protected, too large", locked, "secret", nullptr, nullptr, {.bytes = 10}},
        {"new, stopped", rar5(plain + "706c61746573"), "", nullptr, nullptr, {.stop = stopped.get_token()}},
        {"a link to ..", rar5("1a0b601e18020307000400ffc302000000000001016c06050100022e2e"), ""},
    };
    for (const auto &[what, hex, password, file, content, limits] : cases) {
        QTemporaryDir dir;
        const QString archive = dir.filePath("job.rar");
        const QString out = dir.filePath("out");
        writeFile(archive, QByteArray::fromHex(hex));
        QDir().mkpath(out);
        EXPECT_EQ(RarHelper::isProtected(archive), hex == locked || hex == lockedWithUmlauts || hex == oldLocked) << what;
        EXPECT_EQ(RarHelper::extractFiles(archive, out, password, limits).isDone, file != nullptr) << what;
        EXPECT_EQ(FileHandler::getFileList(out), file ? QStringList{file} : QStringList()) << what;
        if (file) {
            EXPECT_EQ(FileHandler::readFile(out + '/' + file), QByteArray(content)) << what;
            const DiskShortage shortage;
            // An empty file takes no space, so the second extraction is skipped for it.
            const bool needsNoSpace = QByteArray(content).isEmpty();
            EXPECT_TRUE(needsNoSpace || RarHelper::extractFiles(archive, out, password).lacksSpace) << what;
        }
    }
}

TEST(AppleDouble, CompanionsTravelInTheirOwnFolder)
{
    QTemporaryDir dir;
    writeFile(dir.filePath("job/a.pdf"), "a");
    writeFile(dir.filePath("job/._a.pdf"), "resources");
    // The companion of the folder job itself lies beside it, not in it, and must be found there.
    writeFile(dir.filePath("._job"), "own");
    const QString assembled = dir.filePath("assembled");
    ASSERT_TRUE(AppleDouble::assemble__MACOSXFolder(dir.filePath("job"), assembled));
    EXPECT_EQ(FileHandler::getFileList(assembled), (QStringList{"__MACOSX/._job", "__MACOSX/job/._a.pdf", "job/a.pdf"}));
    // The way back, in the same folder: each companion returns beside its file or folder, and
    // __MACOSX is gone from the list.
    ASSERT_TRUE(AppleDouble::dismantle__MACOSXFolder(assembled));
    EXPECT_EQ(FileHandler::getFileList(assembled), (QStringList{"._job", "job/._a.pdf", "job/a.pdf"}));
}
