#include "server/transfer/received_mail.h"

#include "corekit/files/ignored_names.h"
#include "corekit/flow/flow.h"
#include "corekit/jobs/job_step.h"
#include "corekit/metadata/metadata_manager.h"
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

bool ReceivedMail::read(const QString &file, const QString &folder, std::stop_token stop)
{
    const std::optional<MailContent> mail = readMail(file, folder, m_problem, stop);
    if (!mail)
        return false;
    // They become jobs in one step, which can't be interrupted. Only somebody who means harm sends as many.
    constexpr int mostFiles = 1000;
    if (mail->files.size() > mostFiles) {
        m_problem = {u"The message '%1' has more than %2 attachments"_s.arg(mail->data.subject, QString::number(mostFiles))};
        return false;
    }
    m_mail = *mail;
    for (const MailFile &part : std::as_const(m_mail.files))
        m_attachmentNames << part.name;
    const QString wanted = m_element.getFieldAsString(XMLKey::INJECTMESSAGEASFILE);
    const bool wantsBody = wanted == XMLValues::ALWAYS || (wanted == XMLValues::IFNOATTACHMENTS && !m_mail.hasAttachment());
    return !wantsBody || addBody(QFileInfo(file).path());
}

bool ReceivedMail::addBody(const QString &folder)
{
    const auto text = saveMailText(m_mail.data, folder, m_problem.text);
    if (text)
        m_mail.files.prepend(*text);
    return text.has_value();
}

bool ReceivedMail::becomeJobs(std::shared_ptr<LeaveOriginalsList> originals, const QString &key)
{
    if (m_mail.files.isEmpty()) {
        m_log.log(LogType::Info, u"The message has no attachment, and the element takes no text. So it has become no job: %1"_s,
                  m_mail.data.from + u": "_s + m_mail.data.subject);
        if (originals->addFile(key, QDateTime::currentDateTime(), 0))
            return true;
        m_log.log(LogType::Error, u"Can't note that the message '%1' has been received"_s, m_mail.data.subject,
                  LogWeight::Decisive);
        return false;
    }
    const FlowPtr flow = m_element.getFlow();
    const QString folder = m_element.getFieldAsString(internalFolderField);
    JobStep step(flow->getId(), flow->getFlowName());
    for (const MailFile &part : std::as_const(m_mail.files)) {
        // Subjects may begin with dots, and a web shop without a name for its file calls it ".pdf". People would not see it in a
        // last folder.
        IJT &ticket = step.putNewJob(part.path, folder, visibleName(part.name));
        if (!attachEmailDataset(ticket)) {
            m_log.log(LogType::Error, u"Can't save the text of the message '%1'"_s, m_mail.data.subject, LogWeight::Decisive);
            return false;
        }
        fill(ticket, part.path);
    }
    step.takeOriginal(originals, key, QDateTime::currentDateTime(), 0);
    if (!step.commit(m_log)) {
        m_log.log({.type = LogType::Error,
                   .text = u"Can't rename file '%1' to '%4' in folder '%3'"_s,
                   .argument = m_mail.files.first().name,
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

void ReceivedMail::fill(IJT &ticket, const QString &file) const
{
    ticket.setState(IJTState::New);
    if (m_element.getFieldAsBool(XMLKey::ATTACHHIERARCHYINFO))
        ticket.setLocationPath(u'/' + visibleName(JobName::fixupUnallowedSymbols(choice(XMLKey::BASEON))));
    // A program that gets an answer may answer that, and so on without end.
    const bool mayBeAnswered = !m_mail.isAutomatic && !m_mail.senderAddress.isEmpty();
    if (m_element.getFieldAsBool(XMLKey::ATTACHEMAILINFO) && mayBeAnswered)
        ticket.addEmailInfo({EmailInfo{.addresses = {m_mail.senderAddress}}});
    if (m_element.getFieldAsBool(XMLKey::EXTRAEMAILINFO)) {
        IJT arriving = ticket; // The variables in the texts may ask for its file and for the message.
        arriving.setActiveFileName(file);
        ticket.addEmailInfo(extraInfo(arriving));
    }
    ticket.addOccurrence({.type = XMLKey::OCCURRENCEPRODUCED,
                          .module = m_log.moduleName(),
                          .flow = m_element.getFlow()->getFlowName(),
                          .element = m_element.getName(),
                          .elementId = m_element.getId(),
                          .origin = m_mail.data.from});
}

// A long text with a thousand attachments would otherwise fill the disk.
bool ReceivedMail::attachEmailDataset(IJT &ticket)
{
    if (m_dataset) {
        ticket.setDataset(*m_dataset);
        return true;
    }
    const QByteArray data = MetadataManager::createEmailMetadata(m_mail.data).toXml();
    if (!MetadataManager::instance().createDataset(ticket, u"Email"_s, u"XML"_s, data))
        return false;
    m_dataset = ticket.getDatasets().last();
    return true;
}

QString ReceivedMail::choice(const QString &field) const
{
    const QString wanted = m_element.getFieldAsString(field);
    if (wanted == XMLKey::SENDERSEMAILADDRESS)
        return m_mail.senderAddress;
    return wanted == XMLKey::MESSAGESUBJECT ? m_mail.data.subject : m_login;
}

// For everybody, and by the part of the message that the element goes by; of an address also each of its halves.
QList<EmailInfo> ReceivedMail::extraInfo(const IJT &ticket) const
{
    const QString key = choice(XMLKey::BASEKEYON);
    QStringList keys{u"<all>"_s, key};
    if (key == m_mail.senderAddress && key.contains(u'@'))
        keys << key.section(u'@', 0, 0) << key.section(u'@', 1);
    QList<EmailInfo> found;
    for (const QString &each : std::as_const(keys))
        found += m_element.getEmailInfoFromMap(each, &ticket, &m_log);
    return found;
}
