/*
 * Copies job details and metadata between the server's types and the records of the SOAP service,
 * one field at a time. The overloads build on each other: describeJobs() converts each ticket
 * through the one for a job, which in turn converts its connections and both lists of metadata.
 * Nothing is kept between calls. A field added to a record has to be added here too, or it stays
 * at its default for the receiver.
 */
#include "server/remote_service/wire_records.h"

#include <limits>

using namespace ZECore;

QString shortTextFromWire(const std::string &text)
{
    constexpr qsizetype longestText = 1000;
    // The limit counts UTF-16 units after the conversion, not the bytes received. A text of 3000
    // units keeps its first 1000, and a shorter one stays whole.
    return fromWire(text).left(longestText);
}

std::vector<quillon::MetadataToFillClass> toWire(const QList<MetadataToFill> &fields)
{
    std::vector<quillon::MetadataToFillClass> records;
    for (const MetadataToFill &field : fields) {
        // The reference is good only until the next emplace_back(), which may move the records, so
        // each one is filled before the next is added.
        quillon::MetadataToFillClass &record = records.emplace_back();
        record.mtfLabel = toWire(field.label);
        record.mtfDescription = toWire(field.description);
        record.mtfDataType = toWire(field.dataType);
        record.mtfDataFormat = toWire(field.dataFormat);
        record.mtfValueIsRequired = field.valueIsRequired;
        record.mtfRememberLastValue = field.rememberLastValue;
        record.mtfValue = toWire(field.value);
    }
    return records;
}

std::vector<quillon::MetadataToDisplayClass> toWire(const QList<MetadataToDisplay> &fields)
{
    std::vector<quillon::MetadataToDisplayClass> records;
    for (const MetadataToDisplay &field : fields) {
        quillon::MetadataToDisplayClass &record = records.emplace_back();
        record.mtdLabel = toWire(field.label);
        record.mtdDescription = toWire(field.description);
        record.mtdDataType = toWire(field.dataType);
        record.mtdValue = toWire(field.value);
    }
    return records;
}

quillon::JobStatus toWire(const CheckpointJobInfo &job)
{
    quillon::JobStatus record;
    record.jobAllowMultipleOutputs = job.multipleOutputs;
    record.jobEnableReportViewing = job.enableReportViewing;
    record.jobAllowReplacingJob = job.allowReplacingJob;
    record.jobName = toWire(job.jobName);
    record.jobReportName = toWire(job.reportFileName);
    record.fullUserName = toWire(job.userFullName);
    // The limit is applied in 64 bits, before the cast. A job of 3 GiB has 3221225472 bytes and is
    // sent as 2147483647, where a bare cast would give a negative size.
    record.jobSize = int(std::min<qint64>(job.size, std::numeric_limits<int>::max()));
    record.jobSubmitTime = toWire(job.submitTime);
    // This passes on the time of entry itself. No duration is computed here.
    record.jobWaitingTime = toWire(job.enterTime);
    for (const CheckpointConnection &connection : job.connections) {
        quillon::ConnectionState &state = record.connections.emplace_back();
        state.connectionId = toWire(connection.id);
        state.connectionName = toWire(connection.name);
    }
    record.jobMetadata = toWire(job.metadataToDisplay);
    record.jobRequiresMetadata = job.requiresMetadata;
    record.jobRequiredMetadata = toWire(job.metadataToFill);
    return record;
}

std::vector<quillon::JobIdStatus> describeJobs(const Checkpoint &checkpoint, const QList<IJT> &tickets)
{
    std::vector<quillon::JobIdStatus> records;
    // The number is known, so the records need not move while the list grows. They keep the order
    // of the tickets.
    records.reserve(tickets.size());
    for (const IJT &ticket : tickets) {
        quillon::JobIdStatus &record = records.emplace_back();
        record.jobId = toWire(ticket.getJobId());
        record.jobInfo = {toWire(checkpoint.getJobInfo(ticket))};
    }
    return records;
}

QList<MetadataToFill> fromWire(const std::vector<quillon::MetadataToFillClass> &fields)
{
    QList<MetadataToFill> result;
    // The counterpart of toWire() for these fields: what one writes, the other must read, or a
    // value gets lost on its way to the client and back. Texts are not shortened here.
    for (const quillon::MetadataToFillClass &field : fields)
        result.append({.label = fromWire(field.mtfLabel),
                       .description = fromWire(field.mtfDescription),
                       .dataType = fromWire(field.mtfDataType),
                       .dataFormat = fromWire(field.mtfDataFormat),
                       .valueIsRequired = field.mtfValueIsRequired,
                       .rememberLastValue = field.mtfRememberLastValue,
                       .value = fromWire(field.mtfValue)});
    return result;
}

CheckpointDecision fromWire(const quillon::PushJobStatus &decision)
{
    // Only the job's name is cut off at the limit for short texts. Metadata and connection ids
    // pass at full length, and an empty list of connections stays empty.
    CheckpointDecision result{.metadata = fromWire(decision.jobRequiredMetadata), .jobName = shortTextFromWire(decision.jobName)};
    for (const std::string &id : decision.connectionIds)
        result.connectionIds << fromWire(id);
    return result;
}
