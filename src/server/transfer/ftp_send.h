#pragma once

#include "server/tools/built_in_tool.h"
#include "server/transfer/remote_names.h"

#include <QHash>

#include <mutex>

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
    // For a job that names its server. False when it has to wait in line.
    bool takeConnection(ZECore::JobRun &, const QString &server);

    const OstrelSettings &m_settings;
    ZECore::SilentSites &m_silentSites;
    RemoteNames m_names;

    mutable std::mutex m_mutex;

    // Those for which such jobs wait, by the ids of the jobs.
    QHash<QString, QString> m_busyServers;
};
