/*
 * Probes places on which a start depends and returns the first that exists but fails its probe, or
 * an empty string. The three searches share no state and need no order. Each asks OstrelSettings
 * for the settings folder and takes its parent as the root of the other folders.
 */
#include "server/settings/unreadable_settings.h"

#include "corekit/files/file_handler.h"
#include "corekit/files/folder_listing.h"
#include "corekit/jobs/ticket_store.h"
#include "env/env_manager.h"
#include "platform/settings_store.h"
#include "server/settings/ostrel_settings.h"

#include <QFile>
#include <QFileInfo>
#include <QSettings>

#include <fcntl.h>
#include <unistd.h>

using namespace Qt::StringLiterals;

using platform::SettingsScope;
using ZECore::EnvManager;

// Only ENOENT counts as missing. Behind a folder that may not be searched, access fails with
// EACCES, so the path counts as present and the caller's own probe fails on it.
static bool isMissing(const QString &path)
{
    return ::access(QFile::encodeName(path), F_OK) != 0 && errno == ENOENT;
}

QString findUnreadableSettings()
{
    QStringList files;
    for (const SettingsScope scope : {SettingsScope::Machine, SettingsScope::User})
        files << platform::openSettings(scope, EnvManager::serverId())->fileName();
    // For a settings folder /a/settings, path() gives /a, so the last file is
    // /a/tickets/mounts.list.
    if (const QString folder = OstrelSettings::findFolder(); !folder.isEmpty())
        files << folder + u"/settingsNew.xml"_s << folder + u"/CountSettings.xml"_s << folder + u"/UserGlobalData.xml"_s
              << QFileInfo(folder).path() + u"/tickets/mounts.list"_s;
    for (const QString &file : std::as_const(files)) {
        if (!isMissing(file) && !ZECore::FileHandler::readFile(file))
            return file;
    }
    return {};
}

QString findUnreadableFolder()
{
    const QString settings = OstrelSettings::findFolder();
    if (settings.isEmpty())
        return {};
    const QString flows = QFileInfo(settings).path() + u"/flows"_s;
    if (!isMissing(flows) && !ZECore::listFolder(ZECore::diskPath(flows)))
        return flows;
    const QString tickets = QFileInfo(settings).path() + u"/tickets"_s;
    return isMissing(tickets) ? QString() : ZECore::TicketStore::findUnreadableFolder(tickets);
}

QString findUnwritablePlace()
{
    const QString settings = OstrelSettings::findFolder();
    if (settings.isEmpty())
        return {};
    const QString root = QFileInfo(settings).path();
    const QString logs = root + u"/logs"_s;
    // Only our own files: root may have put a copy beside them.
    QStringList places{settings, logs, root + u"/tickets"_s, root + u"/datasets"_s, settings + u"/CountSettings.xml"_s};
    // In WAL mode SQLite writes these two companions as well; while they don't exist, the loop
    // below skips them.
    for (const QString &database :
         {settings + u"/users.db"_s, settings + u"/jobs.db"_s, settings + u"/delivered jobs.db"_s, logs + u"/logmessages.db"_s})
        places << database << database + u"-wal"_s << database + u"-shm"_s;
    for (const QString &place : std::as_const(places)) {
        // AT_EACCESS checks the effective user, whose rights count when a file is opened, not the
        // real one.
        if (!isMissing(place) && ::faccessat(AT_FDCWD, QFile::encodeName(place), W_OK, AT_EACCESS) != 0)
            return place;
    }
    return {};
}
