#pragma once

#include <QByteArray>
#include <QString>

namespace Helmfern {

// Outside programs hand over texts without saying how they are encoded; this finds out by looking at the bytes. Pure
// functions, any thread. "Local" is the configured legacy code page, 1252 or 932. A sequence that the end of a
// UTF-8 text cuts off is left out.
struct Encode
{
    // Tries in turn: a byte order mark, valid UTF-8, text that looks like Mac Roman, the local code page.
    static QString decode(const QByteArray &bytes);

    // Like decode, for a file name or a path. These hold no zero bytes, so what looks like a mark of UTF-16 is none.
    static QString decodeName(const QByteArray &name);

    // Like decode, without Mac Roman.
    static QString decodeUnicodeOrLocal(const QByteArray &bytes);

    static bool hasUtf16Bom(const QByteArray &bytes);
    static bool isValidUtf8(const QByteArray &bytes);
    static bool looksLikeAppleRoman(const QByteArray &bytes);
    static bool isValidForCodec(const QByteArray &codec, const QByteArray &bytes);

    // Programs use some names for all that a code page of Windows can write, such as "€". Returns that code page, or else the
    // name itself.
    static QByteArray codePageFor(const QByteArray &codec);

    // Empty when there is no such codec.
    static QString decodeWith(const QByteArray &codec, const QByteArray &bytes);

    // Like decodeWith, for a text whose writer has named the codec. Some programs write "UTF-8" there whatever it is: the result
    // is empty when no letter bears that out.
    static QString decodeAsNamed(const QByteArray &codec, const QByteArray &bytes);

    static QString decodeUtf16(const QByteArray &bytes);
    static QString decodeUtf8(const QByteArray &bytes);
    static QString decodeAppleRoman(const QByteArray &bytes);
    static QString decodeLocal(const QByteArray &bytes);

    // A character that the code page lacks becomes a substitute.
    static QByteArray encodeLocal(const QString &text);

    // The result begins with a byte order mark.
    static QByteArray encodeUtf16(const QString &text);

    static QByteArray encodeUtf8(const QString &text, bool withMark);
    static QString fromWide(const char16_t *text, int length = -1);
};

} // namespace Helmfern

namespace ZECore {

class EncodeEnvironment
{
public:
    // Also sets the legacy code page.
    static void setRunningInJapaneseEnvironment(bool isJapanese);

    static bool runningInJapaneseEnvironment();
};

} // namespace ZECore
