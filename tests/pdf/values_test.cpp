/*
 * Checks the rules of the PDF object values in memory, without any file: where a container may be
 * put, what outlives a document, what hashing and copying treat as equal, and how numbers are
 * converted. Documents come from GADoc::InitNew, and AddIndirect turns a direct value into an
 * object that others refer to.
 */
#include "pdf/objects/compare.h"
#include "pdf/objects/copy.h"
#include "pdf/objects/document.h"
#include "pdf/objects/parser.h"

#include <gtest/gtest.h>

TEST(Values, ContainersKnowTheirPlace)
{
    GADoc document = GADoc::InitNew();
    GADict outer(document.AddIndirect(GADict()));
    GADict inner{{kNameA, 1}};
    outer.Put(kNameKids, inner);
    // A direct container has one place at most, and inner is already under Kids. The next attempts
    // would make a container hold itself, through an array or directly.
    EXPECT_THROW(outer.Put(kNameK, inner), GAExLowLevel);
    EXPECT_THROW(inner.Put(kNameK, GAArray::Of({inner})), GAExLowLevel);
    GADict alone;
    EXPECT_THROW(alone.Put(kNameK, alone), GAExLowLevel);
    inner.Put(kNameParent, outer); // by reference
    EXPECT_TRUE(inner.Get(kNameParent).IsSame(outer));
    EXPECT_EQ(inner.GetReference(kNameParent), outer.GetID());
    // Once removed, inner has no place and may be put elsewhere.
    outer.Remove(kNameKids);
    EXPECT_NO_THROW(outer.Put(kNameK, inner));
    // One value can't refer to objects of two documents.
    EXPECT_THROW(GADict().Put(kNameK, GAArray::Of({outer, GADoc::InitNew().GetOrCreateInfo()})), GAExLowLevel);
}

TEST(Values, OutliveTheirDocument)
{
    std::optional<GADoc> document = GADoc::InitNew();
    const GADict dict(document->AddIndirect(GADict{{kNameA, 5}, {kNameInfo, document->GetOrCreateInfo()}}));
    document.reset();
    EXPECT_EQ(dict.Get(kNameA).GetInteger(), 5);
    // The direct entry is still there, but a reference needs the document to find its object.
    EXPECT_THROW(dict.Get(kNameInfo), GAExLowLevel);
    EXPECT_THROW(dict.GetDocument(), GAExLowLevel);
}

TEST(Values, EqualOnesHaveEqualHashes)
{
    // Entry order and notation don't count, array order does. Two rows expect different values to
    // collide: empty containers of both kinds, and numbers five arrays deep. So equal hashes never
    // prove equality.
    const std::tuple<std::string, std::string, bool> cases[] = {
        {"<</A 1/B (x)>>", "<</B <78>/A 1.0>>", true}, {"[1 /A]", "[/A 1]", false},        {"<<>>", "[]", true},
        {"[[[[[1]]]]]", "[[[[[2]]]]]", true},          {"[true /A]", "[false /A]", false},
    };
    for (const auto &[a, b, areEqual] : cases)
        EXPECT_EQ(Hash(GAParser(a).ParseObject()) == Hash(GAParser(b).ParseObject()), areEqual) << a << b;
}

TEST(Copies, ShareWhatIsNotToBeKeptAndUseWhatIsThere)
{
    const GADoc document = GADoc::InitNew();
    const GADict font(document.AddIndirect(GADict{{kNameName, kNameF}}));
    EXPECT_EQ(document.GetUseCount(font), 0);
    const GADict source{{kNameFont, font}, {kNameK, font}};
    // Until it is put into the document, the source's two references to the font don't count as
    // uses.
    GADict(document.AddIndirect(GADict())).Put(kNameA, source);
    EXPECT_EQ(document.GetUseCount(font), 2);
    GACloneKeepStrategy strategy(document);
    strategy.Keep(kNameFont);
    const GADict copy(strategy.Clone(source));
    EXPECT_FALSE(copy.Get(kNameFont).IsSame(font));
    EXPECT_TRUE(copy.Get(kNameFont).IsIndirect());

    const GADoc other = GADoc::InitNew();
    const GAObject present = other.AddIndirect(GADict{{kNameName, kNameF}});
    // The font in the other document is found by its contents; plain Clone makes a second one
    // regardless.
    EXPECT_TRUE(GACloneStrategy(other).CloneUnlessPresent(font).IsSame(present));
    EXPECT_FALSE(GACloneStrategy(other).Clone(font).IsSame(present));
}

TEST(Values, LargeDictionariesKeepOrderAndEntries)
{
    GADict dict;
    for (int i = 0; i < 1000; ++i)
        dict.Put(GNameAtom("K" + std::to_string(i)), i);
    for (int i = 0; i < 1000; i += 2)
        dict.Remove(GNameAtom("K" + std::to_string(i)));
    GNameAtom key;
    GAObject value;
    int expected = 1;
    for (GADictIterator entries(dict); entries.Next(key, value); expected += 2) {
        EXPECT_EQ(value.GetInteger(), expected);
        EXPECT_EQ(dict.Get(key).GetInteger(), expected);
    }
    // The last key is 999, so 1001 proves that all 500 odd entries came, in the order of
    // insertion.
    EXPECT_EQ(expected, 1001);
}

TEST(Values, IntegersStayInTheirRange)
{
    // Too large a number gives the smallest int here, but the largest value for 64 bits. Fractions
    // are cut toward zero.
    EXPECT_EQ(GAObject(5e9).GetInteger(), std::numeric_limits<int>::min());
    EXPECT_EQ(GAObject(1e30).GetInteger64(), std::numeric_limits<std::int64_t>::max());
    EXPECT_EQ(GAObject(-2.7).GetInteger(), -2);
    EXPECT_TRUE(GAObject(3.0).IsInteger());
    EXPECT_THROW(GAObject(true).GetReal(), GAExWrongObjectType);
}
