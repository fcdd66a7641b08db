#include "corekit/mail/mail_protocol_manager.h"

#include "corekit/files/disk_room.h"
#include "corekit/mail/mailboxes.h"
#include "env/xml_values.h"

namespace ZECore {

std::unique_ptr<MailProtocolManager> MailProtocolManager::create(const QString &serverType)
{
    if (serverType == XMLValues::POP3)
        return std::make_unique<PopMailbox>();
    if (serverType == XMLValues::IMAP4)
        return std::make_unique<ImapMailbox>();
    return nullptr;
}

// A server may refuse each message with as many words as fill the disk with the log.
bool MailProtocolManager::fail(const QString &reason)
{
    constexpr int longestReason = 500;
    m_error = reason.left(longestReason);
    return false;
}

bool MailProtocolManager::discard(FetchedFile &file)
{
    m_sizeWithoutRoom = file.hasLackedRoom() ? file.size() + 1 : 0;
    file.remove();
    return false;
}

} // namespace ZECore
