/*
 * Exercises a Flow in memory and on disk: saving and reading back, ids, clones and frozen copies,
 * holds, paths, field dependencies and editors. Most tests start from threeFolders, whose fixed
 * ids they use to fetch elements. FlowObject and FlowObjectField act as handles, so a value set
 * through one is seen by the flow that owns it, unless that flow is frozen. The last test reads
 * one frozen flow from several threads at once.
 */
#include "corekit/flow/flow.h"

#include "corekit/flow/flow_static_info_manager.h"

#include <gtest/gtest.h>

#include <QElapsedTimer>
#include <QTemporaryDir>

#include <thread>

using namespace ZECore;
using namespace Qt::StringLiterals;

namespace {

FlowObject addElement(Flow &flow, const QString &type, const QString &name)
{
    // The flow makes its own object from the static one and gives it an id, so the name has to be
    // set on the returned object.
    FlowObject object = flow.createFlowObject(FlowStaticInfoManager::instance().getStaticObject(type));
    object.getField(u"Name"_s).setValue(name);
    return object;
}

FlowObject connect(Flow &flow, const FlowObject &from, const FlowObject &to)
{
    // The connection is always a Filter, whatever the two ends are. Its ends are stored as ids in
    // two fields, so both elements must already have theirs.
    FlowObject connection =
        flow.createFlowObject(FlowStaticInfoManager::instance().getStaticConnection(from.getType(), u"Filter"_s));
    connection.getField(u"Sourceobject"_s).setValue(from.getId());
    connection.getField(u"Destobject"_s).setValue(to.getId());
    return connection;
}

QStringList idsOf(const QList<FlowObject> &objects)
{
    QStringList ids;
    for (const FlowObject &object : objects)
        ids.append(object.getId());
    return ids;
}

// In -> Out, and In -> Rest.
std::shared_ptr<Flow> threeFolders()
{
    // Ids count up from 1 in the order of creation: In is 1, Out is 2, Rest is 3, the connection
    // to Out is 4 and the one to Rest is 5. Changing the order here breaks the tests that use
    // these numbers.
    const auto flow = Flow::createEmptyFlow(u"Jobs"_s);
    flow->setId(u"12"_s);
    const FlowObject in = addElement(*flow, u"Folder"_s, u"In"_s);
    const FlowObject out = addElement(*flow, u"Folder"_s, u"Out"_s);
    const FlowObject rest = addElement(*flow, u"Folder"_s, u"Rest"_s);
    connect(*flow, in, out);
    connect(*flow, in, rest);
    return flow;
}

} // namespace

TEST(Flow, ComesBackFromItsFileAsItWas)
{
    const QTemporaryDir folder;
    const auto flow = threeFolders();
    flow->setFolderName(u"Jobs #2"_s);
    // Leading and trailing blanks, markup characters and line ends all have to survive. An XML
    // parser turns a bare CR LF into LF, so the carriage return only comes back if it is written
    // as a character reference.
    flow->getFlowObject(u"2"_s).getField(u"AttachEmailBodyText"_s).setValue(u"  Dear <all> & \"you\",\r\n\tthanks.  \n"_s);
    flow->getFlowObject(u"2"_s).getField(u"Path"_s).setProperty(u"AutomanagedPath"_s, u"/data/Out"_s);
    // Reading must take the fields as saved: it may neither drop one that the definition lacks nor
    // bring back one that was removed.
    flow->getFlowObject(u"3"_s).createField(u"Extra"_s).setValue(u"only here"_s);
    flow->getFlowObject(u"3"_s).removeField(u"MiniStat"_s);
    ASSERT_TRUE(flow->save(folder.filePath(u"Flow_3.xml"_s), true));

    const auto read = Flow::open(folder.filePath(u"Flow_3.xml"_s));
    ASSERT_TRUE(read);
    EXPECT_EQ(read->getFileName(), u"Flow_3.xml"_s);
    EXPECT_EQ(read->getFlowName(), u"Jobs"_s);
    EXPECT_EQ(read->getFlowBaseFolder(u"/backing"_s), u"/backing/Jobs #2"_s);
    EXPECT_EQ(read->getTimeStamp(), flow->getTimeStamp());
    ASSERT_EQ(read->getFlowObjects().size(), 5);
    // Objects are compared by id and as XML, so properties such as AutomanagedPath count as well
    // as values.
    for (const FlowObject &object : flow->getFlowObjects())
        EXPECT_EQ(read->getFlowObject(object.getId()).toXmlString(), object.toXmlString());
}

