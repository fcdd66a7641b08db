#include "corekit/files/file_handler.h"
#include "corekit/files/job_name.h"

#include <gtest/gtest.h>

#include <QDir>
#include <QFile>
#include <QTemporaryDir>

using namespace ZECore;

TEST(JobName, APrefixIsKnownByItsCheckCharacter)
{
    const QString prefix = JobName::prefixFor(4711);
    const QString name = JobName::make(prefix, "_" + JobName::prefixFor(1) + "_a/b.pdf");
    EXPECT_EQ(name.count('_'), 3) << "the old prefix is gone, the slash is no slash";
    EXPECT_EQ(JobName::getPrefix(name), prefix);
    QString changed = name;
    changed[3] = changed[3] == '0' ? '1' : '0';
    for (const QString &other :
         {QString("_draft_v2.pdf"), QString("_example_v2.pdf"), QString("a.pdf"), changed, '_' + prefix + '_'})
        EXPECT_TRUE(JobName::getPrefix(other).isEmpty()) << qPrintable(other);
    const QString longName = JobName::make(prefix, QString(300, QChar(0xe4)) + ".pdf");
    EXPECT_LE(longName.toUtf8().size(), 255);
    EXPECT_TRUE(longName.endsWith(".pdf"));
}

// Asked, never tried: a fault here would cost the machine.
TEST(FileHandler, WhatLeadsToTooMuchIsNotRemovable)
{
    for (const char *path :
         {"", "/", ".", "job", "//", "/..", "/../..", "/tmp/..", "/tmp/a/../..", "/tmp/./..", "/etc", "/home/", "../a/b"})
        EXPECT_FALSE(FileHandler::isRemovable(path)) << path;
    EXPECT_TRUE(FileHandler::isRemovable("/tmp/a"));
    EXPECT_TRUE(FileHandler::isRemovable("/data/jobs/..a/b..pdf"));
}

TEST(FileHandler, ALinkIsRemovedAndNotWhatItLeadsTo)
{
    QTemporaryDir dir;
    QDir(dir.path()).mkpath("job/inner");
    QDir(dir.path()).mkpath("outside/kept");
    ASSERT_TRUE(QFile::link(dir.filePath("outside"), dir.filePath("job/link")));
    EXPECT_TRUE(FileHandler::remove(dir.filePath("job")));
    EXPECT_FALSE(QFile::exists(dir.filePath("job")));
    EXPECT_TRUE(QFile::exists(dir.filePath("outside/kept")));
}

TEST(FileHandler, FoldersAreCopiedWithNamesOfAnyEncoding)
{
    QTemporaryDir dir;
    QDir(dir.path()).mkpath("job/inner");
    const QByteArray odd = QFile::encodeName(dir.filePath("job/inner/")) + "\xe4.tif";
    FILE *file = ::fopen(odd, "w");
    ASSERT_TRUE(file);
    ::fputs("content", file);
    ::fclose(file);
    ASSERT_TRUE(FileHandler::copy(dir.filePath("job"), dir.filePath("copy")));
    EXPECT_EQ(FileHandler::getByteCount(dir.filePath("copy")), 7);
    EXPECT_FALSE(FileHandler::copy(dir.filePath("job"), dir.filePath("copy"))) << "nothing is replaced";
    EXPECT_EQ(QDir(dir.path()).entryList(QDir::AllEntries | QDir::Hidden | QDir::NoDotAndDotDot).size(), 2);
}
