#pragma once

#include "preflight/library/cvl_library.h"
#include "preflight/library/name_cache.h"
#include "preflight/protocol/job_settings.h"

#include <QSet>

namespace preflight {

// The installed preflight profiles and action lists, by their display names. Generation 8 finds them through the library's
// iterators; for generation 4 we walk the folders ourselves. Failures of the library throw CommandError.
class Mutators
{
public:
    explicit Mutators(CvlLibrary &library) : m_library(library) {}

    // Searches again and writes one line for each name. After a failure these are the names found until then.
    void list(MutatorKind kind, LineProtocol &protocol);

    // The file with that display name. An unknown name is searched for once more, and else passed on as it is.
    QString resolve(MutatorKind kind, const QString &name);

private:
    void rebuild(MutatorKind kind);
    cvl::Int walkLibraryFolder(MutatorKind kind, cvl::Int folderNumber);
    void walkSubfolder(MutatorKind kind, const QString &path);
    cvl::Int walk(MutatorKind kind, cvl::Handle iterator);
    QString pathAt(cvl::Handle iterator);
    void scanMutatorFolder(MutatorKind kind, const QString &folder);
    bool isFirstVisit(const QString &folder);
    void addFile(MutatorKind kind, const QString &path);
    std::optional<QString> lookupMutatorName(const QString &path);

    CvlLibrary &m_library;
    NameCache m_cache;
    QMap<MutatorKind, QMap<QString, QString>> m_filesByName;
    // The real folders of the present search; links may form a circle.
    QSet<QString> m_visited;
};

} // namespace preflight
