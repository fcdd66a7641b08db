#pragma once

#include "corekit/flow/script_package.h"
#include "scripthost/base_entries_manager.h"
#include "supportkit/element/flow_element_interface.h"

#include <memory>

class FlowRegistry;
class OstrelSettings;
namespace ZECore {
class IJTQueue;
}

// What script objects need of the server: its flows, held jobs, and the folders of its settings.
class ScriptEntriesManager : public BaseEntriesManager
{
public:
    // The settings must be loaded already.
    ScriptEntriesManager(const OstrelSettings &settings, ZECore::IJTQueue &queue, const FlowRegistry &flows);

    ZECore::FlowPtr getFlowByName(const QString &name) override;
    QString getApplicationName() override;
    std::vector<ZECore::JobClaim> takeHeldJobs(const QString &flowId, const QString &elementId) override;
    QString getWaitingFolder(const ZECore::Flow &flow) override;
    void jobWaits(const ZECore::IJT &ticket) override;
    void heldJobMovedOn(const ZECore::IJT &before) override;

private:
    const OstrelSettings &m_settings;
    ZECore::IJTQueue &m_queue;
    const FlowRegistry &m_flows;
};

// Returns null, and the reason in `error`, for a package that cannot be used. A package that asks for persistent execution gives
// a FlowElementPersistent.
std::shared_ptr<FlowElementInterface> createScriptedFlowElement(const QString &package, QString &error);
