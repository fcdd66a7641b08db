/*
 * Fills a log database and a user database with invented print shop data and returns where each
 * lies. The log is built from records whose times count back from now, so it looks recent whenever
 * it is made. The user database is first set up through the server's manager and then filled
 * through the client's manager.
 */
#include "designer/stand_in/example_data.h"

#include "corekit/files/job_name.h"
#include "corekit/log/log_database.h"
#include "corekit/log/log_types.h"
#include "corekit/users/user_db.h"

using namespace Qt::StringLiterals;
using ZECore::LogMessage, ZECore::LogType;

QString makeExampleLog(const QString &folder)
{
    ZECore::LogDatabase log;
    log.open(folder);
    const QDateTime now = QDateTime::currentDateTimeUtc();
    const auto message = [](LogType type, const QString &text, const QString &module, const QString &element, int job) {
        LogMessage made;
        made.type = type;
        made.text = text;
        made.module = module;
        made.flow = u"Proofing"_s;
        made.element = element;
        made.file = u"_%1_flyer %2.pdf"_s.arg(ZECore::JobName::prefixFor(quint32(job))).arg(job);
        return made;
    };
    QList<LogRecord> records;
    for (int job = 0; job < 60; ++job) {
        // Each job yields four messages. Jobs divisible by 7 end unpacking with an error, and
        // those divisible by 5 get a warning, so job 35 has both.
        const LogMessage messages[] = {
            message(LogType::Info, u"Job arrived"_s, u"Move"_s, u"Incoming"_s, job),
            message(LogType::Started, u"Unpacking %1"_s, u"Uncompress"_s, u"Uncompress"_s, job),
            job % 7 ? message(LogType::Finished, u"Unpacked %1"_s, u"Uncompress"_s, u"Uncompress"_s, job)
                    : message(LogType::Error, u"The archive %1 is damaged"_s, u"Uncompress"_s, u"Uncompress"_s, job),
            job % 5 ? message(LogType::Info, u"Sent to the customer"_s, u"FTP"_s, u"Plate setter"_s, job)
                    : message(LogType::Warning, u"The server %1 answers slowly"_s, u"FTP"_s, u"Plate setter"_s, job),
        };
        for (const LogMessage &each : messages) {
            LogRecord record;
            // Job 0 lies 60 minutes back and job 59 one minute; the four messages of a job share
            // one time.
            record.assignLogMessage(each, now.addSecs(-60 * (60 - job)));
            records << record;
        }
    }
    log.write(records);
    // The stays grow with the job and the length of the folder's name: "Incoming" has 8 letters,
    // so job 19 gets 8 * 7 * 19 = 1064 seconds.
    for (int job = 0; job < 20; ++job)
        for (const char *place : {"Incoming", "Approved", "Corrections", "Archive"})
            log.addStay(
                {ZECore::LogDatabase::Stay::Folder, QLatin1String(place), now.addSecs(-qint64(qstrlen(place)) * 7 * job), now});
    return log.path();
}

QString makeExampleUsers(const QString &folder)
{
    ZECore::UserDBManager &server = ZECore::UserDBManager::instance();
    if (!server.setDatabaseFiles(folder))
        qFatal("The user database can't be created");
    const QString path = server.getDatabaseFile();
    // The server's manager lets go of the file before the client's manager opens the same path.
    server.closeDatabase();
    ZECore::ClientUserDBManager users;
    // A database that already has users is left as it is, so a second call on the same folder adds
    // nobody twice.
    if (!users.openDatabase(path) || !users.getUsers()->isEmpty())
        return path;
    const auto group = users.createGroup(u"Prepress"_s);
    users.createGroup(u"Customers"_s);
    for (const char *name : {"anna", "ben", "carla"})
        if (auto user = group ? users.createUser(QLatin1String(name), *group) : std::nullopt) {
            user->fullName = QString(QLatin1String(name)).replace(0, 1, QChar(name[0]).toUpper()) + u" Example"_s;
            user->email = QLatin1String(name) + u"@printshop.example"_s;
            user->submit();
        }
    return path;
}
