#pragma once

#include <QLineEdit>

#include <functional>

class QLabel;
class QPushButton;

namespace GuiLib {

// Shows a text from its beginning on, however long it is. Where somebody is in the field, the cursor stays behind the text.
void showText(QLineEdit &field, const QString &text);

// Gives an input the ground colour of a refused value, or takes it away again.
void markRefused(QWidget &input, bool isRefused);

// Does so and says in the label beside the input why. Without a reason the input is accepted.
void showRefusal(QWidget &input, QLabel &label, const QString &reason);

// Switches a button on or off that works on a view, such as a list. When it goes off under the user's key, the keyboard goes to
// the view. Qt would give it to the next field, and the same key pressed once more would change that.
void setButtonEnabled(QWidget &button, bool isEnabled, QWidget &view);

// Does so when Return is pressed in the widget. The key then doesn't press the dialog's default button as well.
void onReturn(QWidget &widget, const std::function<void()> &act);

// Lets Return press the button that has the keyboard, though it never looks like the default one.
void pressOnReturn(QPushButton &button);

// Calls `then` when the user leaves the field or presses Return. A field that has the focus also signals that while its parents
// are destroyed; the owner is only a QWidget by then, and hears nothing.
template<class Owner, class Then>
void whenEdited(const QLineEdit &field, Owner &owner, Then then)
{
    QObject *const anyOwner = &owner;
    QObject::connect(&field, &QLineEdit::editingFinished, anyOwner, [anyOwner, then] {
        if (Owner *whole = qobject_cast<Owner *>(anyOwner))
            std::invoke(then, whole);
    });
}

} // namespace GuiLib
