/*
 * Checks what an active flow is made of, once its elements have been turned into runnables.
 * FlowMaker builds a flow, freeze() hands it to an ActiveFlow, and addProblemFolder() or
 * addFolders() append to its runnables, which are then asked for their folder or scan period. The
 * last test takes the longer path through the server's processor and reads the reported problems
 * from the shared ElementProblems instance.
 */
#include "server/processing/active_flow.h"

#include "server/support/flow_maker.h"
#include "server/support/idle_server.h"
#include "support/files.h"

#include <gtest/gtest.h>

#include <QTimeZone>

using namespace ZECore;
using namespace Qt::StringLiterals;
using namespace std::chrono_literals;

// 2 March 2026 is a Monday.
TEST(ActiveFlow, AFolderIsOpenInTheTimeWindowsOfItsElement)
{
    struct Case
    {
        Fields fields;
        QDateTime open;
        QDateTime closed;
    };
    // The zone is fixed, so that 29 March falls on the change to summer time, when clocks in
    // Berlin go from 02:00 straight to 03:00. The window from 02:00 to 02:45 lies wholly in the
    // skipped hour and is expected to be open at 03:00 instead.
    const auto at = [](int day, int hour) { return QDateTime(QDate(2026, 3, day), QTime(hour, 0), QTimeZone("Europe/Berlin")); };
    // In the last case the days are counted back from the end: 31 March is day 1 and 30 March is
    // day 2, so the window is open on the 30th and closed on the 2nd.
    const Case cases[] = {
        {{{"TimeOfDayWindow", "Yes"}, {"AllowFromHour", "08:30"}, {"AllowToHour", "17:00"}}, at(2, 9), at(2, 8)},
        // On 29 March there is no such time.
        {{{"TimeOfDayWindow", "Yes"}, {"AllowFromHour", "02:00"}, {"AllowToHour", "02:45"}}, at(29, 3), at(29, 4)},
        {{{"DayOfWeekWindow", "Yes"}, {"AllowFromDay", "Monday"}, {"AllowToDay", "Friday"}}, at(2, 9), at(7, 9)},
        {{{"DayOfMonthWindow", "Yes"}, {"Day", "2"}, {"RelativeTo", "End of the month"}}, at(30, 9), at(2, 9)},
    };
    for (const Case &window : cases) {
        FlowMaker maker(u"1"_s, u"Ads"_s);
        const FlowObject folder = maker.element(u"Folder"_s, u"In"_s);
        // Without window fields a folder is open at any time, so the results below come from the
        // fields that are set next.
        EXPECT_TRUE(timeWindowOf(folder).isAlwaysOpen());
        setFields(folder, window.fields);
        EXPECT_TRUE(timeWindowOf(folder).accordWithTime(window.open)) << window.fields.begin()->first;
        EXPECT_FALSE(timeWindowOf(folder).accordWithTime(window.closed)) << window.fields.begin()->first;
    }
}

TEST(ActiveFlow, ItsFirstConnectedProblemElementTakesTheProblemJobs)
{
    const IdleServer server;
    const QString all = server.settings.values()->problemFiles;
    // The narrow scope watches the subfolder with the flow's name, here "Ads", while the wide one
    // watches the problem folder of the whole server.
    for (const auto &[scope, watched] : {std::pair(u"This flow only"_s, all + u"/Ads"_s), {u"All flows"_s, all}}) {
        FlowMaker maker(u"1"_s, u"Ads"_s);
        // This one is made first but has no connection. If it were chosen, the id compared at the
        // end would differ.
        maker.element(u"ProblemFilesFolder"_s, u"Unconnected"_s);
        const FlowObject element = maker.element(u"ProblemFilesFolder"_s, u"Problems"_s);
        setFields(element, {{"ProblemFilesFolderScope", scope}});
        maker.connect(element, maker.element(u"Folder"_s, u"Out"_s));
        ActiveFlow active{.flow = maker.flow().freeze(), .settings = &server.settings};
        addProblemFolder(active);
        ASSERT_EQ(active.runnables.size(), 1u) << scope.toStdString();
        const auto folder = std::dynamic_pointer_cast<BasicWatchFolder>(active.runnables.front());
        EXPECT_EQ(folder->getFolder(), watched);
        EXPECT_EQ(folder->flowObjectId(), element.getId());
    }
}

