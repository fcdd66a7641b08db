// Functions for character codes, for texts as bytes, and for escaping.
#include "vbscript/builtins.h"

#include <QRegularExpression>

#include <limits>

using namespace Qt::StringLiterals;

namespace vbs {

namespace {

constexpr qint32 anyLength = std::numeric_limits<qint32>::max();

// Asc and Chr use the Western code page, which differs from Unicode in these 32 codes.
constexpr int firstSpecialCode = 0x80;
constexpr QStringView specialCharacters = u"€\x81‚ƒ„…†‡ˆ‰Š‹Œ\x8dŽ\x8f\x90‘’“”•–—˜™š›œ\x9džŸ";

QChar firstCharacter(const BuiltinCall &call)
{
    const QString text = call.text(0);
    if (text.isEmpty())
        fail(Error::InvalidArgument);
    return text.front();
}

Value westernCode(const BuiltinCall &call)
{
    const QChar character = firstCharacter(call);
    if (const qsizetype special = specialCharacters.indexOf(character); special >= 0)
        return qint32(firstSpecialCode + special);
    return qint32(character.unicode() <= 0xFF ? character.unicode() : u'?');
}

Value westernCharacter(const BuiltinCall &call)
{
    const int code = call.integerIn(0, 0, 0xFF);
    const int special = code - firstSpecialCode;
    return QString(special >= 0 && special < specialCharacters.size() ? specialCharacters[special] : QChar(code));
}

Value firstByte(const BuiltinCall &call)
{
    const QByteArray bytes = toBytes(call.arguments[0]);
    if (bytes.isEmpty())
        fail(Error::InvalidArgument);
    return numberAs(Type::Byte, quint8(bytes.front()));
}

Value middleBytes(const BuiltinCall &call)
{
    return fromBytes(
        toBytes(call.arguments[0]).mid(call.integerIn(1, 1, anyLength) - 1, call.integerIn(2, 0, anyLength, anyLength)));
}

// The arguments are [start,] text, wanted[, compare].
Value findBytes(const BuiltinCall &call)
{
    const bool hasStart = call.arguments.size() > 2;
    const int start = hasStart ? call.integerIn(0, 1, anyLength, 1) : 1;
    const Value &text = call.arguments[hasStart ? 1 : 0];
    const Value &wanted = call.arguments[hasStart ? 2 : 1];
    if (text.is<Null>() || wanted.is<Null>())
        return Null{};
    return numberAs(Type::Long, double(toBytes(text).indexOf(toBytes(wanted), start - 1) + 1));
}

Value escaped(const BuiltinCall &call)
{
    QString result;
    for (const QChar character : call.text(0)) {
        const char16_t code = character.unicode();
        const QString digits = QString::number(code, 16).toUpper();
        if (code < 0x80 && (character.isLetterOrNumber() || u"@*_+-./"_s.contains(character)))
            result += character;
        else if (code <= 0xFF)
            result += '%' + digits.rightJustified(2, '0');
        else
            result += u"%u"_s + digits.rightJustified(4, '0');
        requireTextLength(result.size());
    }
    return result;
}

Value unescaped(const BuiltinCall &call)
{
    static const QRegularExpression code(u"%(?|u([0-9a-fA-F]{4})|([0-9a-fA-F]{2}))"_s);
    const QString text = call.text(0);
    QString result;
    qsizetype done = 0;
    for (const QRegularExpressionMatch &match : code.globalMatch(text)) {
        result += text.mid(done, match.capturedStart() - done) + QChar(match.captured(1).toUShort(nullptr, 16));
        done = match.capturedEnd();
    }
    return result + text.mid(done);
}

} // namespace

const BuiltinTable &encodingFunctions()
{
    using Call = const BuiltinCall &;
    static const BuiltinTable table{
        {u"asc"_s, {1, 1, westernCode}},
        {u"ascb"_s, {1, 1, firstByte}},
        {u"ascw"_s, {1, 1, [](Call call) { return Value(qint32(qint16(firstCharacter(call).unicode()))); }}},
        {u"chr"_s, {1, 1, westernCharacter}},
        {u"chrb"_s,
         {1, 1, [](Call call) { return fromBytes(QByteArray(1, char(toInteger(numberAs(Type::Byte, call.number(0)))))); }}},
        {u"chrw"_s, {1, 1, [](Call call) { return Value(QString(QChar(char16_t(call.integerIn(0, -0x8000, 0xFFFF))))); }}},
        {u"escape"_s, {1, 1, escaped}},
        {u"instrb"_s, {2, 4, findBytes}},
        {u"leftb"_s,
         {2, 2, [](Call call) { return fromBytes(toBytes(call.arguments[0]).left(call.integerIn(1, 0, anyLength))); },
          Builtin::PassesFirst}},
        {u"lenb"_s,
         {1, 1, [](Call call) { return numberAs(Type::Long, double(toBytes(call.arguments[0]).size())); }, Builtin::PassesFirst}},
        {u"midb"_s, {2, 3, middleBytes, Builtin::PassesFirst}},
        {u"rightb"_s,
         {2, 2, [](Call call) { return fromBytes(toBytes(call.arguments[0]).right(call.integerIn(1, 0, anyLength))); },
          Builtin::PassesFirst}},
        {u"unescape"_s, {1, 1, unescaped}},
    };
    return table;
}

} // namespace vbs
