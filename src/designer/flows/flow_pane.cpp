/*
 * Keeps two views of the flows in one stack, the tree of groups and the list of search results,
 * and ties their selection to the flows on the canvas. A selection made here goes out through
 * selectionChanged(), and a change on the canvas comes back through shownChanged(). Both set
 * m_isSelecting while they work, so that neither answers the other. Searches wait for a background
 * task and fill the list when it is done, after which showFlows() picks the page by the search
 * terms. The current page in turn decides through isSearching() which of the two views the other
 * methods read.
 */
#include "designer/flows/flow_pane.h"

#include "designer/flows/flow_row.h"
#include "designer/flows/flow_tree.h"
#include "designer/properties/property.h"
#include "designer/widgets/await.h"
#include "designer/widgets/background.h"
#include "designer/widgets/icons.h"
#include "designer/widgets/name_order.h"
#include "designer/widgets/pane_frame.h"
#include "designer/widgets/search_field.h"
#include "env/xml_key.h"

#include <QClipboard>
#include <QContextMenuEvent>
#include <QGuiApplication>
#include <QKeyEvent>
#include <QListWidget>
#include <QMenu>
#include <QStackedWidget>

using namespace Qt::StringLiterals;

namespace Pictora {

namespace {

constexpr int markerDigits = 2;
constexpr int markersOfAKind = 4;

// The options of the search field, in the order of its menu.
enum SearchOption { Names, Descriptions, ElementNames, PropertyNames, PropertyValues, SortByName };

using Found = QMap<QString, FlowSearch::Hits>; // by flow
using ZECore::XMLKey;

// Reads snapshots, in the background.
QFuture<Found> searchAll(const FlowSearch &search, const QList<ZECore::FlowPtr> &flows)
{
    // Both are captured by value, because the work goes on after the references passed in may be
    // gone.
    return GuiLib::inBackground([search, flows] {
        // A flow without a match gets no entry. search() relies on that when it decides which
        // flows to list.
        Found found;
        for (const ZECore::FlowPtr &flow : flows)
            if (const FlowSearch::Hits hits = search.in(*flow); hits.matches)
                found.insert(flow->getId(), hits);
        return found;
    });
}

} // namespace

// m_frame is built around m_views, so it has to stay declared after it in the class.
FlowPane::FlowPane(FlowManager &flows, FlowExchange &exchange, ShownFlows &shown, QWidget *parent)
    : QWidget(parent), m_flows(flows), m_shown(shown),
      m_search(new SearchWidgetBase(tr("Search flows"), u"FlowsPane/SearchHistory"_s)), m_tree(new FlowTree(flows)),
      m_results(new QListWidget), m_views(new QStackedWidget), m_frame(new GuiLib::PaneFrame(m_views))
{
    setObjectName(u"flowsPane"_s);
    m_search->setToolTip(tr("Enter text to search flows using its name and element's names"));
    // The order has to match SearchOption, whose values are the indexes into this list.
    m_options = {m_search->addOption(tr("&Search flow names"), true),
                 m_search->addOption(tr("&Search flow description"), true),
                 m_search->addOption(tr("&Search flow element names"), true),
                 m_search->addOption(tr("&Search flow element property names"), false),
                 m_search->addOption(tr("&Search flow element property values"), false),
                 m_search->addOption(tr("&Sort alphabetically"), false)};
    m_results->setFrameShape(QFrame::NoFrame);
    m_results->setSelectionMode(QAbstractItemView::ExtendedSelection);
    m_results->setObjectName(u"flowResults"_s);
    m_results->installEventFilter(this);
    // The first widget added becomes the current page, so the pane starts with the tree and
    // isSearching() is false. The stack also becomes the parent of both views.
    m_views->addWidget(m_tree);
    m_views->addWidget(m_results);

    m_search->layOutAbove(*m_frame, *this);
    // Stays busy until load() has filled the tree.
    m_frame->setBusy(true);

    connect(m_search, &SearchWidgetBase::search, this, &FlowPane::search);
    connect(m_search, &SearchWidgetBase::downPressed, this, [this] {
        if (isSearching() && !m_results->currentItem())
            m_results->setCurrentRow(0);
        m_views->currentWidget()->setFocus(Qt::TabFocusReason);
    });
    connect(m_tree, &QTreeWidget::itemSelectionChanged, this, &FlowPane::selectionChanged);
    connect(m_results, &QListWidget::itemSelectionChanged, this, &FlowPane::selectionChanged);
    // Once search() runs without terms, it brings the tree back and selects there what was chosen
    // among the results.
    connect(m_results, &QListWidget::itemActivated, m_search, &QLineEdit::clear);
    connect(m_tree, &FlowTree::packagesDropped, &exchange, &FlowExchange::importFlows);
    connect(m_tree, &FlowTree::copiesWanted, &exchange, &FlowExchange::duplicateFlows);
    connect(m_tree, &FlowTree::deletionWanted, this, [this] { runFirstOf({u"deleteFlowsAction"_s}); });
    // Activation is tried first, so deactivation runs only when no enabled activate command is
    // there.
    connect(m_tree, &FlowTree::activated, this, [this] { runFirstOf({u"activateFlowsAction"_s, u"deactivateFlowsAction"_s}); });
    connect(m_tree, &FlowTree::groupChanged, this, &FlowPane::groupChanged);
    connect(&flows, &FlowManager::successorComes, m_tree, &FlowTree::awaitSuccessor);
    // During a search the selection is taken from the results, so groups still selected in the
    // hidden tree are not part of it.
    connect(&exchange, &FlowExchange::deletionBegins, this, [this] {
        if (!isSearching())
            m_tree->rememberSelectedGroups();
    });
    connect(&exchange, &FlowExchange::flowsDeleted, m_tree, &FlowTree::removeRememberedGroups);
    connect(&flows, &FlowManager::flowAdded, this,
            [this](const FlowView *flow, FlowMaker maker) { m_tree->addFlow(flow->flowId(), maker); });
    connect(&flows, &FlowManager::flowRemoved, m_tree, &FlowTree::removeFlow);
    connect(&flows, &FlowManager::flowsChanged, this, &FlowPane::showFlows);
    connect(&shown, &ShownFlows::changed, this, &FlowPane::shownChanged);
}

// Triggers the first of these commands of the main window that is enabled.
void FlowPane::runFirstOf(const QStringList &names)
{
    // The names are the outer loop, so their order decides, not the order in which the actions
    // were added. Nothing happens when none is enabled.
    for (const QString &name : names)
        for (QAction *action : actions())
            if (action->objectName() == name && action->isEnabled())
                return action->trigger();
}

void FlowPane::load()
{
    // Holds back selection signals while the tree is being filled. The call of selectionChanged()
    // at the end then handles the final state once.
    m_isSelecting = true;
    m_tree->load();
    m_isSelecting = false;
    m_frame->setBusy(false);
    showFlows();
    selectionChanged();
}

void FlowPane::setCreateAction(QAction *createFlow)
{
    m_create = createFlow;
    // The frame gets the action together with the text for an empty list, so that has to be set
    // again.
    showFlows();
}

void FlowPane::showFlows()
{
    m_tree->refreshChanged();
    refreshResults();
    // The page has to be switched before isSearching() is asked below, since that looks at the
    // current page.
    m_views->setCurrentWidget(m_search->terms().isEmpty() ? static_cast<QWidget *>(m_tree) : m_results);
    if (isSearching())
        m_frame->setEmptyText(m_results->count() ? QString() : tr("No flow matches."));
    else
        m_frame->setEmptyText(m_flows.flows().isEmpty() ? tr("There are no flows yet.") : QString(), m_create);
}

// Updates the names and states of the search results, and drops deleted flows.
void FlowPane::refreshResults()
{
    // Runs backwards because deleting a row moves up those after it. If row 1 of three goes, the
    // old row 2 becomes row 1, but it has been visited already.
    for (int i = m_results->count() - 1; i >= 0; --i) {
        QListWidgetItem *row = m_results->item(i);
        const FlowView *view = m_flows.flow(row->data(Qt::UserRole).toString());
        if (!view) {
            delete row;
            continue;
        }
        const QString description = view->flow()->getHeader().getFieldAsString(XMLKey::DESCRIPTION);
        row->setText(view->flowName());
        row->setIcon(flowStateIcon(view->shownState()));
        row->setToolTip(flowToolTip(view->flowName(), view->shownState(), description));
    }
}

QFuture<void> FlowPane::search()
{
    // Taken before the wait and compared after it. If a second search starts while the first one
    // waits, m_searches is 2 and the first still holds 1, so it leaves without touching the list.
    const int number = ++m_searches;
    FlowSearch wanted{m_search->terms(),
                      m_options[Names]->isChecked(),
                      m_options[Descriptions]->isChecked(),
                      m_options[ElementNames]->isChecked(),
                      m_options[PropertyNames]->isChecked(),
                      m_options[PropertyValues]->isChecked()};
    // The flows and the terms are collected before the wait. The background task gets only these,
    // not the views.
    QList<ZECore::FlowPtr> flows;
    for (const FlowView *view : m_flows.flows())
        flows << view->flow();
    Found found;
    // Without terms there is nothing to wait for and found stays empty. A background task that
    // yields no value counts as a search without hits.
    if (!wanted.terms.isEmpty())
        found = (co_await searchAll(wanted, flows)).value_or(Found());
    if (number != m_searches)
        // A newer search has begun.
        co_return;
    // Clearing the list drops its selection. Without the flag, selectionChanged() would pass that
    // on and empty the canvas.
    m_isSelecting = true;
    m_results->clear();
    // Asked for again, since flows may have come or gone during the wait. One that was added
    // meanwhile is not in found and is not listed.
    QList<FlowView *> all = m_flows.flows();
    // The sort is stable, so flows that compare equal keep the manager's order.
    if (m_options[SortByName]->isChecked())
        std::ranges::stable_sort(all, [](const FlowView *one, const FlowView *other) {
            return GuiLib::nameOrder().compare(one->flowName(), other->flowName()) < 0;
        });
    for (FlowView *view : std::as_const(all)) {
        // Also done for flows that were not found. They get an empty list, which removes the hits
        // of the search before.
        view->setSearchHits(found.value(view->flowId()).elementIds);
        if (!found.contains(view->flowId()))
            continue;
        // Icon and tooltip are still missing here. refreshResults() adds them when showFlows() is
        // called below.
        auto *row = new QListWidgetItem(view->flowName(), m_results);
        row->setData(Qt::UserRole, view->flowId());
    }
    m_isSelecting = false;
    // Has to come before shownChanged(), which would otherwise still find the results page and
    // take the search as going on.
    showFlows();
    if (wanted.terms.isEmpty())
        shownChanged(); // the list comes back with what was chosen among the results
    emit searched();
}

QStringList FlowPane::selectedFlowIds() const
{
    if (!isSearching())
        return m_tree->selectedFlowIds();
    QStringList ids;
    for (const QListWidgetItem *row : m_results->selectedItems())
        ids << row->data(Qt::UserRole).toString();
    return ids;
}

QString FlowPane::selectedText() const
{
    if (!isSearching())
        return m_tree->selectedText();
    QStringList names;
    for (const QListWidgetItem *row : m_results->selectedItems())
        names << row->text();
    return names.join(u'\n');
}

bool FlowPane::isSearching() const
{
    // The page is asked, not the search field, whose text may already have changed while the
    // results are still on their way.
    return m_views->currentWidget() == m_results;
}

bool FlowPane::hasSelection() const
{
    return isSearching() ? !m_results->selectedItems().isEmpty() : !m_tree->selectedItems().isEmpty();
}

void FlowPane::selectionChanged()
{
    if (m_isSelecting)
        return;
    QList<FlowView *> flows;
    for (const QString &id : selectedFlowIds())
        if (FlowView *view = m_flows.flow(id))
            flows << view;
    // Keeps shownChanged() from answering this call by setting the selection once more.
    m_isSelecting = true;
    m_shown.show(flows);
    m_isSelecting = false;
    // The properties pane is to show what was chosen here, not an element that was selected before.
    if (FlowView *only = m_shown.current())
        only->select({});
    m_tree->save();
    // Sent after a change of the selection even if the group is still the same.
    emit groupChanged();
}

std::unique_ptr<GuiLib::PropertyCollection> FlowPane::groupProperties()
{
    return isSearching() ? nullptr : m_tree->groupProperties();
}

// The canvas has changed on its own: a tile was opened, a flow created.
void FlowPane::shownChanged()
{
    if (m_isSelecting)
        return;
    QStringList ids;
    for (const FlowView *view : m_shown.flows())
        ids << view->flowId();
    m_isSelecting = true;
    // The tree is updated even while it is hidden, so that it is right when the search ends.
    m_tree->selectFlows(ids);
    // selectResults() runs only during a search. In the tree the flows count as listed.
    const bool areListed = !isSearching() || selectResults(ids);
    m_isSelecting = false;
    m_tree->save();
    // The results cannot show a flow that they do not contain, so the search is given up in favour
    // of the tree.
    if (!areListed)
        m_search->clear();
}

// False when the search has not found all of these flows.
bool FlowPane::selectResults(const QStringList &ids)
{
    // With three ids of which two have a row, found is 2 and the answer is false. An empty list of
    // ids deselects all rows and gives true.
    int found = 0;
    for (int i = 0; i < m_results->count(); ++i) {
        QListWidgetItem *row = m_results->item(i);
        const bool isWanted = ids.contains(row->data(Qt::UserRole).toString());
        row->setSelected(isWanted);
        found += isWanted;
    }
    return found == ids.size();
}

bool FlowPane::hasPlaceForNew() const
{
    // Having nothing selected is fine too.
    return !isSearching() && m_tree->selectedTops().size() <= 1;
}

void FlowPane::editName(const QString &id)
{
    m_tree->editName(id);
}

void FlowPane::markSelectedFlows(const QString &marker)
{
    m_tree->markSelection(marker);
}

QMenu *FlowPane::makeMarkerMenu(QWidget *parent)
{
    auto *menu = new QMenu(tr("Set marker"), parent);
    menu->setIcon(GuiLib::icon(u"marker"_s));
    const QStringList names = markerNames();
    for (int number = 0; number < names.size(); ++number) {
        // The marker is the position in markerNames(), padded to two digits: 7 becomes "07".
        // Reordering the names would therefore give them other icons and marker values.
        const QString marker = QString::number(number).rightJustified(markerDigits, u'0');
        menu->addAction(GuiLib::icon(u"markers/"_s + marker), names[number], this, [this, marker] { markSelectedFlows(marker); });
        // Separators follow the numbers 3, 7, 11 and so on, since (3 + 1) % 4 is 0.
        if ((number + 1) % markersOfAKind == 0)
            menu->addSeparator();
    }
    menu->addAction(tr("No marker"), this, [this] { markSelectedFlows({}); });
    return menu;
}

void FlowPane::contextMenuEvent(QContextMenuEvent *event)
{
    auto *menu = new QMenu(this);
    menu->setObjectName(u"flowsMenu"_s);
    // popup() returns at once, so the menu has to outlive this method and delete itself when it
    // closes.
    menu->setAttribute(Qt::WA_DeleteOnClose);
    const bool isTree = !isSearching();
    // False during a search, which disables the commands that work on the tree's selection. "Copy
    // text" asks the method of the same name instead, because it serves both views.
    const bool hasSelection = isTree && this->hasSelection();
    menu->addActions(actions());
    menu->addSeparator();
    menu->addAction(GuiLib::icon(u"group-new"_s), tr("New group"), m_tree, &FlowTree::addGroup)->setEnabled(isTree);
    menu->addMenu(makeMarkerMenu(menu))->setEnabled(hasSelection);
    menu->addSeparator();
    menu->addAction(GuiLib::icon(u"copy"_s), tr("Copy"), m_tree, &FlowTree::copySelection)->setEnabled(hasSelection);
    menu->addAction(GuiLib::icon(u"paste"_s), tr("Paste"), m_tree, &FlowTree::paste)->setEnabled(isTree && m_tree->canPaste());
    menu->addAction(tr("Copy text"), this, [this] { QGuiApplication::clipboard()->setText(selectedText()); })
        ->setEnabled(this->hasSelection());
    // The cast needs the pages of the stack to be item views, as the tree and the list are.
    menu->addAction(tr("Select all"), static_cast<QAbstractItemView *>(m_views->currentWidget()), &QAbstractItemView::selectAll);
    menu->addSeparator();
    menu->addAction(m_tree->markerColumnAction());
    menu->popup(event->globalPos());
}

// While the results have the focus, "Select all" and Delete are for them, not for the elements on the canvas.
bool FlowPane::eventFilter(QObject *, QEvent *event)
{
    // The pointer may be used only after the type has been checked, since other events pass
    // through here too. Both types tested below are key events.
    const auto *key = static_cast<QKeyEvent *>(event);
    if (event->type() == QEvent::ShortcutOverride && key->matches(QKeySequence::SelectAll)) {
        // An accepted override makes Qt send the key to the list as an ordinary key press instead
        // of triggering a shortcut. The list then selects its own rows.
        event->accept();
        return true;
    }
    if (event->type() != QEvent::KeyPress || (key->key() != Qt::Key_Delete && key->key() != Qt::Key_Backspace))
        return false;
    runFirstOf({u"deleteFlowsAction"_s});
    // The key is used up even when the delete command is disabled and nothing was run.
    return true;
}

} // namespace Pictora
