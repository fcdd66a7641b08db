#pragma once

#include "corekit/element/dawnlit_plugin.h"

// What the server's own tools have in common: they keep nothing between jobs, so one object serves any number of threads.
class BuiltInTool : public IDawnlitPlugin
{
public:
    using IDawnlitPlugin::acquirePlugin;
    QString getName() const override { return name_; }
    QString getShortName() const override { return shortName_; }
    ZECore::ExecutionMode getExecutionMode() const override { return ZECore::ExecutionMode::Concurrent; }
    ZECore::TaskCategory getTaskCategory() const override { return category_; }
    ZECore::Lease acquirePlugin() override
    {
        return ZECore::Lease([] {});
    }

protected:
    BuiltInTool(const char *name, const char *shortName, ZECore::TaskCategory category)
        : name_(QLatin1String(name)), shortName_(QLatin1String(shortName)), category_(category)
    {
    }

private:
    const QString name_, shortName_;
    const ZECore::TaskCategory category_;
};
