#include "designer/properties/property_cell.h"

#include "designer/properties/property_values.h"
#include "designer/widgets/entered_text.h"
#include "designer/widgets/icons.h"
#include "designer/widgets/input_fields.h"
#include "designer/widgets/languages.h"
#include "env/xml_values.h"

#include <QCheckBox>
#include <QComboBox>
#include <QHBoxLayout>
#include <QKeyEvent>
#include <QLineEdit>
#include <QMenu>
#include <QToolButton>
#include <QValidator>

using namespace Qt::StringLiterals;
using ZECore::XMLValues;

namespace GuiLib {

namespace {

// The box in hand stands below those that the other rows paint.
constexpr int marginOfPaintedBoxes = 6;

// "choosefile" made the value; the field offers "choosefile|Images (*.png)".
QString offeredEditor(const IProperty &property)
{
    for (const QString &id : property.editors())
        if (id.section(u'|', 0, 0) == property.editor().section(u'|', 0, 0))
            return id;
    return property.editor();
}

bool isKind(const QString &editor, EditorRow::Kind kind)
{
    const EditorRow *row = editorRow(editor);
    return row && row->kind == kind;
}

// True for a path that was chosen in a dialog.
bool isChosenPath(const QString &editor)
{
    return editor == XMLValues::EDITOR_CHOOSEDIR || isKind(editor, EditorRow::Chooser);
}

// What is typed takes the place of a value such as "Auto-managed", and of a chosen path.
bool takesTyping(const IProperty &property, const QString &editor)
{
    const bool isReplaced = isKind(editor, EditorRow::Fixed) || isChosenPath(editor);
    return editor == XMLValues::EDITOR_INLINE || (isReplaced && property.editors().contains(XMLValues::EDITOR_INLINE));
}

bool opensList(const QKeyEvent &key)
{
    return key.key() == Qt::Key_F4 || (key.key() == Qt::Key_Down && key.modifiers() == Qt::AltModifier);
}

} // namespace

std::optional<Qt::CheckState> switchState(const IProperty &property)
{
    if (!property.isBool() || property.editor() != XMLValues::EDITOR_INLINE)
        return std::nullopt;
    if (property.value().isEmpty())
        return Qt::PartiallyChecked; // several objects differ
    return property.value() == XMLValues::YES ? Qt::Checked : Qt::Unchecked;
}

PropertyCell::PropertyCell(const IProperty &property, QWidget *parent) : QWidget(parent), m_editor(offeredEditor(property))
{
    setObjectName(u"cell_"_s + property.tag());
    setAutoFillBackground(true);
    auto *row = new QHBoxLayout(this);
    row->setContentsMargins(0, 0, 0, 0);
    row->setSpacing(0);
    const bool isInline = m_editor == XMLValues::EDITOR_INLINE;
    if (switchState(property))
        addSwitch();
    else if (isInline && (property.isBool() || property.isEnum()))
        addChoices(property);
    else
        addLine(property);
    focusProxy()->setAccessibleName(translateWithContext("PropertyTagName", property.name()));
    addButton(property);
    showValue(property);
}

void PropertyCell::addLine(const IProperty &property)
{
    const bool isTyped = takesTyping(property, m_editor);
    m_line = new QLineEdit;
    m_line->setFrame(false);
    m_line->setFocusPolicy(Qt::ClickFocus);
    m_line->setReadOnly(!isTyped);
    m_line->installEventFilter(this);
    layout()->addWidget(m_line);
    setFocusProxy(m_line);
    if (!isTyped)
        return;
    if (isKind(m_editor, EditorRow::Fixed))
        m_line->setPlaceholderText(property.displayText());
    if (isSecret(property.tag(), property.type(), property.editorList()))
        m_line->setEchoMode(QLineEdit::Password);
    if (QValidator *validator = property.makeValidator().release()) {
        validator->setParent(this);
        connect(m_line, &QLineEdit::textChanged, this, [this, validator](QString text) {
            int position = 0;
            markRefused(*m_line, validator->validate(text, position) != QValidator::Acceptable);
        });
    }
    whenEdited(*m_line, *this, &PropertyCell::commit);
}

void PropertyCell::addSwitch()
{
    m_switch = new QCheckBox;
    m_switch->setFocusPolicy(Qt::ClickFocus);
    m_switch->installEventFilter(this);
    connect(m_switch, &QCheckBox::clicked, this, [this](bool on) { enterChoice(on ? XMLValues::YES : XMLValues::NO); });
    auto *row = static_cast<QHBoxLayout *>(layout());
    row->addSpacing(marginOfPaintedBoxes);
    row->addWidget(m_switch);
    row->addStretch();
    setFocusProxy(m_switch);
}

void PropertyCell::enterChoice(const QString &value)
{
    emit entered({value, XMLValues::EDITOR_INLINE});
}

void PropertyCell::addChoices(const IProperty &property)
{
    m_choices = new QComboBox;
    m_choices->setFrame(false);
    m_choices->setFocusPolicy(Qt::ClickFocus);
    const bool isTranslated = property.tag() != XMLValues::UP_UI_LANGUAGE;
    for (const QString &choice : property.choices())
        m_choices->addItem(isTranslated ? translateWithContext("PropertyEnums", choice) : choice, choice);
    m_choices->installEventFilter(this);
    connect(m_choices, &QComboBox::activated, this, [this](int index) { enterChoice(m_choices->itemData(index).toString()); });
    layout()->addWidget(m_choices);
    setFocusProxy(m_choices);
}

void PropertyCell::addButton(const IProperty &property)
{
    const QStringList ids = property.editors();
    if (ids.isEmpty() || ids == QStringList(XMLValues::EDITOR_INLINE))
        return;
    m_button = new QToolButton;
    m_button->setAutoRaise(true);
    m_button->setFocusPolicy(Qt::NoFocus);
    m_button->setObjectName(u"editors"_s);
    layout()->addWidget(m_button);
    if (ids.size() == 1) {
        m_button->setIcon(icon(u"more"_s));
        m_button->setToolTip(editorTitle(ids.first(), property.type()));
        connect(m_button, &QToolButton::clicked, this, [this, id = ids.first()] { emit editorChosen(id); });
        return;
    }
    m_button->setIcon(icon(u"chevron-down"_s));
    m_button->setToolTip(tr("Click here to see the list of available editors"));
    auto *menu = new QMenu(this);
    for (const QString &id : ids) {
        QAction *entry = menu->addAction(editorTitle(id, property.type()), this, [this, id] { emit editorChosen(id); });
        entry->setObjectName(id);
        entry->setCheckable(true);
        entry->setChecked(id == m_editor);
        // One click must not lose the folder of an element. It has a new one when that has been typed.
        entry->setEnabled(id != XMLValues::EDITOR_INLINE || m_editor != XMLValues::EDITOR_AUTOMANAGED);
    }
    connect(m_button, &QToolButton::clicked, this, [this, menu] {
        menu->popup(m_button->mapToGlobal(QPoint(m_button->width() - menu->sizeHint().width(), m_button->height())));
    });
}

void PropertyCell::showValue(const IProperty &property)
{
    const bool isTyping = m_line && m_line->isModified() && property.typedValue() == m_value;
    if (isTyping)
        return;
    m_value = property.typedValue();
    if (m_switch) {
        const Qt::CheckState state = switchState(property).value_or(Qt::Unchecked);
        m_switch->setCheckState(state);
        m_switch->setTristate(state == Qt::PartiallyChecked);
        return m_switch->setText(property.displayText());
    }
    if (m_choices)
        return m_choices->setCurrentIndex(m_choices->findData(m_value));
    m_shown = m_line->isReadOnly() ? property.displayText() : m_value;
    if (!m_line->placeholderText().isEmpty())
        m_shown.clear();
    if (m_line->text() == m_shown && !m_line->isUndoAvailable())
        return;
    const int cursor = m_line->hasFocus() ? m_line->cursorPosition() : 0;
    // This clears the line's undo history, so that Undo then reaches the flow.
    m_line->setText(m_shown);
    m_line->setCursorPosition(cursor);
}

bool PropertyCell::commit()
{
    if (!m_line || !m_line->isModified())
        return false;
    m_line->setModified(false);
    if (const QString text = enteredText(*m_line); text != m_shown)
        emit entered({text, XMLValues::EDITOR_INLINE});
    return true;
}

bool PropertyCell::opensEditor() const
{
    return m_line->isReadOnly() || isChosenPath(m_editor);
}

void PropertyCell::runLastEditor()
{
    if (m_switch)
        return; // A click has done it.
    if (m_choices)
        m_choices->showPopup();
    else if (!opensEditor())
        m_line->selectAll();
    else if (const EditorRow *row = editorRow(m_editor); row && row->kind != EditorRow::Fixed)
        emit editorChosen(m_editor);
    else if (m_button)
        m_button->click();
}

void PropertyCell::takeFocus()
{
    setFocus();
    // Selecting backwards leaves the cursor in front, so that a long text shows its beginning.
    if (m_line)
        m_line->setSelection(int(m_line->text().size()), -int(m_line->text().size()));
}

bool PropertyCell::eventFilter(QObject *object, QEvent *event)
{
    switch (event->type()) {
    case QEvent::KeyPress:
        return handleKey(*static_cast<QKeyEvent *>(event));
    case QEvent::ShortcutOverride: {
        // While nothing is typed, Undo and Redo go to the flow.
        const auto *key = static_cast<QKeyEvent *>(event);
        const bool isUndo = key->matches(QKeySequence::Undo);
        const bool isRedo = key->matches(QKeySequence::Redo);
        if (opensList(*key) && (m_choices || m_button)) {
            event->accept(); // The key changes the view elsewhere.
            return true;
        }
        return m_line && ((isUndo && !m_line->isUndoAvailable()) || (isRedo && !m_line->isRedoAvailable()));
    }
    case QEvent::Wheel:
        // The wheel scrolls the rows, and must not change a value that passes under the mouse.
        event->ignore();
        return true;
    case QEvent::MouseButtonDblClick:
        if (!m_line || !opensEditor())
            return false;
        runLastEditor();
        return true;
    default:
        return QWidget::eventFilter(object, event);
    }
}

bool PropertyCell::handleKey(const QKeyEvent &event)
{
    const bool isPlain = !event.modifiers().testAnyFlags(Qt::ControlModifier | Qt::AltModifier);
    if (opensList(event) && !m_choices && m_button) {
        m_button->click();
        return true;
    }
    switch (event.key()) {
    case Qt::Key_Up:
    case Qt::Key_Down:
        if (isPlain)
            emit rowWanted(event.key() == Qt::Key_Up ? -1 : 1);
        return isPlain;
    case Qt::Key_Return:
    case Qt::Key_Enter:
        // The key enters the value, and does not press OK in a dialog around the rows.
        commit();
        if (m_line && m_line->isReadOnly())
            runLastEditor();
        return true;
    case Qt::Key_Escape:
        // The key leaves the cell, and does not close a dialog around the rows.
        if (m_line && !m_line->isReadOnly() && m_line->text() != m_shown) {
            m_line->setText(m_shown);
            parentWidget()->setFocus();
            return true;
        }
        parentWidget()->setFocus();
        emit left();
        return true;
    default:
        break;
    }
    // As in a list of choices, the first letter chooses.
    for (const QString &choice : {XMLValues::YES, XMLValues::NO}) {
        const QString word = translateWithContext("PropertyEnums", choice);
        if (m_switch && !event.text().isEmpty() && word.startsWith(event.text(), Qt::CaseInsensitive)) {
            enterChoice(choice);
            return true;
        }
    }
    return false;
}

} // namespace GuiLib
