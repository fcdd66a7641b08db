#pragma once

#include "corekit/element/delivery.h"
#include "corekit/files/file_handler.h"

#include <QDir>

namespace configurators {

// One job in FlightCheck, which reads and writes files beside its program only. The job is copied into a folder there, and a
// command file says what to check. Nothing stays beside the program when this object is gone. Failures throw JobFailure.
class FlightCheckJob
{
public:
    FlightCheckJob(ZECore::JobRun &run, const QString &program);

    // Checks the job and describes the outcome. The job itself travels on, with the reports that the element asks for.
    void check(ZECore::CustomPartData &data);

private:
    void prepareFolder();
    QString copyIntoFolder(const QString &path) const;
    QString findMainFile(const QString &folder) const;
    void writeCommandFile(const QString &marker) const;
    void runProgram(const QString &marker) const;
    void describeOutcome(ZECore::CustomPartData &data) const;
    QString takeOutput(const QString &path, const QString &name, const QString &missingMessage) const;
    bool wantsReport() const;

    ZECore::JobRun &m_run;
    const QString m_program;
    const QDir m_programFolder;
    const QString m_folder;
    const QString m_resultFile;
    const QString m_reportFile;
    const QString m_commandFile;
    ZECore::FileAutoCleaner m_cleaner;
    // Relative to the program's folder.
    QString m_mainFile;
    QString m_groundControlsFile;
    QString m_groundControlsSet;
    QString m_reportType;
};

} // namespace configurators
