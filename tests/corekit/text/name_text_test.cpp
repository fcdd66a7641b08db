/*
 * Sends file names, mail headers and CDATA texts through the text helpers and compares the results
 * with expected strings. Names get underscores for bad characters and are cut to a length in
 * bytes, headers have their encoded words decoded, and CDATA texts must survive encoding and
 * decoding unchanged.
 */
#include "corekit/text/cdata_fixer.h"
#include "corekit/text/name_text.h"

#include <gtest/gtest.h>

using namespace ZECore;

TEST(NameText, BecomesOnePathComponent)
{
    const struct
    {
        const char *text;
        const char *name;
        const char *oneComponent;
    } cases[] = {
        {"C:\\jobs/a.pdf", "C:\\jobs/a.pdf", "C__jobs_a.pdf"},
        {"a\tb\nc\x7F.pdf", "a_b_c_.pdf", "a_b_c_.pdf"},
        {"???", "___", "___"},
        {"a\uFFFE\uFFFF", "a__", "a__"}, // A ticket could not hold them.
        {"../../etc", "../../etc", ".._.._etc"},
        {"..", "..", "__"},
        {" .hidden ", " .hidden ", " .hidden "},
        {"e\u0301", "\u00E9", "\u00E9"},
    };
    for (const auto &c : cases) {
        // This one leaves separators alone, while sanitizeNameKeepTail() turns each into an
        // underscore: the colon and backslash of the first case give two, the slash one.
        EXPECT_EQ(sanitizeName(c.text), c.name);
        EXPECT_EQ(sanitizeNameKeepTail(c.text), c.oneComponent);
    }
    EXPECT_EQ(sanitizeFileName(u"é/"_qs), u"e\u0301_"_qs);
    // Decomposed, each syllable is three letters of three bytes, so 28 of them take 252 bytes and
    // "ab1" fills the 255 exactly.
    const QString korean = QString(28, u'각') + "ab1";
    EXPECT_EQ(sanitizeFileName(korean), korean) << "decomposed, no further digit would fit";
}

TEST(NameText, LongNamesKeepTheirSuffixAndWholeCharacters)
{
    const QString name = sanitizeNameKeepTail(QString(100, u'x') + QString(u"𝄞"_qs).repeated(100) + ".indd");
    EXPECT_TRUE(name.endsWith(u"𝄞.indd"_qs));
    // Each clef takes four bytes and must not be split, so the length is only bounded: 100 + 37 *
    // 4 + 5 gives 253, and one more clef would exceed 255.
    EXPECT_LE(name.toUtf8().size(), 255);
    EXPECT_GT(name.toUtf8().size(), 250);
    EXPECT_EQ(sanitizeNameKeepTail(QString(300, u'x')).size(), 255);
}

TEST(NameText, MailHeadersAreDecodedWordByWord)
{
    // White space between neighbouring encoded words is dropped, and their bytes are joined before
    // decoding, so C3 and A9 from two words form one "é". A malformed word, such as the one with
    // =ZZ, stays as it stands.
    const struct
    {
        const char *header;
        const char *text;
    } cases[] = {
        {"Plain", "Plain"},
        {"=?utf-8?Q?a_b?=", "a b"},
        {"=?UTF-8?q?caf=c3=a9?=", "café"},
        {"Re: =?iso-8859-1?Q?=E9t=E9?= now", "Re: été now"},
        {"=?utf-8?B?w6k=?=\r\n =?utf-8?b?w6k=?=", "éé"},
        {"=?utf-8?Q?=C3?= =?utf-8?Q?=A9?=", "é"},
        {"a =?utf-8?Q?=ZZ?= b =?utf-8?Q?c?=", "a =?utf-8?Q?=ZZ?= b c"},
        {"start =?utf-8?Q?open", "start =?utf-8?Q?open"},
        {"=?no-such-set?Q?=E9?=", "é"},
        {"=?unknown-8bit?Q?=C3=A9?=", "é"},
        {"[f\xC3\xBCr Anna] =?utf-8?Q?Gr=C3=BC=C3=9Fe?=", "[für Anna] Grüße"},
        {"\x80", "€"},
        {"=?ISO-2022-JP?B?GyRCRnxLXBsoQg==?=", "日本"},
        {"=?ISO-2022-JP?B?GyRCRnwbKEI=?=\r\n =?ISO-2022-JP?B?GyRCS1wbKEI=?=", "日本"},
    };
    // Qt 6.4 takes UTF-8 that was read as Latin 1 for equal to the right text when that is a "const char *".
    for (const auto &c : cases)
        EXPECT_EQ(decodeMailHeaderText(c.header), QString(c.text)) << c.header;
}

TEST(CDATAFixer, BringsBackEveryText)
{
    const QString texts[] = {u"]]>"_qs, u"]]]>>"_qs, u"a\\r\r\n\\\\x001F\u0001"_qs, u"]]\\>"_qs, u"𝄞\xD834 \xDD1E\uFFFF"_qs, {}};
    for (const QString &text : texts) {
        const QString safe = CDATAFixer::encodeCDATASection(text);
        EXPECT_FALSE(safe.contains("]]>"));
        EXPECT_EQ(safe, toSanitizedUtf8(safe));
        EXPECT_EQ(CDATAFixer::decodeCDATASection(safe), text);
    }
    EXPECT_EQ(CDATAFixer::encodeCDATASection(u"\u001F]]>"_qs), "\\x001F]]\\>");
    // Backslashes that start no complete escape are kept: \q is unknown, \x12 has two digits
    // instead of four, and the last one has nothing after it.
    EXPECT_EQ(CDATAFixer::decodeCDATASection("\\q \\x12 \\"), "\\q \\x12 \\");
}
