#include "corekit/variables/variable_manager.h"

#include <gtest/gtest.h>

using namespace ZECore;
using namespace Qt::StringLiterals;

TEST(VariableManager, KnowsItsCatalogue)
{
    const VariableDefinition size = VariableManager::instance().getVariableDefinition(u"job.size"_s).value();
    EXPECT_EQ(size.name, u"Job.Size"_s);
    EXPECT_EQ(size.type, VariableType::Integer);
    const VariableDefinition keywords = VariableManager::instance().getVariableDefinition(u"Iptc.Keywords"_s).value();
    EXPECT_TRUE(keywords.isList);
    EXPECT_EQ(keywords.path, u"dc:subject"_s);
    EXPECT_TRUE(VariableManager::instance().getGroupsDescription().contains(u"IPTC"_s));
    EXPECT_EQ(VariableManager::instance().unknownNames({{u"Job.Colour"_s, {}}, {u"Job.Size"_s, {}}, {u"Job.Colour"_s, {}}}),
              QStringList{u"Job.Colour"_s});
}

TEST(VariableManager, FindsTheVariablesInTexts)
{
    const struct
    {
        QString text;
        QStringList variables;
        bool valid = true;
    } cases[] = {
        {u"plain [1] [www.x.com] [a b]"_s, {}},
        {u"[Job.Name]"_s, {u"[Job.Name]"_s}},
        {u"a [Job.Name:After=\"],:=[x\",Case=\"\"] b [Iptc.City]."_s,
         {u"[Job.Name:After=\"],:=[x\",Case=\"\"]"_s, u"[Iptc.City]"_s}},
        {u"x [Job.Name"_s, {}, false},
        {u"x [Job.Name:After=y]"_s, {}, false},
        {u"x [Job.Name:After=\"y]"_s, {}, false},
    };
    for (const auto &[text, variables, valid] : cases) {
        const ParsedText parsed = VariableManager::parseText(text);
        QStringList found;
        for (const auto &[start, end] : parsed.places)
            found << text.sliced(start, end - start);
        EXPECT_EQ(found, variables) << text;
        EXPECT_EQ(parsed.variables.size(), variables.size());
        EXPECT_EQ(!parsed.error, valid) << text;
    }
}

TEST(VariableManager, VariablesAndConditionsComeBackAsTheyWere)
{
    const Variable variable{u"Metadata.Text"_s, {{u"Path"_s, u"/a[@b=\"c\"]\n"_s}, {u"Dataset"_s, {}}}};
    const std::optional<Variable> read = VariableManager::parseVariable(VariableManager::formatVariable(variable));
    ASSERT_TRUE(read);
    EXPECT_EQ(read->arguments, variable.arguments);

    const Condition condition{{{variable, VariableOperation::Matches, u" ad|flyer\n</x>"_s, VariableType::Text},
                               {{u"Job.Size"_s, {}}, VariableOperation::Greater, u"1000"_s, VariableType::Integer}},
                              {Combination::Or},
                              Combination::Or};
    const Condition again = VariableManager::getConditionFromXML(VariableManager::getXMLfromCondition(condition)).value();
    ASSERT_EQ(again.terms.size(), 2);
    EXPECT_EQ(again.terms[0].value, condition.terms[0].value);
    EXPECT_EQ(again.terms[0].variable.arguments, variable.arguments);
    EXPECT_EQ(again.terms[1].operation, VariableOperation::Greater);
    EXPECT_EQ(again.combinations, condition.combinations);
    EXPECT_EQ(again.precedence, Combination::Or);
    EXPECT_FALSE(VariableManager::getConditionFromXML(u"Job.Size > 1"_s));
}

TEST(VariableManager, ErrorsNamePropertyAndVariable)
{
    const auto error = VariableManager::parseText(u"[Job.Name:After=%11]"_s).error;
    EXPECT_EQ(VariableManager::formatVariableError(error.value(), u"Body %12"_s),
              u"Property 'Body %12': the value of argument 'After' of variable 'Job.Name' must stand between quotes"_s);
}
