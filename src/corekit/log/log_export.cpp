/*
 * Writes the log as XML, one file for each finished day that has records, and remembers in the log
 * database how far it has come. writeMissingDays() is the way in: it goes from the first missing
 * day to yesterday and stops at the first day that fails, which the next call tries again. It also
 * counts the failed tries in a row, from which LogManager decides how long records are kept.
 */
#include "corekit/log/log_export.h"

#include "corekit/files/file_handler.h"
#include "corekit/files/known_mounts.h"
#include "corekit/log/log_fields.h"
#include "corekit/log/message_text.h"
#include "corekit/text/name_text.h"
#include "platform/file_replacement.h"

#include <QDir>
#include <QFileInfo>

#include <cerrno>

using namespace Qt::StringLiterals;

namespace ZECore {

namespace {

constexpr int recordsAtOnce = 5000;

// What the database remembers until the next export that works.
constexpr char failures[] = "failed exports";

QByteArray messageElement(LogRecord record)
{
    // The message must be filled before operation and argument are cleared. writeAttributes()
    // skips empty texts, so clearing them leaves out their attributes.
    XmlNode message{u"message"_s, fillMessage(record.operation, record)};
    // The message already includes it.
    record.operation.clear();
    record.argument.clear();
    writeAttributes(record, message);
    return message.toXml(0) + '\n';
}

bool writeRecords(QIODevice &file, const LogDatabase &log, const QString &firstTime, const QString &endTime)
{
    // Each round goes on after the last id, so 12000 records come as 5000, 5000 and 2000, and an
    // empty list then ends the loop with true. A failed query returns false without a file error,
    // by which writeDay() tells the two reasons apart.
    for (qint64 lastId = 0;;) {
        const auto records =
            log.read(u"itemtime>=? AND itemtime<? AND id>? ORDER BY id LIMIT ?"_s, {firstTime, endTime, lastId, recordsAtOnce});
        if (!records || records->isEmpty())
            return records.has_value();
        for (const LogRecord &record : *records) {
            const QByteArray element = messageElement(record);
            if (file.write(element) != element.size())
                return false;
        }
        lastId = records->back().id;
    }
}

bool isQuiet(const LogDatabase &log, const QDate &day)
{
    // A bare date such as "2024-05-02" sorts before all times that begin with it, and the next
    // date sorts after them.
    const QString first = day.toString(Qt::ISODate);
    const QString end = day.addDays(1).toString(Qt::ISODate);
    const auto records = log.read(u"itemtime>=? AND itemtime<? LIMIT 1"_s, {first, end});
    // A failed query doesn't count as quiet. The day then goes to writeDay(), which reports the
    // problem instead of the day being passed over as exported.
    return records && records->isEmpty();
}

} // namespace

QString LogExport::fileOf(const QDate &day) const
{
    const QString name = u"%1 logs %2.xml"_s.arg(serverName, day.toString(Qt::ISODate));
    return QDir(folder).filePath(sanitizeNameKeepTail(name));
}

// Returns the reason when that fails.
QString LogExport::writeDay(const LogDatabase &log, const QDate &day) const
{
    if (KnownMounts::isUnmounted(folder))
        return u"the share is not mounted"_s;
    if (!FileHandler::answers(folder))
        return u"the share does not answer"_s;
    // errno is read at once, before another call can change it.
    if (!platform::makeFolder(folder).isOpen())
        return platform::textOfError(errno);
    KnownMounts::note(folder);
    platform::FileReplacement file(fileOf(day));
    if (!file.open(QIODevice::WriteOnly))
        return file.errorString();
    file.write("<?xml version=\"1.0\" encoding=\"UTF-8\"?>\n<message-list>\n");
    if (!writeRecords(file, log, day.toString(Qt::ISODate), day.addDays(1).toString(Qt::ISODate)))
        return file.error() == QFile::NoError ? u"the log database can't be read"_s : file.errorString();
    file.write("</message-list>\n");
    // A log that was put back from a backup holds only a part of the day that had been written from the whole one.
    if (QFileInfo(fileOf(day)).size() > file.size())
        return {};
    return file.commit() ? QString() : file.errorString();
}

QDate LogExport::firstMissingDay(const LogDatabase &log) const
{
    const QDate lastWritten = QDate::fromString(log.state("exported"), Qt::ISODate);
    // With since on 10 May and 2 May as the last day written, the answer is 10 May; with 20 May
    // written it is 21 May.
    return lastWritten.isValid() ? std::max(since, lastWritten.addDays(1)) : since;
}

int LogExport::failedTries(const LogDatabase &log) const
{
    return log.state(failures).toInt();
}

QString LogExport::writeMissingDays(LogDatabase &log) const
{
    const QString reason = writeDaysBeforeToday(log);
    const int before = failedTries(log);
    // Any success sets the count back to 0. It is stored only when it changes, so repeated
    // successes write nothing.
    const int now = reason.isEmpty() ? 0 : before + 1;
    if (now != before)
        log.setState(failures, QString::number(now));
    return reason;
}

QString LogExport::writeDaysBeforeToday(LogDatabase &log) const
{
    // While the clock ran ahead, days were counted as written that have not come yet.
    const QDate yesterday = QDate::currentDate().addDays(-1);
    if (QDate::fromString(log.state("exported"), Qt::ISODate) > yesterday)
        log.setState("exported", yesterday.toString(Qt::ISODate));
    // An invalid date compares as less than today and stays invalid in addDays(), so without
    // isValid() the loop would not end. Today is asked anew each round, in case midnight passes
    // meanwhile.
    for (QDate day = firstMissingDay(log); day.isValid() && day < QDate::currentDate(); day = day.addDays(1)) {
        if (const QString reason = isQuiet(log, day) ? QString() : writeDay(log, day); !reason.isEmpty())
            return u"'%1': %2"_s.arg(fileOf(day), reason);
        // Noted after each day, quiet ones included, so a later failure doesn't cause finished
        // days to be written again.
        log.setState("exported", day.toString(Qt::ISODate));
    }
    return {};
}

} // namespace ZECore
