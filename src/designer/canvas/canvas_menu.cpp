/*
 * Builds the context menus of the canvas, mostly from tables of rows. makeCanvasMenu() first
 * settles the selection, packs the click into a Clicked and picks the tables that fit what was
 * hit: ground, connection, one element or several. addRows() asks a row's tests while the menu is
 * built and connects its command for later. The connected lambdas keep a copy of Clicked, whose
 * references must stay valid as long as the menu can be used. Commands the canvas already has are
 * borrowed from it by object name.
 */
#include "designer/canvas/canvas_menu.h"

#include "corekit/files/file_handler.h"
#include "designer/canvas/backing_folders.h"
#include "designer/canvas/canvas_commands.h"
#include "designer/canvas/canvas_edits.h"
#include "designer/canvas/connection_path.h"
#include "designer/canvas/connection_rules.h"
#include "designer/canvas/flow_clipboard.h"
#include "designer/canvas/flow_scene.h"
#include "designer/canvas/shown_fields.h"
#include "designer/canvas/traffic_lights.h"
#include "designer/elements/element_catalogue.h"
#include "designer/elements/element_tree.h"
#include "designer/elements/new_objects.h"
#include "designer/properties/editor_table.h"
#include "designer/widgets/desktop.h"
#include "designer/widgets/icons.h"
#include "designer/widgets/languages.h"
#include "env/xml_key.h"
#include "env/xml_values.h"

#include <QClipboard>
#include <QFileInfo>
#include <QGuiApplication>
#include <QMenu>
#include <QMimeData>

using namespace Qt::StringLiterals;
using ZECore::FlowObject;

namespace Pictora {

namespace {

// Gives the free functions a tr() in the context Pictora::FlowScene. The QT_TRANSLATE_NOOP marks
// in the tables name the same context; if the two differ, the texts stay untranslated.
struct Texts
{
    Q_DECLARE_TR_FUNCTIONS(Pictora::FlowScene)
};

// What was clicked. Commands look it up again: it may be gone when they are chosen.
struct Clicked
{
    // Copying a Clicked into a lambda copies the id and the point, but of these four only the
    // references, so the objects behind them must outlive the menu.
    FlowScene &scene;
    FlowView &view;
    CanvasCommands &commands;
    OstrelConnection &connection;
    // Empty when the ground or a tile was clicked, so rows used there must not depend on object().
    QString id;
    // In scene coordinates, rounded to whole units. Pasting and adding elements start from it.
    QPoint point;

