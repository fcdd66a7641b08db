#pragma once

#include "corekit/metadata/metadata_manager.h"

#include <QList>
#include <QString>

#include <optional>

namespace ZECore {

struct MailPart
{
    QString path;

    // As the sender gave it. The path has it as a file can have it.
    QString name;

    QString contentType;
};

// Takes a mail apart. Header and text come decoded; a mail that has only HTML gives its text. All that is no text, or has a file
// name, is an attachment, also pictures in the text, and goes into the folder under a safe name of its own.
struct MimeParser
{
    // A failure leaves no attachment behind.
    [[nodiscard]] static bool parseMailFile(const QString &file, const QString &folder, EmailData &, QList<MailPart> &attachments,
                                            QString &error);

    // What the mail says, as a file that has the subject for its name.
    [[nodiscard]] static std::optional<MailPart> saveText(const EmailData &, const QString &folder, QString &error);
};

} // namespace ZECore
