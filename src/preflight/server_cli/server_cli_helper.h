#pragma once

#include "preflight/protocol/helper_folder.h"
#include "preflight/protocol/icc_profiles.h"
#include "preflight/server_cli/reports.h"
#include "preflight/server_cli/task.h"

#include <optional>

namespace preflight {

// The commands of Velmora9Helper. Each task is a file "config.xml" for the program "VelmoraServerCLI", and the answers are read
// from the reports that the program leaves. Failures throw CommandError.
class ServerCliHelper
{
public:
    // Adds its commands to the protocol.
    explicit ServerCliHelper(LineProtocol &protocol);

    // Finds the program and checks its version.
    void startUp();

private:
    struct Run
    {
        int exitCode = 0;
        QByteArray output;
    };

    void process();
    void listMutators(MutatorKind kind);
    void listMessages(MessageKind kind);
    void writeStatistics();
    void queryMutators(MutatorKind kind);
    QString resolve(MutatorKind kind, const Reference &reference);
    void runServerCli(const QByteArray &configuration);
    std::optional<Run> runProgram(const QStringList &arguments);
    void requireTaskReport() const;

    LineProtocol &m_protocol;
    HelperFolder m_folder;
    const TaskPlaces m_places;
    IccProfiles m_iccProfiles;
    QString m_program;
    // The XML report of the last job, which may lie outside the helper's folder.
    QString m_xmlReport;
    bool m_hasLastRunFailed = false;
    QMap<MutatorKind, FilesByName> m_mutators;
};

} // namespace preflight
