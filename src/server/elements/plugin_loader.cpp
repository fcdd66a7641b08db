/*
 * Fills the tool registry at start-up from element libraries and script packages. Registration
 * walks the folders, turns each usable file into a tool and passes it to add(), which settles name
 * clashes, registers the tool, makes its fields known and sees to its application path. The order
 * of loading decides who gets a name: libraries first, then packages beside the program, then
 * those among the server's data, and third-party packages after all of these. Files that fail to
 * load are reported and don't stop the rest.
 */
#include "server/elements/plugin_loader.h"

#include "corekit/flow/flow_static_info_manager.h"
#include "corekit/log/localize_manager.h"
#include "corekit/log/log_interface.h"
#include "corekit/problems/alert_manager.h"
#include "env/env_manager.h"
#include "env/xml_values.h"
#include "server/elements/flow_element_adaptor.h"
#include "server/elements/scripted_flow_element.h"
#include "server/settings/ostrel_settings.h"
#include "server/settings/plugin_info.h"
#include "server/tools/tool_registry.h"
#include "supportkit/element/brandex_plugin.h"

#include <QCoreApplication>
#include <QDir>
#include <QPluginLoader>

using namespace Qt::StringLiterals;
using namespace ZECore;

namespace {

// In the texts given to this function, %1 stands for the argument and %2 for the folder.
void report(LogType type, const QString &text, const QString &argument, const QString &folder)
{
    LogMessage message;
    message.type = type;
    message.text = text;
    message.argument = argument;
    message.folder = folder;
    Logging::instance().log(message);
}

// Without an EnvManager nothing is left out. The tool must exist already, because its short name
// is what the customization lists.
bool isLeftOut(const IDawnlitPlugin &tool, const char *method)
{
    const EnvManager *environment = EnvManager::instance();
    const bool isSkipped = environment && environment->isLabeledToSkip(tool.getShortName());
    if (isSkipped)
        log_debug(u"Skipping plug-in according to customization: "_s + tool.getShortName(), method);
    return isSkipped;
}

// Registers plug-ins under their names. Third-party packages come last, so that they are the ones renamed in a clash.
class Registration
{
public:
    Registration(ToolRegistry &registry, const OstrelSettings &settings)
        : m_registry(registry), m_settings(settings), m_data(settings.values()->root)
    {
    }

    // Looks exactly one level down: "plugins/a/x.so" is found, "plugins/x.so" is not. Symbolic
    // links are ignored, so a library with linked version names loads once. Sorting by name keeps
    // the outcome of name clashes the same from start to start.
    void addLibraries(const QDir &folder)
    {
        for (const QFileInfo &subfolder : folder.entryInfoList(QDir::Dirs | QDir::NoDotAndDotDot, QDir::Name))
            for (const QFileInfo &file :
                 QDir(subfolder.filePath())
                     .entryInfoList({u"*.so"_s}, QDir::Files | QDir::NoSymLinks | QDir::CaseSensitive, QDir::Name))
                addLibrary(file);
    }

    void addPackages(const QDir &folder)
    {
        if (!folder.exists())
            return report(LogType::Warning, u"Scripted plugins folder '%2' does not exist"_s, {}, folder.absolutePath());
        for (const QFileInfo &subfolder : folder.entryInfoList(QDir::Dirs | QDir::NoDotAndDotDot, QDir::Name))
            for (const QFileInfo &file :
                 QDir(subfolder.filePath()).entryInfoList({u"*.sscript"_s}, QDir::Files | QDir::CaseSensitive, QDir::Name))
                addPackage(file);
    }

    // Runs after both rounds of addPackages(). The map yields the packages in the order of their
    // full paths, whichever folder they were found in.
    void addThirdParty()
    {
        for (const auto &[path, adaptor] : m_thirdParty)
            add(adaptor, path, Origin::Package);
    }

private:
    enum class Origin { Library, Package };

    void addLibrary(const QFileInfo &file)
    {
        // The loader object may go at the end of this method: its destructor doesn't unload the
        // library, so `root` and the tools made from it stay valid.
        QPluginLoader loader(file.filePath());
        QObject *const root = loader.instance();
        if (!root)
            return tellOfFailure(file, u"Plugin '%1' can't be loaded: "_s + loader.errorString(), file.fileName());
        const ToolRegistry::ToolPtr tool = toolOf(*root, file.path());
        if (!tool)
            return tellOfFailure(file, u"Plugin '%1' can't be loaded: invalid library"_s, file.fileName());
        if (!isLeftOut(*tool, "PluginLoader::loadPlugins"))
            add(tool, file.absoluteFilePath(), Origin::Library);
    }

