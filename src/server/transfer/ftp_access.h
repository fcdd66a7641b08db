#pragma once

#include "corekit/base/capacity.h"
#include "corekit/flow/flow_object.h"
#include "server/watch/ftp_login.h"

#include <QString>

struct SettingsValues;

// What an FTP element says about its server, for one job when a ticket is given. The proxy is the server's own.
ZECore::FtpAccess ftpAccessOf(const ZECore::FlowObject &element, const SettingsValues &, ZECore::SilentSites &,
                              const ZECore::IJT * = nullptr, ZECore::ILogInterface * = nullptr);

// One of the connections that the element's server gets at once.
ZECore::Needs needsOfFtp(const ZECore::FlowObject &element, const ZECore::IJT *);

// Logs in for a job. A failure goes to the job's log, unless the client was aborted.
[[nodiscard]] bool logInForJob(ZECore::FtpManager &, const ZECore::FtpAccess &, ZECore::FtpDirection, ZECore::ILogInterface &);

// FTP commands can't hold control characters, and a folder from a Mac often has a file named "Icon" and a carriage return. Some
// servers separate folders by backslashes, so a customer's "..\x" would lead out of its folder.
QString plainRemoteName(QString name);

// The name in UTF-8, with one character per byte, as the FTP client takes it.
QString toRemoteName(const QString &name);
