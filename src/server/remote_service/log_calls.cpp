// The operations that read the server's log.
#include "corekit/base/capacity.h"
#include "corekit/base/time_text.h"
#include "corekit/log/localize_manager.h"
#include "corekit/log/log_fields.h"
#include "corekit/log/log_manager.h"
#include "corekit/xml/xml_node.h"
#include "env/xml_key.h"
#include "server/remote_service/job_access.h"
#include "server/remote_service/remote_call.h"
#include "server/settings/settings_values.h"
#include "services/quillonH.h"

using namespace ZECore;
using namespace Qt::StringLiterals;

namespace quillon {

namespace {

constexpr int logRecordsPerAnswer = 10'000;

// Translated texts with ticket times, or each record as XML with stamp times.
enum class LogForm { Text, Xml };

// Clients know these numbers.
enum LogQuery { JobRecords = 0, JobRecordsAlias = 1, CountOfRecords = 2, RecordExists = 3, LowestId = 4, HighestId = 5 };

void appendRecords(std::vector<LoggedRecord> &list, const QList<LogRecord> &records, LogForm form, const QString &serverName)
{
    const LocalizeManager &texts = LocalizeManager::instance();
    for (const LogRecord &record : records) {
        LoggedRecord &entry = list.emplace_back();
        entry.recId = int(record.id);
        entry.timeStamp = toWire(record.itemtime);
        entry.serverName = toWire(serverName);
        entry.flowName = toWire(record.flow);
        entry.jobName = toWire(record.file);
        entry.type = toWire(record.type);
        if (form == LogForm::Text) {
            entry.module = toWire(texts.getModuleText(record.module));
            entry.message = toWire(texts.getMessage(record));
        } else {
            XmlNode node{.name = XMLKey::RECORD};
            writeAttributes(record, node);
            entry.module = toWire(record.module);
            entry.message = node.toXml().toStdString();
        }
    }
}

LogAccess accessOf(const RemoteCall &call)
{
    return {call.parts().jobDb, call.parts().server.flows, call.user()};
}

// All readers of the log share one connection to its file, designers too. So each user has one question at a time.
Lease waitForTurn(const RemoteCall &call)
{
    return Capacity::instance().waitFor({{u"log/"_s + call.user()}}, {});
}

// Answers hold both forms, and a client may send back either.
QDateTime anyTime(const QString &text)
{
    const QDateTime time = fromTicketTime(text);
    return time.isValid() ? time : fromStampTime(text);
}

QList<LogRecord> recordsAfter(const QDateTime &time, int limit)
{
    return LogManager::instance().getLogRecords(time, RecInfo | RecWarning | RecError, limit);
}

// The first record only tells from when to ask next. Mostly that is the present. After a full answer, or when something was
// logged meanwhile or before the clock went back, it is the time of the last record that the client has got: it would never get
// the rest, or get some records twice.
int readLogSince(const RemoteCall &call, const std::string &lastTime, LogForm form, std::vector<LoggedRecord> &list)
{
    const Lease turn = waitForTurn(call);
    const QDateTime since = anyTime(fromWire(lastTime));
    QDateTime next = QDateTime::currentDateTime();
    QList<LogRecord> records = recordsAfter(since, logRecordsPerAnswer);
    const QDateTime last = records.isEmpty() ? since : fromStampTime(records.last().itemtime);
    const bool isLastWanted = !records.isEmpty() && (form == LogForm::Xml || records.size() >= logRecordsPerAnswer);
    if (last.isValid() && (isLastWanted || !recordsAfter(next, 1).isEmpty()))
        next = last;
    list.emplace_back().timeStamp = toWire(form == LogForm::Xml ? stampTime(next) : ticketTime(next));
    LogAccess access = accessOf(call);
    records.removeIf([&](const LogRecord &record) { return !access.mayRead(record); });
    appendRecords(list, records, form, call.settings()->serverName);
    return SOAP_OK;
}

int answerLogQuery(const RemoteCall &call, LogQuery query, const QString &jobId, LogInfo &info)
{
    // Without a job, the numbers of the whole log are wanted.
    if (!jobId.isEmpty() && !accessOf(call).maySeeJob(jobId))
        return SOAP_OK;
    const Lease turn = waitForTurn(call);
    const LogManager &log = LogManager::instance();
    switch (query) {
    case JobRecords:
    case JobRecordsAlias:
        if (JobName::isPrefix(jobId))
            appendRecords(info.recList, log.getLogRecords(jobId), LogForm::Xml, call.settings()->serverName);
        break;
    case CountOfRecords:
        info.totalNum = int(log.getLogInfo(LogManager::Info::Count, jobId));
        break;
    case RecordExists:
        info.isExistRec = log.getLogInfo(LogManager::Info::Exists, jobId) != 0;
        break;
    case LowestId:
        info.minRecId = int(log.getLogInfo(LogManager::Info::LowestId, jobId));
        break;
    case HighestId:
        info.maxRecId = int(log.getLogInfo(LogManager::Info::HighestId, jobId));
        break;
    }
    return SOAP_OK;
}

} // namespace

int quillon__GetLogData(soap *context, std::string lastTime, quillon__GetLogDataResponse &response)
{
    return authenticated(context, [&](RemoteCall &call) { return readLogSince(call, lastTime, LogForm::Text, response.logs); });
}

int quillon__GetLogData07(soap *context, std::string lastTime, quillon__GetLogData07Response &response)
{
    return authenticated(context, [&](RemoteCall &call) { return readLogSince(call, lastTime, LogForm::Xml, response.logs); });
}

int quillon__GetLogData09(soap *context, LogInfoID query, LogInfo &info)
{
    if (query.requestType < JobRecords || query.requestType > HighestId)
        return Refused;
    return authenticated(context, [&](RemoteCall &call) {
        return answerLogQuery(call, LogQuery(query.requestType), fromWire(query.queryStr), info);
    });
}

} // namespace quillon
