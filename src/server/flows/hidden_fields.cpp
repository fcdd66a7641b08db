/*
 * Replaces hidden values in a submitted flow by those of the static definitions, and hands out
 * stored paths only when they fit the server's folder layout. The reset changes the flow in place
 * and finds each definition by the object's type. The path lookups change nothing and return an
 * empty string for a misplaced path.
 */
#include "server/flows/hidden_fields.h"

#include "corekit/flow/flow_static_info_manager.h"
#include "env/xml_key.h"
#include "env/xml_values.h"
#include "server/settings/settings_values.h"

#include <QDir>

using namespace Qt::StringLiterals;
using namespace ZECore;

static void resetPathField(FlowObjectField path, const FlowObjectField &defined)
{
    if (path.isNull() || defined.isNull())
        return;
    const QString editor = u"Editor"_s;
    // A path that the definition hides takes its value from there. Otherwise the submitted value
    // stays, and only a submitted HIDE is undone.
    if (defined.getProperty(editor) == XMLValues::HIDE)
        path.setValue(defined.getValue());
    else if (path.getProperty(editor) == XMLValues::HIDE)
        path.setProperty(editor, defined.getProperty(editor));
    dropUndefinedDependency(path, defined);
}

void dropUndefinedDependency(FlowObjectField field, const FlowObjectField &defined)
{
    for (const QString &attribute : {XMLKey::DEPENDENCY, XMLKey::DEPENDENCYVALUE, XMLKey::DEPENDENCYCONDITION}) {
        if (!defined.hasProperty(attribute))
            field.removeProperty(attribute);
    }
}

void resetHiddenFields(Flow &submitted)
{
    submitted.getHeader().removeField(renamesField);
    const QString kind = u"Class"_s;
    for (FlowObject object : submitted.getFlowObjects()) {
        const FlowObject definition = FlowStaticInfoManager::instance().getStaticObject(object.getType());
        if (definition.getProperty(kind) != XMLValues::OBJECT)
            continue;
        object.setProperty(kind, definition.getProperty(kind));
        resetPathField(object.getField(XMLKey::PATH), definition.getField(XMLKey::PATH));
    }
}

QString internalFolderOf(const FlowObject &element, const SettingsValues &settings)
{
    const FlowPtr flow = element.getFlow();
    const QString base = flow ? flow->getFlowBaseFolder(settings.backing) : QString();
    // Cleaned first, because /b/7/internal/.. would otherwise count as a folder inside internal.
    const QString folder = QDir::cleanPath(element.getFieldAsString(internalFolderField));
    // With an empty base, /internal/x would match. With base /b/7, /b/7/internal/x is returned,
    // but /b/7/internal/x/y is not.
    return !base.isEmpty() && QFileInfo(folder).path() == base + "/internal"_L1 ? folder : QString();
}

QString originalsListOf(const FlowObject &element, const SettingsValues &settings)
{
    const QFileInfo list(QDir::cleanPath(element.getFieldAsString(originalsListField)));
    // The list must lie exactly one folder below propertySets.
    const bool isInPropertySet = QFileInfo(list.path()).path() == settings.propertySets;
    return isInPropertySet && list.fileName() == originalsListName ? list.filePath() : QString();
}
