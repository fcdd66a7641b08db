#include "configurators/frame/indesign_plugin_base.h"
#include "env/xml_values.h"

using namespace Qt::StringLiterals;

class InDesignServerPlugin : public QObject, public configurators::InDesignPluginBase
{
    Q_OBJECT
    Q_PLUGIN_METADATA(IID CONFIGURATOR_INTERFACE)
    Q_INTERFACES(ZECore::IDawnlitPlugin)

public:
    InDesignServerPlugin()
        : InDesignPluginBase({ZECore::XMLValues::INDESIGNSERVER, u"InDesign Server"_s, u"Adobe InDesign Server"_s}, {})
    {
    }
};

#include "indesign_server_plugin.moc"
