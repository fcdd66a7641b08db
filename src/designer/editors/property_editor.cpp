/*
 * Runs the editor that a request names and gives back the edited value together with the id of its
 * editor. runPropertyEditor() looks up the editor's row and takes one of three ways: a file or
 * folder chooser, an external program, or a dialog made from the table below. The helpers before
 * it work out where a chooser opens, under which key its last path is kept and what help a dialog
 * shows. A way that ends without a result gives back the request's own value and current editor.
 */
#include "designer/editors/property_editor.h"

#include "corekit/files/file_handler.h"
#include "corekit/flow/element_type.h"
#include "designer/editors/condition_dialog.h"
#include "designer/editors/data_fields_dialog.h"
#include "designer/editors/email_dialogs.h"
#include "designer/editors/external_editor.h"
#include "designer/editors/ftp_directory_dialog.h"
#include "designer/editors/list_dialogs.h"
#include "designer/editors/metadata_fields_dialog.h"
#include "designer/editors/text_dialog.h"
#include "designer/editors/variables_text_dialog.h"
#include "designer/widgets/designer_settings.h"
#include "designer/widgets/languages.h"
#include "env/xml_key.h"
#include "env/xml_values.h"
#include "platform/paths.h"

#include <QFileInfo>
#include <QScopeGuard>

using namespace Qt::StringLiterals;
using ZECore::XMLKey, ZECore::XMLValues;

