#include "server/transfer/received_mail.h"

#include "corekit/flow/flow.h"
#include "corekit/jobs/job_step.h"
#include "corekit/mail/mail_addresses.h"
#include "env/xml_key.h"
#include "env/xml_values.h"
#include "server/flows/hidden_fields.h"

#include <QFileInfo>

using namespace Qt::StringLiterals;
using namespace ZECore;

ReceivedMail::ReceivedMail(const FlowObject &element, const QString &login, ILogInterface &log)
    : m_element(element), m_login(login), m_log(log)
{
}

bool ReceivedMail::read(const QString &file, const QString &folder)
{
    if (!MimeParser::parseMailFile(file, folder, m_mail, m_parts, m_error))
        return false;
    for (const MailPart &part : std::as_const(m_parts))
        m_attachmentNames << part.name;
    m_sender = parseMailAddresses(m_mail.from).value(0).address;
    const QString wanted = m_element.getFieldAsString(XMLKey::INJECTMESSAGEASFILE);
    const bool wantsBody = wanted == XMLValues::ALWAYS || (wanted == XMLValues::IFNOATTACHMENTS && m_parts.isEmpty());
    return !wantsBody || addBody(QFileInfo(file).path());
}

bool ReceivedMail::addBody(const QString &folder)
{
    const auto text = MimeParser::saveText(m_mail, folder, m_error);
    if (text)
        m_parts.prepend(*text);
    return text.has_value();
}

bool ReceivedMail::becomeJobs(std::shared_ptr<LeaveOriginalsList> originals, const QString &key)
{
    if (m_parts.isEmpty()) // The element wants nothing of this message.
        return originals->addFile(key, QDateTime::currentDateTime(), 0);
    const FlowPtr flow = m_element.getFlow();
    const QString folder = m_element.getFieldAsString(internalFolderField);
    JobStep step(flow->getId(), flow->getFlowName());
    for (const MailPart &part : std::as_const(m_parts))
        fill(step.putNewJob(part.path, folder, part.name));
    step.takeOriginal(originals, key, QDateTime::currentDateTime(), 0);
    if (!step.commit(m_log)) {
        m_log.log({.type = LogType::Error,
                   .text = u"Can't rename file '%1' to '%4' in folder '%3'"_s,
                   .argument = m_parts.first().name,
                   .outfolder = folder,
                   .outfile = QFileInfo(step.tickets().first().getActiveFileName()).fileName()},
                  LogWeight::Decisive);
        return false;
    }
    for (const IJT &job : step.tickets()) {
        const QString name = QFileInfo(job.getActiveFileName()).fileName();
        m_log.log({.type = LogType::Info,
                   .text = u"File '%1' was renamed to '%4' in folder '%3'"_s,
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
    if (m_element.getFieldAsBool(XMLKey::ATTACHHIERARCHYINFO))
        ticket.setLocationPath(u'/' + JobName::fixupUnallowedSymbols(choice(XMLKey::BASEON)));
    if (m_element.getFieldAsBool(XMLKey::ATTACHEMAILINFO) && !m_sender.isEmpty())
        ticket.addEmailInfo({EmailInfo{.addresses = {m_sender}}});
    if (m_element.getFieldAsBool(XMLKey::EXTRAEMAILINFO))
        ticket.addEmailInfo(extraInfo(ticket));
    ticket.addOccurrence({.type = XMLKey::OCCURRENCEPRODUCED,
                          .module = m_log.moduleName(),
                          .flow = m_element.getFlow()->getFlowName(),
                          .element = m_element.getName(),
                          .elementId = m_element.getId(),
                          .origin = m_mail.from});
    const QByteArray data = MetadataManager::createEmailMetadata(m_mail).toXml();
    if (!MetadataManager::instance().createDataset(ticket, u"Email"_s, u"XML"_s, data))
        log_assert(u"Failed to attach dataset"_s, "ReceivedMail::fill");
}

QString ReceivedMail::choice(const QString &field) const
{
    const QString wanted = m_element.getFieldAsString(field);
    if (wanted == XMLKey::SENDERSEMAILADDRESS)
        return m_sender;
    return wanted == XMLKey::MESSAGESUBJECT ? m_mail.subject : m_login;
}

// For everybody, and by the part of the message that the element goes by; of an address also each of its halves.
QList<EmailInfo> ReceivedMail::extraInfo(const IJT &ticket) const
{
    const QString key = choice(XMLKey::BASEKEYON);
    QStringList keys{u"<all>"_s, key};
    if (key == m_sender && key.contains(u'@'))
        keys << key.section(u'@', 0, 0) << key.section(u'@', 1);
    QList<EmailInfo> found;
    for (const QString &each : std::as_const(keys))
        found += m_element.getEmailInfoFromMap(each, &ticket, &m_log);
    return found;
}
