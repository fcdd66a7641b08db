#include "designer/editors/condition_row.h"

#include "designer/widgets/icons.h"
#include "designer/widgets/tones.h"

#include <QComboBox>
#include <QCompleter>
#include <QHBoxLayout>
#include <QLineEdit>
#include <QToolButton>

using namespace Qt::StringLiterals;
using ZECore::ConditionTerm, ZECore::Variable, ZECore::VariableManager, ZECore::VariableOperation, ZECore::VariableType;

namespace GuiLib {

namespace {

using enum VariableOperation;

const std::pair<VariableOperation, const char *> labels[] = {
    {Equal, QT_TRANSLATE_NOOP("GuiLib::ConditionRow", "Equal to")},
    {NotEqual, QT_TRANSLATE_NOOP("GuiLib::ConditionRow", "Not equal to")},
    {Contains, QT_TRANSLATE_NOOP("GuiLib::ConditionRow", "Contains")},
    {NotContains, QT_TRANSLATE_NOOP("GuiLib::ConditionRow", "Does not contain")},
    {StartsWith, QT_TRANSLATE_NOOP("GuiLib::ConditionRow", "Starts with")},
    {NotStartsWith, QT_TRANSLATE_NOOP("GuiLib::ConditionRow", "Does not start with")},
    {Matches, QT_TRANSLATE_NOOP("GuiLib::ConditionRow", "Matches")},
    {NotMatches, QT_TRANSLATE_NOOP("GuiLib::ConditionRow", "Does not match")},
    {True, QT_TRANSLATE_NOOP("GuiLib::ConditionRow", "True")},
    {False, QT_TRANSLATE_NOOP("GuiLib::ConditionRow", "False")},
    {Less, QT_TRANSLATE_NOOP("GuiLib::ConditionRow", "Less than")},
    {LessOrEqual, QT_TRANSLATE_NOOP("GuiLib::ConditionRow", "Less than or equal")},
    {Greater, QT_TRANSLATE_NOOP("GuiLib::ConditionRow", "Greater than")},
    {GreaterOrEqual, QT_TRANSLATE_NOOP("GuiLib::ConditionRow", "Greater than or equal")},
    {Earlier, QT_TRANSLATE_NOOP("GuiLib::ConditionRow", "Earlier than")},
    {EarlierOrSame, QT_TRANSLATE_NOOP("GuiLib::ConditionRow", "Earlier than or same")},
    {Later, QT_TRANSLATE_NOOP("GuiLib::ConditionRow", "Later than")},
    {LaterOrSame, QT_TRANSLATE_NOOP("GuiLib::ConditionRow", "Later than or same")},
};

QList<VariableOperation> operationsFor(VariableType type)
{
    switch (type) {
    case VariableType::Boolean:
        return {True, False};
    case VariableType::Integer:
    case VariableType::Rational:
        return {Equal, NotEqual, Less, LessOrEqual, Greater, GreaterOrEqual};
    case VariableType::Date:
        return {Equal, NotEqual, Earlier, EarlierOrSame, Later, LaterOrSame};
    default:
        return {Equal, NotEqual, Contains, NotContains, StartsWith, NotStartsWith, Matches, NotMatches};
    }
}

QString withoutBrackets(const Variable &variable)
{
    return variable.name.isEmpty() ? QString() : VariableManager::formatVariable(variable).mid(1).chopped(1);
}

} // namespace

ConditionRow::ConditionRow(const ConditionTerm &term, int combination)
    : m_combination(new QComboBox), m_variable(new QComboBox), m_operation(new QComboBox), m_value(new QLineEdit(term.value)),
      m_type(term.valueType)
{
    m_combination->addItem(tr("AND"), 0);
    m_combination->addItem(tr("OR"), 1);
    m_combination->setCurrentIndex(m_combination->findData(combination));
    m_variable->setEditable(true);
    m_variable->setInsertPolicy(QComboBox::NoInsert);
    m_variable->setObjectName(u"variable"_s);
    for (const ZECore::VariableDefinition &definition : VariableManager::instance().getVariables()) {
        m_variable->addItem(definition.name);
        m_variable->setItemData(m_variable->count() - 1, definition.description, Qt::ToolTipRole);
    }
    m_variable->completer()->setFilterMode(Qt::MatchContains);
    m_variable->completer()->setCompletionMode(QCompleter::PopupCompletion);
    m_variable->setCurrentText(withoutBrackets(term.variable));
    m_variable->lineEdit()->setPlaceholderText(tr("Variable"));
    m_operation->setObjectName(u"operation"_s);
    m_value->setObjectName(u"value"_s);
    auto *remove = new QToolButton;
    remove->setIcon(icon(u"close"_s));
    remove->setToolTip(tr("Remove"));
    remove->setAutoRaise(true);
    auto *row = new QHBoxLayout(this);
    row->setContentsMargins(0, 0, 0, 0);
    row->setSpacing(space());
    row->addWidget(m_combination);
    row->addWidget(m_variable, 3);
    row->addWidget(m_operation);
    row->addWidget(m_value, 2);
    row->addWidget(remove);
    showOperations();
    if (const int known = m_operation->findData(int(term.operation)); known >= 0)
        m_operation->setCurrentIndex(known);
    connect(m_variable, &QComboBox::currentTextChanged, this, [this] {
        showOperations();
        emit changed();
    });
    connect(m_operation, &QComboBox::activated, this, &ConditionRow::changed);
    connect(m_combination, &QComboBox::activated, this, &ConditionRow::changed);
    connect(m_value, &QLineEdit::textChanged, this, &ConditionRow::changed);
    connect(remove, &QToolButton::clicked, this, &ConditionRow::removed);
}

// A variable that the catalogue doesn't know keeps the type that it was read with.
void ConditionRow::showOperations()
{
    ZECore::VariableDefinition definition;
    const std::optional<Variable> variable = VariableManager::parseVariable(u'[' + m_variable->currentText() + u']');
    if (variable && VariableManager::instance().getVariableDefinition(variable->name, definition))
        m_type = definition.type;
    const QVariant before = m_operation->currentData();
    m_operation->clear();
    for (const VariableOperation operation : operationsFor(m_type))
        for (const auto &[known, label] : labels)
            if (known == operation)
                m_operation->addItem(tr(label), int(operation));
    m_operation->setCurrentIndex(std::max(0, m_operation->findData(before)));
    m_value->setVisible(m_type != VariableType::Boolean);
}

ConditionTerm ConditionRow::term() const
{
    const std::optional<Variable> variable = VariableManager::parseVariable(u'[' + m_variable->currentText() + u']');
    return {.variable = variable.value_or(Variable{m_variable->currentText(), {}}),
            .operation = VariableOperation(m_operation->currentData().toInt()),
            .value = m_type == VariableType::Boolean ? QString() : m_value->text(),
            .valueType = m_type};
}

int ConditionRow::combination() const
{
    return m_combination->currentData().toInt();
}

void ConditionRow::setFirst(bool isFirst)
{
    m_combination->setVisible(!isFirst);
}

QString ConditionRow::error() const
{
    if (!VariableManager::parseVariable(u'[' + m_variable->currentText() + u']'))
        return tr("Choose a variable.");
    bool isNumber = false;
    m_value->text().toDouble(&isNumber);
    const bool needsNumber = m_type == VariableType::Integer || m_type == VariableType::Rational;
    return needsNumber && !isNumber && !m_value->text().contains(u'[')
               ? tr("'%1' is compared with a number.").arg(m_variable->currentText())
               : QString();
}

} // namespace GuiLib
