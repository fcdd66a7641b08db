/*
 * Checks how script packages, manifests and flow packages are written and read back. A script
 * package is created from a declaration in XML, a script and an icon. Its properties then reach
 * the flow in two ways: as an element type of its own, or injected into a general script element
 * and its connection. Most of the script tests share one declaration and look for its Limit of 7
 * to see that the properties arrived. The manager of static information is a single instance, so
 * what a test registers there is not bound to that test.
 */
#include "corekit/flow/flow.h"
#include "corekit/flow/flow_package.h"
#include "corekit/flow/flow_static_info_manager.h"
#include "corekit/flow/manifest.h"
#include "corekit/flow/script_package.h"
#include "support/files.h"
#include "support/refused_calls.h"

#include <gtest/gtest.h>

#include <QTemporaryDir>

#include <thread>

using namespace ZECore;
using namespace Qt::StringLiterals;

// ElementFields describes the element, ConnectionFields what its connections get in addition, here
// Success. Elements that carry no such property get it from here, which is why the tests look for
// Limit and Success.
static const QString declaration = uR"(<Object><ElementFields>
 <Name Editor="hide">Sort ads</Name>
 <Tooltip Editor="hide">Sorts ads by size.</Tooltip>
 <ConnectionType Editor="hide">TrafficLight</ConnectionType>
 <IncomingConnections Editor="hide" RequireAtLeastOne="Yes">Yes</IncomingConnections>
 <ExecutionMode Editor="hide">Concurrent</ExecutionMode>
 <PositionInElementPane Editor="hide">Processing:</PositionInElementPane>
 <Limit LocalizedTagName="Limit" Type="number" Editor="inline" Validation="Standard">7</Limit>
</ElementFields><ConnectionFields><Success Type="bool" Editor="inline">Yes</Success></ConnectionFields></Object>)"_s;

TEST(ScriptPackage, BecomesAnElementOfItsOwn)
{
    const QTemporaryDir folder;
    const QString package = folder.filePath(u"Sort ads.sscript"_s);
    // The ä shows whether the script keeps its encoding on the way through the package. The icon
    // is no real image: its bytes have to come back as they were.
    ASSERT_TRUE(ScriptPackageManager::create(package, declaration, u"function jobArrived(s, job) { /* ä */ }"_s, true, "PNG"));
    bool isJavaScript = false;
    EXPECT_EQ(ScriptPackageManager::getScriptText(package, isJavaScript), u"function jobArrived(s, job) { /* ä */ }"_s);
    EXPECT_TRUE(isJavaScript);
    EXPECT_EQ(ScriptPackageManager::getIconByteArray(package), "PNG");

    const FlowObject element = FlowStaticInfoManager::instance().getScriptStaticObject(package);
    // Read as an element of its own, the package gives its name as the type. The injection further
    // down leaves the type at ScriptElement and only adds the properties.
    EXPECT_EQ(element.getType(), u"Sort ads"_s);
    EXPECT_EQ(element.getFieldAsInt(u"Limit"_s), 7);
    // The declaration has an ExecutionMode and no NumberOfSlots, the element has it the other way
    // round: Concurrent ends up as the slots set to Default.
    EXPECT_EQ(element.getFieldAsString(u"NumberOfSlots"_s), u"Default"_s);
    EXPECT_FALSE(element.hasField(u"ExecutionMode"_s));

    const auto flow = Flow::createEmptyFlow(u"Jobs"_s);
    FlowObject added = flow->createFlowObject(FlowStaticInfoManager::instance().getStaticObject(u"ScriptElement"_s));
    EXPECT_TRUE(added.injectScriptProperties(package));
    EXPECT_EQ(added.getType(), u"ScriptElement"_s);
    EXPECT_EQ(added.getFieldAsInt(u"Limit"_s), 7);
    FlowObject connection = FlowStaticInfoManager::instance().getStaticConnection(u"ScriptElement"_s, u"TrafficLight"_s);
    // The connection is looked up by the general element and the connection type, so it knows
    // Success only after the injection. The Yes of the declaration reads as true.
    EXPECT_TRUE(connection.injectScriptConnectProp(package));
    EXPECT_TRUE(connection.getFieldAsBool(u"Success"_s));
}

TEST(ScriptPackage, NamesFollowARename)
{
    ScriptPackageDeclaration element = ScriptPackageDeclaration::fromXml(declaration);
    // The argument is put in front of the name and does not replace it: "_" makes "_Sort ads".
    element.rename(u"_"_s);
    EXPECT_EQ(element.getFormalName(), u"_Sort ads"_s);
    // Registers the renamed text. From here on both the element and its connections are found
    // under the new name.
    ASSERT_TRUE(FlowStaticInfoManager::instance().setStaticPlugin(element.getText(), {}));
    EXPECT_EQ(FlowStaticInfoManager::instance().getStaticObject(u"_Sort ads"_s).getFieldAsInt(u"Limit"_s), 7);
    EXPECT_TRUE(FlowStaticInfoManager::instance().getStaticConnection(u"_Sort ads"_s, u"TrafficLight"_s).hasField(u"Success"_s));
}

