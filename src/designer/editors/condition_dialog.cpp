/*
 * Lets the user edit a condition as a column of rows, one term each, with a button per row that
 * marks the selected one. The variables view shows the selected row's variable, and a choice made
 * there is written back to that row. Changes to rows, selection or precedence lead to check(),
 * which refreshes the rows, the notice and the error state; value() turns the rows back into XML.
 * Much of this relies on there being at least one row.
 */
#include "designer/editors/condition_dialog.h"

#include "designer/editors/variable_catalogue.h"
#include "designer/widgets/icons.h"
#include "designer/widgets/labels.h"
#include "designer/widgets/tones.h"

#include <QButtonGroup>
#include <QLabel>
#include <QLineEdit>
#include <QPushButton>
#include <QRadioButton>
#include <QScrollArea>
#include <QScrollBar>
#include <QVBoxLayout>

using namespace Qt::StringLiterals;
using ZECore::Combination, ZECore::Condition, ZECore::ConditionTerm, ZECore::Variable, ZECore::VariableManager;

namespace GuiLib {

namespace {

ConditionTerm newTerm()
{
    return {.variable = defaultVariable(u"Job.Name"_s), .operation = ZECore::VariableOperation::Equal};
}

Condition storedOrNew(const QString &xml)
{
    Condition condition;
    // A junction stands between two neighbouring terms, so three terms need two. Sizes are signed:
    // a condition without terms would need -1 junctions and is refused, so the result has at least
    // one term.
    if (VariableManager::getConditionFromXML(xml, condition) && condition.combinations.size() == condition.terms.size() - 1)
        return condition;
    condition = {};
    condition.terms << newTerm();
    condition.precedence = Combination::Or;
    return condition;
}

} // namespace

VariablesConditionDialog::VariablesConditionDialog(const EditorRequest &request)
    : VariablesDialog(request, VariablesView::Use::InCondition, {space(225), space(174)}), m_scroll(new QScrollArea),
      m_rowsLayout(new QVBoxLayout), m_add(new QPushButton(icon(u"add"_s), tr("Add"))), m_selectors(new QButtonGroup(this)),
      m_precedence(new QButtonGroup(this))
{
    auto *page = new QWidget;
    page->setLayout(m_rowsLayout);
    m_rowsLayout->setContentsMargins(0, 0, 0, 0);
    m_rowsLayout->setSpacing(space());
    m_rowsLayout->addStretch();
    m_scroll->setFrameShape(QFrame::NoFrame);
    m_scroll->setFocusPolicy(Qt::NoFocus);
    m_scroll->setWidgetResizable(true);
    m_scroll->setWidget(page);
    m_scroll->setMinimumHeight(space(24));
    m_add->setObjectName(u"add"_s);
    m_add->setAutoDefault(false);
    m_precedenceSection = makePrecedenceSection();
    auto *foot = new QHBoxLayout;
    foot->addWidget(m_add);
    foot->addStretch();
    foot->addWidget(m_precedenceSection);
    content()->addWidget(headingLabel(tr("Condition")));
    content()->addWidget(m_scroll, 1);
    content()->addLayout(foot);

    const Condition condition = storedOrNew(request.value);
    // Junction i - 1 precedes term i: with terms A, B, C and junctions Or, And, row B gets Or and
    // row C gets And. For the first row value(-1) falls back to And, which value() of the dialog
    // leaves out.
    for (qsizetype i = 0; i < condition.terms.size(); ++i)
        addRow(condition.terms[i], condition.combinations.value(i - 1, Combination::And));
    m_precedence->button(int(condition.precedence))->setChecked(true);
    finishLayout();

    connect(m_add, &QPushButton::clicked, this, &VariablesConditionDialog::addNewRow);
    connect(m_precedence, &QButtonGroup::idClicked, this, &VariablesConditionDialog::check);
    // A change of selection toggles two buttons; only the one that goes on matters.
    connect(m_selectors, &QButtonGroup::buttonToggled, this, [this](QAbstractButton *, bool isChecked) {
        if (isChecked)
            showSelectedVariable();
    });
    connect(&variables(), &VariablesView::variableChanged, this, [this] {
        if (const Variable chosen = variables().currentVariable(); !chosen.name.isEmpty())
            selectedRow()->setVariable(chosen);
    });
    // Must follow the connections, because checking this button is what fills the variables view
    // and runs check() for the stored condition.
    m_rows.first()->selector()->setChecked(true);
    m_rows.first()->findChild<QLineEdit *>()->setFocus();
}

QWidget *VariablesConditionDialog::makePrecedenceSection()
{
    // The ids are the Combination values, so that value() can cast checkedId() straight back.
    m_precedence->addButton(new QRadioButton(tr("OR then AND   (A OR B) AND C")), int(Combination::Or));
    m_precedence->addButton(new QRadioButton(tr("AND then OR   A OR (B AND C)")), int(Combination::And));
    auto *section = new QWidget;
    section->setObjectName(u"precedence"_s);
    auto *row = new QHBoxLayout(section);
    row->setContentsMargins(0, 0, 0, 0);
    row->setSpacing(space(4));
    row->addWidget(new QLabel(tr("Operator precedence:")));
    for (QAbstractButton *button : m_precedence->buttons())
        row->addWidget(button);
    return section;
}

ConditionRow *VariablesConditionDialog::addRow(const ConditionTerm &term, Combination junction)
{
    auto *row = new ConditionRow(term, junction);
    // The number of rows before this one is appended is the index just above the stretch.
    m_rowsLayout->insertWidget(int(m_rows.size()), row);
    m_rows << row;
    m_selectors->addButton(row->selector());

    // New widgets join the tab order at its end; the row belongs before the button that has added it.
    QWidget *previous = m_add->previousInFocusChain();
    while (!(previous->focusPolicy() & Qt::TabFocus))
        previous = previous->previousInFocusChain();
    // exchange() hands over the previous cell and remembers this one, so the cells are chained one
    // behind the other.
    for (QWidget *cell : row->findChildren<QWidget *>(Qt::FindDirectChildrenOnly))
        if (cell->focusPolicy() & Qt::TabFocus)
            setTabOrder(std::exchange(previous, cell), cell);

    connect(row, &ConditionRow::changed, this, &VariablesConditionDialog::check);
    connect(row, &ConditionRow::variableChosen, this, [this, row] {
        // When the row is selected already, this toggles nothing, hence the explicit call after
        // it.
        row->selector()->setChecked(true);
        showSelectedVariable();
    });
    connect(row, &ConditionRow::removeWanted, this, [this, row] { removeRow(row); });
    return row;
}

void VariablesConditionDialog::addNewRow()
{
    ConditionRow *row = addRow(newTerm(), Combination::And);
    row->selector()->setChecked(true);
    row->findChild<QLineEdit *>()->setFocus();
    QScrollBar *bar = m_scroll->verticalScrollBar();
    // The scroll range grows only once the layout has taken in the new row; setting the value at
    // once would stop at the old end. With the row as context, the connection ends when the row is
    // deleted.
    connect(bar, &QScrollBar::rangeChanged, row, [bar] { bar->setValue(bar->maximum()); }, Qt::SingleShotConnection);
}

// Needs a second row, since the first of those left is taken right after the removal. That one is
// selected while the old button is still in the exclusive group, so that the group unchecks the
// old one. The row is deleted later because its own signal leads here.
void VariablesConditionDialog::removeRow(ConditionRow *row)
{
    m_rows.removeOne(row);
    m_rows.first()->selector()->setChecked(true);
    m_selectors->removeButton(row->selector());
    row->hide();
    row->deleteLater();
    // If the first row was selected already, nothing has toggled, yet the places of the rows may
    // have changed.
    check();
}

ConditionRow *VariablesConditionDialog::selectedRow() const
{
    const auto isSelected = [](const ConditionRow *row) { return row->selector()->isChecked(); };
    const auto selected = std::find_if(m_rows.begin(), m_rows.end(), isSelected);
    return selected == m_rows.end() ? m_rows.first() : *selected;
}

void VariablesConditionDialog::showSelectedVariable()
{
    variables().selectVariable(selectedRow()->term().variable);
    check();
}

void VariablesConditionDialog::check()
{
    QString error;
    Fault fault = Fault::Wrong;
    QSet<Combination> junctions;
    QList<Variable> used;
    for (ConditionRow *row : std::as_const(m_rows)) {
        row->setPlace(row == m_rows.first(), m_rows.size() == 1);
        if (row != m_rows.first())
            junctions << row->junction();
        // The first row with an error supplies both the text and the fault; later rows are not
        // asked for theirs.
        if (error.isEmpty()) {
            error = row->error();
            fault = row->isTyped() ? Fault::Wrong : Fault::Missing;
        }
        used << row->term().variable;
    }
    // Rows that are fine one by one are still tested together: their XML must read back as a
    // condition.
    if (Condition stored; error.isEmpty() && !VariableManager::getConditionFromXML(value(), stored))
        error = tr("Condition is not valid");
    // Precedence matters only when both junctions occur: A OR B OR C hides the choice, A OR B AND
    // C shows it.
    m_precedenceSection->setVisible(junctions.size() > 1);
    const bool mindsCase = std::ranges::any_of(m_rows, [](const ConditionRow *row) { return row->mindsLetterCase(); });
    setNotice(mindsCase ? tr("\"PDF\" is not equal to \"pdf\". To accept both, set Case to \"lower\" and enter \"pdf\".")
                        : QString());
    showState(error, used, fault);
}

QString VariablesConditionDialog::value() const
{
    Condition condition;
    condition.precedence = Combination(m_precedence->checkedId());
    for (const ConditionRow *row : m_rows) {
        // A junction goes before each term but the first, which gives the one fewer that
        // storedOrNew() demands on reading.
        if (!condition.terms.isEmpty())
            condition.combinations << row->junction();
        condition.terms << row->term();
    }
    return VariableManager::getXMLfromCondition(condition);
}

} // namespace GuiLib
