#include "server/elements/dynamic_properties.h"

#include "corekit/flow/validation.h"
#include "env/xml_key.h"
#include "env/xml_values.h"
#include "supportkit/element/flow_element_interface.h"
#include "supportkit/environment/framework_environment.h"
#include "supportkit/objects/job.h"
#include "supportkit/objects/tidewell.h"

using namespace Qt::StringLiterals;
using namespace ZECore;

namespace {

std::optional<QStringList> libraryOf(FlowElementInterface &element, Tidewell &s, const FlowObjectField &field)
{
    const QStringList editors = field.getProperty(XMLKey::EDITOR).split(u';', Qt::SkipEmptyParts);
    if (!editors.contains(XMLValues::EDITOR_ASKPLUGIN) && !editors.contains(XMLValues::EDITOR_ASKPLUGIN2))
        return std::nullopt;
    return element.getLibraryForProperty(s, field.getName());
}

// The value has been worked out, so what looks like a variable in it is plain text, and a condition has become true or false.
bool fitsStandard(FlowElementInterface &element, Tidewell &s, const FlowObjectField &field, const QString &value)
{
    const QString editor = field.getSubType();
    if (editor.endsWith(u"textwithvar"))
        return !value.isEmpty();
    const bool canBeTrue = editor == XMLValues::EDITOR_CONDITIONWITHVAR || field.getProperty(XMLKey::TYPE) == u"bool";
    return (canBeTrue && (value == u"true" || value == u"false")) ||
           Validation::isValid(field, value, libraryOf(element, s, field));
}

struct Checks
{
    bool isStandard;
    bool isCustom;
};

// The rule of a field names the standard check, the element's own, or both.
Checks checksOf(const FlowObjectField &field)
{
    const QString rule = field.getProperty(XMLKey::VALIDATION).toLower();
    const bool isStandard = rule.contains(u"standard");
    return {isStandard, isStandard ? rule.contains(u"custom") : rule == u"custom"};
}

} // namespace

bool checkDynamicProperties(FlowElementInterface &element, Tidewell &s, Job &job)
{
    const FlowObject object = s.getFlowObject();
    for (const FlowObjectField &field : object.getFields()) {
        // Working out a value may take an expression seconds, so it is done only for a check.
        const Checks checks = checksOf(field);
        if (!(checks.isStandard || checks.isCustom) || !field.isDynamic() || !object.applies(field))
            continue;
        QStringList values = s.getPropertyValueList(field.getName(), &job);
        if (values.isEmpty())
            values.append(QString());
        const auto isValid = [&](const QString &value) {
            return (!checks.isStandard || fitsStandard(element, s, field, value)) &&
                   (!checks.isCustom || element.isPropertyValid(s, field.getName(), value));
        };
        const auto fault = std::ranges::find_if_not(values, isValid);
        if (fault == values.end())
            continue;
        job.failVariant(u"Dynamic property '%11' has invalid value '%12'"_s, QStringList{field.getName(), *fault});
        return false;
    }
    return true;
}
