/*
 * Sends flows out of the server as packages and back in, and checks what arrives: ids, names,
 * files, connections, and the messages for the user in resultXml. A package comes from FlowExport
 * or is zipped by hand from flow XML that an export would not write. The importer works on the
 * same submission, tools and settings as the test, so imported flows can be read from the flow
 * manager right away. Many tests change or delete a file between export and import, to act as
 * another machine would, so the order of these steps is what they test.
 */
#include "server/exchange/flow_export.h"
#include "server/exchange/flow_import.h"

#include "corekit/files/archive.h"
#include "corekit/flow/flow_static_info_manager.h"
#include "corekit/flow/manifest.h"
#include "corekit/flow/script_package.h"
#include "corekit/jobs/leave_originals_list.h"
#include "platform/paths.h"
#include "server/flows/hidden_fields.h"
#include "server/support/flow_maker.h"
#include "server/support/named_plugin.h"
#include "server/support/submission_parts.h"
#include "support/files.h"

#include <gtest/gtest.h>

#include <QTemporaryDir>

using namespace ZECore;

namespace {

// The server's parts are a base class and not a member, so they exist before the importer and the
// sheet path, which are built from them.
class Exchange : public testing::Test, protected SubmissionParts
{
protected:
    QTemporaryDir place;
    FlowImport importer{submission, tools, settings};
    // A path in the property sets folder of flow 1, where the server keeps files that belong to
    // that flow.
    const QString sheet = settings.values()->propertySets + "/1/sheet.xsl";

    FlowObject transformBySheet(FlowMaker &maker) const
    {
        const FlowObject transform = maker.element("XSLTTransform", "Transform");
        // The object is a handle on the maker's element, so the value ends up in the flow although
        // the object here is const.
        transform.getField("XSLTStylesheet").setValue(sheet);
        return transform;
    }

    // A package as another release, or somebody with bad intentions, could have made it.
    QString package(const QByteArray &flowXml, const QByteArray &manifest = {})
    {
        // Folder and file are the same for each call, so a package has to be imported before the
        // next one is made. Without a manifest an empty manifest.xml is packed.
        const QString folder = place.path() + "/made";
        const QString file = place.path() + "/made.sflow";
        QDir().mkpath(folder);
        writeFile(folder + "/flow.xml", flowXml);
        writeFile(folder + "/manifest.xml", manifest);
        EXPECT_TRUE(ZipHelper::compressFolderContents(folder, file));
        return file;
    }
};

} // namespace

TEST_F(Exchange, AFlowComesBackWithTheFilesThatItNames)
{
    const QString stylesheet = place.path() + "/sheet.xsl";
    const QString file = place.path() + "/flow.sflow";
    // The flow names a link, and the content lies in another file. The export has to pack what the
    // link leads to, which the check for "<xsl/>" below shows.
    writeFile(place.path() + "/sheet-v3.xsl", "<xsl/>");
    ASSERT_TRUE(QFile::link(place.path() + "/sheet-v3.xsl", stylesheet));
    FlowMaker maker("7", "Jobs");
    const FlowObject in = maker.element("SubmitHierarchy", "In");
    const FlowObject out = maker.element("Folder", "Out");
    const FlowObject transform = maker.element("XSLTTransform", "Transform");
    transform.getField("XSLTStylesheet").setValue(stylesheet);
    maker.connect(in, transform);
    maker.connect(transform, out, "Move");
    tools.addBuiltIn("XSLTTransform", std::make_shared<NamedPlugin>("XSLTTransform"));
    ASSERT_TRUE(submission.submitFlow(maker.flow().toXmlString(), false).done);
    // A subfolder that exists on disk but not in the flow's XML, so the package has to carry it by
    // itself.
    ASSERT_TRUE(QDir(flows.getFlow("7")->getFlowObject(in.getId()).getFolderPath()).mkpath("a"));
    ASSERT_TRUE(FlowExport::exportFlow(flows.getFlow("7"), file, tools, *settings.values()));
    // A target that cannot be written makes the export fail, and the package made before has to
    // remain.
    EXPECT_FALSE(FlowExport::exportFlow(flows.getFlow("7"), place.path(), tools, *settings.values())) << "a folder";
    EXPECT_TRUE(QFile::exists(file));
    EXPECT_EQ(QFile::permissions(file) & (QFile::ReadOther | QFile::WriteOther), 0) << "it holds passwords";

    // With the file gone, the import has to install the packed copy instead of keeping the old
    // path.
    ASSERT_TRUE(QFile::remove(stylesheet)); // as on another machine
    const SubmitAnswer answer = importer.importFlow(file);
    ASSERT_TRUE(answer.done) << answer.resultXml;
    // Flow 7 is still there, so both its name and its id are taken: the import becomes flow 8 with
    // the name "Jobs (1)".
    const qsizetype renamed = answer.resultXml.indexOf("Flow with name 'Jobs' already exists");
    EXPECT_GE(renamed, 0);
    EXPECT_LT(renamed, answer.resultXml.indexOf("will be recreated")) << "the most important first";
    const FlowPtr imported = flows.getFlow("8");
    ASSERT_TRUE(imported);
    EXPECT_EQ(imported->getFlowName(), "Jobs (1)");
    const QString installed = imported->getFlowObject(transform.getId()).getFieldAsString("XSLTStylesheet");
    EXPECT_TRUE(installed.startsWith(settings.values()->propertySets)) << installed;
    EXPECT_EQ(contentOf(installed), "<xsl/>");
    EXPECT_TRUE(QDir(imported->getFlowObject(in.getId()).getFolderPath() + "/a").exists()) << "its tree of subfolders";
    // Three elements and two connections.
    EXPECT_EQ(imported->getFlowObjects().size(), 5);

    ASSERT_TRUE(submission.removeFlow("7"));
    ASSERT_TRUE(importer.importFlow(file).done);
    EXPECT_TRUE(flows.getFlow("7")) << "its own id is free again";
}

