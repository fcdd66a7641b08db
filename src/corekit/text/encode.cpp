#include "corekit/text/encode.h"

#include <QHash>
#include <QRegularExpression>
#include <QStringDecoder>
#include <QStringEncoder>

#include <algorithm>
#include <atomic>

using namespace Qt::StringLiterals;

namespace Helmfern {

namespace {

constexpr char utf8Mark[] = "\xEF\xBB\xBF";
constexpr char japaneseCodePage[] = "windows-31j";
constexpr char westernCodePage[] = "windows-1252";

// The beginning of a long text tells enough. It counts from the letter before the first byte that tells anything.
QByteArray tellingPartOf(const QByteArray &bytes)
{
    constexpr qsizetype enough = 1'000'000;
    const auto first = std::ranges::find_if(bytes, [](char c) { return uchar(c) >= 0x80; });
    return bytes.mid(first - bytes.begin() - 1, enough);
}

int countMatches(const QRegularExpression &expression, const QString &text)
{
    int count = 0;
    for (auto matches = expression.globalMatch(text); matches.hasNext(); matches.next())
        ++count;
    return count;
}

// A lone byte at the end may be the start of a character that was cut off, or an accented letter in a code page. It
// counts as the first only where other characters show that the text is UTF-8.
bool readsAsUtf8(const QByteArray &bytes)
{
    if (!Encode::isValidUtf8(bytes))
        return false;
    const QByteArray whole = Encode::decodeUtf8(bytes).toUtf8();
    return whole.size() == bytes.size() || std::any_of(whole.begin(), whole.end(), [](char c) { return uchar(c) >= 0x80; });
}

// Most Japanese text would also pass for Apple Roman. Somebody has said that this is Japan. What is no Japanese text often reads
// as characters for private use, or not at all. Where Japanese text has such characters, which a company has made for itself or
// a Mac has added to the code page, they stand beside others.
bool isJapanese(const QByteArray &bytes)
{
    if (!ZECore::EncodeEnvironment::runningInJapaneseEnvironment())
        return false;
    constexpr qsizetype lettersBesideUnreadable = 10;
    // Halfwidth letters take one byte each, which is an accented letter elsewhere.
    const auto isFullWidth = [](QChar letter) { return letter >= u'\u3000' && letter < u'\uE000'; };
    const auto isPrivate = [](QChar letter) { return letter.category() == QChar::Other_PrivateUse; };
    // The codec writes the second one for single bytes.
    const auto isUnreadable = [](QChar letter) { return letter == QChar::ReplacementCharacter || letter == u'\x1A'; };
    const QString text = Encode::decodeWith(japaneseCodePage, bytes);
    return std::ranges::count_if(text, isPrivate) + std::ranges::count_if(text, isUnreadable) * lettersBesideUnreadable <=
           std::ranges::count_if(text, isFullWidth);
}

QString decodeUtf8OrLocal(const QByteArray &bytes)
{
    const bool isUtf8 = bytes.startsWith(utf8Mark) || readsAsUtf8(bytes);
    return isUtf8 ? Encode::decodeUtf8(bytes) : Encode::decodeLocal(bytes);
}

// ISO-2022-JP names its character set whenever that changes. Texts that were put together name two in a row, such as a subject in
// several pieces, and the codec takes what is written in the first one, nothing, for an error.
QByteArray withoutEmptyPieces(const QByteArray &bytes)
{
    static const QRegularExpression unusedSet(u"\x1B(?:\\(|\\$\\(?)[@-Z](?=\x1B(?:\\(|\\$\\(?)[@-Z])"_s);
    return QString::fromLatin1(bytes).remove(unusedSet).toLatin1();
}

} // namespace

QString Encode::decode(const QByteArray &bytes)
{
    return hasUtf16Bom(bytes) ? decodeUtf16(bytes) : decodeName(bytes);
}

QString Encode::decodeName(const QByteArray &name)
{
    const bool isAppleRoman = !readsAsUtf8(name) && !isJapanese(name) && looksLikeAppleRoman(name);
    return isAppleRoman ? decodeAppleRoman(name) : decodeUtf8OrLocal(name);
}

QString Encode::decodeUnicodeOrLocal(const QByteArray &bytes)
{
    return hasUtf16Bom(bytes) ? decodeUtf16(bytes) : decodeUtf8OrLocal(bytes);
}

bool Encode::hasUtf16Bom(const QByteArray &bytes)
{
    return bytes.startsWith("\xFE\xFF") || bytes.startsWith("\xFF\xFE");
}

bool Encode::isValidUtf8(const QByteArray &bytes)
{
    return isValidForCodec("UTF-8", bytes);
}

// The bytes of a Mac's accented letters are signs and rare letters in Windows. Only those count that stand where no text of
// Windows has these, so that it is not taken for one of a Mac. The words beside the rules were written on a Mac and are shown as
// Windows reads them.
bool Encode::looksLikeAppleRoman(const QByteArray &bytes)
{
    static const QRegularExpression lettersOfMac(u"[Åçèêù]"                                  // Windows has no character there.
                                                 "|(?<=[A-Za-zäéöü])[àáâäãåéòüßæø](?![A-Z])" // "MŸller", "gro§"
                                                 "|(?<=[A-Za-z])[îïôõ’](?=[a-z])"            // "h™tel", "donÕt"
                                                 "|[ÄÉÜ](?=[a-z])|Ö(?=ff|sterr)"             // "†bersicht", "…ffnung"
                                                 "|[ÉÜ](?=[A-ZÉ]{2})"                        // "†BERSICHT"
                                                 "|(?<=[A-Z])(?:É|[ÄÇÑÖÜ](?=[A-Z]))"         // "CAFƒ", "K…LN"
                                                 "|(?:ón|ñ[ao]s?)(?![a-z])"_s);              // "edici—n", "dise–o"
    static const QRegularExpression lettersOfWindows(u"(?<=[A-Za-z])[ß-ÿ]"_s);
    const QByteArray sample = tellingPartOf(bytes);
    return countMatches(lettersOfMac, decodeAppleRoman(sample)) >
           countMatches(lettersOfWindows, decodeWith(westernCodePage, sample));
}

bool Encode::isValidForCodec(const QByteArray &codec, const QByteArray &bytes)
{
    QStringDecoder decoder(codec.constData());
    if (!decoder.isValid())
        return false;
    const QString text = decoder.decode(bytes);
    return !decoder.hasError();
}

QByteArray Encode::codePageFor(const QByteArray &codec)
{
    static const QHash<QByteArray, const char *> codePages{
        {"gb2312", "windows-936"}, {"euc-kr", "windows-949"}, {"iso-8859-9", "windows-1254"}};
    return codePages.value(codec.toLower(), codec.constData());
}

QString Encode::decodeWith(const QByteArray &codec, const QByteArray &bytes)
{
    // As in a browser, Latin 1 is one of them, too.
    const bool isLatin1 = QStringConverter::encodingForName(codec) == QStringConverter::Latin1;
    QStringDecoder decoder(isLatin1 ? westernCodePage : codePageFor(codec).constData());
    if (!decoder.isValid())
        return {};
    const bool changesSets = codec.contains("2022");
    return decoder.decode(changesSets ? withoutEmptyPieces(bytes) : bytes);
}

QString Encode::decodeAsNamed(const QByteArray &codec, const QByteArray &bytes)
{
    const QString text = decodeWith(codec, bytes);
    const bool isCalledUtf8 = QStringConverter::encodingForName(codec) == QStringConverter::Utf8;
    const auto isProof = [](QChar letter) { return letter > u'~' && letter != QChar::ReplacementCharacter; };
    const bool isWrong = isCalledUtf8 && text.contains(QChar::ReplacementCharacter) && std::ranges::none_of(text, isProof);
    return isWrong ? QString() : text;
}

QString Encode::decodeUtf16(const QByteArray &bytes)
{
    return decodeWith("UTF-16", bytes);
}

QString Encode::decodeUtf8(const QByteArray &bytes)
{
    return decodeWith("UTF-8", bytes);
}

QString Encode::decodeAppleRoman(const QByteArray &bytes)
{
    return decodeWith("macintosh", bytes);
}

static const char *localCodePage()
{
    return ZECore::EncodeEnvironment::runningInJapaneseEnvironment() ? japaneseCodePage : westernCodePage;
}

QString Encode::decodeLocal(const QByteArray &bytes)
{
    return decodeWith(isJapanese(bytes) ? japaneseCodePage : westernCodePage, bytes);
}

QByteArray Encode::encodeLocal(const QString &text)
{
    QStringEncoder encoder(localCodePage());
    return encoder.encode(text);
}

QByteArray Encode::encodeUtf16(const QString &text)
{
    QStringEncoder encoder(QStringEncoder::Utf16, QStringEncoder::Flag::WriteBom);
    return encoder.encode(text);
}

QByteArray Encode::encodeUtf8(const QString &text, bool withMark)
{
    return withMark ? utf8Mark + text.toUtf8() : text.toUtf8();
}

QString Encode::fromWide(const char16_t *text, int length)
{
    return QString::fromUtf16(text, length);
}

} // namespace Helmfern

namespace ZECore {

namespace {
std::atomic<bool> japaneseEnvironment = false;
}

void EncodeEnvironment::setRunningInJapaneseEnvironment(bool isJapanese)
{
    japaneseEnvironment = isJapanese;
}

bool EncodeEnvironment::runningInJapaneseEnvironment()
{
    return japaneseEnvironment;
}

} // namespace ZECore