TEST(ScriptPackage, ReadsADeclarationThatWasWrittenInAnotherEncoding)
{
    // The text is already decoded, so the encoding it names no longer holds. A parser that still
    // followed it could turn the ü into other letters.
    const QString text = uR"(<?xml version="1.0" encoding="ISO-8859-1"?>
<Object><ElementFields><Name>Prüfen</Name></ElementFields></Object>)"_s;
    EXPECT_EQ(ScriptPackageDeclaration::fromXml(text).getFormalName(), u"Prüfen"_s);
}

TEST(ScriptPackage, ListsTheFunctionsOfItsScript)
{
    const QTemporaryDir folder;
    const struct
    {
        bool isJavaScript;
        QString script;
        QStringList functions;
    } cases[] = {
        {true,
         u"// function no(\rvar x = 'function no('; function jobArrived( s, job ) {}\ntimerFired = function(s) {};"_s,
         {u"jobArrived"_s, u"timerFired"_s}},
        {true,
         u"function clean(p) { return p.replace(/\\/*$/, '').replace( /[`/*]/g, ''); }\nfunction jobArrived(s, job) {}\n/* ` */"_s,
         {u"clean"_s, u"jobArrived"_s}},
        {false,
         u"' Sub no()\rPublic Sub JobArrived(s, job)\rx = \"Sub no\"\nEnd Sub\nFunction timerFired(s)\nExit Function\nEnd Function"_s,
         {u"JobArrived"_s, u"timerFired"_s}},
    };
    for (const auto &[isJavaScript, script, functions] : cases) {
        // All rows use the same path, so create() also has to replace the package of the row
        // before.
        const QString package = folder.filePath(u"a.sscript"_s);
        ASSERT_TRUE(ScriptPackageManager::create(package, declaration, script, isJavaScript, {}));
        const ScriptPackageDeclaration read = ScriptPackageDeclaration::fromPackage(package);
        EXPECT_EQ(read.getFunctionsList(), functions) << read.getFunctionsList().join(u' ');
        EXPECT_EQ(read.getScriptLanguages(), isJavaScript ? HasJavaScript : HasVBScript);
    }
    // A missing package gives an empty declaration, and callers have to look at its contents to
    // notice.
    const ScriptPackageDeclaration missing = ScriptPackageDeclaration::fromPackage(folder.filePath(u"none.sscript"_s));
    EXPECT_TRUE(missing.getText().isEmpty() && missing.getFunctionsList().isEmpty() &&
                missing.getFlowElementDescription().isEmpty());
}

TEST(Manifest, ComesBackAsItWas)
{
    const QTemporaryDir folder;
    Manifest manifest;
    manifest.setField(u"TidewellReleaseVersionNumber"_s, u"9"_s);
    // The first path is where the file lies now, the second its place in the package, and only the
    // second is found after reading. The name contains < and >, which have to be escaped in the
    // XML.
    manifest.addPropertySet({u"/tmp/a.icc"_s, u"plugin"_s, u"Distiller"_s, u"My <profile>"_s}, u"Property Sets/1/a.icc"_s);
    ASSERT_TRUE(manifest.save(folder.filePath(u"manifest.xml"_s)));
    const Manifest read = Manifest::read(folder.filePath(u"manifest.xml"_s));
    EXPECT_EQ(read.getReleaseVersionNumber(), u"9"_s);
    const PropertySet set = read.getPropertySets().value(u"My <profile>"_s);
    EXPECT_EQ(set.path, u"Property Sets/1/a.icc"_s);
    EXPECT_EQ(set.elementType, u"Distiller"_s);
    // A manifest that is not there reads as an empty one.
    EXPECT_TRUE(Manifest::read(folder.filePath(u"none.xml"_s)).getPropertySets().isEmpty());
}

TEST(FlowPackage, ReachesADiskWithoutPermissionsButNotThroughALink)
{
    const QTemporaryDir folder;
    const QString archive = folder.filePath(u"archive"_s);
    const QString package = folder.filePath(u"Ads.sflow"_s);
    const QString link = folder.filePath(u"link"_s);
    writeFile(archive, "zip");
    ASSERT_TRUE(QFile::link(archive, link));
    // putPackage() answers with an empty text on success, so any other text means that it failed.
    // A link is refused even though its target is a readable file, and nothing may be left at the
    // destination.
    EXPECT_NE(putPackage(link, package), QString());
    EXPECT_FALSE(QFile::exists(package));
    std::thread([&] {
        // Some disks know no permissions and refuse to set them. The package has to arrive all the
        // same.
        refuseCalls({{SYS_fchmod, EPERM}});
        EXPECT_EQ(putPackage(archive, package), QString());
    }).join();
    EXPECT_EQ(contentOf(package), "zip");
}
