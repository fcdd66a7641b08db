/*
 * Checks that XMP metadata is read from photos and PDF files and written back without losing or
 * misplacing anything, and that a TIFF file cannot multiply its texts. The helpers build IPTC
 * records and plant them in a small JPEG file. The tests then read a packet with readXmpPacket(),
 * change it through XmpPacket, store it with writeInto() and read the file again. Others disturb
 * the reading itself, by swapping the file or refusing system calls.
 */
#include "corekit/metadata/embedded_xmp.h"

#include "corekit/files/file_types.h"
#include "corekit/metadata/picture_tags.h"
#include "corekit/metadata/xmp_packet.h"
#include "platform/helper_process.h"
#include "support/files.h"
#include "support/refused_calls.h"
#include "support/sample_pdf.h"

#include <gtest/gtest.h>

#include <QDataStream>
#include <QImage>
#include <QStringEncoder>
#include <QTemporaryDir>

#include <cstdio>
#include <fcntl.h>
#include <sys/stat.h>
#include <thread>

using namespace ZECore;
using namespace Qt::StringLiterals;

namespace {

// Gives the lower 16 bits with the high byte first: 300 becomes 01 2C. Larger numbers than 65535
// lose their upper part.
QByteArray bigEndian(qsizetype number)
{
    return QByteArray(1, char(number >> 8)) + char(number);
}

// One IPTC record: marker, record 2, number, length and text. Number 25 with "Brot" gives 1C 02 19
// 00 04 and the four letters. Texts must stay below 32768 bytes, as the top bit of the length has
// another meaning.
QByteArray iptcText(int number, const QByteArray &text)
{
    return "\x1c\x02" + QByteArray(1, char(number)) + bigEndian(text.size()) + text;
}

// A photo with texts as older programs write them, without a word about their encoding.
void writePhoto(const QString &path, const QByteArray &iptc)
{
    QImage pixels(8, 8, QImage::Format_RGB32);
    pixels.fill(Qt::white);
    // The format follows from the extension, so the path has to end in .jpg. A failed ASSERT
    // leaves only this helper, and the calling test goes on.
    ASSERT_TRUE(pixels.save(path));
    QByteArray content = contentOf(path);
    // Photoshop blocks are filled up to an even size, but the length field below gives the size
    // without the filling: 11 bytes of IPTC are stored as 12 and declared as 11.
    const QByteArray padded = iptc + QByteArray(iptc.size() % 2, '\0');
    // The explicit 14 keeps the null byte that ends the signature. The last two zero bytes of the
    // hex text are the upper half of a length of four bytes, and bigEndian() adds the lower half.
    const QByteArray segment =
        QByteArray("Photoshop 3.0\0", 14) + "8BIM" + QByteArray::fromHex("0404 0000 0000") + bigEndian(iptc.size()) + padded;
    // Offset 2 is right behind the marker that opens a JPEG file. The length of a segment counts
    // its own two bytes but not its marker, hence the + 2.
    writeFile(path, content.insert(2, "\xff\xed" + bigEndian(segment.size() + 2) + segment));
}

} // namespace

TEST(EmbeddedXmp, KnowsTheForeignLettersOfOlderPrograms)
{
    const QTemporaryDir folder;
    const QString photo = folder.filePath(u"photo.jpg"_s);
    // Nothing in the file names the encoding, so it has to be found from the bytes. The ä is E4 in
    // windows-1252, 8A in macintosh and C3 A4 in UTF-8.
    for (const char *codec : {"windows-1252", "macintosh", "UTF-8"}) {
        const auto text = [&](int number, const QString &value) { return iptcText(number, QStringEncoder(codec)(value)); };
        writePhoto(photo, text(25, u"Käse"_s) + text(25, u"Brot"_s) + text(80, u"Jens Trübiger"_s) + text(90, u"Zürich"_s) +
                              text(95, u"ZH"_s) + text(116, u"© 2004 Nobody"_s));
        const auto expectTexts = [&](const XmpPacket &packet) {
            EXPECT_EQ(packet.texts(u"dc:subject"_s), (QStringList{u"Käse"_s, u"Brot"_s})) << codec;
            EXPECT_EQ(packet.texts(u"dc:creator"_s), QStringList(u"Jens Trübiger"_s)) << codec;
            EXPECT_EQ(packet.texts(u"dc:rights"_s), QStringList(u"© 2004 Nobody"_s)) << codec;
            EXPECT_EQ(packet.texts(u"photoshop:City"_s), QStringList(u"Zürich"_s)) << codec;
            EXPECT_EQ(packet.texts(u"photoshop:State"_s), QStringList(u"ZH"_s)) << codec;
        };
        XmpPacket packet(readXmpPacket(photo));
        expectTexts(packet);

        // Adding an unrelated label must carry the old texts along, so the same expectations are
        // checked again after writing.
        ASSERT_TRUE(packet.setText(u"xmp:Label"_s, nullptr, u"checked"_s));
        ASSERT_TRUE(packet.writeInto(photo));
        const XmpPacket written(readXmpPacket(photo));
        EXPECT_EQ(written.texts(u"xmp:Label"_s), QStringList(u"checked"_s));
        expectTexts(written);
    }
}

