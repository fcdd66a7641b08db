/*
 * Runs whole submissions, imports, renames and removals of flows against real folders, and checks
 * three things that have to agree: the registry in memory, the flow files, and the folders with
 * their jobs. A typical test stores a flow, clones what the registry holds, edits the clone and
 * hands it in again as XML. Others stop halfway by calling FlowFolders directly, then forget and
 * reload the flow to play the next start of the server. FileManager and LogManager are single
 * instances for the whole process, so what a test leaves in them outlives its fixture.
 */
#include "server/flows/flow_submission.h"

#include "corekit/jobs/file_manager.h"
#include "corekit/jobs/job_step.h"
#include "corekit/jobs/leave_originals_list.h"
#include "corekit/log/log_manager.h"
#include "corekit/tickets/count_manager.h"
#include "server/flows/abandoned_folders.h"
#include "server/flows/chosen_folders.h"
#include "server/flows/hidden_fields.h"
#include "server/support/flow_maker.h"
#include "server/support/named_plugin.h"
#include "server/support/submission_parts.h"
#include "support/files.h"
#include "support/refused_calls.h"
#include "support/wait.h"

#include <gtest/gtest.h>

#include <QDirIterator>

#include <fstream>
#include <sys/resource.h>
#include <thread>

using namespace ZECore;

namespace {

// Lists names only, so two equal results show that nothing was added, removed or renamed, but not
// that contents are the same. The paths are sorted because QDirIterator promises no order, and
// hidden entries are not listed.
QStringList treeBelow(const QString &folder)
{
    QStringList paths;
    for (QDirIterator entries(folder, QDir::AllEntries | QDir::NoDotAndDotDot, QDirIterator::Subdirectories); entries.hasNext();)
        paths.append(entries.next());
    paths.sort();
    return paths;
}

// Two folders that the server keeps for the flow, connected.
FlowMaker twoFolders(const QString &id = "1", const QString &name = "Jobs")
{
    // Ids follow the order of creation: In gets 1, Out gets 2 and the connection gets 3. Many
    // tests use these numbers directly, so a new element belongs behind the existing ones.
    FlowMaker maker(id, name);
    const FlowObject in = maker.element("Folder", "In");
    const FlowObject out = maker.element("Folder", "Out");
    maker.connect(in, out);
    return maker;
}

// GoogleTest constructs this anew for each test, and with it the settings, flows and submission
// from SubmissionParts. The maker is taken by value, so a test can go on editing its own one.
class Submission : public testing::Test, protected SubmissionParts
{
protected:
    QString backing(const char *path) const { return settings.values()->backing + '/' + path; }
    SubmitAnswer submit(FlowMaker maker) { return submission.submitFlow(maker.flow().toXmlString(), true); }
};

} // namespace

TEST_F(Submission, FoldersFollowTheNamesAndJobsFollowTheFolders)
{
    const SubmitAnswer first = submit(twoFolders());
    ASSERT_TRUE(first.done) << first.resultXml;
    EXPECT_EQ(first.resultXml, "");
    EXPECT_TRUE(QDir(settings.values()->problemFiles + "/Jobs").exists());
    writeFile(backing("Jobs/automanaged/In/a.pdf"));

    // What the registry hands out is a snapshot that others may hold too, so edits go to a clone
    // and reach the server only as XML.
    const auto changed = flows.getFlow("1")->clone();
    changed->setFlowName("Ads");
    changed->getFlowObject("1").getField("Name").setValue("Input");
    ASSERT_TRUE(submission.submitFlow(changed->toXmlString(), true).done);
    EXPECT_TRUE(QFile::exists(backing("Ads/automanaged/Input/a.pdf")));
    EXPECT_FALSE(QFile::exists(backing("Jobs")));
    EXPECT_EQ(flows.getFlow("1")->getFlowObject("1").getFolderPath(), backing("Ads/automanaged/Input"));

    // With both elements gone, their two folders are unused. Out is empty and is deleted, while
    // Input still holds a.pdf and has to stay.
    changed->removeFlowObject("1");
    changed->removeFlowObject("2");
    ASSERT_TRUE(submission.submitFlow(changed->toXmlString(), false).done);
    EXPECT_FALSE(QFile::exists(backing("Ads/automanaged/Out")));
    EXPECT_TRUE(QFile::exists(backing("Ads/automanaged/Input/a.pdf"))) << "a folder with jobs stays";

    // Removing the whole flow is stricter than removing an element: here the folder goes although
    // a.pdf is still in it.
    EXPECT_TRUE(submission.removeFlow("1"));
    EXPECT_FALSE(QFile::exists(backing("Ads")));
    EXPECT_EQ(QDir(settings.values()->flows).entryList(QDir::Files), QStringList());
}

TEST_F(Submission, AFileThatHasJustComeKeepsAFlowThatIsToBeReplaced)
{
    ASSERT_TRUE(submit(twoFolders()).done);
    const QString file = backing("Jobs/automanaged/In/a.pdf");
    writeFile(file);
    EXPECT_FALSE(submission.removeFlowWithoutFiles("1"));
    EXPECT_TRUE(QFile::exists(file) && flows.getFlow("1"));
    // Refusing must be all or nothing. Out is empty and could have been deleted, but the flow
    // stays and still needs it.
    EXPECT_TRUE(QFile::exists(backing("Jobs/automanaged/Out")));
    // The order within the condition matters: the file has to be gone before the second attempt,
    // which then succeeds.
    EXPECT_TRUE(QFile::remove(file) && submission.removeFlowWithoutFiles("1"));
    EXPECT_FALSE(QFile::exists(backing("Jobs")) || flows.getFlow("1"));
}

TEST_F(Submission, JobsRescuedFromAMarkedFolderAreNotDeletedWithTheMark)
{
    ASSERT_TRUE(submit(twoFolders()).done);
    writeFile(backing("Jobs/automanaged/In/a.pdf"));
    writeFile(backing("Jobs/automanaged/In/this_folder_is_marked_for_deletion.txt"));
    // The flow is submitted unchanged, so In is in use again although it carries the mark. Only
    // the survival of the job is checked, not what becomes of the mark.
    ASSERT_TRUE(submit(twoFolders()).done);
    EXPECT_TRUE(QFile::exists(backing("Jobs/automanaged/In/a.pdf")));
}

