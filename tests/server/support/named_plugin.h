/*
 * Gives tests a plug-in whose long and short names are the same text and whose jobs end at once
 * with Finalize, whatever the run holds.
 */
#pragma once

#include "corekit/element/dawnlit_plugin.h"

// A plug-in that only has a name.
class NamedPlugin : public IDawnlitPlugin
{
public:
    explicit NamedPlugin(const QString &name) : m_name(name) {}
    QString getName() const override { return m_name; }
    QString getShortName() const override { return m_name; }

protected:
    ZECore::JobResult executeJobImpl(ZECore::JobRun &) override { return ZECore::JobResult::Finalize; }

private:
    const QString m_name;
};
