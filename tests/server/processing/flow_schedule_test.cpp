#include "env/env_manager.h"
#include "platform/settings_store.h"
#include "server/support/flow_maker.h"
#include "server/support/idle_server.h"

#include <gtest/gtest.h>

#include <QSettings>

#include <thread>

using namespace ZECore;
using namespace Qt::StringLiterals;

namespace {

const QString memoryKey = u"FlowsToReactivate"_s;

class Schedule : public testing::Test, protected IdleServer
{
protected:
    void submit(const QString &flowId)
    {
        FlowMaker maker(flowId, "Flow " + flowId);
        maker.connect(maker.element("Folder", "In"), maker.element("Folder", "Out"));
        ASSERT_TRUE(submission.submitFlow(maker.flow().toXmlString(), true).done);
    }

    void stopBelow(const char *megabytes)
    {
        EXPECT_TRUE(settings.submit("<UserPreferences><Group><UserPreference QSettingsKey=\"Processing/StopIfFreeDiskSpace\">" +
                                    QString(megabytes) + "</UserPreference></Group></UserPreferences>"));
    }

    std::unique_ptr<QSettings> memory() const
    {
        return platform::openSettings(platform::SettingsScope::User, EnvManager::serverId());
    }
};

} // namespace

TEST_F(Schedule, FlowsThatStartAtTheSameTimeAreAllRemembered)
{
    constexpr int flowCount = 8;
    for (int id = 1; id <= flowCount; ++id)
        submit(QString::number(id));
    schedule.startRemembering();
    std::vector<std::jthread> users;
    for (int id = 1; id <= flowCount; ++id)
        users.emplace_back([this, id] { EXPECT_TRUE(schedule.startFlowById(QString::number(id))); });
    users.clear();
    EXPECT_EQ(memory()->value(memoryKey).toString().split(';').size(), flowCount);
}

TEST_F(Schedule, AFlowThatIsStoppedWhileItsFoldersAreCheckedDoesNotStart)
{
    submit("1");
    memory()->setValue(memoryKey, "1");
    schedule.recallFlows(false);
    schedule.reactivateFlows([this](const Flow &flow) {
        schedule.stopFlowById(flow.getId());
        return FlowSchedule::Readiness::Ready;
    });
    EXPECT_EQ(flows.getFlowState("1"), FlowState::Ready);
}

TEST_F(Schedule, AFlowThatCannotStartOnAFullDiskIsTriedAgain)
{
    submit("1");
    memory()->setValue(memoryKey, "1");
    schedule.recallFlows(false);
    for (const auto &[megabytes, state] : {std::pair("100000000", FlowState::Ready), std::pair("0", FlowState::Starting)}) {
        stopBelow(megabytes);
        schedule.reactivateFlows([](const Flow &) { return FlowSchedule::Readiness::Ready; });
        EXPECT_EQ(flows.getFlowState("1"), state) << megabytes;
    }
}
