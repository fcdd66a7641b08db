/*
 * Carries out the menu commands that have to wait for a dialog, a file operation or the server.
 * They are coroutines that take their arguments by value, since references could dangle once the
 * caller has gone on. Flow objects are not kept across a wait but looked up by id. Changes to
 * fields go through the functions in `edits` or the property tree, and most commands end without a
 * change when the user cancels a dialog.
 */
#include "designer/canvas/canvas_commands.h"

#include "corekit/files/file_handler.h"
#include "corekit/flow/flow_static_info_manager.h"
#include "designer/canvas/backing_folders.h"
#include "designer/canvas/canvas_edits.h"
#include "designer/connection/server_operation_dialog.h"
#include "designer/editors/property_editor.h"
#include "designer/widgets/desktop.h"
#include "designer/widgets/dialogs.h"
#include "designer/widgets/file_copier.h"
#include "env/xml_key.h"
#include "env/xml_values.h"

#include <QApplication>
#include <QClipboard>
#include <QDir>
#include <QFileInfo>
#include <QTimer>

using namespace Qt::StringLiterals;
using GuiLib::Choose;
using GuiLib::choose;
using GuiLib::tell;
using ZECore::FlowObject;
using ZECore::XMLKey;
using ZECore::XMLValues;

namespace Pictora {

namespace {

// The time that the editor of script packages gets to fill a new one.
constexpr int newPackageMilliseconds = 2000;

QString lastPathKey(const QString &ownerType, const QString &field)
{
    return u"Editors/%1_%2_Description_LastPath"_s.arg(ownerType, field);
}

QString nearestExisting(QString folder)
{
    // Climbs one level at a time; the root exists and so ends the loop. With only "/srv" present,
    // "/srv/a/b" gives "/srv".
    while (!QFileInfo::exists(folder))
        folder = QFileInfo(folder).path();
    return folder;
}

} // namespace

bool hasJobsToRetry(const FlowObject &problemJobsFolder)
{
    return !problemJobs(problemJobsFolder).isEmpty();
}

CanvasCommands::CanvasCommands(FlowView &view, OstrelConnection &connection)
    : QObject(&view), m_view(view), m_connection(connection)
{
}

QFuture<void> CanvasCommands::managePath(QString id)
{
    // Works as a switch: a path that is not auto-managed becomes so without a question, while an
    // auto-managed one asks for a folder first. Cancelling leaves the element as it is.
    QString path = automanaged;
    QString editor = XMLValues::EDITOR_AUTOMANAGED;
    if (object(id).getFieldAsString(XMLKey::PATH) == automanaged) {
        const auto chosen =
            co_await choose(Choose::Folder, tr("Choose Folder: Path"), {}, lastPathKey(object(id).getType(), XMLKey::PATH));
        if (!chosen || chosen->isEmpty())
            co_return;
        path = chosen->first();
        editor = XMLValues::EDITOR_CHOOSEFOLDER;
    }
    edits::changeFields(m_view, {id}, {{XMLKey::PATH, path, editor}});
    // The object is read again after the edit, because the stored path may be just the
    // auto-managed marker, while listeners need the real folder.
    emit folderChosen(backingFolder(object(id)));
}

QFuture<void> CanvasCommands::recreateFolder(QString id)
{
    // The check below has three outcomes: the path exists, it does not, or there was no answer.
    // Only the last one ends the command here.
    const QString path = object(id).getFieldAsString(XMLKey::PATH);
    // The window would wait for ever for a silent share.
    if (!ZECore::FileHandler::exists(path).has_value()) {
        tell(tr("Recreate Folder"), tr("'%1' cannot be created now, because its share does not answer.").arg(path));
        co_return;
    }
    const QString start = nearestExisting(path);
    // A network path must not be created on the local disk.
    if (path.startsWith("//"_L1) && start == "/"_L1) {
        // Sections 0 to 2 hold the two empty parts before the host and the host itself:
        // "//nas/scans/in" is reported as "//nas".
        tell(tr("Recreate Folder"), tr("Failed to find computer '%1' in the network").arg(path.section(u'/', 0, 2)));
        co_return;
    }
    // With "/srv" present, "/srv/a/b" leaves "a" and "b". The last one is the folder that was
    // asked for, so the question comes up only when parents are missing too, and names just those,
    // here "a".
    const QStringList missing = path.mid(start.size()).split(u'/', Qt::SkipEmptyParts);
    if (missing.size() > 1) {
        GuiLib::Question question;
        question.title = tr("Recreate Folder");
        question.text = tr("Parent folder(s) '%1' of the target folder will be created in folder '%2'; do you want to proceed?")
                            .arg(missing.mid(0, missing.size() - 1).join(u'/'), start);
        question.buttons << tr("Yes") << tr("No");
        if (const auto answer = co_await GuiLib::ask(question); answer != 0)
            co_return;
    }
    // mkpath() also succeeds when the folder has come into being during the question, so the view
    // is told in that case too.
    if (QDir().mkpath(path))
        m_view.folderAppeared(id);
    else
        tell(tr("Recreate Folder"), tr("Failed to create folder structure '%1'; please, check your access rights.").arg(path));
}

QFuture<void> CanvasCommands::bringFiles(QStringList paths, QString id)
{
    // Problem jobs elements and folders that cannot be reached give an empty path, and the command
    // ends silently.
    const QString folder = folderForFiles(object(id));
    if (folder.isEmpty())
        co_return;
    // The scan is asked for only after the copy has succeeded, so that the server finds the files
    // in place.
    if (const auto answer = co_await GuiLib::carryOut(GuiLib::FileOrder::Copy, paths, folder); answer)
        m_connection.scanNow(m_view.flowId(), id);
}

QFuture<void> CanvasCommands::pasteFiles(QString id)
{
    // The clipboard is read into a list of paths before the first wait, since its data may become
    // invalid once the event loop runs again.
    co_await bringFiles(GuiLib::pathsIn(QGuiApplication::clipboard()->mimeData()), id);
}

QFuture<void> CanvasCommands::retryJobs(QString id)
{
    // The list of jobs is taken once, at the start; jobs that arrive during the retry are not part
    // of it.
    const auto answer = co_await retryJobsInTurn(m_connection, problemJobs(object(id)));
    if (answer != Reply::Yes)
        tell(tr("Retry failed"), tr("Failed to retry some of the specified jobs"));
}

QFuture<void> CanvasCommands::reprocessOriginals(QString id)
{
    GuiLib::Question question;
    question.title = tr("Reprocess originals");
    question.text = tr("All originals that are still there become jobs again when the flow is activated. This can't be undone.");
    question.buttons << tr("Reprocess") << tr("Cancel");
    // Buttons count from 0, so 1 is Cancel. Only the answer 0 goes on to clear the list.
    question.standard = 1;
    if (const auto answer = co_await GuiLib::ask(question); answer != 0)
        co_return;
    if (const auto cleared = co_await m_connection.clearLeaveOriginalsList(m_view.flowId(), id); cleared != Reply::Yes)
        tell(question.title, tr("The list of originals that have been processed could not be cleared."));
}

QFuture<void> CanvasCommands::chooseImage(QString headerField)
{
    const auto chosen = co_await choose(Choose::OpenFile, tr("Choose image file"), tr("Image files") + u" (*.png *.jpg)"_s,
                                        lastPathKey(u"GenericFilePath"_s, headerField));
    if (chosen && !chosen->isEmpty())
        edits::changeHeader(m_view, headerField, chosen->first());
}

QFuture<void> CanvasCommands::chooseScriptPackage(QString id)
{
    const auto chosen = co_await choose(Choose::OpenFile, tr("Choose script package"), tr("Script packages") + u" (*.sscript)"_s,
                                        lastPathKey(XMLValues::SCRIPTELEMENT, XMLKey::SCRIPTPACKAGE));
    if (chosen && !chosen->isEmpty())
        edits::changeFields(m_view, {id}, {{XMLKey::SCRIPTPACKAGE, chosen->first(), {}}});
}

QFuture<void> CanvasCommands::newScriptPackage(QString id)
{
    const auto chosen = co_await choose(Choose::SaveFile, tr("New script package"), tr("Script package") + u" (*.sscript)"_s,
                                        lastPathKey(XMLValues::SCRIPTELEMENT, u"templatePath"_s));
    if (!chosen || chosen->isEmpty())
        co_return;
    const QString path = chosen->first();
    QFile file(path);
    // An existing package is never overwritten.
    if (!file.open(QIODevice::WriteOnly | QIODevice::NewOnly)) {
        // The failed open does not tell its reason here, so the file is looked up afterwards to
        // choose between a name that is taken and missing rights.
        tell(tr("Script package cannot be created"),
             (file.exists() ? tr("'%1' exists already. Choose it, or give the new one another name.")
                            : tr("Failed to create script package '%1'; please, check your access rights"))
                 .arg(path));
        co_return;
    }
    // Leaves an empty file behind and releases it before the editor opens it.
    file.close();
    // The field has to be set first, because editScriptPackage() takes the path from the flow and
    // not from here.
    edits::changeFields(m_view, {id}, {{XMLKey::SCRIPTPACKAGE, path, {}}});
    editScriptPackage(id);
    // The flow first took in an empty package, so it is read once more after the editor has had
    // time to fill it. With `this` as context, the timer does not fire after the commands are
    // gone.
    QTimer::singleShot(newPackageMilliseconds, this, [this, id] { reloadScriptPackage(id); });
}

// Only a package is opened: a flow from elsewhere may name anything.
void CanvasCommands::editScriptPackage(const QString &id)
{
    const QString path = object(id).getFieldAsString(XMLKey::SCRIPTPACKAGE);
    const bool isAway = !ZECore::FileHandler::exists(path).has_value(); // openDocument() says so
    // For a share that does not answer, the ending of the name has to do: `isAway` comes first, so
    // isFile() is not called and cannot block on that share.
    const bool isPackage = path.endsWith(".sscript"_L1, Qt::CaseInsensitive) && (isAway || QFileInfo(path).isFile());
    if (isPackage)
        GuiLib::openDocument(tr("Edit script package"), path);
    else
        tell(tr("Script package not found"),
             tr("Script package cannot be opened for editing because the associated file doesn't exist anymore."));
}

void CanvasCommands::reloadScriptPackage(const QString &id)
{
    // Writes the present value back to the field. Nothing else starts the reload, so this must not
    // be skipped as a change without effect.
    edits::changeFields(m_view, {id}, {{XMLKey::SCRIPTPACKAGE, object(id).getFieldAsString(XMLKey::SCRIPTPACKAGE), {}}},
                        tr("Reload Script Package"));
}

QFuture<void> CanvasCommands::addElement(QString type, QPoint position, QString onConnection)
{
    const ZECore::FlowObjectField path = ZECore::FlowStaticInfoManager::instance().getStaticObject(type).getField(XMLKey::PATH);
    FieldValues values;
    // Looks at the definition of the type, as there is no element yet: a folder is asked for when
    // its path is edited by choosing one and does not start out auto-managed.
    const bool needsFolder =
        path.getProperty(XMLKey::EDITOR).contains(XMLValues::EDITOR_CHOOSEFOLDER) && path.getValue() != automanaged;
    if (needsFolder) {
        // The key ends with the type, so each type remembers its own last folder. Cancelling adds
        // no element.
        const auto chosen = co_await choose(Choose::Folder, tr("Choose folder"), {}, u"General/LastDesignerPath_"_s + type);
        if (!chosen || chosen->isEmpty())
            co_return;
        values.insert(XMLKey::PATH, chosen->first());
    }
    edits::addElement(m_view, type, position, values, onConnection);
}

QFuture<void> CanvasCommands::editField(QString id, QString field, QString editor)
{
    // properties() is given no id, so the element has to be selected before the call.
    m_view.select({id});
    // The property tree applies the edit to the flow.
    const std::unique_ptr<GuiLib::PropertyCollection> properties = m_view.properties();
    // Points into the tree that `properties` owns. That owner lives in the coroutine until its
    // end, which keeps the pointer valid while the editor is open.
    GuiLib::IProperty *property = GuiLib::findPropertyByTag(properties.get(), field);
    const GuiLib::EditorRow *row = GuiLib::editorRow(editor);
    if (!property || !row)
        co_return;
    // Such an editor stands for one set value, which is entered at once without a window.
    if (row->kind == GuiLib::EditorRow::Fixed) {
        property->enter({GuiLib::fixedValue(editor, property->type()), editor});
        co_return;
    }
    QWidget *window = GuiLib::mainWindow();
    if (!window)
        window = QApplication::activeWindow();
    const QFuture<GuiLib::EditedValue> editing = GuiLib::runPropertyEditor(*window, GuiLib::editorRequest(*property, editor));
    const auto edited = co_await editing;
    // Without a result the property keeps its value and its editor.
    if (edited)
        property->enter(*edited);
}

} // namespace Pictora
