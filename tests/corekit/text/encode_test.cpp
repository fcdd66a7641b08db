/*
 * Decodes byte strings in various encodings and compares the text that comes out. decode() also
 * considers Apple Roman, decodeUnicodeOrLocal() does not, and decodeName() takes a leading byte
 * order mark for letters. What counts as local depends on a process-wide switch for a Japanese
 * environment.
 */
#include "corekit/text/encode.h"

#include <gtest/gtest.h>

#include <QStringEncoder>

using Helmfern::Encode;

TEST(Encode, FindsTheEncodingByLookingAtTheBytes)
{
    // Bytes with zeros need an explicit length, as a plain literal ends at the first zero. The
    // seven bytes of the third case are a mark, "A", "B" and half a character, which is dropped.
    // Two bytes 8E are "éé" in Apple Roman but "ŽŽ" in windows-1252, so there the two functions
    // differ.
    const struct
    {
        QByteArray bytes;
        QString text;
        QString withoutAppleRoman;
    } cases[] = {
        {"", "", ""},
        {QByteArray("\xFE\xFF", 2), "", ""},
        {QByteArray("\xFF\xFE\x41\x00\x42\x00\x43", 7), "AB", "AB"},
        {QByteArray("\xFE\xFF\x00\x41", 4), "A", "A"},
        {"\xEF\xBB\xBF\xC3\xA9", u"é"_qs, u"é"_qs},
        {"plain \xC3\xA9 \xF0\x9D\x84\x9E", u"plain é 𝄞"_qs, u"plain é 𝄞"_qs},
        {"\x8E\x8E", u"éé"_qs, u"ŽŽ"_qs},
        {"\x8E", u"Ž"_qs, u"Ž"_qs},
        {"caf\xE9", u"café"_qs, u"café"_qs},
        {"caf\xC3\xA9 cut \xC3", u"café cut "_qs, u"café cut "_qs},
        {"\xE9\xE9 caf\xE9s", u"éé cafés"_qs, u"éé cafés"_qs},
    };
    for (const auto &c : cases) {
        EXPECT_EQ(Encode::decode(c.bytes), c.text) << c.bytes.toHex().constData();
        EXPECT_EQ(Encode::decodeUnicodeOrLocal(c.bytes), c.withoutAppleRoman) << c.bytes.toHex().constData();
    }
    EXPECT_EQ(Encode::decodeName("\xFF\xFE name.pdf"), u"ÿþ name.pdf"_qs);
    EXPECT_FALSE(Encode::isValidForCodec("no such codec", "a"));
    EXPECT_EQ(Encode::encodeUtf16("A"), QByteArray("\xFF\xFE\x41\x00", 4));
    // The letter A is written as \x41, because an A right after \xBF would count as another hex
    // digit of that escape.
    EXPECT_EQ(Encode::encodeUtf8("A", true), "\xEF\xBB\xBF\x41");
}

// Both write the signs of the one as letters of the other.
TEST(Encode, TellsTextsOfWindowsFromThoseOfAMac)
{
    for (const QString &text :
         {u"We don’t print it"_qs, u"12,50 €\n15,00 €\n3,00 €"_qs, u"„Sommer“ – Angebot"_qs, u"“Summer”—it’s here…"_qs,
          u"Berlin–Hamburg.pdf"_qs, u"L’affiche.pdf"_qs, u"VŒUX"_qs, u"„Škoda“ geht‘s"_qs, u"†Terms apply"_qs})
        EXPECT_EQ(Encode::decode(QStringEncoder("windows-1252")(text)), text);
    // The sign ’ is byte D5 here, which would be Õ in windows-1252; there it is byte 92, which a
    // Mac reads as í.
    for (const QString &text :
         {u"Größe"_qs, u"Händler"_qs, u"Müller & Söhne – 500 Stück"_qs, u"Café"_qs, u"Año"_qs, u"Übersicht"_qs, u"Österreich"_qs,
          u"KÖLN"_qs, u"CAFÉ"_qs, u"ÜBERSICHT"_qs, u"Canción día"_qs, u"„Gruß“"_qs, u"We don’t"_qs})
        EXPECT_EQ(Encode::decode(QStringEncoder("macintosh")(text)), text);
}

TEST(Encode, LocalBytesAreReadWithTheCodePageOfTheEnvironment)
{
    const QByteArray nihon = "\x93\xFA\x96\x7B!";
    ZECore::EncodeEnvironment::setRunningInJapaneseEnvironment(true);
    EXPECT_EQ(Encode::decodeUnicodeOrLocal(nihon), u"日本!"_qs);
    EXPECT_EQ(Encode::decodeName("\x97\x5C\x92\xE8\x95\x5C.pdf"), u"予定表.pdf"_qs) << "also what could be Apple Roman";
    EXPECT_EQ(Encode::decodeName("\xF0\x40\x96\xEC\x89\xC6.pdf"), u"\uE000野家.pdf"_qs) << "with a character of their own";
    EXPECT_EQ(Encode::decodeName("Gr\xF6\xDF\x65.pdf"), u"Größe.pdf"_qs) << "what no Japanese system writes";
    const QByteArray fromMac = nihon.repeated(5) + '\xFE'; // a trade mark, which only a Mac has
    EXPECT_TRUE(Encode::decodeUnicodeOrLocal(fromMac).startsWith(u"日本!"_qs));
    // The switch outlives the test, so it is set back. The bytes 93 FA 96 7B are then read one by
    // one as “, ú, – and {.
    ZECore::EncodeEnvironment::setRunningInJapaneseEnvironment(false);
    EXPECT_EQ(Encode::decodeUnicodeOrLocal(nihon), u"“ú–{!"_qs);
}
