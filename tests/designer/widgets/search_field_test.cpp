#include "designer/widgets/search_field.h"

#include <gtest/gtest.h>

using namespace Qt::StringLiterals;

TEST(SearchField, QuotesKeepWordsTogether)
{
    const std::pair<QString, QStringList> searches[] = {
        {u"invoice \"blue cover\", draft"_s, {u"invoice"_s, u"blue cover"_s, u"draft"_s}},
        {u"'blue cover';don't"_s, {u"blue cover"_s, u"don't"_s}},
        {u"\"half a"_s, {u"half a"_s}},
        {u"\"\" , "_s, {}},
    };
    for (const auto &[text, terms] : searches)
        EXPECT_EQ(SearchWidgetBase::splitSearchString(text), terms) << text;
}
