// Texts and conditions with variables.
#include "corekit/variables/variable_manager.h"
#include "designer/editors/condition_row.h"
#include "designer/editors/editing.h"

#include <QPlainTextEdit>
#include <QRadioButton>

using namespace Qt::StringLiterals;
using namespace user;
using ZECore::Condition, ZECore::VariableManager, ZECore::VariableOperation;

// Takes a variable from the list into the text and then changes it in place. Return in the list
// must insert the variable and leave the dialog open. The second half works on the variable that
// the cursor stands in, although another group has been chosen by then.
TEST(VariablesText, InsertsAVariableWithItsArgumentsAndUpdatesTheOneAtTheCursor)
{
    Editing editing("sltextwithvar", u"Got "_s);
    auto &text = shown<QPlainTextEdit>(*editing, "text");
    clickRow(*editing, "variables", u"Hierarchy"_s);
    EXPECT_EQ(textOf(*editing, "variableTitle"), "Job.Hierarchy (Text)");
    type(*editing, "Index", u"2"_s);
    // Separator is chosen instead of Index, and the 2 typed before does not turn up in the result.
    press(*editing, u"Separator"_s);
    type(*editing, "Separator", u"\""_s);
    pick(*editing, "Case", u"upper"_s);
    QTest::keyClick(&shown<QAbstractItemView>(*editing, "variables"), Qt::Key_Return);
    ASSERT_TRUE((*editing).isVisible());
    // A quote within a value is written twice, so a separator of one quote becomes four: the
    // opening one, the doubled one and the closing one.
    EXPECT_EQ(text.toPlainText(), R"(Got [Job.Hierarchy:Separator="""",Case="upper"])");

    clickRow(*editing, "groups", u"IPTC"_s);
    text.insertPlainText(u"!"_s);
    // The cursor stands behind the exclamation mark. The first step goes back over it, the second
    // over the closing bracket and so into the variable.
    QTest::keyClick(&text, Qt::Key_Left);
    QTest::keyClick(&text, Qt::Key_Left);
    type(*editing, "Before", u"-"_s);
    EXPECT_EQ(shown<QLineEdit>(*editing, "Separator").text(), "\"");
    press(*editing, u"Update variable"_s);
    EXPECT_EQ(editing.pressOk().value, R"(Got [Job.Hierarchy:Separator="""",Case="upper",Before="-"]!)");
}

TEST(VariablesText, ShowsSampleValuesForTheJobThatWasChosenLast)
{
    {
        Editing editing("mltextwithvar", u"Got [Job.Name]"_s);
        EXPECT_TRUE(waitFor([&] { return textOf(*editing, "sampleValue") == "Got cover.jpg"_L1; }));
        clickRow(*editing, "sampleJobs", u"poster"_s);
        clickRow(*editing, "variables", u"Name"_s);
        EXPECT_TRUE(waitFor([&] { return textOf(*editing, "variableValue") == "poster.pdf"_L1; }));
        (*editing).resize(780, 700);
        editing.pressOk();
    }
    // The first editor is gone by now, so both the chosen job and the size must have been stored
    // outside of it.
    Editing again("mltextwithvar", u"[Job.Name]"_s);
    EXPECT_TRUE(waitFor([&] { return textOf(*again, "sampleValue") == "poster.pdf"_L1; }));
    EXPECT_EQ((*again).size(), QSize(780, 700));
}

TEST(VariablesText, WarnsOfUnknownVariablesAndRefusesBrokenOnes)
{
    // A well-formed variable with an unknown name gets a warning and can be kept, while one whose
    // argument lacks its quotes blocks OK.
    Editing editing("sltextwithvar", u"[Job.Nmae] [No.Such] "_s);
    EXPECT_EQ(textOf(*editing, "warning"), "Job.Nmae; No.Such - unknown variable(s)");
    EXPECT_TRUE(canPressOk(*editing));
    shown<QPlainTextEdit>(*editing, "text").insertPlainText(u"[Job.Name:Case=upper]"_s);
    EXPECT_FALSE(canPressOk(*editing));
}

