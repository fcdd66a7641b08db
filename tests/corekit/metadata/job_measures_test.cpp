#include "corekit/metadata/job_measures.h"

#include "support/files.h"
#include "support/sample_pdf.h"

#include <gtest/gtest.h>

#include <QImage>
#include <QImageWriter>
#include <QTemporaryDir>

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

    writeFile(root.filePath(u"c.pdf"_s), "%PDF-broken");
    writeFile(root.filePath(u"d.png"_s), "x");
    for (const QString &other : {u"c.pdf"_s, u"d.png"_s, u"."_s, u"nowhere"_s})
        EXPECT_FALSE(measureJob(root.filePath(other), 64)) << other;
}
