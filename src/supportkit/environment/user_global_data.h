#pragma once

#include "corekit/base/lease.h"

#include <QMap>
#include <QSet>
#include <QString>

#include <condition_variable>
#include <memory>
#include <mutex>
#include <stop_token>

// Texts that all scripts of the server share, by scope and tag; each change is on disk when it returns. Any thread.
class UserGlobalData
{
public:
    // An unreadable file is set aside, not overwritten.
    explicit UserGlobalData(const QString &path);

    QString value(const QString &scope, const QString &tag) const;

    // Returns false, and keeps the old value, when the file cannot be written.
    [[nodiscard]] bool setValue(const QString &scope, const QString &tag, const QString &value);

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
    bool save(const QMap<Key, QString> &values) const;

    const QString m_path;
    mutable std::mutex m_mutex;
    QMap<Key, QString> m_values;
    const std::shared_ptr<Locks> m_locks = std::make_shared<Locks>();
};
