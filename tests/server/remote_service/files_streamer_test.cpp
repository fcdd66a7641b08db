/*
 * Packs a folder into a byte stream and unpacks it again, then feeds the unpacking side broken
 * streams and lets the disk run short. streamOf() takes a genuine stream from a folder, while
 * entry() builds one by hand, so that a test can break a single rule of the format. The last three
 * tests hold a DiskShortage during the step under test and expect it to report failure.
 */
#include "server/remote_service/files_streamer.h"

#include "corekit/files/archive.h"
#include "corekit/log/log_interface.h"
#include "server/remote_service/download.h"
#include "server/remote_service/upload.h"
#include "server/settings/settings_values.h"
#include "support/disk_shortage.h"
#include "support/files.h"

#include <gtest/gtest.h>

#include <QDir>
#include <QTemporaryDir>

namespace {

QByteArray streamOf(const QString &path, qint64 pieces)
{
    FilesStreamer streamer(path);
    QByteArray stream;
    QByteArray piece(pieces, Qt::Uninitialized);
    // A size of 0 ends the loop but doesn't tell the end of the stream from a failure, so isOk()
    // is asked afterwards.
    while (const qint64 size = streamer.getData(piece.data(), pieces))
        stream.append(piece.constData(), size);
    EXPECT_TRUE(streamer.isOk()) << streamer.getError();
    EXPECT_EQ(stream.size(), streamer.getFullSize());
    return stream;
}

// Lengths are big-endian, two bytes for the name and eight for the content. Just the lowest byte
// of each is filled, so both must stay below 256. entry(2, "a", "x") gives 02 00 01 'a', seven
// zeros, 01 'x': 13 bytes.
QByteArray entry(char kind, const QByteArray &name, const QByteArray &content = {})
{
    return kind + QByteArray(1, '\0') + char(name.size()) + name + QByteArray(7, '\0') + char(content.size()) + content;
}

} // namespace

TEST(FilesStreamer, CarriesAFolderInPiecesOfAnySize)
{
    QTemporaryDir dir;
    const QString job = dir.filePath("job ä");
    // These 100,003 bytes exceed even a piece of 65,536, and their end differs from the rest, so
    // that a lost tail shows.
    writeFile(job + "/deep/.hidden", QByteArray(100000, 'x') + "end");
    writeFile(job + "/empty", "");
    writeFile(job + "/caf\u00e9.txt", "text");
    QFile::rename(job + "/empty", job + "/also empty");
    QDir().mkdir(job + "/no files");
    for (const qint64 pieces : {1, 7, 65536}) {
        QTemporaryDir target;
        // For pieces of 1 the stream is read 1000 bytes at a time, but still handed to the writer
        // byte by byte.
        const QByteArray stream = streamOf(job, pieces == 1 ? 1000 : pieces);
        FilesStreamerW writer(target.path());
        for (qint64 at = 0; at < stream.size(); at += pieces)
            writer.addData(stream.constData() + at, std::min<qint64>(pieces, stream.size() - at));
        writer.endWork();
        ASSERT_TRUE(writer.isOk()) << writer.getError();
        EXPECT_EQ(writer.getMainFile(), u"job ä"_qs);
        EXPECT_EQ(writer.getReceived(), stream.size());
        EXPECT_TRUE(contentOf(target.filePath(u"job ä/deep/.hidden"_qs)).endsWith("xend"));
        EXPECT_EQ(contentOf(target.filePath(u"job ä/café.txt"_qs)), "text");
        EXPECT_EQ(contentOf(target.filePath(u"job ä/also empty"_qs)), "");
        EXPECT_TRUE(QFileInfo(target.filePath(u"job ä/no files"_qs)).isDir());
    }
    EXPECT_FALSE(FilesStreamer(dir.filePath("missing")).isOk());
}

TEST(FilesStreamer, HostileAndBrokenStreamsEndTheWork)
{
    const QByteArray mark = "ZEFILES1";
    const QByteArray end(1, '\0');
    // The last two streams stop too early: one lacks the closing zero, the other also the single
    // byte of content that its length promises.
    const QByteArray streams[] = {
        "ZEFILES2" + end,
        mark + entry(2, "../out", "x") + end,
        mark + entry(2, "/out", "x") + end,
        mark + entry(1, "a") + entry(2, "b", "x") + end,
        mark + entry(2, "a", "x") + entry(2, "a", "y") + end,
        mark + entry(2, "", "x") + end,
        mark + entry(3, "a", "x") + end,
        mark + entry(2, "a", "x") + end + "more",
        mark + entry(2, "a", "x"),
        mark + entry(2, "a", "x").chopped(1),
    };
    for (const QByteArray &stream : streams) {
        QTemporaryDir dir;
        // The target lies one level down, so that "../out" would land in dir, where the check
        // below looks for it.
        QDir().mkdir(dir.filePath("target"));
        FilesStreamerW writer(dir.filePath("target"));
        writer.addData(stream.constData(), stream.size());
        // That a stream has merely stopped too early can't be known before the work ends.
        writer.endWork();
        EXPECT_FALSE(writer.isOk()) << stream.toHex().constData();
        EXPECT_FALSE(QFile::exists(dir.filePath("out")));
    }
}

TEST(FilesStreamer, EmptyFilesNeedRoomToo)
{
    const QTemporaryDir dir;
    const DiskShortage shortage;
    FilesStreamerW writer(dir.path());
    // The entry has no content, so the failure has to come from creating the file and not from
    // writing data.
    const QByteArray stream = "ZEFILES1" + entry(2, "a");
    writer.addData(stream.constData(), stream.size());
    EXPECT_FALSE(writer.isOk());
}

TEST(Download, ACopyOfEmptyFilesNeedsRoomToo)
{
    const QTemporaryDir dir;
    writeFile(dir.filePath("job/empty"), "");
    SettingsValues settings;
    settings.temp = dir.filePath("temp");
    // Starts once the job's file is in place, so that it meets just the copy.
    const DiskShortage shortage;
    EXPECT_FALSE(Download(settings, {}).setStreamOfCopy(dir.filePath("job"), "copy"));
}

TEST(Upload, CallsNoArchiveDamagedForWhichThereIsNoRoom)
{
    const QTemporaryDir dir;
    writeFile(dir.filePath("job.txt"), "text");
    ASSERT_TRUE(ZipHelper::compressItem(dir.filePath("job.txt"), dir.filePath("job.zip")));
    const QByteArray archive = contentOf(dir.filePath("job.zip"));
    SettingsValues settings;
    settings.temp = dir.filePath("temp");
    Upload upload(AttachmentKind::File, settings, {});
    ASSERT_TRUE(upload.begin(archive.size()) && upload.write(archive.constData(), archive.size()));
    upload.finish();
    // The archive is already stored whole. The shortage meets just the unpacking, whose empty
    // result must be logged as lack of room.
    const DiskShortage shortage;
    EXPECT_EQ(upload.unpacked("job.txt"), "");
    EXPECT_EQ(ZECore::Logging::instance().lastRecord().argument, "There is not enough free disk space");
}
