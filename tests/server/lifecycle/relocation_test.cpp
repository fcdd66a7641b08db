/*
 * Checks that waiting and failed jobs are still found after names, folders, the data root or the
 * whole server have moved. SetUp leaves a running flow with one job that has failed at a closed
 * gate, and then opens the gate. The tests change something, mostly while the flow or the server
 * is stopped, start again, and retry the job or add files to see where they arrive. Most of this
 * goes through the server's service calls, and since a flow changes its state some time after the
 * call, reaches has to be awaited in between.
 */
#include "corekit/files/file_handler.h"
#include "corekit/flow/flow_static_info_manager.h"
#include "corekit/flow/script_package.h"
#include "server/support/designer_caller.h"
#include "server/support/flow_bench.h"
#include "support/files.h"
#include "support/wait.h"

#include <gtest/gtest.h>

#include <QDir>

using namespace ZECore;
using namespace ostrelservice;

namespace {

// A server with a problem job. It has failed at a script package's element, coming from an automanaged folder.
class Relocation : public testing::Test, protected FlowBench
{
protected:
    // The order matters: the job has to arrive and fail before the key exists, or there would be
    // no problem job to retry.
    void SetUp() override
    {
        const QString declaration =
            "<Object><ElementFields><Name>Gate</Name><PositionInElementPane>Custom:</PositionInElementPane>"
            "<OutgoingConnections>One</OutgoingConnections><ConnectionType>Move</ConnectionType>"
            "<ExecutionMode>Concurrent</ExecutionMode></ElementFields></Object>";
        // The path of the key is written into the script as it is now, before a test moves the
        // server. Later calls of key() follow the server's root, the script's text doesn't.
        const QString script = "function jobArrived(s, job) { if (File.exists('" + key() +
                               "')) job.sendToSingle(job.getPath()); else job.fail('Closed'); }";
        ASSERT_TRUE(ScriptPackageManager::create(server.dataFolder("third-party-plugins/Gate") + "/Gate.sscript", declaration,
                                                 script, true, {}));
        // Needed in this process before the flow maker is asked for a "Gate" below.
        ASSERT_TRUE(FlowStaticInfoManager::instance().setStaticPlugin(declaration, {}));
        const FlowObject between = maker.element("Folder", "Between");
        const FlowObject gate = maker.element("Gate", "Gate");
        const FlowObject end = maker.folder("Out", out());
        // Lets the tests expect plain names such as "a.pdf" in the end folder.
        setFields(end, {{"StripUnikName", "Yes"}});
        maker.connect(maker.folder("In", in()), between);
        maker.connect(between, gate);
        maker.connect(gate, end, "Move");
        writeFile(in() + "/a.pdf");
        ASSERT_TRUE(server.start());
        ASSERT_TRUE(waitFor([&] { return ask(soap_call_ostrelservice__GetServerStatus) == "Server is Running"; }));
        submitAndStart(maker.flow().toXmlString());
        // The script's own message proves that the job got as far as the gate and didn't fail on
        // the way.
        ASSERT_TRUE(dashboardItem().attribute("Message").contains("Closed")) << dashboard().toXml().constData();
        writeFile(key());
    }

    // The gate lets jobs pass once this file exists.
    QString key() const { return server.root() + "/key"; }

    // The answer goes last, as the service calls want it. The result code is dropped, so a call
    // that fills in nothing gives an empty string, and a wait around it just asks again.
    template<typename Function, typename... Arguments>
    QString ask(Function function, Arguments... arguments) const
    {
        std::string answer;
        Designer{server}(function, arguments..., answer);
        return QString::fromStdString(answer);
    }

    bool reaches(const char *state) const
    {
        return waitFor([&] { return ask(soap_call_ostrelservice__GetFlowStatus, "1") == state; });
    }

    void submitAndStart(const QString &xml) const
    {
        SubmitResult result;
        ASSERT_EQ(Designer{server}(soap_call_ostrelservice__SubmitFlow, xml.toStdString(), true, result), SOAP_OK);
        // An accepted call isn't enough: complaints about the flow come in this text.
        ASSERT_EQ(result.resultXml, "");
        bool done = false;
        Designer{server}(soap_call_ostrelservice__StartFlow, "1", done);
        // The answer of StartFlow itself is not looked at. What counts is that the flow runs in
        // the end.
        ASSERT_TRUE(reaches("Running"));
    }

    // Works only once the key exists, and as long as the dashboard's item is the failed job.
    void expectRetryDelivers() const
    {
        EXPECT_TRUE(retry(dashboardItem().attribute("ID")));
        expectResults({"a.pdf"});
    }
};

} // namespace

TEST_F(Relocation, AProblemJobIsRetriedAfterItsFlowAndFolderAreRenamed)
{
    bool done = false;
    Designer{server}(soap_call_ostrelservice__StopFlow, "1", done);
    // The flow must have come to rest before its changed version is submitted.
    ASSERT_TRUE(reaches("Ready"));
    // The names are replaced together with their tags, so the same words elsewhere in the flow
    // stay as they are.
    submitAndStart(ask(soap_call_ostrelservice__GetFlowById, "1")
                       .replace(">Bench</Name>", ">Night</Name>")
                       .replace(">Between</Name>", ">Waiting</Name>"));
    // The folder's path is made of both names, so Bench/automanaged/Between has to become
    // Night/automanaged/Waiting, with the problem job still finding its way.
    ASSERT_TRUE(QFileInfo::exists(server.dataFolder("backing") + "/Night/automanaged/Waiting"));
    expectRetryDelivers();
}

