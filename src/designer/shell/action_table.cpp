#include "designer/shell/action_table.h"

#include "designer/canvas/canvas_edits.h"
#include "designer/canvas/flow_clipboard.h"
#include "designer/canvas/flow_design_area.h"
#include "designer/canvas/flow_view.h"
#include "designer/users/users_pane.h"

namespace Pictora {

namespace {

template<bool (FlowView::*test)() const>
bool anySelected(const Situation &now)
{
    return std::any_of(now.flows.begin(), now.flows.end(), [](const FlowView *flow) { return (flow->*test)(); });
}

bool canPrint(const Situation &now)
{
    return now.canvasOpen && now.view;
}
bool isConnected(const Situation &now)
{
    return now.connected;
}
bool canStartProcessing(const Situation &now)
{
    return now.connected && !now.processing;
}
bool canStopProcessing(const Situation &now)
{
    return now.connected && now.processing && now.anyRunning;
}
bool canUndo(const Situation &now)
{
    return now.isEditable() && const_cast<FlowView *>(now.view)->undoStack().canUndo();
}
bool canRedo(const Situation &now)
{
    return now.isEditable() && const_cast<FlowView *>(now.view)->undoStack().canRedo();
}
bool canCopy(const Situation &now)
{
    return now.isEditable() && now.canvasFocused && now.areElements;
}
bool canPaste(const Situation &now)
{
    return now.canPaste && now.canvasFocused;
}
bool canDelete(const Situation &now)
{
    return now.isEditable() && now.canvasFocused && now.selected;
}
bool canSelectAll(const Situation &now)
{
    return now.isEditable();
}
bool canAlign(const Situation &now)
{
    return now.isEditable() && now.selected > 1 && now.areElements;
}
bool canHold(const Situation &now)
{
    return now.canvasOpen && now.canHold;
}
bool canRetry(const Situation &now)
{
    return now.canRetry;
}
bool areMessagesOpen(const Situation &now)
{
    return now.messagesOpen;
}
bool areStatisticsOpen(const Situation &now)
{
    return now.connected && now.statisticsOpen;
}
bool canCreateFlow(const Situation &now)
{
    return now.connected && now.flowsOpen && now.placeForNew;
}
bool canDuplicateFlows(const Situation &now)
{
    return now.connected && now.flowsOpen && !now.flows.isEmpty() && !now.searchesFlows;
}
bool canDeleteFlows(const Situation &now)
{
    return now.connected && now.flowsOpen && now.flowRowSelected && !anySelected<&FlowView::isActive>(now);
}
bool canExportFlows(const Situation &now)
{
    return now.flowsOpen && !now.flows.isEmpty();
}
bool canExportAllFlows(const Situation &now)
{
    return now.flowsOpen && now.anyFlow;
}
bool canLockFlows(const Situation &now)
{
    const bool anyUnlocked =
        std::any_of(now.flows.begin(), now.flows.end(), [](const FlowView *flow) { return !flow->isLocked(); });
    return anyUnlocked && !anySelected<&FlowView::isLockedWithPassword>(now);
}
bool canUnlockFlows(const Situation &now)
{
    return anySelected<&FlowView::isLocked>(now);
}
bool canMarkFlows(const Situation &now)
{
    return !now.flows.isEmpty() && !now.searchesFlows;
}
bool canSwitchFlows(const Situation &now)
{
    return (now.flowsOpen || now.canvasOpen) && now.processing && now.connected;
}
bool canActivate(const Situation &now)
{
    return canSwitchFlows(now) && std::any_of(now.flows.begin(), now.flows.end(),
                                              [](const FlowView *flow) { return flow->state() != QLatin1String("Running"); });
}
bool canDeactivate(const Situation &now)
{
    return canSwitchFlows(now) && anySelected<&FlowView::isActive>(now);
}
bool canScaleToFit(const Situation &now)
{
    return now.canvasOpen && now.view && now.scrolls;
}
bool canShowFullSize(const Situation &now)
{
    return now.canvasOpen && (now.view || now.isTile);
}

constexpr const char *none = "";

#define TEXT(text) QT_TRANSLATE_NOOP("Pictora::WorkspaceActions", text)

// clang-format off
const ActionRow rows[] = {
    {"pageSetupAction", TEXT("Page set&up..."), "page-setup", "Ctrl+Shift+P", none, "File", none, nullptr, [](Commands &c) { c.setUpPage(); }},
    {"printAction", TEXT("&Print..."), "print", "Ctrl+P", none, "File", none, canPrint, [](Commands &c) { c.print(); }},
    {nullptr, nullptr, nullptr, nullptr, nullptr, "File"},
    {"cleanupAction", TEXT("Clea&nup application data"), none, none, none, "File", none, isConnected, [](Commands &c) { c.cleanUp(); }},
    {"exportLogsAction", TEXT("&Export log messages..."), "export-log", none, TEXT("Export log messages"), "File", "Logs", areMessagesOpen, [](Commands &c) { c.exportLogs(); }},
    {"clearLogsAction", TEXT("&Clear log messages"), "clear-log", none, TEXT("Clear log messages"), "File", "Logs", isConnected, [](Commands &c) { c.clearLogs(); }},
    {nullptr, nullptr, nullptr, nullptr, nullptr, "File"},
    {"startProcessingAction", TEXT("&Start processing"), "processing-start", "Ctrl+F7", none, "File", none, canStartProcessing, [](Commands &c) { c.workspace().flows.startProcessing(); }},
    {"stopProcessingAction", TEXT("S&top processing"), "processing-stop", "Ctrl+F8", none, "File", none, canStopProcessing, [](Commands &c) { c.workspace().flows.stopProcessing(false); }},
    {nullptr, nullptr, nullptr, nullptr, nullptr, "File"},
    {"quitAction", TEXT("&Quit %1"), "quit", "Ctrl+Q", none, "File", none, nullptr, [](Commands &c) { c.window().close(); }},

    {"undoAction", TEXT("&Undo"), "undo", "Ctrl+Z", none, "Edit", "Undo", canUndo, [](Commands &c) { c.flow()->undoStack().undo(); }},
    {"redoAction", TEXT("&Redo"), "redo", "Ctrl+Y", none, "Edit", "Undo", canRedo, [](Commands &c) { c.flow()->undoStack().redo(); }},
    {nullptr, nullptr, nullptr, nullptr, nullptr, "Edit"},
    {"copyAction", TEXT("&Copy"), "copy", "Ctrl+C", none, "Edit", "Edit", canCopy, [](Commands &c) { FlowClipboard::copyElements(*c.flow()); }},
    {"pasteAction", TEXT("&Paste"), "paste", "Ctrl+V", none, "Edit", "Edit", canPaste, [](Commands &c) { c.paste(); }},
    {"deleteAction", TEXT("&Delete"), "delete", "Del", none, "Edit", "Edit", canDelete, [](Commands &c) { edits::removeSelection(*c.flow()); }},
    {nullptr, nullptr, nullptr, nullptr, nullptr, "Edit"},
    {"selectAllAction", TEXT("Select &all"), "select-all", "Ctrl+A", none, "Edit", none, canSelectAll, [](Commands &c) { c.selectAll(); }},
    {nullptr, nullptr, nullptr, nullptr, nullptr, "Edit"},
    {"alignHorizontallyAction", TEXT("Align &horizontally"), "align-horizontal", "Ctrl+Shift+H", none, "Edit", "Align", canAlign, [](Commands &c) { edits::alignSelection(*c.flow(), Qt::Horizontal); }},
    {"alignVerticallyAction", TEXT("Align &vertically"), "align-vertical", "Ctrl+Shift+V", none, "Edit", "Align", canAlign, [](Commands &c) { edits::alignSelection(*c.flow(), Qt::Vertical); }},
    {nullptr, nullptr, nullptr, nullptr, nullptr, "Edit"},
    {"holdReleaseAction", TEXT("H&old/Release"), "hold", "Ctrl+R", none, "Edit", none, canHold, [](Commands &c) { c.holdOrRelease(); }},
    {"retryAction", TEXT("R&etry"), "retry", "Ctrl+Shift+R", TEXT("Retry"), "Edit", "Retry", canRetry, [](Commands &c) { c.retry(); }},
    {nullptr, nullptr, nullptr, nullptr, nullptr, "Edit"},
    {"preferencesAction", TEXT("Pre&ferences..."), "settings", none, none, "Edit", none, isConnected, [](Commands &c) { c.showPreferences(); }},

    {"createFlowAction", TEXT("Create &new..."), "flow-new", "Ctrl+N", TEXT("Create new flow"), "Flow", "Flow", canCreateFlow, [](Commands &c) { c.createFlow(); }},
    {"duplicateFlowsAction", TEXT("Du&plicate"), "duplicate", "Ctrl+Shift+N", TEXT("Duplicate flows"), "Flow", "Flow", canDuplicateFlows, [](Commands &c) { c.workspace().exchange.duplicateFlows(c.selectedFlows()); }},
    {"deleteFlowsAction", TEXT("D&elete"), "flow-delete", "Ctrl+W", TEXT("Delete flows"), "Flow", "Flow", canDeleteFlows, [](Commands &c) { c.workspace().exchange.deleteFlows(c.selectedFlows()); }},
    {nullptr, nullptr, nullptr, nullptr, nullptr, "Flow"},
    {"importFlowsAction", TEXT("&Import..."), "import", "Ctrl+O", TEXT("Import flows"), "Flow", "Flow", canCreateFlow, [](Commands &c) { c.workspace().exchange.chooseAndImport(); }},
    {"exportFlowsAction", TEXT("&Export..."), "export", "Ctrl+S", TEXT("Export flows"), "Flow", "Flow", canExportFlows, [](Commands &c) { c.workspace().exchange.chooseAndExport(c.selectedFlows()); }},
    {"exportAllFlowsAction", TEXT("Export a&ll..."), none, "Ctrl+Shift+S", TEXT("Export all flows"), "Flow", none, canExportAllFlows, [](Commands &c) { c.exportAllFlows(); }},
    {nullptr, nullptr, nullptr, nullptr, nullptr, "Flow"},
    {"lockFlowsAction", TEXT("L&ock"), "lock", "Ctrl+Shift+L", TEXT("Lock flow"), "Flow", "Lock", canLockFlows, [](Commands &c) { c.workspace().exchange.lockFlows(c.selectedFlows()); }},
    {"unlockFlowsAction", TEXT("&Unlock"), "unlock", "Ctrl+Shift+U", TEXT("Unlock flow"), "Flow", "Lock", canUnlockFlows, [](Commands &c) { c.workspace().exchange.unlockFlows(c.selectedFlows()); }},
    {nullptr, nullptr, nullptr, nullptr, nullptr, "Flow"},
    {"markerMenu", TEXT("Set marker"), "marker", none, none, "Flow", none, canMarkFlows},
    {nullptr, nullptr, nullptr, nullptr, nullptr, "Flow"},
    {"activateFlowsAction", TEXT("&Activate"), "activate", "Ctrl+F5", TEXT("Activate flow"), "Flow", "Activate", canActivate, [](Commands &c) { c.workspace().flows.startFlows(c.selectedFlows()); }},
    {"deactivateFlowsAction", TEXT("&Deactivate"), "deactivate", "Ctrl+F6", TEXT("Deactivate flow"), "Flow", "Activate", canDeactivate, [](Commands &c) { c.workspace().flows.stopFlows(c.selectedFlows(), false); }},

    {"designViewAction", TEXT("&Design"), "view-design", "F3", TEXT("Design"), "View", "View", nullptr, nullptr, ViewMode::Design},
    {"testViewAction", TEXT("&Test"), "view-test", "F4", TEXT("Test"), "View", "View", nullptr, nullptr, ViewMode::Test},
    {"runViewAction", TEXT("&Run"), "view-run", "F5", TEXT("Run"), "View", "View", nullptr, nullptr, ViewMode::Run},
    {"messagesViewAction", TEXT("&Messages"), "view-messages", "F6", TEXT("Messages"), "View", "View", nullptr, nullptr, ViewMode::Messages},
    {"statisticsViewAction", TEXT("&Statistics"), "view-statistics", "F7", TEXT("Statistics"), "View", "View", isConnected, nullptr, ViewMode::Statistics},
    {"usersViewAction", TEXT("&Users"), "users", "F8", TEXT("Users"), "View", "View", isConnected, nullptr, ViewMode::Users},
    {nullptr, nullptr, nullptr, nullptr, nullptr, "View"},
    {"paneMenu", TEXT("Show panes"), none, none, none, "View", none},
    {nullptr, nullptr, nullptr, nullptr, nullptr, "View"},
    {"scaleToFitAction", TEXT("S&cale to fit"), "scale-to-fit", none, none, "View", none, canScaleToFit, [](Commands &c) { c.window().canvas().scaleToFit(true); }},
    {"fullSizeAction", TEXT("Show at &full size"), "full-size", none, none, "View", none, canShowFullSize, [](Commands &c) { c.showFullSize(); }},
    {"tilesInRowMenu", TEXT("Tiles in a row"), "tiles", none, none, "View", none},
    {"maximumTilesMenu", TEXT("Maximum tiles"), none, none, none, "View", none},
    {nullptr, nullptr, nullptr, nullptr, nullptr, "View"},
    {"refreshStatisticsAction", TEXT("Refres&h Statistics"), "refresh", none, none, "View", "Statistics", areStatisticsOpen, [](Commands &c) { c.refreshStatistics(); }},
    {"resetStatisticsAction", TEXT("R&eset Statistics"), "statistics-reset", none, none, "View", "Statistics", areStatisticsOpen, [](Commands &c) { c.resetStatistics(); }},

    {"canvasPaneAction", TEXT("C&anvas"), none, none, none, none, none, nullptr, [](Commands &c) { c.window().toggleMiddle(Middle::Canvas); }},
    {"usersPaneAction", TEXT("&Users Pane"), none, none, none, none, none, isConnected, [](Commands &c) { c.window().toggleMiddle(Middle::Users); }},
    {"resetViewAction", TEXT("Reset &view"), none, none, none, none, none, nullptr, [](Commands &c) { c.window().resetView(); }},
    {"importUsersAction", TEXT("&Import users..."), "import", none, TEXT("Import users info"), none, "Users", isConnected, [](Commands &c) { c.window().usersPane().importUsers(); }},
    {"exportUsersAction", TEXT("E&xport users..."), "export", none, TEXT("Export users info"), none, "Users", isConnected, [](Commands &c) { c.window().usersPane().exportUsers(); }},
    {"zoomInAction", TEXT("&Zoom in"), "zoom-in", "Ctrl++; Ctrl+=", none, none, none, nullptr, [](Commands &c) { c.window().canvas().zoom(1); }},
    {"zoomOutAction", TEXT("Zoom &out"), "zoom-out", "Ctrl+-", none, none, none, nullptr, [](Commands &c) { c.window().canvas().zoom(-1); }},
};

const ToolGroup groups[] = {
    {"View", [](const Situation &) { return true; }},
    {"Undo", [](const Situation &now) { return now.canvasOpen; }},
    {"Edit", [](const Situation &now) { return now.canvasOpen; }},
    {"Align", [](const Situation &now) { return now.canvasOpen; }},
    {"Flow", [](const Situation &now) { return now.flowsOpen; }},
    {"Lock", [](const Situation &now) { return now.flowsOpen; }},
    {"Activate", [](const Situation &now) { return now.flowsOpen || now.canvasOpen; }},
    {"Retry", [](const Situation &now) { return now.canvasOpen || now.dashboardOpen; }},
    {"Logs", [](const Situation &now) { return now.messagesOpen; }},
    {"Statistics", [](const Situation &now) { return now.statisticsOpen; }},
    {"Users", [](const Situation &now) { return now.usersOpen; }},
};
// clang-format on

#undef TEXT

} // namespace

std::span<const ActionRow> actionRows()
{
    return rows;
}

std::span<const ToolGroup> toolGroups()
{
    return groups;
}

} // namespace Pictora