// Otherwise the log would not name the folder in which its files stay.
TEST_F(Submission, AnApplicationTakesNoFilesFromTheFormerFolder)
{
    FlowMaker maker = twoFolders();
    const FlowObject before = maker.element("Folder", "Before");
    maker.connect(before, maker.element("Application", "Application"), "NoOp");
    ASSERT_TRUE(submission.submitFlow(maker.flow().toXmlString(), false).done);
    const auto changed = flows.getFlow("1")->clone();
    // Both elements get the same new path, so the different answers below can only come from what
    // they are connected to: In leads to a folder, Before to an application. The clone is never
    // submitted, as the server would refuse its own root as a folder for jobs.
    for (const QString &id : {QString("1"), before.getId()})
        changed->getFlowObject(id).getField("Path").setValue(settings.values()->root);
    EXPECT_EQ(formerFolderOf(changed->getFlowObject("1")), backing("Jobs/automanaged/In"));
    EXPECT_EQ(formerFolderOf(changed->getFlowObject(before.getId())), QString());
}

// Root enters the folder anyway, so this shows most when an ordinary user runs it.
TEST_F(Submission, AnUnusedFolderStaysWhenItCannotBeSearched)
{
    ASSERT_TRUE(submit(twoFolders()).done);
    const QString closed = backing("Jobs/automanaged/In/closed");
    writeFile(closed + "/a.pdf");
    // Without any permission the folder cannot be listed, so nobody can tell whether it holds
    // jobs. Not knowing must count as being in use.
    ASSERT_TRUE(QFile::setPermissions(closed, {}));
    const auto changed = flows.getFlow("1")->clone();
    changed->removeFlowObject("1");
    changed->removeFlowObject("2");
    EXPECT_TRUE(submission.submitFlow(changed->toXmlString(), false).done);
    // The permissions have to come back before the check, since an ordinary user cannot look up
    // a.pdf in a closed folder.
    QFile::setPermissions(closed, QFile::ReadOwner | QFile::WriteOwner | QFile::ExeOwner);
    EXPECT_TRUE(QFile::exists(closed + "/a.pdf"));
    EXPECT_FALSE(QFile::exists(backing("Jobs/automanaged/Out")));
}

TEST_F(Submission, EmptyFoldersBehindALinkStayWhenItsElementIsRemoved)
{
    ASSERT_TRUE(submit(twoFolders()).done);
    const QTemporaryDir archive;
    ASSERT_TRUE(QDir(archive.path()).mkpath("2027/January"));
    // QDir::rmdir removes only an empty folder, so this also shows that no job is lost when the
    // link takes its place. The archive contains folders but no file: a search for files finds
    // nothing to keep, and deleting through the link would destroy somebody else's folders.
    ASSERT_TRUE(QDir().rmdir(backing("Jobs/automanaged/In")) && QFile::link(archive.path(), backing("Jobs/automanaged/In")));
    const auto changed = flows.getFlow("1")->clone();
    changed->removeFlowObject("1");
    EXPECT_TRUE(submission.submitFlow(changed->toXmlString(), false).done);
    EXPECT_TRUE(QFile::exists(archive.filePath("2027/January")));
}

TEST_F(Submission, AFolderThatAnotherFlowUsesStaysWhenItsFlowIsRemoved)
{
    ASSERT_TRUE(submit(twoFolders()).done);
    const QString shared = backing("Jobs/automanaged/Out");
    FlowMaker next("2", "Next");
    // The input of flow 2 is given the very path that the server keeps for Out of flow 1, so the
    // folder has two users but belongs to only one of them.
    next.connect(next.folder("In", shared), next.element("Folder", "Out"));
    ASSERT_TRUE(submit(next).done);
    writeFile(shared + "/a.pdf");
    EXPECT_TRUE(submission.removeFlow("1"));
    // QFile::remove succeeds only if the file is still there, so this line also checks that
    // removing flow 1 left it alone.
    EXPECT_TRUE(QFile::remove(shared + "/a.pdf"));
    removeAbandonedFolders(flows, *settings.values());
    EXPECT_TRUE(QFile::exists(shared)) << "also when it is empty at the next start";
    // The name Jobs is free again, but its folder Out is not: a new flow of that name would share
    // it with flow 2. A designer is told so and can choose another name, while an import has to
    // find one itself.
    EXPECT_TRUE(submit(twoFolders()).resultXml.contains("Another flow still uses the folder of this name"));
    QList<Finding> findings;
    EXPECT_TRUE(submission.addImported(twoFolders().flow().clone(), findings).done) << "nobody can choose another name";
    EXPECT_EQ(flows.getFlow("1")->getFlowName(), "Jobs (1)");
}

TEST_F(Submission, FlowsThatFeedEachOtherCanBeImportedInAnyOrder)
{
    const QString shared = backing("Jobs/automanaged/Out");
    FlowMaker next("2", "Next");
    next.connect(next.folder("In", shared), next.element("Folder", "Out"));
    ASSERT_TRUE(QDir(backing("Jobs")).removeRecursively()); // as on another machine
    const auto import = [&](FlowMaker maker) {
        QList<Finding> findings;
        EXPECT_TRUE(submission.addImported(maker.flow().clone(), findings).done);
    };
    // The name is checked along with the path, because an import that thinks the folder is taken
    // would call the flow "Jobs (1)" and so cut it off from Next.
    const auto isInItsPlace = [&] {
        const FlowPtr flow = flows.getFlow("1");
        return flow->getFlowName() == "Jobs" && flow->getFlowObject("2").getFolderPath() == shared;
    };
    import(next);
    import(twoFolders());
    EXPECT_TRUE(isInItsPlace());
    // Now flow 1 comes alone. Its place must be free again, with nothing left over from the two
    // flows that have just been removed.
    EXPECT_TRUE(submission.removeFlow("1") && submission.removeFlow("2"));
    import(twoFolders());
    EXPECT_TRUE(isInItsPlace());
}

// They still name the connections of the removed flow, and another customer's flow may have connections of these ids.
TEST_F(Submission, JobsThatARemovedFlowHasLeftDoNotPassToAnotherFlow)
{
    writeFile(backing("a.pdf"));
    // This step puts a job into the server in the name of flow 1, which the registry does not
    // have. The job's ticket is then the only trace of that id.
    JobStep step("1", "Jobs");
    step.putNewJob(backing("a.pdf"), settings.values()->root);
    ASSERT_TRUE(step.commit(Logging::instance()));
    QList<Finding> findings;
    // Id 1 with another name counts as a stranger, so the import succeeds under a different id and
    // flow 1 stays absent. The same id together with the name Jobs is let in further down.
    EXPECT_TRUE(submission.addImported(twoFolders("1", "Other customer").flow().clone(), findings).done);
    EXPECT_FALSE(flows.getFlow("1"));
    EXPECT_NE(submission.getUniqueId(), 1);
    EXPECT_TRUE(submission.addImported(twoFolders().flow().clone(), findings).done);
    EXPECT_TRUE(flows.getFlow("1")) << "a new version of the flow";
}

