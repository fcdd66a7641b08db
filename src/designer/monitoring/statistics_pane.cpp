#include "designer/monitoring/statistics_pane.h"

#include "designer/widgets/await.h"
#include "designer/widgets/designer_settings.h"
#include "designer/widgets/pane_frame.h"
#include "designer/widgets/tones.h"

#include <QComboBox>
#include <QHBoxLayout>
#include <QLabel>
#include <QPainter>
#include <QScrollArea>

using namespace Qt::StringLiterals;
using GuiLib::LogStatistic, GuiLib::space, GuiLib::Tone, GuiLib::tone;

namespace Pictora {

namespace {

enum Subject { TimeInFolder, TimeInState, JobsInFolder, JobsInState };
enum Order { ByName, BySize };

// In the order of Subject.
const struct
{
    const char *title;
    const char *nameAxis;
    const char *valueAxis;
} chartTexts[] = {
    {QT_TRANSLATE_NOOP("Pictora::StatisticsPane", "Average filetime in folder"),
     QT_TRANSLATE_NOOP("Pictora::StatisticsPane", "Folder name"), QT_TRANSLATE_NOOP("Pictora::StatisticsPane", "File time")},
    {QT_TRANSLATE_NOOP("Pictora::StatisticsPane", "Average filetime in state"),
     QT_TRANSLATE_NOOP("Pictora::StatisticsPane", "State name"), QT_TRANSLATE_NOOP("Pictora::StatisticsPane", "File time")},
    {QT_TRANSLATE_NOOP("Pictora::StatisticsPane", "Number of jobs per folder"),
     QT_TRANSLATE_NOOP("Pictora::StatisticsPane", "Folder name"), QT_TRANSLATE_NOOP("Pictora::StatisticsPane", "Jobs")},
    {QT_TRANSLATE_NOOP("Pictora::StatisticsPane", "Number of jobs per state"),
     QT_TRANSLATE_NOOP("Pictora::StatisticsPane", "State name"), QT_TRANSLATE_NOOP("Pictora::StatisticsPane", "Jobs")},
};

// Short times keep their fractions, or bars of very different lengths would carry the same figure.
QString shownTime(double seconds)
{
    constexpr int minute = 60;
    constexpr int hour = 60 * minute;
    constexpr int significantDigits = 3;
    const qint64 whole = qRound64(seconds);
    if (whole < minute)
        return StatisticsPane::tr("%1 s").arg(QLocale().toString(seconds, 'g', significantDigits));
    if (whole < hour)
        return StatisticsPane::tr("%1 min %2 s").arg(whole / minute).arg(whole % minute);
    return StatisticsPane::tr("%1 h %2 min").arg(whole / hour).arg(whole % hour / minute);
}

} // namespace

// The chart: its title, the names of its axes, and a row of name, bar and figure for each entry.
class StatisticsPane::Bars : public QWidget
{
public:
    struct Row
    {
        QString name;
        QString text;
        double size;
    };

    void show(int subject, const QList<Row> &rows)
    {
        constexpr int headingRows = 2;
        m_subject = subject;
        m_rows = rows;
        QStringList spoken;
        for (const Row &row : rows)
            spoken << row.name + u": "_s + row.text;
        setAccessibleDescription(spoken.join(u'\n'));
        setMinimumHeight((int(rows.size()) + headingRows) * rowHeight() + space(2));
        update();
    }

protected:
    void paintEvent(QPaintEvent *) override
    {
        QPainter painter(this);
        const QString nameAxis = StatisticsPane::tr(chartTexts[m_subject].nameAxis);
        double largest = 0;
        int names = fontMetrics().horizontalAdvance(nameAxis);
        int values = 0;
        for (const Row &row : m_rows) {
            largest = std::max(largest, row.size);
            names = std::max(names, fontMetrics().horizontalAdvance(row.name));
            values = std::max(values, fontMetrics().horizontalAdvance(row.text));
        }
        QRect name(space(3), space(), std::min(names, width() / 3) + space(), rowHeight());
        const int left = name.right() + space(3);
        const int longest = std::max(0, width() - left - values - space(5));
        paintTitle(painter, name.adjusted(0, 0, width(), 0));
        name.translate(0, rowHeight());
        painter.setPen(tone(Tone::Quiet));
        painter.drawText(name, Qt::AlignVCenter | Qt::AlignRight, nameAxis);
        painter.drawText(QRect(left, name.top(), width(), rowHeight()), Qt::AlignVCenter,
                         StatisticsPane::tr(chartTexts[m_subject].valueAxis));
        painter.fillRect(QRect(left - 1, name.bottom(), 1, int(m_rows.size()) * rowHeight()), tone(Tone::Line));
        for (const Row &row : m_rows) {
            name.translate(0, rowHeight());
            painter.setPen(palette().color(QPalette::Text));
            painter.drawText(name, Qt::AlignVCenter | Qt::AlignRight,
                             fontMetrics().elidedText(row.name, Qt::ElideMiddle, name.width()));
            const int length = row.size > 0 ? std::max(1, int(row.size / largest * longest)) : 0;
            painter.fillRect(QRect(left, name.top() + space(), length, rowHeight() - space(2)), tone(Tone::Bar));
            painter.drawText(QRect(left + length + space(2), name.top(), values + space(), rowHeight()), Qt::AlignVCenter,
                             row.text);
        }
    }

private:
    int rowHeight() const { return fontMetrics().height() + space(3); }