TEST_F(Exchange, OriginalsThatCameAfterTheExportStayKnownWhenAFlowIsRestored)
{
    const QString package = place.path() + "/flow.sflow";
    FlowMaker maker("7", "Jobs");
    const FlowObject in = maker.folder("In", place.path() + "/hot");
    setFields(in, {{"LeaveOriginals", "Yes"}});
    maker.connect(in, maker.element("Folder", "Out"));
    ASSERT_TRUE(submission.submitFlow(maker.flow().toXmlString(), false).done);
    // The flow is looked up at each call, since after the import the id 7 belongs to a new object.
    const auto listFile = [&] { return originalsListOf(flows.getFlow("7")->getFlowObject(in.getId()), *settings.values()); };
    const auto list = LeaveOriginalsList::create(listFile(), place.path() + "/hot");
    ASSERT_TRUE(list && list->addFile("before.pdf", QDateTime::currentDateTime(), 1));
    ASSERT_TRUE(FlowExport::exportFlow(flows.getFlow("7"), package, tools, *settings.values()));
    // This entry comes after the export, so the package cannot contain it.
    ASSERT_TRUE(list->addFile("after.pdf", QDateTime::currentDateTime(), 1));

    ASSERT_TRUE(submission.removeFlow("7"));
    ASSERT_TRUE(importer.importFlow(package).done);
    const auto restored = LeaveOriginalsList::open(listFile());
    ASSERT_TRUE(restored);
    // "before.pdf" is in the package, but "after.pdf" can come only from the list on this server.
    // That list therefore has to outlast the removal of the flow and must not be replaced by the
    // packed one. Otherwise the file would be taken for a new job.
    EXPECT_TRUE(restored->hasFile("before.pdf") && restored->hasFile("after.pdf"));
}

