/*
 * Edits a name in place on the canvas and hands the result to a callback, once. The key and focus
 * handlers lead to finish(), which empties the member before it calls back, so that a later call
 * does nothing. The text stays centred while it grows.
 */
#include "designer/canvas/name_editor.h"

#include "designer/canvas/flow_item.h"
#include "designer/widgets/entered_text.h"
#include "designer/widgets/tones.h"

#include <QGuiApplication>
#include <QKeyEvent>
#include <QPainter>
#include <QStyleOptionGraphicsItem>
#include <QTextCursor>
#include <QTextDocument>

namespace Pictora {

namespace {

constexpr qreal nameFieldRadius = 4;

} // namespace

NameEditor::NameEditor(const QString &name, const QPointF &middle, std::function<void(const QString *)> done)
    : m_middle(middle), m_done(std::move(done))
{
    setPlainText(name);
    setFont(QGuiApplication::font());
    setDefaultTextColor(GuiLib::tone(GuiLib::Tone::Ink));
    setTextInteractionFlags(Qt::TextEditorInteraction);
    setZValue(NameEditorLayer);
    // With a width of 80, a margin of 4 and the middle at (100, 50) the item lands at (60, 46),
    // and its text begins at y = 50.
    const auto center = [this] { setPos(m_middle - QPointF(boundingRect().width() / 2, document()->documentMargin())); };
    center();
    QObject::connect(document(), &QTextDocument::contentsChanged, this, center);
    QTextCursor all = textCursor();
    all.select(QTextCursor::Document);
    setTextCursor(all);
}

void NameEditor::finish(bool take)
{
    // The callback may take the focus away and so lead here again, or delete the editor, which the
    // local copy outlives.
    const auto done = std::exchange(m_done, {});
    if (!done)
        return;
    // Pasted texts have line ends.
    const QString name = GuiLib::enteredText(*document()).replace(QLatin1Char('\n'), QLatin1Char(' ')).trimmed();
    done(take ? &name : nullptr);
}

void NameEditor::keyPressEvent(QKeyEvent *event)
{
    switch (event->key()) {
    case Qt::Key_Return:
    case Qt::Key_Enter:
        return finish(true);
    case Qt::Key_Escape:
        return finish(false);
    default:
        QGraphicsTextItem::keyPressEvent(event);
    }
}

void NameEditor::focusOutEvent(QFocusEvent *event)
{
    // First, as finish() may delete the editor. A context menu takes the focus as a popup, which
    // does not end the typing.
    QGraphicsTextItem::focusOutEvent(event);
    if (event->reason() != Qt::PopupFocusReason)
        finish(true);
}

void NameEditor::paint(QPainter *painter, const QStyleOptionGraphicsItem *option, QWidget *widget)
{
    painter->setPen(QPen(GuiLib::tone(GuiLib::Tone::SelectionEdge), 1));
    painter->setBrush(GuiLib::tone(GuiLib::Tone::Canvas));
    painter->drawRoundedRect(boundingRect(), nameFieldRadius, nameFieldRadius);
    QStyleOptionGraphicsItem plain(*option);
    // Without these flags the base class does not draw its own dashed frame.
    plain.state &= ~(QStyle::State_Selected | QStyle::State_HasFocus);
    QGraphicsTextItem::paint(painter, &plain, widget);
}

} // namespace Pictora
