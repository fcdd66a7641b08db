#include "designer/properties/editor_table.h"

#include "designer/widgets/languages.h"
#include "env/xml_key.h"
#include "env/xml_values.h"

#include <QCoreApplication>

using namespace Qt::StringLiterals;
using ZECore::XMLKey, ZECore::XMLValues;

namespace GuiLib {

namespace {

#define TEXT(text) QT_TRANSLATE_NOOP("GuiLib::GenericPropertyEditor", text)

const char patternsHelp[] =
    TEXT("A file matches the filter if its filename matches at least one of the patterns.\n\nEnter one or more filename patterns "
         "(such as *.pdf or ??Job.*); enter one pattern per line");
const char folderPatternsHelp[] =
    TEXT("A folder matches the filter if its foldername matches at least one of the patterns.\n\nEnter one or more foldername "
         "patterns (such as *.pdf or ??Job.*); enter one pattern per line");
const char regexpHelp[] =
    TEXT("Enter a regular expression (the regexp is automatically anchored at both ends).\n\nA file matches the filter if its "
         "filename matches the regular expression");
const char folderRegexpHelp[] =
    TEXT("Enter a regular expression (the regexp is automatically anchored at both ends).\n\nA folder matches the filter if its "
         "foldername matches the regular expression");
const char folderTypesHelp[] = TEXT(
    "A folder matches the filter if its foldername extension and/or its Mac folder type match at least one of the listed types. "
    "A "
    "folder matches the filter if any of the folders at the topmost level inside the folder match any of the specified types "
    "(or if the list of types contains the special \"folder\" type).\n\nSelect one or more types in the list of available "
    "types and press the Add button");
const char typesHelp[] =
    TEXT("A file matches the filter if its filename extension and/or its Mac file type match at least one of the listed types. A "
         "folder matches the filter if any of the files at the topmost level inside the folder match any of the specified types "
         "(or if the list of types contains the special \"folder\" type).\n\nSelect one or more types in the list of available "
         "types and press the Add button");
const char libraryHelp[] =
    TEXT("Select one or more items in the list of available library lists and press the 'Add button'. The library lists are "
         "executed in the order they are listed in the box at the right");

// What a folder filter says in the place of a help text about files.
const std::pair<const char *, const char *> folderWordings[] = {
    {patternsHelp, folderPatternsHelp}, {regexpHelp, folderRegexpHelp}, {typesHelp, folderTypesHelp}};

using Row = EditorRow;
const Row rows[] = {
    {Row::Fixed, "no", TEXT("No files"), TEXT("No folders"), "No Files", "No Folders"},
    {Row::Fixed, "none", TEXT("None"), nullptr, ""},
    {Row::Fixed, "nobool", TEXT("No"), nullptr, "No"},
    {Row::Fixed, "default", TEXT("Default"), nullptr, "Default"},
    {Row::Fixed, "automatic", TEXT("Automatic"), nullptr, "Automatic"},
    {Row::Fixed, "datamodel", TEXT("Data model"), nullptr, "#datamodel#"},
    {Row::Fixed, "systemdata", TEXT("System data"), nullptr, "systemdata"},
    {Row::Fixed, "userdata", TEXT("Private data"), nullptr, "userdata"},
    {Row::Fixed, "jobname", TEXT("Job name"), nullptr, "#jobname#"},
    {Row::Fixed, "automanaged", TEXT("Auto-managed"), nullptr, "#automanaged#"},
    {Row::Fixed, "nofiles", TEXT("No files"), nullptr, "No Files"},
    {Row::Fixed, "nofolders", TEXT("No folders"), nullptr, "No Folders"},
    {Row::Fixed, "all", TEXT("All files"), TEXT("All folders"), "All Files", "All Folders"},
    {Row::Fixed, "allfiles", TEXT("All files"), nullptr, "All Files"},
    {Row::Fixed, "allfolders", TEXT("All folders"), nullptr, "All Folders"},
    {Row::Fixed, "allother", TEXT("All other files"), TEXT("All other folders"), "All Other Files", "All Other Folders"},
    {Row::Fixed, "allotherfiles", TEXT("All other files"), nullptr, "All Other Files"},
    {Row::Fixed, "allotherfolders", TEXT("All other folders"), nullptr, "All Other Folders"},
    {Row::Inline, "inline", TEXT("Inline value")},
    {Row::Dialog, "description", TEXT("Edit multi-line text")},
    {Row::Dialog, "stringlist", TEXT("Define string list"), nullptr, nullptr, nullptr,
     TEXT("Enter a list of strings, one per line")},
    {Row::Dialog, "passwdef", TEXT("Define passwords"), nullptr, nullptr, nullptr,
     TEXT("Enter a list of passwords, one per line")},
    {Row::Dialog, "filetype", TEXT("File type"), nullptr, nullptr, nullptr, TEXT("Select an item from the list")},
    {Row::Dialog, "types", TEXT("Define file types"), nullptr, nullptr, nullptr, typesHelp},
    {Row::Dialog, "patterns", TEXT("Define file patterns"), TEXT("Define folder patterns"), nullptr, nullptr, patternsHelp},
    {Row::Dialog, "filepatterns", TEXT("Define file patterns"), nullptr, nullptr, nullptr, patternsHelp},
    {Row::Dialog, "folderpatterns", TEXT("Define folder patterns"), nullptr, nullptr, nullptr, folderPatternsHelp},
    {Row::Dialog, "regexp", TEXT("Define regular expression"), nullptr, nullptr, nullptr, regexpHelp},
    {Row::Dialog, "askplugin", TEXT("Select from library"), nullptr, nullptr, nullptr, TEXT("Select an item from the list")},
    {Row::Dialog, "askplugin2", TEXT("Select many from library"), nullptr, nullptr, nullptr, libraryHelp},
    {Row::Chooser, "choosefile", TEXT("Choose file")},
    {Row::Program, "external", TEXT("External editor")},
    {Row::Chooser, "choosefolder", TEXT("Choose folder")},
    {Row::Dialog, "choosedir", TEXT("Choose FTP directory")},
    {Row::Dialog, "einfoedit", TEXT("Define email info")},
    {Row::Dialog, "mapeinfoedit", TEXT("Define email info map")},
    {Row::Dialog, "accountsdef", TEXT("Define mail accounts"), nullptr, nullptr, nullptr,
     TEXT("Enter one or more email accounts")},
    {Row::Dialog, "metadatafieldsedit", TEXT("Define metadata fields (editable)")},
    {Row::Dialog, "metadatafieldsread", TEXT("Define metadata fields (read-only)")},
    {Row::Dialog, "scriptermetadatafieldsedit", TEXT("Define metadata fields")},
    {Row::Dialog, "userdatafieldsedit", TEXT("Define private data fields")},
    {Row::Dialog, "globaldatafieldsedit", TEXT("Define global data fields")},
    {Row::Dialog, "printsettings", TEXT("Define print settings")},
    {Row::Dialog, "sltextwithvar", TEXT("Define single-line text with variables")},
    {Row::Dialog, "mltextwithvar", TEXT("Define multi-line text with variables"), nullptr, nullptr, nullptr,
     TEXT("Enter a multi-line text with variables...")},
    {Row::Dialog, "conditionwithvar", TEXT("Define condition with variables")},
    {Row::Dialog, "scriptexp", TEXT("Define script expression")},
    {Row::Mark, "volumesinfoedit", TEXT("Define remount volumes"), nullptr, nullptr, nullptr, TEXT("Define remount volumes")},
    {Row::Mark, "hidden", ""},
    {Row::Mark, "popup", ""},
    {Row::Mark, "hide", ""},
};

// By what a script expression has to give.
const std::pair<const char *, const char *> scriptHelp[] = {
    {"bool", TEXT("Enter a JavaScript expression that evaluates to boolean value (true or false)")},
    {"enum", TEXT("Enter a JavaScript expression that evaluates to one of the enumerated values available for the property")},
    {"path", TEXT("Enter a JavaScript expression that evaluates to a file or folder path string")},
    {"number", TEXT("Enter a JavaScript expression that evaluates to a numeric value")},
    {"string", TEXT("Enter a JavaScript expression that evaluates to a string value")},
    {"filefilter",
     TEXT("Enter a JavaScript expression.\n\nA file matches the filter if the expression evaluates to boolean value true")},
    {"folderfilter",
     TEXT("Enter a JavaScript expression.\n\nA folder matches the filter if the expression evaluates to boolean value true")},
    {"", TEXT("Enter a JavaScript expression")},
};

QString translated(const char *text)
{
    return QCoreApplication::translate("GuiLib::GenericPropertyEditor", text);
}

const char *descriptionHelp(const QString &ownerType, const QString &tag)
{
    if (tag.contains(XMLKey::DROPDOWNITEMS))
        return TEXT("Enter a list of dropdown items, one per line");
    if (tag.endsWith(XMLKey::EMAILADDRESSES))
        return TEXT("Enter a list of e-mail addresses, one per line");
    if (tag.endsWith(XMLKey::EMAILBODYTEXT))
        return TEXT("Enter a e-mail body text");
    if (tag == XMLKey::HIERARCHYINFO)
        return TEXT("Enter a hierarchy info");
    return tag == XMLKey::DESCRIPTION && ownerType.isEmpty() ? TEXT("Enter a description for the flow")
                                                             : TEXT("Enter a description...");
}

QString firstInlineValue(const QString &type)
{
    if (type == XMLValues::EDITORTYPE_BOOL)
        return XMLValues::YES;
    if (type == XMLValues::EDITORTYPE_NUMBER)
        return u"0"_s;
    return type.startsWith("enum:"_L1) ? type.section(u':', 1).section(u';', 0, 0, QString::SectionSkipEmpty) : QString();
}

// The fields that tell how to reach an FTP server, for the editor that looks at its folders.
QMap<QString, QString> otherFields(const IProperty &property)
{
    QMap<QString, QString> fields;
    if (property.tag() == XMLKey::FTPDIRECTORY && property.parentProperty())
        for (const QString &tag : {XMLKey::FTPSERVER, XMLKey::FTPPORT, XMLKey::FTPLOGIN, XMLKey::FTPPASSWORD, XMLKey::FTPPASSIVE})
            if (const IProperty *other = findPropertyByTag(property.parentProperty(), tag))
                fields.insert(other->tag(), other->value());
    return fields;
}

// A field that takes patterns is a filter, also where its definition calls it a text.
QString typeForHelp(const IProperty &property)
{
    if (property.editors().contains(XMLValues::EDITOR_FILEPATTERNS))
        return XMLValues::EDITORTYPE_FILEFILTER;
    return property.editors().contains(XMLValues::EDITOR_FOLDERPATTERNS) ? XMLValues::EDITORTYPE_FOLDERFILTER : property.type();
}

} // namespace

const EditorRow *editorRow(const QString &id)
{
    const QString plain = id.section(u'|', 0, 0);
    for (const Row &row : rows)
        if (plain == QLatin1String(row.id))
            return &row;
    return nullptr;
}

QString editorTitle(const QString &id, const QString &type)
{
    const Row *row = editorRow(id);
    if (!row)
        return id;
    return translated(row->folderTitle && type == XMLValues::EDITORTYPE_FOLDERFILTER ? row->folderTitle : row->title);
}

QString editorHelp(const QString &id, const QString &type, const QString &ownerType, const QString &tag)
{
    if (id == XMLValues::EDITOR_DESCRIPTION)
        return translated(descriptionHelp(ownerType, tag));
    if (id == XMLValues::EDITOR_SCRIPTEXP)
        for (const auto &[given, text] : scriptHelp)
            if (type.section(u':', 0, 0) == QLatin1String(given) || !*given)
                return translated(text);
    const Row *row = editorRow(id);
    const char *help = row ? row->help : nullptr;
    for (const auto &[ofFiles, ofFolders] : folderWordings)
        if (help == ofFiles && type == XMLValues::EDITORTYPE_FOLDERFILTER && id != XMLValues::EDITOR_FILEPATTERNS)
            help = ofFolders;
    return help ? translated(help) : QString();
}

QStringList sortEditorIds(const QStringList &ids)
{
    // Values that were made with these are still shown and edited.
    static const QStringList superseded{u"all"_s, u"allother"_s, u"patterns"_s, u"nobool"_s};
    QStringList sorted;
    for (const Row &row : rows)
        for (const QString &id : ids)
            if (row.kind != Row::Mark && !superseded.contains(id) && editorRow(id) == &row)
                sorted << id;
    return sorted;
}

QString fixedValue(const QString &id, const QString &type)
{
    const Row *row = editorRow(id);
    if (!row)
        return {};
    if (row->kind == Row::Inline)
        return firstInlineValue(type);
    return QString::fromLatin1(row->folderValue && type == XMLValues::EDITORTYPE_FOLDERFILTER ? row->folderValue : row->value);
}

EditorRequest editorRequest(const IProperty &property, const QString &editor)
{
    const std::shared_ptr<IPropertyParent> owner = property.owner();
    const QString ownerType = owner ? owner->typeName() : QString();
    return {.editorId = editor,
            .value = editor == XMLValues::EDITOR_CHOOSEDIR ? property.value() : property.typedValue(),
            .title = editorTitle(editor, property.type()) + ": "_L1 + translateWithContext("PropertyTagName", property.name()),
            .help = editorHelp(editor, typeForHelp(property), ownerType, property.tag()),
            .propertyType = property.type(),
            .currentEditor = property.editor(),
            .ownerType = ownerType,
            .tag = property.tag(),
            .name = property.name(),
            .otherFields = otherFields(property),
            .owner = owner};
}

#undef TEXT

} // namespace GuiLib
