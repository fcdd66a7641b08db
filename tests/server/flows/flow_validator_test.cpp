/*
 * Runs the flow validator over small flows built in memory and compares its findings as text. Each
 * test builds a flow with a FlowMaker and passes it to check(), which returns lines of the form
 * "id field: message". The ids follow the order in which objects are made, so adding or moving an
 * element changes the expected texts. The fixture's tool registry decides which element types are
 * known, and a test that needs further types registers them before it validates.
 */
#include "corekit/flow/flow_static_info_manager.h"
#include "server/flows/flow_validator.h"

#include "server/elements/element_questions.h"
#include "server/support/flow_maker.h"
#include "server/support/named_plugin.h"
#include "server/tools/tool_registry.h"

#include <gtest/gtest.h>

using namespace ZECore;

namespace {

// An element that offers two colours, accepts no "green", and is like one of the script framework.
class Painter : public NamedPlugin, public QuestionedElement
{
public:
    Painter() : NamedPlugin("Painter") {}
    // The arguments are ignored, so whatever field asks gets these two colours. In painterFields
    // only Colour has an editor that asks the plugin.
    QStringList getElementData(const Flow &, const QString &, const QString &, const QString &, const QString &) override
    {
        return {"red", "green"};
    }
    bool isPropertyValid(const Flow &, const QString &, const QString &, const QString &, const QString &value) override
    {
        return value != "green";
    }
};

// As it stands this definition gives no finding, and the first test spoils one field at a time.
// Three fields are empty on purpose: Secret is hidden, Width counts only while Border is Yes, and
// Actions shares the group "input" with Profile, which has a value.
const char *const painterFields = R"(<Object Class="object" Id=""><Fields><Type Editor="hide">Painter</Type>
 <Name Type="string" Editor="inline">Paint</Name>
 <Colour Type="string" Editor="askplugin" Subtype="askplugin" Validation="Standard and Custom">red</Colour>
 <Count Type="number" Editor="inline">3</Count>
 <Sure Type="bool" Editor="inline">Yes</Sure>
 <Secret Editor="hide"/>
 <Sheet Type="path" Editor="choosefile;sltextwithvar" Subtype="sltextwithvar" Validation="Standard">/[Job.NameProper].xsl</Sheet>
 <Set Type="string" Editor="choosefile;sltextwithvar" Subtype="sltextwithvar" Validate="checkpath">/[Job.NameProper].set</Set>
 <Border Type="bool" Editor="inline">No</Border>
 <Width Type="number" Editor="inline" Dependency="Border" Dependencyvalue="Yes"/>
 <Profile Type="string" Editor="inline" Group="input" LocalizedTagName="PDF Profile">a</Profile>
 <Actions Type="string" Editor="inline" Group="input" LocalizedTagName="Action List"/>
 </Fields></Object>)";

class Validator : public testing::Test
{
protected:
    // FTPSend is left out on purpose: the test of connections and tools expects it to be
    // unavailable.
    Validator()
    {
        tools.addPlugin("Painter", std::make_shared<Painter>());
        tools.addBuiltIn("Folder", std::make_shared<NamedPlugin>("Folder"));
        tools.addBuiltIn("Compress", std::make_shared<NamedPlugin>("Compress"));
        tools.addBuiltIn("MailSend", std::make_shared<NamedPlugin>("MailSend"));
    }
    // Makes a new validator for each call, so findings of an earlier call can't mix in. The
    // verdict and the list must agree: validate() returns true exactly when there are no findings.
    // An ASSERT would not compile here, since it returns without a value from a function that has
    // a result.
    QStringList check(const Flow &flow)
    {
        FlowValidator validator(flow, tools, questions, mail);
        QStringList texts;
        const bool passes = validator.validate();
        EXPECT_EQ(passes, validator.findings().isEmpty());
        for (const Finding &finding : validator.findings())
            texts.append(finding.objectId + ' ' + finding.fieldName + ": " + filledIn(finding));
        return texts;
    }

    // Must stay above questions, which is built from it: members are initialised in the order of
    // their declaration.
    ToolRegistry tools;
    ElementQuestions questions{tools};
    AlertSettings mail;
};

} // namespace

