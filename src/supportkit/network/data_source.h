#pragma once

#include "supportkit/base/framework_object.h"

#include <QSqlDatabase>
#include <QSqlQuery>

// What a data source shares with its statements: they go on when a script has let go of the source.
struct DatabaseConnection
{
    DatabaseConnection();
    ~DatabaseConnection() { close(); }
    Q_DISABLE_COPY(DatabaseConnection)
    QSqlDatabase database() const;
    void close();

    const QString name;

    // The error of the last operation; empty after a success.
    QString error;
};

class DataSource : public FrameworkObject
{
    Q_OBJECT
    Q_CLASSINFO("connect", "Opens sqlite:/path/of/the/file, or the ODBC data source of this name; true when that was possible.")
    Q_CLASSINFO("isConnected", "Whether the database is open.")
    Q_CLASSINFO("disconnect", "Closes the database.")
    Q_CLASSINFO("getErrorMessage", "Why the last operation failed; empty after a success.")
public:
    explicit DataSource(std::shared_ptr<BaseFrameworkEnvironment> environment);

    Q_INVOKABLE bool connect(const QString &source, const QString &user = {}, const QString &password = {});
    Q_INVOKABLE bool isConnected() const;
    Q_INVOKABLE void disconnect() { m_connection->close(); }
    Q_INVOKABLE QString getErrorMessage() const { return m_connection->error; }
    const std::shared_ptr<DatabaseConnection> &connection() const { return m_connection; }

private:
    const std::shared_ptr<DatabaseConnection> m_connection = std::make_shared<DatabaseConnection>();
};

class Statement : public FrameworkObject
{
    Q_OBJECT
    Q_CLASSINFO("execute",
                "Runs a statement. Values take the places of its question marks, so they need no quotes; more than eight "
                "go as a list. True when it succeeded.")
    Q_CLASSINFO("fetchRow",
                "Goes to the next row of the result; false behind the last one, or after a failure, which isSuccess tells.")
    Q_CLASSINFO("getString", "A column of the row as text, counted from 0.")
    Q_CLASSINFO("getNumber", "A column of the row as number, counted from 0.")
    Q_CLASSINFO("getColumnCount", "The number of columns of the result.")
    Q_CLASSINFO("isSuccess", "Whether the last statement succeeded.")
public:
    Statement(std::shared_ptr<BaseFrameworkEnvironment> environment, const DataSource &source);

    // The constructor for scripts; it takes a DataSource.
    static std::unique_ptr<FrameworkObject> create(const std::shared_ptr<BaseFrameworkEnvironment> &environment,
                                                   const QVariantList &arguments);

    Q_INVOKABLE bool execute(const QString &sql, const QVariant &a = {}, const QVariant &b = {}, const QVariant &c = {},
                             const QVariant &d = {}, const QVariant &e = {}, const QVariant &f = {}, const QVariant &g = {},
                             const QVariant &h = {});
    Q_INVOKABLE bool fetchRow();
    Q_INVOKABLE QString getString(int column) const { return m_query.value(column).toString(); }
    Q_INVOKABLE double getNumber(int column) const { return m_query.value(column).toDouble(); }
    Q_INVOKABLE int getColumnCount() const;
    Q_INVOKABLE bool isSuccess() const { return m_isSuccess; }

private:
    const std::shared_ptr<DatabaseConnection> m_connection;
    QSqlQuery m_query;
    bool m_isSuccess = false;
};
