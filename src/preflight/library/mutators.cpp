#include "preflight/library/mutators.h"

#include "platform/paths.h"

#include <QDir>
#include <QScopeGuard>

using namespace Qt::StringLiterals;

namespace preflight {

void Mutators::list(MutatorKind kind, LineProtocol &protocol)
{
    const auto writeNames = qScopeGuard([&] {
        for (const QString &name : m_filesByName[kind].keys())
            protocol.writeLine(listKeyOf(kind) + name);
    });
    rebuild(kind);
}

QString Mutators::resolve(MutatorKind kind, const QString &name)
{
    if (!m_filesByName[kind].contains(name))
        rebuild(kind);
    return m_filesByName[kind].value(name, name);
}

void Mutators::rebuild(MutatorKind kind)
{
    // The library's own folders, by its numbers. A later one wins when two files have one name.
    static const QList<cvl::Int> profileFolders{1, 5, 2};
    static const QList<cvl::Int> actionListFolders{3, 6, 4};
    const bool wantsProfiles = kind == MutatorKind::Profile;
    m_filesByName.remove(kind);
    m_visited.clear();
    m_library.ensureInitialised();
    // The element kills a helper after any failure, so the cache can't wait for the helper's end.
    const auto saveCache = qScopeGuard([this] { m_cache.save(); });
    if (m_library.generation() == Generation::Newer) {
        for (const cvl::Int number : wantsProfiles ? profileFolders : actionListFolders)
            m_library.check(walkLibraryFolder(kind, number));
        return;
    }
    const QString subfolder = wantsProfiles ? u"/Corvane Prefs Folder/PDF Profiles"_s : u"/Corvane Prefs Folder/Action Lists"_s;
    for (const auto root : {platform::SpecialFolder::MachineData, platform::SpecialFolder::UserData})
        scanMutatorFolder(kind, platform::specialFolderPath(root) + subfolder);
}

cvl::Int Mutators::walkLibraryFolder(MutatorKind kind, cvl::Int folderNumber)
{
    cvl::Handle iterator = 0;
    const cvl::CreateIterator create{.kind = cvl::MutatorIterator, .iterator = &iterator};
    m_library.require("CreateIterator", &create);
    const cvl::StartIteratorMutator start{.folderNumber = folderNumber, .iterator = iterator};
    cvl::Int result = m_library.call("StartIteratorMutator", &start);
    if (result == cvl::Success)
        result = walk(kind, iterator);
    m_library.call("EndIterator", iterator);
    return result == cvl::NoFurtherItem ? cvl::Success : result;
}

// A subfolder that can't be read is left out.
void Mutators::walkSubfolder(MutatorKind kind, const QString &path)
{
    cvl::Handle iterator = 0;
    const cvl::CreateIterator create{.kind = cvl::FolderIterator, .iterator = &iterator};
    if (!isFirstVisit(path) || m_library.call("CreateIterator", &create) != cvl::Success)
        return;
    const cvl::FilePath folder{.path = wide(path), .style = cvl::Composed};
    const cvl::StartIteratorFolder start{.folder = &folder, .iterator = iterator};
    if (m_library.call("StartIteratorFolder", &start) == cvl::Success)
        walk(kind, iterator);
    m_library.call("EndIterator", iterator);
}

// Returns the result that has ended the walk.
cvl::Int Mutators::walk(MutatorKind kind, cvl::Handle iterator)
{
    const cvl::Int wanted = kind == MutatorKind::Profile ? cvl::ProfileItem : cvl::ActionListItem;
    while (true) {
        cvl::QueryType item{.iterator = iterator};
        if (const cvl::Int result = m_library.call("QueryType", &item); result != cvl::Success)
            return result;
        if (item.type == cvl::FolderItem)
            walkSubfolder(kind, pathAt(iterator));
        else if (item.type == wanted)
            addFile(kind, pathAt(iterator));
        if (const cvl::Int result = m_library.call("NextIterator", iterator); result != cvl::Success)
            return result;
    }
}

// Empty when the library can't tell it.
QString Mutators::pathAt(cvl::Handle iterator)
{
    constexpr cvl::Int capacity = 4094;
    CvlTextBuffer path(capacity);
    const cvl::GetIteratorPath request{.iterator = iterator, .path = path.block()};
    return m_library.call("GetIteratorPath", &request) == cvl::Success ? path.text() : QString();
}

void Mutators::scanMutatorFolder(MutatorKind kind, const QString &folder)
{
    if (!isFirstVisit(folder))
        return;
    for (const QFileInfo &entry : QDir(folder).entryInfoList(QDir::Files | QDir::Dirs | QDir::NoDotAndDotDot)) {
        if (entry.isDir())
            scanMutatorFolder(kind, entry.absoluteFilePath());
        else
            addFile(kind, entry.absoluteFilePath());
    }
}

// False also for a folder that does not exist.
bool Mutators::isFirstVisit(const QString &folder)
{
    const QString realPath = QFileInfo(folder).canonicalFilePath();
    if (realPath.isEmpty() || m_visited.contains(realPath))
        return false;
    m_visited.insert(realPath);
    return true;
}

void Mutators::addFile(MutatorKind kind, const QString &path)
{
    if (const std::optional<QString> name = lookupMutatorName(path))
        m_filesByName[kind].insert(*name, QFileInfo(path).absoluteFilePath());
}

// None when the library can't read the file.
std::optional<QString> Mutators::lookupMutatorName(const QString &path)
{
    constexpr cvl::Int capacity = 2046;
    if (const std::optional<QString> cached = m_cache.nameOf(path))
        return cached;
    cvl::Handle mutator = 0;
    const cvl::FilePath file{.path = wide(path), .style = cvl::Composed};
    const cvl::CreateMutator create{.path = &file, .mutator = &mutator};
    CvlTextBuffer name(capacity);
    cvl::MutatorInfo info{.name = name.block()};
    const cvl::GetMutatorInfo request{.mutator = &mutator, .info = &info};
    const bool isRead = m_library.call("CreateMutatorHandle", &create) == cvl::Success &&
                        m_library.call("GetMutatorInfo", &request) == cvl::Success;
    m_library.call("DeleteMutatorHandle", &mutator);
    if (!isRead)
        return std::nullopt;
    m_cache.enter(path, name.text());
    return name.text();
}

} // namespace preflight
