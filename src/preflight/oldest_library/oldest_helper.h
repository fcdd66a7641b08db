#pragma once

#include "preflight/oldest_library/api.h"
#include "preflight/protocol/engine.h"
#include "preflight/protocol/helper_folder.h"
#include "preflight/protocol/icc_profiles.h"
#include "preflight/protocol/job_settings.h"

namespace preflight {

// The commands of Velmora3Helper, over the library "CorvaneVelmoraLibraryAA". The settings live in the library and the report
// in its file, so nothing of a job stays here. The first library call that fails throws CommandError.
class OldestHelper
{
public:
    // Adds its commands to the protocol.
    explicit OldestHelper(LineProtocol &protocol);

    // Loads the library. When that fails the commands are served all the same, and those that need it fail.
    void startUp();

private:
    void process();
    void setMutator(MutatorKind kind, const Reference &reference);
    void configureVarnet();
    void configureColours();
    void processFile();
    void listMutators(MutatorKind kind);
    oldest::Int mutatorCount(MutatorKind kind);
    QString mutatorName(MutatorKind kind, oldest::Int index);
    oldest::Int findMutator(MutatorKind kind, const QString &name);
    void writeStatistics();
    void listMessages(const char *function);
    oldest::Handle openReport();
    void close(const char *function, oldest::Handle &handle);
    void ensureInitialised();
    void check(oldest::Int result);

    template<class... Arguments>
    void require(const char *function, Arguments... arguments)
    {
        check(m_library.call(function, arguments...));
    }

    LineProtocol &m_protocol;
    Parameters &m_parameters;
    HelperFolder m_folder;
    EngineLibrary m_library;
    IccProfiles m_iccProfiles;
    bool m_isInitialised = false;
};

} // namespace preflight
