#include "designer/properties/condition_text.h"

#include <QCoreApplication>

using namespace Qt::StringLiterals;
using ZECore::Combination;
using ZECore::ConditionTerm;
using ZECore::VariableType;
using Op = ZECore::VariableOperation;

namespace GuiLib {

namespace {

struct Texts
{
    Q_DECLARE_TR_FUNCTIONS(GuiLib::ConditionRow)
};

const std::pair<Op, const char *> operationLabels[] = {
    {Op::Equal, QT_TRANSLATE_NOOP("GuiLib::ConditionRow", "Equal to")},
    {Op::NotEqual, QT_TRANSLATE_NOOP("GuiLib::ConditionRow", "Not equal to")},
    {Op::Contains, QT_TRANSLATE_NOOP("GuiLib::ConditionRow", "Contains")},
    {Op::NotContains, QT_TRANSLATE_NOOP("GuiLib::ConditionRow", "Does not contain")},
    {Op::StartsWith, QT_TRANSLATE_NOOP("GuiLib::ConditionRow", "Starts with")},
    {Op::NotStartsWith, QT_TRANSLATE_NOOP("GuiLib::ConditionRow", "Does not start with")},
    {Op::Matches, QT_TRANSLATE_NOOP("GuiLib::ConditionRow", "Matches")},
    {Op::NotMatches, QT_TRANSLATE_NOOP("GuiLib::ConditionRow", "Does not match")},
    {Op::True, QT_TRANSLATE_NOOP("GuiLib::ConditionRow", "True")},
    {Op::False, QT_TRANSLATE_NOOP("GuiLib::ConditionRow", "False")},
    {Op::Less, QT_TRANSLATE_NOOP("GuiLib::ConditionRow", "Less than")},
    {Op::LessOrEqual, QT_TRANSLATE_NOOP("GuiLib::ConditionRow", "Less than or equal")},
    {Op::Greater, QT_TRANSLATE_NOOP("GuiLib::ConditionRow", "Greater than")},
    {Op::GreaterOrEqual, QT_TRANSLATE_NOOP("GuiLib::ConditionRow", "Greater than or equal")},
    {Op::Earlier, QT_TRANSLATE_NOOP("GuiLib::ConditionRow", "Earlier than")},
    {Op::EarlierOrSame, QT_TRANSLATE_NOOP("GuiLib::ConditionRow", "Earlier than or same")},
    {Op::Later, QT_TRANSLATE_NOOP("GuiLib::ConditionRow", "Later than")},
    {Op::LaterOrSame, QT_TRANSLATE_NOOP("GuiLib::ConditionRow", "Later than or same")},
};

QString termText(const ConditionTerm &term)
{
    QString operation = operationText(term.operation);
    if (!operation.isEmpty())
        operation[0] = operation[0].toLower();
    const bool isPlain = term.variable.arguments.isEmpty();
    const QString name = isPlain ? term.variable.name : ZECore::VariableManager::formatVariable(term.variable);
    const QString start = name + u' ' + operation;
    if (term.valueType == VariableType::Boolean)
        return start;
    const bool isText = term.valueType == VariableType::Text || term.valueType == VariableType::TextIndexed;
    return start + u' ' + (isText || term.value.isEmpty() ? u'\'' + term.value + u'\'' : term.value);
}

} // namespace

QString operationText(Op operation)
{
    for (const auto &[each, label] : operationLabels)
        if (each == operation)
            return Texts::tr(label);
    return {};
}

QString conditionText(const QString &xml)
{
    ZECore::Condition condition;
    if (!ZECore::VariableManager::getConditionFromXML(xml, condition) ||
        condition.combinations.size() + 1 != condition.terms.size())
        return {};
    // What binds first is one group; brackets are needed only where the other combination stands beside it.
    const Combination first = condition.precedence;
    const bool isMixed = condition.combinations.contains(Combination::And) && condition.combinations.contains(Combination::Or);
    const auto word = [](Combination combination) { return combination == Combination::Or ? Texts::tr("OR") : Texts::tr("AND"); };
    QString text;
    QStringList group;
    for (qsizetype i = 0; i < condition.terms.size(); ++i) {
        group << termText(condition.terms[i]);
        const bool isLast = i == condition.combinations.size();
        if (!isLast && condition.combinations[i] == first)
            continue;
        const QString joined = group.join(u' ' + word(first) + u' ');
        text += isMixed && group.size() > 1 ? u'(' + joined + u')' : joined;
        if (!isLast)
            text += u' ' + word(condition.combinations[i]) + u' ';
        group.clear();
    }
    return text;
}

} // namespace GuiLib
