#include "corekit/flow/file_filter.h"
#include "corekit/flow/flow.h"
#include "corekit/flow/flow_data.h"
#include "corekit/log/log_interface.h"
#include "corekit/log/log_message.h"
#include "corekit/variables/evaluators.h"
#include "env/xml_key.h"
#include "env/xml_values.h"

#include <QVariant>

#include <cmath>

// What the value of a field is: as it stands, and worked out for one job.
using namespace Qt::StringLiterals;

namespace ZECore {

namespace {

enum class ValueKind { Text, Document, TextWithVariables, Condition, Expression };

bool offersEditor(const FieldData &field, QStringView editor)
{
    const QString *editors = findAttribute(*field.attributes, u"Editor"_s);
    return editors && editors->split(u';').contains(editor);
}

bool isCondition(const FieldData &field, const QString &subtype)
{
    return subtype == XMLValues::EDITOR_CONDITIONWITHVAR ||
           (field.value.startsWith("<Condition"_L1) && offersEditor(field, u"conditionwithvar"));
}

// A value document is known by itself, whatever Subtype says; whether a text holds variables goes by Subtype.
ValueKind kindOf(const FieldData &field)
{
    const QString *attribute = findAttribute(*field.attributes, u"Subtype"_s);
    const QString subtype = attribute ? *attribute : QString();
    if (field.value.startsWith(u'<')) {
        if (const QString type = XMLValueProcessor(field.value).valueType(); !type.isEmpty())
            return type == XMLValues::EDITOR_SCRIPTEXP ? ValueKind::Expression : ValueKind::Document;
        if (isCondition(field, subtype))
            return ValueKind::Condition;
    }
    return subtype.endsWith("textwithvar"_L1) ? ValueKind::TextWithVariables : ValueKind::Text;
}

QVariant evaluateExpression(const FieldData &field, const Flow *flow, const QString &id, const IJT *ijt, ILogInterface *log)
{
    if (IScriptExpressionEvaluator *evaluator = IScriptExpressionEvaluator::instance())
        return evaluator->evaluate(XMLValueProcessor(field.value).values().value(0), flow, id, ijt, field.name, log);
    if (log)
        log->log(LogType::Error, u"The script expression of property '%1' cannot be evaluated"_s, field.name);
    return {};
}

QVariant evaluate(const FieldData &field, const Flow *flow, const QString &id, const IJT *ijt, ILogInterface *log)
{
    IVariableEvaluator *variables = IVariableEvaluator::instance();
    switch (ijt ? kindOf(field) : ValueKind::Text) {
    case ValueKind::Expression:
        return evaluateExpression(field, flow, id, ijt, log);
    case ValueKind::TextWithVariables:
        return variables ? variables->evaluateText(field.value, field.name, flow, id, ijt, log) : field.value;
    case ValueKind::Condition:
        return variables ? variables->evaluateCondition(field.value, field.name, flow, id, ijt, log) : field.value;
    case ValueKind::Text:
    case ValueKind::Document:
        break;
    }
    return field.value;
}

bool isTrue(const QString &value)
{
    return value.compare("yes"_L1, Qt::CaseInsensitive) == 0 || value.compare("true"_L1, Qt::CaseInsensitive) == 0;
}

} // namespace

QString FlowObject::getFieldAsString(const QString &name, const IJT *ijt, ILogInterface *log) const
{
    const FieldData *field = m_data ? m_data->find(name) : nullptr;
    if (!field)
        return {};
    return ijt ? expressionText(evaluate(*field, getFlow().get(), getId(), ijt, log)) : field->value;
}

bool FlowObject::getFieldAsBool(const QString &name, const IJT *ijt, ILogInterface *log) const
{
    return isTrue(getFieldAsString(name, ijt, log));
}

int FlowObject::getFieldAsInt(const QString &name, const IJT *ijt, ILogInterface *log) const
{
    const double number = getFieldAsString(name, ijt, log).toDouble();
    return int(std::lround(std::clamp<double>(number, std::numeric_limits<int>::min(), std::numeric_limits<int>::max())));
}

double FlowObject::getFieldAsDouble(const QString &name) const
{
    return getFieldAsString(name).toDouble();
}

// A list of file types is answered by the patterns of its entries.
FieldValues FlowObject::getFieldAsValues(const QString &name, const IJT *ijt, ILogInterface *log) const
{
    const FieldData *field = m_data ? m_data->find(name) : nullptr;
    if (!field)
        return {};
    const QVariant value = evaluate(*field, getFlow().get(), getId(), ijt, log);
    if (value.typeId() == QMetaType::QStringList)
        return {u"stringlist"_s, value.toStringList()};
    const XMLValueProcessor document(value.toString());
    if (!document.valueType().isEmpty()) {
        const bool types = document.valueType() == "types"_L1;
        return {document.valueType(), types ? patternsOfTypes(document.values()) : document.values()};
    }
    FieldValues plain;
    if (const QString *subtype = findAttribute(*field->attributes, u"Subtype"_s))
        plain.kind = *subtype;
    if (const QString text = value.toString(); !text.isEmpty())
        plain.values << text;
    return plain;
}

QList<EmailInfo> FlowObject::createEmailInfoList(const QString &addresses, const QString &bodyText)
{
    const QStringList list = splitAddresses(addresses);
    if (list.isEmpty() && bodyText.isEmpty())
        return {};
    return {EmailInfo{.addresses = list, .bodyText = bodyText}};
}

// Keys are compared composed, since the name of a folder may come decomposed from another system.
QList<EmailInfo> FlowObject::getEmailInfoFromMap(const QString &key, const IJT *ijt, ILogInterface *log) const
{
    const QString wanted = key.normalized(QString::NormalizationForm_C);
    const QList<EmailInfo> map = XMLValueProcessor(getFieldAsString(XMLKey::EMAILINFO)).emailInfos();
    QList<EmailInfo> result;
    for (const Qt::CaseSensitivity sensitivity : {Qt::CaseSensitive, Qt::CaseInsensitive}) {
        for (const EmailInfo &info : map) {
            if (info.key.normalized(QString::NormalizationForm_C).compare(wanted, sensitivity) == 0)
                result.append(info);
        }
        if (!result.isEmpty())
            break;
    }
    if (IVariableEvaluator *variables = ijt ? IVariableEvaluator::instance() : nullptr) {
        for (EmailInfo &info : result)
            info.bodyText = variables->evaluateText(info.bodyText, u"EmailInfo"_s, getFlow().get(), getId(), ijt, log);
    }
    return result;
}

QStringList FlowObject::getPOP3Accounts() const
{
    return XMLValueProcessor(getFieldAsString(XMLKey::POP3ACCOUNTS)).values();
}

// FlowObjectField

static QString editorOfDocument(const FieldData &field, const QString &value)
{
    const QString type = value.startsWith("<Condition"_L1) ? u"conditionwithvar"_s : XMLValueProcessor(value).valueType();
    for (const QString &editor :
         type == "patterns"_L1 ? QStringList{u"filepatterns"_s, u"folderpatterns"_s, type} : QStringList{type}) {
        if (!editor.isEmpty() && offersEditor(field, editor))
            return editor;
    }
    return {};
}

void FlowObjectField::setValue(const QString &value, bool isDocument)
{
    if (!m_data || !m_object.beginChange("FlowObjectField::setValue"))
        return;
    m_data->value = value;
    m_object.fieldChanged(m_data->name);
    if (const QString editor = isDocument ? editorOfDocument(*m_data, value) : QString(); !editor.isEmpty())
        setProperty(XMLKey::SUBTYPE, editor);
}

bool FlowObjectField::isDynamic() const
{
    const ValueKind kind = m_data ? kindOf(*m_data) : ValueKind::Text;
    return kind != ValueKind::Text && kind != ValueKind::Document;
}

} // namespace ZECore