// Its user misses it, imports its backup, and deletes that again when the flow has come back.
TEST_F(Submission, AFlowWhoseFileHasNotBeenReadKeepsItsFolders)
{
    ASSERT_TRUE(submit(twoFolders()).done);
    // Only the registry forgets the flow; its file and folders stay on the disk. The file is then
    // cut short, and loadFlows still succeeds as a whole although it cannot read this one.
    flows.forget("1");
    const QString file = settings.values()->flows + "/Flow_1.xml";
    const QByteArray content = contentOf(file);
    writeFile(file, "cut");
    ASSERT_TRUE(flows.loadFlows(settings.values()->flows));
    QList<Finding> findings;
    const SubmitAnswer backup = submission.addImported(twoFolders().flow().clone(), findings);
    // With its content back, the file can be read again, and the original returns beside the
    // imported backup. From here on both exist, and neither may own the other's folders.
    writeFile(file, content);
    ASSERT_TRUE(flows.readAgain());
    const QString problemJob = settings.values()->problemFiles + "/Jobs/a.pdf";
    writeFile(problemJob);
    // The id comes from the answer, because the import may have given the backup another one than
    // 1. Removing it must not touch the problem jobs of the original, which are kept by flow name.
    EXPECT_TRUE(submission.removeFlow(Flow::openFromString(backup.outputFlowXml)->getId()));
    EXPECT_TRUE(QFile::exists(problemJob));
}

// The system has a file handle to spare at one moment, and none at the next.
TEST_F(Submission, AFlowFileThatCanBeReadNowAndThenIsNotTakenForDamaged)
{
    const QString folder = settings.values()->flows;
    rlimit usual{};
    ASSERT_EQ(::getrlimit(RLIMIT_NOFILE, &usual), 0);
    // A limit of 3 leaves only the descriptors 0 to 2, which the standard streams normally take,
    // so nothing more can be opened. The hard limit stays as it was, since an ordinary process
    // could not raise it again.
    const rlimit none{.rlim_cur = 3, .rlim_max = usual.rlim_max};
    for (int round = 0; round < 100; ++round) {
        FlowRegistry registry;
        // The registry first meets a damaged file, which is then replaced with a good one. From
        // now on a failed reading can only be due to the shortage.
        writeFile(folder + "/Flow_1.xml", "cut");
        ASSERT_TRUE(registry.loadFlows(folder));
        ASSERT_TRUE(twoFolders().save(folder));
        // The limit holds for the whole process, so the thread disturbs the readings below at
        // unpredictable moments. That is why there are a hundred rounds: one alone might never hit
        // the gap between two attempts to open the file.
        std::jthread shortage([&](std::stop_token stop) {
            while (!stop.stop_requested()) {
                ::setrlimit(RLIMIT_NOFILE, &none);
                ::setrlimit(RLIMIT_NOFILE, &usual);
            }
        });
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
        // The file leaves this list when it has been read, but also if it were given up as
        // damaged. Only the check for flow 1 after the loop tells the two apart.
        while (!registry.unreadFiles().isEmpty())
            (void)registry.readAgain();
        // Assigning an empty jthread asks the old one to stop and joins it. Each pass of its loop
        // ends with the usual limit, so that is in force again when the next round opens files.
        shortage = {};
        ASSERT_TRUE(registry.getFlow("1")) << "round " << round;
    }
}

// Both designers have begun with the same flow.
TEST_F(Submission, WhatTwoDesignersAddIsKeptApart)
{
    ASSERT_TRUE(submit(twoFolders()).done);
    // The snapshot is captured once, so both designers start from the flow with three objects,
    // even though the server has already stored the first one's additions when the second flow is
    // built.
    const auto withCustomer = [before = flows.getFlow("1")](const QString &path) {
        const auto flow = before->clone();
        const auto addLike = [&](const char *id) {
            FlowObject added = flow->getFlowObject(id).copy();
            // Without its id the copy is given the next free one in this clone. Both designers
            // therefore arrive at 4 for the folder and 5 for the connection, although they mean
            // different things.
            added.setProperty("Id", {});
            return flow->createFlowObject(added);
        };
        const FlowObject folder = addLike("1");
        setFields(folder, {{"Name", "Customer"}, {"Path", path}});
        // The folder is a copy of In and would otherwise still carry the path of In's own folder.
        folder.getField("Path").removeProperty("AutomanagedPath");
        addLike("3").setDestinationId(folder.getId());
        return flow;
    };
    const auto theirs = withCustomer("#automanaged#");
    ASSERT_TRUE(submission.submitFlow(theirs->toXmlString(), true).done);
    writeFile(backing("Jobs/automanaged/Customer/a.pdf"));
    setFields(theirs->getFlowObject("4"), {{"Name", "Customer A"}}); // The answer was lost, and the user has gone on.
    // The designer still uses the ids 4 and 5 from before the first answer. The server has to
    // recognise its own element in them, so that the folder is renamed together with its job
    // instead of a second one being made.
    ASSERT_TRUE(submission.submitFlow(theirs->toXmlString(), true).done);
    EXPECT_TRUE(QFile::exists(backing("Jobs/automanaged/Customer A/a.pdf")));

    const QString chosen = settings.values()->root + "/chosen";
    ASSERT_TRUE(QDir().mkpath(chosen));
    ASSERT_TRUE(submission.submitFlow(withCustomer(chosen)->toXmlString(), true).done);
    const FlowPtr flow = flows.getFlow("1");
    // The five are the three original objects and the second designer's folder and connection.
    // Those must not appear as 4 and 5, or the server would take the folder for Customer A under
    // another path.
    EXPECT_EQ(flow->getFlowObjects().size(), 5);
    EXPECT_TRUE(flow->getFlowObject("4").isNull() && flow->getFlowObject("5").isNull());
    EXPECT_EQ(flow->getFlowObject(flow->getOutgoingConnections("1").last().destinationId()).getFolderPath(), chosen);
    // The element of this folder is no longer in the flow, but its folder stays because it holds a
    // job.
    EXPECT_TRUE(QFile::exists(backing("Jobs/automanaged/Customer A/a.pdf")));
}

