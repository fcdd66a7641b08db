/*
 * Builds an editor for a list of string maps out of a description of its fields. Each row of the
 * tree holds its whole entry as data of column 0, and the column texts are derived from that.
 * Selecting a row fills the inputs through showCurrent(); an edit comes back through change(),
 * which stores it in the row and emits the signals. m_isShowing keeps the two ways apart: while it
 * is set, change() ignores what the inputs report. Both ways end by showing only the lines whose
 * conditions the entry meets.
 */
#include "designer/widgets/entry_list.h"

#include "designer/widgets/entered_text.h"
#include "designer/widgets/icons.h"
#include "designer/widgets/input_fields.h"
#include "designer/widgets/labels.h"
#include "designer/widgets/numbered_name.h"
#include "designer/widgets/tones.h"

#include <QCheckBox>
#include <QComboBox>
#include <QFormLayout>
#include <QHBoxLayout>
#include <QLabel>
#include <QLineEdit>
#include <QListWidget>
#include <QPlainTextEdit>
#include <QPushButton>
#include <QScopedValueRollback>
#include <QTreeWidget>

using namespace Qt::StringLiterals;

namespace GuiLib {

namespace {

// A longer label stands above its field, which would otherwise be left no room.
constexpr int longestLabelBeside = 28;

// The type of the input decides how the value is shown. A button fits no branch and stays as it
// is, and so does a null input, for which each cast gives null. Most of these setters emit the
// same signals as typing does, so callers set m_isShowing first.
void showEntryValue(QWidget *input, const QString &value)
{
    if (auto *line = qobject_cast<QLineEdit *>(input)) {
        line->setText(value);
    } else if (auto *lines = qobject_cast<QPlainTextEdit *>(input)) {
        lines->setPlainText(value);
    } else if (auto *choice = qobject_cast<QComboBox *>(input)) {
        // findData() gives -1 for a value that is not offered, and the box then shows its first
        // choice. The entry keeps its own value.
        choice->setCurrentIndex(std::max(0, choice->findData(value)));
    } else if (auto *check = qobject_cast<QCheckBox *>(input)) {
        check->setChecked(value == "Yes"_L1);
    } else if (auto *note = qobject_cast<QLabel *>(input)) {
        note->setText(value);
    } else if (auto *several = qobject_cast<QListWidget *>(input)) {
        // "A\nC" ticks the items A and C and clears the others. Setting a state also gives each
        // item its check box, which it lacks after addItems().
        const QStringList checked = value.split(u'\n');
        for (int i = 0; i < several->count(); ++i)
            several->item(i)->setCheckState(checked.contains(several->item(i)->text()) ? Qt::Checked : Qt::Unchecked);
    }
}

// The lines come in the order of the list, not in that of the ticking. A stored value that is no
// longer offered gets lost with the next tick.
QString checkedLines(const QListWidget &several)
{
    QStringList lines;
    for (int i = 0; i < several.count(); ++i)
        if (several.item(i)->checkState() == Qt::Checked)
            lines << several.item(i)->text();
    return lines.join(u'\n');
}

void offer(QComboBox &box, const QStringList &choices)
{
    box.clear();
    // "enum\tChoice" gives the text "Choice" and the data "enum". Without a tab both sections are
    // the whole string, so it is shown and stored alike.
    for (const QString &choice : choices)
        box.addItem(choice.section(u'\t', -1), choice.section(u'\t', 0, 0));
}

// "Model=XML;JDF&Active=Yes" asks for Model to be XML or JDF and for Active to be Yes. A key that
// the entry lacks counts as an empty value, which "Model=" would accept. Without conditions the
// result is true.
bool meets(const EntryList::Entry &entry, const QString &conditions)
{
    const QStringList all = conditions.split(u'&', Qt::SkipEmptyParts);
    return std::all_of(all.begin(), all.end(), [&entry](const QString &condition) {
        return condition.section(u'=', 1).split(u';').contains(entry.value(condition.section(u'=', 0, 0)));
    });
}

// A null row gives an empty entry, so callers need not check for a selection first.
EntryList::Entry entryOf(const QTreeWidgetItem *row)
{
    return row ? row->data(0, Qt::UserRole).value<EntryList::Entry>() : EntryList::Entry();
}

} // namespace

// Members are initialised in the order of their declaration: m_list has to stand before
// m_listTitle, and m_form before m_lines, because the later ones are built with the earlier ones.
EntryList::EntryList(const QList<EntryField> &fields, Namer namer, QWidget *parent)
    : QWidget(parent), m_fields(fields), m_namer(std::move(namer)), m_list(new QTreeWidget), m_hint(new QLabel),
      m_listTitle(headingLabel({}, m_list)), m_form(new QWidget), m_lines(new QFormLayout(m_form)),
      m_remove(new QPushButton(tr("Remove"))), m_up(new QPushButton), m_down(new QPushButton)
{
    auto *both = new QHBoxLayout(this);
    both->setContentsMargins(0, 0, 0, 0);
    both->setSpacing(space(4));
    both->addLayout(makeListColumn(), 1);
    both->addWidget(m_form, 2);
    m_lines->setContentsMargins(0, 0, 0, 0);
    m_lines->setFieldGrowthPolicy(QFormLayout::AllNonFixedFieldsGrow);
    for (const EntryField &field : m_fields)
        addLine(field);
    connect(m_list, &QTreeWidget::currentItemChanged, this, &EntryList::showCurrent);
    // Nothing is selected yet, so no signal will come. This call brings the empty form, the hint
    // and the buttons into their first state.
    showCurrent();
}

EntryList::Namer EntryList::numbered(const QString &key, const QString &stem)
{
    return [key, stem](Entry &entry, const QList<Entry> &others) {
        QStringList taken;
        // Names are trimmed, so one that differs only by blanks around it counts as taken.
        for (const Entry &other : others)
            taken << other.value(key).trimmed();
        entry.insert(key, numberedName(stem, taken));
    };
}

QLayout *EntryList::makeListColumn()
{
    QStringList titles;
    for (const EntryField &field : m_fields) {
        // The first field that is no heading gets a column even if it is not listed, since titles
        // is still empty then. After it only isListed counts: a heading, Name, Value (listed) and
        // Remark give the columns Name and Value. m_listedKeys grows in step with titles, and
        // store() relies on that to fill the columns.
        if (field.kind == EntryField::Heading || (!field.isListed && !titles.isEmpty()))
            continue;
        titles << field.label;
        m_listedKeys << field.key;
    }
    m_list->setObjectName(u"entries"_s);
    m_list->setRootIsDecorated(false);
    m_list->setHeaderLabels(titles);
    m_list->setAccessibleName(titles.join(u", "_s));
    m_list->setHeaderHidden(titles.size() == 1);
    m_hint->setText(tr("Press \"Add\" to begin."));
    m_hint->setForegroundRole(QPalette::PlaceholderText);
    // A click on the hint goes through to the list.
    m_hint->setAttribute(Qt::WA_TransparentForMouseEvents);
    (new QVBoxLayout(m_list->viewport()))->addWidget(m_hint, 0, Qt::AlignCenter);
    auto *addButton = new QPushButton(tr("Add"));
    addButton->setObjectName(u"add"_s);
    m_remove->setObjectName(u"remove"_s);
    m_up->setIcon(icon(u"chevron-up"_s));
    m_up->setToolTip(tr("Move Up"));
    m_down->setIcon(icon(u"chevron-down"_s));
    m_down->setToolTip(tr("Move Down"));
    for (QPushButton *arrow : {m_up, m_down}) {
        arrow->setFixedWidth(space(8));
        arrow->setAccessibleName(arrow->toolTip());
    }
    auto *buttons = new QHBoxLayout;
    buttons->setSpacing(space());
    for (QPushButton *button : {addButton, m_remove, m_up, m_down}) {
        // Otherwise Return in a field of a dialog could press one of these.
        button->setAutoDefault(false);
        buttons->addWidget(button);
    }
    buttons->insertStretch(buttons->indexOf(m_up));
    connect(addButton, &QPushButton::clicked, this, &EntryList::add);
    connect(m_remove, &QPushButton::clicked, this, [this] {
        delete m_list->currentItem();
        // The tree may choose its new current row while the old one still counts. Showing again
        // after the deletion sets the hint and the buttons by the final rows.
        showCurrent();
        emit changed();
    });
    connect(m_up, &QPushButton::clicked, this, [this] { move(-1); });
    connect(m_down, &QPushButton::clicked, this, [this] { move(1); });
    auto *column = new QVBoxLayout;
    column->setSpacing(space(2));
    column->addWidget(m_listTitle);
    m_listTitle->hide();
    column->addWidget(m_list);
    column->addLayout(buttons);
    return column;
}

void EntryList::setListTitle(const QString &title)
{
    m_listTitle->setText(title);
    m_listTitle->show();
    // With one column store() joins the listed values: "A" and "5" become "A 5". Rows that exist
    // already keep their texts until they are stored again, so the title belongs before the
    // entries.
    m_list->setColumnCount(1);
    m_list->setHeaderHidden(true);
    m_list->setAccessibleName(title);
}

void EntryList::addLine(const EntryField &field)
{
    if (field.kind == EntryField::Heading) {
        QLabel *heading = headingLabel(field.label);
        heading->setContentsMargins(0, m_lines->rowCount() > 0 ? space(2) : 0, 0, 0);
        m_lines->addRow(heading);
        return;
    }
    QWidget *input = makeInput(field);
    input->setObjectName(field.key);
    input->setToolTip(field.toolTip);
    input->setAccessibleName(field.label);
    m_inputs.insert(field.key, input);
    if (field.kind == EntryField::Check || field.kind == EntryField::Button) {
        // These inputs carry their own text and need no label. Below a row over the full width
        // they take the full width, too; below a labelled one, or as the first row, they stand in
        // the column of the fields.
        const bool followsWideLine = m_lines->itemAt(m_lines->rowCount() - 1, QFormLayout::SpanningRole) != nullptr;
        if (followsWideLine)
            m_lines->addRow(input);
        else
            m_lines->addRow(QString(), input);
        return;
    }
    auto *label = new QLabel(field.label);
    label->setToolTip(field.toolTip);
    // For a label in a row of its own, the buddy is the only link to its input. showFitting()
    // finds it that way.
    label->setBuddy(input);
    if (field.label.size() <= longestLabelBeside) {
        m_lines->addRow(label, input);
        return;
    }
    m_lines->addRow(label);
    m_lines->addRow(input);
}

// Makes the input and connects it to change(), or to pressed() for a button; a note reports
// nothing. The kinds that leave the switch become a QLineEdit, though a heading never gets here,
// as addLine() handles it before.
QWidget *EntryList::makeInput(const EntryField &field)
{
    const QString key = field.key;
    switch (field.kind) {
    case EntryField::Lines: {
        auto *lines = new QPlainTextEdit;
        lines->setTabChangesFocus(true);
        lines->setSizeAdjustPolicy(QAbstractScrollArea::AdjustToContents);
        connect(lines, &QPlainTextEdit::textChanged, this, [this, key, lines] { change(key, enteredText(*lines)); });
        return lines;
    }
    case EntryField::Choice: {
        auto *choice = new QComboBox;
        // Filled before the connection is made, so that the first choice is not reported as an
        // edit.
        offer(*choice, field.choices);
        connect(choice, &QComboBox::currentIndexChanged, this,
                [this, key, choice] { change(key, choice->currentData().toString()); });
        return choice;
    }
    case EntryField::Several: {
        auto *several = new QListWidget;
        several->addItems(field.choices);
        several->setHorizontalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
        connect(several, &QListWidget::itemChanged, this, [this, key, several] { change(key, checkedLines(*several)); });
        // A click on the name ticks it, too. One on the box has done so when the click is told.
        connect(several, &QListWidget::itemPressed, several,
                [several](const QListWidgetItem *item) { several->setProperty("pressed", item->checkState()); });
        connect(several, &QListWidget::itemClicked, several, [several](QListWidgetItem *item) {
            // On the name, the state is the same at press and click, say unticked, and gets turned
            // here. On the box it has changed in between, and turning it again would undo the
            // tick.
            if (several->property("pressed").toInt() == item->checkState())
                item->setCheckState(item->checkState() == Qt::Checked ? Qt::Unchecked : Qt::Checked);
        });
        return several;
    }
    case EntryField::Check: {
        auto *check = new QCheckBox(field.label);
        // clicked() comes from the user alone, not from setChecked().
        connect(check, &QCheckBox::clicked, this, [this, key](bool on) { change(key, on ? u"Yes"_s : u"No"_s); });
        return check;
    }
    case EntryField::Note: {
        auto *note = new QLabel;
        // A value that looks like markup is shown as it is.
        note->setTextFormat(Qt::PlainText);
        note->setWordWrap(true);
        return note;
    }
    case EntryField::Button: {
        auto *button = new QPushButton(field.label);
        pressOnReturn(*button);
        button->setSizePolicy(QSizePolicy::Fixed, QSizePolicy::Fixed);
        connect(button, &QPushButton::clicked, this, [this, key] { emit pressed(key); });
        return button;
    }
    case EntryField::Line:
    case EntryField::Secret:
    case EntryField::Heading:
        break;
    }
    auto *line = new QLineEdit;
    if (field.kind == EntryField::Secret)
        line->setEchoMode(QLineEdit::Password);
    connect(line, &QLineEdit::textChanged, this, [this, key, line] { change(key, enteredText(*line)); });
    return line;
}

QList<EntryList::Entry> EntryList::entries() const
{
    QList<Entry> all;
    for (int i = 0; i < m_list->topLevelItemCount(); ++i)
        all << entryOf(m_list->topLevelItem(i));
    return all;
}

// Does not emit changed(), since loading is no edit. currentChanged() may come more than once.
void EntryList::setEntries(const QList<Entry> &entries)
{
    m_list->clear();
    for (const Entry &entry : entries)
        store(*new QTreeWidgetItem(m_list), entry);
    m_list->setCurrentItem(m_list->topLevelItem(0));
    // Needed when the current item stays null, as with an empty list replaced by an empty one: the
    // tree then sends no signal.
    showCurrent();
}

EntryList::Entry EntryList::current() const
{
    return entryOf(m_list->currentItem());
}

void EntryList::setValue(const QString &key, const QString &value)
{
    {
        // The guard ends with the block, before change() is called, which would return at once
        // otherwise. So the value is stored once and exactly as given, even under a key without an
        // input. Without a selected entry it is shown but not stored.
        const QScopedValueRollback showing(m_isShowing, true);
        showEntryValue(input(key), value);
    }
    change(key, value);
}

void EntryList::setChoices(const QString &key, const QStringList &choices)
{
    // Clearing and filling the box moves its index, and unguarded that would overwrite the stored
    // value with the first choice.
    const QScopedValueRollback showing(m_isShowing, true);
    // The key has to be that of a Choice, because the result of the cast is used unchecked.
    offer(*qobject_cast<QComboBox *>(input(key)), choices);
    showEntryValue(input(key), current().value(key));
}

void EntryList::add()
{
    Entry entry;
    for (const EntryField &field : m_fields)
        if (field.kind != EntryField::Button && field.kind != EntryField::Heading)
            entry.insert(field.key, field.initial);
    // The new row does not exist yet, so the namer gets only the other entries.
    if (m_namer)
        m_namer(entry, entries());
    auto *row = new QTreeWidgetItem(m_list);
    // Stored before it is selected, because selecting makes showCurrent() read the entry from the
    // row.
    store(*row, entry);
    m_list->setCurrentItem(row);
    // The first one to fill in, or the one that the namer has filled.
    const auto empty = std::ranges::find_if(m_listedKeys, [&entry](const QString &key) { return entry.value(key).isEmpty(); });
    if (auto *line = qobject_cast<QLineEdit *>(input(empty == m_listedKeys.end() ? m_listedKeys.last() : *empty))) {
        line->setFocus();
        // Typing replaces the suggested name at once.
        line->selectAll();
    }
    emit changed();
}

void EntryList::move(int by)
{
    const int row = m_list->currentIndex().row();
    QTreeWidgetItem *item = nullptr;
    {
        const QSignalBlocker quiet(m_list); // Its neighbour is the current one for a moment.
        item = m_list->takeTopLevelItem(row);
        // The index counts without the taken row. Moving B down in A, B, C leaves A, C and inserts
        // at 1 + 1, which gives A, C, B. The arrows are disabled at the ends, which keeps the
        // index in range.
        m_list->insertTopLevelItem(row + by, item);
    }
    // Signals are on again, so this one leads to showCurrent(), which sets the arrows for the new
    // position.
    m_list->setCurrentItem(item);
    emit changed();
}

void EntryList::store(QTreeWidgetItem &row, const Entry &entry)
{
    // The whole entry is kept, including values that have no field or column.
    row.setData(0, Qt::UserRole, QVariant::fromValue(entry));
    QStringList values;
    for (const QString &key : m_listedKeys)
        values << entry.value(key);
    if (m_list->columnCount() == 1)
        values = {values.join(u' ')};
    for (int column = 0; column < values.size(); ++column)
        row.setText(column, values[column]);
}

void EntryList::showCurrent()
{
    const Entry entry = current();
    {
        const QScopedValueRollback showing(m_isShowing, true);
        for (const auto &[key, input] : m_inputs.asKeyValueRange())
            showEntryValue(input, entry.value(key));
    }
    // Without a row the inputs can't be used, as change() would have nowhere to store their
    // values.
    m_form->setEnabled(m_list->currentItem());
    showFitting();
    updateButtons();
    emit currentChanged();
}

// Takes what an input reports into the selected row. The value is not compared with the old one,
// so setting the same again emits changed(), too.
void EntryList::change(const QString &key, const QString &value)
{
    QTreeWidgetItem *row = m_list->currentItem();
    if (m_isShowing || !row)
        return;
    Entry entry = entryOf(row);
    entry.insert(key, value);
    // Has to come before the calls below: showFitting() and listeners read the entry back from the
    // row.
    store(*row, entry);
    showFitting();
    emit changed();
    emit currentChanged();
}

// Without a selected entry the form looks as it will for a new one.
void EntryList::showFitting()
{
    Entry entry = current();
    if (!m_list->currentItem())
        for (const EntryField &field : m_fields)
            entry.insert(field.key, field.initial);
    for (const EntryField &field : m_fields) {
        if (field.onlyFor.isEmpty())
            continue;
        const bool fits = meets(entry, field.onlyFor);
        // Hiding a line leaves its value in the entry, and it is there again when the line comes
        // back.
        m_lines->setRowVisible(input(field.key), fits);
        for (QLabel *label : findChildren<QLabel *>()) // a long one has a row of its own
            if (label->buddy() == input(field.key))
                m_lines->setRowVisible(label, fits);
    }
}

void EntryList::updateButtons()
{
    // This is -1 without a current row, which disables all three buttons. A single entry has row 0
    // of 1, so it can be removed but not moved.
    const int row = m_list->currentIndex().row();
    m_hint->setHidden(m_list->topLevelItemCount() > 0);
    setButtonEnabled(*m_remove, row >= 0, *m_list);
    setButtonEnabled(*m_up, row > 0, *m_list);
    setButtonEnabled(*m_down, row >= 0 && row < m_list->topLevelItemCount() - 1, *m_list);
}

} // namespace GuiLib
