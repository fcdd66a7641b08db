/*
 * Stores a flow whose hidden fields name a folder and a list that don't belong to it, runs it in a
 * server and checks that both are unchanged afterwards. The fields are set before the flow is
 * saved, and the flow is saved before the server starts, so the server meets the paths only by
 * reading the file.
 */
#include "server/support/designer_caller.h"
#include "server/support/flow_bench.h"
#include "support/files.h"
#include "support/wait.h"

#include "corekit/jobs/leave_originals_list.h"

#include <gtest/gtest.h>

using namespace ZECore;
using namespace ostrelservice;

namespace {

// The flow is stored as a file and is not reactivated, so that neither a submission nor the start has checked its hidden paths.
class HiddenPaths : public testing::Test, protected FlowBench
{
};

} // namespace

TEST_F(HiddenPaths, ThoseOfAStoredFlowAreNotTrustedByWhatDeletes)
{
    const QString victim = server.root() + "/victim";
    const QString list = victim + "/leaveOriginalsList.xml";
    writeFile(victim + "/sub/letter.txt");
    LeaveOriginalsList::create(list, "somebody else's")->addFile("a.pdf", QDateTime::currentDateTime(), 1);
    const QByteArray listBefore = contentOf(list);
    const Fields hidden{{"InjectedPath", victim}, {"LeaveOriginalsListPathExported", list}};
    FlowObject dismantler = build("JobDismantler", hidden);
    dismantler.setProperty("Class", "other");
    const FlowObject leaving = maker.folder("Leaving", server.root() + "/leaving");
    maker.connect(leaving, dismantler);
    for (const FlowObject &element : {maker.element("MailReceive", "Mail"), maker.element("FTPReceive", "FTP")})
        setFields(element, hidden);
    for (const FlowObject &folder : maker.flow().getFlowObjects(ElementType::Folder))
        setFields(folder, hidden);
    setFields(leaving, {{"LeaveOriginals", "Yes"}});
    ASSERT_TRUE(maker.save(server.dataFolder("flows")));
    ASSERT_TRUE(server.start());

    bool done = false;
    // Repeated because the server may not answer yet just after its start. SOAP_OK only says that
    // the call went through, so the next line waits for the activation itself.
    ASSERT_TRUE(waitFor([&] { return Designer{server}(soap_call_ostrelservice__StartFlow, "1", done) == SOAP_OK; }));
    ASSERT_TRUE(waitFor([&] { return server.logHolds("Flow '%1' was activated"); }));
    // Only the call has to succeed; whether the list was left alone is decided by comparing its
    // bytes below.
    EXPECT_EQ(Designer{server}(soap_call_ostrelservice__ClearLeaveOriginalsList, "1", leaving.getId().toStdString(), done),
              SOAP_OK);
    // Stopped before the comparisons, so that the server can't change the files after they were
    // read.
    EXPECT_TRUE(server.stop());
    EXPECT_TRUE(server.logHolds("Job dismantler backing folder path is empty"));
    EXPECT_EQ(contentOf(list), listBefore);
    EXPECT_EQ(contentOf(victim + "/sub/letter.txt"), "content");
}
