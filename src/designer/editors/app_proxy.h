#pragma once

#include "designer/connection/ostrel_connection.h"

#include <QFileInfo>
#include <QMap>

#include <utility>

namespace GuiLib {

struct SampleJobs
{
    QString flowId;
    QList<QFileInfo> jobs;
    QMap<QString, std::pair<QString, QString>> elements; // job path: element id and name
};

// What editors ask of the running designer; implemented by the shell. With a stub every dialog runs without server and flow.
class IAppProxy
{
public:
    virtual ~IAppProxy() = default;
    static IAppProxy *instance();
    static void setInstance(IAppProxy *proxy);
    virtual SampleJobs sampleJobs() const = 0; // of the flow shown; empty in the preferences
    virtual QFuture<QList<ZECore::JobDataset>> jobDatasets(QString jobPrefix) = 0;
    virtual QFuture<QStringList> variableValue(VariableQuery query) = 0;
};

} // namespace GuiLib
