/*
 * Builds XMP packets as text, lets writeInto put them into small files and parses what bytesInFile
 * returns, so that writing and reading are checked against each other. Where a file must be in a
 * state that this wouldn't give, such as two packets or a wrong length, its bytes are put together
 * by hand. A reading that fails gives no value, which value_or turns into an empty packet, so a
 * comparison fails instead of the access. The tests share no files, but they do share one process,
 * and whatever it remembers about prefixes.
 */
#include "corekit/metadata/xmp_packet.h"
#include "support/refused_calls.h"

#include "platform/paths.h"
#include "platform/reader_limits.h"

#include <gtest/gtest.h>

#include <QDir>
#include <QImage>
#include <QProcess>
#include <QTemporaryDir>
#include <QTemporaryFile>

#include <thread>

using namespace Qt::StringLiterals;
using ZECore::XmpPacket;

namespace {

// Binds the prefix ns1 to the given address. Both arguments go in without escaping, so they must
// be valid XML already; that is also what lets tests pass character references and whole elements.
QByteArray packetWith(const char *uri, const QByteArray &properties)
{
    return R"(<x:xmpmeta xmlns:x="adobe:ns:meta/"><rdf:RDF xmlns:rdf="http://www.w3.org/1999/02/22-rdf-syntax-ns#">
        <rdf:Description rdf:about="" xmlns:ns1=")" +
           QByteArray(uri) + "\">" + properties + "</rdf:Description></rdf:RDF></x:xmpmeta>";
}

QByteArray packetOf(const char *uri, const char *customer)
{
    return packetWith(uri, "<ns1:Customer>" + QByteArray(customer) + "</ns1:Customer>");
}

bool drawPicture(const QString &path)
{
    QImage pixels(8, 8, QImage::Format_RGB32);
    // The pixels of a new QImage are uninitialised until they are filled.
    pixels.fill(Qt::white);
    return pixels.save(path);
}

} // namespace

// One process meets ns1 with three addresses in turn. The last customer is a text that looks like
// a renamed prefix, so putting the prefix back by a plain replacement throughout the packet would
// damage it.
TEST(XmpPacket, APrefixMeansWhatItsOwnPacketSays)
{
    const QTemporaryDir folder;
    for (const auto &[uri, customer] : {std::pair("urn:first", "Anna"), {"urn:second", "Bert"}, {"urn:third", "see ns1_2_:x"}}) {
        const XmpPacket packet(packetOf(uri, customer));
        EXPECT_EQ(packet.texts(u"ns1:Customer"_s), QStringList(QLatin1String(customer)));
        const QString picture = folder.filePath(u"picture.jpg"_s);
        ASSERT_TRUE(drawPicture(picture) && packet.writeInto(picture));
        // The raw bytes are checked too, because parsing by itself could hide that the file has
        // another prefix than the packet had.
        const QByteArray written = XmpPacket::bytesInFile(picture).value_or(QByteArray());
        EXPECT_TRUE(written.contains("<ns1:Customer>" + QByteArray(customer) + "</ns1:Customer>")) << written.toStdString();
        EXPECT_EQ(XmpPacket(written).texts(u"ns1:Customer"_s), QStringList(QLatin1String(customer)));
    }
}

TEST(XmpPacket, ReplacesALongerOne)
{
    const QTemporaryDir folder;
    for (const QString &name : {u"picture.png"_s, u"picture.jpg"_s}) {
        const QString picture = folder.filePath(name);
        ASSERT_TRUE(drawPicture(picture));
        // The picture isn't drawn again between these, so 3000 characters are replaced by 4, and
        // those by another 4. Nothing of the long packet may be left over, and the picture must
        // still load.
        for (const QByteArray &customer : {QByteArray(3000, 'x'), "Anna"_ba, "Bert"_ba}) {
            ASSERT_TRUE(XmpPacket(packetOf("urn:first", customer)).writeInto(picture));
            const XmpPacket read(XmpPacket::bytesInFile(picture).value_or(QByteArray()));
            EXPECT_EQ(read.texts(u"ns1:Customer"_s), QStringList(QString::fromLatin1(customer))) << name.toStdString();
            EXPECT_FALSE(QImage(picture).isNull());
        }
    }
}

