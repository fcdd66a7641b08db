#include "server/elements/element_questions.h"

#include "corekit/files/file_handler.h"
#include "corekit/flow/flow.h"
#include "corekit/log/log_interface.h"
#include "corekit/xml/xml_node.h"
#include "env/xml_key.h"
#include "env/xml_values.h"
#include "server/settings/plugin_info.h"
#include "server/tools/tool_registry.h"

using namespace Qt::StringLiterals;
using namespace ZECore;

ElementQuestions::ElementQuestions(const ToolRegistry &tools) : m_tools(tools) {}

QString ElementQuestions::getUIXml() const
{
    // The key is the section of the elements pane.
    std::map<QString, XmlNode> groups;
    for (const auto &[name, plugin] : m_tools.plugins()) {
        const QString section = plugin->getElementsPaneSection(false);
        XmlNode &group = groups[section];
        group.name = XMLKey::GROUP;
        group.setAttribute(XMLKey::NAME, section).setAttribute(XMLKey::DYNAMIC, XMLValues::VAL_TRUE);
        if (auto object = XmlNode::parse(plugin->getUIXml().toUtf8())) {
            object->add(XMLKey::POSITIONINELEMENTPANE, plugin->getElementsPanePosition());
            group.children.push_back(std::move(*object));
        } else {
            log_debug(u"UI Xml is empty: "_s + name, "ElementQuestions::getUIXml");
        }
    }
    XmlNode document{.name = XMLKey::FLOWELEMENTS};
    for (auto &[section, group] : groups)
        document.children.push_back(std::move(group));
    return document.toXml();
}

QStringList ElementQuestions::getPluginData(const QString &type, const QString &property, const QString &info, const Flow *flow,
                                            const QString &elementId, const QString &connectionId) const
{
    IDawnlitPlugin *plugin = m_tools.findPlugin(type);
    IDawnlitPlugin *tool = plugin ? plugin : m_tools.findTool(type);
    if (!tool) {
        if (!m_tools.isKnownElementType(type))
            log_assert(u"Plugin is missing: "_s + type, "ElementQuestions::getPluginData");
        return {};
    }
    if (auto *element = dynamic_cast<QuestionedElement *>(tool))
        return flow ? element->getElementData(*flow, elementId, connectionId, property, info) : QStringList();
    ILogInterface &log = Logging::instance();
    return connectionId.isEmpty() ? tool->getData(property, log, info) : tool->getData2(property, log, info);
}

bool ElementQuestions::isPropertyValid(const Flow &flow, const QString &elementId, const QString &tag, const QString &value,
                                       const QString &connectionId) const
{
    auto *element = dynamic_cast<QuestionedElement *>(m_tools.findPlugin(flow.getFlowObject(elementId).getType()));
    return element && element->isPropertyValid(flow, elementId, connectionId, tag, value);
}

bool ElementQuestions::setApplicationPath(const QString &plugin, const QString &path)
{
    IDawnlitPlugin *tool = m_tools.findPlugin(plugin);
    if (tool && tool->isSettableAppPath()) {
        const auto state = FileHandler::exists(path) == false ? PluginInfo::State::Absent : PluginInfo::State::Present;
        PluginInfo::setApplicationPath(plugin, path, state);
        tool->setApplicationPath(path);
    }
    return tool && tool->isReadyForUse();
}

QString ElementQuestions::searchForApplication(const QString &plugin) const
{
    IDawnlitPlugin *tool = m_tools.findPlugin(plugin);
    return tool && tool->isSearchableAppPath() ? tool->searchForApplication() : QString();
}
