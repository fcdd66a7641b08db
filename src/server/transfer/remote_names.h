#pragma once

#include "corekit/base/lease.h"

#include <QSet>
#include <QString>

#include <condition_variable>
#include <mutex>
#include <stop_token>

// Places on servers that are being written now. Who wants to write the same one waits: two jobs of one name would become one
// file. Any thread.
class RemoteNames
{
public:
    // Waits until the place is free. The lease is empty when a stop request came first.
    ZECore::Lease take(const QString &place, std::stop_token);

private:
    std::mutex m_mutex;
    std::condition_variable_any m_changed;
    QSet<QString> m_taken;
};
