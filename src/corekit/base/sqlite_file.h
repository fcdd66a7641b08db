#pragma once

#include <QByteArray>
#include <QHash>
#include <QString>
#include <QVariantList>

#include <functional>
#include <mutex>

struct sqlite3;
struct sqlite3_stmt;

namespace ZECore {

// One connection for all threads under one mutex (SQLite in WAL mode, 5 s busy time-out, foreign keys on). The functions
// handed in run under it and only move values.
class SqliteFile
{
public:
    enum class Mode { Create, ReadWrite, ReadOnly }; // ReadWrite never makes a missing file
    SqliteFile() = default;
    ~SqliteFile();
    SqliteFile(const SqliteFile &) = delete;
    SqliteFile &operator=(const SqliteFile &) = delete;
    [[nodiscard]] bool open(const QString &path, Mode, const char *schema = nullptr); // the schema runs at every opening
    void close();
    bool isOpen() const;
    using Row = std::function<void(const QVariantList &)>;
    bool exec(const char *sql, const QVariantList &values = {}, const Row & = {}); // values are bound, never pasted
    bool transaction(const std::function<bool()> &);                               // false or a throw rolls back
    qint64 lastInsertId() const; // within a transaction, or another thread's insert may answer
    QString lastError() const;
    bool isDamaged() const;                    // the last error says that the file is no database, or a broken one
    static void setAside(const QString &path); // a broken file is kept for whoever wants to look into it, as "<name>.bad"

private:
    bool connect(const QString &path, Mode, const char *schema);
    bool run(sqlite3_stmt *, const QVariantList &values, const Row &);
    sqlite3_stmt *takeStatement(const QByteArray &sql);
    void keepStatement(const QByteArray &sql, sqlite3_stmt *);
    bool noteError();

    mutable std::recursive_mutex mutex; // a transaction calls exec
    sqlite3 *database = nullptr;
    QHash<QByteArray, sqlite3_stmt *> statements; // prepared once, used again
    QString error;
    int errorCode = 0;
};

} // namespace ZECore
