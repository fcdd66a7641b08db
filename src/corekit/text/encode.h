#pragma once

#include <QByteArray>
#include <QString>

// Pure functions over two weight tables; "local 8-bit" is the configured legacy code page, 1252 or 932
namespace Helmfern {
struct Encode {
    static QString decode(const QByteArray &);  // marks, valid UTF-8, Mac Roman score >= 2, else local
    static QString decodeUnicodeOrLocal(const QByteArray &);  // the same without Mac Roman
    static bool hasUtf16Bom(const QByteArray &), isValidUtf8(const QByteArray &), looksLikeAppleRoman(const QByteArray &);
    static bool isValidForCodec(const QByteArray &codec, const QByteArray &);
    static QString decodeUtf16(const QByteArray &), decodeUtf8(const QByteArray &), decodeAppleRoman(const QByteArray &);
    static QByteArray encodeUtf16(const QString &), encodeUtf8(const QString &, bool withMark);
    static QString fromWide(const char16_t *, int length = -1);
};
}

namespace ZECore {

class EncodeEnvironment {
public:
    static void setRunningInJapaneseEnvironment(bool);  // also sets the legacy code page
    static bool runningInJapaneseEnvironment();
};

} // namespace ZECore