TEST_F(Exchange, AFileOfAnotherFlowIsNotTakenForTheOneInThePackage)
{
    const QString file = place.path() + "/flow.sflow";
    FlowMaker maker("1", "Jobs");
    const FlowObject transform = transformBySheet(maker);
    tools.addBuiltIn("XSLTTransform", std::make_shared<NamedPlugin>("XSLTTransform"));
    writeFile(sheet, "theirs");
    // The flow is exported without having been submitted, so the server has none yet and the first
    // import gets the id 1.
    ASSERT_TRUE(FlowExport::exportFlow(maker.flow().clone()->freeze(), file, tools, *settings.values()));
    const auto importedSheet = [&](const QString &id) {
        EXPECT_TRUE(importer.importFlow(file).done);
        return flows.getFlow(id)->getFlowObject(transform.getId()).getFieldAsString("XSLTStylesheet");
    };
    // The file in place has the same content as the packed one, so the path can stay.
    EXPECT_EQ(importedSheet("1"), sheet) << "the same file";
    writeFile(sheet, "ours"); // as on another server, where another flow has this number
    // Now the content differs and the import becomes flow 2. It has to get a file of its own with
    // the packed content instead of the path to the other flow's sheet.
    EXPECT_EQ(contentOf(importedSheet("2")), "theirs");
    // The same flow once more, but zipped without its sheet.
    const QString withoutSheet = package(maker.flow().toXmlString().toUtf8());
    EXPECT_TRUE(importer.importFlow(withoutSheet).resultXml.contains("The package lacks the file '" + sheet + '\''));
    // The path is emptied although a file exists there, since that file belongs to another flow
    // and would silently be used in place of the right one.
    EXPECT_EQ(flows.getFlow("3")->getFlowObject(transform.getId()).getFieldAsString("XSLTStylesheet"), "");
}

// Elements may name a file in the property sets by any field.
TEST_F(Exchange, ABackupKeepsTheFilesOfItsFlowWhateverFieldNamesThem)
{
    const QString file = place.path() + "/flow.sflow";
    FlowMaker maker("1", "Jobs");
    const FlowObject transform = transformBySheet(maker);
    // Takes away the mark of the field, so that the path itself, inside the property sets, is what
    // shows that it names a file of the flow.
    transform.getField("XSLTStylesheet").setOpaque(false);
    writeFile(sheet, "mine");
    ASSERT_TRUE(FlowExport::exportFlow(maker.flow().clone()->freeze(), file, tools, *settings.values()));
    EXPECT_TRUE(importer.importFlow(file).done);
    EXPECT_EQ(flows.getFlow("1")->getFlowObject(transform.getId()).getFieldAsString("XSLTStylesheet"), sheet);
}

TEST_F(Exchange, TheImportTellsThatAFileOfThisMachineDiffers)
{
    const QString file = place.path() + "/flow.sflow";
    // Hides the fixture's sheet: this path lies outside the property sets, as for a file that an
    // administrator keeps somewhere on the machine.
    const QString sheet = place.path() + "/label.xsl";
    FlowMaker maker("1", "Jobs");
    maker.element("XSLTTransform", "Transform").getField("XSLTStylesheet").setValue(sheet);
    tools.addBuiltIn("XSLTTransform", std::make_shared<NamedPlugin>("XSLTTransform"));
    writeFile(sheet, "new");
    ASSERT_TRUE(FlowExport::exportFlow(maker.flow().clone()->freeze(), file, tools, *settings.values()));
    const QString finding = "The package has another version of the file '" + sheet + '\'';
    // The file still equals the packed one, so there is nothing to report.
    EXPECT_FALSE(importer.importFlow(file).resultXml.contains(finding));
    writeFile(sheet, "old");
    EXPECT_TRUE(importer.importFlow(file).resultXml.contains(finding));
    // The import reports the difference but leaves the file of this machine as it is.
    EXPECT_EQ(contentOf(sheet), "old");
    // /dev/zero never ends, so a comparison that first reads the whole file would not return.
    ASSERT_TRUE(QFile::remove(sheet) && QFile::link("/dev/zero", sheet));
    EXPECT_TRUE(importer.importFlow(file).resultXml.contains(finding)) << "and does not read for ever";
}

TEST_F(Exchange, AFlowFromSomebodyElseTakesNoneOfOurFilesBackToHim)
{
    const QString machine = platform::specialFolderPath(platform::SpecialFolder::MachineData);
    // One path each from the machine's data, from the settings of the server and from a hidden
    // folder elsewhere.
    const QString ours[] = {machine + "/secrets/designer-login", settings.values()->settings + "/users.db",
                            place.path() + "/.ssh/id"};
    const QString stylesheet = settings.values()->propertySets + "/1/a.xsl";
    FlowMaker maker("1", "Jobs");
    for (const QString &path : {ours[0], ours[1], ours[2], stylesheet}) {
        // The files do exist, so their absence from the package cannot be explained by a failed
        // read.
        writeFile(path, "content of " + path.toUtf8());
        maker.element("XSLTTransform", "Transform").getField("XSLTStylesheet").setValue(path);
    }
    const QString file = place.path() + "/flow.sflow";
    ASSERT_TRUE(FlowExport::exportFlow(maker.flow().clone()->freeze(), file, tools, *settings.values()));
    ASSERT_TRUE(QDir().mkdir(place.path() + "/out") && ZipHelper::extractFiles(file, place.path() + "/out"));
    const QStringList packed = FileHandler::getFileList(place.path() + "/out/Property Sets");
    // Four elements name four files, and just the one in the property sets may travel with the
    // flow.
    ASSERT_EQ(packed.size(), 1);
    EXPECT_TRUE(packed.first().endsWith("a.xsl")) << packed.first();
}

