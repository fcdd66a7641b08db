#pragma once

#include "designer/widgets/await.h"

#include <QDialog>
#include <QMessageBox>
#include <QPointer>
#include <QStringList>

class QDialogButtonBox;
class QLabel;
class QVBoxLayout;

namespace GuiLib {

// The parent of every dialog. Null in small tests.
QWidget *mainWindow();

void setMainWindow(QWidget *window);

// The parent for a message or a chooser: the dialog that the user works in, else the main window.
QWidget *frontWindow();

// Makes a plain-text message box without buttons on the front window. It deletes itself when it is closed.
QMessageBox *messageBox(QMessageBox::Icon icon, const QString &title, const QString &text);

// The frame of all our dialogs: help text, content, error line, OK and Cancel. Nobody calls exec(): Shown::accepted answers.
class DialogFrame : public QDialog
{
    Q_OBJECT

public:
    DialogFrame(const QString &title, const QString &help, QWidget *parent = mainWindow());

    QVBoxLayout *content();
    QDialogButtonBox *buttons();

    enum class Fault {
        Wrong,
        // Nobody has entered it yet, which is told calmly.
        Missing,
    };
    // OK is disabled while there is an error. The line keeps its place from the first call on, even without an error, so that
    // nothing moves under the mouse: a dialog that checks what is entered calls this before it is shown.
    void setError(const QString &error, Fault fault = Fault::Wrong);

    // Shows in the error line why the last OK has failed. OK stays enabled for another try, and setError() replaces the text.
    void showRefusal(const QString &reason);

    // Shows a remark beside the buttons. An empty one removes it.
    void setNotice(const QString &notice);

    // Keeps size and position under "<key>_Size" and "<key>_Pos". The position is used only while it is on a screen.
    void rememberAs(const QString &settingsKey);

protected:
    void showEvent(QShowEvent *event) override;
    void hideEvent(QHideEvent *event) override;

private:
    void growTo(int least);
    void letContentScroll();

    QVBoxLayout *m_content;
    QLabel *m_error;
    QLabel *m_noticeIcon;
    QLabel *m_notice;
    QDialogButtonBox *m_buttons;
    QString m_settingsKey;
};

// Opens the dialog, window-modal.
QFuture<bool> accepted(QDialog *dialog);

// A dialog held by a waiting function; it goes with the function or with its parent.
template<class D>
class Shown
{
public:
    template<class... A>
    explicit Shown(A &&...arguments) : m_dialog(new D(std::forward<A>(arguments)...))
    {
    }
    Shown(const Shown &) = delete;
    ~Shown() { delete m_dialog.data(); }

    D *operator->() const { return m_dialog; }
    explicit operator bool() const { return !m_dialog.isNull(); }

    QFuture<bool> accepted() { return GuiLib::accepted(m_dialog); }

private:
    QPointer<D> m_dialog;
};

struct Question
{
    QString title;
    QString text;

    // Escape presses the last one.
    QStringList buttons;

    // The button that Return presses.
    int standard = 0;

    // With a settings key, the question offers "Don't ask me again".
    QString dontAskKey = {};

    // What is stored under that key for each button; by default its number. An empty value is never stored.
    QStringList dontAskValues = {};
};

// Gives the index of the pressed button.
QFuture<int> ask(const Question &question);

// Opens a message and returns at once. A message that is open already is not opened again.
void tell(const QString &title, const QString &text, const QStringList &details = {});

// The future is cancelled when the user dismisses the dialog.
QFuture<QString> askPassword(const QString &title, const QString &message);

enum class Choose { OpenFile, OpenFiles, SaveFile, Folder };
// The paths chosen; none when cancelled. Starts at the last choice kept under the key, with that file selected where one is to be
// opened. A missing suffix is added before the question about replacing.
QFuture<QStringList> choose(Choose what, const QString &title, const QString &filter, const QString &rememberKey,
                            const QString &suggestedName = {});

} // namespace GuiLib