TEST(Flow, RefusesWhatIsNoFlow)
{
    // In turn: nothing at all, an unclosed root, a wrong root, and a proper root that comes with a
    // document type and an entity.
    for (const QString &text : {u""_s, u"<Flow>"_s, u"<Object/>"_s, u"<!DOCTYPE a [<!ENTITY b \"c\">]><Flow/>"_s}) {
        EXPECT_FALSE(Flow::openFromString(text)) << text;
    }
    EXPECT_FALSE(Flow::open(u"/nowhere/Flow_1.xml"_s));
}

TEST(Flow, IdsAreNeverGivenTwice)
{
    const auto flow = threeFolders();
    // Both handles are taken before the removal, because the steps below put the same objects back
    // as an undo would.
    const FlowObject rest = flow->getFlowObject(u"3"_s);
    const FlowObject connection = flow->getFlowObject(u"5"_s);
    flow->removeFlowObject(u"3"_s);
    EXPECT_EQ(idsOf(flow->getFlowObjects()), (QStringList{u"1"_s, u"2"_s, u"4"_s})) << "the connection goes with its end";
    EXPECT_EQ(rest.getName(), u"Rest"_s) << "a handle outlives the removal";
    EXPECT_FALSE(rest.getFlow());

    // Ids 3 and 5 are free at this point, yet a new element gets 6. Only an object that already
    // carries a free id gets it back, and once 3 is in use again the same object receives 7.
    EXPECT_EQ(addElement(*flow, u"Folder"_s, u"New"_s).getId(), u"6"_s);
    EXPECT_EQ(flow->createFlowObject(rest).getId(), u"3"_s) << "undo";
    EXPECT_EQ(flow->createFlowObject(connection).getId(), u"5"_s);
    EXPECT_EQ(idsOf(flow->getOutgoingConnections(u"1"_s)), (QStringList{u"4"_s, u"5"_s}));
    EXPECT_EQ(flow->createFlowObject(rest).getId(), u"7"_s) << "taken by now";
}

TEST(Flow, ChangesOfACloneStayInTheClone)
{
    const FlowPtr frozen = threeFolders()->freeze();
    const auto edited = frozen->clone();
    // This handle belongs to the field in edited, so it can change that flow again after the
    // second clone is made.
    FlowObjectField hold = edited->getFlowObject(u"4"_s).getField(u"Hold"_s);
    hold.setValue(u"Yes"_s);
    EXPECT_FALSE(edited->getFlowObject(u"4"_s).acceptFile());
    EXPECT_TRUE(frozen->getFlowObject(u"4"_s).acceptFile());

    const auto second = edited->clone();
    hold.setValue(u"No"_s);
    // The second clone was taken while Hold was Yes, so setting it to No in edited must not reach
    // it.
    EXPECT_FALSE(second->getFlowObject(u"4"_s).acceptFile());

    frozen->getFlowObject(u"4"_s).getField(u"Hold"_s).setValue(u"Yes"_s);
    // The handle now points into a frozen copy made while Hold was No. Setting Yes has no effect
    // there, so No is read back at the end.
    hold = edited->freeze()->getFlowObject(u"4"_s).getField(u"Hold"_s);
    hold.setValue(u"Yes"_s);
    EXPECT_TRUE(frozen->getFlowObject(u"4"_s).acceptFile()) << "a frozen flow never changes";
    EXPECT_EQ(hold.getValue(), u"No"_s);
}

TEST(Flow, WhileAllItsConnectionsAreOnHoldOnlyAnElementInWhichJobsWaitTakesSome)
{
    for (const auto &[type, takesJobs] :
         {std::pair("Folder", true), std::pair("Checkpoint", true), std::pair("Compress", false)}) {
        const auto flow = threeFolders();
        const FlowObject element = addElement(*flow, type, u"Last"_s);
        // This is the only connection that leaves the new element, so holding it puts all of them
        // on hold.
        connect(*flow, element, flow->getFlowObject(u"2"_s)).getField(u"Hold"_s).setValue(u"Yes"_s);
        EXPECT_EQ(element.acceptFile(), takesJobs) << type;
    }
}

TEST(Flow, FieldsMayBeTakenOutAndPutBackInAnotherOrder)
{
    const auto flow = threeFolders();
    FlowObject in = flow->getFlowObject(u"1"_s);
    // The handles keep their values after removeAllFields, which is what allows the fields to be
    // added again. Type comes last after the reversal because it was first before.
    QList<FlowObjectField> fields = in.getFields();
    in.removeAllFields();
    EXPECT_FALSE(in.hasField(u"Name"_s));
    std::reverse(fields.begin(), fields.end());
    for (const FlowObjectField &field : fields)
        in.addField(field);
    EXPECT_EQ(in.getName(), u"In"_s);
    EXPECT_EQ(in.getFields().last().getName(), u"Type"_s);
}