// Both have compared their flows with the server's before.
TEST_F(Submission, TheSlowerOfTwoDesignersReplacesNothing)
{
    FlowMaker maker = twoFolders();
    // The version is computed from the XML text. Line ends, a tab, quotes, markup characters and a
    // character outside the basic plane are what reading and writing XML could alter, and then an
    // unchanged flow would look changed.
    maker.flow().getHeader().createField("Description").setValue("1st line\r\n\t2nd <\"&'> \U0001F5A8");
    ASSERT_TRUE(submit(maker).done);
    const auto ours = Flow::openFromString(flows.getFlowXml("1"));
    ours->setReplacedVersion(versionOf(ours->toXmlString()));
    // The clone is made after the version is set and before the edit, so both requests claim to
    // replace the same state. Whichever arrives second is out of date.
    const auto again = ours->clone();
    setFields(ours->getFlowObject("1"), {{"Name", "Quick"}});
    const SubmitAnswer first = submission.submitFlow(ours->toXmlString(), true);
    ASSERT_TRUE(first.done) << first.resultXml;
    // The replaced version belongs to a single request. If it were stored or sent back, the next
    // submission would compare itself with a state that is long gone.
    EXPECT_FALSE(first.outputFlowXml.contains("ReplacedVersion"));
    EXPECT_FALSE(flows.getFlowXml("1").contains("ReplacedVersion"));
    for (const SubmitAnswer &second :
         {submission.submitFlow(again->toXmlString(), true), submission.renameFlow(again->toXmlString())})
        EXPECT_TRUE(second.resultXml.contains("Another designer has just changed")) << second.resultXml;
    EXPECT_EQ(flows.getFlow("1")->getFlowObject("1").getName(), "Quick");
    // After the removal a late request must not bring the flow back as if it were new. It is
    // refused with a different reason than before, for submitting and for renaming alike.
    ASSERT_TRUE(submission.removeFlow("1"));
    for (const SubmitAnswer &late :
         {submission.submitFlow(again->toXmlString(), true), submission.renameFlow(again->toXmlString())})
        EXPECT_TRUE(late.resultXml.contains("Another designer has deleted")) << late.outputFlowXml;
}

TEST_F(Submission, AConnectionThatIsHeldDuringACheckStaysSo)
{
    ASSERT_TRUE(submit(twoFolders()).done);
    const auto ours = Flow::openFromString(flows.getFlowXml("1"));
    ours->setReplacedVersion(versionOf(ours->toXmlString()));
    // submitFlow calls this with the name of each step it reaches. The hold is thus stored while
    // the submission is under way, so comparing versions only at its beginning would miss it.
    const auto hold = [&](const QString &step) {
        if (step == "validating flow")
            EXPECT_TRUE(submission.setHoldProperty("<HoldReleaseDescription FlowId=\"1\" ConnectionId=\"3\" Hold=\"Yes\"/>"));
    };
    const SubmitAnswer answer = submission.submitFlow(ours->toXmlString(), true, hold);
    EXPECT_TRUE(answer.resultXml.contains("Another designer has just changed")) << answer.resultXml;
    // The submitted flow was read before the hold, so storing it would have opened the connection
    // again without anybody noticing.
    EXPECT_FALSE(flows.getFlow("1")->getFlowObject("3").acceptFile());
}

TEST_F(Submission, AChangeWaitsForThatOfAnotherDesigner)
{
    ASSERT_TRUE(submit(twoFolders()).done);
    Lease change = flows.reserve("1");
    // The lease is given back from another thread after 50 ms, while renameFlow is already waiting
    // for it below. The thread is declared after the lease and so is joined before the lease is
    // destroyed.
    const std::jthread moment([&] {
        std::this_thread::sleep_for(std::chrono::milliseconds(50));
        change.release();
    });
    const SubmitAnswer renamed = submission.renameFlow(twoFolders("1", "Ads").flow().toXmlString());
    EXPECT_TRUE(renamed.done) << renamed.resultXml;
    EXPECT_EQ(flows.getFlowName("1"), "Ads");
}

// A folder with many jobs takes a moment. Here somebody works on one, which holds the change up.
TEST_F(Submission, WhoWaitsForAChangeFindsTheJobsInTheirNewPlace)
{
    ASSERT_TRUE(submit(twoFolders()).done);
    writeFile(settings.values()->root + "/a.pdf");
    // A file written straight into the folder would have no ticket. This goes through JobStep,
    // because the test is about the path that the ticket names after the rename.
    JobStep step("1", "Jobs");
    step.putNewJob(settings.values()->root + "/a.pdf", backing("Jobs/automanaged/In"));
    ASSERT_TRUE(step.commit(Logging::instance()));
    const QString job = step.tickets().first().getJobId();
    // As long as this claim is held, the rename cannot finish, which leaves time to observe it
    // halfway.
    JobClaim work = FileManager::instance().claim(job);
    const auto renamed = flows.getFlow("1")->clone();
    renamed->setFlowName("Ads");
    const std::jthread change([&] { EXPECT_TRUE(submission.renameFlow(renamed->toXmlString()).done); });
    // The rename is noted in the flow file before it is complete. Waiting for the note makes sure
    // that the change has begun; otherwise waitForChange could return at once because there is
    // nothing to wait for.
    ASSERT_TRUE(waitFor([&] { return contentOf(settings.values()->flows + "/Flow_1.xml").contains("Renames"); }));
    const std::jthread moment([&] {
        std::this_thread::sleep_for(std::chrono::milliseconds(50));
        work.release();
    });
    submission.waitForChange();
    // This is asked directly after waitForChange and without further waiting, so the ticket must
    // already name the new folder by then.
    EXPECT_TRUE(FileManager::instance().getFileIJTByPrefix(job)->getActiveFileName().startsWith(backing("Ads/automanaged/In/")));
}

// Otherwise the jobs in a renamed folder would not be known there after the start.
TEST_F(Submission, NothingIsRenamedOnceTheServerHasClosedItsTickets)
{
    ASSERT_TRUE(submit(twoFolders()).done);
    submission.closeTickets();
    const QStringList before = treeBelow(settings.values()->root);
    EXPECT_FALSE(submission.renameFlow(twoFolders("1", "Ads").flow().toXmlString()).done);
    // The refusal alone would not be enough: the folders must not have been moved and then left
    // that way.
    EXPECT_EQ(treeBelow(settings.values()->root), before);
}

