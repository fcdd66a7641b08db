#include "supportkit/network/data_source.h"

#include "supportkit/environment/framework_environment.h"

#include <QLibrary>
#include <QSqlDriver>
#include <QSqlError>
#include <QSqlRecord>
#include <QUuid>

#include <sqlite3.h>

using namespace Qt::StringLiterals;

namespace {

const QString sqlitePrefix = u"sqlite:"_s;

sqlite3 *sqliteHandle(const QSqlDatabase &database)
{
    const QVariant handle = database.driver()->handle();
    return handle.isValid() && qstrcmp(handle.typeName(), "sqlite3*") == 0 ? *static_cast<sqlite3 *const *>(handle.data())
                                                                           : nullptr;
}

// Database servers close connections that are idle, and all when they start again. Qt doesn't notice that; the ODBC driver does
// with the first statement that fails.
bool isLost(const QSqlDatabase &database)
{
    using GetAttribute = short (*)(void *connection, int attribute, void *value, int size, int *length);
    constexpr int libraryVersion = 2;
    constexpr int connectionDead = 1209; // SQL_ATTR_CONNECTION_DEAD
    static const auto getAttribute =
        reinterpret_cast<GetAttribute>(QLibrary::resolve(u"odbc"_s, libraryVersion, "SQLGetConnectAttr"));
    const QVariant handle = database.driver()->handle();
    const bool isOdbc = handle.isValid() && qstrcmp(handle.typeName(), "void*") == 0;
    quint32 isDead = 0;
    return isOdbc && getAttribute &&
           getAttribute(*static_cast<void *const *>(handle.constData()), connectionDead, &isDead, 0, nullptr) == 0 && isDead;
}

// While it lives, a statement of an SQLite database fails as soon as the call is to stop.
class StatementGuard
{
public:
    StatementGuard(const QSqlDatabase &database, std::stop_token stop) : m_sqlite(sqliteHandle(database)), m_stop(std::move(stop))
    {
        constexpr int stepsBetweenChecks = 10000;
        if (m_sqlite)
            sqlite3_progress_handler(m_sqlite, stepsBetweenChecks, isToStop, &m_stop);
    }
    ~StatementGuard()
    {
        if (m_sqlite)
            sqlite3_progress_handler(m_sqlite, 0, nullptr, nullptr);
    }
    Q_DISABLE_COPY(StatementGuard)

private:
    static int isToStop(void *stop) { return static_cast<const std::stop_token *>(stop)->stop_requested(); }

    sqlite3 *const m_sqlite;
    std::stop_token m_stop;
};

} // namespace

DatabaseConnection::DatabaseConnection() : name(QUuid::createUuid().toString()) {}

QSqlDatabase DatabaseConnection::database() const
{
    return QSqlDatabase::database(name, false);
}

void DatabaseConnection::close()
{
    if (QSqlDatabase::contains(name)) {
        database().close();
        QSqlDatabase::removeDatabase(name);
    }
}

DataSource::DataSource(std::shared_ptr<BaseFrameworkEnvironment> environment) : FrameworkObject(std::move(environment)) {}

bool DataSource::connect(const QString &source, const QString &user, const QString &password)
{
    disconnect();
    const bool isSqlite = source.startsWith(sqlitePrefix, Qt::CaseInsensitive);
    QSqlDatabase database = QSqlDatabase::addDatabase(isSqlite ? u"QSQLITE"_s : u"QODBC"_s, m_connection->name);
    database.setDatabaseName(isSqlite ? source.mid(sqlitePrefix.size()) : source);
    const bool opened = database.open(user, password);
    m_connection->error = opened ? QString() : database.lastError().text();
    return opened;
}

bool DataSource::isConnected() const
{
    const QSqlDatabase database = m_connection->database();
    return database.isOpen() && !isLost(database);
}

// Statements

Statement::Statement(std::shared_ptr<BaseFrameworkEnvironment> environment, const DataSource &source)
    : FrameworkObject(std::move(environment)), m_connection(source.connection())
{
}

std::unique_ptr<FrameworkObject> Statement::create(const std::shared_ptr<BaseFrameworkEnvironment> &environment,
                                                   const QVariantList &arguments)
{
    auto *source = arguments.isEmpty() ? nullptr : qobject_cast<DataSource *>(arguments[0].value<QObject *>());
    if (arguments.size() == 1 && source)
        return std::make_unique<Statement>(environment, *source);
    environment->throwException(arguments.size() == 1 ? u"Invalid argument passed to Statement constructor"_s
                                                      : u"Invalid number of arguments passed to Statement constructor"_s);
    return nullptr;
}

bool Statement::execute(const QString &sql, const QVariant &a, const QVariant &b, const QVariant &c, const QVariant &d,
                        const QVariant &e, const QVariant &f, const QVariant &g, const QVariant &h)
{
    // The script may have connected to another database since the last statement.
    m_query = QSqlQuery(m_connection->database());
    m_query.setForwardOnly(true);
    m_isSuccess = m_query.prepare(sql);
    for (const QVariant &value : {a, b, c, d, e, f, g, h}) {
        if (value.typeId() == QMetaType::QVariantList)
            for (const QVariant &item : value.toList())
                m_query.addBindValue(item);
        else if (value.isValid())
            m_query.addBindValue(value);
    }
    const StatementGuard guard(m_connection->database(), runningCall()->stopToken());
    m_isSuccess = m_isSuccess && m_query.exec();
    m_connection->error = m_isSuccess ? QString() : m_query.lastError().text();
    return m_isSuccess;
}

// SQLite looks for each row only when it is asked for.
bool Statement::fetchRow()
{
    const StatementGuard guard(m_connection->database(), runningCall()->stopToken());
    const bool hasRow = m_query.next();
    m_isSuccess = m_isSuccess && !m_query.lastError().isValid();
    m_connection->error = m_query.lastError().text();
    return hasRow;
}

int Statement::getColumnCount() const
{
    return m_query.record().count();
}
