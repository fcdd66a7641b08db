/*
 * Checks the data that accompany a job: datasets stored beside its ticket, the XMP packet embedded
 * in its file, and the clean-up of datasets that no ticket names. The fixture opens the tickets
 * and sets the datasets folder inside one temporary folder; makeJob() commits a job,
 * createDataset() writes a file and notes it in the IJT it is given, and removeUnreferenced()
 * later compares files with tickets. A changed IJT counts for that comparison only after it has
 * been saved through a claim.
 */
#include "corekit/jobs/file_manager.h"
#include "corekit/jobs/job_step.h"
#include "corekit/jobs/ticket_store.h"
#include "corekit/mail/mail_content.h"
#include "corekit/metadata/embedded_xmp.h"
#include "corekit/metadata/metadata_manager.h"
#include "corekit/tickets/count_manager.h"
#include "support/files.h"

#include <gtest/gtest.h>

#include <QDir>
#include <QFile>
#include <QTemporaryDir>

#include <sys/stat.h>

using namespace ZECore;
using namespace Qt::StringLiterals;

namespace {

// Two pages of 200 x 100 points and a packet for the document; readers find the objects without a table.
const QByteArray pdf = "%PDF-1.4\n"
                       "1 0 obj <</Type/Catalog/Pages 2 0 R/Metadata 5 0 R>> endobj\n"
                       "2 0 obj <</Type/Pages/Count 2/Kids[3 0 R 4 0 R]/MediaBox[0 0 200 100]>> endobj\n"
                       "3 0 obj <</Type/Page/Parent 2 0 R>> endobj\n"
                       "4 0 obj <</Type/Page/Parent 2 0 R>> endobj\n"
                       "5 0 obj <</Type/Metadata/Subtype/XML/Length 10>> stream\n<x:xmpmeta\nendstream endobj\n"
                       "trailer <</Root 1 0 R>>\n%%EOF\n";

class JobInfo : public testing::Test
{
protected:
    void SetUp() override
    {
        ASSERT_TRUE(root.isValid());
        EXPECT_TRUE(CountManager::instance().setFileName(root.filePath(u"CountSettings.xml"_s)));
        EXPECT_TRUE(FileManager::instance().open(root.filePath(u"tickets"_s)));
        MetadataManager::instance().setDatasetsFolder(root.filePath(u"datasets"_s));
    }
    ~JobInfo() override { FileManager::finalize(); }

    QString write(const QString &name, const QByteArray &content)
    {
        writeFile(root.filePath(name), content);
        return root.filePath(name);
    }

    // Moves the file into the job's own name in the root folder, so the name passed in is free for
    // another file afterwards.
    IJT makeJob(const QString &file)
    {
        JobStep step(u"1"_s, u"Jobs"_s);
        step.putNewJob(file, root.path(), {});
        EXPECT_TRUE(step.commit(Logging::instance()));
        return step.tickets().first();
    }

    QTemporaryDir root;
};

} // namespace

TEST_F(JobInfo, DatasetsComeBackWholeAfterThePacketOfTheJob)
{
    IJT job = makeJob(write(u"a.pdf"_s, pdf));
    MetadataManager &manager = MetadataManager::instance();
    // The length is given because the zero byte would otherwise end the array after one character.
    const QByteArray binary("a\0b", 3);
    ASSERT_TRUE(manager.createDataset(job, u"../x"_s, u"Opaque"_s, binary));
    ASSERT_TRUE(
        manager.createDataset(job, u"Email"_s, u"XML"_s, MetadataManager::createEmailMetadata({.subject = u"a < b"_s}).toXml()));
    const QList<JobDataset> datasets = manager.getJobDatasets(job);
    ASSERT_EQ(datasets.size(), 3);
    EXPECT_EQ(datasets[0].model, u"Embedded"_s);
    EXPECT_EQ(datasets[0].body, "<x:xmpmeta");
    EXPECT_EQ(datasets[1].body, binary);
    // The name contains "..", but the path made from it must not leave the datasets folder.
    EXPECT_TRUE(manager.getDatasetPath(job, u"../x"_s).startsWith(root.filePath(u"datasets"_s)));
    EXPECT_EQ(XmlNode::parse(datasets[2].body)->child(u"Subject"_s)->text, u"a < b"_s);

    // A script may attach any file. Anybody could have put this link in its place.
    const QString notes = write(u"notes.txt"_s, "notes");
    ASSERT_TRUE(QDir(root.path()).mkdir(u"open"_s) && QFile::link(notes, root.filePath(u"open/notes.txt"_s)));
    ASSERT_EQ(::chmod(QFile::encodeName(root.filePath(u"open"_s)), ACCESSPERMS), 0);
    // A QString is the path of a file to take in, whereas the QByteArray passed above is the
    // content itself.
    EXPECT_TRUE(manager.createDataset(job, u"Notes"_s, u"Opaque"_s, notes));
    EXPECT_EQ(contentOf(manager.getDatasetPath(job, u"Notes"_s)), "notes");
    EXPECT_TRUE(manager.getDatasetPath(job, u"Notes"_s).endsWith(u".txt"_s)); // or people couldn't open a report
    EXPECT_FALSE(manager.createDataset(job, u"Notes"_s, u"Opaque"_s, root.filePath(u"open/notes.txt"_s)));

    ASSERT_TRUE(QFile::remove(manager.getDatasetPath(job, u"Email"_s)));
    EXPECT_FALSE(manager.getJobDatasets(job)[2].error.isEmpty());

    // 200 << 20 is 209,715,200 bytes. The file is merely stretched to that size; the dataset must
    // be listed with an error and without its body, so that it is not loaded into memory.
    constexpr qint64 sizeOfFilm = 200 << 20;
    ASSERT_TRUE(QFile::resize(manager.getDatasetPath(job, u"Notes"_s), sizeOfFilm));
    EXPECT_TRUE(manager.getJobDatasets(job)[3].body.isEmpty());
    EXPECT_FALSE(manager.getJobDatasets(job)[3].error.isEmpty());
}

