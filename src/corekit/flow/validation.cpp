/*
 * Decides whether a field of a flow object may hold a value, and names the unknown variables in
 * the value that it has. isValid tries the cases in a fixed order: a fixed text is accepted at
 * once, then an empty value, a value document, a condition and a text with variables are each
 * judged by one check of their own. Only the plain text that is left goes through the checks by
 * type, editor and field name, and must pass all three. What these three don't recognise, they
 * accept. Both entry points read variables with the same parser, through the shared
 * VariableManager.
 */
#include "corekit/flow/validation.h"

#include "corekit/files/file_handler.h"
#include "corekit/files/file_types.h"
#include "corekit/values/validators.h"
#include "corekit/variables/variable_manager.h"
#include "env/xml_key.h"
#include "env/xml_values.h"

#include <QFileInfo>
#include <QHash>
#include <QRegularExpression>

#include <algorithm>

using namespace Qt::StringLiterals;

namespace ZECore {

namespace {

// Editors without a dialog, and the one text that each writes.
const QHash<QString, QString> fixedTexts = {{u"none"_s, u"None"_s},
                                            {u"default"_s, u"Default"_s},
                                            {u"automatic"_s, u"Automatic"_s},
                                            {u"automanaged"_s, u"#automanaged#"_s},
                                            {u"nobool"_s, u"No"_s},
                                            {u"datamodel"_s, u"#datamodel#"_s},
                                            {u"jobname"_s, u"#jobname#"_s},
                                            {u"systemdata"_s, u"systemdata"_s},
                                            {u"userdata"_s, u"userdata"_s},
                                            {u"allfiles"_s, u"All Files"_s},
                                            {u"allotherfiles"_s, u"All Other Files"_s},
                                            {u"nofiles"_s, u"No Files"_s},
                                            {u"allfolders"_s, u"All Folders"_s},
                                            {u"allotherfolders"_s, u"All Other Folders"_s},
                                            {u"nofolders"_s, u"No Folders"_s}};

// False doesn't mean that the value is wrong, only that it isn't a fixed text of this editor;
// isValid then goes on with its other checks.
bool isFixedText(const QString &editor, const QString &value)
{
    // Runs before isValid looks at empty values, so this editor may be empty even where the field
    // asks for the standard validation.
    if (editor == "none"_L1 && value.isEmpty())
        return true;
    // An editor in the table is settled here and never reaches the filter test below. Case is
    // ignored: "automatic" accepts "AUTOMATIC".
    if (const auto text = fixedTexts.constFind(editor); text != fixedTexts.cend())
        return value.compare(*text, Qt::CaseInsensitive) == 0;
    // For these editors only the ending counts, with its space and in this case: "PDF Files"
    // passes, "Files" and "PDF files" don't.
    static const QStringList filterEditors = {u"all"_s, u"allother"_s, u"no"_s};
    return filterEditors.contains(editor) && (value.endsWith(" Files"_L1) || value.endsWith(" Folders"_L1));
}

// Texts worked out for each job

bool areKnown(const QList<Variable> &variables)
{
    return !VariableManager::instance().checkForUnknownVariables(variables);
}

// False when the text is malformed.
bool readVariables(const QString &text, QList<Variable> &found)
{
    // The parser also reports on a cursor and lists errors. Neither is needed here, so position 0
    // is passed and those results are dropped.
    Variable atCursor;
    QList<VariableError> errors;
    int start = 0;
    int end = 0;
    return VariableManager::instance().validateTextProperty(text, 0, atCursor, errors, start, end, found);
}

bool isTextWithVariables(const QString &text)
{
    QList<Variable> found;
    return readVariables(text, found) && areKnown(found);
}

// Terms are joined by combinations, so there must be exactly one fewer of these: three terms need
// two. An empty condition is incomplete, and so is one with a term that lacks an operation or has
// an unknown variable.
bool isCompleteCondition(const QString &xml)
{
    Condition condition;
    return VariableManager::getConditionFromXML(xml, condition) && !condition.terms.isEmpty() &&
           condition.combinations.size() == condition.terms.size() - 1 &&
           std::ranges::all_of(condition.terms, [](const ConditionTerm &term) {
               return term.operation != VariableOperation::None && areKnown({term.variable});
           });
}

// Value documents

bool isFileType(const QString &entry)
{
    // Only an entry with a parenthesis is looked up. Without a PcExchange instance there is
    // nothing to compare with, and the entry is accepted.
    const PcExchange *known = PcExchange::instance();
    return !entry.contains(u'(') || !known || known->getAllEntries().contains(entry);
}

bool fitsDocument(const XMLValueProcessor &document, const std::optional<QStringList> &library)
{
    const QString type = document.valueType();
    const QStringList values = document.values();
    // std::ranges::all_of is true for an empty list, so the test for emptiness is what refuses a
    // document without values.
    const auto all = [&](const auto &check) { return !values.isEmpty() && std::ranges::all_of(values, check); };
    if (type == XMLValues::EDITOR_SCRIPTEXP)
        return all([](const QString &expression) { return !expression.trimmed().isEmpty(); });
    // An empty pattern is a valid QRegularExpression and has to be refused separately.
    if (type == "regexp"_L1)
        return all([](const QString &pattern) { return !pattern.isEmpty() && QRegularExpression(pattern).isValid(); });
    if (type == "patterns"_L1)
        return all([](const QString &pattern) {
            return !pattern.trimmed().isEmpty() && isAcceptable(FilePatternsValidator(), pattern);
        });
    if (type == "types"_L1)
        return all(isFileType);
    // The part before the first semicolon must not be empty: "a;b" passes, ";b" doesn't.
    if (type == "accountsdef"_L1)
        return all([](const QString &account) { return !account.section(u';', 0, 0).isEmpty(); });
    // An absolute path is accepted although the library doesn't offer it. Without a library the
    // last line decides, for which one value of any kind is enough.
    if (type == XMLValues::EDITOR_ASKPLUGIN2 && library)
        return all([&](const QString &value) { return library->contains(value) || QFileInfo(value).isAbsolute(); });
    return !values.isEmpty() || !document.metadataFields().isEmpty();
}

// Plain texts

bool isWholeNumber(const QString &text)
{
    bool isNumber = false;
    text.toLongLong(&isNumber);
    return isNumber;
}

// A share that is silent for now is no fault of the flow.
bool isPath(const QString &value)
{
    return FileHandler::exists(value).value_or(true);
}

// The choices follow "enum:" and are compared exactly: with "enum:Low;High", "High" passes, but
// "high" and "Low;High" don't.
bool fitsType(const QString &type, const QString &value)
{
    if (type == "number"_L1)
        return isWholeNumber(value);
    if (type == "bool"_L1)
        return value == "Yes"_L1 || value == "No"_L1;
    if (type == "time"_L1)
        return isAcceptable(TimeValidator(), value);
    if (type == "path"_L1)
        return isPath(value);
    constexpr QLatin1StringView choices("enum:");
    return !type.startsWith(choices) || type.mid(choices.size()).split(u';').contains(value);
}

bool fitsEditor(const QString &editor, const QString &value, const std::optional<QStringList> &library)
{
    if (editor == "filetype"_L1)
        return isFileType(value);
    if (editor == XMLValues::EDITOR_ASKPLUGIN)
        return !library || library->contains(value);
    return (editor != "choosefile"_L1 && editor != "choosefolder"_L1) || isPath(value);
}

bool fitsField(const QString &name, const QString &value)
{
    // toUShort gives 0 for text that is no number and for one above 65535, so this one comparison
    // refuses "abc", "0" and "70000".
    if (name == "FTPPort"_L1)
        return value.toUShort() > 0;
    if (name == "FTPServer"_L1)
        return isAcceptable(URLValidator(), value);
    if (name == "POP3Server"_L1)
        return isAcceptable(MailServerValidator(), value);
    if (name == "ToAddresses"_L1 || name == "CCAddresses"_L1 || name == "BCCAddresses"_L1)
        return isAcceptable(EmailsValidator(), value);
    // Tests whether there is a list, not whether it has entries: the empty list, which means all
    // levels, is valid.
    return !name.startsWith("OnLevelsRule"_L1) || parseLevels(value);
}

} // namespace

bool Validation::isValid(const FlowObjectField &field, const QString &value, const std::optional<QStringList> &library)
{
    // The subtype goes before the editor property, of which only the part up to the first
    // semicolon is used: "a;b" gives "a".
    const QString editor =
        field.getSubType().isEmpty() ? field.getProperty(XMLKey::EDITOR).section(u';', 0, 0) : field.getSubType();
    if (isFixedText(editor, value))
        return true;
    if (value.isEmpty())
        return !field.getProperty(XMLKey::VALIDATION).contains("standard"_L1, Qt::CaseInsensitive);
    // A document is judged by its own value type. The type, editor and name of the field are not
    // consulted any more.
    if (const XMLValueProcessor document(value); !document.valueType().isEmpty())
        return fitsDocument(document, library);
    if (editor == XMLValues::EDITOR_CONDITIONWITHVAR)
        return isCompleteCondition(value);
    if (editor.endsWith("textwithvar"_L1))
        return isTextWithVariables(value);
    return fitsType(field.getProperty(XMLKey::TYPE), value) && fitsEditor(editor, value, library) &&
           fitsField(field.getName(), value);
}

QStringList Validation::unknownVariables(const FlowObjectField &field)
{
    QList<Variable> used;
    Condition condition;
    // The result is ignored, since this function reports names and not whether the text is well
    // formed. At most one of the two branches fills its variable; the other stays empty and adds
    // nothing below.
    if (field.getSubType().endsWith("textwithvar"_L1))
        readVariables(field.getValue(), used);
    else if (field.getSubType() == XMLValues::EDITOR_CONDITIONWITHVAR)
        VariableManager::getConditionFromXML(field.getValue(), condition);
    for (const ConditionTerm &term : std::as_const(condition.terms))
        used << term.variable;
    return VariableManager::instance().namesOfUnknown(used);
}

} // namespace ZECore
