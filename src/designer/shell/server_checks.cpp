/*
 * Compares what the server was set to do with what it did, and tells the user where they differ.
 * The checks of the ports and the data folder work on settings that the caller passes in, while
 * the check of the databases asks the connection for the path itself. The results go to the user
 * in messages and not to the caller.
 */
#include "designer/shell/server_checks.h"

#include "corekit/base/sqlite_file.h"
#include "designer/canvas/backing_folders.h"
#include "designer/connection/ostrel_connection.h"
#include "designer/shell/preferences.h"
#include "designer/widgets/background.h"
#include "designer/widgets/designer_settings.h"
#include "designer/widgets/dialogs.h"
#include "env/env_manager.h"
#include "env/ports.h"
#include "env/xml_values.h"

using namespace Qt::StringLiterals;
using ZECore::EnvManager, ZECore::XMLValues;

namespace Pictora {

namespace {

// Empty when both can be read. Blocks.
QString databaseFault(const QString &path)
{
    // Both tables are looked for in the same file, so one open database serves both queries.
    ZECore::SqliteFile log;
    if (!log.open(path, ZECore::SqliteFile::Mode::ReadOnly) || !log.exec("SELECT id FROM logmessages LIMIT 1"))
        return ServerChecks::tr("Failed to connect to the logs database\nDatabase: %1\nConnection name: %2\nError message: %3")
            .arg(path, u"MessagePane1"_s, log.lastError());
    // Reached when the logs could be read, so a file that can't be opened is reported once and not
    // twice.
    if (!log.exec("SELECT 1 FROM folderstat LIMIT 1"))
        return ServerChecks::tr("Failed to connect to the statistics database") + u'\n' + path + u'\n' + log.lastError();
    return {};
}

} // namespace

ServerChecks::ServerChecks(OstrelConnection &connection) : m_connection(connection) {}

// While a new port only waits for the server's next start, the server's settings name it too.
void ServerChecks::checkPorts(const QString &serverSettings)
{
    const Preferences preferences(serverSettings);
    QStringList fallbacks;
    for (const QString &key : ZECore::ports::keys()) {
        const Preference *port = preferences.find(key);
        const quint16 wanted = EnvManager::port(key);
        const quint16 inForce = ZECore::ports::inForce(key);
        // With 9001 wanted here, and 9002 both in the server's settings and in force, the message
        // says "9002 instead of 9001". With 9001 wanted and in the settings but 9002 in force, the
        // new port still waits for a start and is passed over.
        if (!port || port->before.toUShort() != inForce || inForce == wanted)
            continue;
        GuiLib::writeDesignerSetting(key, inForce);
        fallbacks << tr("%1: %2 instead of %3").arg(port->definition.name).arg(inForce).arg(wanted);
    }
    if (!fallbacks.isEmpty())
        GuiLib::tell(
            tr("Port not changed"),
            tr("%1 does not use the port that was chosen here. It could not be opened, or another designer has changed it.")
                .arg(EnvManager::displayServerName()),
            fallbacks);
}

void ServerChecks::checkDataRoot(const QString &serverSettings)
{
    const Preferences preferences(serverSettings);
    const Preference *wanted = preferences.find(XMLValues::UP_AD_APPDATAROOT);
    const QString present = serverDataRoot();
    // Nothing is told while the present folder is unknown. The value in "before" is the one from
    // the server's settings, as nothing is edited here.
    if (wanted && !present.isEmpty() && wanted->before != present)
        GuiLib::tell(tr("Application data not moved"),
                     tr("%1 could not move its data to '%2'. They are still in '%3'. See the log messages for the reason.\n\n"
                        "Each start of %1 tries it again, until you choose another folder in the preferences.")
                         .arg(EnvManager::displayServerName(), wanted->before, present));
}

QFuture<void> ServerChecks::checkDatabases()
{
    const auto path = co_await m_connection.getDatabase();
    // No answer and no path both end the check silently, as there is no file to test.
    if (!path || path->isEmpty())
        co_return;
    // The queries block, so they run in the background while this coroutine waits.
    const auto fault = co_await GuiLib::inBackground(databaseFault, *path);
    if (fault && !fault->isEmpty())
        GuiLib::tell(tr("Database error"), *fault);
}

} // namespace Pictora
