#pragma once

#include "server/tools/job_needs.h"

// What the server's own tools have in common: they keep nothing between jobs, so one object serves any number of threads, or
// as many as it admits.
class BuiltInTool : public IDawnlitPlugin
{
public:
    QString getName() const override { return m_name; }
    QString getShortName() const override { return m_shortName; }
    ZECore::ExecutionMode getExecutionMode() const override { return ZECore::ExecutionMode::Concurrent; }
    ZECore::TaskCategory getTaskCategory() const override { return m_category; }
    ZECore::Needs needs(const ZECore::FlowObject &, const ZECore::IJT *job) const override
    {
        if (m_most == ZECore::Need::all)
            return {};
        const ZECore::Need place{QStringLiteral("tool ") + m_name, m_most};
        return job ? ZECore::Needs{place, shareOfOwner(place, m_most / 2, *job)} : ZECore::Needs{place};
    }

protected:
    // The limit for tools that share their slots with the arrival of jobs, which must not queue behind them. One owner gets two,
    // so that two owners leave a place to a third.
    static constexpr int fewAtOnce = 5;

    BuiltInTool(const char *name, const char *shortName, ZECore::TaskCategory category, int atOnce = ZECore::Need::all)
        : m_name(QLatin1String(name)), m_shortName(QLatin1String(shortName)), m_category(category), m_most(atOnce)
    {
    }

private:
    const QString m_name;
    const QString m_shortName;
    const ZECore::TaskCategory m_category;
    const int m_most;
};
