#include "designer/editors/value_dialog.h"

#include "corekit/values/value_document.h"

using namespace Qt::StringLiterals;

namespace GuiLib {

QString placeKey(const EditorRequest &request)
{
    const QString owner = request.ownerType.isEmpty() ? u"Generic"_s : request.ownerType;
    return u"Editors/%1_%2_%3"_s.arg(owner, QString(request.tag).replace(u'/', u'_'), request.editorId.section(u'|', 0, 0));
}

QString plainText(const EditorRequest &request)
{
    const bool isText = ZECore::XMLValueProcessor(request.value).valueType().isEmpty() &&
                        fixedValue(request.currentEditor, request.propertyType) != request.value;
    return isText ? request.value : QString();
}

ValueDialog::ValueDialog(const EditorRequest &request, QSize usual) : DialogFrame(request.title, request.help)
{
    resize(usual);
    rememberAs(placeKey(request));
}

} // namespace GuiLib
