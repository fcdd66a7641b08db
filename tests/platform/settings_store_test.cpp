#include "platform/settings_store.h"

#include <gtest/gtest.h>

#include <QElapsedTimer>
#include <QFile>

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
