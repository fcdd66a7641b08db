/*
 * Checks the field values of one element or connection in two separate passes. checkFields() takes
 * the visible fields that apply, and faultOf() judges each one: first by the validation that the
 * field declares, for which Questions may ask the element itself, then by emptiness and type.
 * Fields of a group are collected on the way and judged together after the loop.
 * checkSettingsFiles() takes opaque fields without a declared validation, for elements that run an
 * outside process, and looks up their values on disk or in the plugin's library.
 */
#include "server/flows/field_checks.h"

#include "corekit/element/dawnlit_plugin.h"
#include "corekit/files/file_handler.h"
#include "corekit/flow/flow.h"
#include "corekit/flow/validation.h"
#include "corekit/log/log_message.h"
#include "env/xml_key.h"
#include "env/xml_values.h"
#include "server/elements/element_questions.h"
#include "server/elements/element_thread.h"

#include <QDir>
#include <QRegularExpression>

using namespace Qt::StringLiterals;
using namespace ZECore;

namespace {

const QString invalid = u"Invalid property value"_s;
const QString unfilled = u"Required field is empty"_s;

bool has(const QString &text, const QString &word)
{
    return text.contains(word, Qt::CaseInsensitive);
}

bool isLevelRange(const QString &text)
{
    static const QRegularExpression range(u"^(\\d+)(?:([-,]?)(\\d+))?$"_s);
    // Takes one number, or two with a dash, a comma or nothing between them. Only a dash demands
    // an order: "1-3" passes, "3-1" fails since 3 > 1, and "3,1" passes. "2-" doesn't match at
    // all, while an empty text is accepted.
    const auto match = range.match(text);
    return text.isEmpty() ||
           (match.hasMatch() && (match.captured(2) != u"-" || match.captured(1).toInt() <= match.captured(3).toInt()));
}

// Asks the element itself: for the values that it offers, and what it thinks of the one chosen.
class Questions
{
public:
    // For a connection the questions go to the element at its source, along with the connection's
    // id. m_element is initialised from m_isConnection, so that member must stay declared before
    // it. The flow, the object and the questions are kept as references and must outlive this.
    Questions(const Flow &flow, const FlowObject &object, const ElementQuestions &questions)
        : m_flow(flow), m_object(object), m_questions(questions), m_isConnection(object.isConnection()),
          m_element(m_isConnection ? flow.getFlowObject(object.sourceId()) : object)
    {
    }
    QStringList offeredValues(const QString &field) const
    {
        return m_questions.getPluginData(m_element.getType(), field, m_element.toXmlString(), &m_flow, m_element.getId(),
                                         connectionId());
    }
    bool accepts(const FlowObjectField &field) const
    {
        return m_questions.isPropertyValid(m_flow, m_element.getId(), field.getName(), field.getValue(), connectionId());
    }

private:
    QString connectionId() const { return m_isConnection ? m_object.getId() : QString(); }

