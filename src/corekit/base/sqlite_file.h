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
    // ReadWrite never makes a missing file.
    enum class Mode { Create, ReadWrite, ReadOnly };
    using Row = std::function<void(const QVariantList &)>;

    SqliteFile() = default;
    ~SqliteFile();
    SqliteFile(const SqliteFile &) = delete;
    SqliteFile &operator=(const SqliteFile &) = delete;

    // The schema is run at every opening.
    [[nodiscard]] bool open(const QString &path, Mode, const char *schema = nullptr);
    void close();
    bool isOpen() const;

    // The values are bound, never pasted into the statement.
    bool exec(const char *sql, const QVariantList &values = {}, const Row & = {});

    // Rolls back when the function answers false or throws.
    bool transaction(const std::function<bool()> &);

    QString lastError() const;

    // True when the last error says that the file is no database, or a broken one.
    bool isDamaged() const;

    // Keeps a broken file as "<name>.bad", for whoever wants to look into it.
    static void setAside(const QString &path);

private:
    bool connect(const QString &path, Mode, const char *schema);
    bool run(sqlite3_stmt *, const QVariantList &values, const Row &);
    sqlite3_stmt *takeStatement(const QByteArray &sql);
    void keepStatement(const QByteArray &sql, sqlite3_stmt *);
    bool noteError();

    // Recursive, because a transaction calls exec().
    mutable std::recursive_mutex m_mutex;
    sqlite3 *m_database = nullptr;

    // Prepared once and used again.
    QHash<QByteArray, sqlite3_stmt *> m_statements;
    QString m_error;
    int m_errorCode = 0;
};

} // namespace ZECore
