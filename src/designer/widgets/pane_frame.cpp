/*
 * Switches a pane between its content and a notice, and lays a thin moving bar over the top during
 * a refresh. setBusy() and setEmptyText() store the new state, and showPage() alone derives from
 * it the page, the sentence, the button and the focus proxy. The first load shows the notice;
 * later ones leave the page alone and start a delay that brings up the bar.
 */
#include "designer/widgets/pane_frame.h"

#include "designer/widgets/tones.h"

#include <QAction>
#include <QLabel>
#include <QPainter>
#include <QStackedLayout>
#include <QTimer>
#include <QToolButton>
#include <QVBoxLayout>

using namespace Qt::StringLiterals;

namespace GuiLib {

namespace {

constexpr int barDelayMilliseconds = 300;
constexpr int barStepMilliseconds = 30;

// The busy bar is measured in percent of the pane.
constexpr int wholeWidth = 100;
constexpr int barLength = 30;

// A short piece that wanders along the top of the pane.
class BusyBar : public QWidget
{
public:
    explicit BusyBar(QWidget *parent) : QWidget(parent)
    {
        setFixedHeight(2);
        hide();
    }

protected:
    // The timer lives only while the bar is in sight, so a hidden bar causes no wake-ups.
    void showEvent(QShowEvent *) override { m_timer = startTimer(barStepMilliseconds); }
    void hideEvent(QHideEvent *) override { killTimer(m_timer); }
    void timerEvent(QTimerEvent *) override
    {
        // Runs from 0 to 128 in steps of 2 and starts over: 65 steps of 30 ms, about two seconds
        // for one pass.
        m_place = (m_place + 2) % (wholeWidth + barLength);
        update();
    }
    void paintEvent(QPaintEvent *) override
    {
        // The place is the right end of the piece. At 0 it lies just outside the left edge, at 30
        // it is fully in, and at 128 only its first 2 percent are left at the right edge.
        QPainter(this).fillRect(
            QRect((m_place - barLength) * width() / wholeWidth, 0, width() * barLength / wholeWidth, height()),
            palette().highlight());
    }

private:
    int m_timer = 0;
    int m_place = 0;
};

} // namespace

PaneFrame::PaneFrame(QWidget *content, QWidget *parent)
    : QWidget(parent), m_content(content), m_notice(new QWidget), m_bar(new BusyBar(this)), m_sentence(new QLabel),
      m_button(new QToolButton), m_pages(new QStackedLayout), m_barDelay(new QTimer(this))
{
    m_sentence->setTextFormat(Qt::PlainText);
    m_sentence->setAlignment(Qt::AlignCenter);
    m_sentence->setWordWrap(true);
    m_sentence->setObjectName(u"emptyText"_s);
    m_sentence->setForegroundRole(QPalette::PlaceholderText);
    m_button->setToolButtonStyle(Qt::ToolButtonTextBesideIcon);
    m_button->setObjectName(u"emptyButton"_s);

    auto *column = new QVBoxLayout(m_notice);
    column->setSpacing(space(2));
    column->addStretch(2);
    column->addWidget(m_sentence);
    column->addWidget(m_button, 0, Qt::AlignHCenter);
    column->addStretch(3);

    auto *layout = new QVBoxLayout(this);
    layout->setContentsMargins(0, 0, 0, 0);
    layout->addLayout(m_pages);
    m_pages->addWidget(m_content);
    m_pages->addWidget(m_notice);

    m_barDelay->setSingleShot(true);
    m_barDelay->setInterval(barDelayMilliseconds);
    // The bar is in no layout, so it gets its width here and is raised above the pages.
    connect(m_barDelay, &QTimer::timeout, this, [this] {
        m_bar->setFixedWidth(width());
        m_bar->raise();
        m_bar->show();
    });
    showPage();
}

void PaneFrame::setBusy(bool busy)
{
    m_busy = busy;
    // The first setBusy(false) counts as the first content, even if nothing was busy before. From
    // then on "Loading..." does not come back.
    m_hadContent |= !busy;
    if (busy && m_hadContent) {
        // A bar already in sight stays as it is; otherwise the delay begins anew. A refresh that
        // ends within it shows no bar at all.
        if (!m_bar->isVisible())
            m_barDelay->start();
    } else {
        m_barDelay->stop();
        m_bar->hide();
    }
    showPage();
}

void PaneFrame::setEmptyText(const QString &sentence, QAction *whatToDo)
{
    m_emptyText = sentence;
    m_button->setDefaultAction(whatToDo);
    showPage();
}

void PaneFrame::showPage()
{
    // A sentence set during the first load is kept and appears when the load ends.
    const bool loading = m_busy && !m_hadContent;
    m_sentence->setText(loading ? tr("Loading...") : m_emptyText);
    m_button->setVisible(!loading && m_button->defaultAction());
    m_pages->setCurrentWidget(loading || !m_emptyText.isEmpty() ? m_notice : m_content);
    // Qt gives the focus to a proxy even while that is hidden, and Tab would then never get past it.
    setFocusProxy(m_pages->currentWidget() == m_content ? m_content : nullptr);
}

} // namespace GuiLib
