#pragma once

#include "corekit/flow/flow_object.h"
#include "corekit/jobs/leave_originals_list.h"
#include "corekit/log/log_interface.h"
#include "corekit/mail/mail_reader.h"
#include "corekit/tickets/ijt.h"

#include <QString>

#include <memory>
#include <optional>
#include <stop_token>

// A message on this side, and the jobs that its element makes of it.
class ReceivedMail
{
public:
    ReceivedMail(const ZECore::FlowObject &element, const QString &login, ZECore::ILogInterface &);

    // Takes the message apart and stores its files in the folder.
    [[nodiscard]] bool read(const QString &file, const QString &folder, std::stop_token);

    // Why it could not be read.
    const ZECore::MailProblem &problem() const { return m_problem; }

    QString subject() const { return m_mail.data.subject; }
    QStringList attachmentNames() const { return m_attachmentNames; }

    // Creates all jobs and the entry in the list of originals in one step, or nothing. Why it has failed is logged.
    [[nodiscard]] bool becomeJobs(std::shared_ptr<ZECore::LeaveOriginalsList>, const QString &key);

private:
    bool addBody(const QString &folder);

    // The file is the one that becomes this job.
    void fill(ZECore::IJT &, const QString &file) const;

    [[nodiscard]] bool attachEmailDataset(ZECore::IJT &);

    // The part of the message that this field of the element selects.
    QString choice(const QString &field) const;

    QList<ZECore::EmailInfo> extraInfo(const ZECore::IJT &) const;

    const ZECore::FlowObject m_element;
    const QString m_login;
    ZECore::ILogInterface &m_log;
    ZECore::MailContent m_mail;
    ZECore::MailProblem m_problem;
    QStringList m_attachmentNames;

    // The dataset that all jobs of the message share.
    std::optional<ZECore::DatasetEntry> m_dataset;
};