TEST_F(Submission, AFolderThatAnotherFlowUsesKeepsItsName)
{
    ASSERT_TRUE(submit(twoFolders()).done);
    const QString shared = backing("Jobs/automanaged/Out");
    FlowMaker next("2", "Next");
    next.connect(next.folder("In", shared), next.element("Folder", "Out"));
    ASSERT_TRUE(submit(next).done);
    const auto renamed = flows.getFlow("1")->clone();
    renamed->setFlowName("Ads");
    for (const char *id : {"1", "2"})
        setFields(renamed->getFlowObject(id), {{"Name", "New"}});
    ASSERT_TRUE(submission.renameFlow(renamed->toXmlString()).done);
    // The new name of element 1 is taken over, but the folder above it stays Jobs instead of Ads.
    // Renaming that one would also move Out, whose path flow 2 has stored.
    EXPECT_EQ(flows.getFlow("1")->getFlowObject("1").getFolderPath(), backing("Jobs/automanaged/New"));
    EXPECT_EQ(flows.getFlow("1")->getFlowObject("2").getFolderPath(), shared);
    EXPECT_TRUE(QFile::exists(shared));

    // Flow 1 now has two claims: the folder Jobs, which it still uses, and its new name Ads. A
    // third flow is refused for either, each time with its own reason.
    EXPECT_TRUE(submit(twoFolders("3", "Jobs")).resultXml.contains("Flow 'Ads' still uses the folder of this name"));
    EXPECT_TRUE(submit(twoFolders("3", "Ads")).resultXml.contains("Flow with name 'Ads' already exists"));
    ASSERT_TRUE(submission.removeFlow("2"));
    ASSERT_TRUE(submission.restoreFolders("1"));
    EXPECT_TRUE(QFile::exists(shared)) << "others may know the path";
    // Flow 2 is gone and no longer holds the path, so the next rename can move the flow's folder.
    // The folder of element 2 is still called Out in it, although the element has been called New
    // since the first rename.
    renamed->setFlowName("More ads");
    ASSERT_TRUE(submission.renameFlow(renamed->toXmlString()).done);
    EXPECT_TRUE(QFile::exists(backing("More ads/automanaged/Out")));
}

TEST_F(Submission, ARefusalSaysWhyAndChangesNothing)
{
    ASSERT_TRUE(submit(twoFolders()).done);
    ASSERT_TRUE(submit(twoFolders("2", "Other")).done);
    const QStringList before = treeBelow(settings.values()->root);
    // Each case is a clone of the stored flow with a single edit, so a refusal can have only that
    // one cause.
    const auto edited = [&](const std::function<void(Flow &)> &edit) {
        const auto flow = flows.getFlow("1")->clone();
        edit(*flow);
        return flow->toXmlString();
    };
    const auto withInput = [&](const QString &path) {
        return edited([&](Flow &flow) { flow.getFlowObject("1").getField("Path").setValue(path); });
    };
    const QTemporaryDir home;
    ASSERT_TRUE(QDir(home.path()).mkpath(".config") && QDir(home.path()).mkpath("Schreibtisch/Hot"));
    // The desktop has a localised name here, which can only be learnt from this file. A list of
    // usual folder names would not find it.
    writeFile(home.filePath(".config/user-dirs.dirs"), "# Comment\nXDG_DESKTOP_DIR=\"$HOME/Schreibtisch\"\n");
    // The file claims 4 TiB (2 to the power of 42 bytes) but contains only the two lines above and
    // a gap. Reading it whole would use up the memory, so the reader has to stop early.
    ASSERT_TRUE(QFile::resize(home.filePath(".config/user-dirs.dirs"), 1LL << 42)); // Its owner may fill it with anything.
    const std::pair<QString, const char *> refused[] = {
        {"<Flow", "Invalid flow syntax"},
        {edited([](Flow &flow) { flow.setFlowName(" "); }), "Flow name is empty"},
        {edited([](Flow &flow) { flow.setFlowName("Other"); }), "Flow with name 'Other' already exists"},
        {edited([](Flow &flow) { flow.getFlowObject("2").setProperty("Id", "1"); }),
         "several flow objects have the same internal ID"},
        {withInput("/not/there"), "User-managed backing folder does not exist"},
        {withInput("."), "User-managed backing folder does not exist"},
        {withInput("/etc/passwd"), "User-managed backing folder does not exist"},
        {withInput(settings.values()->flows), "The server keeps its own data in this folder"},
        {withInput(settings.values()->root), "The server keeps its own data in this folder"},
        {withInput(settings.values()->problemFiles), "The server keeps its own data in this folder"},
        {withInput("/"), "The server keeps its own data in this folder"},
        {withInput(QFileInfo(settings.values()->root).path()), "The server keeps its own data in this folder"},
        {edited([&](Flow &flow) {
             setFields(flow.getFlowObject("1"),
                       {{"Type", "SubmitHierarchy"}, {"LeaveOriginals", "Yes"}, {"Path", qEnvironmentVariable("NEVARO_ROOT")}});
         }),
         "The server keeps its own data in this folder"},
        {withInput(home.path()), "Choose a folder for jobs only"},
        {withInput(home.filePath("Schreibtisch")), "Choose a folder for jobs only"},
        {edited([](Flow &flow) { flow.getFlowObject("1").getField("Type").setValue("Unheard"); }),
         "Specified tool is not available on the server"},
    };
    // The answer must also return the XML exactly as it came, even where it could not be parsed,
    // so that the designer loses nothing.
    for (const auto &[xml, reason] : refused) {
        const SubmitAnswer answer = submission.submitFlow(xml, true);
        EXPECT_FALSE(answer.done) << reason;
        EXPECT_TRUE(answer.resultXml.contains(reason)) << answer.resultXml;
        EXPECT_EQ(answer.outputFlowXml, xml);
    }
    // A running flow may be neither replaced nor removed. The state goes back to Ready before the
    // submissions that are expected to succeed.
    ASSERT_TRUE(flows.changeState("1", FlowState::Ready, FlowState::Running));
    EXPECT_TRUE(submit(twoFolders("1", "New")).resultXml.contains("Flow is running; stop the flow before submitting"));
    EXPECT_FALSE(submission.removeFlow("1"));
    // One comparison covers every refusal so far. It has to come before the next submission, which
    // does change the folders.
    EXPECT_EQ(treeBelow(settings.values()->root), before);
    ASSERT_TRUE(flows.changeState("1", FlowState::Running, FlowState::Ready));
    EXPECT_TRUE(submission.submitFlow(withInput(home.filePath("Schreibtisch/Hot")), true).done) << "made for jobs";
    const QTemporaryDir onFileServer;
    const QString anna = onFileServer.filePath("anna");
    // Documents and Pictures alone do not make a home folder, so anna is accepted at first. Once
    // Desktop is added, anna is refused, and so is Documents in it.
    ASSERT_TRUE(QDir(anna).mkpath("Documents") && QDir(anna).mkpath("Pictures"));
    EXPECT_TRUE(submission.submitFlow(withInput(anna), true).done) << "customers may have sent these folders";
    ASSERT_TRUE(QDir(anna).mkpath("Desktop"));
    for (const QString &folder : {anna, anna + "/Documents"})
        EXPECT_FALSE(submission.submitFlow(withInput(folder), true).done) << "filled from a Mac or PC";
    const QString closed = onFileServer.filePath("eva");
    ASSERT_TRUE(QDir(closed).mkpath(".config"));
    EXPECT_TRUE(submission.submitFlow(withInput(closed), true).done) << "a customer may have sent this folder, too";
    // An empty .config that can be read is no obstacle, but one that is closed to the server
    // counts as a sign of somebody's home folder.
    ASSERT_TRUE(QFile::setPermissions(closed + "/.config", {}));
    std::thread([&] {
        obeyFilePermissions();
        EXPECT_FALSE(submission.submitFlow(withInput(closed), true).done) << "as desktops make it";
    }).join();
}

