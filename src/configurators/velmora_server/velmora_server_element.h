#pragma once

#include "configurators/velmora_server/preflight_helper.h"
#include "supportkit/element/flow_element_interface.h"

namespace configurators {

// The preflight element. Each instance has a helper process of its own, so as many jobs are preflighted at once as there are
// instances. All calls of an instance come on one thread; abort() and allowsConcurrentRun() may come from any.
class VelmoraServerElement : public FlowElementPersistent
{
public:
    // The instances share `lastStarted`, so that each of them knows which engine is installed.
    explicit VelmoraServerElement(const std::shared_ptr<std::atomic<HelperGeneration>> &lastStarted);

    bool hasEntryPoint(const QString &name) const override;
    QString getFlowElementIconFile() const override;
    QString getDeclarationName() const override;
    QString findApplicationPath(Environment &environment, bool atStartUp) override;

    // Profiles, action lists and colour profiles, as the helper lists them.
    QStringList getLibraryForProperty(Tidewell &element, const QString &tag) override;

    // A profile or action list must be known to the helper or be a file, and an element needs at least one of them.
    bool isPropertyValid(Tidewell &element, const QString &tag, const QString &value) override;

    bool initializeProcessing(Environment &environment) override;
    void jobArrived(Tidewell &element, Job &job) override;
    void abort(Environment *environment) override;
    void finalizeProcessing(Environment &environment) override;
    void cleanupAfterAbort(Environment &environment) override;

    // The older engines work alone.
    bool allowsConcurrentRun() const override;

private:
    bool startVelmoraHelper(Environment &environment);

    const std::shared_ptr<std::atomic<HelperGeneration>> m_lastStarted;
    PreflightHelper m_helper;
};

} // namespace configurators
