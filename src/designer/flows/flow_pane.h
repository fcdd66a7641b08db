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

    QStringList selectedFlowIds() const; // those of selected groups included
    bool isSearching() const;
    bool hasSelection() const;   // an empty group, too
    bool hasPlaceForNew() const; // not while searching, nor with several rows selected
    void editName(const QString &id);
    void markSelectedFlows(const QString &marker);
    void setCreateAction(QAction *createFlow);
    void load(); // the stored arrangement
    QMenu *makeMarkerMenu(QWidget *parent);
    std::unique_ptr<GuiLib::PropertyCollection> groupProperties(); // of the one group selected, or null

signals:
    void groupChanged(); // another one is selected, or it has another name

protected:
    void contextMenuEvent(QContextMenuEvent *event) override;

private:
    void runFirstOf(const QStringList &names);
    void showFlows();
    void refreshResults();
    QFuture<void> search();
    QString selectedText() const;
    void selectionChanged();
    void shownChanged();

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
    int m_searches = 0; // the last one counts
};

} // namespace Pictora
