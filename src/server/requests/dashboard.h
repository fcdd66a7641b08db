#pragma once

#include <QString>

QString getDashboardData();                 // problem processes, jobs and transfers, each with its log record
bool retryDashboardItem(const QString &id); // "Job_...", "Process_...", "Transfer_..."
