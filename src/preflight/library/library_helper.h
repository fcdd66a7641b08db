#pragma once

#include "preflight/library/process_state.h"
#include "preflight/protocol/helper_folder.h"

namespace preflight {

// The commands of Velmora8Helper and Velmora4Helper, which load the engine's library into their own process.
class LibraryHelper
{
public:
    // Adds its commands to the protocol.
    LibraryHelper(LineProtocol &protocol, Generation generation);
    ~LibraryHelper();

    // Loads the library, or throws CommandError. The commands are served all the same, and those that need it fail.
    void startUp();

private:
    ProcessState &lastProcess();

    HelperFolder m_folder;
    CvlLibrary m_library;
    IccProfiles m_iccProfiles;
    Mutators m_mutators;
    std::optional<ProcessState> m_process;
};

} // namespace preflight
