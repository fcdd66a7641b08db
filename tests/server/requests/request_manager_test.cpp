/*
 * Feeds RequestManager with request lists in XML and reads the outcome from its status list, on
 * the parts of an IdleServer. A list is accepted at once and carried out on another thread, so the
 * tests poll the states with waitFor. They fix what becomes of the queue when a request throws,
 * when it is aborted while another one runs, and when ids are looked up or sorted.
 */
#include "server/requests/request_manager.h"

#include "corekit/xml/xml_node.h"
#include "server/requests/request.h"
#include "server/support/flow_maker.h"
#include "server/support/idle_server.h"
#include "server/support/named_plugin.h"
#include "support/thread_shortage.h"
#include "support/wait.h"

#include <gtest/gtest.h>

#include <latch>
#include <stdexcept>

using namespace ZECore;

namespace {

// An element that somebody else has made.
class Throwing : public NamedPlugin
{
public:
    Throwing() : NamedPlugin("Throwing") {}
    QStringList getData(const QString &, ILogInterface &, const QString &) override { throw std::runtime_error("no memory"); }
};

} // namespace

TEST(RequestManager, ARequestThatThrowsFailsAndTheNextOneIsCarriedOut)
{
    IdleServer server;
    server.tools.addPlugin("Throwing", std::make_shared<Throwing>());
    FlowMaker maker("1", "Jobs");
    maker.flow().createFromXml(
        "<Object Class=\"object\"><Fields><Type Editor=\"hide\">Throwing</Type><Colour Editor=\"askplugin\" "
        "Subtype=\"askplugin\" Validation=\"Standard\">red</Colour></Fields></Object>");
    XmlNode list{.name = "RequestList"};
    XmlNode &submit = list.add("Request").setAttribute("Type", "51").setAttribute("Id", "1");
    submit.add("Data").add("FlowXml", maker.flow().toXmlString());
    submit.add("Request").setAttribute("Type", "50").setAttribute("Id", "2");
    list.add("Request").setAttribute("Type", "54").setAttribute("Id", "3");

    RequestManager requests(server.parts);
    requests.parseRequestList(list.toXml());
    const auto statesOf = [&] {
        QStringList states;
        const auto status = XmlNode::parse(requests.getStatusList({1, 3}).toUtf8());
        for (const XmlNode &request : status->children)
            if (const XmlNode *state = request.child("Status"))
                states.append(state->attribute("State"));
        return states.join(' ');
    };
    // Request 1 ends in state 5 because its element throws, and request 3 still reaches state 4,
    // so the exception has not stopped the queue.
    EXPECT_TRUE(waitFor([&] { return statesOf() == "5 4"; })) << statesOf();
    EXPECT_FALSE(server.flows.getFlow("1"));
}

TEST(RequestManager, AnAbortReachesOnlyRequestsThatHaveNotBegun)
{
    IdleServer server;
    std::atomic<bool> hasBegun = false;
    std::atomic<Outcome> outcome = Outcome::NotYet;
    // Holds request 1 inside its handler, so that the abort surely falls between its beginning and
    // its end.
    std::latch aborted(1);
    server.parts.answerJobDetails = [&](ServerRequest &) {
        hasBegun = true;
        aborted.wait();
        // NotYet leaves request 1 in state 3, and it is asked again later. The latch stays open
        // once it has reached zero, so later calls pass it without waiting.
        return outcome.load();
    };
    RequestManager requests(server.parts, "anna");
    {
        // The list must be accepted even during the shortage. The block ends before the test waits
        // for request 1 to begin.
        const ThreadShortage noThreads;
        EXPECT_EQ(requests.parseRequestList("<RequestList><Request Type='100' Id='1'/><Request Type='102' Id='2'/>"
                                            "<Request Type='101' Id='03'/></RequestList>"),
                  "<SendResult><Success></Success></SendResult>");
    }
    EXPECT_TRUE(waitFor([&] { return hasBegun.load(); }));
    // No ids means all requests that have not begun: request 2 gets state 6, while request 1 stays
    // in state 3.
    requests.abortRequests({});
    aborted.count_down();

    const QString second = requests.getStatusList({2});
    EXPECT_TRUE(second.contains(R"(State="6")") && second.contains("<HeavyInfoList/>")) << second;
    EXPECT_EQ(requests.getStatusList({3}), "") << "ids are compared as texts";
    EXPECT_TRUE(requests.getStatusList({1}).contains(R"(State="3")"));
    outcome = Outcome::Done;
    EXPECT_TRUE(waitFor([&] { return requests.getStatusList({1}).contains(R"(State="4")"); }));
}

TEST(RequestManager, AStatusListOrdersIdsAsTexts)
{
    IdleServer server;
    RequestManager requests(server.parts);
    requests.parseRequestList(R"(<RequestList><Request Type="30" Id="9"><Request Id="1"/></Request><Request Id="8"/>)"
                              R"(<Request Type="30" Id="10"/></RequestList>)");
    const QString status = requests.getStatusList({8, 9, 10});
    EXPECT_LT(status.indexOf("Id=\"10\""), status.indexOf("Id=\"9\"")) << status;
    // indexOf gives -1 for an absent id, so the comparison before would also hold if request 10
    // were missing.
    EXPECT_TRUE(status.contains("Id=\"10\"")) << status;
    EXPECT_EQ(status.count("Id="), 2) << "without a type it is no request: " << status;
}
