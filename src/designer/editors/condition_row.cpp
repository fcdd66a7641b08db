/*
 * Edits one comparison through a line of widgets. m_term is the state behind them, except that the
 * junction lives in its combo box. A change of variable, operator or value is written to m_term
 * and ends in noteEdit, which marks the row as edited, refreshes the value field and emits
 * changed. In the other direction, showVariable fills the lists from m_term with their signals
 * blocked, so that showing a term is not taken for an edit. error judges m_term together with
 * m_isEdited, and term hands out a copy.
 */
#include "designer/editors/condition_row.h"

#include "designer/editors/variable_catalogue.h"
#include "designer/properties/condition_text.h"
#include "designer/widgets/entered_text.h"
#include "designer/widgets/icons.h"
#include "designer/widgets/input_fields.h"
#include "designer/widgets/tones.h"

#include <QComboBox>
#include <QDateTime>
#include <QFocusEvent>
#include <QHBoxLayout>
#include <QKeyEvent>
#include <QLabel>
#include <QLineEdit>
#include <QLocale>
#include <QRadioButton>
#include <QRegularExpression>
#include <QToolButton>

using namespace Qt::StringLiterals;
using ZECore::Combination, ZECore::ConditionTerm, ZECore::Variable, ZECore::VariableOperation, ZECore::VariableType;