TEST(XmpPacket, IsFoundBehindAnotherTextOfAPicture)
{
    const QTemporaryDir folder;
    const QString picture = folder.filePath(u"picture.png"_s);
    ASSERT_TRUE(drawPicture(picture) && XmpPacket(packetOf("urn:first", "Anna")).writeInto(picture));
    // A PNG file begins with 8 bytes of signature. The header chunk takes 25 more: 4 for its
    // length, 4 for its name, 13 of data and 4 for the checksum.
    constexpr qsizetype endOfHeader = 33;
    // The length 0x0e is 14: 5 letters of the keyword, 5 zero bytes and 4 letters of text. The
    // zeros end the keyword, say that nothing is compressed, and leave language and translated
    // keyword empty. The checksum comes last.
    const QByteArray title =
        QByteArray::fromHex("0000000e") + "iTXtTitle" + QByteArray(5, '\0') + "Moon" + QByteArray::fromHex("e9b1fee8");
    QFile file(picture);
    ASSERT_TRUE(file.open(QIODevice::ReadWrite));
    const QByteArray content = file.readAll().insert(endOfHeader, title);
    // The new content is longer than the old, so writing from the start leaves no old bytes at the
    // end.
    file.seek(0);
    file.write(content);
    file.close();

    XmpPacket packet(XmpPacket::bytesInFile(picture).value_or(QByteArray()));
    EXPECT_EQ(packet.texts(u"ns1:Customer"_s), QStringList(u"Anna"_s));
    ASSERT_TRUE(packet.setText(u"dc:source"_s, nullptr, u"archive"_s) && packet.writeInto(picture));
    EXPECT_TRUE(XmpPacket::bytesInFile(picture).value_or(QByteArray()).contains("Anna"));
    EXPECT_EQ(QImage(picture).text(u"Title"_s), u"Moon"_s);
}

TEST(XmpPacket, SaysWhenAPictureWithTwoKeepsTheOneThatIsRead)
{
    const QTemporaryDir folder;
    const QString picture = folder.filePath(u"picture.png"_s);
    ASSERT_TRUE(drawPicture(picture));
    const qint64 sizeWithout = QFileInfo(picture).size();
    ASSERT_TRUE(XmpPacket(packetOf("urn:first", "Anna")).writeInto(picture));
    constexpr qsizetype endOfHeader = 33;
    QFile file(picture);
    ASSERT_TRUE(file.open(QIODevice::ReadWrite));
    const QByteArray content = file.readAll();
    file.seek(endOfHeader);
    // The packet has made the file grow by content.size() - sizeWithout bytes. That many are
    // copied from right behind the header, where the packet has to lie for this, and the rest
    // follows with the packet in it once more.
    file.write(content.mid(endOfHeader, content.size() - sizeWithout) + content.mid(endOfHeader));
    file.close();

    // Success depends on what the file says when it is read again. One of the two packets still
    // says Anna, so Bert fails, while writing Anna succeeds.
    EXPECT_FALSE(XmpPacket(packetOf("urn:first", "Bert")).writeInto(picture));
    EXPECT_TRUE(XmpPacket(packetOf("urn:first", "Anna")).writeInto(picture));
}

// A script may finish writing twice. In the file, the library puts simple texts first.
TEST(XmpPacket, GoesIntoAFileThatHasItAlready)
{
    const QTemporaryDir folder;
    const QString picture = folder.filePath(u"picture.png"_s);
    ASSERT_TRUE(drawPicture(picture));
    // The list stands before the simple text here, the other way round than in the file. Comparing
    // the two packets byte by byte would therefore take the second writing for a failure.
    const XmpPacket packet(
        packetWith("urn:first", "<ns1:Pages><rdf:Bag><rdf:li>4</rdf:li></rdf:Bag></ns1:Pages><ns1:Customer>Anna</ns1:Customer>"));
    EXPECT_TRUE(packet.writeInto(picture));
    EXPECT_TRUE(packet.writeInto(picture));
}

TEST(XmpPacket, GoesIntoAFileThatIsProtected)
{
    const QTemporaryDir folder;
    const QString picture = folder.filePath(u"picture.jpg"_s);
    ASSERT_TRUE(drawPicture(picture) && QFile::setPermissions(picture, QFile::ReadOwner));
    // Root may write to protected files, which would make this test pass for nothing. The
    // restriction is requested in a thread of its own, and the checks after join() run outside it.
    std::thread([&] {
        obeyFilePermissions();
        EXPECT_TRUE(XmpPacket(packetOf("urn:first", "Anna")).writeInto(picture));
    }).join();
    EXPECT_TRUE(XmpPacket::bytesInFile(picture).value_or(QByteArray()).contains("Anna"));
    EXPECT_FALSE(QFile::permissions(picture) & QFile::WriteOwner);
}

