#include "designer/stand_in/example_flows.h"
#include "designer/stand_in/stand_in.h"

#include <gtest/gtest.h>

using namespace Qt::StringLiterals;

// The stand-in itself must be right, or every other test is wrong.
TEST(StandIn, KeepsFlowsFoldersAndStates)
{
    StandIn server(exampleFlows());
    ASSERT_EQ(server.flowIds().size(), 3);
    const auto flow = server.flow(u"3"_s);
    const auto in = flow->getFlowObjects().first();
    EXPECT_EQ(in.getName(), u"In"_s);
    EXPECT_TRUE(QFileInfo(in.getFolderPath()).isDir());
    EXPECT_EQ(flow->getOutgoingConnections(in.getId()).size(), 1);

    server.start(u"3"_s);
    // Asking moves the state on: the same call reads Starting first, then Running.
    EXPECT_EQ(server.state(u"3"_s), u"Starting"_s);
    EXPECT_EQ(server.state(u"3"_s), u"Running"_s);
    EXPECT_FALSE(server.remove(u"3"_s));
}
