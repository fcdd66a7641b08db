/*
 * Drives a flow store over a folder on disk and compares what merging returns with what is left
 * there. XML texts stand for the server's side, the files in a folder called localhost for the
 * local side, and merge() brings the two together. Several tests destroy a store and open another
 * on the same folder, because queued saves have reached the disk by then and the new store has to
 * work from the files it finds. The folder lies inside a QTemporaryDir, so its neighbours backup,
 * .new and .part are removed with it.
 */
#include "designer/flows/flow_store.h"

#include "corekit/files/archive.h"
#include "corekit/flow/manifest.h"
#include "designer/stand_in/example_flows.h"
#include "support/files.h"
#include "support/wait.h"

#include <gtest/gtest.h>

#include <QDir>
#include <QTemporaryDir>
#include <QTest>

using namespace Qt::StringLiterals;
using namespace Pictora;
using ZECore::Flow;

namespace {

// The id ties a local file to a flow of the server, so tests set it by hand: the same id with
// another name is an edit, an id that the server does not send is a stranger.
std::shared_ptr<Flow> flowWith(const QString &id, const QString &name)
{
    const auto flow = twoFolders(name);
    flow->setId(id);
    return flow;
}

MergeResult merged(FlowStore &store, const QStringList &flows)
{
    QFuture<MergeResult> result = store.merge(flows);
    result.waitForFinished();
    return result.result();
}

QStringList names(const MergeResult &result)
{
    QStringList names;
    for (const StoredFlow &stored : result.flows)
        names << stored.flow->getFlowName();
    return names;
}

} // namespace

TEST(FlowStore, KeepsTheNewerFlowAndSetsAsideWhatIsUnknownOrBroken)
{
    QTemporaryDir place;
    const QString folder = place.filePath(u"localhost"_s);
    const auto server = flowWith(u"1"_s, u"Old"_s);
    const auto second = flowWith(u"2"_s, u"Second"_s);
    ASSERT_TRUE(server->save(place.filePath(u"any.xml"_s), true));
    {
        FlowStore store(folder);
        EXPECT_EQ(names(merged(store, {server->toXmlString(), second->toXmlString()})), (QStringList{u"Old"_s, u"Second"_s}));
        // Waits for the clock to pass the moment stored in the lambda. Without it the edit could
        // carry the same millisecond as the server's copy, and neither would count as newer.
        ASSERT_TRUE(waitFor([stamped = QDateTime::currentDateTime()] { return QDateTime::currentDateTime() > stamped; }));
        const auto edited = server->clone();
        edited->setFlowName(u"Edited"_s);
        store.save(edited->freeze(), folder + u"/flows 00000.xml"_s, true);
        store.save(flowWith(u"9"_s, u"Stranger"_s)->freeze(), store.nextFlowFileName(), true);
    } // what waits is written
    // WriteOnly truncates the file, so it now holds the start of a tag and no flow. Second still
    // appears below because the server's text supplies it.
    QFile broken(folder + u"/flows 00001.xml"_s);
    ASSERT_TRUE(broken.open(QIODevice::WriteOnly) && broken.write("<Flow") > 0);
    broken.close();

    FlowStore store(folder);
    const MergeResult result = merged(store, {server->toXmlString(), second->toXmlString(), u"nonsense"_s});
    EXPECT_TRUE(result.isStored);
    EXPECT_EQ(names(result), (QStringList{u"Edited"_s, u"Second"_s}));
    // Flow 9, the broken file and the text "nonsense": none of them can be matched to a readable
    // flow of the server.
    EXPECT_EQ(result.setAside.size(), 3);
    EXPECT_EQ(QDir(folder).entryList(QDir::Files).size(), 2);
    EXPECT_EQ(QDir(place.filePath(u"backup"_s)).entryList(QDir::Dirs | QDir::NoDotAndDotDot).size(), 1);
}

// The server has taken the edit before that was written. What others do to the flow from now on is newer than our file.
TEST(FlowStore, AFlowThatTheServerHasCountsAsNoEdit)
{
    QTemporaryDir place;
    const QString folder = place.filePath(u"localhost"_s);
    const auto flow = flowWith(u"1"_s, u"Jobs"_s);
    ASSERT_TRUE(flow->save(place.filePath(u"any.xml"_s), true));
    ASSERT_TRUE(waitFor([stamped = QDateTime::currentDateTime()] { return QDateTime::currentDateTime() > stamped; }));
    {
        FlowStore store(folder);
        // These saves go first and keep the store busy, so the two saves to flows 00000.xml are
        // likely to be waiting together.
        constexpr int writtenBefore = 200;
        for (int i = 0; i < writtenBefore; ++i)
            store.save(flow, folder + u"/before %1.xml"_s.arg(i), false);
        // The same file is saved first as news and then not. The last call has to win, whether or
        // not the first has been written yet.
        for (const bool isNews : {true, false})
            store.save(flow, folder + u"/flows 00000.xml"_s, isNews);
    }
    FlowStore store(folder);
    EXPECT_FALSE(merged(store, {flow->toXmlString()}).flows.first().isEdited);
}

