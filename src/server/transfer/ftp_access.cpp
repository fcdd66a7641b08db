/*
 * Turns the fields of an FTP element into what the FTP client needs, and logs in with it. Names
 * for the client hold one character per UTF-8 byte; toRemoteName() makes them, and the folder of
 * an element goes through it unless it has that form already.
 */
#include "server/transfer/ftp_access.h"

#include "corekit/flow/flow.h"
#include "corekit/ftp/ftp_connections.h"
#include "corekit/log/silent_log.h"
#include "env/xml_key.h"
#include "server/settings/settings_values.h"

using namespace Qt::StringLiterals;
using namespace ZECore;

// The designer stores a folder that was picked or typed as the bytes that the server knows. Any other value is text, above all
// one that comes from variables.
static QString remoteDirectoryOf(const FlowObject &element, const IJT *ticket, ILogInterface *log)
{
    const FlowObjectField field = element.getField(XMLKey::FTPDIRECTORY);
    const QString value = element.getFieldAsString(field.getName(), ticket, log);
    const QByteArray bytes = value.toLatin1();
    // Text beyond Latin-1 doesn't survive the way to bytes and back, so it can't be such a name.
    const bool canBeBytes = !field.isDynamic() && QString::fromLatin1(bytes) == value;
    // A typed "ü" is the single byte FC, which is no UTF-8, so it is converted. Its stored form C3
    // BC is valid and stays.
    const bool isUtf8 = QString::fromUtf8(bytes).toUtf8() == bytes;
    return canBeBytes && (isUtf8 || field.getSubType() == "choosedir"_L1) ? value : toRemoteName(value);
}

FtpAccess ftpAccessOf(const FlowObject &element, const SettingsValues &settings, SilentSites &silentSites, const IJT *ticket,
                      ILogInterface *log)
{
    // Keeps messages about the password field out of the job's log.
    SilentLog silent;
    // The result points to silentSites, which must outlive it.
    return {.server = element.getFieldAsString(XMLKey::FTPSERVER, ticket, log).trimmed(),
            .login = element.getFieldAsString(XMLKey::FTPLOGIN, ticket, log),
            .password = element.getFieldAsString(XMLKey::FTPPASSWORD, ticket, &silent),
            .directory = remoteDirectoryOf(element, ticket, log),
            .port = element.getFieldAsInt(XMLKey::FTPPORT, ticket, log),
            .passive = element.getFieldAsBool(XMLKey::FTPPASSIVE, ticket, log),
            .binary = element.getFieldAsBool(XMLKey::FTPTRANSFERMODE, ticket, log),
            .proxyHost = settings.proxyHost,
            .proxyType = settings.proxyType,
            .proxyUser = settings.proxyUser,
            .proxyPassword = settings.proxyPassword,
            .proxyPort = settings.proxyPort,
            .silentSites = &silentSites,
            .flowId = element.getFlow()->getId()};
}

Needs needsOfFtp(const FlowObject &element, const IJT *ticket)
{
    const QString server = element.getFieldAsString(XMLKey::FTPSERVER, ticket);
    // Without a server there is no connection to wait for.
    return server.isEmpty() ? Needs() : Needs{ftpConnectionTo(server)};
}

bool logInForJob(FtpManager &server, const FtpAccess &access, FtpDirection direction, ILogInterface &log)
{
    log.log(LogType::Progress, u"Connecting to FTP server %1..."_s, access.server);
    const auto failure = logInToFtp(server, access, direction);
    // An abort makes the login fail too, but is no fault of the server.
    if (failure && !server.isAborted())
        log.log(*failure, LogWeight::Decisive);
    return !failure;
}

QString plainRemoteName(QString name)
{
    // "..\x" becomes ".._x", a plain name.
    for (QChar &character : name) {
        if (character < u' ' || character == u'\\')
            character = u'_';
    }
    return name;
}

QString toRemoteName(const QString &name)
{
    // "ü" becomes the two characters with the codes C3 and BC.
    return QString::fromLatin1(name.toUtf8());
}
