// The editors that make lists of entries.
#include "corekit/values/value_document.h"
#include "designer/editors/editing.h"

#include <QListWidget>
#include <QPlainTextEdit>

using namespace Qt::StringLiterals;
using namespace user;
using ZECore::MetadataField, ZECore::XMLValueProcessor;

// One long session: it opens on a stored script field, adds a choice, a Boolean and a plain text
// field, and reads what OK returns back through XMLValueProcessor, so the attribute names checked
// at the end are the stored ones.
TEST(MetadataFields, AreCheckedAndStoredAsTheServerReadsThem)
{
    // It has no ValueIsRequired, which is why the third part of its line in the final list is
    // empty.
    const MetadataField scripted{
        {{u"Label"_s, u"Due"_s}, {u"DataType"_s, u"string"_s}, {u"DefineAsScriptExpression"_s, u"Yes"_s}}, u"today()"_s};
    Editing editing("metadatafieldsedit", XMLValueProcessor::generateXMLValue(u"metadatafieldsedit"_s, QList{scripted}));
    press(*editing, u"Add"_s);
    pick(*editing, "type", u"Choice"_s);
    // A new field gets a label of its own at once, and a choice without items is an error until
    // some are typed.
    EXPECT_EQ(editing.error(), "Items are not defined: Metadata Field 1");
    // Blank lines are dropped and the rest is trimmed, so this makes the two items a and b.
    shown<QPlainTextEdit>(*editing, "items").setPlainText(u"a\n\n b\n"_s);
    pick(*editing, "item", u"b"_s);
    press(*editing, u"Add"_s);
    pick(*editing, "type", u"Boolean"_s);
    press(*editing, u"Set value as 'true'"_s);
    press(*editing, u"Add"_s);
    // Once trimmed, the label equals that of the stored field, so OK goes off. The next one is
    // unique and is stored as "Pages".
    type(*editing, "Label", u" Due "_s);
    EXPECT_FALSE(canPressOk(*editing));
    type(*editing, "Label", u" Pages "_s);
    // In turn: a broken pattern, a value that does not match, an unknown variable, and a known
    // variable, which passes although its name has no digits. The accepted pair must come last,
    // because pressOk below needs a valid field.
    for (const auto &[format, value, isAccepted] : {std::tuple("[0-9+", "", false),
                                                    {"[0-9]+", "abc", false},
                                                    {"[0-9]+", "[Job.Nmae]", false},
                                                    {"[0-9]+", "[Job.Size]", true}}) {
        type(*editing, "DataFormat", QLatin1String(format));
        type(*editing, "text", QLatin1String(value));
        EXPECT_EQ(canPressOk(*editing), isAccepted) << format << ' ' << value;
    }
    QStringList stored;
    for (const MetadataField &field : XMLValueProcessor(editing.pressOk().value).metadataFields())
        stored << u"%1|%2|%3|%4|%5"_s.arg(field.attributes[u"Label"_s], field.attributes[u"DataType"_s],
                                          field.attributes[u"ValueIsRequired"_s], field.attributes[u"DefineAsScriptExpression"_s],
                                          field.value);
    EXPECT_EQ(stored, QStringList({u"Due|string||Yes|today()"_s, u"Metadata Field 1|enum:a\nb|Yes||b"_s,
                                   u"Metadata Field 2|bool|No||true"_s, u"Pages|string|No||[Job.Size]"_s}));
}

TEST(MetadataFields, ADisplayedBooleanGetsItsConditionFromTheConditionDialog)
{
    Editing editing("metadatafieldsread");
    press(*editing, u"Add"_s);
    // A new field has a single source. The condition is picked after the type has become Boolean.
    EXPECT_EQ(shown<QComboBox>(*editing, "source").count(), 1);
    pick(*editing, "type", u"Boolean"_s);
    pick(*editing, "source", u"condition with variables"_s);
    press(*editing, u"Define variables"_s);
    QDialog *condition = frontDialog(&*editing);
    EXPECT_TRUE(waitFor([&] { return textOf(*condition, "sampleValue") == "true"_L1; }));
    condition->accept();
    ASSERT_TRUE(waitFor([&] { return canPressOk(*editing); }));
    const MetadataField field = XMLValueProcessor(editing.pressOk().value).metadataFields().value(0);
    // The attribute holds the id of the editor that made the value, and the value is the XML of
    // the condition.
    EXPECT_EQ(field.attributes[u"DefineVariables"_s], "conditionwithvar");
    EXPECT_TRUE(field.value.startsWith("<Condition"_L1));
}

