#include "designer/monitoring/dashboard_pane.h"

#include "corekit/files/job_name.h"
#include "corekit/log/localize_manager.h"
#include "corekit/log/log_fields.h"
#include "corekit/xml/xml_node.h"
#include "designer/monitoring/polled_pane.h"
#include "designer/widgets/await.h"
#include "designer/widgets/designer_settings.h"
#include "designer/widgets/icons.h"
#include "designer/widgets/tones.h"

#include <QContextMenuEvent>
#include <QDateTime>
#include <QHeaderView>
#include <QMenu>

using namespace Qt::StringLiterals;
using ZECore::LocalizeManager, ZECore::XmlNode;

namespace GuiLib {

namespace {

struct Category
{
    const char *element, *title, *toolTip, *icon;
};
const Category categories[] = {
    {"Job", QT_TRANSLATE_NOOP("GuiLib::DashboardPane", "Jobs"),
     QT_TRANSLATE_NOOP("GuiLib::DashboardPane", "This category lists jobs that have been moved to a problem jobs folder"), "job"},
    {"Transfer", QT_TRANSLATE_NOOP("GuiLib::DashboardPane", "File transfers"),
     QT_TRANSLATE_NOOP("GuiLib::DashboardPane",
                       "This category lists failing communication processes (FTP, email, local network file transfer)"),
     "mail"},
    {"Process", QT_TRANSLATE_NOOP("GuiLib::DashboardPane", "External processes"),
     QT_TRANSLATE_NOOP("GuiLib::DashboardPane",
                       "This category lists failing tools or configurators (i.e. third-party applications) "
                       "other than communication processes"),
     "application"},
};
const QString groupingKey = u"Dashboard/GroupingPerFlow"_s;

enum Role { Id = Qt::UserRole, Flow, Element, Path, Failure };

QString messageOf(const XmlNode &problem)
{
    const XmlNode *logged = problem.child(u"LogMessage"_s);
    if (const QString text = problem.attribute(u"Message"_s); !text.isEmpty() || !logged)
        return text;
    return LocalizeManager::instance().getMessage(ZECore::logRecordOf(*logged));
}

bool isProblem(const QTreeWidgetItem *item)
{
    return item && item->data(0, Id).isValid();
}

QList<QTreeWidgetItem *> problemsBelow(QTreeWidgetItem *item)
{
    if (isProblem(item))
        return {item};
    QList<QTreeWidgetItem *> problems;
    for (int i = 0; item && i < item->childCount(); ++i)
        problems += problemsBelow(item->child(i));
    return problems;
}

QStringList idsBelow(QTreeWidgetItem *item)
{
    QStringList ids;
    for (const QTreeWidgetItem *problem : problemsBelow(item))
        ids << problem->data(0, Id).toString();
    return ids;
}

} // namespace

DashboardPane::DashboardPane(OstrelConnection &connection, QWidget *parent)
    : QTreeWidget(parent), m_connection(connection), m_isGrouped(readDesignerSetting(groupingKey, false).toBool())
{
    setFrameShape(QFrame::NoFrame);
    setUniformRowHeights(true);
    setHeaderLabels({tr("TimeStamp"), tr("Module"), tr("Flow"), tr("Element"), tr("Job prefix"), tr("Job"), tr("Message")});
    header()->resizeSection(0, space(48));
    header()->moveSection(6, 1); // which job it is and what is wrong come first
    header()->moveSection(header()->visualIndex(5), 1);
    header()->resizeSection(6, space(70));
    keepHeader(header(), u"DashboardPane"_s);
    for (int i = 0; i < 3; ++i) {
        m_categories[i] = new QTreeWidgetItem(this);
        m_categories[i]->setIcon(0, icon(QLatin1String(categories[i].icon)));
        m_categories[i]->setToolTip(0, tr(categories[i].toolTip));
        m_categories[i]->setFirstColumnSpanned(true);
        m_categories[i]->setExpanded(true);
    }
    showCounts();
    connect(this, &QTreeWidget::itemDoubleClicked, this, [this](const QTreeWidgetItem *item) {
        if (isProblem(item))
            emit showFlowElement(item->data(0, Flow).toString(), item->data(0, Element).toString());
    });
    startTimer(2500);
}

void DashboardPane::timerEvent(QTimerEvent *event)
{
    QTreeWidget::timerEvent(event);
    if (window()->isVisible() && !window()->isMinimized())
        refresh();
}

QFuture<void> DashboardPane::refresh()
{
    if (m_isAsking || m_connection.isRequestPending())
        co_return;
    m_isAsking = true;
    const auto answer = co_await m_connection.getDashboardData();
    m_isAsking = false;
    if (answer)
        showProblems(*answer);
}

// Rows are kept by their ids, so selection, order and place stay.
void DashboardPane::showProblems(const QString &dashboardXml)
{
    const std::optional<XmlNode> document = XmlNode::parse(dashboardXml.toUtf8());
    if (!document)
        return;
    const auto problemsBefore = processProblems();
    QMap<QString, QTreeWidgetItem *> gone = std::exchange(m_problems, {});
    QStringList stillThere;
    for (const XmlNode &problem : document->children) {
        const auto category = std::find_if(std::begin(categories), std::end(categories), [&problem](const Category &known) {
            return problem.name == QLatin1String(known.element);
        });
        const QString id = problem.attribute(u"ID"_s), file = problem.attribute(u"Job"_s);
        if (category == std::end(categories))
            continue;
        const QString failure = id + problem.attribute(u"TimeStamp"_s); // a retried job may fail anew before it is asked for
        if (m_retried.contains(failure)) {
            stillThere << failure;
            continue;
        }
        QTreeWidgetItem *row = gone.take(id);
        if (!row)
            row = new QTreeWidgetItem(
                groupFor(m_categories[category - categories], problem.attribute(u"Flow"_s), problem.attribute(u"FlowName"_s)));
        m_problems.insert(id, row);
        const QDateTime time = QDateTime::fromString(problem.attribute(u"TimeStamp"_s), u"dd.MM.yyyy hh:mm:ss.zzz"_s);
        const QString texts[] = {QLocale().toString(time, QLocale::ShortFormat),
                                 LocalizeManager::instance().getModuleText(problem.attribute(u"Module"_s)),
                                 problem.attribute(u"FlowName"_s),
                                 problem.attribute(u"ElementName"_s),
                                 ZECore::JobName::getPrefix(file),
                                 ZECore::JobName::fileNameWithoutPrefix(file),
                                 messageOf(problem)};
        for (int column = 0; column < int(std::size(texts)); ++column)
            row->setText(column, texts[column]);
        row->setData(0, Id, id);
        row->setData(0, Failure, failure);
        row->setData(0, Flow, problem.attribute(u"Flow"_s));
        row->setData(0, Element, problem.attribute(u"Element"_s));
        row->setData(0, Path, problem.attribute(u"PathInProblemJobsFolder"_s));
        row->setForeground(6, tone(problem.attribute(u"JobStatus"_s) == "1"_L1 ? Tone::WarningText : Tone::Problem));
        row->setToolTip(6, u"<p>"_s + row->text(6).toHtmlEscaped() + u"</p>"_s);
    }
    m_retried = stillThere;
    qDeleteAll(gone);
    showCounts();
    if (processProblems() != problemsBefore)
        emit problemsChanged();
}

QTreeWidgetItem *DashboardPane::groupFor(QTreeWidgetItem *category, const QString &flowId, const QString &flowName)
{
    if (!m_isGrouped)
        return category;
    for (int i = 0; i < category->childCount(); ++i)
        if (category->child(i)->data(0, Flow) == flowId)
            return category->child(i);
    auto *group = new QTreeWidgetItem(category, {flowName});
    group->setData(0, Flow, flowId);
    group->setIcon(0, icon(u"flow"_s));
    group->setFirstColumnSpanned(true);
    group->setExpanded(true);
    return group;
}

void DashboardPane::showCounts()
{
    for (int i = 0; i < 3; ++i) {
        QTreeWidgetItem *category = m_categories[i];
        for (int row = category->childCount() - 1; row >= 0; --row)
            if (!isProblem(category->child(row)) && category->child(row)->childCount() == 0)
                delete category->child(row);
        const int count = int(problemsBelow(category).size());
        category->setText(0, tr(categories[i].title) + u" – "_s + QLocale().toString(count));
        category->setForeground(0, count ? palette().text() : QBrush(tone(Tone::Quiet)));
    }
}

QMap<std::pair<QString, QString>, QString> DashboardPane::processProblems() const
{
    QMap<std::pair<QString, QString>, QString> problems;
    for (const QTreeWidgetItem *row : problemsBelow(m_categories[2]))
        problems.insert({row->data(0, Flow).toString(), row->data(0, Element).toString()}, row->text(6));
    return problems;
}

void DashboardPane::retryProcess(const QString &flowId, const QString &elementId)
{
    for (QTreeWidgetItem *row : problemsBelow(m_categories[2]))
        if (row->data(0, Flow) == flowId && row->data(0, Element) == elementId)
            return retry({row->data(0, Id).toString()});
}

bool DashboardPane::canRetrySelection() const
{
    return !problemsBelow(currentItem()).isEmpty();
}

void DashboardPane::retryCurrentSelection()
{
    retry(idsBelow(currentItem()));
}

// Retried jobs go at once, the others when the server no longer names them.
void DashboardPane::retry(const QStringList &ids)
{
    QStringList jobs;
    for (QTreeWidgetItem *job : problemsBelow(m_categories[0])) {
        const QString id = job->data(0, Id).toString();
        if (!ids.contains(id))
            continue;
        jobs << job->data(0, Failure).toString();
        m_problems.remove(id);
        delete job;
    }
    m_retried += jobs;
    showCounts();
    if (!ids.isEmpty())
        askForRetry(ids, jobs);
}

QFuture<void> DashboardPane::askForRetry(QStringList ids, QStringList jobs)
{
    const auto done = co_await m_connection.retryDashboardItems(ids);
    if (done != true) // they show again
        for (const QString &failure : jobs)
            m_retried.removeAll(failure);
}

void DashboardPane::contextMenuEvent(QContextMenuEvent *event)
{
    QTreeWidgetItem *item = currentItem(); // it may be gone, and another one current, before the menu is
    const auto textOf = [item](Role role) { return item ? item->data(0, role).toString() : QString(); };
    const QString flow = textOf(Flow), element = textOf(Element), path = textOf(Path);
    const QStringList ids = idsBelow(item);
    auto *menu = new QMenu(this);
    menu->setAttribute(Qt::WA_DeleteOnClose);
    menu->addAction(icon(u"flow"_s), tr("Show flow element"), this, [=, this] { emit showFlowElement(flow, element); })
        ->setEnabled(isProblem(item));
    menu->addAction(icon(u"job"_s), tr("Show job"), this, [=, this] { emit showJob(flow, element, path); })
        ->setEnabled(isProblem(item) && !path.isEmpty());
    menu->addSeparator();
    menu->addAction(icon(u"retry"_s), isProblem(item) ? tr("Retry item") : tr("Retry group"), this, [=, this] { retry(ids); })
        ->setEnabled(!ids.isEmpty());
    menu->addSeparator();
    addCopyCommands(*menu, *this);
    menu->addSeparator();
    QAction *grouping = menu->addAction(tr("Grouping on"), this, [this](bool on) {
        m_isGrouped = on;
        writeDesignerSetting(groupingKey, on);
        for (QTreeWidgetItem *row : std::exchange(m_problems, {}))
            delete row;
        showCounts();
        refresh();
    });
    grouping->setCheckable(true);
    grouping->setChecked(m_isGrouped);
    menu->popup(event->globalPos());
}

} // namespace GuiLib
