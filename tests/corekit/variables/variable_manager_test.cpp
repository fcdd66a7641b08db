/*
 * Checks how variables in square brackets are looked up, found in texts, and written and read
 * back, alone and inside conditions. The tests ask the one shared VariableManager for its
 * catalogue and for parsing, and call static methods for formatting and for XML. Parsing reports
 * through output parameters: the result goes into the objects passed in, the problems into a list
 * of errors, and the return value tells whether the text was valid.
 */
#include "corekit/variables/variable_manager.h"

#include <gtest/gtest.h>

using namespace ZECore;
using namespace Qt::StringLiterals;

TEST(VariableManager, KnowsItsCatalogue)
{
    VariableDefinition definition;
    // The lookup ignores case, and the definition carries the catalogue's spelling: job.size finds
    // Job.Size.
    ASSERT_TRUE(VariableManager::instance().getVariableDefinition(u"job.size"_s, definition));
    EXPECT_EQ(definition.name, u"Job.Size"_s);
    EXPECT_EQ(definition.type, VariableType::Integer);
    ASSERT_TRUE(VariableManager::instance().getVariableDefinition(u"Iptc.Keywords"_s, definition));
    EXPECT_TRUE(definition.isList);
    EXPECT_EQ(definition.path, u"dc:subject"_s);
    EXPECT_TRUE(VariableManager::instance().getGroupsDescription().contains(u"IPTC"_s));
    // True means that an unknown variable was found, not that the list is in order.
    EXPECT_TRUE(VariableManager::instance().checkForUnknownVariables({{u"Job.Colour"_s, {}}}));
}

TEST(VariableManager, SplitsTextsAtTheirVariables)
{
    // Pieces are the plain texts around the variables, so a valid text has one piece more than it
    // has variables, empty ones included: [Job.Name] alone gives two empty pieces. Between quotes,
    // a closing bracket, comma or colon does not end anything. When a variable is broken, the
    // whole text comes back as one piece with no variables.
    const struct
    {
        QString text;
        QStringList pieces;
        QStringList variables;
        bool valid = true;
    } cases[] = {
        {u"plain [1] [www.x.com] [a b]"_s, {u"plain [1] [www.x.com] [a b]"_s}, {}},
        {u"[Job.Name]"_s, {u""_s, u""_s}, {u"[Job.Name]"_s}},
        {u"a [Job.Name:After=\"],:=[x\",Case=\"\"] b [Iptc.City]."_s,
         {u"a "_s, u" b "_s, u"."_s},
         {u"[Job.Name:After=\"],:=[x\",Case=\"\"]"_s, u"[Iptc.City]"_s}},
        {u"x [Job.Name"_s, {u"x [Job.Name"_s}, {}, false},
        {u"x [Job.Name:After=y]"_s, {u"x [Job.Name:After=y]"_s}, {}, false},
        {u"x [Job.Name:After=\"y]"_s, {u"x [Job.Name:After=\"y]"_s}, {}, false},
    };
    for (const auto &[text, pieces, variables, valid] : cases) {
        ParsedTextProperty parsed;
        QList<VariableError> errors;
        EXPECT_EQ(VariableManager::instance().getParsedTextProperty(text, parsed, errors), valid) << text;
        EXPECT_EQ(parsed.pieces, pieces) << text;
        EXPECT_EQ(parsed.variables, variables) << text;
        EXPECT_EQ(errors.isEmpty(), valid);
    }
}

TEST(VariableManager, FindsTheVariableAtTheCursor)
{
    const QString text = u"a [Job.Name] b"_s;
    // The opening bracket is at 2 and the variable ends before 12. Only a cursor strictly inside
    // finds it: 3 and 11 give the range 2 to 12, while 2 and 12 give an empty range at the cursor
    // itself.
    for (const auto &[cursor, start, end] : {std::tuple(2, 2, 2), {3, 2, 12}, {11, 2, 12}, {12, 12, 12}}) {
        Variable found;
        QList<VariableError> errors;
        QList<Variable> all;
        int foundStart = 0;
        int foundEnd = 0;
        EXPECT_TRUE(VariableManager::instance().validateTextProperty(text, cursor, found, errors, foundStart, foundEnd, all));
        EXPECT_EQ(std::pair(foundStart, foundEnd), std::pair(start, end)) << cursor;
        EXPECT_EQ(found.name.isEmpty(), start == end);
        EXPECT_EQ(all.size(), 1);
    }
}

TEST(VariableManager, VariablesAndConditionsComeBackAsTheyWere)
{
    // The value holds brackets, quotes and a line break, all of which mean something in the
    // written form, and the second argument has no value at all.
    const Variable variable{u"Metadata.Text"_s, {{u"Path"_s, u"/a[@b=\"c\"]\n"_s}, {u"Dataset"_s, {}}}};
    const std::optional<Variable> read = VariableManager::parseVariable(VariableManager::formatVariable(variable));
    ASSERT_TRUE(read);
    EXPECT_EQ(read->arguments, variable.arguments);

    // The first value begins with a blank and contains a line break and a closing tag, so it
    // survives only if the XML is escaped and not trimmed.
    const Condition condition{{{variable, VariableOperation::Matches, u" ad|flyer\n</x>"_s, VariableType::Text},
                               {{u"Job.Size"_s, {}}, VariableOperation::Greater, u"1000"_s, VariableType::Integer}},
                              {Combination::Or},
                              Combination::Or};
    Condition again;
    ASSERT_TRUE(VariableManager::getConditionFromXML(VariableManager::getXMLfromCondition(condition), again));
    ASSERT_EQ(again.terms.size(), 2);
    EXPECT_EQ(again.terms[0].value, condition.terms[0].value);
    EXPECT_EQ(again.terms[0].variable.arguments, variable.arguments);
    EXPECT_EQ(again.terms[1].operation, VariableOperation::Greater);
    EXPECT_EQ(again.combinations, condition.combinations);
    EXPECT_EQ(again.precedence, Combination::Or);
    // A condition typed as plain text is no XML and must be refused rather than read as an empty
    // condition.
    EXPECT_FALSE(VariableManager::getConditionFromXML(u"Job.Size > 1"_s, again));
}

TEST(VariableManager, ErrorsNamePropertyAndVariable)
{
    Variable found;
    QList<VariableError> errors;
    QList<Variable> all;
    int start = 0;
    int end = 0;
    EXPECT_FALSE(VariableManager::instance().validateTextProperty(u"[Job.Name:After=%11]"_s, 0, found, errors, start, end, all));
    ASSERT_EQ(errors.size(), 1);
    // The %12 in the property name looks like a place marker of QString::arg. Filling in the parts
    // with one arg call after another could replace it, so it must appear in the message
    // unchanged.
    EXPECT_EQ(VariableManager::formatVariableError(errors[0], u"Body %12"_s),
              u"Property 'Body %12': the value of argument 'After' of variable 'Job.Name' must stand between quotes"_s);
}