TEST_F(Exchange, APackageThatWasPackedAgainWithItsFolderIsTaken)
{
    // The flow lies one folder deeper than in an export, as happens when the unpacked folder is
    // zipped as a whole.
    writeFile(place.path() + "/made/Jobs/flow.xml", FlowMaker("3", "Jobs").flow().toXmlString().toUtf8());
    // This entry also ends in flow.xml and lies in a second top folder, so the importer has to
    // tell the two apart.
    writeFile(place.path() + "/made/__MACOSX/Jobs/._flow.xml", "what a Mac adds");
    ASSERT_TRUE(ZipHelper::compressFolderContents(place.path() + "/made", place.filePath("again.sflow")));
    EXPECT_TRUE(importer.importFlow(place.filePath("again.sflow")).done);
}

TEST_F(Exchange, ANameThatFillsItsFolderNameGetsANumber)
{
    // The character takes three bytes in UTF-8 and 85 * 3 = 255, the usual limit for a file name.
    const QString longest(85, u'\u6f22'); // 255 bytes
    const QString file = package(FlowMaker("3", longest).flow().toXmlString().toUtf8());
    // The second and the third copy need a number to be distinct. " (1)" alone would add four
    // bytes to a name that is already full, so the name has to give way for it.
    for (int copies = 0; copies < 3; ++copies)
        ASSERT_TRUE(importer.importFlow(file).done);
    EXPECT_EQ(flows.getFlowIdList().size(), 3);
}

TEST_F(Exchange, AnImportedFlowDoesNotTakeTheIdOfOneThatIsBeingCreated)
{
    // Asking for an id reserves it, though no flow has it yet, as when somebody is still drawing a
    // new flow.
    const QString id = QString::number(submission.getUniqueId());
    ASSERT_TRUE(importer.importFlow(package(FlowMaker(id, "Imported").flow().toXmlString().toUtf8())).done);
    // The new flow has to get the reserved id, so the import before it must have moved to another
    // one.
    ASSERT_TRUE(submission.submitFlow(FlowMaker(id, "New").flow().toXmlString(), false).done);
    EXPECT_EQ(flows.getFlowName(id), "New");
    EXPECT_TRUE(flows.findFlowByName("Imported"));
}