TEST_F(Submission, AScriptMayHaveAPropertyNamedPathThatIsNoFolder)
{
    // The type must be known to the server, or the submission would be refused for that reason
    // before the path matters.
    tools.addBuiltIn("ScriptElement", std::make_shared<NamedPlugin>("ScriptElement"));
    FlowMaker maker = twoFolders();
    FlowObject script = maker.element("ScriptElement", "Script");
    script.removeField("ScriptPackage");
    // Taken for a folder, this path would be refused, as it is relative and does not exist.
    setFields(script, {{"Path", "prices.csv"}});
    const SubmitAnswer answer = submit(maker);
    EXPECT_TRUE(answer.done) << answer.resultXml;
}

TEST_F(Submission, FoldersThatCouldNotAllBeMadeGoAgain)
{
    const QStringList before = treeBelow(settings.values()->root);
    FlowMaker maker = twoFolders();
    const QString lists = settings.values()->propertySets;
    const FlowObject tree = maker.element("SubmitHierarchy", "Tree");
    tree.getField("LeaveOriginals").setValue("Yes");
    // A plain file takes the place of the folder for lists, so making a folder in it fails even
    // for root, whom permissions would not stop.
    ASSERT_TRUE(QDir().rename(lists, lists + ".away"));
    writeFile(lists); // no folder can be made in it
    EXPECT_TRUE(submission.submitFlow(maker.flow().toXmlString(), false).resultXml.contains("Can't create folder"));
    ASSERT_TRUE(QFile::remove(lists) && QDir().rename(lists + ".away", lists));
    // The second failure is of another kind: 300 characters are more than the 255 bytes that
    // common file systems allow in a name. The folder for lists is back by now, so this attempt
    // gets further and has more to take back.
    tree.getField("SubfoldersHierarchy")
        .setValue("<HierarchyDocument><HierarchyItem Name=\"" + QString(300, 'x') + "\"/></HierarchyDocument>");
    EXPECT_TRUE(submission.submitFlow(maker.flow().toXmlString(), false).resultXml.contains("Can't create automanaged"));
    EXPECT_EQ(treeBelow(settings.values()->root), before);
}

TEST_F(Submission, CopiesAndStrangeNamesGetPlacesOfTheirOwn)
{
    FlowMaker original = twoFolders();
    original.element("SubmitHierarchy", "Tree").getField("LeaveOriginals").setValue("Yes");
    // Both elements have the same name, and each é takes two bytes in UTF-8, which makes 600
    // bytes. Their folders need shortened names that still differ from each other.
    for (int i = 0; i < 2; ++i)
        original.element("Folder", QString(300, u'é')); // longer than a name can be
    ASSERT_TRUE(submission.submitFlow(original.flow().toXmlString(), false).done);

    // The clone still contains all the places of flow 1. Unless the server assigns new ones, both
    // flows would work in the same folders.
    const auto copy = flows.getFlow("1")->clone();
    copy->setId("2");
    copy->setFlowName("../../outside");
    copy->getFlowObject("1").getField("Name").setValue("a/../../b");
    copy->getFlowObject("2").getField("Name").setValue("..");
    const SubmitAnswer answer = submission.submitFlow(copy->toXmlString(), false);
    ASSERT_TRUE(answer.done) << answer.resultXml;
    QSet<QString> places;
    for (const char *id : {"1", "2"})
        for (const FlowObject &element : flows.getFlow(id)->getFlowObjects())
            for (const QString &path :
                 {element.getField("Path").getProperty("AutomanagedPath"), element.getFieldAsString("InjectedPath"),
                  element.getFieldAsString("LeaveOriginalsListPathExported")})
                if (!path.isEmpty()) {
                    // cleanPath would resolve any ".." and double slashes, so an unchanged path
                    // has none. Only together with this does the comparison of the beginning prove
                    // that the path lies below the root.
                    EXPECT_EQ(QDir::cleanPath(path), path);
                    EXPECT_TRUE(path.startsWith(settings.values()->root + '/')) << path;
                    EXPECT_FALSE(places.contains(path)) << path;
                    places.insert(path);
                }
    // Empty paths are skipped above, so the number makes sure that none is missing: 14 different
    // places for the two flows.
    EXPECT_EQ(places.size(), 14);
}

TEST_F(Submission, ARenameCutShortIsUndoneAtTheNextStart)
{
    ASSERT_TRUE(submit(twoFolders()).done);
    writeFile(backing("Jobs/automanaged/In/a.pdf"));
    const auto renamed = flows.getFlow("1")->clone();
    renamed->setFlowName("Ads");
    renamed->getFlowObject("1").getField("Name").setValue("Input");
    // FlowFolders moves the folders by itself, whereas submitFlow would also store the new flow.
    // An empty plan means there are no objections, and carryOut comes after it.
    FlowFolders folders(*renamed, flows.getFlow("1").get(), *settings.values());
    ASSERT_TRUE(folders.plan().isEmpty());
    ASSERT_TRUE(folders.carryOut()); // and killed before the new definition is stored
    ASSERT_TRUE(QFile::exists(backing("Ads/automanaged/Input/a.pdf")));

    // This looks like a file left over from an interrupted saving. It must be passed over and not
    // be reported as an unreadable flow.
    writeFile(settings.values()->flows + "/Flow_1.xml.kDfWxy");
    flows.forget("1");
    const auto loaded = flows.loadFlows(settings.values()->flows);
    ASSERT_TRUE(loaded);
    EXPECT_EQ(loaded->unreadable, QStringList());
    // Without arguments only unfinished renames are dealt with. The stored flow still has the old
    // names, so the folders go back to them.
    EXPECT_TRUE(submission.repairPaths());
    EXPECT_TRUE(QFile::exists(backing("Jobs/automanaged/In/a.pdf")));
    // The note has to go once it is dealt with, or a later start would try to undo the same rename
    // again.
    EXPECT_FALSE(flows.getFlow("1")->getHeader().hasField("Renames"));
}