TEST(VariablesCondition, RefusesValuesThatCanNeverBeCompared)
{
    // The same editor goes through the cases one after another. A value is judged by variable and
    // operation together: "[0-9+" is refused as a pattern, because its bracket is not closed, and
    // accepted as plain text to look for. An empty value fits Submitted but not Size.
    const struct
    {
        const char *variable;
        const char *operation;
        const char *value;
        bool isAccepted;
    } cases[] = {
        {"Arrived", "Equal to", "banana", false},
        {"Arrived", "Later than", "2024-13-01", false},
        {"Arrived", "Later than", "2024-05-31 14:30", true},
        {"Arrived", "Earlier than", "2024", true},
        {"Size", "Greater than", "1 MB", false},
        {"Size", "Greater than", "", false},
        {"Size", "Greater than", "3/8", true},
        {"Size", "Equal to", "", false},
        {"Submitted", "Equal to", "", true},
        {"Name", "Matches", "[0-9+", false},
        {"Name", "Contains", "[0-9+", true},
    };
    Editing editing("conditionwithvar");
    for (const auto &[variable, operation, value, isAccepted] : cases) {
        pick(*editing, "variable", QLatin1String(variable));
        pick(*editing, "operation", QLatin1String(operation));
        type(*editing, "value", QLatin1String(value));
        EXPECT_EQ(canPressOk(*editing), isAccepted) << variable << ' ' << value;
    }
    pick(*editing, "variable", u"Arrived"_s);
    // With a format of its own the variable yields a time such as 17:00, so the value is measured
    // by that format and no longer by a full date.
    type(*editing, "Format", u"hh:mm"_s);
    type(*editing, "value", u"17:00"_s);
    EXPECT_TRUE(canPressOk(*editing)) << "It is in the variable's own form.";
}

// The notice depends on the Case argument and the value together: it goes when the value has the
// letter case that the variable is turned into, as with lower and pdf or upper and PDF.
TEST(VariablesCondition, SaysThatLetterCaseCountsUntilItDoesNot)
{
    Editing editing("conditionwithvar");
    const auto &notice = *(*editing).findChild<QLabel *>(u"notice"_s);
    pick(*editing, "variable", u"Extension"_s);
    type(*editing, "value", u"PDF"_s);
    EXPECT_TRUE(notice.isVisible());
    pick(*editing, "Case", u"lower"_s);
    EXPECT_TRUE(notice.isVisible()) << "Nothing in small letters equals PDF.";
    type(*editing, "value", u"pdf"_s);
    EXPECT_FALSE(notice.isVisible());
    pick(*editing, "Case", u"upper"_s);
    EXPECT_TRUE(notice.isVisible());
    type(*editing, "value", u"PDF"_s);
    EXPECT_FALSE(notice.isVisible());
}

TEST(VariablesCondition, TheSelectedRowAndTheViewFollowEachOther)
{
    const ZECore::ConditionTerm unknown{
        .variable = {u"Unheard.Of"_s, {}}, .operation = VariableOperation::Contains, .value = u"x"_s};
    // The condition starts with precedence Or and a variable that nobody knows, to show that such
    // a term survives editing and that the precedence chosen later replaces the old one.
    Editing editing("conditionwithvar",
                    VariableManager::getXMLfromCondition({.terms = {unknown}, .precedence = ZECore::Combination::Or}));
    press(*editing, u"Add"_s);
    pick(*editing, "variable", u"PrivateData"_s);
    type(*editing, "Tag", u"Client"_s);
    press(*editing, u"Add"_s);
    clickRow(*editing, "variables", u"IsFile"_s);
    EXPECT_EQ(shown<QComboBox>(*editing, "operation").currentText(), "True");
    // With nothing but AND between the terms, the order of evaluation makes no difference, so
    // there is nothing to choose.
    EXPECT_FALSE((*editing).findChild<QWidget *>(u"precedence"_s)->isVisible());
    pick(*editing, "junction", u"OR"_s);
    press(*editing, u"AND then OR   A OR (B AND C)"_s);
    (*editing).findChildren<GuiLib::ConditionRow *>()[1]->selector()->click();
    EXPECT_EQ(shown<QLineEdit>(*editing, "Tag").text(), "Client");

    Condition condition;
    ASSERT_TRUE(VariableManager::getConditionFromXML(editing.pressOk().value, condition));
    QStringList variables;
    for (const ZECore::ConditionTerm &term : std::as_const(condition.terms))
        variables << VariableManager::formatVariable(term.variable);
    EXPECT_EQ(variables.join(u' '), R"([Unheard.Of] [Job.PrivateData:Tag="Client"] [Job.IsFile])");
    EXPECT_EQ(condition.terms.first().operation, VariableOperation::Contains);
    // Three terms have two junctions between them. The one set to OR belongs to the last term,
    // whose row was the selected one at that time.
    EXPECT_EQ(condition.combinations, QList({ZECore::Combination::And, ZECore::Combination::Or}));
    EXPECT_EQ(condition.precedence, ZECore::Combination::And);
}
