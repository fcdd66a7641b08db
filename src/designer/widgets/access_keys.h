#pragma once

#include <QObject>
#include <QPointer>
#include <QWidget>

namespace GuiLib {

// Gives the entries of each menu that opens a letter, unless they have one of their own. While Alt is held in a dialog,
// underlines a letter of each button and of each field's label: Alt and that letter press the button or lead to the field. The
// letters are chosen when Alt goes down. So no two are equal, whatever is shown and in every language, and the texts carry no
// marks of their own. One serves the whole application.
class AccessKeys : public QObject
{
public:
    explicit AccessKeys(QObject *application);

protected:
    bool eventFilter(QObject *object, QEvent *event) override;

private:
    struct Marked
    {
        QPointer<QWidget> control;
        QString text;
        QString markedText;
    };

    void show(const QWidget &dialog);
    void mark(QWidget &control, qsizetype letter);
    void hide();

    QList<Marked> m_marked;
};

} // namespace GuiLib
