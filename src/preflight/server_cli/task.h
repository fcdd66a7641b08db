#pragma once

#include "preflight/protocol/icc_profiles.h"
#include "preflight/protocol/job_settings.h"

// The tasks of the command-line program, each as the bytes of a "config.xml" in UTF-8.
namespace preflight {

struct TaskPlaces
{
    // For the program's own temporary files.
    QString folder;
    QString taskReport;
};

// The files of a job that the parameters don't give directly.
struct ProcessFiles
{
    // Empty when there is none.
    QString profile;
    QStringList actionLists;
    QString xmlReport;
};

// Asks for the names and files of the installed profiles or action lists.
QByteArray queryTask(const TaskPlaces &places, MutatorKind kind);

// Preflights one file.
QByteArray processTask(const TaskPlaces &places, Parameters &parameters, const ProcessFiles &files, const IccProfiles &profiles);

} // namespace preflight
