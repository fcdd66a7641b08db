#pragma once

#include "corekit/element/dawnlit_plugin.h"

#include <atomic>
#include <limits>

// What the server's own tools have in common: they keep nothing between jobs, so one object serves any number of threads, or
// as many as it admits.
class BuiltInTool : public IDawnlitPlugin
{
public:
    using IDawnlitPlugin::acquirePlugin;
    QString getName() const override { return m_name; }
    QString getShortName() const override { return m_shortName; }
    ZECore::ExecutionMode getExecutionMode() const override { return ZECore::ExecutionMode::Concurrent; }
    ZECore::TaskCategory getTaskCategory() const override { return m_category; }
    ZECore::Lease acquirePlugin() override
    {
        if (++m_running <= m_most)
            return ZECore::Lease([this] { --m_running; });
        --m_running;
        return {};
    }

protected:
    // The limit for tools that share their slots with the arrival of jobs, which must not queue behind them.
    static constexpr int fewAtOnce = 2;

    BuiltInTool(const char *name, const char *shortName, ZECore::TaskCategory category,
                int atOnce = std::numeric_limits<int>::max())
        : m_name(QLatin1String(name)), m_shortName(QLatin1String(shortName)), m_category(category), m_most(atOnce)
    {
    }

private:
    const QString m_name;
    const QString m_shortName;
    const ZECore::TaskCategory m_category;
    const int m_most;
    std::atomic<int> m_running{0};
};
