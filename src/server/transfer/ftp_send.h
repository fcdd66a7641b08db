#pragma once

#include "server/tools/built_in_tool.h"
#include "server/transfer/remote_names.h"

class OstrelSettings;

namespace ZECore {
class SilentSites;
}

// Sends each job, a file or a folder, to a folder on an FTP server.
class FTPSend : public BuiltInTool
{
public:
    FTPSend(const OstrelSettings &, ZECore::SilentSites &);
    ZECore::Needs needs(const ZECore::FlowObject &element, const ZECore::IJT *) const override;

protected:
    ZECore::JobResult executeJobImpl(ZECore::JobRun &) override;

private:
    const OstrelSettings &m_settings;
    ZECore::SilentSites &m_silentSites;
    RemoteNames m_names;
};
