#pragma once

#include <QByteArray>
#include <QString>

namespace Helmfern {

// Outside programs hand over texts without saying how they are encoded; this finds out by looking at the bytes. Pure
// functions, any thread. "Local" is the configured legacy code page, 1252 or 932. A sequence that the end of a
// UTF-8 text cuts off is left out.
struct Encode
{
    static QString decode(const QByteArray &);               // marks, valid UTF-8, Mac Roman score >= 2, else local
    static QString decodeUnicodeOrLocal(const QByteArray &); // the same without Mac Roman
    static bool hasUtf16Bom(const QByteArray &);
    static bool isValidUtf8(const QByteArray &);
    static bool looksLikeAppleRoman(const QByteArray &);
    static bool isValidForCodec(const QByteArray &codec, const QByteArray &);
    static QString decodeWith(const QByteArray &codec, const QByteArray &); // empty when there is no such codec
    static QString decodeUtf16(const QByteArray &);
    static QString decodeUtf8(const QByteArray &);
    static QString decodeAppleRoman(const QByteArray &);
    static QString decodeLocal(const QByteArray &);
    // A character that the code page lacks becomes a substitute.
    static QByteArray encodeLocal(const QString &text);
    static QByteArray encodeUtf16(const QString &); // with mark
    static QByteArray encodeUtf8(const QString &, bool withMark);
    static QString fromWide(const char16_t *, int length = -1);
};

} // namespace Helmfern

namespace ZECore {

class EncodeEnvironment
{
public:
    static void setRunningInJapaneseEnvironment(bool); // also sets the legacy code page
    static bool runningInJapaneseEnvironment();
};

} // namespace ZECore