TEST_F(Exchange, ElementsOfOlderFlowsBecomeThoseOfToday)
{
    // The declaration supplies the fields that the old Rename element is converted to: action1,
    // actOn1 and replaceBy1.
    const char *const declaration = "<Object Class=\"object\" Id=\"\"><Fields><Type Editor=\"hide\">Rename job</Type><Name/>"
                                    "<action1>None</action1><actOn1/><replaceBy1 Editor=\"inline\"/></Fields></Object>";
    ASSERT_TRUE(FlowStaticInfoManager::instance().setStaticPlugin(declaration, {}));
    tools.addPlugin("Rename job", std::make_shared<NamedPlugin>("Rename job"));
    // The second text declares a field for the connections of the element, and connectionPriority
    // is where the old Priority values are looked for below.
    ASSERT_TRUE(FlowStaticInfoManager::instance().setStaticPlugin(
        "<Object Class=\"object\"><Fields><Type Editor=\"hide\">Hold "
        "job</Type><ConnectionType>Move</ConnectionType></Fields></Object>",
        "<Object Class=\"injected\"><Fields><connectionPriority>0</connectionPriority></Fields></Object>"));
    tools.addPlugin("Hold job", std::make_shared<NamedPlugin>("Hold job"));
    // An old flow with one case for each conversion: email info as nested XML, a Rename element,
    // two FileBalancers with prioritized connections, a type without a successor, and a connection
    // that shares the id 2 with an element.
    const SubmitAnswer answer = importer.importFlow(package(R"(<Flow FlowId="3"><Header><Fields><Name>Old</Name></Fields></Header>
 <Object Class="object" Id="1"><Fields><Type>Folder</Type><Name>In</Name><Path>#automanaged#</Path><EmailInfo>&lt;ValueDescription
   Type="einfoedit">&lt;Value SendTo="a@x;b@x" UseHtml="No">Hello&lt;/Value>&lt;/ValueDescription></EmailInfo></Fields></Object>
 <Object Class="object" Id="2"><Fields><Type>Rename</Type><Name>Call it</Name><ReplaceBody>new</ReplaceBody></Fields></Object>
 <Object Class="object" Id="4"><Fields><Type>FileBalancer</Type><Name>Balance</Name></Fields></Object>
 <Object Class="object" Id="5"><Fields><Type>PDFCorrect</Type><Name>Correct</Name></Fields></Object>
 <Object Class="connection" Id="6"><Fields><Type>Move</Type><Sourceobject>4</Sourceobject><Destobject>1</Destobject><Priority>3</Priority></Fields></Object>
 <Object Class="connection" Id="7"><Fields><Type>Move</Type><Sourceobject>4</Sourceobject><Destobject>1</Destobject><Priority>7</Priority></Fields></Object>
 <Object Class="object" Id="8"><Fields><Type>FileBalancer</Type><Name>Balance again</Name></Fields></Object>
 <Object Class="connection" Id="9"><Fields><Type>Move</Type><Sourceobject>8</Sourceobject><Destobject>1</Destobject><Priority>2</Priority></Fields></Object>
 <Object Class="connection" Id="2"><Fields><Type>Filter</Type><Sourceobject>1</Sourceobject><Destobject>2</Destobject></Fields></Object>
</Flow>)"));
    ASSERT_TRUE(answer.done) << answer.resultXml;
    const FlowPtr flow = flows.getFlow("3");
    const FlowObject in = flow->getFlowObject("1");
    // Looked up by type and not by id, since the XML uses the id 2 twice.
    const FlowObject renamer = flow->getFlowObjects("Rename job").value(0);
    EXPECT_EQ(renamer.getName(), "Call it");
    EXPECT_EQ(renamer.getFieldAsString("action1"), "Replace");
    EXPECT_EQ(renamer.getFieldAsString("replaceBy1"), "new");
    // The old value joins the addresses with a semicolon, the new field has one on each line.
    EXPECT_EQ(in.getFieldAsString("AttachEmailAddresses"), "a@x\nb@x");
    EXPECT_EQ(in.getFieldAsString("AttachEmailBodyText"), "Hello");
    EXPECT_FALSE(in.hasField("EmailInfo"));
    ASSERT_EQ(flow->getIncomingConnections(renamer.getId()).size(), 1) << "the connection had the id of the element";
    // Connection 6 goes from 3 to 4 and connection 9 from 2 to 5, which is 7 minus the old value
    // in both cases. The order is turned round, and the numbers do not depend on the other
    // connections of the same element.
    EXPECT_EQ(flow->getFlowObject("6").getFieldAsString("connectionPriority"), "4") << "small ones came first, large ones do now";
    EXPECT_EQ(flow->getFlowObject("9").getFieldAsString("connectionPriority"), "5");
    EXPECT_TRUE(answer.resultXml.contains("Skipped unsupported flow element 'Correct' of type 'PDFCorrect'"));
}

TEST_F(Exchange, ElementsWithOneIdGetTheirOwnAndLoseTheirConnections)
{
    // Two folders share the id 2, so it cannot be known which of them the connection 3 leads to.
    const SubmitAnswer answer =
        importer.importFlow(package(R"(<Flow FlowId="3"><Header><Fields><Name>Twins</Name></Fields></Header>
 <Object Class="object" Id="1"><Fields><Type>Folder</Type><Name>In</Name><Path>#automanaged#</Path></Fields></Object>
 <Object Class="object" Id="2"><Fields><Type>Folder</Type><Name>Out</Name><Path>#automanaged#</Path></Fields></Object>
 <Object Class="object" Id="2"><Fields><Type>SubmitHierarchy</Type><Name>Tree</Name><Path>#automanaged#</Path></Fields></Object>
 <Object Class="connection" Id="3"><Fields><Type>Filter</Type><Sourceobject>1</Sourceobject><Destobject>2</Destobject></Fields></Object>
</Flow>)"));
    ASSERT_TRUE(answer.done) << answer.resultXml;
    EXPECT_TRUE(answer.resultXml.contains("'Out' of type 'Folder' had the same internal ID as flow element 'Tree' of type"));
    QStringList ids;
    for (const FlowObject &object : flows.getFlow("3")->getFlowObjects())
        ids << object.getId();
    // The highest id in the XML is 3, so the twins become 4 and 5. Neither keeps the 2, and the
    // connection is gone.
    EXPECT_EQ(ids, QStringList({"1", "4", "5"}));
}

TEST_F(Exchange, APackageReachesNothingOutsideItself)
{
    const QString secret = place.path() + "/secret";
    writeFile(secret, "secret");
    // The manifest says that the file for /gone.xsl lies at an internal path that climbs out of
    // the package and ends at a file of this machine.
    const QByteArray manifest =
        R"(<Manifest><PropertySets><PropertySet PropertyType="file" Plugin="" InternalPath="../../../../../../..)" +
        secret.toUtf8() + R"("><Path>/gone.xsl</Path></PropertySet></PropertySets></Manifest>)";
    const SubmitAnswer answer = importer.importFlow(package(
        R"(<Flow FlowId="3"><Header><Fields><Name>Bad</Name><ImagePath Opaque="true">/gone.xsl</ImagePath></Fields></Header></Flow>)",
        manifest));
    ASSERT_TRUE(answer.done) << answer.resultXml;
    // The field keeps its text and nothing is installed, so the content of the file cannot get
    // into the flow's property sets.
    EXPECT_EQ(flows.getFlow("3")->getHeader().getFieldAsString("ImagePath"), "/gone.xsl");
    EXPECT_TRUE(QDir(settings.values()->propertySets).isEmpty());

    // Broken input ends in a message of its own for each kind: a file that is no zip, and a zip
    // whose flow.xml breaks off.
    EXPECT_TRUE(importer.importFlow(secret).resultXml.contains("Input file is not a valid archive"));
    EXPECT_TRUE(importer.importFlow(package("<Flow")).resultXml.contains("Flow definition is not valid XML"));
}

