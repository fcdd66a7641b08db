#pragma once

#include "designer/canvas/flow_view.h"
#include "designer/properties/property.h"

class OstrelConnection;

namespace Pictora {

// Offers the jobs that wait in some folders of a flow to the editors, and asks the server about them.
class FlowSamples : public GuiLib::IPropertyParent
{
public:
    explicit FlowSamples(OstrelConnection &connection) : m_connection(connection) {}

    QFuture<QList<GuiLib::SampleJob>> sampleJobs() const override;
    QFuture<QStringList> sampleValues(QStringList texts, GuiLib::SampleJob job, QString propertyName,
                                      bool lastIsCondition) override;
    QFuture<QList<ZECore::JobDataset>> jobDatasets(GuiLib::SampleJob job) override;

protected:
    virtual QList<BackingFolderInfo> sampleFolders() const = 0;
    OstrelConnection &connection() const { return m_connection; }

private:
    OstrelConnection &m_connection;
};

} // namespace Pictora