TEST(ActiveFlow, ARunningFlowFollowsTheScanPreferences)
{
    IdleServer server;
    const QString root = server.settings.values()->root;
    FlowMaker maker(u"1"_s, u"Ads"_s);
    const FlowObject in = maker.folder(u"In"_s, root + u"/in"_s);
    const FlowObject middle = maker.folder(u"Middle"_s, root + u"/middle"_s);
    maker.connect(in, middle);
    maker.connect(middle, maker.element(u"Folder"_s, u"Out"_s));
    ActiveFlow active{.flow = maker.flow().freeze(), .settings = &server.settings};
    addFolders(active);
    // Rounding up allows for a wait that is slightly shorter than the period: 9.99 s would count
    // as 10 s.
    const auto periods = [&] {
        QList<std::chrono::seconds> seconds;
        for (const auto &runnable : active.runnables)
            seconds << std::chrono::ceil<std::chrono::seconds>(std::dynamic_pointer_cast<WatchFolder>(runnable)->scan());
        return seconds;
    };
    // "In" has nothing before it and gets the period for input folders, "Middle" follows another
    // folder and gets the one for intermediate folders. "Out" adds no runnable.
    EXPECT_EQ(periods(), (QList{10s, 100s}));
    ASSERT_TRUE(
        server.settings.submit(u"<UserPreferences><Group>"
                               "<UserPreference QSettingsKey=\"Processing/ScanInputFolderEverySeconds\">2</UserPreference>"
                               "<UserPreference QSettingsKey=\"Processing/ScanIntermFolderEverySeconds\">3</UserPreference>"
                               "</Group></UserPreferences>"_s));
    // The runnables are the same as before, so they have to look up the period at scan time
    // instead of keeping the one from their creation.
    EXPECT_EQ(periods(), (QList{2s, 3s}));
}

// Nobody would notice that a timer never runs, or that no more files are taken.
TEST(ActiveFlow, ElementsThatCannotWorkAreNamedOnTheDashboard)
{
    IdleServer server;
    FlowMaker maker(u"1"_s, u"Ads"_s);
    const FlowObject element = maker.element(u"Compress"_s, u"Newsletter"_s);
    maker.connect(element, maker.element(u"Folder"_s, u"Out"_s));
    setFields(element, {{"Type", "Ticker"}});
    const QString list = server.settings.values()->propertySets + "/1/leaveOriginalsList.xml";
    writeFile(list, "damaged");
    const FlowObject photos = maker.folder(u"Photos"_s, server.settings.values()->root + "/photos");
    setFields(photos, {{"LeaveOriginals", "Yes"}, {"LeaveOriginalsListPathExported", list}});
    maker.connect(photos, maker.element(u"Folder"_s, u"Copies"_s));
    // An element that cannot work does not keep the rest of its flow from being activated.
    ASSERT_TRUE(server.processor.process(maker.flow().freeze()));
    const QList<ElementProblem> problems = ElementProblems::instance().all();
    ASSERT_EQ(problems.size(), 2);
    EXPECT_TRUE(problems[0].message.contains("'Newsletter' of flow 'Ads' does nothing"_L1)) << problems[0].message;
    EXPECT_TRUE(problems[1].message.contains(list)) << problems[1].message;
    EXPECT_TRUE(server.processor.deactivateFlow(u"1"_s));
    // The instance outlives this test, so a problem left behind would also be counted by later
    // tests in the same process.
    EXPECT_TRUE(ElementProblems::instance().all().isEmpty());
}
