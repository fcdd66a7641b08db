#pragma once

#include "corekit/base/lease.h"
#include "corekit/flow/flow_object.h"
#include "server/watch/ftp_watch_folder.h"

#include <QString>

struct SettingsValues;

// What an FTP element says about its server, for one job when a ticket is given. The proxy is the server's own.
ZECore::FtpAccess ftpAccessOf(const ZECore::FlowObject &element, const SettingsValues &, const ZECore::IJT * = nullptr,
                              ZECore::ILogInterface * = nullptr);

// One of the connections that the element's server admits at once. False: none is free.
ZECore::Lease acquireFtpServer(const QString &flowId, const QString &elementId, const ZECore::IJT *);

// False: why is logged, unless the client was aborted.
[[nodiscard]] bool logInToFtp(ZECore::FtpManager &, const ZECore::FtpAccess &, ZECore::ILogInterface &);

QString toRemoteName(const QString &name);       // on servers names are UTF-8; our client takes them byte by byte
QString readableRemotePath(const QString &path); // for people
