#include "designer/stand_in/example_flows.h"
#include "designer/stand_in/stand_in.h"

#include <gtest/gtest.h>

// The stand-in itself must be right, or every other test is wrong.
TEST(StandIn, KeepsFlowsFoldersAndStates)
{
    StandIn server(exampleFlows());
    ASSERT_EQ(server.flowIds().size(), 3);
    const auto flow = server.flow(QStringLiteral("3"));
    const auto in = flow->getFlowObjects().first();
    EXPECT_EQ(in.getName(), QStringLiteral("In"));
    EXPECT_TRUE(QFileInfo(in.getFolderPath()).isDir());
    EXPECT_EQ(flow->getOutgoingConnections(in.getId()).size(), 1);

    server.start(QStringLiteral("3"));
    EXPECT_EQ(server.state(QStringLiteral("3")), QStringLiteral("Starting"));
    EXPECT_EQ(server.state(QStringLiteral("3")), QStringLiteral("Running"));
    EXPECT_FALSE(server.remove(QStringLiteral("3")));
}
