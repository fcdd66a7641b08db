/*
 * Turns paths below an old data folder into paths below the new one. The constructor looks at both
 * folders and keeps pairs of old and new places, which follow() later hands to flows and tickets;
 * movedPath() translates one path by one pair of folders.
 */
#include "corekit/files/moved_data.h"

#include "corekit/files/file_handler.h"
#include "corekit/files/folder_listing.h"
#include "platform/mounts.h"

#include <QDir>

using namespace Qt::StringLiterals;

namespace ZECore {

const QStringList dataFolderNames{u"temp"_s,
                                  u"backing"_s,
                                  u"tickets"_s,
                                  u"datasets"_s,
                                  u"PropertySets"_s,
                                  u"flows"_s,
                                  u"settings"_s,
                                  u"logs"_s,
                                  u"ProblemFiles"_s,
                                  u"taken"_s,
                                  u"XML logs"_s,
                                  u"scripted-plugins"_s,
                                  u"third-party-plugins"_s,
                                  u"running scripts"_s,
                                  u"files of timers"_s};

std::optional<QString> movedPath(const QString &path, const QString &from, const QString &to)
{
    // When "/data" has become "/data/new", "/data/new/x" stays as it is, or it would turn into
    // "/data/new/new/x". Without such nesting, "/old/in/a.pdf" becomes "/new/in/a.pdf".
    const bool isMoved = platform::isWithin(to, from) && platform::isWithin(path, to);
    return platform::isWithin(path, from) && !isMoved ? std::optional(to + path.mid(from.size())) : std::nullopt;
}

MovedData::MovedData(const QString &oldRoot, const QString &newRoot)
{
    // Whoever tries out a copy of an installation must not get the jobs that are meant for the original.
    if (FileHandler::isReachable(oldRoot + "/settings") || FileHandler::isReachable(oldRoot + "/machine")) {
        m_paths.append({oldRoot, newRoot});
        return;
    }
    const bool isWholeInstallation = QDir(newRoot).exists(u"machine"_s);
    // Only a definite no from exists() counts below. Its empty answer, for a share that is silent,
    // does not equal false, so by that test alone such a name gets no pair.
    for (const QString &name : namesIn(newRoot, Names::OfAll)) {
        // Beside moved data, another customer's hot folder may have the same name.
        if (isWholeInstallation || dataFolderNames.contains(name) || FileHandler::exists(oldRoot + '/' + name) == false)
            m_paths.append({oldRoot + '/' + name, newRoot + '/' + name});
    }
}

} // namespace ZECore
