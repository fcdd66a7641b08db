#include "corekit/base/sqlite_file.h"

#include <QFile>

#include <fcntl.h>
#include <sqlite3.h>
#include <sys/stat.h>
#include <unistd.h>
#include <vector>

using namespace Qt::StringLiterals;

namespace ZECore {

namespace {

constexpr int keptStatements = 100;

// SQLite would make it 0644, and a designer of the same group could not write to it.
void makeFileForGroup(const QByteArray &path)
{
    const int file = ::open(path, O_CREAT | O_EXCL | O_RDWR | O_CLOEXEC, 0660);
    // The file exists already, or SQLite will report why it can't be made.
    if (file < 0)
        return;
    ::fchmod(file, 0660);
    ::close(file);
}

int openFlags(SqliteFile::Mode mode)
{
    return (mode == SqliteFile::Mode::ReadOnly ? SQLITE_OPEN_READONLY : SQLITE_OPEN_READWRITE) | SQLITE_OPEN_FULLMUTEX;
}

// What is bound stays in `bytes` until the statement has run, so that SQLite needs no copy.
int bindValue(sqlite3_stmt *statement, int position, const QVariant &value, QByteArray &bytes)
{
    switch (value.typeId()) {
    case QMetaType::UnknownType:
        return sqlite3_bind_null(statement, position);
    case QMetaType::Bool:
    case QMetaType::Int:
    case QMetaType::UInt:
    case QMetaType::Long:
    case QMetaType::LongLong:
    case QMetaType::ULong:
    case QMetaType::ULongLong:
        return sqlite3_bind_int64(statement, position, value.toLongLong());
    case QMetaType::Double:
        return sqlite3_bind_double(statement, position, value.toDouble());
    case QMetaType::QByteArray:
        bytes = value.toByteArray();
        return sqlite3_bind_blob64(statement, position, bytes.constData(), sqlite3_uint64(bytes.size()), SQLITE_STATIC);
    default:
        bytes = value.toString().toUtf8();
        return sqlite3_bind_text64(statement, position, bytes.constData(), sqlite3_uint64(bytes.size()), SQLITE_STATIC,
                                   SQLITE_UTF8);
    }
}

QVariant columnValue(sqlite3_stmt *statement, int column)
{
    switch (sqlite3_column_type(statement, column)) {
    case SQLITE_INTEGER:
        return qlonglong(sqlite3_column_int64(statement, column));
    case SQLITE_FLOAT:
        return sqlite3_column_double(statement, column);
    case SQLITE_TEXT: {
        const auto *text = reinterpret_cast<const char *>(sqlite3_column_text(statement, column));
        return QString::fromUtf8(text, sqlite3_column_bytes(statement, column));
    }
    case SQLITE_BLOB: {
        const auto *bytes = static_cast<const char *>(sqlite3_column_blob(statement, column));
        return QByteArray(bytes, sqlite3_column_bytes(statement, column));
    }
    default:
        return {};
    }
}

QVariantList rowValues(sqlite3_stmt *statement)
{
    QVariantList values;
    const int count = sqlite3_column_count(statement);
    values.reserve(count);
    for (int column = 0; column < count; ++column)
        values.append(columnValue(statement, column));
    return values;
}

} // namespace

SqliteFile::~SqliteFile()
{
    close();
}

bool SqliteFile::open(const QString &path, Mode mode, const char *schema)
{
    const std::lock_guard lock(m_mutex);
    close();
    m_error.clear();
    m_errorCode = SQLITE_OK;
    if (connect(path, mode, schema))
        return true;
    const QString reason = m_error;
    close();
    m_error = reason;
    return false;
}

bool SqliteFile::connect(const QString &path, Mode mode, const char *schema)
{
    const QByteArray name = QFile::encodeName(path);
    if (name.isEmpty()) {
        m_error = u"no file name"_s;
        return false;
    }
    if (mode == Mode::Create)
        makeFileForGroup(name);
    if (sqlite3_open_v2(name, &m_database, openFlags(mode), nullptr) != SQLITE_OK)
        return noteError();
    sqlite3_busy_timeout(m_database, 5000);
    if (!exec("PRAGMA foreign_keys=ON") || !exec("SELECT count(*) FROM sqlite_master"))
        return false;
    if (mode == Mode::ReadOnly)
        return true;
    if (!exec("PRAGMA journal_mode=WAL"))
        return false;
    return !schema || sqlite3_exec(m_database, schema, nullptr, nullptr, nullptr) == SQLITE_OK || noteError();
}

void SqliteFile::close()
{
    const std::lock_guard lock(m_mutex);
    for (sqlite3_stmt *statement : std::exchange(m_statements, {}))
        sqlite3_finalize(statement);
    sqlite3_close_v2(std::exchange(m_database, nullptr));
}

bool SqliteFile::isOpen() const
{
    const std::lock_guard lock(m_mutex);
    return m_database;
}

bool SqliteFile::exec(const char *sql, const QVariantList &values, const Row &row)
{
    const std::lock_guard lock(m_mutex);
    if (!m_database) {
        m_error = u"the database is not open"_s;
        return false;
    }
    const QByteArray text(sql);
    sqlite3_stmt *statement = takeStatement(text);
    if (!statement)
        return noteError();
    struct Keeper
    {
        SqliteFile &file;
        const QByteArray &text;
        sqlite3_stmt *statement;
        ~Keeper() { file.keepStatement(text, statement); }
    } keeper{*this, text, statement};
    return run(statement, values, row);
}

bool SqliteFile::run(sqlite3_stmt *statement, const QVariantList &values, const Row &row)
{
    std::vector<QByteArray> bound(values.size());
    for (int i = 0; i < values.size(); ++i) {
        if (bindValue(statement, i + 1, values[i], bound[i]) != SQLITE_OK)
            return noteError();
    }
    int result;
    while ((result = sqlite3_step(statement)) == SQLITE_ROW) {
        if (row)
            row(rowValues(statement));
    }
    return result == SQLITE_DONE || noteError();
}

// A statement in use is nobody else's, should a row's function ask for the same one.
sqlite3_stmt *SqliteFile::takeStatement(const QByteArray &sql)
{
    if (sqlite3_stmt *known = m_statements.take(sql))
        return known;
    sqlite3_stmt *statement = nullptr;
    sqlite3_prepare_v3(m_database, sql, int(sql.size()), SQLITE_PREPARE_PERSISTENT, &statement, nullptr);
    return statement;
}

void SqliteFile::keepStatement(const QByteArray &sql, sqlite3_stmt *statement)
{
    sqlite3_reset(statement);
    sqlite3_clear_bindings(statement);
    if (m_database && m_statements.size() < keptStatements && !m_statements.contains(sql))
        m_statements.insert(sql, statement);
    else
        sqlite3_finalize(statement);
}

bool SqliteFile::transaction(const std::function<bool()> &work)
{
    const std::lock_guard lock(m_mutex);
    if (!exec("BEGIN IMMEDIATE"))
        return false;
    struct Rollback
    {
        SqliteFile &file;
        bool needed = true;
        ~Rollback()
        {
            if (!needed)
                return;
            const QString reason = file.m_error;
            file.exec("ROLLBACK");
            file.m_error = reason;
        }
    } rollback{*this};
    if (!work() || !exec("COMMIT"))
        return false;
    rollback.needed = false;
    return true;
}

QString SqliteFile::lastError() const
{
    const std::lock_guard lock(m_mutex);
    return m_error;
}

bool SqliteFile::isDamaged() const
{
    const std::lock_guard lock(m_mutex);
    return m_errorCode == SQLITE_CORRUPT || m_errorCode == SQLITE_NOTADB;
}

// Answers false, so that a failing step can end with it.
bool SqliteFile::noteError()
{
    m_errorCode = m_database ? sqlite3_errcode(m_database) : SQLITE_NOMEM;
    m_error = m_database ? QString::fromUtf8(sqlite3_errmsg(m_database)) : u"out of memory"_s;
    return false;
}

void SqliteFile::setAside(const QString &path)
{
    for (const char *part : {"", "-wal", "-shm"}) {
        QFile::remove(path + part + ".bad");
        QFile::rename(path + part, path + part + ".bad");
    }
}

} // namespace ZECore
