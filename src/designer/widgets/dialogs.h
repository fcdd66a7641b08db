#pragma once

#include "designer/widgets/await.h"

#include <QDialog>
#include <QPointer>
#include <QStringList>

class QDialogButtonBox;
class QLabel;
class QVBoxLayout;

namespace GuiLib {

QWidget *mainWindow(); // the parent of every dialog; null in small tests
void setMainWindow(QWidget *window);

// The frame of all our dialogs: help text, content, error line, OK and Cancel. Nobody calls exec(): Shown::accepted answers.
class DialogFrame : public QDialog
{
    Q_OBJECT

public:
    DialogFrame(const QString &title, const QString &help, QWidget *parent = mainWindow());

    QVBoxLayout *content();
    QDialogButtonBox *buttons();
    void setError(const QString &error);         // while there is one, OK is off
    void rememberAs(const QString &settingsKey); // <key>_Size and <key>_Pos, taken up when still on a screen

protected:
    void showEvent(QShowEvent *event) override;
    void hideEvent(QHideEvent *event) override;

private:
    void makeRoom();

    QVBoxLayout *m_content;
    QLabel *m_error;
    QDialogButtonBox *m_buttons;
    QString m_settingsKey;
};

QFuture<bool> accepted(QDialog *dialog); // opens it, window-modal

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
    QString title, text;
    QStringList buttons;            // the last one is also Escape
    int standard = 0;               // the button that Return presses
    QString dontAskKey = {};        // with a key: "Don't ask me again"
    QStringList dontAskValues = {}; // what is stored there for each button, else its number; none: never stored
};
QFuture<int> ask(const Question &question);                                            // index of the button
void tell(const QString &title, const QString &text, const QStringList &details = {}); // opens and returns; equal texts once
QFuture<QString> askPassword(const QString &title, const QString &message); // cancelled: dismissed

enum class Choose { OpenFile, OpenFiles, SaveFile, Folder };
// The paths chosen; none when cancelled. Starts at the last choice kept under the key. A missing suffix is added before the
// question about replacing.
QFuture<QStringList> choose(Choose what, const QString &title, const QString &filter, const QString &rememberKey,
                            const QString &suggestedName = {});

} // namespace GuiLib
