#pragma once

#include <stop_token>

struct SettingsValues;

// Removes what is past its time, beside normal work: tickets of jobs that have left the system, their datasets and their
// entries among the submitted jobs.
void cleanUpJobs(const SettingsValues &, std::stop_token);
