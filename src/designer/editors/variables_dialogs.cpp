/*
 * Offers the variables by group in a searchable tree, and two dialogs: one edits a text in which
 * variables stand, the other a condition made of rows. The tree hands a variable over as ready
 * text, which the text dialog puts in at the cursor. In both dialogs a change of the input runs
 * check(), which sets the error and feeds the sample from value(), so value() has to fit the input
 * at that moment and not just when the dialog closes.
 */
#include "designer/editors/variables_dialogs.h"

#include "designer/editors/condition_row.h"
#include "designer/editors/sample_value.h"
#include "designer/widgets/search_field.h"

#include <QComboBox>
#include <QKeyEvent>
#include <QPlainTextEdit>
#include <QPushButton>
#include <QScrollArea>
#include <QTreeWidget>
#include <QVBoxLayout>

using namespace Qt::StringLiterals;
using ZECore::Condition, ZECore::Variable, ZECore::VariableDefinition, ZECore::VariableError, ZECore::VariableManager;

namespace GuiLib {

VariablesView::VariablesView(QWidget *parent) : QWidget(parent), m_tree(new QTreeWidget)
{
    auto *search = new SearchWidgetBase(tr("Search variables"));
    m_tree->setObjectName(u"variables"_s);
    m_tree->setHeaderLabels({tr("Variable"), tr("Description")});
    m_tree->setColumnWidth(0, 220);
    auto *column = new QVBoxLayout(this);
    column->setContentsMargins(0, 0, 0, 0);
    column->addWidget(search);
    column->addWidget(m_tree, 1);
    connect(search, &SearchWidgetBase::search, this, &VariablesView::showVariables);
    connect(m_tree, &QTreeWidget::itemActivated, this, [this](const QTreeWidgetItem *item) {
        // Group rows carry no data under this role, so activating one emits nothing.
        if (const QString variable = item->data(0, Qt::UserRole).toString(); !variable.isEmpty())
            emit chosen(variable);
    });
    showVariables({});
}

// Return takes a variable; it doesn't press OK as well.
void VariablesView::keyPressEvent(QKeyEvent *event)
{
    // A key event counts as accepted unless the base class ignores it. Leaving out the base call
    // stops Return here, before it travels up to the dialog.
    if (event->key() != Qt::Key_Return && event->key() != Qt::Key_Enter)
        QWidget::keyPressEvent(event);
}

void VariablesView::showVariables(const QStringList &terms)
{
    m_tree->clear();
    QMap<QString, QTreeWidgetItem *> groups;
    for (const VariableDefinition &definition : VariableManager::instance().getVariables()) {
        const auto isFound = [&definition](const QString &term) {
            return (definition.name + u' ' + definition.description).contains(term, Qt::CaseInsensitive);
        };
        // One matching term is enough to keep a definition; without terms the whole list stays.
        if (!terms.isEmpty() && std::none_of(terms.begin(), terms.end(), isFound))
            continue;
        // The reference points into the map: the first variable of a group finds null here, and
        // the new item is stored through it. "Job.Name" gives the group "Job" and below it the row
        // "Name".
        QTreeWidgetItem *&group = groups[definition.name.section(u'.', 0, 0)];
        if (!group)
            group = new QTreeWidgetItem(m_tree, {definition.name.section(u'.', 0, 0)});
        Variable variable{definition.name, {}};
        for (const QString &argument : definition.requiredArguments)
            variable.arguments.append({argument, {}});
        auto *row = new QTreeWidgetItem(group, {definition.name.section(u'.', 1), definition.description});
        row->setData(0, Qt::UserRole, VariableManager::formatVariable(variable));
        row->setToolTip(1, definition.description);
        group->setExpanded(!terms.isEmpty());
    }
    // Looks at the full list, not at the rows found, so the column doesn't come and go during a
    // search.
    const QList<VariableDefinition> all = VariableManager::instance().getVariables();
    const auto isDescribed = [](const VariableDefinition &definition) { return !definition.description.isEmpty(); };
    m_tree->setColumnHidden(1, std::none_of(all.begin(), all.end(), isDescribed));
}

VariablesTextDialog::VariablesTextDialog(const EditorRequest &request)
    : ValueDialog(request, {620, 520}), m_name(request.name), m_isOneLine(request.editorId == "sltextwithvar"_L1),
      m_text(new QPlainTextEdit), m_sample(new SampleValue(request.owner, request.tag, false))
{
    m_text->setObjectName(u"text"_s);
    m_text->setPlainText(plainText(request));
    m_text->setTabChangesFocus(true);
    if (m_isOneLine)
        m_text->setFixedHeight(m_text->fontMetrics().height() * 3);
    auto *variables = new VariablesView;
    content()->addWidget(variables, 1);
    content()->addWidget(m_text, m_isOneLine ? 0 : 1);
    content()->addWidget(m_sample);
    connect(variables, &VariablesView::chosen, this, [this](const QString &variable) {
        m_text->insertPlainText(variable);
        m_text->setFocus();
    });
    connect(m_text, &QPlainTextEdit::textChanged, this, &VariablesTextDialog::check);
    // The text was set before the connection was made, so the first check has to be called by
    // hand.
    check();
    m_text->setFocus();
}

// Reports one problem at a time: an error of the validation comes before an unknown variable. The
// sample follows the text even when there is an error.
void VariablesTextDialog::check()
{
    m_sample->setText(value());
    Variable atCursor;
    QList<VariableError> errors;
    QList<Variable> all, unknown;
    int start = 0, end = 0;
    const bool isValid = VariableManager::instance().validateTextProperty(value(), 0, atCursor, errors, start, end, all);
    if (!isValid && !errors.isEmpty())
        return setError(VariableManager::formatVariableError(errors.first(), m_name));
    if (VariableManager::instance().checkForUnknownVariables(all, &unknown) && !unknown.isEmpty())
        return setError(tr("Unknown variable: %1").arg(unknown.first().name));
    setError({});
}

QString VariablesTextDialog::value() const
{
    const QString text = m_text->toPlainText();
    // Each line end becomes one space. replace() changes the string it is called on, hence the
    // copy.
    return m_isOneLine ? QString(text).replace(u'\n', u' ') : text;
}

VariablesConditionDialog::VariablesConditionDialog(const EditorRequest &request)
    : ValueDialog(request, {720, 320}), m_rows(new QVBoxLayout), m_precedence(new QComboBox),
      m_sample(new SampleValue(request.owner, request.tag, true))
{
    m_precedence->addItem(tr("AND then OR"), 0);
    m_precedence->addItem(tr("OR then AND"), 1);
    auto *add = new QPushButton(tr("Add"));
    add->setObjectName(u"add"_s);
    // In a dialog a push button is auto-default from the start and could take Return.
    add->setAutoDefault(false);
    auto *inner = new QWidget;
    auto *column = new QVBoxLayout(inner);
    column->setContentsMargins(0, 0, 0, 0);
    column->addLayout(m_rows);
    column->addWidget(add, 0, Qt::AlignLeft);
    column->addStretch();
    auto *scroll = new QScrollArea;
    scroll->setFrameShape(QFrame::NoFrame);
    scroll->setWidgetResizable(true);
    scroll->setWidget(inner);
    content()->addWidget(scroll, 1);
    content()->addWidget(m_precedence, 0, Qt::AlignLeft);
    content()->addWidget(m_sample);

    Condition condition;
    if (!VariableManager::getConditionFromXML(request.value, condition) || condition.terms.isEmpty())
        condition.terms = {{}};
    // There is one combination fewer than there are terms, and the one at i - 1 joins term i to
    // the term before it. With combinations 0 and 1, the second row gets 0 and the third gets 1. A
    // missing one counts as 0.
    for (qsizetype i = 0; i < condition.terms.size(); ++i)
        this->add(condition.terms[i], i ? condition.combinations.value(i - 1) : 0);
    m_precedence->setCurrentIndex(m_precedence->findData(condition.precedence));
    connect(add, &QPushButton::clicked, this, [this] { this->add({}, 0); });
}

// Appends to the list and the layout together, so m_terms keeps the order on the screen, on which
// check() and value() rely.
void VariablesConditionDialog::add(const ZECore::ConditionTerm &term, int combination)
{
    auto *row = new ConditionRow(term, combination);
    m_terms << row;
    m_rows->addWidget(row);
    connect(row, &ConditionRow::changed, this, &VariablesConditionDialog::check);
    connect(row, &ConditionRow::removed, this, [this, row] {
        // The row leaves the list before check() runs, or it would still count. It is deleted
        // later because it is the sender of the signal being handled.
        m_terms.removeOne(row);
        row->deleteLater();
        check();
    });
    check();
}

void VariablesConditionDialog::check()
{
    QString error;
    QList<int> combinations;
    for (qsizetype i = 0; i < m_terms.size(); ++i) {
        // Set anew on each run, since removing the first row makes the next one first. The
        // combination of a first row is left out.
        m_terms[i]->setFirst(i == 0);
        if (i > 0)
            combinations << m_terms[i]->combination();
        if (error.isEmpty())
            error = m_terms[i]->error();
    }
    // The precedence matters only when both kinds of combination occur: 0 and 1 show the choice, 0
    // and 0 hide it.
    m_precedence->setVisible(combinations.contains(0) && combinations.contains(1));
    setError(error);
    if (error.isEmpty())
        m_sample->setText(value());
}

// Without rows the value is an empty text. A combination is added only when a term already stands
// before it, which keeps that list one shorter than the terms.
QString VariablesConditionDialog::value() const
{
    if (m_terms.isEmpty())
        return {};
    Condition condition;
    condition.precedence = m_precedence->currentData().toInt();
    for (const ConditionRow *row : m_terms) {
        if (!condition.terms.isEmpty())
            condition.combinations << row->combination();
        condition.terms << row->term();
    }
    return VariableManager::getXMLfromCondition(condition);
}

} // namespace GuiLib
