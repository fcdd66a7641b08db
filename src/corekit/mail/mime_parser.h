#pragma once

#include "corekit/jobs/metadata_manager.h"

#include <QList>
#include <QString>

namespace ZECore {

struct MailPart { QString path, name, contentType; };
struct MimeParser {  // header and text decoded; attachments go into the folder under safe, distinct names
    static bool parseMailFile(const QString &file, const QString &folder, EmailData &, QList<MailPart> &attachments, QString &error);
};

} // namespace ZECore
