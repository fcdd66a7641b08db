#pragma once

#include "corekit/base/runnable.h"
#include "corekit/base/timer_thread.h"
#include "corekit/jobs/leave_originals_list.h"
#include "server/transfer/mail_poll.h"
#include "server/watch/time_window.h"

#include <QHash>
#include <QString>

#include <memory>

class OstrelSettings;

namespace ZECore {
class SilentSites;
}

// Looks into the mailboxes of one element, on a thread of its own, and makes jobs of what has come. An entry in its list of
// originals means that the message was taken; where originals are to go, it is still to be removed from the server.
class MailReceive : public ZECore::Runnable
{
public:
    MailReceive(const QString &flowId, const QString &elementId, std::chrono::minutes interval, const OstrelSettings &,
                ZECore::SilentSites &, std::shared_ptr<ZECore::LeaveOriginalsList>, const ZECore::TimeWindow &);
    void start() override;
    void stop() override;
    bool hasStopped() const override;
    ZECore::RunnableType getType() const override { return ZECore::RunnableType::MailReceive; }
    QString elementId() const { return m_elementId; }
    void wakeNow();

private:
    void poll(std::stop_token);

    const QString m_flowId;
    const QString m_elementId;
    const std::chrono::milliseconds m_interval;
    const OstrelSettings &m_settings;
    ZECore::SilentSites &m_silentSites;
    const std::shared_ptr<ZECore::LeaveOriginalsList> m_originals;
    const ZECore::TimeWindow m_window;

    // See MailPoll. Only the timer's thread uses it.
    QHash<QString, UnreadableMail> m_unreadableMails;

    ZECore::TimerThread m_timer;
};