TEST(EmailInfoMap, BeginsWithAllAndNeedsAddressesForEveryKey)
{
    Editing editing("mapeinfoedit");
    const QWidget &add = shown<QPushButton>(*editing, "add");
    const QPoint place = add.pos();
    press(*editing, u"Add"_s);
    press(*editing, u"Add"_s);
    EXPECT_EQ(editing.error(), "Email address is not defined for keys: '<all>', 'key 1'");
    // Runs any layout that is still pending. Without it the button might not have moved yet and
    // the comparison would prove nothing.
    QCoreApplication::processEvents();
    EXPECT_EQ(add.pos(), place) << "it stays under the mouse";
    press(*editing, u"Remove"_s);
    shown<QPlainTextEdit>(*editing, "Addresses").setPlainText(u"anna@"_s);
    EXPECT_EQ(editing.error(), "Invalid email address for the key");
    shown<QPlainTextEdit>(*editing, "Addresses").setPlainText(u"anna@example.com"_s);
    press(*editing, u"Define variables"_s);
    QDialog *text = frontDialog(&*editing);
    shown<QPlainTextEdit>(*text, "text").setPlainText(u"[Job.Name]"_s);
    text->accept();
    ASSERT_TRUE(waitFor([&] { return !shown<QPlainTextEdit>(*editing, "Body").toPlainText().isEmpty(); }));
    const ZECore::EmailInfo stored = XMLValueProcessor(editing.pressOk().value).emailInfos().value(0);
    EXPECT_EQ(stored.key + stored.bodyText, "<all>[Job.Name]");
}

TEST(GlobalDataFields, NeedATagThatIsUniqueInTheirScope)
{
    Editing editing("globaldatafieldsedit");
    press(*editing, u"Add"_s);
    press(*editing, u"Add"_s);
    // The second tag clashes, once trimmed, with that of the first entry. Another scope settles it
    // without a new tag.
    for (const QString &tag : {QString(), u" MyTag1 "_s}) {
        type(*editing, "Tag", tag);
        EXPECT_FALSE(canPressOk(*editing));
    }
    type(*editing, "ScopeOrModel", u"other"_s);
    EXPECT_EQ(XMLValueProcessor(editing.pressOk().value).universaldataFields().value(1).tag, "MyTag1");
}

TEST(EmailAccounts, AnEmptyOneIsDropped)
{
    Editing editing("accountsdef");
    press(*editing, u"Add"_s);
    EXPECT_EQ(editing.pressOk().value, "");
}

TEST(ListDialogs, OnlyChosenFileTypesLeaveTheOfferedList)
{
    struct Library : IPropertyParent
    {
        QFuture<QStringList> configuratorData(QString) override
        {
            return QtFuture::makeReadyFuture(QStringList{u"One"_s, u"Two"_s});
        }
    };
    {
        Editing types("types");
        // Adding hides the row in place instead of taking it out, so this pointer stays good and
        // can be asked again after Remove All.
        const QListWidgetItem *first = shown<QListWidget>(*types, "offered").item(0);
        clickRow(*types, "offered", first->text());
        press(*types, u"Add >"_s);
        EXPECT_TRUE(first->isHidden());
        press(*types, u"<< Remove All"_s);
        EXPECT_FALSE(first->isHidden());
    }
    Editing lists("askplugin2", XMLValueProcessor::generateXMLValue(u"askplugin2"_s, QStringList{u"One"_s, u"Two"_s}),
                  std::make_shared<Library>());
    // The row stays on offer here and may be chosen twice: One Two becomes One Two One, and moving
    // Two up gives Two One One.
    clickRow(*lists, "offered", u"One"_s);
    press(*lists, u"Add >"_s);
    clickRow(*lists, "chosen", u"Two"_s);
    press(*lists, u"Move Up"_s);
    EXPECT_EQ(XMLValueProcessor(lists.pressOk().value).values().join(u' '), "Two One One");
}
