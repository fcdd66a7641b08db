/*
 * Makes InDesign Server available through the same base class as the desktop program, but passes
 * no line against dialogs.
 */
#include "configurators/frame/indesign_plugin_base.h"
#include "env/xml_values.h"

class InDesignServerPlugin : public QObject, public configurators::InDesignPluginBase
{
    Q_OBJECT
    Q_PLUGIN_METADATA(IID CONFIGURATOR_INTERFACE)
    Q_INTERFACES(ZECore::IDawnlitPlugin)

public:
    InDesignServerPlugin() : InDesignPluginBase(ZECore::XMLValues::INDESIGNSERVER, {}) {}
};

#include "indesign_server_plugin.moc"