TEST_F(Submission, ElementsKeepTheirFoldersWhenTheMovedFlowCannotBeSaved)
{
    ASSERT_TRUE(submit(twoFolders()).done);
    const auto unmoved = flows.getFlow("1")->clone();
    // The arguments are from and to: paths below the present root are turned into ones below "/old
    // root". The registry then holds a flow as it was before the data moved, while the folders are
    // already in their new place.
    ASSERT_TRUE(unmoved->updatePath(settings.values()->root, "/old root"));
    flows.put(unmoved->freeze());
    const QString file = settings.values()->flows + '/' + flows.getFlow("1")->getFileName();
    // A folder that is not empty now has the name of the flow file, so the flow cannot be saved
    // there.
    ASSERT_TRUE(QFile::remove(file) && QDir().mkpath(file + "/in the way"));

    EXPECT_FALSE(submission.repairPaths("/old root", settings.values()->root));
    EXPECT_EQ(flows.getFlow("1")->getFlowObject("1").getFolderPath(), backing("Jobs/automanaged/In"));
    // The paths in memory are right since the first call, so a check for paths left to change
    // would find none. The failure must be reported until the file is written.
    EXPECT_FALSE(submission.repairPaths("/old root", settings.values()->root)) << "it is still not saved";
}

TEST_F(Submission, OriginalsThatMoveWithTheDataAreNotTakenAgain)
{
    const QString root = settings.values()->root;
    ASSERT_TRUE(QDir().mkpath(root + "/hot"));
    FlowMaker maker = twoFolders();
    maker.flow().getFlowObject("1").getField("Path").setValue(root + "/hot");
    maker.flow().getFlowObject("1").getField("LeaveOriginals").setValue("Yes");
    const SubmitAnswer answer = submission.submitFlow(maker.flow().toXmlString(), false);
    ASSERT_TRUE(answer.done) << answer.resultXml;
    const QString file = originalsListOf(flows.getFlow("1")->getFlowObject("1"), *settings.values());
    // The list was begun for the folder under its former path, and it records a.pdf as taken. If
    // it were not carried over to the new path, the file would look new and be processed twice.
    const auto list = LeaveOriginalsList::create(file, "/old root/hot");
    ASSERT_TRUE(list && list->addFile("a.pdf", QDateTime::currentDateTime(), 1));
    const auto unmoved = flows.getFlow("1")->clone();
    ASSERT_TRUE(unmoved->updatePath(root, "/old root"));
    flows.put(unmoved->freeze());

    EXPECT_TRUE(submission.repairPaths("/old root", root));
    const QString watched = flows.getFlow("1")->getFlowObject("1").getFieldAsString("Path");
    EXPECT_EQ(watched, root + "/hot");
    EXPECT_TRUE(LeaveOriginalsList::openOrCreate(file, watched)->hasFile("a.pdf"));
    EXPECT_TRUE(LeaveOriginalsList::openOrCreate(file, watched + '/')->hasFile("a.pdf")) << "the same folder";
}

TEST_F(Submission, AHotFolderThatStaysInTheOldRootKeepsItsPath)
{
    const QTemporaryDir oldRoot;
    const QString hot = oldRoot.filePath("hot");
    ASSERT_TRUE(QDir().mkdir(hot));
    ASSERT_TRUE(submit(twoFolders()).done);
    const auto unmoved = flows.getFlow("1")->clone();
    ASSERT_TRUE(unmoved->updatePath(settings.values()->root, oldRoot.path()));
    unmoved->getFlowObject("1").getField("Path").setValue(hot);
    // repairPaths changes the flow in the registry, so each call starts by putting in a fresh copy
    // with the old paths.
    const auto hotFolderNow = [&] {
        flows.put(unmoved->clone()->freeze());
        EXPECT_TRUE(submission.repairPaths(oldRoot.path(), settings.values()->root));
        EXPECT_EQ(flows.getFlow("1")->getFlowObject("2").getFolderPath(), backing("Jobs/automanaged/Out"));
        return flows.getFlow("1")->getFlowObject("1").getFolderPath();
    };
    // The folder still exists below the old root, so customers may go on using it. Only the paths
    // that the server keeps itself move, such as that of Out.
    EXPECT_EQ(hotFolderNow(), hot);
    // A settings folder in the old root means that a server still lives there. The path then
    // changes to the new root, even though no folder of that name has been made in it.
    ASSERT_TRUE(QDir(oldRoot.path()).mkdir("settings"));
    EXPECT_EQ(hotFolderNow(), settings.values()->root + "/hot") << "this is a copy, and the jobs are for the original";
}

TEST_F(Submission, JobsAreFoundWhenTheUndoingWasCutShortToo)
{
    ASSERT_TRUE(submit(twoFolders()).done);
    writeFile(settings.values()->root + "/a.pdf");
    JobStep step("1", "Jobs");
    step.putNewJob(settings.values()->root + "/a.pdf", backing("Jobs/automanaged/In"));
    ASSERT_TRUE(step.commit(Logging::instance()));
    const auto renamed = flows.getFlow("1")->clone();
    renamed->getFlowObject("1").getField("Name").setValue("Input");
    FlowFolders folders(*renamed, flows.getFlow("1").get(), *settings.values());
    // After this the folder and the ticket both say Input, while the stored flow still says In.
    ASSERT_TRUE(folders.plan().isEmpty() && folders.carryOut());
    // The next server was killed when it had put the folder back, but not yet changed the ticket.
    ASSERT_TRUE(QDir().rename(backing("Jobs/automanaged/Input"), backing("Jobs/automanaged/In")));

    flows.forget("1");
    ASSERT_TRUE(flows.loadFlows(settings.values()->flows));
    // The folder is already where the flow expects it, so there is nothing left to move. The
    // ticket still names Input and has to be corrected all the same.
    EXPECT_TRUE(submission.repairPaths());
    const auto ticket = FileManager::instance().getFileIJTByPrefix(step.tickets().first().getJobId());
    EXPECT_TRUE(QFile::exists(ticket->getActiveFileName())) << ticket->getActiveFileName();
}

