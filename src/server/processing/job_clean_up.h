#pragma once

#include <QStringList>

#include <stop_token>

struct SettingsValues;

// Removes what is past its time, beside normal work: tickets of jobs that have left the system, and their datasets.
// Returns the ids of these jobs.
QStringList cleanUpJobs(const SettingsValues &settings, std::stop_token stop);
