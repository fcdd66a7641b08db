/*
 * Small helpers for dialogs that set the text, colours, focus and keys of input widgets.
 * showRefusal() builds on markRefused(), and pressOnReturn() on onReturn().
 */
#include "designer/widgets/input_fields.h"

#include "designer/widgets/tones.h"

#include <QLabel>
#include <QPushButton>
#include <QShortcut>

void GuiLib::showText(QLineEdit &field, const QString &text)
{
    field.setText(text);
    if (!field.hasFocus())
        field.home(false);
}

void GuiLib::markRefused(QWidget &input, bool isRefused)
{
    // A palette with no colour set takes back an earlier mark, and the input inherits its colours
    // again.
    QPalette colours;
    if (isRefused)
        colours.setColor(QPalette::Base, tone(Tone::RefusedInput));
    input.setPalette(colours);
}

void GuiLib::setButtonEnabled(QWidget &button, bool isEnabled, QWidget &view)
{
    const bool isInHand = button.window()->focusWidget() == &button; // also behind a question that is just being closed
    // Has to come before the button is disabled, as Qt moves the focus on at that moment.
    if (!isEnabled && isInHand)
        view.setFocus();
    button.setEnabled(isEnabled);
}

void GuiLib::showRefusal(QWidget &input, QLabel &label, const QString &reason)
{
    markRefused(input, !reason.isEmpty());
    QPalette colours;
    colours.setColor(QPalette::WindowText, tone(Tone::Problem));
    label.setPalette(colours);
    label.setText(reason);
}

void GuiLib::onReturn(QWidget &widget, const std::function<void()> &act)
{
    // Enter is the key on the number pad. Call this once for a widget: a second pair of shortcuts
    // would make the keys ambiguous, and neither action would run.
    for (const Qt::Key key : {Qt::Key_Return, Qt::Key_Enter})
        new QShortcut(QKeySequence(key), &widget, &widget, act, Qt::WidgetShortcut);
}

void GuiLib::pressOnReturn(QPushButton &button)
{
    button.setAutoDefault(false);
    onReturn(button, [&button] { button.click(); });
}
