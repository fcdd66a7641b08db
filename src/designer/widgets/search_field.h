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
    explicit SearchWidgetBase(const QString &hint, const QString &historyKey = {}, int historyLength = 7,
                              QWidget *parent = nullptr);

    QAction *addOption(const QString &text, bool on); // checkable; a change searches anew
    QStringList terms() const;
    static QStringList splitSearchString(const QString &text); // "a b" in quotes stays whole; else parted at blanks , and ;

signals:
    void search(const QStringList &terms); // 200 ms after the last key; none: everything again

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
