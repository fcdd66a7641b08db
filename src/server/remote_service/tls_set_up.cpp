/*
 * Keeps the certificates for remote users' connections loaded, swaps in renewed ones while the
 * server runs, and reports trouble with them. load() has to come first, because it picks the
 * folder that the other methods read. accept() then compares the files' modification times at each
 * connection and loads them again when these have changed. check() and checkFiles() load the files
 * just to test them and leave the context in use alone.
 */
#include "server/remote_service/tls_set_up.h"

#include "corekit/log/log_interface.h"
#include "corekit/problems/alert_manager.h"
#include "corekit/problems/element_problems.h"
#include "server/remote_service/tls_keys.h"
#include "server/settings/ostrel_settings.h"

#include <QCoreApplication>
#include <QFileInfo>

#include <stdsoap2.h>

using namespace Qt::StringLiterals;
using namespace ZECore;

namespace {

constexpr int secondsBetweenReports = 3600;
constexpr int mostReportedAddresses = 1000;
constexpr int daysBeforeExpiry = 14;

// check() names the first entry as the server's certificate, so the order counts.
const QString tlsFiles[] = {u"/server.pem"_s, u"/cacert.pem"_s};

// Only what has to do with certificates: a port that is open to the network gets other odd calls all day.
QString certificateFault(soap *context)
{
    soap_set_fault(context);
    const char *reason = soap_fault_string(context);
    const QString text = QString::fromUtf8(reason ? reason : "");
    const bool isAboutCertificate = text.contains("certificate"_L1) || text.contains("unknown ca"_L1);
    // Keeps what follows the last "::", so "a::b::unknown ca" gives "unknown ca". A text without
    // "::" stays whole.
    return isAboutCertificate ? text.section(u"::"_s, -1).simplified() : QString();
}

const QString shownName = u"Secure communication"_s;

void tellAdministrator(const LogMessage &record)
{
    AlertManager::instance().addTrouble(shownName, record);
}

} // namespace

bool TlsSetUp::load()
{
    QString error;
    m_context = readFiles(error);
    if (!m_context)
        tellAdministrator({LogType::Error,
                           u"Failed to initialize SSL, so no client is served. Correct this and restart the server: %1"_s,
                           error});
    return m_context != nullptr;
}

std::unique_ptr<const TlsContext> TlsSetUp::readFiles(QString &error)
{
    const auto settings = m_settings.values();
    m_folder = QCoreApplication::applicationDirPath() + u"/ssl_server"_s;
    if (!QFileInfo::exists(m_folder))
        m_folder = settings->settings + u"/ssl_server"_s;
    if (!QFileInfo::exists(m_folder)) {
        if (!makeTlsKeys(m_folder)) {
            error = u"the keys in '%1' can't be created"_s.arg(m_folder);
            return nullptr;
        }
        Logging::instance().log(LogType::Info, u"Created the keys for secure communication in folder '%1'"_s, m_folder);
    }
    // The times are taken before the files are read. A file that changes during the loading then
    // differs from its noted time, and the next connection loads it again.
    m_loadedChanges = changesOfFiles();
    return TlsContext::load(m_folder, settings->sslKeyPassword, error);
}

QList<QDateTime> TlsSetUp::changesOfFiles() const
{
    QList<QDateTime> changes;
    // A missing file gives an invalid time. Invalid times equal each other, so a file that
    // disappears counts as one change and not as a new one at each connection.
    for (const QString &file : tlsFiles)
        changes << QFileInfo(m_folder + file).lastModified();
    return changes;
}

