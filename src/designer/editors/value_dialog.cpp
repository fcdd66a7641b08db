/*
 * The common base of the dialogs that edit one value, with the helpers that read a request. The
 * dialog keeps its own copy of the request, from which editWithVariables() builds a nested one for
 * a part of the value.
 */
#include "designer/editors/value_dialog.h"

#include "corekit/values/value_document.h"
#include "designer/editors/property_editor.h"
#include "env/xml_values.h"

using namespace Qt::StringLiterals;
using ZECore::XMLValues;

namespace GuiLib {

// Slashes separate groups in settings keys, so those in the tag are replaced. No owner type, the
// tag "a/b" and the editor "x|y" give "Editors/Generic_a_b_x".
QString placeKey(const EditorRequest &request)
{
    const QString owner = request.ownerType.isEmpty() ? u"Generic"_s : request.ownerType;
    return u"Editors/%1_%2_%3"_s.arg(owner, QString(request.tag).replace(u'/', u'_'), request.editorId.section(u'|', 0, 0));
}

QString plainText(const EditorRequest &request)
{
    // What the value means depends on the editor that stored it, not on the one about to open.
    const EditorRow *row = editorRow(request.currentEditor);
    const bool isFixed = row && row->kind == EditorRow::Fixed;
    const bool isText = !isFixed && request.currentEditor != XMLValues::EDITOR_CONDITIONWITHVAR &&
                        ZECore::XMLValueProcessor(request.value).valueType().isEmpty();
    return isText ? request.value : QString();
}

ValueDialog::ValueDialog(const EditorRequest &request, QSize usual) : DialogFrame(request.title, request.help), m_request(request)
{
    resize(usual);
    rememberAs(placeKey(request));
}

QFuture<QString> ValueDialog::editWithVariables(QString editorId, QString text)
{
    // The copy keeps the owner and the tag, so the nested editor asks the same object for its
    // sample jobs.
    EditorRequest nested = m_request;
    nested.editorId = editorId;
    // Setting both ids alike marks the text as this editor's own. runPropertyEditor() needs that
    // to give back an untouched text to the letter.
    nested.currentEditor = editorId;
    nested.value = text;
    nested.help.clear();
    nested.title =
        editorId == XMLValues::EDITOR_CONDITIONWITHVAR ? tr("Define condition with variables") : tr("Define text with variables");
    const auto edited = co_await runPropertyEditor(*this, nested);
    co_return edited ? edited->value : text;
}

} // namespace GuiLib
