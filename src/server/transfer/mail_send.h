#pragma once

#include "server/tools/built_in_tool.h"

class OstrelSettings;

// Sends one mail for each job, with or without the job attached.
class MailSend : public BuiltInTool
{
public:
    explicit MailSend(const OstrelSettings &);

protected:
    ZECore::JobResult executeJobImpl(ZECore::JobRun &) override;

private:
    const OstrelSettings &m_settings;
};
