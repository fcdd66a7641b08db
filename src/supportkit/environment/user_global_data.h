#pragma once

#include "corekit/base/lease.h"

#include <QMap>
#include <QSet>
#include <QString>

#include <condition_variable>
#include <memory>
#include <mutex>
#include <stop_token>

// Texts that all scripts of the server share, by scope and tag. Any thread.
class UserGlobalData
{
public:
    // An unreadable file is set aside, not overwritten.
    explicit UserGlobalData(const QString &path);

    QString value(const QString &scope, const QString &tag) const;

    // All scripts see the new value at once. An empty one removes the entry.
    void setValue(const QString &scope, const QString &tag, const QString &value);

    // Returns when all changes so far are on disk; calls that end at the same time share one write. False when that can't be
    // done.
    [[nodiscard]] bool save();

    // Waits for the scope. The lease is empty when a stop was requested first.
    ZECore::Lease lock(const QString &scope, std::stop_token stop);

private:
    // Shared with the leases, which may outlive this object.
    struct Locks
    {
        std::mutex mutex;
        std::condition_variable_any freed;
        QSet<QString> scopes;
    };
    using Key = std::pair<QString, QString>;

    void read();
    bool write(const QMap<Key, QString> &values) const;

    const QString m_path;

    // Guards the two members below it.
    mutable std::mutex m_mutex;
    QMap<Key, QString> m_values;
    quint64 m_changes = 0;

    // Held while the file is written.
    std::mutex m_saving;
    quint64 m_savedChanges = 0;

    const std::shared_ptr<Locks> m_locks = std::make_shared<Locks>();
};
