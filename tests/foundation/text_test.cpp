/*
 * Checks the text code: conversion between encodings, PDF strings, character and glyph names,
 * numbers, dates, messages and the texts of exceptions. Most tests walk through a table of inputs
 * and expected results. Many entries are edge cases, such as bytes without a meaning, cut or
 * overlong sequences and dates with missing fields.
 */
#include "foundation/errors/exception.h"
#include "foundation/text/character_map.h"
#include "foundation/text/date_time.h"
#include "foundation/text/encoding.h"
#include "foundation/text/glyph_names.h"
#include "foundation/text/messages.h"
#include "foundation/text/number_text.h"

#include <gtest/gtest.h>

#include <algorithm>

using namespace std::string_literals;

TEST(Encoding, TextComesOutOfEveryEncoding)
{
    const struct
    {
        GEncoding encoding;
        std::string bytes;
        std::string text;
        GConversion result;
    } cases[] = {
        {GEncoding::ASCII, "a\xE9", "a@", GConversion::Replaced},
        {GEncoding::PDFDoc, "\xA0 \x8A\x87", "€ −⁄", GConversion::Exact},
        {GEncoding::WinAnsi, "\x95\x81\x80", "••€", GConversion::Exact},
        {GEncoding::MacRoman, "\xDB\x8E", "\u00A4é", GConversion::Exact},
        {GEncoding::UTF16, "\xFF\xFE\x3D\xD8\x00\xDE"s, "😀", GConversion::Exact},
        {GEncoding::UTF16, "\x20\xAC", "€", GConversion::Exact},
        {GEncoding::UTF8, "\xED\xA0\xBD\xED\xB8\x80", "😀", GConversion::Exact},
        {GEncoding::UTF8, "a\xC3", "", GConversion::Failed},
        {GEncoding::UTF8, "\xC0\xAF", "", GConversion::Failed},
        {GEncoding::ShiftJIS, "\x93\xFA\x96{", "日本", GConversion::Exact},
        {GEncoding::System, "caf\xC3\xA9", "café", GConversion::Exact},
        {GEncoding::System, "caf\xE9", "café", GConversion::Exact},
    };
    // An unmarked UTF-16 text has the high byte first. Two surrogates written as UTF-8 are joined
    // into one character, but cut or overlong sequences fail and leave the result empty. WinAnsi
    // reads the unassigned byte 0x81 as a bullet. System text is taken as UTF-8 if it is valid,
    // otherwise as a one-byte encoding.
    for (const auto &[encoding, bytes, text, result] : cases) {
        std::string got;
        EXPECT_EQ(ToText(bytes, encoding, got), result) << text;
        EXPECT_EQ(got, text);
    }
}

TEST(Encoding, WhatATargetLacksBecomesAnAtSign)
{
    std::string bytes;
    EXPECT_EQ(FromText("a÷•€", GEncoding::WinAnsi, bytes), GConversion::Exact);
    EXPECT_EQ(bytes, "a\xF7\x95\x80");
    // MacRoman has no euro sign here, matching the table above, where 0xDB is the currency sign.
    // The same string is reused: each call replaces its former content.
    EXPECT_EQ(FromText("€ß", GEncoding::MacRoman, bytes), GConversion::Replaced);
    EXPECT_EQ(bytes, "@\xA7");
    EXPECT_EQ(FromText("日é", GEncoding::ShiftJIS, bytes), GConversion::Replaced);
    EXPECT_EQ(bytes, "\x93\xFA@");
}

TEST(Encoding, TextsOfPDFFilesGoThereAndBack)
{
    // In PDFDocEncoding "þÿ" would be the bytes FE FF, which a reader takes for the UTF-16 mark.
    // Such a text must be encoded in another way to come back intact.
    for (const std::string text : {"Plain", "Größe €", "日本語 😀", "þÿ is no mark", ""})
        EXPECT_EQ(DecodePDFText(EncodePDFText(text)), text);
    EXPECT_EQ(EncodePDFText("Plain"), "Plain");
    // Two escape characters enclose a language code, here "en", which isn't part of the text.
    EXPECT_EQ(DecodePDFText("\xFE\xFF\0\x1B\0e\0n\0\x1B\0H\0i"s), "Hi");
    EXPECT_EQ(DecodePDFText("\xEF\xBB\xBF\xE2\x82\xAC"), "€");
    EXPECT_EQ(DecodePDFText("old\0\0"s), "old");
    EXPECT_EQ(DecodePDFText("Gr\xF6\xDF\vTitel"), "Größ\vTitel");
    // PDFDocEncoding assigns nothing to the byte AD, and it is read as a soft hyphen. The same
    // byte in the next line belongs to a Shift-JIS text, which has to be recognized from its bytes
    // alone.
    EXPECT_EQ(DecodePDFText("Trenn\xADung"), "Trenn\u00ADung");
    EXPECT_EQ(DecodePDFText("\x8B\xAD\x82\xA2"), "強い");
}

