#include "designer/monitoring/statistics_pane.h"

#include "designer/widgets/await.h"
#include "designer/widgets/designer_settings.h"
#include "designer/widgets/pane_frame.h"
#include "designer/widgets/tones.h"

#include <QComboBox>
#include <QHBoxLayout>
#include <QPainter>
#include <QScrollArea>

using namespace Qt::StringLiterals;
using GuiLib::LogStatistic, GuiLib::space, GuiLib::Tone, GuiLib::tone;

namespace Pictora {

namespace {

enum Subject { TimeInFolder, TimeInState, JobsInFolder, JobsInState };
enum Order { ByName, BySize };

QString shownTime(double seconds)
{
    const qint64 whole = qRound64(seconds);
    return whole < 60     ? StatisticsPane::tr("%1 s").arg(whole)
           : whole < 3600 ? StatisticsPane::tr("%1 min %2 s").arg(whole / 60).arg(whole % 60)
                          : StatisticsPane::tr("%1 h %2 min").arg(whole / 3600).arg(whole / 60 % 60);
}

} // namespace

class StatisticsPane::Bars : public QWidget // name, bar, value; a row each
{
public:
    struct Row
    {
        QString name, text;
        double size;
    };

    void show(const QList<Row> &rows)
    {
        m_rows = rows;
        setMinimumHeight(int(rows.size()) * rowHeight() + space(4));
        update();
    }

protected:
    void paintEvent(QPaintEvent *) override
    {
        QPainter painter(this);
        double largest = 0;
        int names = 0, values = 0;
        for (const Row &row : m_rows) {
            largest = std::max(largest, row.size);
            names = std::max(names, fontMetrics().horizontalAdvance(row.name));
            values = std::max(values, fontMetrics().horizontalAdvance(row.text));
        }
        names = std::min(names, width() / 3);
        names += 2;
        const int left = space(3) + names + space(3), most = std::max(0, width() - left - values - space(5));
        int y = space(2);
        for (const Row &row : m_rows) {
            painter.setPen(palette().color(QPalette::Text));
            painter.drawText(QRect(space(3), y, names, rowHeight()), Qt::AlignVCenter | Qt::AlignRight,
                             fontMetrics().elidedText(row.name, Qt::ElideMiddle, names));
            const int length = largest > 0 ? std::max(2, int(row.size / largest * most)) : 2;
            painter.fillRect(QRect(left, y + space(), length, rowHeight() - space(2)), tone(Tone::Bar));
            painter.setPen(tone(Tone::Quiet));
            painter.drawText(QRect(left + length + space(2), y, values + space(), rowHeight()), Qt::AlignVCenter, row.text);
            y += rowHeight();
        }
    }

private:
    int rowHeight() const { return fontMetrics().height() + space(4); }

    QList<Row> m_rows;
};

StatisticsPane::StatisticsPane(int number, OstrelConnection &connection, QWidget *parent)
    : QWidget(parent), m_connection(connection), m_bars(new Bars)
{
    const QString key = u"StatisticsPane%1/"_s.arg(number);
    m_subject = makeChoice(key + u"Subject"_s, {tr("Average time in folder"), tr("Average time in state"),
                                                tr("Number of jobs per folder"), tr("Number of jobs per state")});
    m_order = makeChoice(key + u"Order"_s, {tr("Sort by name"), tr("Sort by size")});
    m_bars->setBackgroundRole(QPalette::Base);
    m_bars->setAutoFillBackground(true);
    auto *scroll = new QScrollArea;
    scroll->setFrameShape(QFrame::NoFrame);
    scroll->setWidgetResizable(true);
    scroll->setWidget(m_bars);
    m_frame = new GuiLib::PaneFrame(scroll);
    m_frame->setBusy(true);
    auto *row = new QHBoxLayout;
    row->setContentsMargins(space(2), space(), space(2), space());
    row->setSpacing(space(2));
    row->addWidget(m_subject);
    row->addWidget(m_order);
    row->addStretch();
    auto *column = new QVBoxLayout(this);
    column->setContentsMargins(0, 0, 0, 0);
    column->setSpacing(0);
    column->addLayout(row);
    column->addWidget(m_frame, 1);
}

StatisticsPane::~StatisticsPane() = default;

QComboBox *StatisticsPane::makeChoice(const QString &key, const QStringList &entries)
{
    auto *choice = new QComboBox;
    choice->addItems(entries);
    choice->setCurrentIndex(GuiLib::readDesignerSetting(key, 0).toInt());
    connect(choice, &QComboBox::activated, this, [this, key](int index) {
        GuiLib::writeDesignerSetting(key, index);
        refresh();
    });
    return choice;
}

void StatisticsPane::showEvent(QShowEvent *event)
{
    QWidget::showEvent(event);
    refresh();
}

QFuture<void> StatisticsPane::refresh()
{
    const auto path = co_await m_connection.getDatabase(); // it may have moved
    if (path || !m_database)
        m_database = std::make_unique<GuiLib::LogDatabase>(path.value_or(QString()));
    const int subject = m_subject->currentIndex();
    const bool isFolder = subject == TimeInFolder || subject == JobsInFolder,
               isTime = subject == TimeInFolder || subject == TimeInState;
    const QFuture<QList<LogStatistic>> read = isFolder ? m_database->folderStatistics() : m_database->stateStatistics();
    const auto statistics = co_await read;
    m_frame->setBusy(false);
    if (!statistics) {
        m_frame->setEmptyText(tr("The statistics cannot be read."));
        co_return;
    }
    QList<Bars::Row> rows;
    for (const LogStatistic &entry : *statistics) {
        const double size = isTime ? entry.seconds / std::max(1, entry.jobs) : entry.jobs;
        rows.append({entry.name, isTime ? shownTime(size) : QLocale().toString(entry.jobs), size});
    }
    if (m_order->currentIndex() == BySize)
        std::stable_sort(rows.begin(), rows.end(),
                         [](const Bars::Row &one, const Bars::Row &other) { return one.size > other.size; });
    m_bars->show(rows);
    m_frame->setEmptyText(rows.isEmpty() ? tr("No folder has statistics. Set 'Show in statistics' for a folder.") : QString());
}

} // namespace Pictora