    // Tries the two interfaces by their ids, since qt_metacast() returns null for an id the class
    // doesn't implement. A configurator is used as it is; an element library is wrapped in an
    // adaptor. Null means that the library offers neither, or has no elements.
    ToolRegistry::ToolPtr toolOf(QObject &root, const QString &folder) const
    {
        // The tool lives as long as its library, so the pointer owns nothing.
        if (void *tool = root.qt_metacast("com.helmfern.IDawnlitPlugin/1.0"))
            return {std::shared_ptr<void>(), static_cast<IDawnlitPlugin *>(tool)};
        auto *library = static_cast<IBrandexPlugin *>(root.qt_metacast("com.helmfern.IBrandexPlugin/1.0"));
        const auto elements = library ? library->elementList() : QList<std::shared_ptr<FlowElementInterface>>();
        if (elements.isEmpty())
            return nullptr;
        // One element gets a plain adaptor. With more, the pool presents them as a single tool,
        // and the registry sees one name.
        if (elements.size() > 1) {
            auto pool = std::make_shared<FlowElementMultiAdaptor>(*library, m_settings);
            pool->setResourceFolderOfAll(folder);
            return pool;
        }
        auto adaptor = std::make_shared<FlowElementAdaptor>(elements.first(), m_settings);
        adaptor->setResourceFolder(folder);
        return adaptor;
    }

    static void tellOfFailure(const QFileInfo &file, const QString &text, const QString &name)
    {
        AlertManager::instance().addTrouble(file.filePath(),
                                            {.type = LogType::Error, .text = text, .argument = name, .folder = file.path()});
    }

    void addPackage(const QFileInfo &file)
    {
        QString error;
        const auto element = createScriptedFlowElement(file.absoluteFilePath(), error);
        if (!element) {
            // No element exists to ask for its name, so the declaration is read from the package
            // itself. If that yields nothing either, the message shows the file name.
            const QString fullName = ScriptPackageDeclaration::fromPackage(file.absoluteFilePath()).getFullName();
            const QString name = LocalizeManager::instance().translate(fullName, u"Configurator"_s);
            return tellOfFailure(file, u"Scripted plugin '%1' can't be loaded: "_s + error,
                                 name.isEmpty() ? file.fileName() : name);
        }
        const auto adaptor = std::make_shared<FlowElementAdaptor>(element, m_settings);
        adaptor->setResourceFolder(file.absolutePath());
        if (isLeftOut(*adaptor, "PluginLoader::loadScriptedPlugins"))
            return;
        // Set aside rather than added, because a built-in element from a folder read later must
        // get its name first.
        if (adaptor->isThirdParty)
            m_thirdParty.emplace(file.absoluteFilePath(), adaptor);
        else
            add(adaptor, file.absoluteFilePath(), Origin::Package);
    }

    // The package that had the element at the last start, if it has it still. Otherwise one from elsewhere could take over the
    // flows with that element. Paths are kept relative to the server's data, which may move.
    QString findOwner(const QString &name) const
    {
        // The stored path is relative and may climb out of the data folder. With the root
        // "/srv/data", "../app/x.sscript" becomes "/srv/app/x.sscript"; add() compares it as text,
        // so the ".." has to be resolved.
        const QString known = PluginInfo::getPackage(name);
        const QString package = known.isEmpty() ? QString() : QDir::cleanPath(m_data.absoluteFilePath(known));
        const QString declared =
            QFileInfo(package).isFile() ? ScriptPackageDeclaration::fromPackage(package).getFormalName() : QString();
        // A renamed element is registered with a leading underscore while its package still
        // declares the plain name, so both forms count. A package that is gone, or now declares
        // another element, owns nothing, and the name is free again.
        return !declared.isEmpty() && (name == declared || name == u'_' + declared) ? package : QString();
    }

    bool isTaken(const QString &name) const { return m_registry.findTool(name) != nullptr; }

    // An element of others makes way for a built-in one of its name, and is marked when it doesn't stand among its like.
    void renameThirdParty(IDawnlitPlugin &tool, const QString &folder, Origin origin)
    {
        // Kept from before the renaming, because the warning about the section must show the name
        // that the package declares.
        const QString name = tool.getName();
        const IDawnlitPlugin *const present = m_registry.findTool(name);
        // Some built-in elements, such as Mail receive, have a definition but no tool.
        const bool isBuiltInType = !present && origin == Origin::Package && m_registry.isKnownElementType(name);
        // A name held by another third-party tool leads into neither branch. The tool keeps its
        // name here, and add() then turns it away as taken.
        if (isBuiltInType || (present && !present->isThirdParty)) {
            tool.rename(u"_"_s);
            report(LogType::Warning, u"There already is a plugin with the same name, plugin is renamed to '%1'"_s, tool.getName(),
                   folder);
        } else if (!present && tool.isThirdParty && tool.getElementsPaneSection(true) != XMLValues::CUSTOM) {
            report(LogType::Warning, u"3rd party plugin '%1' should be loaded into 'Custom' section"_s, name, folder);
            tool.rename(u"_"_s);
            report(LogType::Warning, u"3rd party plugin will be renamed to '%1'"_s, tool.getName(), folder);
        }
    }

