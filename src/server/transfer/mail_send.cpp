#include "server/transfer/mail_send.h"

#include "corekit/element/held_job.h"
#include "corekit/files/archive.h"
#include "corekit/mail/mail_addresses.h"
#include "corekit/problems/alert_manager.h"
#include "env/xml_key.h"
#include "env/xml_values.h"
#include "platform/helper_process.h"
#include "server/settings/ostrel_settings.h"
#include "server/tools/job_needs.h"
#include "server/tools/move_failure.h"
#include "server/transfer/mail_text.h"
#include "server/transfer/sent_job.h"
#include "server/watch/silent_sites.h"

#include <QFileInfo>

using namespace Qt::StringLiterals;
using namespace ZECore;

namespace {

QString recipientsOf(const JobRun &run, const QString &ownList)
{
    QStringList lists{ownList.trimmed()};
    if (run.element().getFieldAsBool(XMLKey::INCLUDEATTACHEDADDRESSES))
        for (const EmailInfo &info : run.ticket().getEmailList())
            lists << info.addresses.join(u", "_s);
    lists.removeAll(QString());
    return lists.join(u", "_s);
}

// For the log and the summary. The element's lists may be parted by semicolons or lines.
QString addressesIn(const QString &list)
{
    QStringList addresses;
    for (const MailAddress &entry : parseMailAddresses(list))
        addresses << entry.address;
    return addresses.join(u", "_s);
}

bool attachesJob(const JobRun &run)
{
    return run.element().getFieldAsBool(XMLKey::ATTACHFILES);
}

// A file goes as it stands, a folder as an archive. The answer is what has become of packing it.
ArchiveResult attachJob(const JobRun &run, FileMailerSendParams &mail)
{
    const ArchiveResult notPacked{.isDone = true};
    if (!attachesJob(run))
        return notPacked;
    const QString name = jobNameInMail(run);
    if (!QFileInfo(run.jobPath()).isDir()) {
        mail.attachmentPaths << run.jobPath();
        mail.attachmentNames << name;
        return notPacked;
    }
    const QString archive = run.workFolder() + u"/attachment.zip"_s;
    const ArchiveResult packed = ZipHelper::compressItem(run.jobPath(), archive, {.innerName = name, .stop = run.stopToken()});
    if (packed) {
        mail.attachmentPaths << archive;
        mail.attachmentNames << name + u".zip"_s;
    } else if (!packed.lacksSpace && !run.stopToken().stop_requested()) {
        run.log().log(LogType::Error, u"Can't compress job folder '%1': internal library error"_s, run.jobPath(),
                      LogWeight::Decisive);
    }
    return packed;
}

// Empty when answers go to the address in the preferences.
QString ownReplyAddress(const JobRun &run)
{
    const QString reply = run.element().getFieldAsString(XMLKey::REPLYADDRESS, &run.ticket(), &run.log()).trimmed();
    return reply == XMLValues::DEFAULT ? QString() : reply;
}

// Mail servers refuse a sender whose address belongs to somebody else, such as the customer who is to be answered. So the
// element's own address is the sender's only where the preferences name none.
bool connectTo(const AlertSettings &account, const QString &ownReply, FileMailerManager &mailer)
{
    return mailer.connectToHost(account.smtpServer, account.smtpUser, account.smtpPassword,
                                account.replyAddress.isEmpty() ? ownReply : account.replyAddress, account.mailUserName,
                                account.smtpAuthentication, account.smtpPort, account.securePasswordVerification,
                                account.secureConnection);
}

enum class Sending { Done, Failed, LacksSpace };

// A failure is logged, unless the run was asked to stop or lacks space. To pack a folder takes long, so the server has to answer
// first.
Sending sendMail(const AlertSettings &account, SilentSites &silentSites, JobRun &run, FileMailerSendParams &mail)
{
    FileMailerManager mailer;
    bool isConnected = false;
    const std::stop_callback stopped(run.stopToken(), [&] { mailer.abort(); });
    mailer.setLogInterface(run.log().shared_from_this());
    const auto fail = [&](const char *text, const QString &reason) {
        if (mailer.isAborted())
            return Sending::Failed;
        if (!isConnected) // One that refuses a mail is not down.
            AlertManager::instance().setServerDown(account.smtpServer, AlertManager::Mail, run.flow().getId());
        run.log().log(LogType::Error, QLatin1String(text), reason, LogWeight::Decisive);
        return Sending::Failed;
    };
    constexpr auto cannotConnect = "Failed to connect to mail server; error message: %1";
    constexpr auto cannotSend = "Failed to send message; error message: %1";
    if (!silentSites.isWorthSending(run.ticket(), account.smtpServer, account.smtpPort))
        return fail(cannotSend, SilentSites::explanationForJobs.toString());
    run.log().log(LogType::Progress, u"Connecting to mail server %1..."_s, account.smtpServer);
    const bool isSilent = !silentSites.isWorthATry(account.smtpServer, account.smtpPort);
    if (isSilent && !leavesWhenItFails(run))
        return fail(cannotConnect, SilentSites::explanation.toString());
    if (isSilent)
        mailer.setLoginLimit(SilentSites::shortTry);
    const auto began = SilentSites::Clock::now();
    isConnected = connectTo(account, mail.replyTo, mailer);
    if (!mailer.isAborted())
        silentSites.noteTry(account.smtpServer, account.smtpPort, began, isConnected);
    if (!isConnected)
        return fail(cannotConnect, mailer.getLastError());
    AlertManager::instance().setServerUp(account.smtpServer, AlertManager::Mail);
    run.log().log(LogType::Info, u"Connected to mail server %1"_s, account.smtpServer);
    if (const ArchiveResult packed = attachJob(run, mail); !packed)
        return packed.lacksSpace ? Sending::LacksSpace : Sending::Failed;
    run.log().log(LogType::Progress, u"Started sending message to %1..."_s, addressesIn(mail.to));
    const auto sendingBegan = SilentSites::Clock::now();
    const bool isSent = mailer.send(mail);
    if (!mailer.isAborted())
        silentSites.noteSending(run.ticket(), account.smtpServer, account.smtpPort, sendingBegan,
                                isSent || !mailer.hasTimedOut());
    if (!isSent) {
        if (mailer.reached().size() > mail.reached.size())
            noteReached(run, mailer.reached());
        return fail(cannotSend, mailer.getLastError());
    }
    mailer.disconnectFromHost();
    return Sending::Done;
}

} // namespace