// A system that shuts down tells all programs to end, while the server still finishes its work.
TEST(XmpPacket, GoesIntoItsFileWhileTheMachineShutsDown)
{
    const QTemporaryDir folder;
    const QString picture = folder.filePath(u"picture.jpg"_s);
    ASSERT_TRUE(drawPicture(picture));
    QProcess program;
    program.start(QFileInfo(platform::applicationFilePath()).dir().filePath(u"NevaroXmpReader"_s), {u"write"_s, picture});
    // More than a pipe holds, so the program is reading when all of it is written.
    program.write(packetOf("urn:first", "Anna") + QByteArray(1 << 20, ' '));
    while (program.bytesToWrite() > 0)
        ASSERT_TRUE(program.waitForBytesWritten());
    // The signal has to come before the channel is closed. Until then the program can't have seen
    // the end of its input, so it is still at work when it is told to end.
    program.terminate();
    program.closeWriteChannel();
    ASSERT_TRUE(program.waitForFinished());
    // A program that dies of the signal would be reported as CrashExit.
    EXPECT_EQ(program.exitStatus(), QProcess::NormalExit);
    EXPECT_TRUE(XmpPacket::bytesInFile(picture).value_or(QByteArray()).contains("Anna"));
}

TEST(XmpPacket, KeepsCharactersThatAreWrittenAsNumbers)
{
    // Both notations occur: xE4 and 228 are the same letter. The line feed, xA, must not become a
    // blank.
    const XmpPacket packet(packetOf("urn:first", "&#x41;&#xE4;&#xA;&#228;&#x20AC;"));
    EXPECT_EQ(packet.texts(u"ns1:Customer"_s), QStringList(u"A\u00e4\n\u00e4\u20ac"_s));
}