    // Renaming comes first, because the registry, the stored package and the application path all
    // go by the final name. Suppose two third-party packages declare "Sort" beside a built-in
    // Sort. Both become "_Sort", the first by path is registered, and the second is refused. If
    // the second is the recorded owner, the first is refused instead, and the second finds the
    // name free.
    void add(const ToolRegistry::ToolPtr &tool, const QString &path, Origin origin)
    {
        const QString folder = QFileInfo(path).path();
        renameThirdParty(*tool, folder, origin);
        if (isTaken(tool->getName()))
            return report(LogType::Warning, u"There already is a plugin with the same name '%1'"_s, tool->getName(), folder);
        // Libraries are never compared with an owner; only packages have one on record.
        const QString owner = origin == Origin::Package ? findOwner(tool->getName()) : QString();
        if (!owner.isEmpty() && owner != path)
            return report(LogType::Error,
                          u"Package '%11' is not used, because the element of '%12' has the same name; remove one of them"_s,
                          conv(path) + u',' + conv(owner), folder);
        // Reached only by the recorded owner or when there is none, so this never takes a name
        // from a package that still holds it.
        if (origin == Origin::Package)
            PluginInfo::setPackage(tool->getName(), m_data.relativeFilePath(path));
        m_registry.addPlugin(tool->getName(), tool);
        describe(*tool);
        // The cast also matches the pool for several elements, which derives from the adaptor. A
        // search may go on in its own thread after this returns, so the name must not change any
        // more.
        if (auto *adaptor = dynamic_cast<FlowElementAdaptor *>(tool.get()))
            adaptor->findApplicationPath();
        else
            restoreApplicationPath(*tool);
    }

    // A configurator gets the path back that the user once chose for it.
    static void restoreApplicationPath(IDawnlitPlugin &tool)
    {
        const QString path = PluginInfo::getApplicationPath(tool.getName());
        if (tool.isSettableAppPath() && !path.isEmpty())
            tool.setApplicationPath(path);
    }

    // Older flows get these fields when they are imported.
    static void describe(const IDawnlitPlugin &tool)
    {
        QString element;
        QString connection;
        // A failure here is only logged; the tool stays registered.
        if (!tool.getPluginXml(element, connection) || !FlowStaticInfoManager::instance().setStaticPlugin(element, connection))
            log_assert(u"Can't read default plugin info: "_s + tool.getName(), "OstrelServer::startWork");
    }

    ToolRegistry &m_registry;
    const OstrelSettings &m_settings;
    // Root of the server's data, the base for the package paths that PluginInfo stores.
    const QDir m_data;

    // The key is the path of the package.
    std::map<QString, std::shared_ptr<FlowElementAdaptor>> m_thirdParty;
};

void reportPlugins(const ToolRegistry &registry)
{
    QStringList names;
    for (const auto &[type, tool] : registry.plugins())
        names.append(LocalizeManager::instance().translate(tool->getFullName(), u"Configurator"_s));
    if (names.isEmpty())
        return;
    report(LogType::Info, u"Number of loaded plugins: %1"_s, QString::number(names.size()), {});
    report(LogType::Info, u"Loaded plugins: %1"_s, names.join(u"; "_s), {});
}

} // namespace

// A missing "plugins" folder changes the result but doesn't end the loading: packages are still
// read and registered.
bool PluginLoader::load(ToolRegistry &registry, const OstrelSettings &settings)
{
    Registration registration(registry, settings);
    const QDir program(QCoreApplication::applicationDirPath());
    const QDir data(settings.values()->root);
    const bool hasPlugins = program.exists(u"plugins"_s);
    if (hasPlugins)
        registration.addLibraries(program.filePath(u"plugins"_s));
    else
        report(LogType::Warning, u"Plugins folder '%2' does not exist"_s, {}, program.filePath(u"plugins"_s));
    const QStringList packageFolders{u"scripted-plugins"_s, u"third-party-plugins"_s};
    // The program's own packages go before those among the data, so on equal names without a
    // recorded owner the program's package is the one kept.
    for (const QString &folder : packageFolders)
        registration.addPackages(program.filePath(folder));
    for (const QString &folder : packageFolders) {
        // Created when missing, so that users find a place for their packages and addPackages()
        // has no reason to warn.
        data.mkpath(folder);
        registration.addPackages(data.filePath(folder));
    }
    // Must follow both loops, since they collect the packages that it adds.
    registration.addThirdParty();
    reportPlugins(registry);
    return hasPlugins;
}
