#include "server/transfer/ftp_access.h"

#include "corekit/flow/flow.h"
#include "corekit/flow/flow_manager.h"
#include "corekit/problems/alert_manager.h"
#include "corekit/text/encode.h"
#include "server/settings/settings_values.h"

using namespace ZECore;

FtpAccess ftpAccessOf(const FlowObject &element, const SettingsValues &settings, const IJT *ticket, ILogInterface *log)
{
    return {.server = element.getFieldAsString(QStringLiteral("FTPServer"), ticket, log).trimmed(),
            .login = element.getFieldAsString(QStringLiteral("FTPLogin"), ticket, log),
            .password = element.getFieldAsString(QStringLiteral("FTPPassword"), ticket), // no log hears of it
            .directory = element.getFieldAsString(QStringLiteral("FTPDirectory"), ticket, log),
            .port = quint16(element.getFieldAsInt(QStringLiteral("FTPPort"), ticket, log)),
            .passive = element.getFieldAsBool(QStringLiteral("FTPPassive"), ticket, log),
            .binary = element.getFieldAsBool(QStringLiteral("FTPTransferMode"), ticket, log),
            .proxyHost = settings.proxyHost,
            .proxyType = settings.proxyType,
            .proxyUser = settings.proxyUser,
            .proxyPassword = settings.proxyPassword,
            .proxyPort = settings.proxyPort};
}

Lease acquireFtpServer(const QString &flowId, const QString &elementId, const IJT *ticket)
{
    const FlowPtr flow = IFlowManager::instance()->getFlow(flowId);
    const QString server =
        flow ? flow->getFlowObject(elementId).getFieldAsString(QStringLiteral("FTPServer"), ticket) : QString();
    return server.isEmpty() ? Lease([] {}) : FtpServersAcquisition::instance().acquire(server); // without one the job tells why
}

bool logInToFtp(FtpManager &server, const FtpAccess &access, ILogInterface &log)
{
    const auto fail = [&](const char *text) {
        if (!server.isAborted())
            log.log(LogType::Error, QLatin1String(text), server.getLastError(), LogWeight::Decisive);
        return false;
    };
    const auto failToReach = [&](const char *text) {
        if (!server.isAborted())
            AlertManager::instance().setServerDown(access.server, AlertManager::Ftp);
        return fail(text);
    };
    server.setBinary(access.binary);
    server.setPassive(access.passive);
    if (!server.setProxySettings(access.proxyHost, access.proxyType, access.proxyUser, access.proxyPassword, access.proxyPort))
        return fail("Can't set FTP proxy settings; error message: %1");
    log.log(LogType::Progress, QStringLiteral("Connecting to FTP server %1..."), access.server);
    if (!server.connectToHost(access.server, access.port))
        return failToReach("Can't connect to the FTP server; error message: %1");
    if (!server.login(access.login, access.password))
        return failToReach("Can't login to the FTP server; error message: %1");
    AlertManager::instance().setServerUp(access.server, AlertManager::Ftp);
    return true;
}

QString toRemoteName(const QString &name)
{
    return QString::fromLatin1(name.toUtf8());
}

QString readableRemotePath(const QString &path)
{
    return Helmfern::Encode::decode((path.startsWith(u"//") ? path.mid(1) : path).toLatin1());
}
