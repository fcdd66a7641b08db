/*
 * Pins the exact spelling of a few shared texts and shows how JSRegExp tells a literal between
 * slashes from a plain pattern.
 */
#include "env/js_reg_exp.h"
#include "env/xml_key.h"
#include "env/xml_values.h"

#include <gtest/gtest.h>

TEST(XMLTexts, AreWrittenAsFilesAndPeersKnowThem)
{
    EXPECT_EQ(ZECore::XMLKey::DEPENDENCYVALUE, "Dependencyvalue");
    EXPECT_EQ(ZECore::XMLKey::PREFSFILEPATH, "PreferenceFilePath");
    EXPECT_EQ(ZECore::XMLValues::DONTINCLUDENESTEDSUBFOLDERS, "Don't include nested subfolders");
    EXPECT_EQ(ZECore::XMLValues::UP_PR_SCANFOLDERPERIOD, "Processing/ScanFolderEverySeconds");
}

TEST(JSRegExp, TakesLiteralsAndPlainPatterns)
{
    const struct
    {
        const char *expression;
        const char *value;
        bool matches;
    } cases[] = {
        {"/ab+c/i", "ABBC", true}, {"/ab+c/", "abbc", true},   {"/ab+c/", "ABBC", false}, {"ab+c", "abbc", true},
        {"ab+c", "xabbc", false},  {"a|bc", "ac", false},      {"/i", "", true},          {"/", "/", true},
        {"/a/I", "/a/I", true},    {"/(unclosed/", "", false},
    };
    for (const auto &one : cases)
        EXPECT_EQ(JSRegExp(one.expression).exactMatch(one.value), one.matches) << one.expression << " " << one.value;
}
