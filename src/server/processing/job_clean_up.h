#pragma once

#include <QStringList>

#include <stop_token>

class FlowRegistry;
struct SettingsValues;

// The server keeps the files of some jobs that wait. When their flow has been removed meanwhile, their users get them back.
void returnJobsOfRemovedFlows(std::stop_token stop);

// Removes what is past its time, beside normal work: tickets of jobs that have left the system, and their datasets. A job has not
// left it while it lies where another flow takes its jobs, though that may do so only after the weekend. The time of a job whose
// file has vanished counts from the first clean-up that missed it. Returns the ids of the removed jobs.
QStringList cleanUpJobs(const SettingsValues &settings, const FlowRegistry &flows, std::stop_token stop);