TEST(Flow, PathsFollowTheirFolder)
{
    const auto flow = threeFolders();
    FlowObject in = flow->getFlowObject(u"1"_s);
    FlowObject out = flow->getFlowObject(u"2"_s);
    FlowObject rest = flow->getFlowObject(u"3"_s);
    in.getField(u"Path"_s).setProperty(u"AutomanagedPath"_s, u"/data/Jobs/automanaged/In"_s);
    // "/data/Jobs 2" begins with the same letters as "/data/Jobs" but is another folder, so this
    // path must stay. Only its closing slash is gone when getFolderPath returns it.
    out.getField(u"Path"_s).setValue(u"/data/Jobs 2/Out/"_s);
    rest.createField(u"Files"_s)
        .setValue(XMLValueProcessor::generateXMLValue(u"stringlist"_s, {u"/data/Jobs/a&b"_s, u"/data/x"_s}));

    // Paths match by whole folder names, and the closing slash of the old folder makes no
    // difference: "/data/Jobs/automanaged/In" becomes "/new/automanaged/In". Entries inside a
    // stringlist document are moved one by one, with "a&b" kept intact.
    EXPECT_TRUE(flow->updatePath(u"/data/Jobs/"_s, u"/new"_s));
    EXPECT_EQ(in.getFolderPath(), u"/new/automanaged/In"_s);
    EXPECT_EQ(out.getFolderPath(), u"/data/Jobs 2/Out"_s);
    EXPECT_EQ(rest.getFieldAsValues(u"Files"_s).values, (QStringList{u"/new/a&b"_s, u"/data/x"_s}));
    // The root is refused as an old folder, although the paths above lie below it.
    EXPECT_FALSE(flow->updatePath(u"/"_s, u"/x"_s));

    // A file deep inside a folder finds that folder, while "Inn" must not match "In".
    EXPECT_EQ(flow->findFolderObjectId(u"/new/automanaged/In/sub/a.pdf"_s), u"1"_s);
    EXPECT_EQ(flow->findFolderObjectId(u"/new/automanaged/Inn"_s), QString());
}

TEST(Flow, FieldsApplyWhileTheirMastersDo)
{
    const auto flow = threeFolders();
    FlowObject hierarchy = addElement(*flow, u"SubmitHierarchy"_s, u"Ads"_s);
    const FlowObjectField parent = hierarchy.getField(u"ParentNameRule1"_s);
    // ParentNameRule1 depends on RestrictionRule1, which in turn depends on AdjustedByRule1. The
    // direct master has the right value here, but applies follows the chain upwards and finds the
    // top one unfit.
    hierarchy.getField(u"RestrictionRule1"_s).setValue(u"With immediate parent named"_s);
    EXPECT_FALSE(hierarchy.applies(parent)) << "its master's master says None";
    hierarchy.getField(u"AdjustedByRule1"_s).setValue(u"Excluding folders named"_s);
    EXPECT_TRUE(hierarchy.applies(parent));
    EXPECT_EQ(hierarchy.getFieldsDepended(u"AdjustedByRule1"_s, u"Excluding folders named"_s).size(), 4);
}

TEST(Flow, SetsTheEditorOfADocument)
{
    const auto flow = threeFolders();
    FlowObject filter = flow->getFlowObject(u"4"_s);
    FlowObjectField mask = filter.getField(u"IncludeMask"_s);
    // With true as second argument, setValue picks the editor from the document itself. A patterns
    // document in this file mask becomes filepatterns, and a Condition becomes conditionwithvar.
    mask.setValue(XMLValueProcessor::generateXMLValue(u"patterns"_s, QStringList{u"*.pdf"_s}), true);
    EXPECT_EQ(mask.getSubType(), u"filepatterns"_s);
    mask.setValue(u"<Condition Precedence=\"0\"/>"_s, true);
    EXPECT_EQ(mask.getSubType(), u"conditionwithvar"_s);
    EXPECT_TRUE(mask.isDynamic());
}

TEST(Flow, FrozenFlowsAreReadByManyThreads)
{
    const FlowPtr flow = threeFolders()->freeze();
    std::vector<std::jthread> readers;
    std::atomic<int> found = 0;
    for (int i = 0; i < 8; ++i) {
        readers.emplace_back([&] {
            // Threads only count their successes, so the single check happens in the main thread.
            for (int round = 0; round < 500; ++round)
                found += flow->getFlowObject(u"1"_s).getField(u"Name"_s).getValue() == "In"_L1 &&
                         flow->clone()->getFlowObjects().size() == 5;
        });
    }
    // Clearing joins the threads. It must come before found is read, and before the end of the
    // scope too, where found would be destroyed ahead of the threads that use it.
    readers.clear();
    EXPECT_EQ(found, 8 * 500);
}
