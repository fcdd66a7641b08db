/*
 * Finds the object that carries out an element type, in one map for built-in tools and one for
 * plug-ins. The maps share ownership of the tools; lookups return bare pointers, null when nothing
 * is found, which can be used as long as the tool keeps an owner. There is no lock, so the filling
 * has to be over before other threads look tools up.
 */
#include "server/tools/tool_registry.h"

#include "corekit/flow/flow_static_info_manager.h"
#include "corekit/log/log_message.h"
#include "env/env_manager.h"

using namespace ZECore;

namespace {

IDawnlitPlugin *findIn(const std::map<QString, ToolRegistry::ToolPtr> &tools, const QString &elementType)
{
    const auto tool = tools.find(elementType);
    return tool == tools.end() ? nullptr : tool->second.get();
}

// By its name in the tool box. Without folders there are no flows.
bool isLeftOut(const QString &elementType)
{
    const EnvManager *names = EnvManager::instance();
    // Without an EnvManager nothing is left out.
    return names && elementType != elementTypeText(ElementType::Folder) &&
           names->isLabeledToSkip(FlowStaticInfoManager::instance().getDefinition(elementType).attribute("Name"));
}

} // namespace

void ToolRegistry::addBuiltIn(const QString &elementType, ToolPtr tool)
{
    if (isLeftOut(elementType))
        log_debug("Skipping tool according to customization: " + tool->getShortName(), "ToolRegistry::addBuiltIn");
    else
        m_builtIns.insert_or_assign(elementType, std::move(tool));
}
void ToolRegistry::addPlugin(const QString &name, ToolPtr tool)
{
    m_plugins.insert_or_assign(name, std::move(tool));
}

IDawnlitPlugin *ToolRegistry::findTool(const QString &elementType) const
{
    IDawnlitPlugin *tool = findIn(m_builtIns, elementType);
    // A built-in type that was left out can thus still be carried out by a plug-in of that name.
    return tool ? tool : findPlugin(elementType);
}

IDawnlitPlugin *ToolRegistry::findPlugin(const QString &elementType) const
{
    return findIn(m_plugins, elementType);
}

bool ToolRegistry::isKnownElementType(const QString &elementType) const
{
    return findTool(elementType) || FlowStaticInfoManager::instance().getTypes().contains(elementType);
}
