#include "configurators/velmora_server/velmora_server_element.h"
#include "supportkit/element/brandex_plugin.h"

#include <QThread>

// Offers one instance of the preflight element more than the machine has processors. An instance starts its helper when it is
// first used.
class VelmoraServerPlugin : public QObject, public IBrandexPlugin
{
    Q_OBJECT
    Q_PLUGIN_METADATA(IID "com.helmfern.IBrandexPlugin/1.0")
    Q_INTERFACES(IBrandexPlugin)

public:
    VelmoraServerPlugin();

    QList<std::shared_ptr<FlowElementInterface>> elementList() override { return m_elements; }

private:
    QList<std::shared_ptr<FlowElementInterface>> m_elements;
};

VelmoraServerPlugin::VelmoraServerPlugin()
{
    using namespace configurators;
    const auto lastStarted = std::make_shared<std::atomic<HelperGeneration>>(HelperGeneration::None);
    while (m_elements.size() <= QThread::idealThreadCount())
        m_elements.append(std::make_shared<VelmoraServerElement>(lastStarted));
}

#include "velmora_server_plugin.moc"
