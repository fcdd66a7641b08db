#include "server/remote_service/attachments.h"

#include "corekit/files/file_handler.h"
#include "corekit/log/log_interface.h"
#include "server/points/remote_point.h"
#include "server/settings/settings_values.h"

#include <QDir>

using namespace ZECore;
using namespace Qt::StringLiterals;

const char *dimeType(AttachmentKind kind)
{
    return kind == AttachmentKind::File ? "data/bin" : "streamer";
}

std::optional<AttachmentKind> attachmentKind(const char *type)
{
    for (const AttachmentKind kind : {AttachmentKind::File, AttachmentKind::Stream})
        if (qstrcmp(type, dimeType(kind)) == 0)
            return kind;
    return std::nullopt;
}

void reportTransfer(const QString &user, LogType type, const QString &text, const QString &argument)
{
    constexpr qsizetype longestArgument = 2000;
    LogMessage record{type, text, argument.left(longestArgument)};
    record.user = user;
    if (isWorthARecord(user, text))
        Logging::instance().log(record);
}

TransferFolder::TransferFolder(const SettingsValues &settings) : m_parent(settings.temp) {}

TransferFolder::~TransferFolder()
{
    if (!m_path.isEmpty() && !FileHandler::remove(m_path))
        log_debug(u"Can't remove temporary folder: "_s + m_path, "TransferFolder::~TransferFolder");
}

QString TransferFolder::filePath(const QString &name)
{
    if (m_path.isEmpty())
        m_path = FileHandler::createTempFolderForFile(u"downl"_s, m_parent);
    return m_path.isEmpty() ? QString() : m_path + u'/' + name;
}

QString TransferFolder::makeFolder(const QString &name)
{
    const QString path = filePath(name);
    return !path.isEmpty() && QDir().mkdir(path) ? path : QString();
}