TEST(EmbeddedXmp, AFileThatWouldLoseTextsStaysAsItIs)
{
    const QTemporaryDir folder;
    const QString photo = folder.filePath(u"photo.jpg"_s);
    writePhoto(photo, iptcText(90, "Z\xFCrich"));
    const QByteArray before = contentOf(photo);
    // This packet was not read from the photo and lacks its city. Writing it would drop that text,
    // so writeInto() must refuse and leave every byte in place.
    XmpPacket packet;
    ASSERT_TRUE(packet.setText(u"xmp:Label"_s, nullptr, u"checked"_s));
    EXPECT_FALSE(packet.writeInto(photo));
    EXPECT_EQ(contentOf(photo), before);
}

TEST(EmbeddedXmp, PacketsOfPdfFilesMayHaveWideLetters)
{
    const QTemporaryDir folder;
    const QString packet =
        u"<x:xmpmeta xmlns:x=\"adobe:ns:meta/\"><rdf:RDF xmlns:rdf=\"http://www.w3.org/1999/02/22-rdf-syntax-ns#\">"
        "<rdf:Description rdf:about=\"\" xmlns:ns1=\"urn:first\"><ns1:Customer>Zürich</ns1:Customer>"
        "</rdf:Description></rdf:RDF></x:xmpmeta>"_s;
    for (const auto encoding : {QStringConverter::Utf8, QStringConverter::Utf16BE, QStringConverter::Utf32LE}) {
        const QByteArray bytes = QStringEncoder(encoding, QStringConverter::Flag::WriteBom)(packet);
        // The length counts bytes, not letters, so it is taken after encoding. The new object goes
        // in front of the trailer, and the catalog gets a reference to it.
        const QByteArray metadata = "5 0 obj <</Type/Metadata/Subtype/XML/Length " + QByteArray::number(bytes.size()) +
                                    ">> stream\n" + bytes + "\nendstream endobj\ntrailer";
        const QString file = folder.filePath(QString::number(encoding));
        writeFile(file,
                  QByteArray(twoPagePdf).replace("/Pages 2 0 R", "/Pages 2 0 R/Metadata 5 0 R").replace("trailer", metadata));
        EXPECT_EQ(XmpPacket(readXmpPacket(file)).texts(u"ns1:Customer"_s), QStringList(u"Zürich"_s)) << encoding;
    }
}

TEST(EmbeddedXmp, NoPictureInAPdfGetsThePacketOfTheDocument)
{
    const QTemporaryDir folder;
    const QString file = folder.filePath(u"a.pdf"_s);
    const auto stream = [](int number, const QByteArray &day) {
        // The 2000 blanks leave room for a changed packet to grow without moving what follows it.
        const QByteArray packet =
            "<?xpacket begin='' id='W5M0MpCehiHzreSzNTczkc9d'?><x:xmpmeta xmlns:x='adobe:ns:meta/'>"
            "<rdf:RDF xmlns:rdf='http://www.w3.org/1999/02/22-rdf-syntax-ns#'><rdf:Description rdf:about='' "
            "xmlns:xmp='http://ns.adobe.com/xap/1.0/' xmp:MetadataDate='2027-01-" +
            day + "'/></rdf:RDF></x:xmpmeta>" + QByteArray(2000, ' ') + "<?xpacket end='w'?>";
        return QByteArray::number(number) + " 0 obj <</Type/Metadata/Subtype/XML/Length " + QByteArray::number(packet.size()) +
               ">> stream\n" + packet + "\nendstream endobj\n";
    };
    // Object 5 belongs to the document and has day 02; object 6 stands for a picture, and no
    // reference leads to it. The label may be found afterwards exactly if writeInto() has reported
    // success, so the count must be 0 or 1 accordingly.
    const auto write = [&](const QByteArray &dayOfPicture) {
        writeFile(file, QByteArray(twoPagePdf)
                            .replace("/Pages 2 0 R", "/Pages 2 0 R/Metadata 5 0 R")
                            .replace("trailer", stream(5, "02") + stream(6, dayOfPicture) + "trailer"));
        XmpPacket packet(readXmpPacket(file));
        EXPECT_TRUE(packet.setText(u"xmp:Label"_s, nullptr, u"checked"_s));
        const bool isWritten = packet.writeInto(file);
        EXPECT_EQ(XmpPacket(readXmpPacket(file)).texts(u"xmp:Label"_s).size(), isWritten);
        return isWritten;
    };
    // Writing works while the document's packet is the newer one. With a newer or an equal packet
    // in the picture the target is in doubt, and the file is refused.
    EXPECT_TRUE(write("01"));
    EXPECT_FALSE(write("03"));
    EXPECT_FALSE(write("02")) << "Both packets are equal.";
}