TEST(CharacterMap, GivesTheOrdinaryCharacterOfAVariant)
{
    // An empty result means that there is no single ordinary character. This holds for plain
    // letters and for the ligature U+FB01, which stands for two.
    const std::pair<char32_t, std::optional<char32_t>> cases[] = {
        {0x00A0, U' '},   {0x00AD, U'-'}, {0x00B5, 0x03BC}, {0x017F, U's'}, {0x2160, U'I'},
        {0x2F00, 0x4E00}, {U'a', {}},     {0xFB01, {}},     {0x1F600, {}},
    };
    for (const auto &[character, ordinary] : cases)
        EXPECT_EQ(MapCharacter(character), ordinary) << static_cast<int>(character);
}

TEST(GlyphNames, LeadFromCodesToCharactersAndBack)
{
    EXPECT_EQ(GlyphNameToUnicode("afii10017"), U'А');
    EXPECT_EQ(GlyphNameToUnicode("nosuchglyph"), 0u);
    // Several names may lead to one character, but only one leads back: "afii10017" is read as the
    // letter that is then named "Acyrillic".
    EXPECT_EQ(UnicodeToGlyphName(U'А'), "Acyrillic");
    EXPECT_EQ(UnicodeToGlyphName(U'Б'), "afii10018");
    EXPECT_EQ(UnicodeToGlyphName(0x1F600), "");
    const struct
    {
        GEncoding encoding;
        int code;
        const char *name;
    } cases[] = {
        {GEncoding::Standard, 0xE1, "AE"},
        {GEncoding::PDFDoc, 0xA0, "Euro"},
        {GEncoding::WinAnsi, 0x95, "bullet"},
        {GEncoding::MacRoman, 0xCA, "nbspace"},
        {GEncoding::MacExpert, 0xE2, "zerosuperior"},
        {GEncoding::Symbol, 0x61, "alpha"},
        {GEncoding::ZapfDingbats, 0xFE, "a191"},
    };
    for (const auto &[encoding, code, name] : cases) {
        EXPECT_EQ(CodeToGlyphName(encoding, code), name);
        EXPECT_EQ(GlyphNameToCode(encoding, name), code);
    }
    // Two WinAnsi codes share the name "bullet". The way back must give 0x95, as the table
    // requires, not 0x7F.
    EXPECT_EQ(CodeToGlyphName(GEncoding::WinAnsi, 0x7F), "bullet");
    EXPECT_EQ(CodeToGlyphName(GEncoding::Standard, 0), "");
    // A name that the encoding lacks gives -1, since 0 is itself a code.
    EXPECT_EQ(GlyphNameToCode(GEncoding::Standard, "Euro"), -1);
}

TEST(NumberText, ReadsTheSameWhateverTheLocale)
{
    const struct
    {
        double value;
        const char *shortest;
        const char *content;
        const char *general;
    } cases[] = {
        {0, "0", "0", "0"},
        {-2.5, "-2.5", "-2.5", "-2.5"},
        {1.0 / 3, "0.3333333333333333", "0.33333", "0.333333"},
        {0.05, "0.05", "0.05", "0.05"},
        {0.0012345678, "0.0012345678", "0.00123456", "0.00123457"},
        {12345.678, "12345.678", "12345.678", "12345.7"},
        {9.999999999999987e-9, "0.000000009999999999999987", "0.00000000999999", "1e-8"},
        {1e-20, "0.00000000000000000001", "0", "1e-20"},
        {9.9999999, "9.9999999", "10", "10"},
        {1.5e7, "15000000", "15000000", "1.5e+7"},
        {std::numeric_limits<double>::quiet_NaN(), "0", "0", "0"},
    };
    // The shortest form keeps all digits needed to read the same number back and uses no exponent.
    // The content form is coarser and may cut digits: 0.0012345678 ends in 56, where the general
    // form rounds to 57. Only the general form uses exponents, without a leading zero as in
    // "1e-8".
    for (const auto &[value, shortest, content, general] : cases) {
        EXPECT_EQ(GNumberText::Shortest(value), shortest);
        EXPECT_EQ(GNumberText::DoubleToText(value), content);
        EXPECT_EQ(GNumberText::ToTextG(value), general);
    }
    EXPECT_EQ(GNumberText::ToRoman(1994), "MCMXCIV");
    // No numeral stands above 1000, so M is simply repeated: 4009 is four times 1000 and 9.
    EXPECT_EQ(GNumberText::ToRomanLower(4009), "mmmmix");
}

