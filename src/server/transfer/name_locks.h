#pragma once

#include "corekit/base/lease.h"
#include "server/transfer/remote_names.h"
#include "server/watch/ftp_login.h"

#include <QString>

#include <optional>

// Keep other Nevaro servers from a name while a job gets it. They may find the same name free at the same moment, and FTP has no
// rename that refuses to replace. But a folder can be made only once: who has made "cover.pdf.part" may take "cover.pdf".
class NameLocks
{
public:
    // The client is logged in.
    NameLocks(ZECore::FtpManager &, const ZECore::FtpAccess &, RemoteNames &, ZECore::ILogInterface &);

    // Waits until no other server has the lock. The lease is empty for an account that can't make or remove folders, which has to
    // do without. Nothing is returned when the server does not answer.
    std::optional<ZECore::Lease> take(const QString &path);

private:
    void remove(const QString &lock);

    ZECore::FtpManager &m_server;
    RemoteNames &m_names;
    ZECore::ILogInterface &m_log;
    const QString m_account;
};
