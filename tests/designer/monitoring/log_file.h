/*
 * Keeps a SQLite log in a temporary folder and fills, empties, damages or swaps it while the code
 * under test reads the same file by its path. One connection does the writing; damage() and
 * replace() close it first because they work on the bare files. A log that cannot be opened ends
 * the program, whereas write() and clear() report failure as false.
 */
#pragma once

#include "corekit/base/sqlite_file.h"
#include "corekit/base/time_text.h"

#include <QTemporaryDir>

// A log as the server keeps it, in a folder of its own.
class LogFile
{
public:
    LogFile() { open(); }

    QString path() const { return m_folder.filePath(QStringLiteral("log.db")); }

    struct Message
    {
        QString text;
        QString type = QStringLiteral("info");
        QString element;
        QString file;
        int minutesAgo = 0;
        QString module = QStringLiteral("Control");
        QString flow = QStringLiteral("Ads");
    };
    bool write(const QList<Message> &messages)
    {
        return m_file.transaction([&] {
            // Stops at the first insert that fails and hands that false to the transaction.
            return std::all_of(messages.begin(), messages.end(), [this](const Message &message) {
                const QString time = ZECore::stampTime(QDateTime::currentDateTime().addSecs(-60 * message.minutesAgo));
                return m_file.exec(
                    "INSERT INTO logmessages(itemtime,type,module,operation,flow,element,file) VALUES(?,?,?,?,?,?,?)",
                    {time, message.type, message.module, message.text, message.flow, message.element, message.file});
            });
        });
    }
    bool write(int count, const QString &text)
    {
        // Counts n from 1 to count and lets names repeat by remainder: row 41 gets Flow 1, Folder
        // 41 and job 41. A count below 1 still writes one row, since the first SELECT has no
        // condition.
        return m_file.exec(
            "WITH RECURSIVE number(n) AS (SELECT 1 UNION ALL SELECT n+1 FROM number WHERE n<?) "
            "INSERT INTO logmessages(itemtime,type,module,operation,argument,flow,element,file) "
            "SELECT ?,'info','Control',?,n,'Flow '||(n%40),'Folder '||(n%300),'_002ATF9_job '||(n%9000)||'.pdf' FROM number",
            {count, ZECore::stampTime(), text});
    }
    bool clear() { return m_file.exec("DELETE FROM logmessages"); }
    void damage() // in the middle, among the older messages
    {
        // The connection stays closed afterwards, so writing is possible again only after
        // replace().
        m_file.close();
        QFile file(path());
        if (!file.open(QIODevice::ReadWrite) || !file.seek(file.size() / 2) || file.write(QByteArray(8192, 'x')) != 8192)
            qFatal("no damage");
    }
    void replace() // by another file of the same name
    {
        m_file.close();
        // SQLite's side files go too, since a leftover -wal belongs to the old database.
        for (const char *part : {"", "-wal", "-shm"})
            QFile::remove(path() + QLatin1String(part));
        open();
    }

private:
    void open()
    {
        // AUTOINCREMENT goes on counting after clear(), while a replaced log starts at id 1 again.
        if (!m_file.open(
                path(), ZECore::SqliteFile::Mode::Create,
                "CREATE TABLE IF NOT EXISTS logmessages(id INTEGER PRIMARY KEY AUTOINCREMENT, itemtime TEXT, type TEXT, "
                "module TEXT, operation TEXT, argument TEXT, ticket TEXT, flow TEXT, element TEXT, user TEXT, folder TEXT, "
                "outfolder TEXT, file TEXT, outfile TEXT)"))
            qFatal("no log: %s", qPrintable(m_file.lastError()));
    }

    // Declared before the connection and so destroyed after it: the file is closed before its
    // folder is deleted.
    QTemporaryDir m_folder;
    ZECore::SqliteFile m_file;
};
