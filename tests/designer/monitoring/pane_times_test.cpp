// The times that the real server writes, as the panes show them far from Greenwich.
#include "designer/monitoring/dashboard_pane.h"
#include "designer/monitoring/files_model.h"
#include "designer/monitoring/log_line.h"
#include "designer/monitoring/message_pane.h"
#include "designer/monitoring/statistics_pane.h"
#include "designer/running_flows.h"
#include "designer/shell/road.h"
#include "designer/user_input.h"
#include "support/files.h"
#include "support/time_zone.h"

#include <QTableView>
#include <QTimeZone>

using namespace Pictora;
using ZECore::FlowObject;

namespace {

// Jobs from "In" stay in "Waiting" with a state. What is put into "Archives" is unpacked.
std::shared_ptr<ZECore::Flow> flowWithTimes()
{
    FlowBuilder builder(u"Times"_s);
    const auto folder = [&builder](const QString &name, FlowBuilder::Fields fields = {}) {
        fields.insert(u"Name"_s, name);
        return builder.add(ZECore::ElementType::Folder, {}, fields);
    };
    const FlowObject waiting = folder(u"Waiting"_s, {{u"JobState"_s, u"Proof"_s}});
    const FlowObject out = folder(u"Out"_s);
    const FlowObject unpack = builder.add(ZECore::ElementType::Uncompress, {});
    builder.connect(folder(u"In"_s, {{u"MiniStat"_s, u"Yes"_s}}), waiting);
    // The hold on this connection lets a job rest in "Waiting", where the files model can then
    // list it.
    builder.connect(waiting, out, {{u"Hold"_s, u"Yes"_s}});
    builder.connect(folder(u"Archives"_s), unpack);
    builder.connect(unpack, out);
    return builder.flow();
}

class PaneTimes : public Road, public testing::WithParamInterface<const char *>
{
protected:
    // Waits for a text with a time, and expects one since the start of the test, as the clocks of the zone show it.
    void expectRecent(const char *what, const std::function<QString()> &text, const QString &format = {})
    {
        // A colon tells that a time has arrived. On a timeout the assertion leaves only this
        // method, so the test goes on with the next pane.
        ASSERT_TRUE(waitFor([&] { return text().contains(u':'); })) << what;
        bool isRecent = false;
        // The exact second that the server wrote is unknown, so each one since the start is tried,
        // with one to spare at either end. From a start at 12:00:00 until 12:00:03 it tries
        // 11:59:59 to 12:00:03, which matters when the minute turns meanwhile.
        for (QDateTime time = m_start.addSecs(-1); time < QDateTime::currentDateTimeUtc().addSecs(1); time = time.addSecs(1)) {
            const QDateTime there = time.toTimeZone(QTimeZone(GetParam()));
            isRecent |=
                text().contains(format.isEmpty() ? QLocale().toString(there, QLocale::ShortFormat) : there.toString(format));
        }
        EXPECT_TRUE(isRecent) << what << ": " << text();
    }

private:
    // Made before the test body starts its Designer and destroyed after it, as a fixture outlives
    // the locals of its test.
    const InTimeZone m_zone{GetParam()};
    const QDateTime m_start = QDateTime::currentDateTimeUtc();
};

} // namespace

TEST_P(PaneTimes, AreThoseOfTheClockOnTheWall)
{
    Designer designer;
    ASSERT_TRUE(designer.start());
    wizardOf(designer).reject();
    designer.core().workspace().flows.addFlow(flowWithTimes());
    const QMap<QString, QDir> folders = activate(designer, u"Times"_s);
    writeFile(folders[u"In"_s].filePath(u"a.pdf"_s));
    // The signature of a zip entry without an entry behind it, so it cannot be unpacked.
    writeFile(folders[u"Archives"_s].filePath(u"broken.zip"_s), "PK\3\4 and nothing else");
    ASSERT_TRUE(comesToHold(folders[u"Waiting"_s], 1));

    FilesModel files(designer.core().workspace().requests, nullptr);
    files.setFolders({{.folderPath = folders[u"Waiting"_s].path(), .flowId = {}, .elementId = {}, .elementName = {}}});
    files.open(files.index(0, 0));
    ASSERT_TRUE(waitFor([&] { return files.rowCount(files.index(0, 0)) == 1; }));
    // The indexes are fetched anew at every poll, because an old one may not outlast a change of
    // the model.
    for (const int column : {FilesModel::Modified, FilesModel::WaitingSince, FilesModel::EnteredState})
        expectRecent("files", [&] { return files.index(0, column, files.index(0, 0)).data().toString(); });

    const QAbstractItemModel &problems = *designer.window().dashboard().model();
    expectRecent("dashboard", [&] { return problems.index(0, 0, problems.index(0, 0)).data().toString(); });

    designer.choose(u"messagesViewAction"_s);
    const QAbstractItemModel &messages = *designer.window().messagePanes().first()->findChild<QTableView *>()->model();
    expectRecent("messages", [&] { return messages.index(0, int(GuiLib::LogColumn::Time)).data().toString(); }, u" hh:mm:"_s);

    designer.choose(u"statisticsViewAction"_s);
    const StatisticsPane &statistics = *designer.window().statisticsPanes().first();
    // Cuts out what stands between the label and the next double blank. The label's own colon goes
    // too, so the wait in expectRecent ends only on a time, and the time of "Last file:" cannot
    // pass for that of "First file:".
    for (const QString &label : {u"First file:"_s, u"Last file:"_s})
        expectRecent("statistics", [&] { return user::textOf(statistics, "summary").section(label, 1).section(u"  "_s, 0, 0); });
}

// The part after the slash names the test, as "Tokyo" from "Asia/Tokyo". A zone needs a slash, and
// GoogleTest takes only letters, digits and underscores in such a name.
INSTANTIATE_TEST_SUITE_P(Zones, PaneTimes, testing::ValuesIn(distantZones),
                         [](const auto &zone) { return std::string(std::strchr(zone.param, '/') + 1); });