    const Flow &m_flow;
    const FlowObject &m_object;
    const ElementQuestions &m_questions;
    const bool m_isConnection;
    const FlowObject m_element;
};

bool passesDeclaredValidation(const FlowObjectField &field, const Questions &questions)
{
    const QString validation = field.getProperty(XMLKey::VALIDATION);
    const QString editor = field.getSubType();
    const bool isAsked = has(validation, u"Custom"_s) && !field.isDynamic();
    if (has(validation, u"standard"_s)) {
        // This lives until the end of the block, so it spans both the request for the offered
        // values and the element's verdict.
        const ScriptConversation both;
        std::optional<QStringList> library;
        // For other editors the library stays unset, which is not the same as one that was asked
        // for and came back empty.
        if (editor == XMLValues::EDITOR_ASKPLUGIN || editor == XMLValues::EDITOR_ASKPLUGIN2)
            library = questions.offeredValues(field.getName());
        return Validation::isValid(field, field.getValue(), library) && (!isAsked || questions.accepts(field));
    }
    // With "Custom" alone, a dynamic value passes unasked. An empty script expression is the
    // exception: the element still has to accept it.
    const bool isUnfinished = editor == XMLValues::EDITOR_SCRIPTEXP && field.getValue().isEmpty();
    return !has(validation, u"Custom"_s) || (!isAsked && !isUnfinished) || questions.accepts(field);
}

// A file on a share that is silent for now is no fault of the flow.
QString faultOfType(const FlowObjectField &field)
{
    const QString type = field.getProperty(XMLKey::TYPE);
    const QString value = field.getValue();
    const bool isInline = field.getProperty(XMLKey::EDITOR) == XMLValues::EDITOR_INLINE;
    const bool isFixedPath = QDir::isAbsolutePath(value) && !field.isDynamic();
    // The result is compared with false rather than negated, so that only a definite no counts as
    // a fault.
    if (type == u"string" && field.getProperty(XMLKey::VALIDATE) == u"checkpath" && isFixedPath &&
        FileHandler::exists(value) == false)
        return u"Settings file does not exist"_s;
    bool isNumber = false;
    // Empty values have left faultOf() before this. Whole numbers within the range of int pass;
    // "12.5" doesn't.
    value.toInt(&isNumber);
    if (type == u"number" && isInline && !isNumber)
        return u"Invalid number value"_s;
    const FlowObject element = field.getObject();
    const bool isCheckedAsFolder = element.isWatchedFolder() || element.is(ElementType::ArchiveHierarchy);
    if (type == u"path" && !field.isDynamic() && !isCheckedAsFolder && FileHandler::exists(value) == false)
        return u"Specified file does not exist"_s;
    if (type == u"bool" && isInline && value != u"Yes" && value != u"No")
        return u"Field doesn't contain boolean value"_s;
    return {};
}

bool isBadAssembledFolderName(const FlowObjectField &field)
{
    if (!field.getObject().is(ElementType::JobAssembler) || field.getName() != "JobFolderName"_L1)
        return false;
    // The text of a script or of a name with variables is not yet the folder's name, so its
    // characters prove nothing.
    const bool isComputed =
        field.getSubType() == XMLValues::EDITOR_SCRIPTEXP || field.getSubType() == XMLValues::EDITOR_SLTEXTWITHVAR;
    return !isComputed && std::ranges::any_of(field.getValue(), [](QChar c) { return QStringView(u"\\/:*<>|").contains(c); });
}

QString faultOf(const FlowObjectField &field, const Questions &questions)
{
    static const QStringList ranges{u"ProcessSubfolderRange"_s, u"SkipSubfolderRange"_s};
    // A range in good form is not finished here: it still goes through the checks below.
    if (ranges.contains(field.getName()) && !isLevelRange(field.getValue()))
        return invalid;
    const QString validation = field.getProperty(XMLKey::VALIDATION);
    // A field of a group skips its declared validation and may be empty, because checkFields()
    // judges the group as a whole.
    const bool isGrouped = !field.getProperty(XMLKey::GROUP).isEmpty();
    if (!validation.isEmpty() && !isGrouped) {
        // "None" ends the checks altogether, so even an empty value is accepted.
        if (validation.compare(u"None"_s, Qt::CaseInsensitive) == 0)
            return {};
        if (!passesDeclaredValidation(field, questions))
            return field.getValue().isEmpty() ? unfilled : invalid;
        // The element's own verdict is final. After a standard validation alone, the value still
        // has to pass the checks below.
        if (field.getSubType() == u"none" || has(validation, u"Custom"_s))
            return {};
    }
    // This is another property than the validation above. Its "No" turns off the checks for
    // emptiness and type, but comes too late to turn off the declared validation.
    if (field.getProperty(XMLKey::VALIDATE) == u"No")
        return {};
    if (isBadAssembledFolderName(field))
        return uR"(A folder name cannot contain any of the following characters: \ / : * " < > |)"_s;
    if (field.getValue().isEmpty())
        return isGrouped ? QString() : unfilled;
    const QString editors = field.getProperty(XMLKey::EDITOR);
    // A script's text can't be measured by the field's type, since it is not the value itself.
    if (editors == XMLValues::EDITOR_SCRIPTEXP ||
        (editors.contains(u"scriptexp"_s) && field.getSubType() == XMLValues::EDITOR_SCRIPTEXP))
        return {};
    return faultOfType(field);
}

// Fields of a group need one value between them.
struct FieldGroup
{
    QString firstName;
    QStringList labels;
    bool isFilled = false;

