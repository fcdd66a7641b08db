/*
 * Lets the user pick a variable by group, fill in its arguments and see its description. The
 * selection in the list of variables decides the name, and the arguments widget holds the values;
 * currentVariable() puts the two together. Choices of the user end in variableChanged(), whereas
 * selectVariable() blocks the signals of both lists, so that an owner can follow its text without
 * setting off a loop.
 */
#include "designer/editors/variables_view.h"

#include "designer/editors/arguments_widget.h"
#include "designer/editors/location_path_dialog.h"
#include "designer/editors/variable_catalogue.h"
#include "designer/widgets/choice_list.h"
#include "designer/widgets/input_fields.h"
#include "designer/widgets/labels.h"
#include "designer/widgets/languages.h"
#include "designer/widgets/tones.h"

#include <QGridLayout>
#include <QKeyEvent>
#include <QLabel>
#include <QListWidget>
#include <QPushButton>
#include <QScrollArea>

using namespace Qt::StringLiterals;
using ZECore::Variable, ZECore::VariableManager;

namespace GuiLib {

SampleValue::SampleValue(const QString &caption, const QString &name) : m_value(new QLabel)
{
    auto *label = new QLabel(caption);
    label->setForegroundRole(QPalette::PlaceholderText);
    m_value->setObjectName(name);
    m_value->setTextFormat(Qt::PlainText);
    m_value->setTextInteractionFlags(Qt::TextSelectableByMouse);
    // With this policy the text has no say in the width. Otherwise a long value would push the
    // layout wider instead of being cut to fit.
    m_value->setSizePolicy(QSizePolicy::Ignored, QSizePolicy::Preferred);
    auto *row = new QHBoxLayout(this);
    row->setContentsMargins(0, 0, 0, 0);
    row->setSpacing(space(2));
    row->addWidget(label);
    row->addWidget(m_value, 1);
    hide();
}

void SampleValue::setValue(const QString &value)
{
    constexpr int mostShown = 500;
    // Cuts first, then marks line ends, so the result can be longer than the limit: "a\nb" grows
    // from 3 to 5 characters. The tooltip gets the full value.
    m_text = value.left(mostShown).replace(u'\n', u" \u00b6 "_s);
    m_value->setToolTip(plainToolTip(value));
    showFitting();
}

void SampleValue::resizeEvent(QResizeEvent *)
{
    showFitting();
}

// Works from m_text and not from the label, whose text may already be cut; so a wider label shows
// more again.
void SampleValue::showFitting()
{
    m_value->setText(m_value->fontMetrics().elidedText(m_text, Qt::ElideRight, m_value->width()));
}

VariablesView::VariablesView(Use use, std::shared_ptr<IPropertyParent> owner)
    : m_use(use), m_owner(std::move(owner)), m_groups(new ChoiceList), m_variables(new ChoiceList),
      m_variablesTitle(headingLabel({}, m_variables)), m_title(headingLabel({})), m_description(new QLabel),
      m_arguments(new ArgumentsWidget), m_sample(new SampleValue(tr("Sample value"), u"variableValue"_s)),
      m_insert(new QPushButton)
{
    m_groups->setObjectName(u"groups"_s);
    m_groups->setFixedWidth(space(28));
    m_groups->addItems(variableGroups());
    m_variables->setObjectName(u"variables"_s);
    m_variables->setFixedWidth(space(42));
    auto *grid = new QGridLayout(this);
    grid->setContentsMargins(0, 0, 0, 0);
    grid->setHorizontalSpacing(space(3));
    grid->setVerticalSpacing(space());
    grid->addWidget(headingLabel(tr("Groups"), m_groups), 0, 0);
    grid->addWidget(m_variablesTitle, 0, 1);
    grid->addWidget(m_title, 0, 2);
    grid->addWidget(m_groups, 1, 0);
    grid->addWidget(m_variables, 1, 1);
    grid->addLayout(makeDetails(), 1, 2);
    grid->setColumnStretch(2, 1);
    // indexOf() gives -1 if there is no such group, and the first row is taken instead. Some group
    // has to be current, as showGroup() reads the current item without a check. The signals are
    // connected further down, hence the direct call.
    m_groups->setCurrentRow(std::max(0, int(variableGroups().indexOf("Job"_L1))));
    showGroup();

    connect(m_groups, &QListWidget::currentRowChanged, this, [this] {
        showGroup();
        // Choosing the first row fires itemSelectionChanged, whose handler emits
        // variableChanged(). The other branch has to emit it itself, because showGroup() is quiet.
        if (m_use == Use::InCondition && m_variables->count() > 0)
            m_variables->setCurrentRow(0);
        else
            emit variableChanged();
    });
    connect(m_variables, &QListWidget::itemSelectionChanged, this, [this] {
        showVariable(defaultVariable(chosenName()));
        emit variableChanged();
    });
    connect(m_variables, &QListWidget::itemActivated, m_insert, &QPushButton::click);
    connect(m_arguments, &ArgumentsWidget::changed, this, &VariablesView::variableChanged);
    connect(m_arguments, &ArgumentsWidget::locationPathWanted, this, &VariablesView::buildLocationPath);
    connect(m_insert, &QPushButton::clicked, this, &VariablesView::insertWanted);
}

QLayout *VariablesView::makeDetails()
{
    m_title->setObjectName(u"variableTitle"_s);
    m_description->setTextFormat(Qt::PlainText);
    m_description->setWordWrap(true);
    m_description->setForegroundRole(QPalette::PlaceholderText);
    auto *scroll = new QScrollArea;
    scroll->setFrameShape(QFrame::NoFrame);
    scroll->setFocusPolicy(Qt::NoFocus);
    scroll->setWidgetResizable(true);
    scroll->setWidget(m_arguments);
    m_insert->setObjectName(u"insert"_s);
    pressOnReturn(*m_insert);
    setUpdating(false);
    auto *foot = new QHBoxLayout;
    foot->addWidget(m_sample, 1);
    foot->addStretch();
    foot->addWidget(m_insert);
    if (m_use == Use::InCondition)
        m_insert->hide();
    auto *column = new QVBoxLayout;
    column->setSpacing(space(2));
    column->addWidget(m_description);
    column->addWidget(scroll, 1);
    column->addLayout(foot);
    return column;
}

// Return in the list inserts the variable; it does not press OK as well.
void VariablesView::keyPressEvent(QKeyEvent *event)
{
    // In a text, Return from an argument field presses the button. From the list it is merely
    // swallowed: the list has already reported the activation, which pressed the button, and a
    // second press would insert twice. In a condition Return goes on to the dialog.
    const bool isReturn = event->key() == Qt::Key_Return || event->key() == Qt::Key_Enter;
    if (!isReturn || m_use == Use::InCondition)
        QWidget::keyPressEvent(event);
    else if (focusWidget() && m_arguments->isAncestorOf(focusWidget()))
        m_insert->click();
}

void VariablesView::showGroup()
{
    const QString group = m_groups->currentItem()->text();
    // clear() could otherwise report a changed selection while the list is half built.
    const QSignalBlocker quiet(m_variables);
    m_variablesTitle->setText(tr("%1 variables").arg(group));
    m_variables->setAccessibleName(m_variablesTitle->text());
    m_variables->clear();
    for (const QString &name : variablesOf(group)) {
        auto *row = new QListWidgetItem(name.section(u'.', 1), m_variables);
        // The row shows the name without its group; the full name is kept here for chosenName()
        // and selectVariable().
        row->setData(Qt::UserRole, name);
    }
    showVariable({});
}

// A name without a definition, such as the empty one from showGroup(), shows the title and
// description of the group and disables the button. The group must already be current.
void VariablesView::showVariable(const Variable &variable)
{
    const QString group = m_groups->currentItem()->text();
    const auto definition = variableDefinition(variable.name);
    m_title->setText(definition ? u"%1 (%2)"_s.arg(definition->name, variableTypeText(definition->type)) : group);
    const QString description =
        definition ? definition->description : VariableManager::instance().getGroupsDescription().value(group);
    m_description->setText(translateWithContext("VariableDescriptions", description));
    m_arguments->setVariable(variable);
    m_insert->setEnabled(definition.has_value());
}

QString VariablesView::chosenName() const
{
    // Asks for the selection and not the current row, since clearSelection() can leave a current
    // row behind. value(0) gives null when nothing is selected.
    const QListWidgetItem *row = m_variables->selectedItems().value(0);
    return row ? row->data(Qt::UserRole).toString() : QString();
}

Variable VariablesView::currentVariable() const
{
    return {chosenName(), m_arguments->arguments()};
}

void VariablesView::selectVariable(const Variable &variable)
{
    const QSignalBlocker quietGroups(m_groups);
    const QSignalBlocker quietVariables(m_variables);
    if (const QString group = groupOf(variable.name); !group.isEmpty() && group != m_groups->currentItem()->text()) {
        m_groups->setCurrentRow(int(variableGroups().indexOf(group)));
        // With the signals blocked, the change of group doesn't fill the list by itself. The
        // blocker inside showGroup() restores the state it found, so the list stays quiet
        // afterwards.
        showGroup();
    }
    m_variables->clearSelection();
    for (int row = 0; row < m_variables->count(); ++row)
        if (m_variables->item(row)->data(Qt::UserRole).toString().compare(variable.name, Qt::CaseInsensitive) == 0)
            m_variables->setCurrentRow(row, QItemSelectionModel::ClearAndSelect);
    // Comes last, because showGroup() has emptied the details.
    showVariable(variable);
}

void VariablesView::setUpdating(bool isUpdating)
{
    m_insert->setText(isUpdating ? tr("Update variable") : tr("Insert variable"));
}

// Opens the dialog with the present arguments and waits for it without blocking. The variable from
// before the dialog is kept in the coroutine and is the base of the new one.
QFuture<void> VariablesView::buildLocationPath()
{
    const Variable before = currentVariable();
    const auto argument = [&before](const QString &name) { return variableArgument(before, name).value_or(QString()); };
    const LocationPath present{argument(u"Dataset"_s), argument(u"Model"_s), argument(u"Path"_s), before.name.section(u'.', 1)};
    Shown<LocationPathDialog> dialog(m_owner, present, window());
    const auto isAccepted = co_await dialog.accepted();
    // Emitted even when the dialog was cancelled, since the sample job may have changed all the
    // same.
    emit sampleJobChosen();
    if (isAccepted != Reply::Yes || !dialog)
        co_return;
    // The other arguments stay, as far as the new type has editors for them.
    const LocationPath built = dialog->location();
    Variable variable{u"Metadata."_s + built.dataType, before.arguments};
    // Each prepend goes to the front, so the order ends as Path, Model, Dataset, then the earlier
    // arguments.
    variable.arguments.prepend({u"Dataset"_s, built.dataset});
    variable.arguments.prepend({u"Model"_s, built.model});
    variable.arguments.prepend({u"Path"_s, built.path});
    selectVariable(variable);
    // selectVariable() is quiet, so the change has to be announced here.
    emit variableChanged();
    if (m_use == Use::InText)
        emit insertWanted();
}

} // namespace GuiLib
