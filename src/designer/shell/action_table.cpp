/*
 * Describes the commands of the main window as data: one table of actions and one of tool bar
 * groups. A row joins texts, icon, shortcut and places in menu and tool bar with a test and a
 * function. The tests read a Situation, a snapshot of what is open, selected and connected, and
 * change nothing; the functions act through Commands. A group shares its name with the rows that
 * belong to it and has a test of its own. Since a snapshot can be out of date when a command runs,
 * changeHistory() asks the flow again.
 */
#include "designer/shell/action_table.h"

#include "designer/canvas/canvas_edits.h"
#include "designer/canvas/flow_clipboard.h"
#include "designer/canvas/flow_design_area.h"
#include "designer/canvas/flow_view.h"
#include "designer/users/users_pane.h"

namespace Pictora {

namespace {

// Tells whether at least one selected flow passes a test of FlowView, given as a template
// argument. With no flows it is false, so a caller that negates it gets true for an empty
// selection and must ask separately whether anything is selected.
template<bool (FlowView::*test)() const>
bool anySelected(const Situation &now)
{
    return std::any_of(now.flows.begin(), now.flows.end(), [](const FlowView *flow) { return (flow->*test)(); });
}

// The view is a pointer, and counts as true when there is one.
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
// Not the exact opposite of canStartProcessing(): while processing is on but nothing runs, both
// are false.
bool canStopProcessing(const Situation &now)
{
    return now.connected && now.processing && now.anyRunning;
}
// The view in the snapshot is const and undoStack() is not, hence the cast; the stack is only
// asked, not changed. isEditable() has to come first, as the view is dereferenced right after it.
bool canUndo(const Situation &now)
{
    return now.isEditable() && const_cast<FlowView *>(now.view)->undoStack().canUndo();
}
bool canRedo(const Situation &now)
{
    return now.isEditable() && const_cast<FlowView *>(now.view)->undoStack().canRedo();
}
// Copy, paste and delete also ask for the focus, so that they are off while the user works in
// another pane, even if elements on the canvas are still selected.
bool canCopy(const Situation &now)
{
    return now.isEditable() && now.canvasFocused && now.areElements;
}
// Unlike its neighbors, this doesn't call isEditable(); whether the flow can take elements has to
// be settled in canPaste of the snapshot.
bool canPaste(const Situation &now)
{
    return now.canPaste && now.canvasFocused;
}
// Any selection will do, since the count is used as a truth value. areElements isn't asked for, so
// more can be deleted than copied.
bool canDelete(const Situation &now)
{
    return now.isEditable() && now.canvasFocused && now.selected;
}
bool canSelectAll(const Situation &now)
{
    return now.isEditable();
}
// Aligning needs something to align with: one selected element gives false, two give true.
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
// Serves importing as well as creating, because both add flows and need a place for them.
bool canCreateFlow(const Situation &now)
{
    return now.connected && now.flowsOpen && now.placeForNew;
}
bool canDuplicateFlows(const Situation &now)
{
    return now.connected && now.flowsOpen && !now.flows.isEmpty() && !now.searchesFlows;
}
// One active flow blocks the whole selection: with three flows selected and one of them active,
// nothing can be deleted. flowRowSelected is needed because the negated test is also true for an
// empty selection.
bool canDeleteFlows(const Situation &now)
{
    return now.connected && now.flowsOpen && now.flowRowSelected && !anySelected<&FlowView::isActive>(now);
}
// Neither export test asks for a connection, so flows can be exported while the server is away.
bool canExportFlows(const Situation &now)
{
    return now.flowsOpen && !now.flows.isEmpty();
}
// Looks at whether there is any flow at all, not at the selection.
bool canExportAllFlows(const Situation &now)
{
    return now.flowsOpen && now.anyFlow;
}
// One unlocked flow is enough, but no flow in the selection may be locked with a password. An
// unlocked flow together with one locked without a password gives true; adding one with a password
// gives false. An empty selection fails at anyUnlocked.
bool canLockFlows(const Situation &now)
{
    const bool anyUnlocked =
        std::any_of(now.flows.begin(), now.flows.end(), [](const FlowView *flow) { return !flow->isLocked(); });
    return anyUnlocked && !anySelected<&FlowView::isLockedWithPassword>(now);
}
// With a mixed selection this can be true together with canLockFlows(), so the two commands are
// not a toggle.
bool canUnlockFlows(const Situation &now)
{
    return anySelected<&FlowView::isLocked>(now);
}
bool canMarkFlows(const Situation &now)
{
    return !now.flows.isEmpty() && !now.searchesFlows;
}
// The common condition for activating and deactivating. Both can be done from the flows pane or
// from the canvas, but only while the server is connected and processing.
bool canSwitchFlows(const Situation &now)
{
    return (now.flowsOpen || now.canvasOpen) && now.processing && now.connected;
}
bool canActivate(const Situation &now)
{
    // One flow that is neither running nor waiting is enough, so a selection of one running and
    // one stopped flow can be activated. If the running one counts as active, canDeactivate() is
    // true for it as well.
    return canSwitchFlows(now) && std::ranges::any_of(now.flows, [](const FlowView *flow) {
               // A flow that waits for its folders has been activated.
               return flow->state() != ZECore::FlowState::Running && flow->state() != ZECore::FlowState::Waiting;
           });
}
bool canDeactivate(const Situation &now)
{
    return canSwitchFlows(now) && anySelected<&FlowView::isActive>(now);
}
// Needs a flow that is larger than its view, as told by scrolls. Showing at full size, below,
// works for a tile too.
bool canScaleToFit(const Situation &now)
{
    return now.canvasOpen && now.view && now.scrolls;
}
bool canShowFullSize(const Situation &now)
{
    return now.canvasOpen && (now.view || now.isTile);
}

// The command can still be enabled when the server has just taken the flow, and its answer would overwrite the change.
template<void (QUndoStack::*step)()>
void changeHistory(Commands &commands)
{
    // The template argument picks undo or redo, so both commands share this check. If it fails,
    // nothing happens and the history stays as it is.
    if (commands.flow()->isEditable())
        (commands.flow()->undoStack().*step)();
}

// Means that a field has no text, such as an action without an icon or shortcut. It differs from
// nullptr, which as the first field marks a separator.
constexpr const char *none = "";

// clang-format off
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

// The fields of a row are: object name, text, icon, shortcut, tool tip, menu, tool bar group,
// test, function and view mode. A row without a name is a separator and fills in only its menu, so
// the order of the rows matters. A null test sets no condition. Rows with a view mode have no
// function, and neither have the rows for submenus. QT_TR_NOOP only marks a text for translation,
// so whoever displays it must translate it. The table is static, which keeps the returned span
// valid.
std::span<const ActionRow> WorkspaceActions::rows()
{
    // clang-format off
    static const ActionRow table[] = {
        {"pageSetupAction", QT_TR_NOOP("Page set&up..."), "page-setup", "Ctrl+Shift+P", none, "File", none, nullptr, [](Commands &c) { c.setUpPage(); }},
        {"printAction", QT_TR_NOOP("&Print..."), "print", "Ctrl+P", none, "File", none, canPrint, [](Commands &c) { c.print(); }},
        {nullptr, nullptr, nullptr, nullptr, nullptr, "File"},
        {"cleanupAction", QT_TR_NOOP("Clea&nup application data"), none, none, none, "File", none, isConnected, [](Commands &c) { c.cleanUp(); }},
        {"exportLogsAction", QT_TR_NOOP("&Export log messages..."), "export-log", none, QT_TR_NOOP("Export log messages"), "File", "Logs", areMessagesOpen, [](Commands &c) { c.exportLogs(); }},
        {"clearLogsAction", QT_TR_NOOP("&Clear log messages"), "clear-log", none, QT_TR_NOOP("Clear log messages"), "File", "Logs", isConnected, [](Commands &c) { c.clearLogs(); }},
        {nullptr, nullptr, nullptr, nullptr, nullptr, "File"},
        {"startProcessingAction", QT_TR_NOOP("&Start processing"), "processing-start", "Ctrl+F7", none, "File", none, canStartProcessing, [](Commands &c) { c.workspace().activation.startProcessing(); }},
        {"stopProcessingAction", QT_TR_NOOP("S&top processing"), "processing-stop", "Ctrl+F8", none, "File", none, canStopProcessing, [](Commands &c) { c.workspace().activation.stopProcessing(false); }},
        {nullptr, nullptr, nullptr, nullptr, nullptr, "File"},
        {"quitAction", QT_TR_NOOP("&Quit %1"), "quit", "Ctrl+Q", none, "File", none, nullptr, [](Commands &c) { c.window().close(); }},

        {"undoAction", QT_TR_NOOP("&Undo"), "undo", "Ctrl+Z", none, "Edit", "Undo", canUndo, changeHistory<&QUndoStack::undo>},
        {"redoAction", QT_TR_NOOP("&Redo"), "redo", "Ctrl+Y", none, "Edit", "Undo", canRedo, changeHistory<&QUndoStack::redo>},
        {nullptr, nullptr, nullptr, nullptr, nullptr, "Edit"},
        {"copyAction", QT_TR_NOOP("&Copy"), "copy", "Ctrl+C", none, "Edit", "Edit", canCopy, [](Commands &c) { FlowClipboard::copyElements(*c.flow()); }},
        {"pasteAction", QT_TR_NOOP("&Paste"), "paste", "Ctrl+V", none, "Edit", "Edit", canPaste, [](Commands &c) { c.paste(); }},
        {"deleteAction", QT_TR_NOOP("&Delete"), "delete", "Del", none, "Edit", "Edit", canDelete, [](Commands &c) { edits::removeSelection(*c.flow()); }},
        {nullptr, nullptr, nullptr, nullptr, nullptr, "Edit"},
        {"selectAllAction", QT_TR_NOOP("Select &all"), "select-all", "Ctrl+A", none, "Edit", none, canSelectAll, [](Commands &c) { c.selectAll(); }},
        {nullptr, nullptr, nullptr, nullptr, nullptr, "Edit"},
        {"alignHorizontallyAction", QT_TR_NOOP("Align &horizontally"), "align-horizontal", "Ctrl+Shift+H", none, "Edit", "Align", canAlign, [](Commands &c) { edits::alignSelection(*c.flow(), Qt::Horizontal); }},
        {"alignVerticallyAction", QT_TR_NOOP("Align &vertically"), "align-vertical", "Ctrl+Shift+V", none, "Edit", "Align", canAlign, [](Commands &c) { edits::alignSelection(*c.flow(), Qt::Vertical); }},
        {nullptr, nullptr, nullptr, nullptr, nullptr, "Edit"},
        {"holdReleaseAction", QT_TR_NOOP("H&old/Release"), "hold", "Ctrl+R", none, "Edit", none, canHold, [](Commands &c) { c.holdOrRelease(); }},
        {"retryAction", QT_TR_NOOP("R&etry"), "retry", "Ctrl+Shift+R", QT_TR_NOOP("Retry"), "Edit", "Retry", canRetry, [](Commands &c) { c.retry(); }},
        {nullptr, nullptr, nullptr, nullptr, nullptr, "Edit"},
        {"preferencesAction", QT_TR_NOOP("Pre&ferences..."), "settings", none, none, "Edit", none, isConnected, [](Commands &c) { c.showPreferences(); }},

        {"createFlowAction", QT_TR_NOOP("Create &new..."), "flow-new", "Ctrl+N", QT_TR_NOOP("Create new flow"), "Flow", "Flow", canCreateFlow, [](Commands &c) { c.createFlow(); }},
        {"duplicateFlowsAction", QT_TR_NOOP("Du&plicate"), "duplicate", "Ctrl+Shift+N", QT_TR_NOOP("Duplicate flows"), "Flow", "Flow", canDuplicateFlows, [](Commands &c) { c.workspace().exchange.duplicateFlows(c.selectedFlows()); }},
        {"deleteFlowsAction", QT_TR_NOOP("Dele&te"), "flow-delete", "Ctrl+W", QT_TR_NOOP("Delete flows"), "Flow", "Flow", canDeleteFlows, [](Commands &c) { c.workspace().exchange.deleteFlows(c.selectedFlows()); }},
        {nullptr, nullptr, nullptr, nullptr, nullptr, "Flow"},
        {"importFlowsAction", QT_TR_NOOP("&Import..."), "import", "Ctrl+O", QT_TR_NOOP("Import flows"), "Flow", "Flow", canCreateFlow, [](Commands &c) { c.workspace().exchange.chooseAndImport(); }},
        {"exportFlowsAction", QT_TR_NOOP("&Export..."), "export", "Ctrl+S", QT_TR_NOOP("Export flows"), "Flow", "Flow", canExportFlows, [](Commands &c) { c.workspace().exchange.chooseAndExport(c.selectedFlows()); }},
        {"exportAllFlowsAction", QT_TR_NOOP("Export a&ll..."), none, "Ctrl+Shift+S", QT_TR_NOOP("Export all flows"), "Flow", none, canExportAllFlows, [](Commands &c) { c.workspace().exchange.chooseAndExportAll(); }},
        {nullptr, nullptr, nullptr, nullptr, nullptr, "Flow"},
        {"lockFlowsAction", QT_TR_NOOP("L&ock"), "lock", "Ctrl+Shift+L", QT_TR_NOOP("Lock flow"), "Flow", "Lock", canLockFlows, [](Commands &c) { c.workspace().exchange.lockFlows(c.selectedFlows()); }},
        {"unlockFlowsAction", QT_TR_NOOP("&Unlock"), "unlock", "Ctrl+Shift+U", QT_TR_NOOP("Unlock flow"), "Flow", "Lock", canUnlockFlows, [](Commands &c) { c.workspace().exchange.unlockFlows(c.selectedFlows()); }},
        {nullptr, nullptr, nullptr, nullptr, nullptr, "Flow"},
        {"markerMenu", QT_TR_NOOP("Set marker"), "marker", none, none, "Flow", none, canMarkFlows},
        {nullptr, nullptr, nullptr, nullptr, nullptr, "Flow"},
        {"activateFlowsAction", QT_TR_NOOP("&Activate"), "activate", "Ctrl+F5", QT_TR_NOOP("Activate flow"), "Flow", "Activate", canActivate, [](Commands &c) { c.workspace().activation.startFlows(c.selectedFlows()); }},
        {"deactivateFlowsAction", QT_TR_NOOP("&Deactivate"), "deactivate", "Ctrl+F6", QT_TR_NOOP("Deactivate flow"), "Flow", "Activate", canDeactivate, [](Commands &c) { c.workspace().activation.stopFlows(c.selectedFlows(), false); }},

        {"designViewAction", QT_TR_NOOP("&Design"), "view-design", "F3", QT_TR_NOOP("Design"), "View", "View", nullptr, nullptr, ViewMode::Design},
        {"testViewAction", QT_TR_NOOP("&Test"), "view-test", "F4", QT_TR_NOOP("Test"), "View", "View", nullptr, nullptr, ViewMode::Test},
        {"runViewAction", QT_TR_NOOP("&Run"), "view-run", "F5", QT_TR_NOOP("Run"), "View", "View", nullptr, nullptr, ViewMode::Run},
        {"messagesViewAction", QT_TR_NOOP("&Messages"), "view-messages", "F6", QT_TR_NOOP("Messages"), "View", "View", nullptr, nullptr, ViewMode::Messages},
        {"statisticsViewAction", QT_TR_NOOP("&Statistics"), "view-statistics", "F7", QT_TR_NOOP("Statistics"), "View", "View", isConnected, nullptr, ViewMode::Statistics},
        {"usersViewAction", QT_TR_NOOP("&Users"), "users", "F8", QT_TR_NOOP("Users"), "View", "View", isConnected, nullptr, ViewMode::Users},
        {nullptr, nullptr, nullptr, nullptr, nullptr, "View"},
        {"paneMenu", QT_TR_NOOP("Show panes"), none, none, none, "View", none},
        {nullptr, nullptr, nullptr, nullptr, nullptr, "View"},
        {"scaleToFitAction", QT_TR_NOOP("S&cale to fit"), "scale-to-fit", none, none, "View", none, canScaleToFit, [](Commands &c) { c.window().canvas().scaleToFit(true); }},
        {"fullSizeAction", QT_TR_NOOP("Show at &full size"), "full-size", none, none, "View", none, canShowFullSize, [](Commands &c) { c.showFullSize(); }},
        {"tilesInRowMenu", QT_TR_NOOP("Tiles in a row"), "tiles", none, none, "View", none},
        {"maximumTilesMenu", QT_TR_NOOP("Maximum tiles"), none, none, none, "View", none},
        {nullptr, nullptr, nullptr, nullptr, nullptr, "View"},
        {"refreshStatisticsAction", QT_TR_NOOP("Refres&h Statistics"), "refresh", none, none, "View", "Statistics", areStatisticsOpen, [](Commands &c) { c.refreshStatistics(); }},
        {"resetStatisticsAction", QT_TR_NOOP("R&eset Statistics"), "statistics-reset", none, none, "View", "Statistics", areStatisticsOpen, [](Commands &c) { c.resetStatistics(); }},

        {"canvasPaneAction", QT_TR_NOOP("C&anvas"), none, none, none, none, none, nullptr, [](Commands &c) { c.window().toggleMiddle(Middle::Canvas); }},
        {"usersPaneAction", QT_TR_NOOP("&Users Pane"), none, none, none, none, none, isConnected, [](Commands &c) { c.window().toggleMiddle(Middle::Users); }},
        {"resetViewAction", QT_TR_NOOP("Reset &view"), none, none, none, none, none, nullptr, [](Commands &c) { c.window().resetView(); }},
        {"importUsersAction", QT_TR_NOOP("&Import users..."), "import", none, QT_TR_NOOP("Import users info"), none, "Users", isConnected, [](Commands &c) { c.window().usersPane().importUsers(); }},
        {"exportUsersAction", QT_TR_NOOP("E&xport users..."), "export", none, QT_TR_NOOP("Export users info"), none, "Users", isConnected, [](Commands &c) { c.window().usersPane().exportUsers(); }},
        {"zoomInAction", QT_TR_NOOP("&Zoom in"), "zoom-in", "Ctrl++; Ctrl+=", none, none, none, nullptr, [](Commands &c) { c.window().canvas().zoom(1); }},
        {"zoomOutAction", QT_TR_NOOP("Zoom &out"), "zoom-out", "Ctrl+-", none, none, none, nullptr, [](Commands &c) { c.window().canvas().zoom(-1); }},
    };
    // clang-format on
    return table;
}

// A group's name must match the seventh field of its rows exactly, or they find no group. Its test
// looks at what is open, not at whether its commands are enabled. With only the canvas open, View,
// Undo, Edit, Align, Activate and Retry pass and the other five don't. The groups have static
// storage too, so the span may be kept.
std::span<const ToolGroup> toolGroups()
{
    return groups;
}

} // namespace Pictora