TEST(DateTime, ReadsPDFDates)
{
    const struct
    {
        const char *text;
        const char *utc;
    } cases[] = {
        {"D:20240115103000+01'00'", "D:20240115093000Z"},
        {"D:20240115103000Z", "D:20240115103000Z"},
        {"2024", "D:20240101000000Z"},
        {"D:20240101003000+0100", "D:20231231233000Z"},
        {"D:20240101010000-05'30'", "D:20240101063000Z"},
        {"D:191011231120000", "D:20011231120000Z"},
        {"D:19150101", "D:19150101000000Z"},
        {"D:202413", nullptr},
        {"Dx2024", nullptr},
        {"D:20", nullptr},
        {"D:2+0000", nullptr},
        {"", nullptr},
    };
    // Missing fields take their first value, so "2024" is midnight on January 1. The offset is
    // subtracted: 00:30 at +01 is 23:30 of the year before. The year 19101 is 19 followed by 101
    // years since 1900, hence 2001, while 19150101 remains in 1915. A null pointer marks texts
    // that must be refused.
    for (const auto &[text, utc] : cases) {
        const auto date = GDateTime::FromPDFString(text);
        ASSERT_EQ(date.has_value(), utc != nullptr) << text;
        if (date) {
            EXPECT_EQ(GDateTime(date->GetUTC()).ToPDFString(), utc) << text;
        }
    }
    // The date keeps its own offset and writes it back, while equality, tested next, compares the
    // moment alone.
    EXPECT_EQ(GDateTime::FromPDFString("D:20240115103000-03'30'")->ToPDFString(), "D:20240115103000-03'30'");
    EXPECT_EQ(GDateTime::FromPDFString("D:20240115100000+01'00'"), GDateTime::FromPDFString("D:20240115090000Z"));
}

TEST(DateTime, IsReadable)
{
    // In this notation the sign is reversed: UTC-2 lies two hours east, so 12:03:07 UTC is shown
    // as 14:03:07. The change takes effect through tzset.
    setenv("TZ", "UTC-2", 1);
    tzset();
    const GDateTime moment = *GDateTime::FromPDFString("D:20090105120307Z");
    EXPECT_EQ(moment.FormatDate(), "January 5, 2009");
    // Placeholders go by number, not position: 2 is the month and 3 the year, and for times 2 is
    // the minute and 3 the hour.
    EXPECT_EQ(moment.FormatDate("%3-%2"), "2009-January");
    EXPECT_EQ(moment.FormatTime(), "14:03:07");
    EXPECT_EQ(moment.FormatTime("%3:%2", GDateTime::Shown::UTC), "12:03");
}

TEST(Messages, FillTheirPlaceholders)
{
    const std::vector<std::string> arguments = {"A%2", "B"};
    // Inserted text isn't searched again, so the "%2" inside the first argument stays. Each "%s"
    // takes the next argument in turn. Placeholders without an argument, and a lone percent sign,
    // remain as they are.
    EXPECT_EQ(Substitute("%2 of %1, %s-%s-%s, %3 100%", arguments), "B of A%2, A%2-B-%s, %3 100%");
    EXPECT_EQ((GMessageText{1000300, "", {"12", "0", "3456"}}.ToString()),
              "Corrupt PDF: Invalid object (12, 0) was found at file offset 3456");
    EXPECT_EQ(GetMessage(99999), "");
    // The codes must not descend anywhere in the table; equal neighbours would pass this check.
    EXPECT_TRUE(std::ranges::is_sorted(GetMessages(), std::less(), &GMessage::code));
}

TEST(Exception, SaysWhatWasBeingDone)
{
    EXPECT_EQ(GSimpleException(GError::InvalidPath).GetFullDescription(), "Invalid path");
    std::unique_ptr<GException> kept;
    {
        const GExceptionContext outer("Merging");
        const GExceptionContext inner("/a.pdf");
        // The exception takes its context when it is created. Both context objects are gone by the
        // time it is read, yet it and its copy still name the inner one, "/a.pdf". The outer one
        // doesn't appear in the description.
        kept = std::make_unique<GSimpleException>(GError::InvalidPath);
    }
    EXPECT_EQ(GException(*kept).GetFullDescription(), "/a.pdf: Invalid path");
    EXPECT_EQ(GSystemException(ENOENT).GetDescription(), "No such file or directory");
    EXPECT_STREQ(GCustomException(GError::General, "Own words").what(), "Own words");
}
