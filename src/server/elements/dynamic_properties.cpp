#include "server/elements/dynamic_properties.h"

#include "corekit/flow/validation.h"
#include "env/xml_key.h"
#include "env/xml_values.h"
#include "supportkit/element/flow_element_interface.h"
#include "supportkit/environment/framework_environment.h"
#include "supportkit/objects/job.h"
#include "supportkit/objects/tidewell.h"

using namespace ZECore;

namespace {

std::optional<QStringList> libraryOf(FlowElementInterface &element, Tidewell &s, const FlowObjectField &field)
{
    const QStringList editors = field.getProperty(XMLKey::EDITOR).split(';', Qt::SkipEmptyParts);
    if (!editors.contains(XMLValues::EDITOR_ASKPLUGIN) && !editors.contains(XMLValues::EDITOR_ASKPLUGIN2))
        return std::nullopt;
    return element.getLibraryForProperty(s, field.getName());
}

// The rule of a field names the standard check, the element's own, or both.
bool isValid(FlowElementInterface &element, Tidewell &s, const FlowObjectField &field, const QString &value)
{
    const QString rule = field.getProperty(XMLKey::VALIDATION);
    const bool isStandard = rule.contains("standard", Qt::CaseInsensitive);
    const bool isCustom =
        isStandard ? rule.contains("custom", Qt::CaseInsensitive) : rule.compare("custom", Qt::CaseInsensitive) == 0;
    return (!isStandard || Validation::isValid(field, value, libraryOf(element, s, field))) &&
           (!isCustom || element.isPropertyValid(s, field.getName(), value));
}

} // namespace

bool checkDynamicProperties(FlowElementInterface &element, Tidewell &s, Job &job)
{
    for (const FlowObjectField &field : s.getFlowObject().getFields()) {
        if (!field.isDynamic())
            continue;
        const QString value = s.getPropertyValue(field.getName(), &job);
        if (isValid(element, s, field, value))
            continue;
        job.failVariant("Dynamic property '%11' has invalid value '%12'", QStringList{field.getName(), value});
        return false;
    }
    return true;
}
