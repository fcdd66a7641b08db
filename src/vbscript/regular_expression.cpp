#include "vbscript/builtins.h"

#include <QRegularExpression>

namespace vbs {

namespace {

using platform::Dispatch;
using platform::DispatchPtr;

class FoundList : public Dispatch // of matches, or of what the brackets of one have caught
{
public:
    explicit FoundList(QVariantList items) : m_items(std::move(items)) {}

    QVariant invoke(const QString &member, Access, const QVariantList &arguments) override
    {
        const QString name = member.toLower();
        if (name == "count" || name == "length")
            return m_items.size();
        if (!name.isEmpty() && name != "item" && name != "at")
            fail(438);
        const int index = arguments.size() == 1 ? arguments.first().toInt() : -1;
        if (index < 0 || index >= m_items.size())
            fail(5);
        return m_items[index];
    }

private:
    const QVariantList m_items;
};

class FoundText : public Dispatch
{
public:
    explicit FoundText(QRegularExpressionMatch match) : m_match(std::move(match)) {}

    QVariant invoke(const QString &member, Access access, const QVariantList &arguments) override
    {
        const QString name = member.toLower();
        if (name.isEmpty() || name == "value")
            return m_match.captured();
        if (name == "firstindex")
            return m_match.capturedStart();
        if (name == "length")
            return m_match.capturedLength();
        if (name != "submatches")
            fail(438);
        QVariantList texts;
        for (int i = 1; i <= m_match.regularExpression().captureCount(); ++i)
            texts.append(m_match.captured(i));
        const auto list = std::make_shared<FoundList>(texts);
        return arguments.isEmpty() ? QVariant::fromValue(DispatchPtr(list)) : list->invoke({}, access, arguments);
    }

private:
    const QRegularExpressionMatch m_match;
};

// "VBScript.RegExp", which scripts also write as "New RegExp".
class RegularExpression : public Dispatch
{
public:
    QVariant invoke(const QString &member, Access access, const QVariantList &arguments) override;

private:
    QList<QRegularExpressionMatch> matches(const QString &text, bool all) const;
    QString replaced(const QString &text, const QString &by) const;

    QHash<QString, QVariant> m_properties{{"pattern", ""}, {"ignorecase", false}, {"global", false}, {"multiline", false}};
};

QVariant RegularExpression::invoke(const QString &member, Access access, const QVariantList &arguments)
{
    const QString name = member.toLower();
    if (m_properties.contains(name)) {
        if (access == Set)
            m_properties[name] = arguments.last();
        return m_properties[name];
    }
    if (name != "test" && name != "execute" && name != "replace")
        fail(438);
    if (arguments.size() != (name == "replace" ? 2 : 1))
        fail(450);
    const QString text = toText(fromVariant(arguments.first()));
    if (name == "test")
        return !matches(text, false).isEmpty();
    if (name == "replace")
        return replaced(text, toText(fromVariant(arguments[1])));
    QVariantList found;
    for (const QRegularExpressionMatch &match : matches(text, m_properties["global"].toBool()))
        found.append(QVariant::fromValue(DispatchPtr(std::make_shared<FoundText>(match))));
    return QVariant::fromValue(DispatchPtr(std::make_shared<FoundList>(found)));
}

QList<QRegularExpressionMatch> RegularExpression::matches(const QString &text, bool all) const
{
    QRegularExpression::PatternOptions options;
    options.setFlag(QRegularExpression::CaseInsensitiveOption, m_properties["ignorecase"].toBool());
    options.setFlag(QRegularExpression::MultilineOption, m_properties["multiline"].toBool());
    const QRegularExpression form(m_properties["pattern"].toString(), options);
    if (!form.isValid())
        fail(5017, "Syntax error in regular expression: " + form.errorString());
    QList<QRegularExpressionMatch> found;
    for (auto next = form.globalMatch(text); next.hasNext() && (all || found.isEmpty());)
        found.append(next.next());
    return found;
}

QString RegularExpression::replaced(const QString &text, const QString &by) const // $1 is what the first bracket has caught
{
    QString result;
    qsizetype done = 0;
    for (const QRegularExpressionMatch &match : matches(text, m_properties["global"].toBool())) {
        result += text.mid(done, match.capturedStart() - done);
        for (qsizetype i = 0; i < by.size(); ++i) {
            const QChar mark = by[i] == '$' && i + 1 < by.size() ? by[i + 1] : QChar();
            if (mark.isDigit() || mark == '&')
                result += match.captured(mark == '&' ? 0 : mark.digitValue());
            else
                result += by[i];
            i += mark.isDigit() || mark == '&' || mark == '$';
        }
        requireTextLength(result.size());
        done = match.capturedEnd();
    }
    return result + text.mid(done);
}

} // namespace

DispatchPtr makeRegularExpression()
{
    return std::make_shared<RegularExpression>();
}

} // namespace vbs
