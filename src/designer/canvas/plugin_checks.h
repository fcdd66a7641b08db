#pragma once

#include "designer/canvas/shown_flows.h"
#include "designer/widgets/await.h"

#include <QHash>

class OstrelConnection;

namespace ZECore {
class FlowObject;
}

namespace Pictora {

class ElementCatalogue;

// Asks scripts and plug-ins, through the server, about the values of their elements and connections in the flow on the canvas:
// whether a chosen value is still in their list, and whether they accept it. The answers go to the flow's validator. It works in
// the background, one question at a time, and asks again only about objects that have changed.
class PluginChecks : public QObject
{
    Q_OBJECT

public:
    PluginChecks(ShownFlows &shown, const ElementCatalogue &catalogue, OstrelConnection &connection);

private:
    void watchCurrentFlow();
    QFuture<void> checkFlow();
    bool isDue(const ZECore::FlowObject &object) const;

    // False when the flow has changed meanwhile, or has left the canvas.
    QFuture<bool> checkObject(QPointer<FlowView> view, QString id);

    // A question that the server does not answer counts as passed.
    QFuture<bool> accepts(ZECore::FlowObject object, QString fieldName);

    ShownFlows &m_shown;
    const ElementCatalogue &m_catalogue;
    OstrelConnection &m_connection;
    QTimer m_delay;

    // The context of the signal connections to the current flow.
    std::unique_ptr<QObject> m_watch;

    // The values of each object when it was last checked, by id.
    QHash<QString, QStringList> m_checked;

    bool m_isChecking = false;
};

} // namespace Pictora