TEST_F(Exchange, HiddenFieldsNeverNameAnythingOutside)
{
    const QString victim = place.path() + "/victim";
    FlowMaker maker("1", "Hostile");
    // Fields that the server fills in for itself, here preset with a path of the sender's choice.
    const Fields hidden{{"InjectedPath", victim}, {"LeaveOriginalsListPathExported", victim + "/leaveOriginalsList.xml"}};
    // Five types in three classes give 15 elements. The class is varied so that cleaning cannot be
    // skipped by an element that calls itself a connection or something unknown.
    for (const char *type : {"Folder", "JobDismantler", "SubmitPoint", "FTPReceive", "Compress"}) {
        for (const char *kind : {"object", "connection", "other"}) {
            FlowObject element = maker.element(type, type);
            element.setProperty("Class", kind);
            setFields(element, hidden);
            element.getField("Path").setProperty("AutomanagedPath", victim);
            // A submit point must not bring a path even in its plain Path field, so here that one
            // is set as well.
            if (element.is(ElementType::SubmitPoint))
                setFields(element, {{"Path", victim}});
        }
    }
    // Real connections and the header can carry such fields too.
    setFields(maker.connect(maker.element("Folder", "In"), maker.element("Folder", "Out")), hidden);
    setFields(maker.flow().getHeader(), {{"Renames", victim}});

    ASSERT_TRUE(submission.submitFlow(maker.flow().toXmlString(), false).done);
    // The same XML comes in by both ways, submitted as flow 1 and imported as flow 2, and neither
    // may keep the path.
    ASSERT_TRUE(importer.importFlow(package(maker.flow().toXmlString().toUtf8())).done);
    for (const char *id : {"1", "2"})
        EXPECT_FALSE(flows.getFlowXml(id).contains(victim)) << id;
}

TEST_F(Exchange, APackageWithoutAFlowHasInvalidSyntax)
{
    // Two folders deep, where one folder around the flow would still be accepted.
    writeFile(place.path() + "/made/one/deeper/flow.xml");
    ASSERT_TRUE(ZipHelper::compressFolderContents(place.path() + "/made", place.filePath("deep.sflow")));
    // A file that does not exist gets the same message as a package without a flow.
    for (const char *name : {"deep.sflow", "missing.sflow"})
        EXPECT_TRUE(importer.importFlow(place.filePath(name)).resultXml.contains("Invalid flow syntax")) << name;
}

