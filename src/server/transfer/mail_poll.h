#pragma once

#include "corekit/flow/flow_object.h"
#include "corekit/jobs/leave_originals_list.h"
#include "corekit/log/log_interface.h"
#include "corekit/mail/mail_protocol_manager.h"

#include <QByteArray>
#include <QHash>
#include <QSet>
#include <QString>

#include <memory>
#include <stop_token>

struct SettingsValues;

namespace ZECore {
class SilentSites;
}

struct UnreadableMail
{
    // How often it has ended its reader.
    int readings = 0;

    QString title;

    // What the log has last told about it.
    QString told;

    // It has at least this size, whatever the server tells.
    qint64 size = 0;
};

// One poll of all mailboxes of an element. Each message first becomes jobs, then is removed from the server, and last from the
// list of originals. So after a kill at any point, nothing is lost and nothing is taken twice.
class MailPoll
{
public:
    // `unreadable` keeps what is wrong with messages, by their keys, and with accounts, by their logins. One that has ended its
    // reader a few times is not read by later polls, because that can take minutes each time.
    MailPoll(const ZECore::FlowObject &element, const SettingsValues &, ZECore::SilentSites &,
             std::shared_ptr<ZECore::LeaveOriginalsList>, QHash<QString, UnreadableMail> &unreadable, ZECore::ILogInterface &,
             std::stop_token);
    void run();

private:
    // What a poll has seen in one mailbox.
    struct Mailbox
    {
        const QString login;
        QSet<QString> messages;
        QStringList removed;
        bool isComplete = false;
    };

    void pollAccount(const QString &account);
    bool connect(const ZECore::MailboxLogin &);
    void noteOutage(const ZECore::MailboxLogin &, const QString &reason);
    bool receiveMessages(const ZECore::MailboxLogin &);
    bool take(int message, const QString &key, const Mailbox &);
    bool takeFetched(const QString &file, const QString &parts, const QString &key, const QString &letter, const Mailbox &);
    bool hasGotAnotherId(const QString &content, const Mailbox &) const;
    bool hasRoomFor(qint64 size, const QString &key);
    void logOut(const ZECore::MailboxLogin &, const Mailbox &);
    bool isOfAccount(const QString &key, const QString &login) const;
    void fail(const QString &key, const QString &text, const QString &reason = {});
    void showFailure(const ZECore::LogMessage &);

    const ZECore::FlowObject m_element;
    const SettingsValues &m_settings;
    ZECore::SilentSites &m_silentSites;
    const std::shared_ptr<ZECore::LeaveOriginalsList> m_originals;
    QHash<QString, UnreadableMail> &m_unreadable;
    ZECore::ILogInterface &m_log;
    const std::stop_token m_stop;
    const bool m_leavesOriginals;
    const std::unique_ptr<ZECore::MailProtocolManager> m_server;

    // The messages that could not be fetched in this poll.
    QSet<QString> m_passedOver;

    bool m_hasFailed = false;
};
