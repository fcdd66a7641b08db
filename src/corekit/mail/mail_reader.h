#pragma once

#include "corekit/mail/mail_content.h"

#include <QString>

#include <optional>
#include <stop_token>

namespace ZECore {

struct MailProblem
{
    QString text;

    // The mail has crashed its reader, or taken all of its time. It may do so again.
    bool hasEndedReader = false;

    // The disk has no room for its files.
    bool lacksRoom = false;
};

// Takes a mail apart. Its files go into the folder, each under a safe name of its own. filereader/mail_parts.h tells what of a
// mail is its text and what is a file. Another process does it, with a limit on time and memory, so that no mail can end this
// one. A failure may leave files in the folder.
[[nodiscard]] std::optional<MailContent> readMail(const QString &file, const QString &folder, MailProblem &,
                                                  std::stop_token = {});

// Saves what the mail says as a file that has the subject for its name.
[[nodiscard]] std::optional<MailFile> saveMailText(const EmailData &, const QString &folder, QString &error);

} // namespace ZECore
