#pragma once

#include "corekit/element/dawnlit_plugin.h"

#include <atomic>

// What the server's own tools have in common: they keep nothing between jobs, so one object serves any number of threads, or
// as many as it admits.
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
        if (++running_ <= most_)
            return ZECore::Lease([this] { --running_; });
        --running_;
        return {};
    }

protected:
    BuiltInTool(const char *name, const char *shortName, ZECore::TaskCategory category, int atOnce = 1000)
        : name_(QLatin1String(name)), shortName_(QLatin1String(shortName)), category_(category), most_(atOnce)
    {
    }

private:
    const QString name_;
    const QString shortName_;
    const ZECore::TaskCategory category_;
    const int most_;
    std::atomic<int> running_{0};
};
