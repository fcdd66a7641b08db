/*
 * Polls the server for problems and shows them as rows below three fixed category headings, with a
 * group for each flow in between when grouping is on. refresh() fetches and parses an answer, and
 * showProblems() matches it by id with m_rows, deletes what is gone and hands new rows to
 * addRows(), which places, counts and sorts them. The tree owns the rows and m_rows only points to
 * them, so both must change together. A retry takes job rows away at once and makes refresh() drop
 * an answer that is still on its way.
 */
#include "designer/monitoring/dashboard_pane.h"

#include "corekit/files/job_name.h"
#include "designer/monitoring/pane_menus.h"
#include "designer/monitoring/polled_pane.h"
#include "designer/widgets/background.h"
#include "designer/widgets/designer_settings.h"
#include "designer/widgets/fitted_columns.h"
#include "designer/widgets/icons.h"
#include "designer/widgets/labels.h"
#include "designer/widgets/name_order.h"
#include "designer/widgets/tones.h"

#include <QContextMenuEvent>
#include <QHeaderView>
#include <QMouseEvent>
#include <QScrollBar>
#include <QStyledItemDelegate>

using namespace Qt::StringLiterals;

namespace GuiLib {

namespace {

// In the order of DashboardProblem::Category.
const struct
{
    // The untranslated title is also part of the settings key, so a changed title loses the saved
    // open state of its category.
    const char *title;
    const char *toolTip;
    const char *icon;
} dashboardCategories[] = {
    {QT_TRANSLATE_NOOP("GuiLib::DashboardPane", "Jobs"),
     QT_TRANSLATE_NOOP("GuiLib::DashboardPane", "This category lists jobs that have been moved to a problem jobs folder; click "
                                                "the control at the left to expand or collapse the category"),
     "job"},
    {QT_TRANSLATE_NOOP("GuiLib::DashboardPane", "File transfers"),
     QT_TRANSLATE_NOOP("GuiLib::DashboardPane",
                       "This category lists failing communication processes (FTP, email, local network file transfer); click the "
                       "control at the left to expand or collapse the category"),
     "mail"},
    {QT_TRANSLATE_NOOP("GuiLib::DashboardPane", "External processes"),
     QT_TRANSLATE_NOOP("GuiLib::DashboardPane",
                       "This category lists failing tools or configurators (i.e. third-party applications) other than "
                       "communication processes; click the control at the left to expand or collapse the category"),
     "application"},
};

// These are logical columns. The header texts and the widths in makeHeader() are listed in this
// order, whatever order the header shows.
enum DashboardColumn { TimeColumn, ModuleColumn, FlowColumn, ElementColumn, PrefixColumn, JobColumn, MessageColumn };

// Categories and flow groups keep their name, the settings key for being open, and groups their flow's id.
enum HeadingRole { HeadingName = Qt::UserRole, HeadingKey, HeadingFlow };

const QString groupingKey = u"Dashboard/GroupingPerFlow"_s;
const QString wrappingKey = u"Dashboard/WrapAround"_s;

// Rows are high enough for the job and the message; a tree asks for the height of a cell without telling its width.
class WrappingCells : public QStyledItemDelegate
{
public:
    explicit WrappingCells(QTreeView *view) : QStyledItemDelegate(view), m_view(*view) {}

