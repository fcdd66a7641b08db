#pragma once

#include <QString>
#include <QVariantList>

#include <functional>

namespace ZECore {

// One connection for all threads under one mutex (SQLite in WAL mode, 5 s busy time-out, foreign keys on). The functions
// handed in run under it and only move values.
class SqliteFile {
public:
    enum class Mode { Create, ReadWrite, ReadOnly };  // ReadWrite never makes a missing file
    bool open(const QString &path, Mode, const char *schema = nullptr);
    void close();
    bool isOpen() const;
    using Row = std::function<void(const QVariantList &)>;
    bool exec(const char *sql, const QVariantList &values = {}, const Row & = {});  // values are bound, never pasted
    bool transaction(const std::function<bool()> &);  // false or a throw rolls back
    qint64 lastInsertId() const;
    QString lastError() const;
};

} // namespace ZECore
