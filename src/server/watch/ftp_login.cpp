#include "server/watch/ftp_login.h"

#include "corekit/problems/alert_manager.h"
#include "corekit/text/encode.h"
#include "server/watch/silent_sites.h"

using namespace Qt::StringLiterals;

namespace ZECore {

static const QString cannotReachFtpText = u"Can't connect to the FTP server; error message: %1"_s;

std::optional<LogMessage> logInToFtp(FtpManager &server, const FtpAccess &access, FtpDirection direction)
{
    const auto failure = [&](const QString &text) { return LogMessage{LogType::Error, text, server.getLastError()}; };
    const bool isSilent = access.silentSites && !access.silentSites->isWorthATry(access.server, access.port);
    if (isSilent && !access.triesSilentSite)
        return LogMessage{LogType::Error, cannotReachFtpText, SilentSites::explanation.toString()};
    server.setBinary(access.binary);
    server.setPassive(access.passive);
    const QByteArray directory = access.directory.toLatin1();
    server.askForUtf8(direction == FtpDirection::Send && QString::fromUtf8(directory).toUtf8() == directory);
    if (!server.setProxySettings(access.proxyHost, access.proxyType, access.proxyUser, access.proxyPassword, access.proxyPort)) {
        return failure(direction == FtpDirection::Send ? u"Can't set FTP proxy settings; error message: %1"_s
                                                       : u"Can't set proxy FTP settings; error message: %1"_s);
    }
    server.setHost(access.server, access.port);
    const auto began = SilentSites::Clock::now();
    const bool isIn = server.login(access.login, access.password, isSilent ? std::optional(SilentSites::shortTry) : std::nullopt);
    if (access.silentSites && !server.isAborted())
        access.silentSites->noteTry(access.server, access.port, began, isIn);
    // Each login has outages of its own.
    const QString account = u"%1 (%2)"_s.arg(access.server, access.login);
    if (isIn) {
        AlertManager::instance().setServerUp(account, AlertManager::Ftp);
        return std::nullopt;
    }
    if (!server.isAborted())
        AlertManager::instance().setServerDown(account, AlertManager::Ftp, access.flowId);
    return failure(server.hasAnswered() ? u"Can't login to the FTP server; error message: %1"_s : cannotReachFtpText);
}

// A customer's program may write its names in another encoding than the folder that we have made for him.
QString readableRemotePath(const QString &path)
{
    QStringList names = (path.startsWith(u"//") ? path.mid(1) : path).split(u'/');
    for (QString &name : names)
        name = Helmfern::Encode::decodeName(name.toLatin1());
    return names.join(u'/');
}

} // namespace ZECore
