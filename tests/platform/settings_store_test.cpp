#include "platform/settings_store.h"

#include <gtest/gtest.h>

#include <QElapsedTimer>
#include <QFile>

#include <csignal>
#include <sys/resource.h>

using namespace platform;

TEST(SettingsStore, ALockLeftByAKilledProgramHoldsNobodyUp)
{
    const ProgramId program{"Tests", "Killed"};
    const QString file = openSettings(SettingsScope::User, program)->fileName();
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
    rlimit before{};
    ::getrlimit(RLIMIT_FSIZE, &before);
    const rlimit tight{1000, before.rlim_max};
    const auto handler = std::signal(SIGXFSZ, SIG_IGN);
    ::setrlimit(RLIMIT_FSIZE, &tight);
    openSettings(SettingsScope::User, program)->setValue("longer", QString(2000, 'x'));
    ::setrlimit(RLIMIT_FSIZE, &before);
    std::signal(SIGXFSZ, handler);
    // Newer versions of Qt keep the change in memory, and write it later.
    ASSERT_TRUE(file.open(QIODevice::ReadOnly));
    EXPECT_EQ(file.readAll(), "[General]\nkey=value\n");
    EXPECT_TRUE(isStored(file.fileName(), "key", "value"));
    EXPECT_FALSE(isStored(file.fileName(), "longer", QString(2000, 'x')));
    EXPECT_TRUE(file.remove());
}
