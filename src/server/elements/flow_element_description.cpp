// What the designer shows of a framework element, and where its application is.
#include "corekit/log/localize_manager.h"
#include "corekit/xml/xml_node.h"
#include "env/xml_values.h"
#include "scripthost/base_entries_manager.h"
#include "server/elements/flow_element_adaptor.h"
#include "server/settings/plugin_info.h"
#include "supportkit/element/framework_constants.h"
#include "supportkit/objects/environment.h"

#include <QFileInfo>

using namespace ZECore;

namespace {

constexpr int secondsForSearch = 60;

PluginInfo::State stateOfPath(const QString &path)
{
    if (path.isEmpty())
        return PluginInfo::State::Absent;
    return path == XMLValues::PATHEXTERNALRESOURCE ? PluginInfo::State::ExtResource : PluginInfo::State::Present;
}

bool isReady(PluginInfo::State state)
{
    return state == PluginInfo::State::Present || state == PluginInfo::State::ExtResource;
}

} // namespace

bool FlowElementAdaptor::getPluginXml(QString &defaults, QString &injected) const
{
    defaults = m_declaration.getFlowElementDescription();
    injected = m_declaration.getInjectedProperties();
    return true;
}

QString FlowElementAdaptor::getUIXml() const
{
    QString defaults;
    QString injected;
    getPluginXml(defaults, injected);
    XmlNode object{.name = "Object"};
    object.setAttribute("Name", LocalizeManager::instance().translate(getFullName(), "Configurator"));
    object.add("ObjectId", getName());
    object.add("Keywords", m_declaration.getElementProperty("Keywords"));
    object.add("LibraryRequiresAdditionalInfo", "No");
    object.add("DefaultIconBody", m_element->getFlowElementIconByteArray().toBase64()).cdata = true;
    object.add("DefaultsFileBody", defaults).cdata = true;
    if (!injected.isEmpty())
        object.add("DefaultsInjectedBody", injected).cdata = true;
    object.add("Description", m_declaration.getTooltip());
    object.add("Available", isReadyForUse() ? "Yes" : "No");
    const QString path = getApplicationPath();
    if (isSearchableAppPath())
        object.add("ApplicationPath", path);
    if (isSettableAppPath())
        object.add("PluginSettable", path.isEmpty() ? XMLValues::PATHNOTFOUND : path);
    object.add("PluginProcessing", "Yes");
    return QString::fromUtf8(object.toXml());
}

QString FlowElementAdaptor::getElementsPaneSection(bool) const
{
    return m_declaration.getElementPanePosition().section(':', 0, 0);
}

QString FlowElementAdaptor::getElementsPanePosition() const
{
    if (getElementsPaneSection(false) == XMLValues::PROCESSING)
        return LocalizeManager::instance().translate(getFullName(), "Configurator").toLower();
    return m_declaration.getElementPanePosition().section(':', 1, 1);
}

// The application

bool FlowElementAdaptor::isSettableAppPath() const
{
    return m_declaration.hasField("ApplicationPath");
}

bool FlowElementAdaptor::isSearchableAppPath() const
{
    return m_element->hasEntryPoint(FrameworkConstants::FINDAPPLICATIONPATH);
}

QString FlowElementAdaptor::getApplicationPath() const
{
    return PluginInfo::getApplicationPath(getName());
}

void FlowElementAdaptor::setApplicationPath(const QString &path)
{
    if (QFileInfo::exists(path))
        applicationFound = true;
}

void FlowElementAdaptor::findApplicationPath()
{
    if (!isSearchableAppPath())
        return;
    const PluginInfo::State state = PluginInfo::getApplicationPathState(getName());
    const bool isKnown = state == PluginInfo::State::ExtResource ||
                         (state == PluginInfo::State::Present && QFileInfo::exists(getApplicationPath()));
    applicationFound = isKnown;
    m_isSearching = !isKnown;
    if (!isKnown)
        m_search = std::jthread([this](std::stop_token stop) {
            search(FrameworkRunMode::Search, stop);
            m_isSearching = false;
        });
}

QString FlowElementAdaptor::searchForApplication()
{
    return search(FrameworkRunMode::Processing);
}

QString FlowElementAdaptor::search(FrameworkRunMode mode, std::stop_token stop)
{
    const Call call = newCall(mode, nullptr, nullptr, secondsForSearch);
    const std::stop_callback serverStops(stop, [&call] { call->setAborting(); });
    QString path;
    ask(call, [&] {
        Environment environment(call);
        path = m_element->findApplicationPath(environment, mode == FrameworkRunMode::Search);
        BaseEntriesManager::instance()->finishEntryPoint(*call);
    });
    // Nothing is stored, so the search is repeated at the next start.
    if (stop.stop_requested())
        return {};
    const PluginInfo::State state = stateOfPath(path);
    PluginInfo::setApplicationPath(getName(), path, state);
    applicationFound = isReady(state);
    return path;
}