TEST_F(Relocation, AFileThatCameToTheFormerFolderOfAnElementIsTakenFromThere)
{
    bool done = false;
    Designer{server}(soap_call_ostrelservice__StopFlow, "1", done);
    ASSERT_TRUE(reaches("Ready"));
    // Put there while the flow is stopped, so the file still lies in the old folder when the
    // element gets another one.
    writeFile(server.dataFolder("backing") + "/Bench/automanaged/Between/b.pdf");
    const auto flow = Flow::openFromString(ask(soap_call_ostrelservice__GetFlowById, "1"));
    for (const FlowObject &element : flow->getFlowObjects(ElementType::Folder)) {
        // It may have been a hot folder before a connection led there. The designer no longer shows that property.
        if (element.getName() == "Between")
            setFields(element, {{"Path", server.root() + "/between"}, {"LeaveOriginals", "Yes"}});
    }
    // A folder that the user has chosen must exist before the flow can start.
    ASSERT_TRUE(QDir().mkpath(server.root() + "/between"));
    submitAndStart(flow->toXmlString());
    expectResults({"b.pdf"});
    // "b.pdf" was waiting and "a.pdf" had failed, and both come from the former folder.
    EXPECT_TRUE(retry(dashboardItem().attribute("ID"))) << "a job that has failed there";
    expectResults({"a.pdf", "b.pdf"});

    Designer{server}(soap_call_ostrelservice__StopFlow, "1", done);
    ASSERT_TRUE(reaches("Ready"));
    writeFile(in() + "/c.pdf");
    ASSERT_TRUE(QDir().mkpath(server.root() + "/new"));
    // With the brackets only a whole value matches, so longer paths that begin with the input
    // folder stay untouched.
    submitAndStart(ask(soap_call_ostrelservice__GetFlowById, "1").replace('>' + in() + '<', '>' + server.root() + "/new<"));
    // Other than the automanaged folder above, this one was chosen by the user. Its files are
    // reported and left where they are.
    EXPECT_TRUE(waitFor([&] { return server.logHolds("still holds jobs of this element, which has another folder now"); }));
    EXPECT_TRUE(QFile::exists(in() + "/c.pdf")) << "the folder may have been the wrong one";
}

TEST_F(Relocation, ACopyGoesOnUnderAnotherPathAndLeavesItsOriginalAlone)
{
    const QTemporaryDir place;
    // Kept now, because server.root() gives the new place after the move.
    const QString original = server.root();
    server.goOnIn(place.path() + "/umzug");
    // This zone is 14 hours ahead of UTC, so the copy also goes on with another local time.
    server.setTimeZone("Pacific/Kiritimati");
    ASSERT_TRUE(server.start());
    // Nobody starts the flow here: it has to resume by itself in the new place.
    ASSERT_TRUE(reaches("Running"));
    expectRetryDelivers();
    writeFile(in() + "/b.pdf");
    expectResults({"a.pdf", "b.pdf"});
    EXPECT_EQ(FileHandler::getFileList(original + "/out"), QStringList());
    // The original keeps its own problem job, although the copy has retried the same one.
    EXPECT_EQ(FileHandler::getFileList(original + "/machine/Corvane/Nevaro Server/ProblemFiles").size(), 1);
}

TEST_F(Relocation, AFlowThatCannotBeReadAtTheFirstStartFollowsTheDataLater)
{
    const QTemporaryDir place;
    const QString original = server.root();
    server.goOnIn(place.path() + "/umzug");
    // After goOnIn, dataFolder leads to the new place, so the file waits in the copy.
    writeFile(server.dataFolder("backing") + "/Bench/automanaged/Between/b.pdf");
    const QString file = server.dataFolder("flows/Flow_1.xml");
    const QFile::Permissions usual = QFile::permissions(file);
    ASSERT_TRUE(QFile::setPermissions(file, {}));
    // Permissions alone don't stop a server that runs as root.
    server.obeyFilePermissions();
    ASSERT_TRUE(server.start());
    EXPECT_TRUE(waitFor([&] { return server.logHolds("can't be opened"); }));
    ASSERT_TRUE(QFile::setPermissions(file, usual));
    ASSERT_TRUE(reaches("Running"));
    // Goes into the input folder of the original, whose path the flow's file may still hold. It
    // must stay there, or the copy would take away files that belong to the original.
    writeFile(original + "/in/customer.pdf");
    expectResults({"b.pdf"});
    EXPECT_EQ(FileHandler::getFileList(original + "/out"), QStringList());
    EXPECT_EQ(FileHandler::getFileList(original + "/in"), QStringList{"customer.pdf"});
}

TEST_F(Relocation, AProblemJobAndItsScriptPackageFollowTheDataRoot)
{
    const QString newRoot = server.root() + "/new root";
    ASSERT_TRUE(QDir().mkdir(newRoot));
    const QString settings = "<UserPreferences><Group><UserPreference QSettingsKey=\"ApplicationData/ApplicationDataRoot\">" +
                             newRoot + "</UserPreference></Group></UserPreferences>";
    bool done = false;
    Designer{server}(soap_call_ostrelservice__SubmitSettings, settings.toStdString(), done);
    ASSERT_TRUE(done);
    // The new root is stored in the settings first, and the restart then has to bring the data
    // along.
    ASSERT_TRUE(server.stop());
    ASSERT_TRUE(server.start());
    ASSERT_TRUE(reaches("Running"));
    // The job must have moved before it is retried, so the retry can't have worked from the old
    // root.
    EXPECT_EQ(FileHandler::getFileList(newRoot + "/ProblemFiles").size(), 1);
    expectRetryDelivers();
    EXPECT_EQ(FileHandler::getFileList(server.dataFolder({})), QStringList()) << "in the old root";
}