    QSize sizeHint(const QStyleOptionViewItem &option, const QModelIndex &index) const override
    {
        const QSize oneLine = QStyledItemDelegate::sizeHint(option, index);
        if (!wraps(index))
            return oneLine;
        const QRect room(0, 0, m_view.columnWidth(index.column()) - space(3), 0);
        const QString text = breakable(index.data().toString());
        // The result is kept between one line and the height of the viewport: a text that needs
        // 900 pixels in a pane of 600 gets a row of 600.
        const int height = option.fontMetrics.boundingRect(room, Qt::TextWordWrap, text).height();
        // Nobody could scroll to the end of a row that is higher than the pane.
        return {oneLine.width(), std::max(oneLine.height(), std::min(height + space(2), m_view.viewport()->height()))};
    }

protected:
    // Painting must use the same breakable text that sizeHint() measured. Otherwise lines would
    // break at other places and the row height would not fit them.
    void initStyleOption(QStyleOptionViewItem *option, const QModelIndex &index) const override
    {
        QStyledItemDelegate::initStyleOption(option, index);
        if (wraps(index))
            option->text = breakable(option->text);
    }

private:
    bool wraps(const QModelIndex &index) const
    {
        return m_view.wordWrap() && (index.column() == JobColumn || index.column() == MessageColumn);
    }

    const QTreeView &m_view;
};

// The heading must be in the tree already, since spanning and expanding act through the view. The
// bare name is stored apart from the visible text because showCounts() rewrites that text, for
// example to "Jobs - 12", and starts from the name each time.
void makeHeading(QTreeWidgetItem &heading, const QString &name, const QString &settingsKey)
{
    heading.setData(0, HeadingName, name);
    heading.setData(0, HeadingKey, settingsKey);
    heading.setFirstColumnSpanned(true);
    // Expanding can emit itemExpanded, whose handler reads the settings key from the item, so the
    // key has to be stored before this.
    heading.setExpanded(readDesignerSetting(settingsKey + u"/isExpanded"_s, true).toBool());
}

} // namespace

// Makes its texts when they are painted: most of some thousand rows never are.
class DashboardPane::Row : public QTreeWidgetItem
{
public:
    explicit Row(const DashboardProblem &problem) : QTreeWidgetItem(UserType) { setProblem(problem); }

    // The item type is what makes the cast valid: rows are made with UserType, headings with the
    // default type. A heading or null gives null.
    static const Row *of(const QTreeWidgetItem *item)
    {
        return item && item->type() == UserType ? static_cast<const Row *>(item) : nullptr;
    }

    // Gives the row itself for a problem, all problems below for a heading, and an empty list for
    // null. Callers can thus pass the selected item without knowing what it is, or whether there
    // is one.
    static QList<const Row *> allAt(const QTreeWidgetItem *item)
    {
        if (const Row *row = of(item))
            return {row};
        QList<const Row *> rows;
        for (int i = 0; item && i < item->childCount(); ++i)
            rows += allAt(item->child(i));
        return rows;
    }

    const DashboardProblem &problem() const { return m_problem; }

    // The milliseconds must change with the problem, since sorting by time reads only them. The
    // row stores no text, so emitDataChanged() is what makes the view ask data() again.
    void setProblem(const DashboardProblem &problem)
    {
        m_problem = problem;
        m_milliseconds = problem.time.toMSecsSinceEpoch();
        emitDataChanged();
    }

    QVariant data(int column, int role) const override
    {
        if (role == Qt::DisplayRole)
            return textOf(column);
        if (role == Qt::ToolTipRole)
            return plainToolTip(textOf(column));
        if (role == Qt::ForegroundRole && column == MessageColumn)
            return tone(m_problem.isQueuedForRetry ? Tone::WarningText : Tone::Problem);
        return {};
    }

    // The other item is cast without a check for null, so only children of a heading that holds
    // nothing but problems may be sorted. The column comes from the tree, so a row can be compared
    // only while it is in one. Time is compared as a number, because its text follows the date
    // format of the locale.
    bool operator<(const QTreeWidgetItem &item) const override
    {
        const Row &other = *of(&item);
        const int column = treeWidget()->sortColumn();
        if (column == TimeColumn)
            return m_milliseconds < other.m_milliseconds;
        return nameOrder().compare(textOf(column), other.textOf(column)) < 0;
    }

private:
    QString textOf(int column) const
    {
        switch (column) {
        case TimeColumn:
            return QLocale().toString(m_problem.time, QLocale::ShortFormat);
        case ModuleColumn:
            return m_problem.module;
        case FlowColumn:
            return m_problem.flowName;
        case ElementColumn:
            return m_problem.elementName;
        case PrefixColumn:
            return ZECore::JobName::getPrefix(m_problem.job);
        case JobColumn:
            return ZECore::JobName::fileNameWithoutPrefix(m_problem.job);
        default:
            return m_problem.message;
        }
    }

