#pragma once

#include "configurators/velmora_server/preflight_helper.h"
#include "configurators/velmora_server/summary.h"

class Tidewell;

namespace configurators {

// Takes one job through the helper. The PDF goes to the data connections and the report to the log connections, at the level
// of the worst finding. Any failure fails the job.
class PreflightJob
{
public:
    PreflightJob(Tidewell &element, Job &job, PreflightHelper &helper);

    void run();

private:
    void choosePaths();
    QString copyWithoutPrefix() const;
    QStringList packet() const;
    void sendSettings();
    HelperReply execute(const QString &command);
    void writeSummary(const Findings &findings) const;
    void sendResults(const Findings &findings) const;

    Tidewell &m_element;
    Job &m_job;
    PreflightHelper &m_helper;
    const std::stop_token m_stop;
    const QString m_reportType;
    QString m_inputPath;
    QString m_outputPath;
    QString m_reportPath;
    // Both are empty when no additional XML report is wanted.
    QString m_datasetName;
    QString m_datasetPath;
};

} // namespace configurators