TEST_F(Submission, WhatAKillLeavesBehindIsGoneAfterTheNextStart)
{
    const QDir sets(settings.values()->propertySets);
    const QString sheet = sets.filePath("5/sheet.xsl");
    for (const char *set : {"5", "6", "mine"})
        ASSERT_TRUE(sets.mkpath(set));
    writeFile(sheet);
    // The registry is empty here, so no set is named by any flow. Even so, set 5 and its sheet
    // have to survive this call.
    removeAbandonedFolders(flows, *settings.values()); // without flows: they may have been put aside
    FlowMaker present = twoFolders("1", "Present");
    // This reference in the header is what keeps set 5 later on. Nothing refers to 6, which
    // therefore goes, and mine stays because its name is not a number.
    present.flow().getHeader().createField("ImagePath").setValue(sheet);
    ASSERT_TRUE(submission.submitFlow(present.flow().toXmlString(), true).done);
    QDir().mkpath(backing("Unknown/empty"));
    // The byte E9 alone is not valid UTF-8, and a QString could not carry it to the disk
    // unchanged. Therefore the name is put together as a std::string.
    std::ofstream(backing("Unknown/caf").toStdString() + "\xE9.pdf");

    // Flow 1 is stored, so only its additional folder More is left over. Flow 2 is not stored at
    // all, and everything made for it has to go.
    for (const char *id : {"1", "2"}) { // two submissions, killed before the flow is stored
        FlowMaker maker = twoFolders(id, id == QString("1") ? "Present" : "New");
        maker.element("Folder", "More");
        const FlowPtr stored = flows.getFlow(id);
        FlowFolders folders(maker.flow(), stored.get(), *settings.values());
        ASSERT_TRUE(folders.plan().isEmpty());
        ASSERT_TRUE(folders.carryOut());
    }
    removeAbandonedFolders(flows, *settings.values());
    EXPECT_EQ(QDir(settings.values()->backing).entryList(QDir::Dirs | QDir::NoDotAndDotDot), QStringList({"Present", "Unknown"}));
    EXPECT_TRUE(QFile::exists(backing("Unknown/empty"))) << "it lies beside a file whose name is not UTF-8";
    EXPECT_TRUE(FileHandler::removeFolder(backing("Unknown"))); // QTemporaryDir can't.
    EXPECT_EQ(QDir(backing("Present/automanaged")).entryList(QDir::Dirs | QDir::NoDotAndDotDot), QStringList({"In", "Out"}));
    EXPECT_TRUE(QFile::exists(sheet));
    EXPECT_EQ(sets.entryList(QDir::Dirs | QDir::NoDotAndDotDot), QStringList({"5", "mine"}));
    // The name New must be usable again, with no remains of the killed submission standing in its
    // way.
    EXPECT_TRUE(submit(twoFolders("2", "New")).done);
}

TEST_F(Submission, WhatATimerHadFetchedIsReportedWhenItsElementIsGone)
{
    ASSERT_TRUE(submit(twoFolders()).done);
    const QString timers = settings.values()->root + "/files of timers/timer-";
    // The numbers are those of flow and element. 1-2 belongs to an element that exists, 1-77 to
    // none in flow 1, and 9-2 to a flow that does not exist. Only the last two are reported.
    for (const char *file : {"1-2/1/a.pdf", "1-77/1/a.pdf", "9-2/1/a.pdf"})
        writeFile(timers + file);
    ASSERT_TRUE(QDir().mkpath(timers + "9-3/1"));
    LogManager &logs = LogManager::instance();
    ASSERT_EQ(logs.setDatabaseFiles(settings.values()->temp), LogManager::Opened::Ok);
    removeAbandonedFolders(flows, *settings.values());
    QStringList reported;
    for (const LogRecord &record : logs.getLogRecords({}, allRecords))
        reported.append(record.argument.section('/', -1));
    // The log is shared by the whole process and is closed here, before later tests open their own
    // files.
    logs.closeDatabase();
    reported.sort();
    EXPECT_EQ(reported, QStringList({"timer-1-77", "timer-9-2"}));
    // There was no file in 9-3, so it is deleted without a report.
    EXPECT_FALSE(QFile::exists(timers + "9-3"));
}

TEST_F(Submission, FilesLeftInAFolderThatNoFlowUsesAnyMoreAreReported)
{
    const QTemporaryDir place;
    const QString hot = place.filePath("hot");
    writeFile(hot + "/a.pdf");
    // The folder loses its user in two ways: first its element is removed, then the whole flow.
    // The second round submits the complete flow again and so starts with the element in place.
    for (const bool isWholeFlowRemoved : {false, true}) {
        FlowMaker maker = twoFolders();
        const FlowObject own = maker.folder("Own", hot);
        maker.connect(own, maker.element("Folder", "Next"));
        ASSERT_TRUE(submission.submitFlow(maker.flow().toXmlString(), false).done);
        LogManager &logs = LogManager::instance();
        // Each round has its own database, so the record of the first cannot be counted in the
        // second.
        ASSERT_EQ(logs.setDatabaseFiles(place.filePath(isWholeFlowRemoved ? "2" : "1")), LogManager::Opened::Ok);
        const auto changed = flows.getFlow("1")->clone();
        changed->removeFlowObject(own.getId());
        EXPECT_TRUE(isWholeFlowRemoved ? submission.removeFlow("1") : submission.submitFlow(changed->toXmlString(), false).done);
        QStringList reported;
        for (const LogRecord &record : logs.getLogRecords({}, allRecords))
            reported.append(record.argument);
        logs.closeDatabase();
        // The path must be reported exactly once. The folders that the server keeps for the flow
        // are empty and must not appear.
        EXPECT_EQ(reported, QStringList(hot)) << isWholeFlowRemoved;
    }
}

TEST_F(Submission, HoldingAConnectionWorksWhileTheFlowRuns)
{
    ASSERT_TRUE(submit(twoFolders()).done);
    ASSERT_TRUE(flows.changeState("1", FlowState::Ready, FlowState::Running));
    // This is taken before the hold, as a run that has already started would have it.
    const FlowPtr before = flows.getFlow("1");
    const QString hold = "<HoldReleaseDescription FlowId=\"1\" ConnectionId=\"%1\" Hold=\"%2\"/>";
    EXPECT_TRUE(submission.setHoldProperty(hold.arg("3", "Yes")));
    EXPECT_FALSE(flows.getFlow("1")->getFlowObject("3").acceptFile());
    EXPECT_TRUE(before->getFlowObject("3").acceptFile()) << "a run works on its own snapshot";
    // The file is opened afresh, which shows that the hold is stored at once and would survive a
    // restart.
    EXPECT_TRUE(Flow::open(settings.values()->flows + "/Flow_1.xml")->getFlowObject("3").getFieldAsBool("Hold"));
    // The value must be written exactly as Yes; a lower-case one is refused instead of being read
    // as No, which would release the connection.
    EXPECT_FALSE(submission.setHoldProperty(hold.arg("3", "yes")));
    EXPECT_FALSE(submission.setHoldProperty(hold.arg("1", "Yes"))) << "an element";
}
