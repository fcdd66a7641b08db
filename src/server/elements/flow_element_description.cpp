// What the designer shows of a framework element, and where its application is.
#include "corekit/files/file_handler.h"
#include "corekit/log/localize_manager.h"
#include "corekit/xml/xml_node.h"
#include "env/xml_key.h"
#include "env/xml_values.h"
#include "scripthost/base_entries_manager.h"
#include "server/elements/flow_element_adaptor.h"
#include "server/settings/plugin_info.h"
#include "supportkit/element/framework_constants.h"
#include "supportkit/objects/environment.h"

using namespace Qt::StringLiterals;
using namespace ZECore;

namespace {

// Limit in seconds handed to newCall() for either kind of search, the one in the background and
// the one a caller waits for.
constexpr int secondsForSearch = 60;

// Judges by the text alone: an empty path is Absent, the reserved value for an external resource
// is ExtResource, and anything else is Present without a look at the disk.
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

// Always returns true here, since both texts come straight from the declaration. An empty
// `injected` is no failure; getUIXml() then leaves its entry out.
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
    XmlNode object{.name = XMLKey::OBJECT};
    object.setAttribute(XMLKey::NAME, LocalizeManager::instance().translate(getFullName(), u"Configurator"_s));
    object.add(XMLKey::OBJECTID, getName());
    object.add(XMLKey::KEYWORDS, m_declaration.getElementProperty(XMLKey::KEYWORDS));
    object.add(XMLKey::LIBRARYREQUIRESADDITIONALINFO, XMLValues::NO);
    object.add(XMLKey::DEFAULTICONBODY, m_element->getFlowElementIconByteArray().toBase64()).cdata = true;
    object.add(XMLKey::DEFAULTSFILEBODY, defaults).cdata = true;
    if (!injected.isEmpty())
        object.add(XMLKey::DEFAULTSINJECTEDBODY, injected).cdata = true;
    object.add(XMLKey::DESCRIPTION, m_declaration.getTooltip());
    object.add(XMLKey::EP_PLUGINAVAILABLE, isReadyForUse() ? XMLValues::YES : XMLValues::NO);
    // The two entries are independent, and an element can have both. With no path known, the
    // searchable one is written empty, while the settable one gets PATHNOTFOUND.
    const QString path = getApplicationPath();
    if (isSearchableAppPath())
        object.add(XMLKey::EP_APPLICATIONPATH, path);
    if (isSettableAppPath())
        object.add(XMLKey::EP_PLUGINSETTABLE, path.isEmpty() ? XMLValues::PATHNOTFOUND : path);
    object.add(XMLKey::EP_PLUGINPROCESSING, XMLValues::YES);
    return QString::fromUtf8(object.toXml());
}

QString FlowElementAdaptor::getElementsPaneSection(bool) const
{
    return m_declaration.getElementPanePosition().section(u':', 0, 0);
}

// In the Processing section the translated name in lower case serves as the position. Elsewhere
// the declaration decides: "Tools:30" gives "30", and a text without a colon gives an empty
// string.
QString FlowElementAdaptor::getElementsPanePosition() const
{
    if (getElementsPaneSection(false) == XMLValues::PROCESSING)
        return LocalizeManager::instance().translate(getFullName(), u"Configurator"_s).toLower();
    return m_declaration.getElementPanePosition().section(u':', 1, 1);
}

// The application

bool FlowElementAdaptor::isSettableAppPath() const
{
    return m_declaration.hasField(XMLKey::EP_APPLICATIONPATH);
}

bool FlowElementAdaptor::isSearchableAppPath() const
{
    return m_element->hasEntryPoint(FrameworkConstants::FINDAPPLICATIONPATH);
}

QString FlowElementAdaptor::getApplicationPath() const
{
    return PluginInfo::getApplicationPath(getName());
}

// A program on a share that is silent for now counts as found.
void FlowElementAdaptor::setApplicationPath(const QString &path)
{
    if (FileHandler::exists(path) != false)
        applicationFound = true;
}

void FlowElementAdaptor::findApplicationPath()
{
    if (!isSearchableAppPath())
        return;
    const PluginInfo::State state = PluginInfo::getApplicationPathState(getName());
    // An external resource is taken as it is. A stored path is checked on disk again, because the
    // program may have gone since the last start, and only a definite no makes it unknown.
    const bool isKnown = state == PluginInfo::State::ExtResource ||
                         (state == PluginInfo::State::Present && FileHandler::exists(getApplicationPath()) != false);
    applicationFound = isKnown;
    // Set before the thread starts. Otherwise a quick search could clear the flag first, and it
    // would then stay set with no search running.
    m_isSearching = !isKnown;
    if (!isKnown)
        m_search = std::jthread([this](std::stop_token stop) {
            search(FrameworkRunMode::Search, stop);
            m_isSearching = false;
        });
}

// Asks on the caller's thread and waits for the answer. It passes no stop token, so the abort
// callback in search() never fires for it.
QString FlowElementAdaptor::searchForApplication()
{
    return search(FrameworkRunMode::Processing);
}

// Runs the element's entry point within ask() and stores what it returns. Without a usable answer
// it hands back the stored path and changes neither that nor applicationFound.
QString FlowElementAdaptor::search(FrameworkRunMode mode, std::stop_token stop)
{
    const Call call = newCall(mode, nullptr, nullptr, secondsForSearch);
    // If the stop was requested earlier, this aborts the call at once. It stands after `call` so
    // that it is unregistered before the pointer it refers to is destroyed.
    const std::stop_callback serverStops(stop, [&call] { call->setAborting(); });
    QString path;
    const bool isAsked = ask(call, [&] {
        Environment environment(call);
        path = m_element->findApplicationPath(environment, mode == FrameworkRunMode::Search);
        BaseEntriesManager::instance()->finishEntryPoint(*call);
    });
    // What is known stays. The search that a stop has ended is repeated at the next start.
    if (!isAsked || stop.stop_requested())
        return getApplicationPath();
    // An empty answer is stored as well: it becomes Absent, replaces an earlier path and clears
    // applicationFound.
    const PluginInfo::State state = stateOfPath(path);
    PluginInfo::setApplicationPath(getName(), path, state);
    applicationFound = isReady(state);
    return path;
}