TEST(FlowStore, APackageHoldsAllThatAnImportNeeds)
{
    QTemporaryDir place;
    const QString sheet = place.filePath(u"PropertySets/3/sheet.xsl"_s);
    const QString picture = place.filePath(u"PropertySets/4/plan.png"_s);
    writeFile(sheet, "<xsl/>");
    writeFile(picture, "picture");
    // 255 is the longest file name that common Linux file systems take, so a package named after
    // this flow has no room for an ending unless the name is shortened.
    const auto flow = flowWith(u"1"_s, QString(255, u'K'));
    flow->getFlowObjects().first().createField(u"Sheet"_s).setValue(sheet);
    flow->getHeader().createField(u"ImagePath"_s).setValue(picture);
    const QString unpacked = place.filePath(u"unpacked"_s);
    ASSERT_TRUE(QDir().mkpath(unpacked));
    // The temporary store lives until the whole expression ends, so it still exists while its
    // package is unpacked.
    ASSERT_TRUE(ZipHelper::extractFiles(FlowStore(place.filePath(u"localhost"_s)).keepPackage(*flow), unpacked));
    const auto manifest = ZECore::Manifest::read(unpacked + u"/manifest.xml"_s);
    EXPECT_EQ(manifest.getReleaseVersionNumber(), u"9"_s) << "older flows are changed when they are imported";
    const auto packed = ZECore::Flow::open(unpacked + u"/flow.xml"_s);
    ASSERT_TRUE(packed);
    EXPECT_TRUE(packed->getFlowObjects().first().getField(u"Sheet"_s).isOpaque()) << "an import takes no other field's file";
    EXPECT_TRUE(packed->getHeader().getField(u"ImagePath"_s).isOpaque());
    // The manifest is asked by the original path and yields the path inside the package. The two
    // contents differ, so a mix-up would show.
    for (const QString &file : {sheet, picture})
        EXPECT_EQ(contentOf(unpacked + u'/' + manifest.getPropertySets().value(file).path), contentOf(file)) << file;
}

// The state after a swap of folders that stopped halfway: localhost is absent, .new holds a whole
// copy and .part an unfinished one. The constructor alone has to put this right, since no merge is
// called.
TEST(FlowStore, TakesTheCompleteFolderAfterACrash)
{
    QTemporaryDir place;
    const QString folder = place.filePath(u"localhost"_s);
    QDir().mkpath(folder + u".new"_s);
    QDir().mkpath(folder + u".part"_s);
    ASSERT_TRUE(flowWith(u"1"_s, u"Kept"_s)->save(folder + u".new/flows 00000.xml"_s));
    FlowStore store(folder);
    EXPECT_TRUE(QFileInfo::exists(folder + u"/flows 00000.xml"_s));
    EXPECT_FALSE(QFileInfo::exists(folder + u".part"_s));
}

TEST(FlowStore, GoesOnWithItsFilesWhenTheFolderCannotBeReplaced)
{
    QTemporaryDir place;
    const QString folder = place.filePath(u"localhost"_s);
    const QString first = flowWith(u"1"_s, u"First"_s)->toXmlString();
    const QString second = flowWith(u"2"_s, u"Second"_s)->toXmlString();
    // merged() takes a reference that cannot bind to a temporary, hence the pointer. The store is
    // gone at the end of this statement and leaves Second in a file for the next one.
    merged(*std::make_unique<FlowStore>(folder), {second});
    // A plain file where the merge wants a folder makes the replacement fail, even for root.
    QFile inTheWay(folder + u".part"_s);
    ASSERT_TRUE(inTheWay.open(QIODevice::WriteOnly));

    FlowStore store(folder);
    const MergeResult result = merged(store, {first, second});
    EXPECT_FALSE(result.isStored);
    EXPECT_EQ(names(result), (QStringList{u"First"_s, u"Second"_s}));
    EXPECT_EQ(result.flows[1].path, folder + u"/flows 00000.xml"_s); // as before
    // First has no file yet. Its new name must be neither Second's nor one that the next call
    // hands out again.
    EXPECT_NE(result.flows[0].path, result.flows[1].path);
    EXPECT_NE(result.flows[0].path, store.nextFlowFileName());
}

// A save may still be on its way to the file.
TEST(FlowStore, AFlowKeepsItsFileWhenAnotherIsGone)
{
    QTemporaryDir place;
    FlowStore store(place.filePath(u"localhost"_s));
    const QString first = flowWith(u"1"_s, u"First"_s)->toXmlString();
    const QString second = flowWith(u"2"_s, u"Second"_s)->toXmlString();
    const QString path = merged(store, {first, second}).flows[1].path;
    // Alone in the list, Second would move to the first number if names followed positions.
    EXPECT_EQ(merged(store, {second}).flows[0].path, path);
}

TEST(FlowStore, SaysSoWhenItCannotWrite)
{
    QTemporaryDir place;
    FlowStore store(place.filePath(u"localhost"_s));
    // The kernel lets nobody create files in /proc, root included, so the write fails whoever runs
    // the test.
    QFuture<bool> saved = store.save(flowWith(u"1"_s, u"A"_s)->freeze(), u"/proc/flows 00000.xml"_s, true);
    saved.waitForFinished();
    EXPECT_FALSE(saved.result());
}
