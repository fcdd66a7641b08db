#pragma once

#include "server/tools/built_in_tool.h"

class OstrelSettings;

namespace ZECore {
class SilentSites;
}

// Sends one mail for each job, with or without the job attached.
class MailSend : public BuiltInTool
{
public:
    MailSend(const OstrelSettings &, ZECore::SilentSites &);
    ZECore::Needs needs(const ZECore::FlowObject &, const ZECore::IJT *) const override;

protected:
    ZECore::JobResult executeJobImpl(ZECore::JobRun &) override;

private:
    const OstrelSettings &m_settings;
    ZECore::SilentSites &m_silentSites;
};
