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
                                              [](const FlowView *flow) { return flow->state() != ZECore::FlowState::Running; });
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

// clang-format off
const ActionRow rows[] = {
    {"pageSetupAction", QT_TRANSLATE_NOOP("Pictora::WorkspaceActions", "Page set&up..."), "page-setup", "Ctrl+Shift+P", none, "File", none, nullptr, [](Commands &c) { c.setUpPage(); }},
    {"printAction", QT_TRANSLATE_NOOP("Pictora::WorkspaceActions", "&Print..."), "print", "Ctrl+P", none, "File", none, canPrint, [](Commands &c) { c.print(); }},
    {nullptr, nullptr, nullptr, nullptr, nullptr, "File"},
    {"cleanupAction", QT_TRANSLATE_NOOP("Pictora::WorkspaceActions", "Clea&nup application data"), none, none, none, "File", none, isConnected, [](Commands &c) { c.cleanUp(); }},
    {"exportLogsAction", QT_TRANSLATE_NOOP("Pictora::WorkspaceActions", "&Export log messages..."), "export-log", none, QT_TRANSLATE_NOOP("Pictora::WorkspaceActions", "Export log messages"), "File", "Logs", areMessagesOpen, [](Commands &c) { c.exportLogs(); }},
    {"clearLogsAction", QT_TRANSLATE_NOOP("Pictora::WorkspaceActions", "&Clear log messages"), "clear-log", none, QT_TRANSLATE_NOOP("Pictora::WorkspaceActions", "Clear log messages"), "File", "Logs", isConnected, [](Commands &c) { c.clearLogs(); }},
    {nullptr, nullptr, nullptr, nullptr, nullptr, "File"},
    {"startProcessingAction", QT_TRANSLATE_NOOP("Pictora::WorkspaceActions", "&Start processing"), "processing-start", "Ctrl+F7", none, "File", none, canStartProcessing, [](Commands &c) { c.workspace().flows.startProcessing(); }},
    {"stopProcessingAction", QT_TRANSLATE_NOOP("Pictora::WorkspaceActions", "S&top processing"), "processing-stop", "Ctrl+F8", none, "File", none, canStopProcessing, [](Commands &c) { c.workspace().flows.stopProcessing(false); }},
    {nullptr, nullptr, nullptr, nullptr, nullptr, "File"},
    {"quitAction", QT_TRANSLATE_NOOP("Pictora::WorkspaceActions", "&Quit %1"), "quit", "Ctrl+Q", none, "File", none, nullptr, [](Commands &c) { c.window().close(); }},

    {"undoAction", QT_TRANSLATE_NOOP("Pictora::WorkspaceActions", "&Undo"), "undo", "Ctrl+Z", none, "Edit", "Undo", canUndo, [](Commands &c) { c.flow()->undoStack().undo(); }},
    {"redoAction", QT_TRANSLATE_NOOP("Pictora::WorkspaceActions", "&Redo"), "redo", "Ctrl+Y", none, "Edit", "Undo", canRedo, [](Commands &c) { c.flow()->undoStack().redo(); }},
    {nullptr, nullptr, nullptr, nullptr, nullptr, "Edit"},
    {"copyAction", QT_TRANSLATE_NOOP("Pictora::WorkspaceActions", "&Copy"), "copy", "Ctrl+C", none, "Edit", "Edit", canCopy, [](Commands &c) { FlowClipboard::copyElements(*c.flow()); }},
    {"pasteAction", QT_TRANSLATE_NOOP("Pictora::WorkspaceActions", "&Paste"), "paste", "Ctrl+V", none, "Edit", "Edit", canPaste, [](Commands &c) { c.paste(); }},
    {"deleteAction", QT_TRANSLATE_NOOP("Pictora::WorkspaceActions", "&Delete"), "delete", "Del", none, "Edit", "Edit", canDelete, [](Commands &c) { edits::removeSelection(*c.flow()); }},
    {nullptr, nullptr, nullptr, nullptr, nullptr, "Edit"},
    {"selectAllAction", QT_TRANSLATE_NOOP("Pictora::WorkspaceActions", "Select &all"), "select-all", "Ctrl+A", none, "Edit", none, canSelectAll, [](Commands &c) { c.selectAll(); }},
    {nullptr, nullptr, nullptr, nullptr, nullptr, "Edit"},
    {"alignHorizontallyAction", QT_TRANSLATE_NOOP("Pictora::WorkspaceActions", "Align &horizontally"), "align-horizontal", "Ctrl+Shift+H", none, "Edit", "Align", canAlign, [](Commands &c) { edits::alignSelection(*c.flow(), Qt::Horizontal); }},
    {"alignVerticallyAction", QT_TRANSLATE_NOOP("Pictora::WorkspaceActions", "Align &vertically"), "align-vertical", "Ctrl+Shift+V", none, "Edit", "Align", canAlign, [](Commands &c) { edits::alignSelection(*c.flow(), Qt::Vertical); }},
    {nullptr, nullptr, nullptr, nullptr, nullptr, "Edit"},
    {"holdReleaseAction", QT_TRANSLATE_NOOP("Pictora::WorkspaceActions", "H&old/Release"), "hold", "Ctrl+R", none, "Edit", none, canHold, [](Commands &c) { c.holdOrRelease(); }},
    {"retryAction", QT_TRANSLATE_NOOP("Pictora::WorkspaceActions", "R&etry"), "retry", "Ctrl+Shift+R", QT_TRANSLATE_NOOP("Pictora::WorkspaceActions", "Retry"), "Edit", "Retry", canRetry, [](Commands &c) { c.retry(); }},
    {nullptr, nullptr, nullptr, nullptr, nullptr, "Edit"},
    {"preferencesAction", QT_TRANSLATE_NOOP("Pictora::WorkspaceActions", "Pre&ferences..."), "settings", none, none, "Edit", none, isConnected, [](Commands &c) { c.showPreferences(); }},

    {"createFlowAction", QT_TRANSLATE_NOOP("Pictora::WorkspaceActions", "Create &new..."), "flow-new", "Ctrl+N", QT_TRANSLATE_NOOP("Pictora::WorkspaceActions", "Create new flow"), "Flow", "Flow", canCreateFlow, [](Commands &c) { c.createFlow(); }},
    {"duplicateFlowsAction", QT_TRANSLATE_NOOP("Pictora::WorkspaceActions", "Du&plicate"), "duplicate", "Ctrl+Shift+N", QT_TRANSLATE_NOOP("Pictora::WorkspaceActions", "Duplicate flows"), "Flow", "Flow", canDuplicateFlows, [](Commands &c) { c.workspace().exchange.duplicateFlows(c.selectedFlows()); }},
    {"deleteFlowsAction", QT_TRANSLATE_NOOP("Pictora::WorkspaceActions", "D&elete"), "flow-delete", "Ctrl+W", QT_TRANSLATE_NOOP("Pictora::WorkspaceActions", "Delete flows"), "Flow", "Flow", canDeleteFlows, [](Commands &c) { c.workspace().exchange.deleteFlows(c.selectedFlows()); }},
    {nullptr, nullptr, nullptr, nullptr, nullptr, "Flow"},
    {"importFlowsAction", QT_TRANSLATE_NOOP("Pictora::WorkspaceActions", "&Import..."), "import", "Ctrl+O", QT_TRANSLATE_NOOP("Pictora::WorkspaceActions", "Import flows"), "Flow", "Flow", canCreateFlow, [](Commands &c) { c.workspace().exchange.chooseAndImport(); }},
    {"exportFlowsAction", QT_TRANSLATE_NOOP("Pictora::WorkspaceActions", "&Export..."), "export", "Ctrl+S", QT_TRANSLATE_NOOP("Pictora::WorkspaceActions", "Export flows"), "Flow", "Flow", canExportFlows, [](Commands &c) { c.workspace().exchange.chooseAndExport(c.selectedFlows()); }},
    {"exportAllFlowsAction", QT_TRANSLATE_NOOP("Pictora::WorkspaceActions", "Export a&ll..."), none, "Ctrl+Shift+S", QT_TRANSLATE_NOOP("Pictora::WorkspaceActions", "Export all flows"), "Flow", none, canExportAllFlows, [](Commands &c) { c.workspace().exchange.chooseAndExportAll(); }},
    {nullptr, nullptr, nullptr, nullptr, nullptr, "Flow"},
    {"lockFlowsAction", QT_TRANSLATE_NOOP("Pictora::WorkspaceActions", "L&ock"), "lock", "Ctrl+Shift+L", QT_TRANSLATE_NOOP("Pictora::WorkspaceActions", "Lock flow"), "Flow", "Lock", canLockFlows, [](Commands &c) { c.workspace().exchange.lockFlows(c.selectedFlows()); }},
    {"unlockFlowsAction", QT_TRANSLATE_NOOP("Pictora::WorkspaceActions", "&Unlock"), "unlock", "Ctrl+Shift+U", QT_TRANSLATE_NOOP("Pictora::WorkspaceActions", "Unlock flow"), "Flow", "Lock", canUnlockFlows, [](Commands &c) { c.workspace().exchange.unlockFlows(c.selectedFlows()); }},
    {nullptr, nullptr, nullptr, nullptr, nullptr, "Flow"},
    {"markerMenu", QT_TRANSLATE_NOOP("Pictora::WorkspaceActions", "Set marker"), "marker", none, none, "Flow", none, canMarkFlows},
    {nullptr, nullptr, nullptr, nullptr, nullptr, "Flow"},
    {"activateFlowsAction", QT_TRANSLATE_NOOP("Pictora::WorkspaceActions", "&Activate"), "activate", "Ctrl+F5", QT_TRANSLATE_NOOP("Pictora::WorkspaceActions", "Activate flow"), "Flow", "Activate", canActivate, [](Commands &c) { c.workspace().flows.startFlows(c.selectedFlows()); }},
    {"deactivateFlowsAction", QT_TRANSLATE_NOOP("Pictora::WorkspaceActions", "&Deactivate"), "deactivate", "Ctrl+F6", QT_TRANSLATE_NOOP("Pictora::WorkspaceActions", "Deactivate flow"), "Flow", "Activate", canDeactivate, [](Commands &c) { c.workspace().flows.stopFlows(c.selectedFlows(), false); }},

    {"designViewAction", QT_TRANSLATE_NOOP("Pictora::WorkspaceActions", "&Design"), "view-design", "F3", QT_TRANSLATE_NOOP("Pictora::WorkspaceActions", "Design"), "View", "View", nullptr, nullptr, ViewMode::Design},
    {"testViewAction", QT_TRANSLATE_NOOP("Pictora::WorkspaceActions", "&Test"), "view-test", "F4", QT_TRANSLATE_NOOP("Pictora::WorkspaceActions", "Test"), "View", "View", nullptr, nullptr, ViewMode::Test},
    {"runViewAction", QT_TRANSLATE_NOOP("Pictora::WorkspaceActions", "&Run"), "view-run", "F5", QT_TRANSLATE_NOOP("Pictora::WorkspaceActions", "Run"), "View", "View", nullptr, nullptr, ViewMode::Run},
    {"messagesViewAction", QT_TRANSLATE_NOOP("Pictora::WorkspaceActions", "&Messages"), "view-messages", "F6", QT_TRANSLATE_NOOP("Pictora::WorkspaceActions", "Messages"), "View", "View", nullptr, nullptr, ViewMode::Messages},
    {"statisticsViewAction", QT_TRANSLATE_NOOP("Pictora::WorkspaceActions", "&Statistics"), "view-statistics", "F7", QT_TRANSLATE_NOOP("Pictora::WorkspaceActions", "Statistics"), "View", "View", isConnected, nullptr, ViewMode::Statistics},
    {"usersViewAction", QT_TRANSLATE_NOOP("Pictora::WorkspaceActions", "&Users"), "users", "F8", QT_TRANSLATE_NOOP("Pictora::WorkspaceActions", "Users"), "View", "View", isConnected, nullptr, ViewMode::Users},
    {nullptr, nullptr, nullptr, nullptr, nullptr, "View"},
    {"paneMenu", QT_TRANSLATE_NOOP("Pictora::WorkspaceActions", "Show panes"), none, none, none, "View", none},
    {nullptr, nullptr, nullptr, nullptr, nullptr, "View"},
    {"scaleToFitAction", QT_TRANSLATE_NOOP("Pictora::WorkspaceActions", "S&cale to fit"), "scale-to-fit", none, none, "View", none, canScaleToFit, [](Commands &c) { c.window().canvas().scaleToFit(true); }},
    {"fullSizeAction", QT_TRANSLATE_NOOP("Pictora::WorkspaceActions", "Show at &full size"), "full-size", none, none, "View", none, canShowFullSize, [](Commands &c) { c.showFullSize(); }},
    {"tilesInRowMenu", QT_TRANSLATE_NOOP("Pictora::WorkspaceActions", "Tiles in a row"), "tiles", none, none, "View", none},
    {"maximumTilesMenu", QT_TRANSLATE_NOOP("Pictora::WorkspaceActions", "Maximum tiles"), none, none, none, "View", none},
    {nullptr, nullptr, nullptr, nullptr, nullptr, "View"},
    {"refreshStatisticsAction", QT_TRANSLATE_NOOP("Pictora::WorkspaceActions", "Refres&h Statistics"), "refresh", none, none, "View", "Statistics", areStatisticsOpen, [](Commands &c) { c.refreshStatistics(); }},
    {"resetStatisticsAction", QT_TRANSLATE_NOOP("Pictora::WorkspaceActions", "R&eset Statistics"), "statistics-reset", none, none, "View", "Statistics", areStatisticsOpen, [](Commands &c) { c.resetStatistics(); }},

    {"canvasPaneAction", QT_TRANSLATE_NOOP("Pictora::WorkspaceActions", "C&anvas"), none, none, none, none, none, nullptr, [](Commands &c) { c.window().toggleMiddle(Middle::Canvas); }},
    {"usersPaneAction", QT_TRANSLATE_NOOP("Pictora::WorkspaceActions", "&Users Pane"), none, none, none, none, none, isConnected, [](Commands &c) { c.window().toggleMiddle(Middle::Users); }},
    {"resetViewAction", QT_TRANSLATE_NOOP("Pictora::WorkspaceActions", "Reset &view"), none, none, none, none, none, nullptr, [](Commands &c) { c.window().resetView(); }},
    {"importUsersAction", QT_TRANSLATE_NOOP("Pictora::WorkspaceActions", "&Import users..."), "import", none, QT_TRANSLATE_NOOP("Pictora::WorkspaceActions", "Import users info"), none, "Users", isConnected, [](Commands &c) { c.window().usersPane().importUsers(); }},
    {"exportUsersAction", QT_TRANSLATE_NOOP("Pictora::WorkspaceActions", "E&xport users..."), "export", none, QT_TRANSLATE_NOOP("Pictora::WorkspaceActions", "Export users info"), none, "Users", isConnected, [](Commands &c) { c.window().usersPane().exportUsers(); }},
    {"zoomInAction", QT_TRANSLATE_NOOP("Pictora::WorkspaceActions", "&Zoom in"), "zoom-in", "Ctrl++; Ctrl+=", none, none, none, nullptr, [](Commands &c) { c.window().canvas().zoom(1); }},
    {"zoomOutAction", QT_TRANSLATE_NOOP("Pictora::WorkspaceActions", "Zoom &out"), "zoom-out", "Ctrl+-", none, none, none, nullptr, [](Commands &c) { c.window().canvas().zoom(-1); }},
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
