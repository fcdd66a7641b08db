#include "preflight/library/library_helper.h"

using namespace Qt::StringLiterals;

namespace preflight {

LibraryHelper::LibraryHelper(LineProtocol &protocol, Generation generation)
    : m_folder(u"VelmoraHelper"_s), m_library(generation), m_mutators(m_library)
{
    protocol.addCommand(u"Process"_s,
                        [&] { m_process.emplace(m_library, protocol.parameters(), m_iccProfiles).run(m_mutators); });
    protocol.addCommand(u"FinalizeProcess"_s, [&] { m_process.reset(); });
    protocol.addListCommand(u"GetStats"_s, [&] { lastProcess().writeStatistics(protocol); });
    protocol.addListCommand(u"ListErrors"_s, [&] { lastProcess().writeMessages("GetError", protocol); });
    protocol.addListCommand(u"ListWarnings"_s, [&] { lastProcess().writeMessages("GetWarning", protocol); });
    protocol.addListCommand(u"ListFixes"_s, [&] { lastProcess().writeMessages("GetFix", protocol); });
    protocol.addListCommand(u"ListProfiles"_s, [&] { m_mutators.list(MutatorKind::Profile, protocol); });
    protocol.addListCommand(u"ListActions"_s, [&] { m_mutators.list(MutatorKind::ActionList, protocol); });
    m_iccProfiles.addListCommands(protocol);
}

LibraryHelper::~LibraryHelper()
{
    m_process.reset();
    m_library.call("Finalize");
}

// Each generation needs its own record, but the newer installation's library serves both.
void LibraryHelper::startUp()
{
    const bool isNewer = m_library.generation() == Generation::Newer;
    m_folder.make();
    const QString ownFolder = requireEngineFolder(isNewer ? EngineRecord::Newer : EngineRecord::Older);
    const QString newerFolder = engineFolder(EngineRecord::Newer);
    const QString folder = newerFolder.isEmpty() ? ownFolder : newerFolder;
    m_iccProfiles.scanInstalled(folder);
    // Generation 8 needs this library, which the system would not find in the engine's folder. An engine may do without it.
    if (isNewer)
        QLibrary(folder + "/xerces-c_2_8"_L1).load();
    m_library.load(folder, u"VelmoraLibraryAB"_s);
}

ProcessState &LibraryHelper::lastProcess()
{
    constexpr int notProcessed = -1;
    if (!m_process)
        throw CommandError{notProcessed, u"Not processed yet"_s};
    return *m_process;
}

} // namespace preflight