namespace GuiLib {

namespace {

using Op = VariableOperation;

// Width of the type label in average characters. It is fixed, so the value fields of all rows end
// at the same place whatever type is shown.
constexpr int typeLetters = 9;

// The order matters: showOperations falls back to the first entry when the current operation does
// not suit a new type. Types without a case of their own are compared as text, and mindsLetterCase
// recognises text by the presence of Contains.
QList<VariableOperation> operationsFor(VariableType type)
{
    switch (type) {
    case VariableType::Boolean:
        return {Op::True, Op::False};
    case VariableType::Integer:
    case VariableType::Rational:
        return {Op::Equal, Op::NotEqual, Op::Less, Op::LessOrEqual, Op::Greater, Op::GreaterOrEqual};
    case VariableType::Date:
        return {Op::Equal, Op::NotEqual, Op::Earlier, Op::EarlierOrSame, Op::Later, Op::LaterOrSame};
    default:
        return {Op::Equal,      Op::NotEqual,      Op::Contains, Op::NotContains,
                Op::StartsWith, Op::NotStartsWith, Op::Matches,  Op::NotMatches};
    }
}

bool isPatternOperation(VariableOperation operation)
{
    return operation == Op::Matches || operation == Op::NotMatches;
}

bool isNumberType(VariableType type)
{
    return type == VariableType::Integer || type == VariableType::Rational;
}

// Numbers and dates that no job is without, so that none would pass a comparison with an empty value.
bool isAlwaysThere(const QString &variable)
{
    const QStringList names{u"Job.Arrived"_s,  u"Job.ArrivalStamp"_s, u"Job.FileCount"_s,
                            u"Job.Priority"_s, u"Job.Size"_s,         u"Server.Now"_s};
    return names.contains(variable, Qt::CaseInsensitive);
}

// A decimal number or a fraction such as 3/8.
bool isNumberText(const QString &text)
{
    bool isNumber = false;
    // For 3/8 the first part gives 3 and the rest gives 8. A failed conversion gives 0, so 3/x and
    // 3/4/5 are refused by the same test as 3/0.
    text.section(u'/', 0, 0).toDouble(&isNumber);
    return isNumber && (!text.contains(u'/') || text.section(u'/', 1).toDouble() != 0);
}

// The form that the variable is given, or ISO 8601 from a year alone down to milliseconds.
bool isDateText(const QString &text, const Variable &variable)
{
    // The C locale keeps the names of months and days in English, whatever language the user works
    // in.
    const QString ownForm = variableArgument(variable, u"Format"_s).value_or(QString());
    if (!ownForm.isEmpty() && QLocale::c().toDateTime(text, ownForm).date().isValid())
        return true;
    static const QRegularExpression form(uR"(^\d{4}(-\d\d(-\d\d([T ]\d\d:\d\d.*)?)?)?$)"_s);
    const QString firstDay = u"0000-01-01"_s;
    // A short date is completed from the tail of firstDay: 2024 takes "-01-01" and 2024-05 takes
    // "-01", while a full date takes nothing. The parse then refuses what the pattern lets
    // through, such as month 13.
    return form.match(text).hasMatch() && QDateTime::fromString(text + firstDay.mid(text.size()), Qt::ISODateWithMs).isValid();
}

// Tab only passes through a row. If it selected the row too, the way back to the arguments would select the rows above it.
bool isWorkInRow(const QEvent &event)
{
    if (event.type() != QEvent::KeyPress)
        return event.type() == QEvent::MouseButtonPress;
    // Shift is left out as well because it is pressed before Tab on the way back, and would select
    // the row by itself.
    const int key = static_cast<const QKeyEvent &>(event).key();
    return key != Qt::Key_Tab && key != Qt::Key_Backtab && key != Qt::Key_Shift;
}

// Writes the variable back as text and checks that, so arguments set in the variables view are
// judged like typed ones.
QString errorInArguments(const Variable &variable)
{
    const CheckedText checked = checkTextWithVariables(ZECore::VariableManager::formatVariable(variable));
    return checked.errorText(ConditionRow::tr("Condition"));
}

} // namespace

ConditionRow::ConditionRow(const ConditionTerm &term, Combination junction)
    : m_term(term), m_selector(new QRadioButton), m_junction(new QComboBox), m_group(new QComboBox), m_variable(new QComboBox),
      m_operation(new QComboBox), m_value(new QLineEdit(term.value)), m_type(new QLabel), m_remove(new QToolButton)
{
    m_junction->addItem(tr("AND"), int(Combination::And));
    m_junction->addItem(tr("OR"), int(Combination::Or));
    m_junction->setCurrentIndex(m_junction->findData(int(junction)));
    // The hidden junction of the first row keeps its space, so that the columns of all rows stay
    // aligned.
    QSizePolicy keepsRoom = m_junction->sizePolicy();
    keepsRoom.setRetainSizeWhenHidden(true);
    m_junction->setSizePolicy(keepsRoom);
    m_group->addItems(variableGroups());
    m_group->setFixedWidth(space(28));
    m_variable->setFixedWidth(space(38));
    m_operation->setFixedWidth(space(44));
    m_type->setFixedWidth(m_type->fontMetrics().averageCharWidth() * typeLetters);
    m_type->setForegroundRole(QPalette::PlaceholderText);
    m_remove->setIcon(icon(u"close"_s));
    m_remove->setToolTip(tr("Remove"));
    m_remove->setAutoRaise(true);
    const std::pair<QWidget *, QString> names[] = {{m_selector, tr("Show the variable of this row")},
                                                   {m_junction, tr("AND or OR")},
                                                   {m_group, tr("Group")},
                                                   {m_variable, tr("Variable")},
                                                   {m_operation, tr("Comparison")},
                                                   {m_value, tr("Value")},
                                                   {m_remove, m_remove->toolTip()}};
    for (const auto &[cell, name] : names)
        cell->setAccessibleName(name);
    auto *row = new QHBoxLayout(this);
    row->setContentsMargins(0, 0, 0, 0);
    row->setSpacing(space());
    const std::pair<QWidget *, const char *> cells[] = {{m_selector, "selector"}, {m_junction, "junction"},   {m_group, "group"},
                                                        {m_variable, "variable"}, {m_operation, "operation"}, {m_value, "value"},
                                                        {m_type, "type"},         {m_remove, "remove"}};
    // The filter sits on each cell because a press goes to the cell and not to the row around it.
    // Spare width goes to the value alone.
    for (const auto &[cell, name] : cells) {
        cell->setObjectName(QLatin1String(name));
        cell->installEventFilter(this);
        row->addWidget(cell, cell == m_value ? 1 : 0);
    }
    // Must be set before showVariable, which ends in marking the value. A new row with an empty
    // value is thus not marked as refused at once.
    m_isValueTyped = !term.value.isEmpty();
    showVariable();
    // Comes last, so that filling the widgets above does not set m_isEdited.
    connectInputs();
}

void ConditionRow::connectInputs()
{
    // Another group selects its first variable. A group without variables gives an empty name.
    connect(m_group, &QComboBox::currentTextChanged, this,
            [this](const QString &group) { chooseVariable(variablesOf(group).value(0)); });
    connect(m_variable, &QComboBox::currentIndexChanged, this, [this] { chooseVariable(m_variable->currentData().toString()); });
    connect(m_operation, &QComboBox::currentIndexChanged, this, [this] {
        m_term.operation = VariableOperation(m_operation->currentData().toInt());
        noteEdit();
    });
    // m_isValueTyped is set before noteEdit, so that the first letter typed can already be marked
    // as refused.
    connect(m_value, &QLineEdit::textChanged, this, [this] {
        m_term.value = enteredText(*m_value);
        m_isValueTyped = true;
        noteEdit();
    });
    // Goes past noteEdit because the junction is no part of the term: changing it leaves a term
    // over an unknown variable accepted.
    connect(m_junction, &QComboBox::currentIndexChanged, this, &ConditionRow::changed);
    connect(m_remove, &QToolButton::clicked, this, &ConditionRow::removeWanted);
}

// Selects the row before the cell handles the event, then lets the event through. The selector is
// left out because it checks itself when clicked.
bool ConditionRow::eventFilter(QObject *watched, QEvent *event)
{
    if (isWorkInRow(*event) && watched != m_selector)
        m_selector->setChecked(true);
    return QWidget::eventFilter(watched, event);
}

// For a choice made in this row: the variable starts with its default arguments, and
// variableChosen follows changed. setVariable alone does not emit variableChosen, so a variable
// taken over from elsewhere is not announced back.
void ConditionRow::chooseVariable(const QString &name)
{
    setVariable(defaultVariable(name));
    emit variableChosen();
}

void ConditionRow::setVariable(const Variable &variable)
{
    m_term.variable = variable;
    showVariable();
    noteEdit();
}

void ConditionRow::showVariable()
{
    // Without the blockers, clearing and refilling the lists would run chooseVariable, which
    // replaces the arguments of the variable by the defaults.
    const QSignalBlocker quietGroup(m_group);
    const QSignalBlocker quietVariable(m_variable);
    const QString name = m_term.variable.name;
    const auto definition = variableDefinition(name);
    // A variable without a definition keeps the value type that came with the term.
    if (definition)
        m_term.valueType = definition->type;
    // The placeholders show a name that is in neither list. Job.Data.Path would appear as "Job"
    // and "Data.Path", since the second part takes everything after the first dot.
    m_group->setPlaceholderText(name.section(u'.', 0, 0));
    m_group->setCurrentIndex(m_group->findText(groupOf(name)));
    m_variable->clear();
    m_variable->setPlaceholderText(name.section(u'.', 1));
    for (const QString &known : variablesOf(groupOf(name)))
        m_variable->addItem(known.section(u'.', 1), known);
    m_variable->setCurrentIndex(definition ? m_variable->findData(definition->name) : -1);
    showOperations();
    showValueState();
}

void ConditionRow::showOperations()
{
    const QSignalBlocker quiet(m_operation);
    const QList<VariableOperation> offered = operationsFor(m_term.valueType);
    // Going from a text variable with Contains to an integer one gives Equal. For an unknown
    // variable the operation stays as it was, and the index becomes -1 when it is not among those
    // offered.
    if (!offered.contains(m_term.operation) && variableDefinition(m_term.variable.name))
        m_term.operation = offered.first();
    m_operation->clear();
    for (const VariableOperation operation : offered)
        m_operation->addItem(operationText(operation), int(operation));
    m_operation->setCurrentIndex(m_operation->findData(int(m_term.operation)));
}

void ConditionRow::showValueState()
{
    const bool isDate = m_term.valueType == VariableType::Date;
    m_type->setText(isPatternOperation(m_term.operation) ? tr("RegExp") : variableTypeText(m_term.valueType));
    m_value->setEnabled(m_term.valueType != VariableType::Boolean);
    m_value->setPlaceholderText(isDate ? tr("yyyy-mm-dd hh:mm") : QString());
    // The field is marked once a value is there to judge, while error itself reports regardless of
    // that.
    markRefused(*m_value, m_isValueTyped && !error().isEmpty());
}

// The flag goes first because error, called by showValueState, depends on it. The signal goes
// last, so that listeners find the row up to date.
void ConditionRow::noteEdit()
{
    m_isEdited = true;
    showValueState();
    emit changed();
}

ConditionTerm ConditionRow::term() const
{
    // Only the copy loses its value. m_term keeps the text, so it is back in use when the user
    // goes from a truth value to another type.
    ConditionTerm term = m_term;
    if (term.valueType == VariableType::Boolean)
        term.value.clear();
    return term;
}

bool ConditionRow::mindsLetterCase() const
{
    const bool comparesText = operationsFor(m_term.valueType).contains(Op::Contains);
    const std::optional<QString> given = variableArgument(m_term.variable, u"Case"_s);
    // With Case set to lower, the value "pdf" gives false and "Pdf" gives true. An empty value
    // equals itself in either case.
    const bool areAllInOneCase = (given == u"lower"_s && m_term.value == m_term.value.toLower()) ||
                                 (given == u"upper"_s && m_term.value == m_term.value.toUpper());
    return comparesText && !areAllInOneCase;
}

Combination ConditionRow::junction() const
{
    return Combination(m_junction->currentData().toInt());
}

void ConditionRow::setPlace(bool isFirst, bool isOnly)
{
    m_junction->setVisible(!isFirst);
    m_remove->setEnabled(!isOnly);
}

// The checks run from the variable to the value and the first failure is returned. An unknown
// variable in an unedited row returns at once, without any check of its arguments or value.
QString ConditionRow::error() const
{
    const QString name = m_term.variable.name;
    if (!variableDefinition(name))
        return m_isEdited ? tr("There is no variable '%1'. Choose one from the lists.").arg(name) : QString();
    if (const QString error = errorInArguments(m_term.variable); !error.isEmpty())
        return error;
    // The pattern is tested untrimmed, since spaces count in it. Numbers and dates are trimmed
    // below.
    if (const QRegularExpression pattern(m_term.value); isPatternOperation(m_term.operation) && !pattern.isValid())
        return tr("'%1' is not a regular expression: %2").arg(m_term.value, pattern.errorString());
    const QString value = m_term.value.trimmed();
    // Comparing for equality with an empty value asks whether the variable has one. For
    // Job.Priority this passes while the row is unedited. After an edit it falls through to the
    // number check, which refuses the empty text.
    const bool mayBeAbsent = !m_isEdited || !isAlwaysThere(name);
    const bool isEquality = m_term.operation == Op::Equal || m_term.operation == Op::NotEqual;
    if (m_term.value.isEmpty() && isEquality && mayBeAbsent)
        return {};
    if (isNumberType(m_term.valueType) && !isNumberText(value))
        return tr("'%1' must be compared with a number.").arg(name);
    if (m_term.valueType == VariableType::Date && !isDateText(value, m_term.variable))
        return tr("'%1' must be compared with a date, such as 2024-05-31 or 2024-05-31 14:30.").arg(name);
    return {};
}

} // namespace GuiLib
