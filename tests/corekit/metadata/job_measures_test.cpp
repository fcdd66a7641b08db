#include "corekit/metadata/job_measures.h"

#include "platform/helper_process.h"
#include "support/files.h"
#include "support/sample_pdf.h"

#include <gtest/gtest.h>

#include <QDir>
#include <QImage>
#include <QImageWriter>
#include <QTemporaryDir>

#include <sys/stat.h>

using namespace ZECore;
using namespace Qt::StringLiterals;

TEST(JobMeasures, PagesAndPicturesAreMeasuredInPoints)
{
    const QTemporaryDir root;
    writeFile(root.filePath(u"a.pdf"_s), twoPagePdf);
    const JobMeasures document = measureJob(root.filePath(u"a.pdf"_s), 64).value();
    EXPECT_EQ(document.pages, 2);
    EXPECT_TRUE(document.width == 200 && document.height == 100);
    EXPECT_EQ(QImage::fromData(document.thumbnail).size(), QSize(64, 32));

    constexpr int dotsPerMeterAt300Dpi = 11811;
    QImage image(300, 600, QImage::Format_RGB32);
    image.setDotsPerMeterX(dotsPerMeterAt300Dpi);
    image.setDotsPerMeterY(dotsPerMeterAt300Dpi);
    ASSERT_TRUE(image.save(root.filePath(u"b.png"_s)));
    const JobMeasures picture = measureJob(root.filePath(u"b.png"_s)).value();
    EXPECT_EQ(picture.pages, 1);
    EXPECT_TRUE(picture.width == 72 && picture.height == 144);

    // Both are shown upright.
    writeFile(root.filePath(u"turned.pdf"_s), QByteArray(twoPagePdf).replace("/Count 2", "/Count 2/Rotate 90"));
    QImageWriter writer(root.filePath(u"turned.jpg"_s));
    writer.setTransformation(QImageIOHandler::TransformationRotate270);
    ASSERT_TRUE(writer.write(image.scaled(200, 100)));
    for (const QString &turned : {u"turned.pdf"_s, u"turned.jpg"_s}) {
        const JobMeasures measures = measureJob(root.filePath(turned), 64).value();
        EXPECT_LT(measures.width, measures.height) << turned;
        EXPECT_EQ(QImage::fromData(measures.thumbnail).size(), QSize(32, 64)) << turned;
    }

    // What a document says about itself counts for nothing.
    const QByteArray texts = "/Info <</Title(Spring\\nPages: 16\\nPage size: 9 x 9\\nPage rot: 90)>>";
    writeFile(root.filePath(u"titled.pdf"_s), QByteArray(twoPagePdf).replace("/Root", texts + "/Root"));
    const JobMeasures titled = measureJob(root.filePath(u"titled.pdf"_s)).value();
    EXPECT_TRUE(titled.pages == 2 && titled.width == 200 && titled.height == 100) << titled.pages;

    // The margin of a cropped page isn't shown.
    writeFile(root.filePath(u"cropped.pdf"_s), QByteArray(twoPagePdf).replace("/Count 2", "/Count 2/CropBox[50 0 150 25]"));
    const JobMeasures cropped = measureJob(root.filePath(u"cropped.pdf"_s), 64).value();
    EXPECT_TRUE(cropped.width == 100 && cropped.height == 25) << cropped.width;
    EXPECT_EQ(QImage::fromData(cropped.thumbnail).size(), QSize(64, 16));

    // A banner of five meters, in units of ten points. Its second page can't be read, and need not be: a personalised job may
    // have hundreds of thousands.
    const QByteArray secondPage = "4 0 obj <<";
    writeFile(root.filePath(u"banner.pdf"_s),
              QByteArray(twoPagePdf).replace("/Type/Page/", "/Type/Page/UserUnit 10/").replace(secondPage, secondPage + "/A["));
    const JobMeasures banner = measureJob(root.filePath(u"banner.pdf"_s)).value();
    EXPECT_TRUE(banner.width == 2000 && banner.height == 1000) << banner.width;

    writeFile(root.filePath(u"c.pdf"_s), "%PDF-broken");
    writeFile(root.filePath(u"d.png"_s), "x");
    writeFile(root.filePath(u"half an upload.pdf"_s), twoPagePdf + "5 0 obj <<>> endobj\n");
    // Anybody could have put this link there.
    ASSERT_TRUE(QDir(root.path()).mkdir(u"open"_s) && QFile::link(u"../a.pdf"_s, root.filePath(u"open/e.pdf"_s)));
    ASSERT_EQ(::chmod(QFile::encodeName(root.filePath(u"open"_s)), ACCESSPERMS), 0);
    for (const QString &other : {u"c.pdf"_s, u"d.png"_s, u"half an upload.pdf"_s, u"open/e.pdf"_s, u"."_s, u"nowhere"_s})
        EXPECT_FALSE(measureJob(root.filePath(other), 64)) << other;
}

// Where the program that counts pages is missing, or the system allows no further one, the file may have any number of them.
TEST(JobMeasures, PagesThatNobodyCouldCountAreALostAnswer)
{
    const QTemporaryDir root;
    writeFile(root.filePath(u"a.pdf"_s), twoPagePdf);
    const QByteArray path = qgetenv("PATH");
    const int lostAnswers = platform::lostAnswers();
    qputenv("PATH", "/nowhere");
    EXPECT_FALSE(measureJob(root.filePath(u"a.pdf"_s)));
    qputenv("PATH", path);
    EXPECT_GT(platform::lostAnswers(), lostAnswers);
}

