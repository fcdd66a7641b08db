#include "designer/properties/property_cell.h"

#include "designer/properties/property_values.h"
#include "designer/widgets/icons.h"
#include "designer/widgets/languages.h"
#include "designer/widgets/tones.h"
#include "env/xml_values.h"

#include <QComboBox>
#include <QHBoxLayout>
#include <QKeyEvent>
#include <QLineEdit>
#include <QMenu>
#include <QToolButton>
#include <QValidator>

using namespace Qt::StringLiterals;

namespace GuiLib {

PropertyCell::PropertyCell(const IProperty &property, QWidget *parent) : QWidget(parent), m_editor(property.editor())
{
    setObjectName(u"cell_"_s + property.tag());
    setAutoFillBackground(true);
    auto *row = new QHBoxLayout(this);
    row->setContentsMargins(0, 0, 0, 0);
    row->setSpacing(0);
    const bool isInline = m_editor == "inline"_L1;
    if (isInline && (property.isBool() || property.isEnum()))
        addChoices(property);
    else
        addLine(property, isInline);
    addButton(property);
    showValue(property);
}

void PropertyCell::addLine(const IProperty &property, bool isInline)
{
    m_line = new QLineEdit;
    m_line->setFrame(false);
    m_line->setReadOnly(!isInline);
    m_line->installEventFilter(this);
    layout()->addWidget(m_line);
    setFocusProxy(m_line);
    if (!isInline)
        return;
    if (isSecret(property.tag(), property.type(), property.editorList()))
        m_line->setEchoMode(QLineEdit::Password);
    if (QValidator *validator = property.validator()) {
        connect(m_line, &QLineEdit::textChanged, this, [this, validator](QString text) {
            int position = 0;
            const bool isWrong = validator->validate(text, position) != QValidator::Acceptable;
            QPalette colours;
            if (isWrong)
                colours.setColor(QPalette::Base, tone(Tone::RefusedInput));
            m_line->setPalette(colours);
        });
    }
    connect(m_line, &QLineEdit::editingFinished, this, &PropertyCell::commit);
}

void PropertyCell::addChoices(const IProperty &property)
{
    m_choices = new QComboBox;
    m_choices->setFrame(false);
    const bool isTranslated = property.tag() != ZECore::XMLValues::UP_UI_LANGUAGE;
    for (const QString &choice : property.choices())
        m_choices->addItem(isTranslated ? translateWithContext("PropertyEnums", choice) : choice, choice);
    connect(m_choices, &QComboBox::activated, this, [this](int index) {
        m_value = m_choices->itemData(index).toString();
        emit entered({m_value, u"inline"_s, {}});
    });
    layout()->addWidget(m_choices);
    setFocusProxy(m_choices);
}

void PropertyCell::addButton(const IProperty &property)
{
    const QStringList ids = property.editors();
    if (ids.size() < 2 && ids.value(0) == "inline"_L1)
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
    }
    connect(m_button, &QToolButton::clicked, this, [this, menu] {
        menu->popup(m_button->mapToGlobal(QPoint(m_button->width() - menu->sizeHint().width(), m_button->height())));
    });
}

void PropertyCell::showValue(const IProperty &property)
{
    m_value = property.value();
    if (m_choices)
        m_choices->setCurrentIndex(m_choices->findData(m_value));
    else if (m_line->isReadOnly())
        m_line->setText(property.displayText());
    else if (m_line->text() != m_value)
        m_line->setText(m_value);
    if (m_line)
        m_line->setCursorPosition(0);
}

void PropertyCell::commit()
{
    if (m_line && !m_line->isReadOnly() && m_line->text() != m_value) {
        m_value = m_line->text();
        emit entered({m_value, u"inline"_s, {}});
    }
}

void PropertyCell::runLastEditor()
{
    if (m_choices)
        m_choices->showPopup();
    else if (!m_line->isReadOnly())
        m_line->selectAll();
    else if (const EditorRow *row = editorRow(m_editor); row && row->kind != EditorRow::Fixed)
        emit editorChosen(m_editor);
    else if (m_button)
        m_button->click();
}

bool PropertyCell::eventFilter(QObject *object, QEvent *event)
{
    if (event->type() == QEvent::MouseButtonDblClick && m_line->isReadOnly())
        return runLastEditor(), true;
    if (event->type() != QEvent::KeyPress)
        return QWidget::eventFilter(object, event);
    switch (static_cast<QKeyEvent *>(event)->key()) {
    case Qt::Key_Up:
        emit rowWanted(-1);
        return true;
    case Qt::Key_Down:
        emit rowWanted(1);
        return true;
    case Qt::Key_Escape:
        if (!m_line->isReadOnly())
            m_line->setText(m_value);
        return true;
    default:
        return false;
    }
}

} // namespace GuiLib
