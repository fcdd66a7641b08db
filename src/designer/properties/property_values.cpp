#include "designer/properties/property_values.h"

#include "corekit/text/encode.h"
#include "corekit/values/value_document.h"
#include "designer/properties/condition_text.h"
#include "designer/properties/editor_table.h"
#include "env/xml_values.h"

#include <QCoreApplication>

using namespace Qt::StringLiterals;
using ZECore::XMLValues;

namespace GuiLib {

namespace {

#define TEXT(text) QT_TRANSLATE_NOOP("GuiLib::GenericValueOverrider", text)

// By the editor that has written the value document.
const std::pair<const char *, const char *> documentTexts[] = {
    {"scriptexp", TEXT("Script expression defined")},
    {"regexp", TEXT("Regular expression defined")},
    {"types", TEXT("File types defined")},
    {"mapeinfoedit", TEXT("Email info map defined")},
    {"einfoedit", TEXT("Email info defined")},
    {"accountsdef", TEXT("Email accounts defined")},
    {"metadatafieldsedit", TEXT("Editable metadata fields defined")},
    {"metadatafieldsread", TEXT("Read-only metadata fields defined")},
    {"globaldatafieldsedit", TEXT("Global data fields defined")},
    {"userdatafieldsedit", TEXT("Private data fields defined")},
    {"scriptermetadatafieldsedit", TEXT("Metadata fields defined")},
    {"stringlist", TEXT("String list defined")},
    {"passwdef", TEXT("Passwords defined")},
};

// By the editor in force, of values that are plain texts.
const std::pair<const char *, const char *> editorTexts[] = {
    {"conditionwithvar", TEXT("Condition with variables defined")},
    {"sltextwithvar", TEXT("Single-line text with variables defined")},
    {"mltextwithvar", TEXT("Multi-line text with variables defined")},
    {"scriptexp", TEXT("Script expression defined")},
};

QString valueText(const char *text)
{
    return QCoreApplication::translate("GuiLib::GenericValueOverrider", text);
}

QString documentText(const ZECore::XMLValueProcessor &document)
{
    const QString type = document.valueType();
    if (type == XMLValues::EDITOR_PATTERNS)
        return document.values().join("; "_L1);
    if (type == XMLValues::EDITOR_ASKPLUGIN2)
        return document.values().size() == 1 ? document.values().first() : valueText(TEXT("Select many from library defined"));
    for (const auto &[editor, text] : documentTexts)
        if (type == QLatin1String(editor))
            return valueText(text);
    return {};
}

bool isFixedValue(const QString &editor, const QString &value, const QString &type)
{
    const EditorRow *row = editorRow(editor);
    return row && row->kind == EditorRow::Fixed && fixedValue(editor, type) == value;
}

} // namespace

bool isSecret(const QString &tag, const QString &type, const QString &editors)
{
    const QStringList ids = editors.split(u';');
    return type == XMLValues::EDITORTYPE_PASSWORD || type == "accountlist"_L1 || ids.contains(XMLValues::EDITOR_PASSWDEF) ||
           ids.contains(XMLValues::EDITOR_ACCOUNTSDEF) || ids.contains(XMLValues::EDITOR_HIDDEN) || tag.endsWith("Password"_L1);
}

QString propertyDisplayText(const QString &type, const QString &editor, const QString &value, const QString &editors)
{
    if (value.isEmpty())
        return editor == XMLValues::EDITOR_NONE ? editorTitle(editor, type) : QString();
    const ZECore::XMLValueProcessor document(value);
    if (const QString text = documentText(document); !text.isEmpty())
        return text;
    if (isSecret({}, type, editors))
        return QString(value.size(), u'*');
    // A value such as "#automanaged#" is recognised even when it was stored without its editor.
    for (const QString &id : editors.split(u';'))
        if ((id == editor || value.startsWith(u'#')) && isFixedValue(id, value, type))
            return editorTitle(id, type);
    for (const auto &[id, text] : editorTexts)
        if (editor == QLatin1String(id))
            return valueText(text);
    return value.split(u'\n', Qt::SkipEmptyParts).join(u' ');
}

QString enteredExpression(const QString &editor, const QString &value)
{
    if (editor == XMLValues::EDITOR_CONDITIONWITHVAR)
        return conditionText(value);
    if (editor == XMLValues::EDITOR_SLTEXTWITHVAR || editor == XMLValues::EDITOR_MLTEXTWITHVAR)
        return value.simplified();
    if (editor == XMLValues::EDITOR_SCRIPTEXP)
        return ZECore::XMLValueProcessor(value).values().join(u' ').simplified();
    return {};
}

QString propertyValueSummary(const QString &tag, const QString &type, const QString &editor, const QString &value,
                             const QString &editors)
{
    if (value.isEmpty() || isSecret(tag, type, editors))
        return propertyDisplayText(type, editor, value, editors);
    const ZECore::XMLValueProcessor document(value);
    QStringList lines;
    for (const ZECore::UniversalData &field : document.universaldataFields())
        lines << (document.valueType() == XMLValues::EDITOR_GLOBALDATAFIELDS ? field.scopeOrModel
                                                                             : field.tag + " = "_L1 + field.value);
    for (const ZECore::EmailInfo &mail : document.emailInfos())
        lines << valueText(TEXT("To: ")) + mail.addresses.join("; "_L1) + u'\n' + mail.bodyText;
    if (lines.isEmpty())
        lines = document.values();
    if (!document.valueType().isEmpty())
        return lines.join(u'\n').trimmed();
    if (const QString condition = editor == XMLValues::EDITOR_CONDITIONWITHVAR ? conditionText(value) : QString();
        !condition.isEmpty())
        return condition;
    return isFixedValue(editor, value, type) ? editorTitle(editor, type) : value;
}

QString readableRemotePath(const QString &stored)
{
    const QByteArray bytes = stored.toLatin1();
    return QString::fromLatin1(bytes) == stored ? Helmfern::Encode::decode(bytes) : stored;
}

QString storedRemotePath(const QString &typed)
{
    return QString::fromLatin1(typed.trimmed().toUtf8());
}

#undef TEXT

} // namespace GuiLib