// Whoever may write in a hot folder can do that.
TEST(EmbeddedXmp, ReadsOnWhileSomebodySwapsTheFileWithAPipe)
{
    const QTemporaryDir folder;
    const QString photo = folder.filePath(u"photo"_s);
    const QByteArray file = QFile::encodeName(photo);
    const QByteArray pipe = QFile::encodeName(folder.filePath(u"pipe"_s));
    writePhoto(folder.filePath(u"photo.jpg"_s), iptcText(90, "Ulm"));
    // The photo had to be saved with an extension to become a JPEG file. Without it,
    // getExtension() can learn the kind only from the content.
    ASSERT_TRUE(QFile::rename(folder.filePath(u"photo.jpg"_s), photo));
    ASSERT_EQ(::mkfifo(pipe, S_IRWXU), 0);
    const std::jthread writer([&](const std::stop_token &stop) {
        // The exchange is atomic, so both names exist at any moment and a reading meets either the
        // photo or the pipe. Opening a pipe that nobody writes to can block forever, which would
        // hang the loop below.
        while (!stop.stop_requested())
            ::renameat2(AT_FDCWD, file, AT_FDCWD, pipe, RENAME_EXCHANGE);
    });
    constexpr int readings = 300;
    for (int i = 0; i < readings; ++i) {
        const QByteArray packet = readXmpPacket(photo);
        EXPECT_TRUE(packet.isEmpty() || packet.contains("Ulm")) << packet.constData();
        const QString extension = FileExtensionManager::getExtension(photo);
        EXPECT_TRUE(extension.isEmpty() || extension == u".jpg"_s) << extension;
    }
}

// The job waits then, and asks again. A share may also break off after the file has been opened and its kind is known: the
// library's first call is to seek.
TEST(EmbeddedXmp, IsReadAgainAfterAShareHasNotAnswered)
{
    using Calls = std::vector<std::pair<int, int>>;
    const QTemporaryDir folder;
    for (const Calls &calls : {Calls{{SYS_read, EIO}}, Calls{{SYS_lseek, EIO}, {SYS_statx, EIO}}}) {
        // The number of calls names the file, 1.jpg or 2.jpg, so the second round does not meet
        // anything remembered from the first.
        const QString photo = folder.filePath(QString::number(calls.size()) + u".jpg"_s);
        writePhoto(photo, iptcText(90, "Ulm"));
        std::this_thread::sleep_for(std::chrono::milliseconds(50)); // Only what was written a while ago is remembered.
        // The calls are refused in a thread of its own, so that the reading after the join
        // succeeds. An empty packet alone could mean a photo without metadata; the raised count
        // tells that an answer was lost. The failure must not be remembered either.
        std::thread([&] {
            refuseCalls(calls);
            const int lostAnswers = platform::lostAnswers();
            EXPECT_TRUE(readXmpPacket(photo).isEmpty());
            EXPECT_GT(platform::lostAnswers(), lostAnswers);
        }).join();
        EXPECT_TRUE(readXmpPacket(photo).contains("Ulm"));
    }
}

// Tens of thousands of entries that lead to one long list would fill the memory.
TEST(PictureTags, ARepeatedTagCountsOnce)
{
    constexpr quint16 entries = 3;
    constexpr quint16 iptcTag = 33723;
    constexpr quint16 bytesType = 7;
    constexpr quint32 firstDirectory = 8;
    // The header takes 8 bytes, the count 2, the three entries 12 each and the link to the next
    // directory 4. This makes 50, where the IPTC data begins and where all three entries point.
    constexpr quint32 behindDirectory = firstDirectory + 2 + entries * 12 + 4;
    const QByteArray iptc = iptcText(25, "cheese");
    QByteArray picture("MM\0*", 4);
    // QDataStream writes the high byte first by default, which matches the "MM" of the header. The
    // types of the constants decide how many bytes each value takes.
    QDataStream stream(&picture, QIODevice::Append);
    stream << firstDirectory << entries;
    for (int i = 0; i < entries; ++i)
        stream << iptcTag << bytesType << quint32(iptc.size()) << behindDirectory;
    stream << quint32(0);
    const QTemporaryDir folder;
    writeFile(folder.filePath(u"hostile.tif"_s), picture + iptc);
    EXPECT_EQ(PictureTags::of(folder.filePath(u"hostile.tif"_s)).iptc.value(25), QList<QByteArray>{"cheese"});
}
