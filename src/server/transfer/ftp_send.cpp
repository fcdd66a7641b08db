#include "server/transfer/ftp_send.h"

#include "corekit/element/held_job.h"
#include "corekit/flow/path_field.h"
#include "corekit/ftp/ftp_connections.h"
#include "corekit/variables/variable_manager.h"
#include "env/xml_key.h"
#include "platform/helper_process.h"
#include "server/settings/ostrel_settings.h"
#include "server/transfer/ftp_access.h"
#include "server/transfer/ftp_upload.h"
#include "server/transfer/sent_job.h"

using namespace Qt::StringLiterals;
using namespace ZECore;

static constexpr std::chrono::seconds longestWaitForConnection(1);

static qsizetype slashesInFront(const QString &path)
{
    return std::ranges::find_if(path, [](QChar sign) { return sign != u'/'; }) - path.begin();
}

// One more slash at the beginning leads from the folder of the user to the root of the server. Some servers separate folders by
// backslashes.
static bool leadsOutOfDirectory(const FlowObjectField &field, const QString &directory)
{
    const QString path = QString::fromUtf8(directory.toLatin1()).replace(u'\\', u'/');
    const QString written = field.getValue();
    const bool isOneVariable = VariableManager::parseVariable(written).has_value();
    const bool isText = field.getSubType().endsWith("textwithvar"_L1);
    const bool startsElsewhere = isText && !isOneVariable && slashesInFront(path) > slashesInFront(written);
    const bool leadsUpwards = path.split(u'/').contains(".."_L1) && !written.contains(".."_L1);
    return leadsUpwards || startsElsewhere || leadsOutOfFolder(field, path);
}

FTPSend::FTPSend(const OstrelSettings &settings, SilentSites &silentSites)
    : BuiltInTool("FTPSend", "FTP send", TaskCategory::FileTransfer), m_settings(settings), m_silentSites(silentSites)
{
}

static bool isServerNamedByJob(const FlowObject &element)
{
    return element.getField(XMLKey::FTPSERVER).isDynamic();
}

// The dispatcher asks this. To look into the job for the server's name may take minutes, in which all flows would stand still. So
// such a job takes its connection itself, unless it has waited for one before.
Needs FTPSend::needs(const FlowObject &element, const IJT *ticket) const
{
    if (!isServerNamedByJob(element))
        return needsOfFtp(element, ticket);
    const std::lock_guard lock(m_mutex);
    const QString server = m_busyServers.value(ticket->getJobId());
    return server.isEmpty() ? Needs() : Needs{ftpConnectionTo(server)};
}

// While a run waits, it has one of the few places for transfers, which the jobs for other servers need. So it soon makes room.
bool FTPSend::takeConnection(JobRun &run, const QString &server)
{
    const QString jobId = run.ticket().getJobId();
    std::unique_lock lock(m_mutex);
    if (m_busyServers.take(jobId) == server) // The dispatcher has given it one.
        return true;
    lock.unlock();
    const auto until = Capacity::Clock::now() + longestWaitForConnection;
    if (Lease connection = Capacity::instance().waitFor({ftpConnectionTo(server)}, run.stopToken(), until)) {
        run.keep(std::move(connection));
        return true;
    }
    lock.lock();
    m_busyServers.insert(jobId, server);
    return false;
}

JobResult FTPSend::executeJobImpl(JobRun &run)
{
    if (const auto earlier = earlierSending(run))
        return finishSending(run, *earlier);
    run.log().log(LogType::Progress, u"Preparing for uploading file or folder to FTP server..."_s);
    const int lostAnswers = platform::lostAnswers();
    FtpAccess access = ftpAccessOf(run.element(), *m_settings.values(), m_silentSites, &run.ticket(), &run.log());
    access.triesSilentSite = leavesWhenItFails(run);
    if (hasFailedExpression(run, XMLKey::FTPDIRECTORY, access.directory))
        return failSending(run);
    // The directory would lack the customer's name, for example.
    if (const auto held = holdWithoutAnswer(run, lostAnswers))
        return *held;
    // Without a user name, the job would go to the account for guests, where everybody may see it; without a directory, to the
    // login folder.
    if (access.server.isEmpty() || access.login.isEmpty() || access.directory.isEmpty()) {
        run.log().log(LogType::Error, u"The address, the user name or the directory for the FTP server is empty for this job"_s,
                      LogWeight::Decisive);
        return failSending(run);
    }
    if (leadsOutOfDirectory(run.element().getField(XMLKey::FTPDIRECTORY), access.directory))
        return refuseJob(run, u"its values lead out of the FTP directory: '%1'"_s.arg(readableRemotePath(access.directory)));
    if (const auto refusal = refuseIncompleteJob(run))
        return *refusal;
    if (isServerNamedByJob(run.element()) && !takeConnection(run, access.server))
        return JobResult::Suspend;
    SentTo sent{.kind = u"FtpSend"_s,
                .server = access.server,
                .user = access.login,
                .port = uint(access.port),
                .started = QDateTime::currentDateTime()};
    FtpUpload upload(run, access, m_names);
    if (upload.send()) {
        sent.target = readableRemotePath(upload.remotePath());
        sent.finished = QDateTime::currentDateTime();
        return finishSending(run, sent);
    }
    if (upload.isNameBusy())
        return JobResult::Suspend;
    if (!run.stopToken().stop_requested())
        return failSending(run);
    run.log().log(LogType::Info, u"FTP send was aborted"_s);
    return JobResult::Suspend;
}
