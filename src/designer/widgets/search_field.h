#pragma once

#include <QLineEdit>

class QMenu;
class QTimer;

namespace GuiLib {

// A line to search with. The leading icon opens options and history, the trailing one clears.
class SearchWidgetBase : public QLineEdit
{
    Q_OBJECT

public:
    static constexpr int usualHistoryLength = 7;

    explicit SearchWidgetBase(const QString &hint, const QString &historyKey = {}, int historyLength = usualHistoryLength,
                              QWidget *parent = nullptr);

    // Adds a checkable option. Changing it searches again.
    QAction *addOption(const QString &text, bool on);

    QStringList terms() const;

    // Splits at blanks, commas and semicolons. A text in quotes stays whole.
    static QStringList splitSearchString(const QString &text);

    // Fills the pane with this field and, below it, the content that is searched.
    void layOutAbove(QWidget &content, QWidget &pane);

signals:
    // Comes 200 ms after the last key. Without terms, everything is to be shown again.
    void search(const QStringList &terms);

    // The user has pressed Down to go on in the results. They are up to date, as they are at returnPressed().
    void downPressed();

protected:
    void keyPressEvent(QKeyEvent *event) override;
    void focusOutEvent(QFocusEvent *event) override;

private:
    void fillMenu();
    void remember();

    QString m_historyKey;
    int m_historyLength;
    QMenu *m_menu;
    QList<QAction *> m_options;
    QTimer *m_pause;
};

} // namespace GuiLib

using GuiLib::SearchWidgetBase;
