#include "server/support/flow_maker.h"
#include "server/support/server_process.h"
#include "services/namespaces.h"
#include "services/ostrelserviceH.h"
#include "services/soap_context.h"

#include "corekit/base/sqlite_file.h"
#include "platform/secrets.h"
#include "server/support/designer_caller.h"
#include "support/wait.h"

#include <gtest/gtest.h>

#include <QCoreApplication>
#include <QDir>
#include <QRegularExpression>

using namespace ZECore;
using namespace ostrelservice;

namespace {

class DesignerCalls : public testing::Test
{
protected:
    void SetUp() override
    {
        ASSERT_TRUE(server.start());
        ASSERT_TRUE(waitFor([this] { return status() == "Server is Running"; }));
    }
    std::string status()
    {
        std::string text;
        Designer{server}(soap_call_ostrelservice__GetServerStatus, text);
        return text;
    }
    std::string stateOf(const char *flowId)
    {
        std::string state;
        Designer{server}(soap_call_ostrelservice__GetFlowStatus, flowId, state);
        return state;
    }

    ServerProcess server;
};

} // namespace

TEST_F(DesignerCalls, OnlyADesignerThatKnowsTheLoginGetsAnswers)
{
    std::string text;
    const std::pair<const char *, const char *> strangers[] = {
        {"RootDesigner;Nevaro", "wrong"}, {"RootDesigner", ""}, {"anna;Nevaro", ""}, {"RootDesigner;Other", ""}};
    for (const auto &[user, password] : strangers) {
        Designer stranger(server, user, password);
        EXPECT_NE(stranger(soap_call_ostrelservice__GetServerSettings, text), SOAP_OK) << user;
        EXPECT_NE(stranger.fault.find("Validation constraint violation"), std::string::npos) << stranger.fault;
        EXPECT_EQ(text, "");
    }
    EXPECT_EQ(Designer(server, "RootDesigner;Other")(soap_call_ostrelservice__GetServerStatus, text), SOAP_OK);
    EXPECT_EQ(text, "Incorrect Server. Another Tidewell server is Running on the same port.");
    EXPECT_EQ(Designer(server, "RootDesigner;NEVARO")(soap_call_ostrelservice__GetServerSettings, text), SOAP_OK);
    EXPECT_NE(text.find("<UserPreferences"), std::string::npos);
}

TEST_F(DesignerCalls, AFlowIsSubmittedStartedAndCarriesJobs)
{
    Designer designer(server);
    std::string id;
    ASSERT_EQ(designer(soap_call_ostrelservice__GetUniqueId, id), SOAP_OK);
    FlowMaker maker(QString::fromStdString(id), "Jobs");
    const QString in = server.root() + "/in";
    const QString out = server.root() + "/out";
    maker.connect(maker.folder("In", in), maker.folder("Out", out));

    // As the designer sends it: start this flow, once it is submitted, once it is valid.
    const QString list =
        "<RequestList><Request Type=\"52\" Id=\"7\"><Data><FlowId>%1</FlowId></Data><Request Type=\"51\" Id=\"8\">"
        "<Data><FlowId>%1</FlowId><FlowXml><![CDATA[%2]]></FlowXml></Data><Request Type=\"50\" Id=\"9\"/></Request>"
        "</Request></RequestList>";
    std::string answer;
    ASSERT_EQ(designer(soap_call_ostrelservice__SendDesignerRequest,
                       list.arg(maker.flow().getId(), maker.flow().toXmlString()).toStdString(), answer),
              SOAP_OK);
    EXPECT_NE(answer.find("<Success"), std::string::npos) << answer;
    RequestInfo asked;
    asked.requestId = 7;
    ASSERT_TRUE(waitFor([&] {
        designer(soap_call_ostrelservice__CheckRequestStatus, std::vector{asked}, answer);
        return answer.find("Type=\"52\" Id=\"7\"><Status State=\"4\"") != std::string::npos ||
               answer.find("<Status State=\"4\">activating flow") != std::string::npos;
    })) << answer;
    ASSERT_TRUE(waitFor([&] { return stateOf(id.c_str()) == "Running"; })) << answer;
    ostrelservice__GetFlowsStatusResponse states;
    ASSERT_EQ(designer(soap_call_ostrelservice__GetFlowsStatus, std::vector<std::string>{"unknown", id}, states), SOAP_OK);
    EXPECT_EQ(states.values, (std::vector<std::string>{"Ready", "Running"}));
    std::string text;
    ASSERT_EQ(designer(soap_call_ostrelservice__GetFlowById, id, text), SOAP_OK);
    ostrelservice__GetFlowVersionsResponse versions;
    ASSERT_EQ(designer(soap_call_ostrelservice__GetFlowVersions, std::vector<std::string>{"unknown", id}, versions), SOAP_OK);
    EXPECT_EQ(versions.values, (std::vector<std::string>{"", versionOf(QString::fromStdString(text)).toStdString()}));

    QFile job(in + "/a.pdf");
    ASSERT_TRUE(job.open(QIODevice::WriteOnly));
    job.close();
    const auto arrived = [&] { return QDir(out).entryList(QDir::Files).value(0); };
    ASSERT_TRUE(waitFor([&] { return !arrived().isEmpty(); }));
    SubmitResult refused;
    ASSERT_EQ(designer(soap_call_ostrelservice__SubmitFlow, maker.flow().toXmlString().toStdString(), true, refused), SOAP_OK);
    EXPECT_NE(refused.resultXml.find("Flow is running; stop the flow before submitting"), std::string::npos);

    FilesPaneJobInfo info;
    ASSERT_EQ(
        designer(soap_call_ostrelservice__GetJobInfo, (out + '/' + arrived()).toStdString(), std::vector<CustomColumn>(), info),
        SOAP_OK);
    EXPECT_EQ(info.jobPath, (out + '/' + arrived()).toStdString());

    bool done = false;
    ASSERT_EQ(designer(soap_call_ostrelservice__StopFlow, id, done), SOAP_OK);
    ASSERT_TRUE(waitFor([&] { return stateOf(id.c_str()) == "Ready"; }));
    ASSERT_EQ(designer(soap_call_ostrelservice__RemoveFlow, id, done), SOAP_OK);
    EXPECT_TRUE(done);
    ostrelservice__GetFlowListResponse flows;
    ASSERT_EQ(designer(soap_call_ostrelservice__GetFlowList, flows), SOAP_OK);
    EXPECT_TRUE(flows.flowList.empty());
    EXPECT_TRUE(QFile::exists(out + '/' + arrived())) << "the user's own folders stay";

    ASSERT_EQ(designer(soap_call_ostrelservice__ShutdownServer, done), SOAP_OK);
    EXPECT_TRUE(waitFor([&] { return !server.isRunning(); }));
}

