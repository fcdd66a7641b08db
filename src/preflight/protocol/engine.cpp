/*
 * Finds the engine's folder through the record of its installed program, and loads a shared
 * library from that folder. A missing record and a failed load throw code 1, a missing library
 * file code 2. Until load() has succeeded, EngineLibrary::call() answers with notThere.
 */
#include "preflight/protocol/engine.h"

#include "platform/installed_programs.h"
#include "preflight/protocol/line_protocol.h"

#include <QFileInfo>

using namespace Qt::StringLiterals;

namespace preflight {

static constexpr int cannotLoad = 1;
static constexpr int libraryIsMissing = 2;

// The two names differ only in the space.
static QString nameOf(EngineRecord record)
{
    return record == EngineRecord::Newer ? u"Velmora Server"_s : u"VelmoraServer"_s;
}

QString engineFolder(EngineRecord record)
{
    const QList<platform::InstalledProgram> programs = platform::installedPrograms(nameOf(record));
    // The first program found decides. Its path names a file, so absolutePath() gives the folder
    // around it.
    return programs.isEmpty() ? QString() : QFileInfo(programs.first().path).absolutePath();
}

// The text speaks of the Windows registry because it is part of the protocol.
QString requireEngineFolder(EngineRecord record)
{
    const QString folder = engineFolder(record);
    const QString key = uR"(HKEY_LOCAL_MACHINE\SOFTWARE\Microsoft\Windows\CurrentVersion\App Paths\%1.exe)"_s.arg(nameOf(record));
    if (folder.isEmpty())
        throw CommandError{cannotLoad, u"Could not get the Path value from the RegKey = %1"_s.arg(key)};
    return folder;
}

void EngineLibrary::load(const QString &folder, const QString &name)
{
    const QString basePath = folder + u'/' + name;
    const QString path = basePath + ".so"_L1;
    // Checked apart from the loading, which can also fail for a file that exists, for instance
    // when a library it depends on is absent.
    if (!QFileInfo::exists(path))
        throw CommandError{libraryIsMissing, u"Dll does not exist = %1"_s.arg(path)};
    m_library.setFileName(path);
    if (!m_library.load())
        throw CommandError{cannotLoad, "Failed to load Velmora library: "_L1 + basePath};
}

} // namespace preflight