    void paintTitle(QPainter &painter, const QRect &place) const
    {
        QFont strong = font();
        strong.setWeight(QFont::DemiBold);
        painter.setFont(strong);
        painter.drawText(place, Qt::AlignVCenter, StatisticsPane::tr(chartTexts[m_subject].title));
        painter.setFont(font());
    }

    int m_subject = TimeInFolder;
    QList<Row> m_rows;
};

StatisticsPane::StatisticsPane(int number, OstrelConnection &connection, QWidget *parent)
    : QWidget(parent), m_connection(connection), m_summary(new QLabel), m_bars(new Bars)
{
    const QString key = u"StatisticsPane%1/"_s.arg(number);
    // Panes that stand side by side begin with different charts.
    m_subject = makeChoice(key + u"Subject"_s,
                           {tr("Show time spent per folder"), tr("Show time spent per state"),
                            tr("Show number of jobs per folder"), tr("Show number of jobs per state")},
                           number - 1);
    m_order = makeChoice(key + u"Order"_s, {tr("Sort results on name"), tr("Sort results on value")}, 0);
    m_summary->setObjectName(u"summary"_s);
    m_summary->setWordWrap(true);
    m_summary->setContentsMargins(space(3), space(), space(3), space());
    m_summary->setForegroundRole(QPalette::PlaceholderText);
    m_bars->setObjectName(u"chart"_s);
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
    column->addWidget(m_summary);
}

StatisticsPane::~StatisticsPane() = default;

QComboBox *StatisticsPane::makeChoice(const QString &key, const QStringList &entries, int first)
{
    auto *choice = new QComboBox;
    choice->addItems(entries);
    choice->setCurrentIndex(GuiLib::readDesignerSetting(key, first).toInt());
    // Panes that can't become narrow enough for the window cover each other.
    choice->setMinimumWidth(space(20));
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
    // The path is asked for each time, since the log may have moved.
    const auto path = co_await m_connection.getDatabase();
    if (path || !m_database)
        m_database = std::make_unique<GuiLib::LogDatabase>(path.value_or(QString()));
    const bool isOfFolders = m_subject->currentIndex() == TimeInFolder || m_subject->currentIndex() == JobsInFolder;
    const QFuture<QList<LogStatistic>> readFolders = m_database->folderStatistics();
    const QFuture<QList<LogStatistic>> readStates = m_database->stateStatistics();
    const auto folders = co_await readFolders;
    const auto states = co_await readStates;
    m_frame->setBusy(false);
    if (!folders || !states) {
        m_frame->setEmptyText(tr("The statistics cannot be read."));
        co_return;
    }
    showSummary(*folders);
    showChart(isOfFolders ? *folders : *states);
}

void StatisticsPane::showSummary(const QList<LogStatistic> &folders)
{
    qint64 files = 0;
    QDateTime first;
    QDateTime last;
    for (const LogStatistic &folder : folders) {
        files += folder.jobs;
        if (folder.first.isValid() && (!first.isValid() || folder.first < first))
            first = folder.first;
        last = std::max(last, folder.last);
    }
    const auto textOf = [](const QDateTime &time) {
        return time.isValid() ? QLocale().toString(time, QLocale::ShortFormat) : u"---"_s;
    };
    const QStringList parts{tr("Number of files:") + u' ' + QLocale().toString(files), tr("First file:") + u' ' + textOf(first),
                            tr("Last file:") + u' ' + textOf(last)};
    m_summary->setText(parts.join(u"     "_s));
}

void StatisticsPane::showChart(const QList<LogStatistic> &statistics)
{
    constexpr double millisecondsPerSecond = 1000;
    const int subject = std::max(0, m_subject->currentIndex());
    const bool isTime = subject == TimeInFolder || subject == TimeInState;
    QList<Bars::Row> rows;
    for (const LogStatistic &entry : statistics) {
        const double average =
            std::round(std::max(0.0, entry.seconds) / std::max(1, entry.jobs) * millisecondsPerSecond) / millisecondsPerSecond;
        if (isTime)
            rows.append({entry.name, shownTime(average), average});
        else
            rows.append({entry.name, QLocale().toString(entry.jobs), double(entry.jobs)});
    }
    if (m_order->currentIndex() == BySize)
        std::stable_sort(rows.begin(), rows.end(),
                         [](const Bars::Row &one, const Bars::Row &other) { return one.size > other.size; });
    m_bars->show(subject, rows);
    const bool isOfStates = subject == TimeInState || subject == JobsInState;
    const QString advice =
        isOfStates ? tr("No job has gone from one state to another. Set 'Attach job state' for the folders on its way.")
                   : tr("No folder has statistics. Set 'Show in statistics' for a folder.");
    m_frame->setEmptyText(rows.isEmpty() ? advice : QString());
}

} // namespace Pictora