TEST_F(DesignerCalls, TheServerIsIdleOnlyWhileNoInputFolderHoldsAFile)
{
    Designer designer(server);
    const auto isIdle = [&] {
        bool answer = false;
        designer(soap_call_ostrelservice__IsNoActivity, answer);
        return answer;
    };
    FlowMaker maker("1", "Jobs");
    const QString in = server.root() + "/in";
    maker.connect(maker.folder("In", in), maker.element("Folder", "Out"));
    SubmitResult submitted;
    bool done = false;
    designer(soap_call_ostrelservice__SubmitFlow, maker.flow().toXmlString().toStdString(), true, submitted);
    designer(soap_call_ostrelservice__StartFlow, "1", done);
    ASSERT_TRUE(waitFor([&] { return stateOf("1") == "Running" && isIdle(); })) << submitted.resultXml;

    QFile job(in + "/a.pdf"); // It is not taken while it is open.
    ASSERT_TRUE(job.open(QIODevice::WriteOnly));
    EXPECT_TRUE(waitFor([&] { return !isIdle(); }));
    job.close();
    EXPECT_TRUE(waitFor([&] { return QDir(in).isEmpty() && isIdle(); }));
}

TEST_F(DesignerCalls, ALargeLogIsReadInParts)
{
    SqliteFile log;
    ASSERT_TRUE(log.open(server.dataFolder("logs") + "/logmessages.db", SqliteFile::Mode::ReadWrite));
    ASSERT_TRUE(log.exec("WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i+1 FROM n WHERE i<52000) INSERT INTO logmessages"
                         "(itemtime,type) SELECT '2020-01-01T00:00:00.'||substr(1000+i/1000,2)||'Z','info' FROM n"))
        << log.lastError();
    Designer designer(server);
    ostrelservice__GetRattlowLogsResponse first;
    ASSERT_EQ(designer(soap_call_ostrelservice__GetRattlowLogs, "", first), SOAP_OK);
    ASSERT_FALSE(first.rattlowLogs.empty());
    EXPECT_LT(first.rattlowLogs.size(), 52'000);
    ostrelservice__GetRattlowLogsResponse rest;
    ASSERT_EQ(designer(soap_call_ostrelservice__GetRattlowLogs, first.rattlowLogs.back().timeStamp, rest), SOAP_OK);
    ASSERT_FALSE(rest.rattlowLogs.empty());
    EXPECT_EQ(rest.rattlowLogs.front().recId, first.rattlowLogs.back().recId + 1);
}

TEST_F(DesignerCalls, AClientThatZeepGeneratesHasEveryOperationAndStoresFlows)
{
    FlowMaker maker("1", "Zeep");
    maker.connect(maker.element("Folder", "In"), maker.element("Folder", "Out"));
    ASSERT_TRUE(maker.save(server.root()));
    EXPECT_EQ(QProcess::execute("/usr/bin/python3", {ZEEP_CLIENT, WSDL_FOLDER, QString::number(server.designerPort()),
                                                     platform::installationSecret("designer-login"),
                                                     server.root() + "/Flow_1.xml", server.root() + "/exported.sflow"}),
              0);
    EXPECT_TRUE(waitFor([this] { return stateOf("1") == "Running"; }));
}