TEST_F(JobInfo, ThePacketIsThatOfTheFileAsItIsNow)
{
    // The three names have nine characters each, so the file keeps its size when it is rewritten
    // and only the content tells the versions apart. The second reading covers an answer that was
    // remembered from the first.
    for (const char *name : {"x:xmpmeta", "x:newmeta", "x:oldmeta"}) {
        const QString path = write(u"a.pdf"_s, QByteArray(pdf).replace("x:xmpmeta", name));
        for (int i = 0; i < 2; ++i)
            EXPECT_EQ(readXmpPacket(path), QByteArray("<") + name);
    }
}

// Opening with ReadWrite creates a file that does not exist, which is how the unfinished one below
// comes into being. Existing content stays.
static bool makeOld(const QString &path)
{
    QFile file(path);
    return file.open(QIODevice::ReadWrite) &&
           file.setFileTime(QDateTime::currentDateTime().addDays(-2), QFileDevice::FileModificationTime);
}

TEST_F(JobInfo, OnlyOldDatasetsThatNobodyNamesAreRemoved)
{
    IJT job = makeJob(write(u"a.txt"_s, "a"));
    IJT other = makeJob(write(u"b.txt"_s, "b"));
    MetadataManager &manager = MetadataManager::instance();
    ASSERT_TRUE(manager.createDataset(job, u"Shared"_s, u"XML"_s, QByteArray("1")));
    ASSERT_TRUE(manager.createDataset(job, u"Own"_s, u"XML"_s, QByteArray("2")));
    const QString shared = manager.getDatasetPath(job, u"Shared"_s);
    const QString replaced = manager.getDatasetPath(job, u"Own"_s);
    ASSERT_TRUE(manager.createDataset(job, u"Own"_s, u"XML"_s, QByteArray("3")));
    const QString own = manager.getDatasetPath(job, u"Own"_s);
    const QString unfinished = QFileInfo(own).path() + "/.0123456789abcdef0123456789abcdef.part";
    ASSERT_TRUE(makeOld(shared) && makeOld(replaced) && makeOld(own) && makeOld(unfinished));
    // Now two jobs name the shared dataset. The finished ticket of the other one must keep it
    // after the first ticket is removed, while the dataset named by the first alone goes.
    other.setDataset(job.getDatasets().at(0));
    ASSERT_TRUE(FileManager::instance().claim(job.getJobId()).save(job));
    ASSERT_TRUE(FileManager::instance().claim(other.getJobId()).save(other));
    TicketStore::instance().finish(other.getJobId());

    manager.removeUnreferenced();
    EXPECT_TRUE(QFile::exists(own));
    EXPECT_FALSE(QFile::exists(replaced) || QFile::exists(unfinished));
    FileManager::instance().claim(job.getJobId()).removeTicket();
    manager.removeUnreferenced();
    EXPECT_TRUE(QFile::exists(shared)) << "a finished job may go on in another flow";
    EXPECT_FALSE(QFile::exists(own));
}

TEST_F(JobInfo, DatasetsStayWhileTheTicketOfTheirJobCannotBeRead)
{
    IJT job = makeJob(write(u"a.txt"_s, "a"));
    MetadataManager &manager = MetadataManager::instance();
    ASSERT_TRUE(manager.createDataset(job, u"Order"_s, u"XML"_s, QByteArray("1")));
    const QString dataset = manager.getDatasetPath(job, u"Order"_s);
    ASSERT_TRUE(makeOld(dataset));
    // Not even root can read a folder as a file.
    const QString ticket = root.filePath(u"tickets/%1/%2.xml"_s.arg(job.getJobId().right(2), job.getJobId()));
    ASSERT_TRUE(QFile::remove(ticket));
    ASSERT_TRUE(QDir().mkdir(ticket));
    // Opens the store with a ticket that exists but can't be read. Its job may name the dataset,
    // so age alone must not be enough to remove it.
    ASSERT_TRUE(FileManager::instance().open(root.filePath(u"tickets"_s)));
    manager.removeUnreferenced();
    EXPECT_TRUE(QFile::exists(dataset));
}
