/*
 * Loads a plug-in library from beside the test program and registers its element definition, which
 * flows need before they can hold such an element.
 */
#include "configurators/plugin_library.h"

#include "corekit/flow/flow_static_info_manager.h"
#include "support/files.h"

#include <gtest/gtest.h>

#include <QCoreApplication>
#include <QPluginLoader>

using ZECore::FlowStaticInfoManager;

static std::unique_ptr<QObject> instanceOf(const QString &library)
{
    // The loader may go before the plug-in, as its destructor does not unload the library.
    QPluginLoader loader(QCoreApplication::applicationDirPath() + QString("/plugins/%1/lib%1.so").arg(library));
    std::unique_ptr<QObject> plugin(loader.instance());
    if (!plugin)
        throw std::runtime_error(loader.errorString().toStdString());
    return plugin;
}

std::unique_ptr<QObject> loadPlugin(const QString &type)
{
    std::unique_ptr<QObject> plugin = instanceOf(type == "pdfAutoOptimizer" ? "bxPDFAutoOptimizer" : "ze" + type);
    QString defaults;
    QString injected;
    EXPECT_TRUE(qobject_cast<IDawnlitPlugin *>(plugin.get())->getPluginXml(defaults, injected));
    EXPECT_TRUE(FlowStaticInfoManager::instance().setStaticPlugin(defaults, injected));
    return plugin;
}

void declarePreflightElement()
{
    // The object is dropped at once, but the library stays loaded, and with it the resource that
    // is read next.
    instanceOf("zeVelmoraServer");
    EXPECT_TRUE(FlowStaticInfoManager::instance().setStaticPlugin(contentOf(":/velmora_server/VelmoraServer.xml"), {}));
}