TEST_F(Validator, EachBadFieldIsNamed)
{
    FlowMaker maker("1", "Jobs");
    FlowObject painter = maker.flow().createFromXml(painterFields);
    ASSERT_FALSE(painter.isNull());
    // The cases below each expect exactly one finding, which holds only if the untouched element
    // has none.
    EXPECT_EQ(check(maker.flow()), QStringList());
    struct Case
    {
        const char *field;
        const char *value;
        const char *finding;
    };
    // Colour fails in two ways with one message: blue is not among the offered values, while green
    // is offered but refused by isPropertyValid. Yes is a valid value for Border, but it makes the
    // empty Width required, so the finding names Width. An empty Profile leaves its whole group
    // empty, and the message gives the labels of both fields, not their names.
    const Case cases[] = {
        {"Colour", "blue", "1 Colour: Invalid property value"},
        {"Colour", "green", "1 Colour: Invalid property value"},
        {"Count", "3x", "1 Count: Invalid number value"},
        {"Count", "", "1 Count: Required field is empty"},
        {"Sure", "yes", "1 Sure: Field doesn't contain boolean value"},
        {"Sheet", "/[Job.Nme].xsl", "1 Sheet: There is no variable 'Job.Nme'"},
        {"Border", "Yes", "1 Width: Required field is empty"},
        {"Profile", "", "1 Profile: At least one of the following fields shouldn't be empty: PDF Profile, Action List"},
    };
    for (const auto &[field, value, finding] : cases) {
        const QString good = painter.getFieldAsString(field);
        painter.getField(field).setValue(value);
        EXPECT_EQ(check(maker.flow()), QStringList(finding)) << field << " = " << value;
        // The change went into the flow itself, so without this the next case would report two
        // findings.
        painter.getField(field).setValue(good);
    }
}

TEST_F(Validator, ElementsNeedTheirConnectionsToolsAndSettings)
{
    FlowMaker maker("1", "Jobs");
    // Ids are given in this order: Zip is 1, Send 2, the problem folders 3 and 4, Upload 5. The
    // mail settings are still at their defaults, which is what Send is reported for.
    const FlowObject compress = maker.element("Compress", "Zip");
    const FlowObject send = maker.element("MailSend", "Send");
    maker.element("ProblemFilesFolder", "Problems");
    maker.element("ProblemFilesFolder", "More problems");
    maker.element("FTPSend", "Upload");
    const QStringList found = check(maker.flow());
    for (const char *finding : {"1 Type: Flow element requires at least one incoming connection",
                                "1 Type: Flow element requires at least one outgoing connection",
                                "2 Type: Please fill out the Mail Send category in the Preferences dialog",
                                "4 Type: There is more than one problem files folder in the flow",
                                "5 Type: Specified tool is not available on the server"})
        EXPECT_TRUE(found.contains(finding)) << finding << "\n" << found.join('\n');
    // The first problem files folder is accepted, and only the one after it is reported.
    EXPECT_FALSE(found.contains("3 Type: There is more than one problem files folder in the flow"));
}

TEST_F(Validator, SomePluginsHaveRulesOfTheirOwn)
{
    FlowMaker maker("1", "Plug-ins");
    // The first plugin has a folder name with a slash in it. The second requires at least one
    // outgoing connection of the TrafficLight kind and gets none.
    const std::pair<QString, QString> plugins[] = {
        {"JobAssembler", R"(<JobFolderName Type="string" Editor="inline">a/b</JobFolderName>)"},
        {"ExportMetadata", R"(<ConnectionType Editor="hide">TrafficLight</ConnectionType>)"
                           R"(<OutgoingConnections Editor="hide" RequireAtLeastOne="Yes">Unlimited</OutgoingConnections>)"}};
    for (const auto &[type, fields] : plugins) {
        tools.addPlugin(type, std::make_shared<NamedPlugin>(type));
        // The manager is reached through a shared instance, so these definitions are not tied to
        // the fixture and nothing here takes them back after the test.
        ASSERT_TRUE(
            FlowStaticInfoManager::instance().setStaticPlugin(R"(<Object Class="object" Id=""><Fields><Type Editor="hide">)" +
                                                                  type + "</Type><Name/>" + fields + "</Fields></Object>",
                                                              {}));
        maker.element(type, type);
    }
    const QString found = check(maker.flow()).join('\n');
    EXPECT_TRUE(found.contains("1 JobFolderName: ")) << found;
    EXPECT_TRUE(found.contains("2 Type: Flow element requires at least one outgoing log connection")) << found;
}

TEST_F(Validator, OnlyAutomatorIsFreeOfTheConnectionRulesOfPlugins)
{
    FlowMaker maker("1", "Plug-ins");
    const FlowObject out = maker.element("Folder", "Out");
    for (const QString type : {"Automator", "Other"}) {
        tools.addPlugin(type, std::make_shared<NamedPlugin>(type));
        const QString definition = R"(<Object Class="object"><Fields><Type Editor="hide">%1</Type></Fields></Object>)";
        maker.connect(maker.flow().createFromXml(definition.arg(type)), out, "Move");
    }
    // Out is 1, Automator 2 and its connection 3, so Other is 4. Both plugins are connected in the
    // same way, yet only Other may be reported. The filter drops findings about anything else.
    EXPECT_EQ(check(maker.flow()).filter("Configurator"),
              QStringList("4 Type: Configurator shouldn't have outgoing connection with these property values"));
}
