#pragma once

#include <QWidget>

class QAction;
class QLabel;
class QStackedLayout;
class QTimer;
class QToolButton;

namespace GuiLib {

// A pane's content and what stands in its place: "Loading..." until the first content, one sentence and at most one thing
// to do while there is nothing to show. A refresh of a pane that has content shows a thin bar on top, after 300 ms.
class PaneFrame : public QWidget
{
    Q_OBJECT

public:
    explicit PaneFrame(QWidget *content, QWidget *parent = nullptr);

    void setBusy(bool busy);

    // Shows the sentence in place of the content. An empty one brings the content back.
    void setEmptyText(const QString &sentence, QAction *whatToDo = nullptr);

private:
    void showPage();

    QWidget *m_content;
    QWidget *m_notice;
    QWidget *m_bar;
    QLabel *m_sentence;
    QToolButton *m_button;
    QStackedLayout *m_pages;
    QTimer *m_barDelay;
    QString m_emptyText;
    bool m_busy = false;
    bool m_hadContent = false;
};

} // namespace GuiLib
