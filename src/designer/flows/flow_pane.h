#pragma once

#include "designer/flows/flow_exchange.h"
#include "designer/flows/flow_search.h"

#include <QWidget>

namespace GuiLib {
class PaneFrame;
class PropertyCollection;
class SearchWidgetBase;
} // namespace GuiLib

class QListWidget;
class QMenu;
class QStackedWidget;

namespace Pictora {

class FlowTree;

// The list of flows: grouped, or the flat result of a search. What is selected is on the canvas. Commands of the main window
// reach its context menu as the widget's own actions().
class FlowPane : public QWidget
{
    Q_OBJECT

public:
    FlowPane(FlowManager &flows, FlowExchange &exchange, ShownFlows &shown, QWidget *parent = nullptr);

    // Includes the flows of selected groups.
    QStringList selectedFlowIds() const;

    bool isSearching() const;

    // An empty group counts as a selection.
    bool hasSelection() const;

    // False while searching and while several rows are selected.
    bool hasPlaceForNew() const;

    void editName(const QString &id);
    void markSelectedFlows(const QString &marker);
    void setCreateAction(QAction *createFlow);

    // Loads the stored arrangement.
    void load();

    QMenu *makeMarkerMenu(QWidget *parent);

    // The properties of the selected group, or null unless exactly one is selected.
    std::unique_ptr<GuiLib::PropertyCollection> groupProperties();

signals:
    // Another group is selected, or the selected one was renamed.
    void groupChanged();

    // Other flows are listed: those that were searched for, or all again.
    void searched();

protected:
    void contextMenuEvent(QContextMenuEvent *event) override;
    bool eventFilter(QObject *results, QEvent *event) override;

private:
    void runFirstOf(const QStringList &names);
    void showFlows();
    void refreshResults();
    QFuture<void> search();
    QString selectedText() const;
    void selectionChanged();
    void shownChanged();
    bool selectResults(const QStringList &ids);

    FlowManager &m_flows;
    ShownFlows &m_shown;
    GuiLib::SearchWidgetBase *m_search;
    QList<QAction *> m_options;
    FlowTree *m_tree;
    QListWidget *m_results;
    QStackedWidget *m_views;
    GuiLib::PaneFrame *m_frame;
    QAction *m_create = nullptr;
    bool m_isSelecting = false;

    // Numbers the searches, so that only the latest shows its result.
    int m_searches = 0;
};

} // namespace Pictora
