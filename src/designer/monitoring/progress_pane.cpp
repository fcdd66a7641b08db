#include "designer/monitoring/progress_pane.h"

#include "corekit/files/job_name.h"
#include "corekit/log/localize_manager.h"
#include "corekit/xml/xml_node.h"
#include "designer/widgets/await.h"
#include "designer/widgets/designer_settings.h"
#include "designer/widgets/pane_frame.h"
#include "designer/widgets/tones.h"

#include <QContextMenuEvent>
#include <QDateTime>
#include <QHeaderView>
#include <QMenu>
#include <QPainter>
#include <QStyledItemDelegate>
#include <QTreeWidget>
#include <QVBoxLayout>

using namespace Qt::StringLiterals;

namespace Pictora {

namespace {

constexpr int progressColumn = 7;

class ProgressPainter : public QStyledItemDelegate // a thin bar; unknown progress has none
{
public:
    using QStyledItemDelegate::QStyledItemDelegate;

    void paint(QPainter *painter, const QStyleOptionViewItem &option, const QModelIndex &index) const override
    {
        const int percent = index.data(Qt::UserRole).toInt();
        if (percent < 0)
            return;
        QStyledItemDelegate::paint(painter, option, index);
        const QRect track(option.rect.left() + 44, option.rect.center().y() - 2, std::max(0, option.rect.width() - 52), 4);
        painter->fillRect(track, GuiLib::tone(GuiLib::Tone::Line));
        painter->fillRect(QRect(track.topLeft(), QSize(track.width() * std::min(percent, 100) / 100, track.height())),
                          option.palette.link());
    }
};

QString elapsedSince(const QString &timeStamp)
{
    const qint64 seconds = QDateTime::fromString(timeStamp, Qt::ISODateWithMs).secsTo(QDateTime::currentDateTimeUtc());
    return u"%1:%2:%3"_s.arg(std::max<qint64>(0, seconds) / 3600, 2, 10, QChar(u'0'))
        .arg(std::max<qint64>(0, seconds) / 60 % 60, 2, 10, QChar(u'0'))
        .arg(std::max<qint64>(0, seconds) % 60, 2, 10, QChar(u'0'));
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
    GuiLib::keepHeader(m_jobs->header(), u"ProgressPane"_s);
    auto *layout = new QVBoxLayout(this);
    layout->setContentsMargins(0, 0, 0, 0);
    layout->addWidget(m_frame);
    m_frame->setBusy(true);
}

QFuture<void> ProgressPane::refresh()
{
    if (m_isAsking || m_connection.isRequestPending())
        co_return;
    m_isAsking = true;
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
    QString selected = m_jobs->currentItem() ? m_jobs->currentItem()->data(0, Qt::UserRole).toString() : QString();
    m_jobs->clear();
    for (const ZECore::XmlNode &item : document->children) {
        const QString file = item.attribute(u"FileName"_s), ticket = item.attribute(u"Ticket"_s) + item.attribute(u"Module"_s);
        const int percent = item.attribute(u"ProgressValue"_s, u"-1"_s).toInt();
        auto *row = new QTreeWidgetItem(m_jobs, {item.attribute(u"FlowName"_s), item.attribute(u"ElementName"_s),
                                                 texts.getModuleText(item.attribute(u"Module"_s)),
                                                 ZECore::JobName::getPrefix(file), ZECore::JobName::fileNameWithoutPrefix(file),
                                                 elapsedSince(item.attribute(u"TimeStamp"_s)), item.text,
                                                 percent < 0 ? QString() : QString::number(percent) + u'%'});
        row->setData(0, Qt::UserRole, ticket);
        row->setData(progressColumn, Qt::UserRole, percent);
        if (ticket == selected)
            m_jobs->setCurrentItem(row);
    }
    m_jobs->sortItems(0, Qt::AscendingOrder);
    m_frame->setEmptyText(document->children.empty() ? tr("No job is being processed.") : QString());
}

void ProgressPane::contextMenuEvent(QContextMenuEvent *event)
{
    auto *menu = new QMenu(this);
    menu->setAttribute(Qt::WA_DeleteOnClose);
    GuiLib::addCopyCommands(*menu, *m_jobs);
    menu->popup(event->globalPos());
}

} // namespace Pictora
