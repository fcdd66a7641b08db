// Conversions between the server's records and those of the service that several operations share.
#pragma once

#include "server/points/checkpoint.h"
#include "server/requests/server_parts.h"
#include "services/quillonH.h"

#include <vector>

// For a caller's text that goes into the log or a ticket: it is cut off at a length that no honest name has.
QString shortTextFromWire(const std::string &text);

std::vector<quillon::MetadataToFillClass> toWire(const QList<ZECore::MetadataToFill> &fields);
std::vector<quillon::MetadataToDisplayClass> toWire(const QList<ZECore::MetadataToDisplay> &fields);

// A size of 2 GiB or more becomes the largest number that the record can hold.
quillon::JobStatus toWire(const CheckpointJobInfo &job);

// The details of these jobs, which wait at the checkpoint.
std::vector<quillon::JobIdStatus> describeJobs(const Checkpoint &checkpoint, const QList<ZECore::IJT> &tickets);

QList<ZECore::MetadataToFill> fromWire(const std::vector<quillon::MetadataToFillClass> &fields);
CheckpointDecision fromWire(const quillon::PushJobStatus &decision);
