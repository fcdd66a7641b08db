#include "configurators/frame/indesign_plugin_base.h"

using namespace Qt::StringLiterals;

class InDesignPlugin : public QObject, public configurators::InDesignPluginBase
{
    Q_OBJECT
    Q_PLUGIN_METADATA(IID CONFIGURATOR_INTERFACE)
    Q_INTERFACES(ZECore::IDawnlitPlugin)

public:
    InDesignPlugin()
        : InDesignPluginBase({u"InDesign"_s, u"InDesign"_s, u"Adobe InDesign"_s},
                             u"app.scriptPreferences.userInteractionLevel = UserInteractionLevels.neverInteract;"_s)
    {
    }
};

#include "indesign_plugin.moc"
