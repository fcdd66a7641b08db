#pragma once

#include <QDateTime>
#include <QList>
#include <QString>

#include <optional>

namespace GuiLib {

// One thing that is in trouble, with its texts in the user's language.
struct DashboardProblem
{
    enum Category { Jobs, Transfers, Processes };

    Category category = Jobs;
    QString id;
    QDateTime time;
    QString module;
    QString flowId;
    QString flowName;
    QString elementId;
    QString elementName;

    // The name of the job's file, with its prefix.
    QString job;

    // Only a problem job has a path.
    QString path;

    QString message;
    bool isQueuedForRetry = false;

    bool operator==(const DashboardProblem &) const = default;
};

// Reads the server's answer to GetDashboardData. None when it is something else. May be called on any thread.
std::optional<QList<DashboardProblem>> readDashboardData(const QString &xml);

} // namespace GuiLib
