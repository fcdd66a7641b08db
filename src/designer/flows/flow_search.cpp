/*
 * Looks for any of several terms in a flow, ignoring case, and tells whether it matches and
 * through which elements. in() tests the flow's name and description, then each element's name,
 * and leaves the fields to findsField(). The flags choose what is compared.
 */
#include "designer/flows/flow_search.h"

#include "designer/canvas/shown_fields.h"
#include "designer/properties/property_values.h"
#include "designer/widgets/languages.h"
#include "env/xml_key.h"
#include "env/xml_values.h"

using ZECore::FlowObject;
using ZECore::FlowObjectField;
using ZECore::XMLKey;
using ZECore::XMLValues;

namespace Pictora {

// Without terms nothing is found; an empty term is found in every text.
bool FlowSearch::finds(const QString &text) const
{
    return std::any_of(terms.begin(), terms.end(), [&](const QString &term) { return text.contains(term, Qt::CaseInsensitive); });
}

bool FlowSearch::findsField(const FlowObject &object) const
{
    const QStringList hidden = hiddenFields(object);
    for (const FlowObjectField &field : object.getFields()) {
        const QString editors = field.getProperty(XMLKey::EDITOR);
        // What depends on a computed value is shown, too.
        const bool applies = object.applies(field) || object.getField(field.getProperty(XMLKey::DEPENDENCY)).isDynamic();
        if (editors == XMLValues::HIDE || hidden.contains(field.getName()) || !applies)
            continue;
        if (propertyNames && finds(GuiLib::translateWithContext("PropertyTagName", field.getProperty(XMLKey::LOCALIZEDTAGNAME))))
            return true;
        // The secret test comes before the comparison, so a hit cannot reveal that a secret
        // contains a term.
        if (propertyValues && !GuiLib::isSecret(field.getName(), field.getProperty(XMLKey::TYPE), editors) &&
            finds(field.getValue()))
            return true;
    }
    return false;
}

FlowSearch::Hits FlowSearch::in(const ZECore::Flow &flow) const
{
    Hits hits;
    hits.matches =
        (names && finds(flow.getFlowName())) || (descriptions && finds(flow.getHeader().getFieldAsString(XMLKey::DESCRIPTION)));
    // An element is listed once, however many of its fields match, and its fields are searched
    // only if its name has not matched.
    for (const FlowObject &object : flow.getFlowObjects())
        if ((elementNames && finds(object.getName())) || ((propertyNames || propertyValues) && findsField(object)))
            hits.elementIds << object.getId();
    // One matching element is enough, even if name and description do not match.
    hits.matches |= !hits.elementIds.isEmpty();
    return hits;
}

} // namespace Pictora