MailSend::MailSend(const OstrelSettings &settings, SilentSites &silentSites)
    : BuiltInTool("MailSend", "Mail send", TaskCategory::FileTransfer), m_settings(settings), m_silentSites(silentSites)
{
}

Needs MailSend::needs(const FlowObject &, const IJT *) const
{
    const auto settings = m_settings.values();
    return placesForMail(*settings, settings->mail.smtpServer);
}

JobResult MailSend::executeJobImpl(JobRun &run)
{
    if (const auto earlier = earlierSending(run))
        return finishSending(run, *earlier);
    run.log().log(LogType::Progress, u"Preparing for sending mail..."_s);
    const AlertSettings account = m_settings.values()->mail;
    SentTo sent{.kind = u"MailSend"_s,
                .server = account.smtpServer,
                .user = account.smtpUser,
                .port = uint(account.smtpPort),
                .started = QDateTime::currentDateTime()};
    const int lostAnswers = platform::lostAnswers();
    const auto subject = workOut(run, XMLKey::SUBJECT);
    const auto to = workOut(run, XMLKey::TOADDRESSES);
    const auto cc = workOut(run, XMLKey::CCADDRESSES);
    const auto bcc = workOut(run, XMLKey::BCCADDRESSES);
    if (!subject || !to || !cc || !bcc)
        return failSending(run);
    FileMailerSendParams mail{.id = sendingIdOf(run),
                              .subject = *subject,
                              .to = recipientsOf(run, *to),
                              .replyTo = ownReplyAddress(run),
                              .cc = cc->trimmed(),
                              .bcc = bcc->trimmed(),
                              .reached = reachedEarlier(run)};
    if (const auto held = holdWithoutAnswer(run, lostAnswers))
        return *held;
    if (parseMailAddresses(mail.to).isEmpty()) {
        run.log().log(LogType::Error, u"No destination email addresses for job '%1'"_s, run.jobPath(), LogWeight::Decisive);
        return JobResult::Discard;
    }
    if (const auto refusal = writeMailText(run, mail))
        return *refusal;
    // The text has asked for values, too.
    if (const auto held = holdWithoutAnswer(run, lostAnswers))
        return *held;
    if (const auto refusal = attachesJob(run) ? refuseIncompleteJob(run) : std::nullopt)
        return *refusal;
    const Sending sending = sendMail(account, m_silentSites, run, mail);
    if (sending == Sending::Done) {
        sent.target = addressesIn(mail.to + u", "_s + mail.cc);
        run.log().log(LogType::Info, u"Finished sending message to %1"_s, sent.target);
        run.log().log(LogType::Progress, u"Disconnecting from mail server %1..."_s, account.smtpServer);
        sent.finished = QDateTime::currentDateTime();
        return finishSending(run, sent);
    }
    if (!run.stopToken().stop_requested())
        return sending == Sending::LacksSpace ? holdForShortage(run) : failSending(run);
    run.log().log(LogType::Info, u"Mail send was aborted"_s);
    return JobResult::Suspend;
}
