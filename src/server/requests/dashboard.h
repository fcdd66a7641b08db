#pragma once

#include <QString>

// The problem processes, jobs and transfers as XML, each with its log record.
QString getDashboardData();

// The id is one from the dashboard data, and begins with "Job_", "Process_" or "Transfer_".
bool retryDashboardItem(const QString &id);
