/*
 * Checks that settings survive what goes wrong around them: a lock file left behind, a full disk,
 * and changes that size and time of the file do not show. The tests write through openSettings or
 * QSettings, then read the file or ask isStored what is really on disk. Each removes its file at
 * the end.
 */
#include "platform/settings_store.h"
#include "support/full_disk.h"

#include <gtest/gtest.h>

#include <QElapsedTimer>
#include <QFile>

#include <algorithm>
#include <unistd.h>

using namespace platform;

TEST(SettingsStore, ALockLeftByAKilledProgramHoldsNobodyUp)
{
    const ProgramId program{"Tests", "Killed"};
    const QString file = openSettings(SettingsScope::User, program)->fileName();
    // An empty lock names no holder whose end could be noticed, so the store must get past it by
    // itself, within the ten seconds below.
    QFile lock(file + ".lock");
    ASSERT_TRUE(lock.open(QIODevice::WriteOnly));
    lock.close();
    QElapsedTimer time;
    time.start();
    const auto settings = openSettings(SettingsScope::User, program);
    settings->setValue("key", "value");
    settings->sync();
    EXPECT_LT(time.elapsed(), 10'000);
    EXPECT_EQ(openSettings(SettingsScope::User, program)->value("key"), "value");
    EXPECT_TRUE(QFile::remove(file));
}

TEST(SettingsStore, AFullDiskCostsOnlyTheChange)
{
    const ProgramId program{"Tests", "Full"};
    openSettings(SettingsScope::User, program)->setValue("key", "value");
    QFile file(openSettings(SettingsScope::User, program)->fileName());
    {
        // The value of 2000 characters is longer than the 1000 given here. The limit ends with
        // this block, before the writes further down.
        const FullDisk disk(1000);
        openSettings(SettingsScope::User, program)->setValue("longer", QString(2000, 'x'));
    }
    // Newer versions of Qt keep the change in memory, and write it later.
    ASSERT_TRUE(file.open(QIODevice::ReadOnly));
    // The old content is still complete; a file emptied before the failed write would show here.
    EXPECT_EQ(file.readAll(), "[General]\nkey=value\n");
    int handles[200]; // of a busy server
    for (int &handle : handles)
        handle = ::dup(STDERR_FILENO);
    // Both words have five letters, and the file's time is set to the same second each time. An
    // answer remembered by size and time would be wrong in the second round, so isStored has to go
    // by the content.
    for (const char *value : {"other", "value"}) { // of one length, in one moment
        QSettings(file.fileName(), QSettings::IniFormat).setValue("key", value);
        QFile written(file.fileName());
        ASSERT_TRUE(written.open(QIODevice::ReadWrite));
        EXPECT_TRUE(written.setFileTime(QDateTime::fromSecsSinceEpoch(1), QFile::FileModificationTime));
        EXPECT_TRUE(isStored(file.fileName(), "key", value));
    }
    std::ranges::for_each(handles, ::close);
    EXPECT_FALSE(isStored(file.fileName(), "key", "other"));
    EXPECT_TRUE(file.remove());
}
