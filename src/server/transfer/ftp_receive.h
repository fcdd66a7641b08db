#pragma once

#include "server/tools/built_in_tool.h"
#include "server/watch/ftp_watch_folder.h"

#include <functional>
#include <memory>

class OstrelSettings;

// Fetches what an FTP watch folder has announced: first it becomes a job of ours, then it goes from the server.
class FTPReceive : public BuiltInTool
{
public:
    using FindFolder = std::function<std::shared_ptr<ZECore::FtpWatchFolder>(const QString &flowId, const QString &elementId)>;
    FTPReceive(const OstrelSettings &, ZECore::SilentSites &, FindFolder);
    ZECore::Needs needs(const ZECore::FlowObject &element, const ZECore::IJT *) const override;
    std::optional<qint64> remoteSizeOf(const ZECore::IJT &) const override;
    bool readsJob(const ZECore::FlowObject &) const override { return false; }

protected:
    ZECore::JobResult executeJobImpl(ZECore::JobRun &) override;

private:
    const OstrelSettings &m_settings;
    ZECore::SilentSites &m_silentSites;
    const FindFolder m_findFolder;
};