// Renewed files count from the next connection on. While they can't be used, those from before do.
std::shared_ptr<const TlsContext> TlsSetUp::presentContext()
{
    std::unique_lock lock(m_mutex);
    const QList<QDateTime> changes = changesOfFiles();
    // The new times are stored even if the loading below fails, so unusable files are tried once
    // per change and not at each connection.
    if (std::exchange(m_loadedChanges, changes) == changes)
        return m_context;
    QString error;
    const std::shared_ptr<const TlsContext> renewed = TlsContext::load(m_folder, m_settings.values()->sslKeyPassword, error);
    if (renewed)
        m_context = renewed;
    // The copy is taken under the lock, as another thread may replace m_context once it is
    // released. Logging and checkFiles(), which reads the files again, then hold up no other
    // connection.
    const auto present = m_context;
    lock.unlock();
    if (renewed)
        Logging::instance().log(LogType::Info, u"Renewed certificates are used from now on: '%1'"_s, m_folder);
    checkFiles();
    return present;
}

bool TlsSetUp::accept(soap *context)
{
    // The returned pointer lives until the handshake ends, so a renewal in another thread can't
    // destroy the context meanwhile. load() must have succeeded before, or there is no context to
    // call.
    if (presentContext()->accept(context))
        return true;
    const QString fault = certificateFault(context);
    const QString address = QString::fromLatin1(context->host).remove("::ffff:"_L1);
    // The fault is tested first because mayReport() enters the address in its table. Otherwise an
    // unrelated fault would use up the address's record for the hour.
    if (!fault.isEmpty() && mayReport(address))
        Logging::instance().log(LogType::Warning, u"A client was refused for its certificate: %1"_s, address + u": "_s + fault);
    return false;
}

// A client that tries again and again, and whoever wants to fill the log, get one record an hour.
bool TlsSetUp::mayReport(const QString &address)
{
    const std::lock_guard lock(m_mutex);
    const QDateTime now = QDateTime::currentDateTimeUtc();
    // Old entries go first, which makes room below the limit. Refused tries don't renew the time:
    // a client that calls every minute is reported at 0 and again at 3600 seconds.
    m_reported.removeIf([&](const auto &entry) { return entry.value().secsTo(now) >= secondsBetweenReports; });
    if (m_reported.contains(address) || m_reported.size() >= mostReportedAddresses)
        return false;
    m_reported.insert(address, now);
    return true;
}

void TlsSetUp::check() const
{
    // This must precede the report of a failed renewal, since checkFiles() begins by removing the
    // problems under the shared name.
    checkFiles();
    const Renewal renewal = renewOwnCertificate(m_folder, m_settings.values()->sslKeyPassword);
    const QString file = m_folder + tlsFiles[0];
    if (renewal == Renewal::Done)
        Logging::instance().log(LogType::Info,
                                u"Made a new certificate for the names and addresses that this machine has now: '%1'"_s, file);
    if (renewal == Renewal::Failed)
        tellAdministrator({LogType::Warning,
                           u"Remote users can't reach the server under all of its names and addresses, because its certificate "
                           "lacks some and can't be renewed: '%1'"_s,
                           file});
}

void TlsSetUp::checkFiles() const
{
    ElementProblems::instance().remove({}, shownName);
    QString error;
    if (!TlsContext::load(m_folder, m_settings.values()->sslKeyPassword, error))
        return tellAdministrator(
            {LogType::Error, u"Renewed certificates are not used, and after a restart no client is served: %1"_s, error});
    const QDateTime now = QDateTime::currentDateTime();
    for (const QString &file : tlsFiles) {
        const QDateTime end = firstExpiryIn(m_folder + file);
        // With 14 days, on 1 March an end on 10 March is reported and one on 20 March is skipped.
        // The loop stops at the first notice, so one call reports one file at most.
        if (!end.isValid() || end > now.addDays(daysBeforeExpiry))
            continue;
        const QString notice =
            end < now ? u"the certificate in '%1' has expired on %2"_s : u"the certificate in '%1' expires on %2"_s;
        return tellAdministrator({LogType::Warning, u"Remote users can only log in while the certificates are valid: %1"_s,
                                  notice.arg(m_folder + file, end.toString(u"yyyy-MM-dd hh:mm"_s))});
    }
}