// Cameras write the resolution into EXIF alone, and TIFF is nothing else than that.
TEST(JobMeasures, ResolutionAndPagesOfExifAndTiffCount)
{
    const QTemporaryDir root;
    QImage image(300, 600, QImage::Format_RGB32);
    image.fill(Qt::white);
    const QString photo = root.filePath(u"photo.jpg"_s);
    ASSERT_TRUE(image.save(photo));
    QByteArray content = contentOf(photo);
    // Without the resolution that Qt has written, but with one of 300 dots per inch in EXIF.
    const qsizetype density = content.indexOf("JFIF") + 7;
    content[density] = 0;
    const auto measureWith = [&](const char *exifInHex) {
        const QByteArray exif = "Exif" + QByteArray::fromHex(exifInHex);
        writeFile(photo, QByteArray(content).insert(2, QByteArray::fromHex("ffe1") + char(0) + char(exif.size() + 2) + exif));
        return measureJob(photo).value();
    };
    const JobMeasures measures = measureWith("0000 4d4d002a 00000008 0002"
                                             "011a 0005 00000001 00000026 011b 0005 00000001 00000026 00000000"
                                             "0000012c 00000001");
    EXPECT_TRUE(measures.width == 72 && measures.height == 144) << measures.width;
    const JobMeasures withoutUnit = measureWith("0000 4d4d002a 00000008 0003"
                                                "011a 0005 00000001 00000032 011b 0005 00000001 00000032"
                                                "0128 0003 00000001 00010000 00000000"
                                                "00000001 00000001");
    EXPECT_TRUE(withoutUnit.width == 300 && withoutUnit.height == 600) << withoutUnit.width;

    // Two pages of 8 x 16 pixels in grey, at 4 pixels per inch.
    const auto page = [](int place, int next) {
        const QByteArray grey(8 * 16, 'x');
        QByteArray bytes;
        QDataStream stream(&bytes, QIODevice::WriteOnly);
        stream.setByteOrder(QDataStream::LittleEndian);
        constexpr quint16 entries = 11;
        constexpr quint16 shortNumber = 3;
        constexpr quint16 number = 4;
        constexpr quint16 fraction = 5;
        const quint32 behind = quint32(place + 2 + 12 * entries + 4);
        const auto entry = [&](quint16 tag, quint16 type, quint32 value) { stream << tag << type << quint32(1) << value; };
        stream << entries;
        entry(256, number, 8);                    // width
        entry(257, number, 16);                   // height
        entry(258, shortNumber, 8);               // bits for each colour
        entry(259, shortNumber, 1);               // not compressed
        entry(262, shortNumber, 1);               // grey, and 0 is black
        entry(273, number, behind + 8);           // where the pixels lie
        entry(277, shortNumber, 1);               // colours
        entry(278, number, 16);                   // rows in one piece
        entry(279, number, quint32(grey.size())); // bytes in one piece
        entry(282, fraction, behind);             // pixels for each inch, across
        entry(283, fraction, behind);             // and down
        stream << quint32(next) << quint32(4) << quint32(1);
        return bytes + grey;
    };
    constexpr int start = 8;
    const int second = start + int(page(start, 0).size());
    writeFile(root.filePath(u"scan.tif"_s), QByteArray::fromHex("49492a0008000000") + page(start, second) + page(second, 0));
    const JobMeasures scan = measureJob(root.filePath(u"scan.tif"_s), 16).value();
    EXPECT_EQ(scan.pages, 2);
    EXPECT_TRUE(scan.width == 144 && scan.height == 288) << scan.width;
    EXPECT_EQ(QImage::fromData(scan.thumbnail).size(), QSize(8, 16));
}

// Such a TIFF file may have more than four gigabytes.
TEST(JobMeasures, ResolutionOfAWideTiffCounts)
{
    QByteArray bytes;
    QDataStream stream(&bytes, QIODevice::WriteOnly);
    constexpr quint16 shortNumber = 3;
    constexpr quint16 fraction = 5;
    const auto entry = [&](quint16 tag, quint16 type, quint64 value) { stream << tag << type << quint64(1) << value; };
    const auto number = [&](quint16 tag, quint64 value) { entry(tag, shortNumber, value << 48); };
    stream.writeRawData("MM\0\x2b\0\x08\0\0", 8);
    stream << quint64(16) << quint64(12);
    number(256, 8);                             // width
    number(257, 16);                            // height
    number(258, 8);                             // bits for each colour
    number(259, 1);                             // not compressed
    number(262, 1);                             // grey, and 0 is black
    number(273, 16 + 8 + 12 * 20 + 8);          // where the pixels lie
    number(277, 1);                             // colours
    number(278, 16);                            // rows in one piece
    number(279, 8 * 16);                        // bytes in one piece
    entry(282, fraction, quint64(4) << 32 | 1); // pixels for each centimeter, across
    entry(283, fraction, quint64(4) << 32 | 1); // and down
    number(296, 3);                             // the centimeter
    stream << quint64(0);
    const QTemporaryDir root;
    writeFile(root.filePath(u"banner.tif"_s), bytes + QByteArray(8 * 16, 'x'));
    const JobMeasures banner = measureJob(root.filePath(u"banner.tif"_s)).value();
    EXPECT_TRUE(banner.width == 57 && banner.height == 113) << banner.width;
}
