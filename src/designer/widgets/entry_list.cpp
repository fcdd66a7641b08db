#include "designer/widgets/entry_list.h"

#include "designer/widgets/dialogs.h"
#include "designer/widgets/icons.h"
#include "designer/widgets/tones.h"

#include <QCheckBox>
#include <QComboBox>
#include <QFormLayout>
#include <QHBoxLayout>
#include <QLineEdit>
#include <QListWidget>
#include <QPlainTextEdit>
#include <QPushButton>
#include <QSignalBlocker>

using namespace Qt::StringLiterals;

namespace GuiLib {

namespace {

// A path, typed or chosen.
class FileLine : public QLineEdit
{
public:
    FileLine()
    {
        QAction *choose = addAction(icon(u"folder-open"_s), QLineEdit::TrailingPosition);
        connect(choose, &QAction::triggered, this, &FileLine::chooseFile);
    }

private:
    QFuture<void> chooseFile()
    {
        const auto chosen = co_await choose(Choose::OpenFile, QObject::tr("Choose file"), {}, u"EntryList"_s);
        if (chosen && !chosen->isEmpty())
            setText(chosen->first());
    }
};

void showValue(QWidget *input, const QString &value)
{
    if (auto *line = qobject_cast<QLineEdit *>(input))
        line->setText(value);
    else if (auto *lines = qobject_cast<QPlainTextEdit *>(input))
        lines->setPlainText(value);
    else if (auto *choice = qobject_cast<QComboBox *>(input))
        choice->setCurrentIndex(std::max(0, choice->findData(value)));
    else if (auto *check = qobject_cast<QCheckBox *>(input))
        check->setChecked(value == "Yes"_L1);
    else if (auto *several = qobject_cast<QListWidget *>(input))
        for (int i = 0; i < several->count(); ++i)
            several->item(i)->setCheckState(value.split(u'\n').contains(several->item(i)->text()) ? Qt::Checked : Qt::Unchecked);
}

QString checkedLines(const QListWidget &several)
{
    QStringList lines;
    for (int i = 0; i < several.count(); ++i)
        if (several.item(i)->checkState() == Qt::Checked)
            lines << several.item(i)->text();
    return lines.join(u'\n');
}

} // namespace

EntryList::EntryList(const QList<EntryField> &fields, const QString &newName, QWidget *parent)
    : QWidget(parent), m_fields(fields), m_newName(newName), m_list(new QListWidget), m_form(new QWidget),
      m_lines(new QFormLayout(m_form)), m_remove(new QPushButton(tr("Remove"))), m_up(new QPushButton), m_down(new QPushButton)
{
    auto *addButton = new QPushButton(tr("Add"));
    addButton->setObjectName(u"add"_s);
    m_remove->setObjectName(u"remove"_s);
    m_list->setObjectName(u"entries"_s);
    for (QPushButton *arrow : {m_up, m_down})
        arrow->setFixedWidth(space(8));
    m_up->setIcon(icon(u"chevron-up"_s));
    m_up->setToolTip(tr("Move Up"));
    m_down->setIcon(icon(u"chevron-down"_s));
    m_down->setToolTip(tr("Move Down"));
    for (QPushButton *button : {addButton, m_remove, m_up, m_down})
        button->setAutoDefault(false);
    auto *buttons = new QHBoxLayout;
    buttons->setSpacing(space());
    buttons->addWidget(addButton);
    buttons->addWidget(m_remove);
    buttons->addStretch();
    buttons->addWidget(m_up);
    buttons->addWidget(m_down);
    auto *left = new QVBoxLayout;
    left->setSpacing(space(2));
    left->addWidget(m_list);
    left->addLayout(buttons);
    auto *both = new QHBoxLayout(this);
    both->setContentsMargins(0, 0, 0, 0);
    both->setSpacing(space(4));
    both->addLayout(left, 2);
    both->addWidget(m_form, 3);
    m_lines->setContentsMargins(0, 0, 0, 0);
    m_lines->setRowWrapPolicy(QFormLayout::WrapLongRows);
    m_lines->setFieldGrowthPolicy(QFormLayout::AllNonFixedFieldsGrow);
    for (const EntryField &field : m_fields) {
        QWidget *input = makeInput(field);
        input->setObjectName(field.key);
        m_inputs.insert(field.key, input);
        m_lines->addRow(field.kind == EntryField::Check ? QString() : field.label, input);
    }
    connect(addButton, &QPushButton::clicked, this, &EntryList::add);
    connect(m_remove, &QPushButton::clicked, this, [this] {
        delete m_list->currentItem();
        showCurrent();
        emit changed();
    });
    connect(m_up, &QPushButton::clicked, this, [this] { move(-1); });
    connect(m_down, &QPushButton::clicked, this, [this] { move(1); });
    connect(m_list, &QListWidget::currentRowChanged, this, &EntryList::showCurrent);
    showCurrent();
}

QWidget *EntryList::makeInput(const EntryField &field)
{
    const QString key = field.key;
    switch (field.kind) {
    case EntryField::Lines: {
        auto *lines = new QPlainTextEdit;
        lines->setTabChangesFocus(true);
        lines->setSizeAdjustPolicy(QAbstractScrollArea::AdjustToContents); // a few lines, more where there is room
        connect(lines, &QPlainTextEdit::textChanged, this, [this, key, lines] { change(key, lines->toPlainText()); });
        return lines;
    }
    case EntryField::Choice: {
        auto *choice = new QComboBox;
        for (const QString &value : field.choices) // "enum|Choice": stored and shown
            choice->addItem(value.section(u'|', -1), value.section(u'|', 0, 0));
        connect(choice, &QComboBox::activated, this, [this, key, choice] { change(key, choice->currentData().toString()); });
        return choice;
    }
    case EntryField::Several: {
        auto *several = new QListWidget;
        several->addItems(field.choices);
        several->setHorizontalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
        connect(several, &QListWidget::itemChanged, this, [this, key, several] { change(key, checkedLines(*several)); });
        return several;
    }
    case EntryField::Check: {
        auto *check = new QCheckBox(field.label);
        connect(check, &QCheckBox::clicked, this, [this, key](bool on) { change(key, on ? u"Yes"_s : u"No"_s); });
        return check;
    }
    default: {
        QLineEdit *line = field.kind == EntryField::File ? new FileLine : new QLineEdit;
        if (field.kind == EntryField::Secret)
            line->setEchoMode(QLineEdit::Password);
        connect(line, &QLineEdit::textChanged, this, [this, key](const QString &text) { change(key, text); });
        return line;
    }
    }
}

QList<EntryList::Entry> EntryList::entries() const
{
    QList<Entry> all;
    for (int i = 0; i < m_list->count(); ++i)
        all << m_list->item(i)->data(Qt::UserRole).value<Entry>();
    return all;
}

void EntryList::setEntries(const QList<Entry> &entries)
{
    m_list->clear();
    for (const Entry &entry : entries) {
        auto *row = new QListWidgetItem(entry.value(m_fields.first().key), m_list);
        row->setData(Qt::UserRole, QVariant::fromValue(entry));
    }
    m_list->setCurrentRow(entries.isEmpty() ? -1 : 0);
    showCurrent();
}

EntryList::Entry EntryList::current() const
{
    const QListWidgetItem *row = m_list->currentItem();
    return row ? row->data(Qt::UserRole).value<Entry>() : Entry();
}

QString EntryList::doubledName() const
{
    QStringList names;
    for (const Entry &entry : entries()) {
        const QString name = entry.value(m_fields.first().key);
        if (name.isEmpty() || names.contains(name))
            return name.isNull() ? u""_s : name;
        names << name;
    }
    return {};
}

void EntryList::add()
{
    Entry entry;
    for (const EntryField &field : m_fields)
        entry.insert(field.key, field.initial);
    QStringList taken;
    for (const Entry &other : entries())
        taken << other.value(m_fields.first().key);
    for (int number = 1; !m_newName.isEmpty(); ++number) {
        const QString name = m_newName + u' ' + QString::number(number);
        if (taken.contains(name))
            continue;
        entry.insert(m_fields.first().key, name);
        break;
    }
    auto *row = new QListWidgetItem(entry.value(m_fields.first().key), m_list);
    row->setData(Qt::UserRole, QVariant::fromValue(entry));
    m_list->setCurrentItem(row);
    if (auto *name = qobject_cast<QLineEdit *>(m_inputs.value(m_fields.first().key))) {
        name->setFocus();
        name->selectAll();
    }
    emit changed();
}

void EntryList::move(int by)
{
    const int row = m_list->currentRow();
    QListWidgetItem *item = m_list->takeItem(row);
    m_list->insertItem(row + by, item);
    m_list->setCurrentItem(item);
    emit changed();
}

void EntryList::showCurrent()
{
    const Entry entry = current();
    m_isShowing = true;
    for (auto input = m_inputs.begin(); input != m_inputs.end(); ++input)
        showValue(input.value(), entry.value(input.key()));
    m_isShowing = false;
    m_form->setEnabled(m_list->currentItem());
    showFitting();
    updateButtons();
    emit currentChanged();
}

void EntryList::change(const QString &key, const QString &value)
{
    QListWidgetItem *row = m_list->currentItem();
    if (m_isShowing || !row)
        return;
    Entry entry = row->data(Qt::UserRole).value<Entry>();
    entry.insert(key, value);
    row->setData(Qt::UserRole, QVariant::fromValue(entry));
    if (key == m_fields.first().key)
        row->setText(value);
    showFitting();
    emit changed();
    emit currentChanged();
}

void EntryList::showFitting()
{
    const Entry entry = current();
    for (const EntryField &field : m_fields)
        if (!field.onlyFor.isEmpty())
            m_lines->setRowVisible(m_inputs.value(field.key), field.onlyFor.section(u'=', 1).split(u';').contains(
                                                                  entry.value(field.onlyFor.section(u'=', 0, 0))));
}

void EntryList::updateButtons()
{
    const int row = m_list->currentRow();
    m_remove->setEnabled(row >= 0);
    m_up->setEnabled(row > 0);
    m_down->setEnabled(row >= 0 && row < m_list->count() - 1);
}

} // namespace GuiLib