    void add(const FlowObjectField &field)
    {
        if (labels.isEmpty())
            firstName = field.getName();
        labels.append(field.getProperty(XMLKey::LOCALIZEDTAGNAME));
        // A bool holds text even when it is off, so it fills the group only with "Yes". Two
        // switches that are both "No" leave their group unfilled.
        isFilled |= field.getProperty(XMLKey::TYPE) == u"bool" ? field.getValue() == u"Yes" : !field.getValue().isEmpty();
    }
};

QString faultOfSettings(const FlowObject &element, const FlowObjectField &field, const IDawnlitPlugin &plugin)
{
    static const QString missing = u"Library does not contain the specified settings"_s;
    const QString value = field.getValue();
    const QString editors = field.getProperty(XMLKey::EDITOR);
    const auto uses = [&](const char *editor) { return field.getSubType() == editor || editors == editor; };
    // An absolute path means a file on disk. Any other value is taken for an entry in the plugin's
    // library.
    if (uses("askplugin") && QDir::isAbsolutePath(value))
        return FileHandler::exists(value) == false ? u"Settings file does not exist"_s : QString();
    if (uses("askplugin"))
        return plugin.hasProperty(value, field.getName()) ? QString() : missing;
    // Several chosen values are looked up as one entry, joined by semicolons: "A" and "B" become
    // "A;B". A field whose present value is of another kind has no fault here.
    const FieldValues chosen = uses("askplugin2") ? element.getFieldAsValues(field.getName()) : FieldValues();
    return chosen.kind != XMLValues::EDITOR_ASKPLUGIN2 || plugin.hasProperty(chosen.values.join(';'), field.getName()) ? QString()
                                                                                                                       : missing;
}

} // namespace

QList<Finding> checkFields(const Flow &flow, const FlowObject &object, const ElementQuestions &elementQuestions)
{
    QList<Finding> findings;
    const Questions questions(flow, object, elementQuestions);
    std::map<QString, FieldGroup> groups;
    for (const FlowObjectField &field : object.getFields()) {
        if (field.getProperty(XMLKey::EDITOR) == XMLValues::HIDE || !object.applies(field))
            continue;
        // Fields that are not to be validated stay out of the group. If that holds for all of
        // them, the group doesn't come into being and nothing is demanded of it.
        if (const QString group = field.getProperty(XMLKey::GROUP);
            !group.isEmpty() && field.getProperty(XMLKey::VALIDATE) != u"No")
            groups[group].add(field);
        if (const QString fault = faultOf(field, questions); !fault.isEmpty()) {
            findings.append({.text = fault, .objectId = object.getId(), .fieldName = field.getName()});
            // The unknown variable is the more exact reason, so it replaces the text just
            // appended. A field that passed faultOf() is not searched for variables.
            if (const QStringList unknown = Validation::unknownVariables(field); !unknown.isEmpty()) {
                findings.last().text = u"There is no variable '%1'"_s;
                findings.last().arguments << unknown.join(u", "_s);
            }
            log_debug(u"Value of the property <%1>, flow object <%2>, flow <%3> is invalid"_s.arg(
                          field.getName(), object.getName(), flow.getFlowName()),
                      "FlowValidator::validateFlow");
        }
    }
    for (const auto &[name, group] : groups)
        if (!group.isFilled)
            findings.append({.text = u"At least one of the following fields shouldn't be empty: %1"_s,
                             .arguments = {group.labels.join(u", "_s)},
                             .objectId = object.getId(),
                             .fieldName = group.firstName});
    return findings;
}

QList<Finding> checkSettingsFiles(const FlowObject &element, const IDawnlitPlugin &plugin)
{
    QList<Finding> findings;
    if (plugin.getTaskCategory() != TaskCategory::ExternalProcess)
        return findings;
    for (const FlowObjectField &field : element.getFields()) {
        // A declared validation is the business of checkFields(), so such fields are left out
        // here.
        if (!field.isOpaque() || !field.getProperty(XMLKey::VALIDATION).isEmpty() ||
            field.getProperty(XMLKey::VALIDATE) == u"No" || field.getProperty(XMLKey::EDITOR) == XMLValues::HIDE ||
            !element.applies(field))
            continue;
        if (const QString fault = faultOfSettings(element, field, plugin); !fault.isEmpty())
            findings.append({.text = fault, .objectId = element.getId(), .fieldName = field.getName()});
    }
    return findings;
}