TEST(XmpPacket, TakesTheNewerOfTwoValuesThatOldProgramsLeave)
{
    // Each replacement finds one place. "rdf:about" is put back behind the new attribute, so the
    // second attribute lands in the same tag, and "<ns1:" doesn't match the closing tag, which
    // begins with "</ns1:".
    const QByteArray stamped =
        packetOf("urn:first", "Anna")
            .replace("rdf:about", R"(pdf:Producer="old" xmlns:pdf="http://ns.adobe.com/pdf/1.3/" rdf:about)")
            .replace("rdf:about", R"(xap:ModifyDate="2007" xmlns:xap="http://ns.adobe.com/xap/1.0/" rdf:about)")
            .replace("<ns1:", "<pdf:Producer>new</pdf:Producer><xmp:ModifyDate>2008</xmp:ModifyDate><ns1:");
    const XmpPacket packet(stamped);
    EXPECT_EQ(packet.texts(u"pdf:Producer"_s), QStringList(u"new"_s));
    EXPECT_EQ(packet.texts(u"xmp:ModifyDate"_s), QStringList(u"2008"_s));
    EXPECT_EQ(packet.texts(u"ns1:Customer"_s), QStringList(u"Anna"_s));
}

TEST(XmpPacket, ARefusedPacketAnswersLikeAnEmptyOne)
{
    // It is also the first one that this process reads.
    const XmpPacket packet("<!DOCTYPE a>" + packetOf("urn:first", "Anna"));
    EXPECT_EQ(packet.texts(u"ns1:Customer"_s), QStringList());
    EXPECT_EQ(packet.texts(u"dc:title"_s), QStringList());

    // These only look like the beginning of a list item, whose properties would be counted by themselves.
    for (const char *between : {"", "<!--<rdf:li>-->", "<ns1:q><rdf:Bag><rdf:li ns1:a='>'/></rdf:Bag></ns1:q>"}) {
        QByteArray many;
        for (int i = 0; i < 60'000; ++i) {
            many += "<ns1:p" + QByteArray::number(i) + ">x</ns1:p" + QByteArray::number(i) + '>';
            // This holds for 7 values of i, from 0 to 54,000. A count that began anew at each of
            // these places would never get beyond 9,000 properties, and the packet with 60,000
            // would be let through.
            if (i % 9'000 == 0)
                many += QByteArray(between).replace("ns1:q", "ns1:q" + QByteArray::number(i));
        }
        EXPECT_EQ(XmpPacket(packetWith("urn:first", many)).texts(u"ns1:p1"_s), QStringList()) << between;
    }

    for (const char *item : {"<rdf:li>x</rdf:li>", "<rdf:li ns1:action='saved' ns1:when='2026'/>"}) {
        // With the second item, the list has 30,000 times 2 properties, as many as the refused
        // packets above. It is accepted because they are spread over the items.
        const QByteArray history = "<ns1:p1><rdf:Bag>" + QByteArray(item).repeated(30'000) + "</rdf:Bag></ns1:p1>";
        EXPECT_EQ(XmpPacket(packetWith("urn:first", history)).itemCount(u"ns1:p1"_s), 30'000) << "a long list is no such packet";
    }
}

// The library reads the packet of a file by itself, and takes these characters for blanks and both languages for one.
TEST(XmpPacket, ReadsThePacketOfAPictureAsItIsWritten)
{
    const QTemporaryDir folder;
    const QString picture = folder.filePath(u"picture.jpg"_s);
    ASSERT_TRUE(drawPicture(picture));
    QFile file(picture);
    ASSERT_TRUE(file.open(QIODevice::ReadWrite));
    const QByteArray content = file.readAll();
    // This ends with the tag that it replaces below, so the packet stays complete.
    const QByteArray title = R"(<ns1:Title><rdf:Alt><rdf:li xml:lang="x-default">Gr&#xFC;n</rdf:li>
        <rdf:li xml:lang="en">Green</rdf:li></rdf:Alt></ns1:Title></rdf:Description>)";
    const QByteArray packet = "http://ns.adobe.com/xap/1.0/" + QByteArray(1, '\0') +
                              packetOf("urn:first", "K&#xF6;ln").replace("</rdf:Description>", title);
    file.seek(0);
    // The segment goes right behind the two bytes that start a JPEG file. Its length is written
    // with the high byte first and counts its own two bytes, hence the + 2; the marker before it
    // isn't counted.
    file.write(content.first(2) + "\xff\xe1" + char((packet.size() + 2) >> 8) + char(packet.size() + 2) + packet +
               content.mid(2));
    file.close();

    const XmpPacket read(XmpPacket::bytesInFile(picture).value_or(QByteArray()));
    EXPECT_EQ(read.texts(u"ns1:Customer"_s), QStringList(u"K\u00f6ln"_s));
    EXPECT_EQ(read.localizedText(u"ns1:Title"_s, nullptr, {}, u"x-default"_s), u"Gr\u00fcn"_s);
    EXPECT_EQ(read.localizedText(u"ns1:Title"_s, nullptr, {}, u"en"_s), u"Green"_s);
}

TEST(XmpPacket, SurvivesAFileThatCrashesTheLibrary)
{
#ifdef NEVARO_IS_SANITIZED
    GTEST_SKIP() << "The library's fault would count as one of ours.";
#endif
    // The library reads behind the end of the file, or wants more memory than its process may have.
    for (const char *wrongLength : {"04000000", "60000000"}) {
        QTemporaryFile film;
        ASSERT_TRUE(film.open());
        // The lengths announce 67,108,864 and 1,610,612,736 bytes, but only four more follow.
        film.write(QByteArray::fromHex("464c560100 00000009 00000000 12 00001f 00000000000000 020009") + "onXMPData" +
                   QByteArray::fromHex("08 00000001 0007") + "liveXML" + QByteArray::fromHex("0c") +
                   QByteArray::fromHex(wrongLength) + QByteArray::fromHex("0000002a"));
        film.flush();
        EXPECT_EQ(XmpPacket::bytesInFile(film.fileName()), std::nullopt) << wrongLength;
        EXPECT_FALSE(XmpPacket(packetOf("urn:first", "Anna")).writeInto(film.fileName())) << wrongLength;
    }

    // This one can be read. The length of a banner, which comes before the address for copyright, matters only to who writes one.
    QTemporaryFile recording;
    ASSERT_TRUE(recording.open());
    recording.write(QByteArray::fromHex("3026b2758e66cf11a6d900aa0062ce6c 3e00000000000000 01000000 0102"
                                        "fab3112223bdd211b4b700a0c955fc6e 2000000000000000 00000000 00000070"
                                        "3626b2758e66cf11a6d900aa0062ce6c 1800000000000000"));
    recording.flush();
    EXPECT_NE(XmpPacket::bytesInFile(recording.fileName()).value_or(QByteArray()), QByteArray());
    // The address decides which property this is, not the prefix, so ns1 serves here as well.
    const QByteArray address = packetWith("http://ns.adobe.com/xap/1.0/rights/", "<ns1:WebStatement>a</ns1:WebStatement>");
    EXPECT_FALSE(XmpPacket(address).writeInto(recording.fileName()));
}

TEST(XmpPacket, LeavesAPictureWholeThatCannotHoldIt)
{
    QTemporaryFile picture;
    ASSERT_TRUE(picture.open());
    // The sizes are right, so it isn't a damaged file that is refused: 0x1a is 26, made of 8
    // letters, 4 bytes of length, 13 of data and one that fills up to an even number.
    const QByteArray content =
        "RIFF" + QByteArray::fromHex("1a000000") + "WEBPVP8L" + QByteArray::fromHex("0d000000 2f000000 10071011 118888fe 0700");
    picture.write(content);
    picture.flush();
    EXPECT_FALSE(XmpPacket(packetOf("urn:first", "Anna")).writeInto(picture.fileName()));
    picture.seek(0);
    EXPECT_EQ(picture.readAll(), content);
}