    DashboardProblem m_problem;
    qint64 m_milliseconds = 0;
};

DashboardPane::DashboardPane(OstrelConnection &connection, QWidget *parent)
    : SteadyTree(parent), m_connection(connection), m_isGrouped(readDesignerSetting(groupingKey, false).toBool())
{
    setFrameShape(QFrame::NoFrame);
    setItemDelegate(new WrappingCells(this));
    makeHeader();
    setWrapped(readDesignerSetting(wrappingKey, true).toBool());
    // The headings are created in the order of the enum, so that a problem's category can serve as
    // index into m_categories.
    for (size_t i = 0; i < m_categories.size(); ++i) {
        const auto &category = dashboardCategories[i];
        m_categories[i] = new QTreeWidgetItem(this);
        m_categories[i]->setIcon(0, icon(QLatin1String(category.icon)));
        m_categories[i]->setToolTip(0, tr(category.toolTip));
        makeHeading(*m_categories[i], tr(category.title), u"Dashboard/"_s + QLatin1String(category.title));
    }
    // The headings have no visible text until this puts it together from name and count.
    showCounts();

    const auto remember = [](const QTreeWidgetItem *heading) {
        if (!Row::of(heading))
            writeDesignerSetting(heading->data(0, HeadingKey).toString() + u"/isExpanded"_s, heading->isExpanded());
    };
    connect(this, &QTreeWidget::itemExpanded, this, remember);
    connect(this, &QTreeWidget::itemCollapsed, this, remember);
    connect(this, &QTreeWidget::itemActivated, this, [this](const QTreeWidgetItem *item) {
        if (const Row *row = Row::of(item))
            emit showFlowElement(row->problem().flowId, row->problem().elementId);
    });
    auto *polling = new QTimer(this);
    // It is the window that is tested, not the pane: polling goes on while the pane is hidden in a
    // visible window, and rests while the window is minimized.
    connect(polling, &QTimer::timeout, this, [this] {
        if (window()->isVisible() && !window()->isMinimized())
            refresh();
    });
    polling->start(PolledPane::betweenPolls);
}

void DashboardPane::makeHeader()
{
    const std::pair<QString, QString> columns[] = {
        {tr("TimeStamp"), tr("The time when the problem was detected")},
        {tr("Module"), tr("The name of the module or tool from which the problem originated")},
        {tr("Flow"), tr("The name of the flow in which the problem originated")},
        {tr("Element"), tr("The name of the flow element from which the problem originated")},
        {tr("Job prefix"), tr("The unique name prefix of the job referred to in the message")},
        {tr("Job"), tr("The name of the problem job, or the name of the job for which the process problem was detected,\nor "
                       "blank if there is no jobs context (which is rare but possible)")},
        {tr("Message"), tr("A message that describes the problem")}};
    setColumnCount(int(std::size(columns)));
    for (int column = 0; column < columnCount(); ++column) {
        headerItem()->setText(column, columns[column].first);
        headerItem()->setToolTip(column, columns[column].second);
    }
    // Which job it is and what is wrong with it come first.
    header()->moveSection(MessageColumn, 1);
    // The first move has pushed the job from visual index 5 to 6, so its place is looked up. The
    // result is time, job, message, module, flow, element, prefix.
    header()->moveSection(header()->visualIndex(JobColumn), 1);
    // This must come before sortIndicatorChanged is connected: sortRows() goes through
    // m_categories, which the constructor fills only after makeHeader().
    header()->setSortIndicator(TimeColumn, Qt::DescendingOrder);
    const int depth = 3; // category, flow and problem
    // The widths go by logical column. The time gets extra room since it stands behind the
    // indentation: 60 pixels for three levels of 20.
    m_columns = new FittedColumns(*header(), MessageColumn,
                                  {{.usualText = usualTime(), .roomBeside = depth * indentation()},
                                   {.usualText = usualModule, .leastShare = 0.8},
                                   {.usualText = usualFlow, .leastShare = 0.7},
                                   {.usualText = usualElement, .leastShare = 0.7},
                                   {.usualText = usualPrefix},
                                   {.usualText = usualJob, .leastShare = 0.6},
                                   {.usualText = u"No outgoing connection accepts this job"_s, .leastShare = 0.7}});
    m_columns->keep(u"DashboardPane"_s);
    header()->setSectionsClickable(true);
    header()->setSortIndicatorShown(true);
    header()->setContextMenuPolicy(Qt::CustomContextMenu);
    // In the grouped view the heading above already names the flow.
    setColumnHidden(FlowColumn, m_isGrouped);
    connect(header(), &QHeaderView::sortIndicatorChanged, this, &DashboardPane::sortRows);
    // The height of a wrapped row depends on the column width. The delayed layout joins the many
    // signals of one drag instead of measuring all rows for each.
    connect(header(), &QHeaderView::sectionResized, this, [this] {
        if (wordWrap())
            scheduleDelayedItemsLayout();
    });
    connect(header(), &QWidget::customContextMenuRequested, this, [this](QPoint place) {
        auto *menu = new PaneMenu(this);
        addGroupingOption(*menu);
        menu->addResetColumns(*m_columns);
        menu->popup(header()->viewport()->mapToGlobal(place));
    });
}

// The headings store their colour, so it must be set again for a new palette, while rows ask for
// theirs when painted. The count keeps out an event that comes before the headings exist.
void DashboardPane::changeEvent(QEvent *event)
{
    SteadyTree::changeEvent(event);
    if (event->type() == QEvent::PaletteChange && topLevelItemCount() > 0)
        showCounts();
}

// A click on the empty area clears the current row as well as the selection, so the keyboard does
// not go on from a row that no longer looks chosen.
void DashboardPane::mousePressEvent(QMouseEvent *event)
{
    if (!indexAt(event->pos()).isValid())
        selectionModel()->clear();
    SteadyTree::mousePressEvent(event);
}

// Wrapped rows are limited to the height of the viewport, so they are measured again even if no
// column changes its width.
void DashboardPane::resizeEvent(QResizeEvent *event)
{
    SteadyTree::resizeEvent(event);
    if (wordWrap())
        scheduleDelayedItemsLayout();
}

// The arrow keys go on beside a problem that goes. At the top they would come to the heading, with which all jobs are retried.
void DashboardPane::rowsAboutToBeRemoved(const QModelIndex &parent, int first, int last)
{
    const bool hadCurrent = currentIndex().isValid();
    SteadyTree::rowsAboutToBeRemoved(parent, first, last);
    if (!hadCurrent || currentIndex().isValid())
        return;
    // This is reached only if there was a current row and the base class left none. When rows from
    // 4 on go, row 3 becomes current; when they go from 0 on, the heading does.
    const QModelIndex above = first > 0 ? model()->index(first - 1, 0, parent) : parent;
    // Without this the view would scroll to the new current row. NoUpdate leaves the selection
    // alone, so the retry commands, which go by the selection, do not pass to a neighbour.
    setAutoScroll(false);
    selectionModel()->setCurrentIndex(above, QItemSelectionModel::NoUpdate);
    setAutoScroll(true);
}

void DashboardPane::showEvent(QShowEvent *event)
{
    SteadyTree::showEvent(event);
    refresh();
}

// The event loop runs during each wait, so the timer, a show event or a retry can come in between.
// m_isAsking turns further calls away until this one is through.
QFuture<void> DashboardPane::refresh()
{
    if (m_isAsking)
        co_return;
    m_isAsking = true;
    co_await m_connection.idle();
    // Read after the wait for idle and just before the request, so that only retries made later
    // count. If it is 3 here and one retry follows, 4 differs from 3 and the answer is dropped;
    // the next poll asks anew.
    const int retriesBefore = m_retries;
    const auto answer = co_await m_connection.getDashboardData();
    // An answer equal to the last one shown is neither parsed nor displayed again.
    if (answer && *answer != m_lastAnswer) {
        const auto problems = co_await inBackground(readDashboardData, *answer);
        // When no list results, m_lastAnswer stays as it is, so the same text is tried again at
        // the next poll. It is set before showProblems(), because a listener to problemsChanged
        // may retry, which clears it.
        if (problems && *problems && m_retries == retriesBefore) {
            m_lastAnswer = *answer;
            showProblems(**problems);
        }
    }
    m_isAsking = false;
}

// Rows are kept by their ids, so that the selection and the place stay.
void DashboardPane::showProblems(const QList<DashboardProblem> &problems)
{
    // A persistent index follows its row while others come and go. At the very top it stays
    // invalid and scrollTo() then does nothing, so new problems at the top come into view.
    const QPersistentModelIndex topRow = verticalScrollBar()->value() > 0 ? indexAt({0, 0}) : QModelIndex();
    // Both states are taken before any row changes and compared at the end, so that listeners hear
    // only of changes that concern them.
    const auto processesBefore = processProblems();
    const bool couldRetry = canRetrySelection();
    // At first all rows count as gone, and those that the answer still names are taken back. With
    // rows a and b and an answer of b and c, b is kept, c is added and a is deleted.
    QHash<QString, Row *> gone = std::exchange(m_rows, {});
    QList<Row *> added;
    for (const DashboardProblem &problem : problems) {
        // If an answer names an id twice, the first entry counts. A second row would be in the
        // tree without m_rows knowing it.
        if (m_rows.contains(problem.id))
            continue;
        // When its flow is renamed, it goes below the new name.
        const Row *before = gone.value(problem.id);
        const bool stays = before && before->problem().flowName == problem.flowName;
        Row *row = stays ? gone.take(problem.id) : nullptr;
        if (!row) {
            row = new Row(problem);
            added << row;
        } else if (row->problem() != problem) {
            row->setProblem(problem);
        }
        m_rows.insert(problem.id, row);
    }
    // Deleting a row also takes it out of the tree. It comes before addRows() so that the counts
    // are right; a group that is emptied here still exists there, and can receive a new problem of
    // its flow.
    qDeleteAll(gone);
    addRows(added);
    // Problems that come and go above must not put another one under the mouse.
    const int across = horizontalScrollBar()->value();
    scrollTo(topRow, PositionAtTop);
    // scrollTo() may also move sideways, so the horizontal position is put back.
    horizontalScrollBar()->setValue(across);
    if (processProblems() != processesBefore || canRetrySelection() != couldRetry)
        emit problemsChanged();
}

// Also called with an empty list, since counts and order must follow rows that went or changed.
// Rows are collected by parent first, so that each heading gets its new children in one insertion.
void DashboardPane::addRows(const QList<Row *> &rows)
{
    QHash<QTreeWidgetItem *, QList<QTreeWidgetItem *>> byParent;
    for (Row *row : rows)
        byParent[parentFor(row->problem())] << row;
    for (const auto &[parent, children] : byParent.asKeyValueRange())
        parent->addChildren(children);
    showCounts();
    sortRows();
}

// A group is found by flow id and name together, so a renamed flow gets a new group, and
// showCounts() removes the old one once it is empty. Problems without a flow id gather under
// "Server". The open state is saved by name, so a group that returns opens as it was left.
QTreeWidgetItem *DashboardPane::parentFor(const DashboardProblem &problem)
{
    QTreeWidgetItem *category = m_categories[problem.category];
    if (!m_isGrouped)
        return category;
    const QString name = problem.flowId.isEmpty() ? tr("Server") : problem.flowName;
    for (int i = 0; i < category->childCount(); ++i)
        if (category->child(i)->data(0, HeadingFlow) == problem.flowId && category->child(i)->data(0, HeadingName) == name)
            return category->child(i);
    auto *group = new QTreeWidgetItem(category);
    group->setData(0, HeadingFlow, problem.flowId);
    group->setIcon(0, icon(u"flow"_s));
    group->setToolTip(0, plainToolTip(name));
    makeHeading(*group, name, category->data(0, HeadingKey).toString() + u'/' + name);
    return group;
}

// Only problems are sorted; categories and groups keep their order.
void DashboardPane::sortRows()
{
    const auto sortBelow = [this](QTreeWidgetItem *heading) {
        heading->sortChildren(header()->sortIndicatorSection(), header()->sortIndicatorOrder());
    };
    for (QTreeWidgetItem *category : m_categories) {
        if (!m_isGrouped)
            sortBelow(category);
        for (int i = 0; m_isGrouped && i < category->childCount(); ++i)
            sortBelow(category->child(i));
    }
}

// Besides writing the counts this deletes empty groups, so pointers to groups must not be kept
// across a call.
void DashboardPane::showCounts()
{
    const auto showCount = [](QTreeWidgetItem &heading, int count) {
        heading.setText(0, heading.data(0, HeadingName).toString() + u" - "_s + QLocale().toString(count));
    };
    for (QTreeWidgetItem *category : m_categories) {
        int count = m_isGrouped ? 0 : category->childCount();
        // Backwards, because a deletion shifts the groups behind it. With groups of 2, 0 and 3
        // problems the middle one goes and the total is 5; going forwards, the third would move to
        // index 1 and be skipped.
        for (int i = category->childCount() - 1; m_isGrouped && i >= 0; --i) {
            QTreeWidgetItem *group = category->child(i);
            count += group->childCount();
            showCount(*group, group->childCount());
            if (group->childCount() == 0)
                delete group;
        }
        showCount(*category, count);
        category->setForeground(0, tone(count > 0 ? Tone::Problem : Tone::Quiet));
    }
}

// Deleting a group deletes its rows too, so each problem is first copied into a new row, and
// m_rows is filled with the copies. The selection goes with the old rows. m_isGrouped must change
// before addRows(), which chooses parents and counts by it.
void DashboardPane::setGrouped(bool isGrouped)
{
    QList<Row *> rows;
    for (const Row *row : std::exchange(m_rows, {})) {
        rows << new Row(row->problem());
        m_rows.insert(row->problem().id, rows.last());
    }
    for (QTreeWidgetItem *category : m_categories)
        qDeleteAll(category->takeChildren());
    m_isGrouped = isGrouped;
    setColumnHidden(FlowColumn, isGrouped);
    addRows(rows);
}

void DashboardPane::setWrapped(bool isWrapped)
{
    setWordWrap(isWrapped);
    // With uniform heights the view takes the height of one row for all, which fits only rows of
    // one line.
    setUniformRowHeights(!isWrapped);
    scheduleDelayedItemsLayout();
}

// The walk through allAt() finds the problems with and without groups. If an element has two, the
// message of the later row replaces the earlier one.
QMap<std::pair<QString, QString>, QString> DashboardPane::processProblems() const
{
    QMap<std::pair<QString, QString>, QString> problems;
    for (const Row *row : Row::allAt(m_categories[DashboardProblem::Processes]))
        problems.insert({row->problem().flowId, row->problem().elementId}, row->problem().message);
    return problems;
}

// A script element may have two: one for its waiting jobs, and one for its timer.
void DashboardPane::retryProcess(const QString &flowId, const QString &elementId)
{
    QStringList ids;
    for (const Row *row : Row::allAt(m_categories[DashboardProblem::Processes])) {
        if (row->problem().flowId == flowId && row->problem().elementId == elementId)
            ids << row->problem().id;
    }
    retry(ids);
}

// The optional tells "any flow" from an empty flow id: without a value nothing is filtered, while
// an empty id picks only the problems that belong to no flow.
QStringList DashboardPane::retriableIds(const QTreeWidgetItem *item, const std::optional<QString> &flowId)
{
    QStringList ids;
    for (const Row *row : Row::allAt(item))
        if (!row->problem().isQueuedForRetry && (!flowId || row->problem().flowId == *flowId))
            ids << row->problem().id;
    return ids;
}

bool DashboardPane::canRetrySelection() const
{
    // Without a selection value(0) is null, which gives an empty list and so false.
    return !retriableIds(selectedItems().value(0)).isEmpty();
}

void DashboardPane::retryCurrentSelection()
{
    retry(retriableIds(selectedItems().value(0)));
}

// Retried jobs go at once, other problems when the server no longer names them. A job that the server has not taken back shows
// again with the next answer.
void DashboardPane::retry(const QStringList &ids)
{
    if (ids.isEmpty())
        return;
    // The ids may come from a menu that was opened before the last answer, so some may have no row
    // any more; these are passed over here but still sent. A row leaves m_rows before it is
    // deleted, so no dead pointer stays behind.
    for (const QString &id : ids)
        if (const Row *row = m_rows.value(id); row && row->problem().category == DashboardProblem::Jobs)
            delete m_rows.take(id);
    showCounts();
    // The counter makes refresh() drop an answer requested before this retry. Clearing the last
    // answer matters if the server then sends the same text again: it would otherwise be skipped
    // as known, and a job that is still in trouble would not come back.
    ++m_retries;
    m_lastAnswer.clear();
    m_connection.retryDashboardItems(ids);
    emit problemsChanged();
}

void DashboardPane::addGroupingOption(PaneMenu &menu)
{
    menu.addOption(tr("Grouping on"), m_isGrouped, [this](bool isOn) {
        writeDesignerSetting(groupingKey, isOn);
        setGrouped(isOn);
    });
}

// The commands keep ids and copies, since the row may be gone before the menu is.
void DashboardPane::contextMenuEvent(QContextMenuEvent *event)
{
    const QTreeWidgetItem *item = selectedItems().value(0);
    // Climbs to the top level, so for a selected category both pointers are equal, and without a
    // selection both are null.
    const QTreeWidgetItem *category = item;
    while (category && category->parent())
        category = category->parent();
    const Row *row = Row::of(item);
    const DashboardProblem problem = row ? row->problem() : DashboardProblem();
    // For a problem the group is all of its flow within the category, also when grouping is off;
    // for a group heading it is what lies below. It stays empty for a category or no selection,
    // which disables the command.
    QStringList ofGroup;
    if (item != category)
        ofGroup = row ? retriableIds(category, problem.flowId) : retriableIds(item);

    auto *menu = new PaneMenu(this);
    menu->add("flow", tr("Show flow element"), row, [this, problem] { emit showFlowElement(problem.flowId, problem.elementId); });
    menu->add("job", tr("Show job"), row, [this, problem] { emit showJob(problem.flowId, problem.elementId, problem.path); });
    menu->addSeparator();
    const std::pair<QString, QStringList> retries[] = {
        {tr("Retry item"), retriableIds(row)}, {tr("Retry group"), ofGroup}, {tr("Retry category"), retriableIds(category)}};
    for (const auto &[text, ids] : retries)
        menu->add("retry", text, !ids.isEmpty(), [this, ids = ids] { retry(ids); });
    menu->addSeparator();
    menu->addCopyCommands(*this);
    menu->addSeparator();
    addGroupingOption(*menu);
    menu->addOption(tr("Wrap text"), wordWrap(), [this](bool isOn) {
        writeDesignerSetting(wrappingKey, isOn);
        setWrapped(isOn);
    });
    menu->popup(event->globalPos());
}

} // namespace GuiLib