namespace GuiLib {

namespace {

// Gives all dialog constructors one signature, so that the table can hold plain function pointers.
// The dialog gets no parent here, so the caller has to delete it.
template<class Dialog>
ValueDialog *make(const EditorRequest &request)
{
    return new Dialog(request);
}

// Several ids may share a class, which then reads the request's editorId to tell them apart. An id
// is compared as a whole, so one with parameters after a bar finds no entry here.
const std::pair<const char *, ValueDialog *(*)(const EditorRequest &)> dialogs[] = {
    {"description", make<ValidatedTextDialog>},
    {"stringlist", make<ValidatedTextDialog>},
    {"passwdef", make<ValidatedTextDialog>},
    {"patterns", make<ValidatedTextDialog>},
    {"filepatterns", make<ValidatedTextDialog>},
    {"folderpatterns", make<ValidatedTextDialog>},
    {"regexp", make<ValidatedTextDialog>},
    {"scriptexp", make<ValidatedTextDialog>},
    {"filetype", make<SelectFromLibraryDialog>},
    {"askplugin", make<SelectFromLibraryDialog>},
    {"types", make<SelectFromListDialog>},
    {"askplugin2", make<SelectFromListDialog>},
    {"einfoedit", make<EmailInfoDialog>},
    {"mapeinfoedit", make<EmailInfoMapDialog>},
    {"accountsdef", make<EmailAccountsDialog>},
    {"metadatafieldsedit", make<MetadataFieldsDialog>},
    {"metadatafieldsread", make<MetadataFieldsDialog>},
    {"scriptermetadatafieldsedit", make<DataFieldsDialog>},
    {"userdatafieldsedit", make<DataFieldsDialog>},
    {"globaldatafieldsedit", make<DataFieldsDialog>},
    {"choosedir", make<FTPDirectoryDialog>},
    {"sltextwithvar", make<VariablesTextDialog>},
    {"mltextwithvar", make<VariablesTextDialog>},
    {"conditionwithvar", make<VariablesConditionDialog>},
};

// Null for an id that the table does not list. runPropertyEditor() then leaves the value as it is.
ValueDialog *dialogFor(const EditorRequest &request)
{
    for (const auto &[editor, makeDialog] : dialogs)
        if (request.editorId == QLatin1String(editor))
            return makeDialog(request);
    return nullptr;
}

// The canvas has commands that choose the same, and begin at the same place.
QString lastPathKey(const EditorRequest &request)
{
    // An owner of type "A" and the tag "B" give "Editors/A_B_Description_LastPath". Without an
    // owner type, files and folders get separate general names, so that the one does not move the
    // starting place of the other.
    const QString general = request.editorId == XMLValues::EDITOR_CHOOSEFOLDER ? u"GenericFolderPath"_s : u"GenericFilePath"_s;
    return u"Editors/%1_%2_Description_LastPath"_s.arg(request.ownerType.isEmpty() ? general : request.ownerType, request.tag);
}

// Where the chooser opens. Empty for the place of the last choice.
QString startOfChoice(const EditorRequest &request)
{
    // A relative path would be looked up from the program's working directory, so only an absolute
    // one counts as a place to begin.
    if (QFileInfo(request.value).isAbsolute() && ZECore::FileHandler::isReachable(request.value))
        return request.value;
    // The folder of programs is offered only until a path has been stored under the key. From then
    // on the last choice wins.
    const bool isFirstProgram = request.ownerType == ZECore::elementTypeText(ZECore::ElementType::Application) &&
                                readDesignerSetting(lastPathKey(request)).isNull();
    return isFirstProgram ? platform::specialFolderPath(platform::SpecialFolder::Programs) + u'/' : QString();
}

// A link stays a link: some programs tell by the name under which they are started what they have to do.
QFuture<QStringList> chooseFor(const EditorRequest &request)
{
    const Choose what = request.editorId == XMLValues::EDITOR_CHOOSEFOLDER ? Choose::Folder : Choose::OpenFile;
    // What follows the first bar of the id goes to the chooser as its parameter: "x|a|b" passes
    // "a|b", and an id without a bar passes an empty text.
    return choose(what, request.title, request.editorId.section(u'|', 1), lastPathKey(request), startOfChoice(request));
}

// The field's definition may replace the help text, or add to it.
QString helpFor(const EditorRequest &request)
{
    // Empty without an owner or when the definition lacks the attribute. An empty text skips the
    // translation, so that the tests for emptiness below hold.
    const auto message = [&request](const QString &attribute) {
        const QString text = request.owner ? request.owner->fieldAttribute(request.tag, attribute) : QString();
        return text.isEmpty() ? text : translateWithContext("Logging", text);
    };
    // Only this editor has its help replaced. The two below keep the general help and get their
    // message on a new line after it.
    if (request.editorId == XMLValues::EDITOR_ASKPLUGIN)
        if (const QString instead = message(XMLKey::SELECTFROMLIBMESSAGE); !instead.isEmpty())
            return instead;
    QString more;
    if (request.editorId == XMLValues::EDITOR_STRINGLIST)
        more = message(XMLKey::STRINGLISTEDITORMES);
    else if (request.editorId == XMLValues::EDITOR_ASKPLUGIN2)
        more = message(XMLKey::SELECTMANYFROMLIBMESSAGE);
    return more.isEmpty() ? request.help : request.help + u'\n' + more;
}

} // namespace

// The request is taken by value because the coroutine outlives the call: a reference to a caller's
// local could dangle after the first co_await. The parent is only referenced and has to stay alive
// meanwhile.
QFuture<EditedValue> runPropertyEditor(QWidget &parent, EditorRequest request)
{
    const EditedValue unchanged{request.value, request.currentEditor};
    const EditorRow *row = editorRow(request.editorId);
    // An id without a row gives null, and falls through to the dialogs like a row of another kind.
    if (row && row->kind == EditorRow::Chooser) {
        const auto chosen = co_await chooseFor(request);
        // Parameters are cut off before the id is stored: "x|a" is kept as "x". Only the first
        // chosen path is used.
        co_return chosen && !chosen->isEmpty() ? EditedValue{chosen->first(), request.editorId.section(u'|', 0, 0)} : unchanged;
    }
    if (row && row->kind == EditorRow::Program) {
        const auto edited = co_await runExternalEditor(parent, request);
        // When the program gives back the same value, the current editor stays too, even if the
        // request named another one.
        const bool isChanged = edited && *edited != request.value;
        co_return isChanged ? EditedValue{*edited, request.editorId} : unchanged;
    }
    request.help = helpFor(request);
    // The dialog may be destroyed while the coroutine waits, for instance together with its
    // parent. The QPointer then turns null instead of dangling.
    const QPointer<ValueDialog> dialog = dialogFor(request);
    if (!dialog)
        co_return unchanged;
    // Deletes the dialog on each way out from here. The guard has its own QPointer, and deleting
    // null does nothing when the dialog has already gone.
    const auto closing = qScopeGuard([dialog] { delete dialog.data(); });
    // This is the case for nested editors, where the parent is itself a value dialog. setParent()
    // without the flags would turn the dialog into a plain child widget inside the parent instead
    // of a window.
    if (qobject_cast<QDialog *>(&parent))
        dialog->setParent(&parent, dialog->windowFlags());
    // What the dialog would write if nothing were changed, read before the user can act. For a
    // list separated by semicolons, a stored "a;;b" reads "a;b" here. If it still reads "a;b"
    // after OK, the stored "a;;b" is given back.
    const QString untouched = dialog->value();
    const auto isAccepted = co_await accepted(dialog);
    if (isAccepted != Reply::Yes || !dialog)
        co_return unchanged;
    EditedValue edited{dialog->value(), request.editorId, dialog->extraValues()};
    // Dialogs tidy up what they write. A stored value that the user has only looked at stays to the letter.
    if (edited.value == untouched && request.editorId == request.currentEditor && !request.value.isEmpty())
        edited.value = request.value;
    co_return edited;
}

} // namespace GuiLib
