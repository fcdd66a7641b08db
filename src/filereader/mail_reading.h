#pragma once

#include "corekit/mail/mail_content.h"

#include <QString>

// Takes the mail apart and writes its files into the folder, each under a safe name of its own. When that fails, it returns the
// reason, and the folder may hold some of them. A mail with more files than the folder has room for brings none.
[[nodiscard]] QString takeMailApart(const QString &path, const QString &folder, qint64 mostFiles, ZECore::MailContent &mail);
