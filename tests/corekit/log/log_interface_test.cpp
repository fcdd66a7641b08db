/*
 * Checks which record a log interface keeps as its last, also in an interface attached to it, how
 * a message's placeholders are filled from a record and how a time stamp is shown. Language and
 * default locale belong to the whole process, so the last test puts them back.
 */
#include "corekit/log/localize_manager.h"
#include "corekit/log/log_manager.h"

#include <gtest/gtest.h>

#include <QLocale>

using namespace ZECore;

TEST(LogInterface, KnowsWhyAJobEnded)
{
    const auto log = LogManager::instance().createLogInterface("Move", "Jobs", "In");
    const auto watching = LogManager::instance().createLogInterface("Watch", "", "");
    log->attach(watching);
    EXPECT_EQ(log->lastRecord().type, LogType::None);
    log->log(LogType::Error, "first");
    log->log(LogType::Error, "second");
    EXPECT_EQ(log->lastRecord().text, "second");
    // Once a decisive record is there, a later normal error no longer replaces it.
    log->log(LogType::Warning, "decisive", LogWeight::Decisive);
    log->log(LogType::Error, "third");
    EXPECT_EQ(log->lastRecord().text, "decisive");
    EXPECT_EQ(log->lastRecord().flow, "Jobs");
    EXPECT_EQ(watching->lastRecord().text, "decisive");
    log->log(LogType::Error, "%1", QString(16 << 20, 'x'), LogWeight::Decisive);
    EXPECT_LT(log->lastRecord().argument.size(), 100'000);
}

TEST(LogMessage, PlaceholdersAreFilledInOnePass)
{
    const auto filled = [](const char *text, const QString &argument) {
        LogRecord record;
        record.operation = text;
        record.argument = argument;
        record.folder = "folder";
        record.outfolder = "outfolder";
        record.file = "file";
        return LocalizeManager::instance().getMessage(record);
    };
    EXPECT_EQ(filled("'%1' %2 %3 %4", "%2"), "'%2' folder outfolder file");
    EXPECT_EQ(filled("'%1'", ""), "'file'");
    // The argument is a list with commas between its items; conv puts a backslash before commas
    // and backslashes within one. %12 gives the second item, %13 nothing, and %10 is %1 followed
    // by a 0.
    EXPECT_EQ(filled("%12|%11|%13|%10", conv("a,b\\") + ',' + conv("c")), "c|a,b\\||a\\,b\\\\,c0");
    EXPECT_EQ(filled("100% of 5%", "x"), "100% of 5%");
}

TEST(LogMessage, TheDateIsWrittenAsTheSystemWritesIt)
{
    LocalizeManager::instance().setLanguage({}, "enUS");
    QLocale::setDefault(QLocale(QLocale::German, QLocale::Germany));
    const QString time = LocalizeManager::instance().getTimeText("2026-04-12T12:30:00.000Z");
    QLocale::setDefault(QLocale::system());
    LocalizeManager::finalize();
    EXPECT_TRUE(time.startsWith("12.04.26")) << time;
}