    FlowObject object() const { return view.flow()->getFlowObject(id); }
    bool is(ZECore::ElementType type) const { return object().is(type); }
    QString field(const QString &name) const { return object().getFieldAsString(name); }
    QString folder() const { return existingBackingFolder(object()); }
};

using Test = bool (*)(const Clicked &);
using Act = void (*)(const Clicked &);
using ZECore::XMLKey;
using ZECore::XMLValues;

// A row without a command is a separator.
struct Row
{
    const char *command;
    // Only marked for translation in the tables; addRows() translates it, so it follows the
    // language in use when the menu is built.
    const char *text;
    const char *icon;
    // A false `shown` leaves the row out, a false `enabled` only greys it. Both are called without
    // a null check, so a row with a command must set them.
    Test shown;
    Test enabled;
    Act run;
    // Null makes a plain entry, a test makes a checkable one.
    Test checked = nullptr;
};

// Fills `shown` or `enabled` where there is nothing to test, as these may not be null.
bool always(const Clicked &)
{
    return true;
}
bool editable(const Clicked &clicked)
{
    return clicked.view.isEditable();
}
bool notEditable(const Clicked &clicked)
{
    return !clicked.view.isEditable();
}
// Looser than notEditable() and editable(): it looks at the state of the flow, not at whether the
// view can be edited.
bool notRunning(const Clicked &clicked)
{
    return clicked.view.state() != ZECore::FlowState::Running;
}
bool isOneOf(const Clicked &clicked, std::initializer_list<ZECore::ElementType> types)
{
    return std::ranges::any_of(types, [&](ZECore::ElementType type) { return clicked.is(type); });
}
bool isFolderLike(const Clicked &clicked)
{
    return isOneOf(clicked, {ZECore::ElementType::Folder, ZECore::ElementType::ArchiveHierarchy,
                             ZECore::ElementType::SubmitHierarchy, ZECore::ElementType::RecycleBin});
}
// PATH then holds the marker `automanaged` instead of a directory, so code that treats PATH as a
// real path has to rule this case out first.
bool isAutomanaged(const Clicked &clicked)
{
    return isFolderLike(clicked) && clicked.field(XMLKey::PATH) == automanaged;
}
bool isScript(const Clicked &clicked)
{
    return clicked.is(ZECore::ElementType::ScriptElement);
}
bool hasPackage(const Clicked &clicked)
{
    return isScript(clicked) && !clicked.field(XMLKey::SCRIPTPACKAGE).isEmpty();
}
// Only an element where files enter the flow qualifies. A Folder counts as an entrance while
// nothing leads into it: with one incoming connection the result is false, even if it has the
// LEAVEORIGINALS field.
bool leavesOriginals(const Clicked &clicked)
{
    const bool isEntrance =
        isOneOf(clicked,
                {ZECore::ElementType::FTPReceive, ZECore::ElementType::MailReceive, ZECore::ElementType::SubmitHierarchy}) ||
        (clicked.is(ZECore::ElementType::Folder) && clicked.view.flow()->getIncomingConnections(clicked.id).isEmpty());
    return isEntrance && clicked.object().hasField(XMLKey::LEAVEORIGINALS);
}
bool isProblemFolder(const Clicked &clicked)
{
    return clicked.is(ZECore::ElementType::ProblemFilesFolder);
}
bool hasFolder(const Clicked &clicked)
{
    return !clicked.folder().isEmpty();
}
// The clipboard may have no data object, hence the test of the pointer before hasUrls(). The
// answer is that of the moment the menu is built; copying something later does not change the
// entry.
bool hasFilesToPaste(const Clicked &clicked)
{
    const QMimeData *data = QGuiApplication::clipboard()->mimeData();
    return !folderForFiles(clicked.object()).isEmpty() && data && data->hasUrls();
}
// Asks about the whole selection, because pasteValuesRow writes to the whole selection and not
// just to the clicked object.
bool fitsClipboard(const Clicked &clicked)
{
    return clicked.view.isEditable() && FlowClipboard::hasValuesFor(clicked.view, clicked.view.selectedIds());
}
// Guards entries that change only the clicked id. It relies on makeCanvasMenu() having put the
// clicked item into the selection before.
bool isAlone(const Clicked &clicked)
{
    return clicked.view.selectedIds().size() == 1;
}
bool canHold(const Clicked &clicked)
{
    return clicked.view.canHold(clicked.id);
}
bool isHeld(const Clicked &clicked)
{
    return clicked.object().getFieldAsBool(XMLKey::HOLD);
}
// The factor is a template argument so that each value yields a plain function, which fits the
// pointer type Test. The comparison is exact: with a factor other than 0 or plus or minus
// squareFactor, none of the three line shapes is checked.
template<int Factor>
bool isBent(const Clicked &clicked)
{
    return clicked.object().getFieldAsInt(XMLKey::CORNERINGFACTOR) == Factor;
}
// Bends the whole selection, whereas the check mark from isBent() tells the shape of the clicked
// connection only.
template<int Factor>
void bend(const Clicked &clicked)
{
    edits::bendConnections(clicked.view, clicked.view.selectedIds(), Factor);
}

// Value-initialized, so `command` is null, which addRows() takes as the sign of a separator.
const Row separator{};
// This row and the next four are copied by value into the tables below, so they have to be defined
// above them. Their lambdas capture nothing, which is what lets them convert to the function
// pointers of Row.
const Row copyRow{"CNT_COPY", QT_TRANSLATE_NOOP("Pictora::FlowScene", "Copy"),
                  "copy",     always,
                  editable,   [](const Clicked &c) { FlowClipboard::copyElements(c.view); }};
const Row deleteRow{"CNT_DELETE", QT_TRANSLATE_NOOP("Pictora::FlowScene", "Delete"),       "delete", always,
                    editable,     [](const Clicked &c) { edits::removeSelection(c.view); }};
const Row resetRow{"CNT_RESETPROPVALUES",
                   QT_TRANSLATE_NOOP("Pictora::FlowScene", "Reset property values"),
                   "",
                   always,
                   editable,
                   [](const Clicked &c) { edits::resetSelection(c.view); }};
// Takes the values from the clicked object alone, even when several connections are selected.
const Row copyValuesRow{"CNT_COPYPROPVALUES",
                        QT_TRANSLATE_NOOP("Pictora::FlowScene", "Copy property values"),
                        "",
                        always,
                        editable,
                        [](const Clicked &c) { FlowClipboard::copyValues(c.view, c.id); }};
const Row pasteValuesRow{"CNT_PASTEPROPVALUES",
                         QT_TRANSLATE_NOOP("Pictora::FlowScene", "Paste property values"),
                         "",
                         always,
                         fitsClipboard,
                         [](const Clicked &c) { FlowClipboard::pasteValues(c.view, c.view.selectedIds()); }};

// The order here is the order in the menu. Rows that share a command, such as the two for
// CNT_MANAGEPATH, have `shown` tests that exclude each other, so one element gets at most one of
// them. The scan and check rows go to the connection and are enabled only while the view is not
// editable, opposite to the editing rows.
const Row elementRows[] = {
    {"CNT_STARTCONNECTION", QT_TRANSLATE_NOOP("Pictora::FlowScene", "Start connection"), "connection", always,
     [](const Clicked &c) { return c.view.isEditable() && ConnectionRules::acceptsOutgoingConnection(*c.view.flow(), c.id); },
     [](const Clicked &c) { c.scene.startConnection(c.id); }},
    separator,
    {"CNT_RETRYALLJOBS", QT_TRANSLATE_NOOP("Pictora::FlowScene", "Retry all jobs"), "retry", isProblemFolder,
     [](const Clicked &c) { return hasJobsToRetry(c.object()); }, [](const Clicked &c) { c.commands.retryJobs(c.id); }},
    separator,
    {"CNT_MANAGEPATH", QT_TRANSLATE_NOOP("Pictora::FlowScene", "Choose folder"), "folder-open", isAutomanaged, editable,
     [](const Clicked &c) { c.commands.managePath(c.id); }},
    {"CNT_MANAGEPATH", QT_TRANSLATE_NOOP("Pictora::FlowScene", "Auto-managed"), "folder-auto",
     [](const Clicked &c) { return isFolderLike(c) && !isAutomanaged(c); }, editable,
     [](const Clicked &c) { c.commands.managePath(c.id); }},
    {"CNT_RECREATEFOLDER", QT_TRANSLATE_NOOP("Pictora::FlowScene", "Recreate folder"), "", isFolderLike,
     [](const Clicked &c) {
         // The order matters: an auto-managed PATH is no directory, and reachability is asked for
         // absolute paths only. A relative path such as "in" therefore leaves the entry grey, and
         // so does a folder that can be reached.
         return c.view.isEditable() && !isAutomanaged(c) && QFileInfo(c.field(XMLKey::PATH)).isAbsolute() &&
                !ZECore::FileHandler::isReachable(c.field(XMLKey::PATH));
     },
     [](const Clicked &c) { c.commands.recreateFolder(c.id); }},
    {"CNT_REPROCESSORIGINALS", QT_TRANSLATE_NOOP("Pictora::FlowScene", "Reprocess originals"), "", leavesOriginals,
     [](const Clicked &c) { return c.view.isEditable() && c.object().getFieldAsBool(XMLKey::LEAVEORIGINALS); },
     [](const Clicked &c) { c.commands.reprocessOriginals(c.id); }},
    separator,
    {"CNT_EDITSCRIPT", QT_TRANSLATE_NOOP("Pictora::FlowScene", "Edit script package"), "edit", hasPackage, notRunning,
     [](const Clicked &c) { c.commands.editScriptPackage(c.id); }},
    {"CNT_NEWSCRIPTPACKAGE", QT_TRANSLATE_NOOP("Pictora::FlowScene", "New script package"), "script",
     [](const Clicked &c) { return isScript(c) && !hasPackage(c); }, notRunning,
     [](const Clicked &c) { c.commands.newScriptPackage(c.id); }},
    {"CNT_CHOOSESCRIPTPACKAGE", QT_TRANSLATE_NOOP("Pictora::FlowScene", "Choose script package..."), "folder-open", isScript,
     notRunning, [](const Clicked &c) { c.commands.chooseScriptPackage(c.id); }},
    {"CNT_RELOADSCRIPT", QT_TRANSLATE_NOOP("Pictora::FlowScene", "Reload script package"), "refresh", isScript,
     [](const Clicked &c) { return notRunning(c) && hasPackage(c); },
     [](const Clicked &c) { c.commands.reloadScriptPackage(c.id); }},
    separator,
    copyRow,
    deleteRow,
    resetRow,
    copyValuesRow,
    pasteValuesRow,
    separator,
    {"CNT_OPENINEXPLORER", QT_TRANSLATE_NOOP("Pictora::FlowScene", "Open in file manager"), "open-outside", always, hasFolder,
     [](const Clicked &c) { GuiLib::openFolder(FlowScene::tr("Open in file manager"), c.folder()); }},
    {"CNT_PASTEFILES", QT_TRANSLATE_NOOP("Pictora::FlowScene", "Paste files"), "paste", always, hasFilesToPaste,
     [](const Clicked &c) { c.commands.pasteFiles(c.id); }},
    {"CNT_SCANNOW", QT_TRANSLATE_NOOP("Pictora::FlowScene", "Scan now"), "scan",
     [](const Clicked &c) { return isOneOf(c, {ZECore::ElementType::Folder, ZECore::ElementType::SubmitHierarchy}); },
     notEditable, [](const Clicked &c) { c.connection.scanNow(c.view.flowId(), c.id); }},
    {"CNT_CHECKFTPNOW", QT_TRANSLATE_NOOP("Pictora::FlowScene", "Check now"), "scan",
     [](const Clicked &c) { return c.is(ZECore::ElementType::FTPReceive); }, notEditable,
     [](const Clicked &c) { c.connection.checkFTPNow(c.view.flowId(), c.id); }},
    {"CNT_CHECKMAILNOW", QT_TRANSLATE_NOOP("Pictora::FlowScene", "Check now"), "scan",
     [](const Clicked &c) { return c.is(ZECore::ElementType::MailReceive); }, notEditable,
     [](const Clicked &c) { c.connection.checkMailNow(c.view.flowId(), c.id); }},
    separator,
    {"CNT_RETRYPROCESS", QT_TRANSLATE_NOOP("Pictora::FlowScene", "Retry"), "retry",
     [](const Clicked &c) { return c.scene.hasProblem(c.id); }, always, [](const Clicked &c) { c.scene.retry(c.id); }},
};

// These four work on the view's selection and not on the clicked id, so they suit any number of
// elements.
const Row severalRows[] = {copyRow, deleteRow, resetRow, pasteValuesRow};

// The bend rows act on the selection. Hold and Release are one command under two labels, chosen by
// the present state, and need a lone connection because holdRelease() gets only the clicked id.
// They depend on canHold() instead of on the view being editable.
const Row connectionRows[] = {
    {"CNT_HORIZONTALTHENVERTICAL", QT_TRANSLATE_NOOP("Pictora::FlowScene", "Horizontal, then vertical"), "line-horizontal",
     always, editable, bend<ConnectionPath::squareFactor>, isBent<ConnectionPath::squareFactor>},
    {"CNT_VERTICALTHENHORIZONTAL", QT_TRANSLATE_NOOP("Pictora::FlowScene", "Vertical, then horizontal"), "line-vertical", always,
     editable, bend<-ConnectionPath::squareFactor>, isBent<-ConnectionPath::squareFactor>},
    {"CNT_STRAIGHTLINE", QT_TRANSLATE_NOOP("Pictora::FlowScene", "Straight line"), "line-straight", always, editable, bend<0>,
     isBent<0>},
    separator,
    {"CNT_HOLDRELEASE", QT_TRANSLATE_NOOP("Pictora::FlowScene", "Hold"), "hold",
     [](const Clicked &c) { return isAlone(c) && !isHeld(c); }, canHold, [](const Clicked &c) { c.view.holdRelease(c.id); }},
    {"CNT_HOLDRELEASE", QT_TRANSLATE_NOOP("Pictora::FlowScene", "Release"), "release",
     [](const Clicked &c) { return isAlone(c) && isHeld(c); }, canHold, [](const Clicked &c) { c.view.holdRelease(c.id); }},
};

// Kept apart from connectionRows so that the masks and the traffic entries can go between the two.
const Row connectionEditRows[] = {deleteRow, resetRow, copyValuesRow, pasteValuesRow};

// Looks through the whole flow and ignores the clicked id, so it also works on the ground and on
// tiles, where the id is empty.
bool hasAny(const Clicked &clicked, const QString &type)
{
    return !clicked.view.flow()->getFlowObjects(type).isEmpty();
}

// Used for the ground and for tiles. Rows added here may use the view and the connection, but
// neither id nor point, which makeTilesMenu() leaves at their defaults.
const Row runningRows[] = {
    {"CNT_SCANFOLDERSNOW", QT_TRANSLATE_NOOP("Pictora::FlowScene", "Scan folders now"), "scan", always, notEditable,
     [](const Clicked &c) { c.connection.scanFoldersNow(c.view.flowId()); }},
    {"CNT_CHECKALLFTPSNOW", QT_TRANSLATE_NOOP("Pictora::FlowScene", "Check FTP now"), "scan",
     [](const Clicked &c) { return hasAny(c, XMLValues::FTPRECEIVE); }, notEditable,
     [](const Clicked &c) { c.connection.checkAllFTPsNow(c.view.flowId()); }},
    {"CNT_CHECKALLMAILSNOW", QT_TRANSLATE_NOOP("Pictora::FlowScene", "Check mail now"), "scan",
     [](const Clicked &c) { return hasAny(c, XMLValues::MAILRECEIVE); }, notEditable,
     [](const Clicked &c) { c.connection.checkAllMailsNow(c.view.flowId()); }},
};

// Shown even with nothing to paste, but then greyed. The elements go to the clicked point.
const Row pasteRows[] = {{"CNT_PASTE", QT_TRANSLATE_NOOP("Pictora::FlowScene", "Paste"), "paste", always,
                          [](const Clicked &) { return FlowClipboard::hasElements(); },
                          [](const Clicked &c) { FlowClipboard::pasteElements(c.view, c.point); }}};

// These need no test of their own, since addGround() adds them only after it has dealt with views
// that are not editable.
const Row imageRows[] = {
    {"CNT_CHOOSEBACKGROUNDIMAGE", QT_TRANSLATE_NOOP("Pictora::FlowScene", "Choose background image..."), "image", always, always,
     [](const Clicked &c) { c.commands.chooseImage(XMLKey::IMAGEPATH); }},
    {"CNT_CHOOSEHEADERIMAGE", QT_TRANSLATE_NOOP("Pictora::FlowScene", "Choose header image..."), "image", always, always,
     [](const Clicked &c) { c.commands.chooseImage(XMLKey::HEADERIMAGEPATH); }},
};

// Taking the array by reference lets the compiler deduce N, so a table can grow without a count to
// keep in step.
template<size_t N>
void addRows(QMenu &menu, const Clicked &clicked, const Row (&rows)[N])
{
    for (const Row &row : rows) {
        if (!row.command) {
            // QMenu collapses separators that separate nothing.
            menu.addSeparator();
            continue;
        }
        // Comes before the other tests, so `enabled` and `checked` may take for granted that
        // `shown` was true.
        if (!row.shown(clicked))
            continue;
        QAction *action = menu.addAction(GuiLib::icon(QLatin1StringView(row.icon)), Texts::tr(row.text));
        action->setObjectName(QLatin1StringView(row.command));
        action->setEnabled(row.enabled(clicked));
        // Has to precede setChecked(), as only a checkable action can show a check mark.
        action->setCheckable(row.checked);
        action->setChecked(row.checked && row.checked(clicked));
        // Captures by value: the caller's Clicked is a local that is gone by the time an entry is
        // chosen. With the commands object as context, Qt drops the connection if that object is
        // destroyed first.
        QObject::connect(action, &QAction::triggered, &clicked.commands, [clicked, run = row.run] { run(clicked); });
    }
}

// Adds the canvas's own actions, not copies, so their text, state and enabling stay shared, and
// deleting the menu does not delete them. The outer loop runs over the names, which makes their
// order the menu's order; a name without an action adds nothing.
void addCommands(QMenu &menu, const QWidget &canvas, const QStringList &names)
{
    for (const QString &name : names)
        for (QAction *action : canvas.actions())
            if (action->objectName() == name)
                menu.addAction(action);
    menu.addSeparator();
}

void addElementTypes(QMenu &menu, const Clicked &clicked, const ElementCatalogue &catalogue)
{
    QMenu *add = menu.addMenu(GuiLib::icon(u"add"_s), Texts::tr("Add"));
    for (const auto &[name, types] : shownElements(catalogue)) {
        // A group without types gets no submenu. The null pointer does no harm then, because the
        // loop below has nothing to run over.
        QMenu *group = types.isEmpty() ? nullptr : add->addMenu(GuiLib::translateWithContext("ElementName", name));
        for (const ElementType &type : types) {
            if (isConnectionTool(type.id))
                continue;
            QAction *action = group->addAction(type.picture(), type.shownName());
            action->setObjectName(type.id);
            action->setEnabled(type.available);
            // The id is copied because `type` refers to a list that lives only during this loop.
            // The free place is sought when the entry is chosen, so it reflects the canvas at that
            // moment.
            QObject::connect(action, &QAction::triggered, &clicked.commands, [clicked, id = type.id] {
                clicked.commands.addElement(id, clicked.scene.freePlace(clicked.point));
            });
        }
    }
}

// What a traffic-light connection carries, and for which outcomes.
void addTraffic(QMenu &menu, const Clicked &clicked)
{
    // The entries below change the clicked id only, so they are left out when more is selected.
    if (!clicked.is(ZECore::ElementType::TrafficLight) || !clicked.view.isEditable() || !isAlone(clicked))
        return;
    // A hidden field has two effects: a hidden TRAFFICTYPE drops its whole submenu, while a hidden
    // outcome stays listed but grey.
    const QStringList hidden = hiddenFields(clicked.object());
    if (!hidden.contains(XMLKey::TRAFFICTYPE)) {
        QMenu *carries = menu.addMenu(Texts::tr("Carry this type of files"));
        const std::pair<QString, const char *> types[] = {
            {XMLValues::DATA, QT_TRANSLATE_NOOP("Pictora::FlowScene", "Data")},
            {XMLValues::LOG, QT_TRANSLATE_NOOP("Pictora::FlowScene", "Log")},
            {XMLValues::DATAWITHLOG, QT_TRANSLATE_NOOP("Pictora::FlowScene", "Data with log")}};
        for (const auto &[type, text] : types) {
            QAction *action = carries->addAction(Texts::tr(text));
            action->setObjectName(type);
            action->setCheckable(true);
            action->setChecked(clicked.field(XMLKey::TRAFFICTYPE) == type);
            // `type = type` makes a copy of the string; the array it comes from is local to this
            // block.
            QObject::connect(action, &QAction::triggered, &clicked.commands, [clicked, type = type] {
                edits::changeFields(clicked.view, {clicked.id}, {{XMLKey::TRAFFICTYPE, type, {}}});
            });
        }
    }
    QMenu *levels = menu.addMenu(Texts::tr("Output level"));
    for (const QString &outcome : TrafficLights::outcomes) {
        // An outcome that is not offered appears unchecked even if its field holds YES, so a grey
        // entry never shows a check mark.
        const bool isOffered = clicked.object().hasField(outcome) && !hidden.contains(outcome);
        QAction *action = levels->addAction(GuiLib::translateWithContext("Pictora::FlowScene", outcome));
        action->setObjectName(outcome);
        action->setCheckable(true);
        action->setEnabled(isOffered);
        action->setChecked(isOffered && clicked.field(outcome) == XMLValues::YES);
        // The action is checkable, so `on` is the state after the click: unchecking a checked
        // outcome passes false and stores NO.
        QObject::connect(action, &QAction::triggered, &clicked.commands, [clicked, outcome](bool on) {
            edits::changeFields(clicked.view, {clicked.id}, {{outcome, on ? XMLValues::YES : XMLValues::NO, {}}});
        });
    }
}

// Which files a connection takes, and which not: the editors of both masks.
void addMasks(QMenu &menu, const Clicked &clicked)
{
    const std::pair<QString, const char *> masks[] = {
        {XMLKey::INCLUDEMASK, QT_TRANSLATE_NOOP("Pictora::FlowScene", "Include these files")},
        {XMLKey::EXCLUDEMASK, QT_TRANSLATE_NOOP("Pictora::FlowScene", "Exclude these files")}};
    for (const auto &[mask, text] : masks) {
        // A connection type without this mask has a null field and gets no submenu for it.
        const ZECore::FlowObjectField field = clicked.object().getField(mask);
        if (field.isNull() || !clicked.view.isEditable() || !isAlone(clicked))
            continue;
        QMenu *editors = menu.addMenu(Texts::tr(text));
        // The EDITOR property is a list separated by semicolons: "A;B" gives two entries. The
        // field's subtype names the editor in use, which is the one checked.
        for (const QString &id : GuiLib::sortEditorIds(field.getProperty(XMLKey::EDITOR).split(u';'))) {
            QAction *action = editors->addAction(GuiLib::editorTitle(id, field.getProperty(XMLKey::TYPE)));
            action->setObjectName(id);
            action->setCheckable(true);
            action->setChecked(field.getSubType() == id);
            QObject::connect(action, &QAction::triggered, &clicked.commands,
                             [clicked, mask = mask, id] { clicked.commands.editField(clicked.id, mask, id); });
        }
    }
}

// A view that is not editable gets the scan and check commands plus the view commands, and returns
// early. An editable one gets the commands that add to or change the flow.
void addGround(QMenu &menu, const Clicked &clicked, const MenuPlace &place)
{
    if (!clicked.view.isEditable()) {
        addRows(menu, clicked, runningRows);
        menu.addSeparator();
        return addCommands(menu, place.canvas,
                           {u"scaleToFitAction"_s, u"fullSizeAction"_s, u"tilesInRowMenu"_s, u"maximumTilesMenu"_s});
    }
    addElementTypes(menu, clicked, place.catalogue);
    addRows(menu, clicked, pasteRows);
    // Two calls instead of one, because addCommands() ends with a separator and so each call forms
    // a group.
    addCommands(menu, place.canvas, {u"selectAllAction"_s});
    addCommands(menu, place.canvas, {u"scaleToFitAction"_s, u"fullSizeAction"_s});
    addRows(menu, clicked, imageRows);
}

// The menu has no parent and deletes itself when closed. Callers must not use the pointer after
// that, and a menu that is never shown has to be deleted by whoever asked for it.
QMenu *newMenu()
{
    auto *menu = new QMenu;
    menu->setObjectName(u"canvasMenu"_s);
    menu->setAttribute(Qt::WA_DeleteOnClose);
    return menu;
}

} // namespace

QMenu *makeTilesMenu(FlowView *tile, OstrelConnection &connection, const QWidget &canvas)
{
    QMenu *menu = newMenu();
    // The empty id and the default point are enough here, since runningRows uses neither.
    if (tile)
        addRows(*menu, Clicked{tile->scene(), *tile, tile->scene().commands(), connection, {}, {}}, runningRows);
    menu->addSeparator();
    addCommands(*menu, canvas, {u"fullSizeAction"_s});
    addCommands(*menu, canvas, {u"tilesInRowMenu"_s, u"maximumTilesMenu"_s});
    return menu;
}

QMenu *makeCanvasMenu(const MenuPlace &place)
{
    FlowView &view = place.scene.view();
    const FlowItem *item = place.scene.flowItemAt(place.point);
    const QString id = item ? item->id() : QString();
    // Clicking inside the selection keeps it, clicking elsewhere replaces it. With A and B
    // selected, a click on B keeps both, a click on C selects C alone, and a click on the ground,
    // whose id is empty, clears the selection.
    if (!view.selectedIds().contains(id))
        view.select(item ? QStringList(id) : QStringList());
    // Built after the selection is settled, because isAlone() and the commands read the selection
    // from the view.
    const Clicked clicked{place.scene, view, place.scene.commands(), place.connection, id, place.point.toPoint()};
    const bool isOnElement = item && isElement(clicked.object());
    // Every row in severalRows needs an editable view, so here the menu would hold nothing but
    // grey entries.
    if (isOnElement && !isAlone(clicked) && !view.isEditable())
        return nullptr;

    QMenu *menu = newMenu();
    if (!item) {
        addGround(*menu, clicked, place);
    } else if (!isOnElement) {
        // There is no separate menu for several connections: the parts that handle only one leave
        // themselves out through isAlone().
        addRows(*menu, clicked, connectionRows);
        addMasks(*menu, clicked);
        menu->addSeparator();
        addTraffic(*menu, clicked);
        menu->addSeparator();
        addRows(*menu, clicked, connectionEditRows);
    } else if (isAlone(clicked)) {
        addRows(*menu, clicked, elementRows);
    } else {
        addRows(*menu, clicked, severalRows);
        menu->addSeparator();
        addCommands(*menu, place.canvas, {u"alignVerticallyAction"_s, u"alignHorizontallyAction"_s});
    }
    return menu;
}

} // namespace Pictora
