/*
 * Turns the value of a variable into text and shapes it by the variable's arguments. plainText
 * writes the value in the way of its type, with index, separator, format or precision.
 * applyArguments then applies after, before, segment, search, space and case in this order, each
 * to the result of the one before, so a segment counts letters in what after and before have left.
 */
#include "supportkit/variables/variable_text.h"
#include "supportkit/base/typed_text.h"

#include <QHash>
#include <QRegularExpression>

using namespace Qt::StringLiterals;

namespace {

class Arguments
{
public:
    explicit Arguments(const QList<ZECore::VariableArgumentPair> &pairs)
    {
        // Names are kept in lower case, so lookups must use lower case too. If a name comes twice,
        // the last value wins.
        for (const auto &[name, value] : pairs)
            m_values.insert(name.toLower(), value);
    }
    // An argument with an empty value counts as not given here, but value still returns the empty
    // text instead of `absent`. An empty separator therefore joins the items directly.
    bool has(QLatin1StringView name) const { return !value(name).isEmpty(); }
    QString value(QLatin1StringView name, const QString &absent = {}) const { return m_values.value(name, absent); }

private:
    QHash<QString, QString> m_values;
};

QString listText(const QStringList &list, const Arguments &arguments)
{
    // The index counts from 1. For 0, a number past the end or something that isn't a number,
    // list.value returns an empty text.
    if (arguments.has("index"_L1))
        return list.value(arguments.value("index"_L1).toInt() - 1);
    if (!arguments.has("prefix"_L1) && !arguments.has("suffix"_L1))
        return list.join(arguments.value("separator"_L1, u";"_s));
    // Every item gets a line, the last one too, and the separator plays no part: "a" and "b" with
    // the prefix "- " give "- a\n- b\n".
    QString lines;
    for (const QString &item : list)
        lines += arguments.value("prefix"_L1) + item + arguments.value("suffix"_L1) + u'\n';
    return lines;
}

QString numberText(double number, const Arguments &arguments)
{
    return arguments.has("precision"_L1) ? QString::number(number, 'f', qBound(0, arguments.value("precision"_L1).toInt(), 15))
                                         : fractionText(number);
}

QString plainText(const QVariant &value, const Arguments &arguments)
{
    if (value.isNull())
        return {};
    switch (value.typeId()) {
    case QMetaType::QStringList:
        return listText(value.toStringList(), arguments);
    case QMetaType::QDateTime:
        // The quoted Z is printed as a plain letter; toString converts no time zone.
        return value.toDateTime().toString(arguments.value("format"_L1, u"yyyy-MM-ddThh:mm:ss.zzz'Z'"_s));
    case QMetaType::Double:
        return numberText(value.toDouble(), arguments);
    default:
        return value.toString();
    }
}

// The segment is written as "2-4" or "2,4".
QString segmentOf(const QString &text, const QString &segment)
{
    static const QRegularExpression bounds(u"^(\\d+)[-,](\\d+)$"_s);
    const QRegularExpressionMatch match = bounds.match(segment);
    const int first = match.captured(1).toInt();
    const int last = match.captured(2).toInt();
    // "2-4" of "abcdef" is mid(1, 3), "bcd". For "4-2" the length would be -1, which mid takes as
    // the whole rest; qMax makes it an empty text. A segment that can't be read or starts at 0
    // leaves the text as it is.
    return match.hasMatch() && first > 0 ? text.mid(first - 1, qMax(0, last - first + 1)) : text;
}

QString inCase(QString text, const QString &kind)
{
    if (kind == "upper"_L1)
        return text.toUpper();
    if (kind == "lower"_L1)
        return text.toLower();
    for (qsizetype i = 0; i < text.size(); ++i) {
        const bool startsWord = i == 0 || (kind == "word"_L1 && text[i - 1].isSpace());
        if (startsWord && (kind == "first"_L1 || kind == "word"_L1))
            text[i] = text[i].toUpper();
    }
    return text;
}

} // namespace

QString applyArguments(const QVariant &value, const QList<ZECore::VariableArgumentPair> &pairs)
{
    const Arguments arguments(pairs);
    QString text = plainText(value, arguments);
    // This cuts at the last place found, while before cuts at the first: "a/b/c.tar.gz" after "/"
    // is "c.tar.gz", and that before "." is "c". A mark that isn't found changes nothing.
    if (const QString after = arguments.value("after"_L1); !after.isEmpty() && text.contains(after))
        text = text.mid(text.lastIndexOf(after) + after.size());
    if (const QString before = arguments.value("before"_L1); !before.isEmpty() && text.contains(before))
        text = text.left(text.indexOf(before));
    if (arguments.has("segment"_L1))
        text = segmentOf(text, arguments.value("segment"_L1));
    if (arguments.has("search"_L1)) {
        const QRegularExpression pattern(arguments.value("search"_L1));
        // Takes the whole first match, not a group. No match gives an empty text, and so does an
        // invalid pattern.
        text = pattern.isValid() ? pattern.match(text).captured() : QString();
    }
    const QString space = arguments.value("space"_L1);
    if (space == "trim"_L1)
        text = text.trimmed();
    else if (space == "norm"_L1)
        text = text.simplified();
    return inCase(text, arguments.value("case"_L1));
}

std::optional<ZECore::Variable> readVariable(const QString &text)
{
    const QString trimmed = text.trimmed();
    return ZECore::VariableManager::parseVariable(trimmed.startsWith(u'[') ? trimmed : u'[' + trimmed + u']');
}
