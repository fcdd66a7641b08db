#include "designer/monitoring/progress_pane.h"

#include "corekit/files/job_name.h"
#include "corekit/log/localize_manager.h"
#include "corekit/xml/xml_node.h"
#include "designer/monitoring/pane_menus.h"
#include "designer/widgets/await.h"
#include "designer/widgets/fitted_columns.h"
#include "designer/widgets/pane_frame.h"
#include "designer/widgets/sorted_row.h"
#include "designer/widgets/tones.h"
#include "env/xml_key.h"

#include <QContextMenuEvent>
#include <QHeaderView>
#include <QPainter>
#include <QScrollBar>
#include <QStyledItemDelegate>
#include <QTreeWidget>
#include <QVBoxLayout>

using namespace Qt::StringLiterals;
using GuiLib::space;
using ZECore::XMLKey;

namespace Pictora {

namespace {

constexpr int statusColumn = 6;
constexpr int progressColumn = 7;

// Paints a thin bar beside the figure, and nothing while the progress is unknown.
class ProgressPainter : public QStyledItemDelegate
{
public:
    using QStyledItemDelegate::QStyledItemDelegate;

    void paint(QPainter *painter, const QStyleOptionViewItem &option, const QModelIndex &index) const override
    {
        const int percent = index.data(Qt::UserRole).toInt();
        if (percent < 0)
            return;
        QStyledItemDelegate::paint(painter, option, index);
        const QRect track(option.rect.left() + space(11), option.rect.center().y() - space() / 2,
                          std::max(0, option.rect.width() - space(13)), space());
        painter->fillRect(track, GuiLib::tone(GuiLib::Tone::Line));
        painter->fillRect(QRect(track.topLeft(), QSize(track.width() * std::min(percent, 100) / 100, track.height())),
                          option.palette.link());
    }
};

QString textOfTime(std::chrono::seconds time)
{
    const std::chrono::hh_mm_ss elapsed(time);
    return QString::asprintf("%02d:%02d:%02d", int(elapsed.hours().count()), int(elapsed.minutes().count()),
                             int(elapsed.seconds().count()));
}

} // namespace

ProgressPane::ProgressPane(OstrelConnection &connection, QWidget *parent)
    : PolledPane(parent), m_connection(connection), m_jobs(new QTreeWidget), m_frame(new GuiLib::PaneFrame(m_jobs))
{
    m_jobs->setObjectName(u"jobs"_s);
    m_jobs->setFrameShape(QFrame::NoFrame);
    m_jobs->setRootIsDecorated(false);
    m_jobs->setUniformRowHeights(true);
    m_jobs->setHeaderLabels({tr("Flow"), tr("Element"), tr("Process"), tr("Job prefix"), tr("Job"), tr("Time elapsed"),
                             tr("Status"), tr("Progress")});
    m_jobs->setItemDelegateForColumn(progressColumn, new ProgressPainter(this));
    m_columns = new GuiLib::FittedColumns(*m_jobs->header(), statusColumn,
                                          {{.usualText = GuiLib::usualFlow, .leastShare = 0.6},
                                           {.usualText = GuiLib::usualElement, .leastShare = 0.6},
                                           {.usualText = GuiLib::usualModule, .leastShare = 0.8},
                                           {.usualText = GuiLib::usualPrefix},
                                           {.usualText = GuiLib::usualJob, .leastShare = 0.5},
                                           {.usualText = u"00:00:00"_s},
                                           {.usualText = u"Performing uncompress..."_s},
                                           {.usualText = u"100%"_s, .leastShare = 0.7, .roomBeside = space(20)}});
    m_columns->keep(u"ProgressPane"_s);
    auto *layout = new QVBoxLayout(this);
    layout->setContentsMargins(0, 0, 0, 0);
    layout->addWidget(m_frame);
    m_frame->setBusy(true);
}

QFuture<void> ProgressPane::refresh()
{
    if (m_isAsking)
        co_return;
    m_isAsking = true;
    co_await m_connection.idle();
    const auto answer = co_await m_connection.getProgressInfo();
    m_isAsking = false;
    m_frame->setBusy(false);
    if (answer)
        showJobs(*answer);
}

void ProgressPane::showJobs(const QString &progressXml)
{
    const std::optional<ZECore::XmlNode> document = ZECore::XmlNode::parse(progressXml.toUtf8());
    if (!document)
        return;
    const ZECore::LocalizeManager &texts = ZECore::LocalizeManager::instance();
    const int currentColumn = m_jobs->currentColumn();
    const int scrolledTo = m_jobs->verticalScrollBar()->value();
    const QString selected = m_jobs->currentItem() ? m_jobs->currentItem()->data(0, Qt::UserRole).toString() : QString();
    m_jobs->clear();
    for (const ZECore::XmlNode &item : document->children) {
        const QString file = item.attribute(XMLKey::FILENAME);
        const QString ticket = item.attribute(XMLKey::TICKET) + item.attribute(XMLKey::MODULE);
        // The time at which the job began is that of the server's time zone, which need not be the user's.
        const std::chrono::seconds elapsed(item.attribute(u"SecondsElapsed"_s).toLongLong());
        const int percent = item.attribute(XMLKey::PROGRESSVALUE, u"-1"_s).toInt();
        auto *row =
            new GuiLib::SortedRow(m_jobs, {item.attribute(XMLKey::FLOWNAME), item.attribute(XMLKey::ELEMENTNAME),
                                           texts.getModuleText(item.attribute(XMLKey::MODULE)), ZECore::JobName::getPrefix(file),
                                           ZECore::JobName::fileNameWithoutPrefix(file), textOfTime(elapsed), item.text,
                                           percent < 0 ? QString() : QString::number(percent) + u'%'});
        row->setData(0, Qt::UserRole, ticket);
        row->setData(progressColumn, Qt::UserRole, percent);
        if (ticket == selected)
            m_jobs->setCurrentItem(row, currentColumn);
    }
    m_jobs->sortItems(0, Qt::AscendingOrder);
    m_jobs->doItemsLayout();
    m_jobs->verticalScrollBar()->setValue(scrolledTo);
    m_frame->setEmptyText(document->children.empty() ? tr("No job is being processed.") : QString());
}

void ProgressPane::contextMenuEvent(QContextMenuEvent *event)
{
    auto *menu = new GuiLib::PaneMenu(this);
    menu->addCopyCommands(*m_jobs);
    menu->addSeparator();
    menu->addResetColumns(*m_columns);
    menu->popup(event->globalPos());
}

} // namespace Pictora