TEST_F(Exchange, UnreadableEmailInfoOfAnOlderFlowIsReported)
{
    // The email info is bare text and not the XML that the conversion expects.
    const SubmitAnswer answer = importer.importFlow(package(R"(<Flow FlowId="3"><Header><Fields><Name>Old</Name></Fields></Header>
 <Object Class="object" Id="1"><Fields><Type>Folder</Type><Name>In</Name><Path>#automanaged#</Path><EmailInfo>a@x</EmailInfo>
 </Fields></Object></Flow>)"));
    EXPECT_TRUE(answer.resultXml.contains("The XML string does not represent email info")) << answer.resultXml;
}

TEST_F(Exchange, ADependencyCannotHideAField)
{
    FlowMaker maker("3", "Sly");
    const FlowObject bin = maker.element("RecycleBin", "Bin", place.path());
    // A field with a dependency applies only under a condition, so one added by the package could
    // take these two out of use without a sign of it in the flow.
    bin.getField("Path").setProperty("Dependency", "Name");
    bin.getField("SaveHoursOfJobs").setProperty("Dependency", "Name");
    ASSERT_TRUE(importer.importFlow(package(maker.flow().toXmlString().toUtf8())).done);
    const FlowObject imported = flows.getFlow("3")->getFlowObject(bin.getId());
    // After the import both fields have to apply again, whatever the package said.
    EXPECT_TRUE(imported.applies(imported.getField("Path")));
    EXPECT_TRUE(imported.applies(imported.getField("SaveHoursOfJobs")));
}

TEST_F(Exchange, AScriptElementKeepsItsPackageAndTheFieldsThatItDeclares)
{
    const QString script = place.path() + "/stamp.sscript";
    const QString file = place.path() + "/flow.sflow";
    // The package declares a field for the element and one for its outgoing connections, and the
    // server cannot know either of them without reading the package.
    ASSERT_TRUE(ScriptPackageManager::create(
        script,
        R"(<Object><ElementFields><Name>Stamp</Name><Ink Type="string" Editor="inline">red</Ink></ElementFields>
            <ConnectionFields><Copies Type="number" Editor="inline">1</Copies></ConnectionFields></Object>)",
        "function jobArrived() {}", true, {}));
    FlowMaker maker("3", "Scripts");
    const FlowObject element = maker.element("ScriptElement", "Stamp");
    const FlowObject connection = maker.connect(element, maker.element("Folder", "Out"), "Move");
    setFields(element, {{"ScriptPackage", script}, {"Ink", "blue"}});
    setFields(connection, {{"Copies", "3"}});
    ASSERT_TRUE(FlowExport::exportFlow(maker.flow().clone()->freeze(), file, tools, *settings.values()));
    // The script has to come out of the package now, since its old path leads nowhere.
    ASSERT_TRUE(QFile::remove(script));

    const SubmitAnswer answer = importer.importFlow(file);
    EXPECT_FALSE(answer.resultXml.contains("ScriptPackage")) << answer.resultXml;
    EXPECT_FALSE(answer.resultXml.contains("unsupported")) << answer.resultXml;
    const FlowObject imported = flows.getFlow("3")->getFlowObject(element.getId());
    EXPECT_TRUE(imported.is(ElementType::ScriptElement));
    // The field now names the installed copy, and Ink keeps the value from the flow instead of the
    // declared default "red".
    EXPECT_TRUE(QFile::exists(imported.getFieldAsString("ScriptPackage")));
    EXPECT_EQ(imported.getFieldAsString("Ink"), "blue");

    // The bare XML brings no script, and the old path is gone, so the declaration of Copies cannot
    // be found there. The value still has to survive, or the setting would be lost before somebody
    // supplies the script.
    ASSERT_TRUE(importer.importFlow(package(maker.flow().toXmlString().toUtf8())).done);
    for (const char *id : {"3", "4"})
        EXPECT_EQ(flows.getFlow(id)->getFlowObject(connection.getId()).getFieldAsString("Copies"), "3")
            << "whether the package is there (3) or not (4)";
}
