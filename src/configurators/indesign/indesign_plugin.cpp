/*
 * Makes InDesign available as a plug-in by giving the shared base class its name and the
 * JavaScript line that keeps dialogs from appearing.
 */
#include "configurators/frame/indesign_plugin_base.h"
#include "env/xml_values.h"

using namespace Qt::StringLiterals;

class InDesignPlugin : public QObject, public configurators::InDesignPluginBase
{
    Q_OBJECT
    Q_PLUGIN_METADATA(IID CONFIGURATOR_INTERFACE)
    Q_INTERFACES(ZECore::IDawnlitPlugin)

public:
    InDesignPlugin()
        : InDesignPluginBase(ZECore::XMLValues::INDESIGN,
                             u"app.scriptPreferences.userInteractionLevel = UserInteractionLevels.neverInteract;"_s)
    {
    }
};

#include "indesign_plugin.moc"
