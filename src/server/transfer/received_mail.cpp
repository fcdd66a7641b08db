#include "server/transfer/received_mail.h"

#include "corekit/flow/flow.h"
#include "corekit/jobs/job_step.h"
#include "corekit/mail/mail_addresses.h"

#include <QFileInfo>

using namespace ZECore;

ReceivedMail::ReceivedMail(const FlowObject &element, const QString &login, ILogInterface &log)
    : element_(element), login_(login), log_(log)
{
}

bool ReceivedMail::read(const QString &file, const QString &folder)
{
    if (!MimeParser::parseMailFile(file, folder, mail_, parts_, error_))
        return false;
    sender_ = parseMailAddresses(mail_.from).value(0).address;
    const QString wanted = element_.getFieldAsString(QStringLiteral("InjectMessageAsFile"));
    const bool wantsBody = wanted == u"Always" || (wanted == u"If no attachments" && parts_.isEmpty());
    return !wantsBody || addBody(QFileInfo(file).path());
}

bool ReceivedMail::addBody(const QString &folder)
{
    const auto text = MimeParser::saveText(mail_, folder, error_);
    if (text)
        parts_.prepend(*text);
    return text.has_value();
}

bool ReceivedMail::becomeJobs(std::shared_ptr<LeaveOriginalsList> originals, const QString &key)
{
    if (parts_.isEmpty()) // nothing in it is wanted
        return originals->addFile(key, QDateTime::currentDateTime(), 0);
    const FlowPtr flow = element_.getFlow();
    const QString folder = element_.getFieldAsString(QStringLiteral("InjectedPath"));
    JobStep step(flow->getId(), flow->getFlowName());
    for (const MailPart &part : std::as_const(parts_))
        fill(step.putNewJob(part.path, folder, part.name));
    step.takeOriginal(originals, key, QDateTime::currentDateTime(), 0);
    if (!step.commit(log_)) {
        log_.log({.type = LogType::Error,
                  .text = QStringLiteral("Can't rename file '%1' to '%4' in folder '%3'"),
                  .argument = parts_.first().name,
                  .outfolder = folder,
                  .outfile = QFileInfo(step.tickets().first().getActiveFileName()).fileName()},
                 LogWeight::Decisive);
        return false;
    }
    for (const IJT &job : step.tickets()) {
        const QString name = QFileInfo(job.getActiveFileName()).fileName();
        log_.log({.type = LogType::Info,
                  .text = QStringLiteral("File '%1' was renamed to '%4' in folder '%3'"),
                  .argument = JobName::fileNameWithoutPrefix(name),
                  .ticket = job.getJobId(),
                  .outfolder = folder,
                  .outfile = name});
        FileManager::instance().tellArrivals({job.getActiveFileName()});
    }
    return true;
}

void ReceivedMail::fill(IJT &ticket) const
{
    ticket.setState(IJTState::New);
    if (element_.getFieldAsBool(QStringLiteral("AttachHierarchyInfo")))
        ticket.setLocationPath(u'/' + JobName::fixupUnallowedSymbols(choice("BaseOn")));
    if (element_.getFieldAsBool(QStringLiteral("AttEmailInfo")) && !sender_.isEmpty())
        ticket.addEmailInfo({EmailInfo{.addresses = {sender_}}});
    if (element_.getFieldAsBool(QStringLiteral("ExtraEmailInfo")))
        ticket.addEmailInfo(extraInfo(ticket));
    ticket.addOccurrence({.type = QStringLiteral("Produced"),
                          .module = log_.moduleName(),
                          .flow = element_.getFlow()->getFlowName(),
                          .element = element_.getName(),
                          .elementId = element_.getId(),
                          .origin = mail_.from});
    const QByteArray data = MetadataManager::createEmailMetadata(mail_).toXml();
    if (!MetadataManager::instance().createDataset(ticket, QStringLiteral("Email"), QStringLiteral("XML"), data))
        log_assert(QStringLiteral("Failed to attach dataset"), "ReceivedMail::fill");
}

QString ReceivedMail::choice(const char *field) const
{
    const QString wanted = element_.getFieldAsString(QLatin1String(field));
    return wanted == u"Sender's email address" ? sender_ : wanted == u"Message subject" ? mail_.subject : login_;
}

// For everybody, and by the part of the message that the element goes by; of an address also each of its halves.
QList<EmailInfo> ReceivedMail::extraInfo(const IJT &ticket) const
{
    const QString key = choice("BaseKeyOn");
    QStringList keys{QStringLiteral("<all>"), key};
    if (key == sender_ && key.contains(u'@'))
        keys << key.section(u'@', 0, 0) << key.section(u'@', 1);
    QList<EmailInfo> found;
    for (const QString &each : std::as_const(keys))
        found += element_.getEmailInfoFromMap(each, &ticket, &log_);
    return found;
}
