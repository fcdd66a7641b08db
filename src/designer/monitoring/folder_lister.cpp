#include "designer/monitoring/folder_lister.h"

#include "corekit/files/file_handler.h"
#include "corekit/files/folder_listing.h"
#include "designer/widgets/background.h"

#include <QDateTime>
#include <QElapsedTimer>

using ZECore::FileHandler;

namespace GuiLib {

namespace {

// Qt lists a folder that cannot be read as an empty one.
bool canBeListed(const QString &folder)
{
    std::error_code fault;
    const std::filesystem::directory_iterator entries(ZECore::diskPath(folder), fault);
    return !fault;
}

} // namespace

// A thread that asked a silent share for its files would never come back, and the pool has few.
QFuture<FolderChanges> changesIn(const QString &folder, const FolderListing &before)
{
    return inBackground([folder, before](QPromise<FolderChanges> &promise) {
        const std::optional<bool> isThere = FileHandler::exists(folder);
        if (!isThere || (*isThere && !canBeListed(folder)))
            return;
        QElapsedTimer timer;
        timer.start();
        FolderChanges changes;
        changes.listing.reserve(before.size());
        for (const QString &name : ZECore::namesIn(folder, ZECore::Names::OfAll)) {
            if (name.startsWith(u'.'))
                continue;
            // The server may have renamed or moved the job since its name was read.
            const QFileInfo file(folder + u'/' + name);
            const FileState state{file.isDir(), file.size(), file.lastModified().toMSecsSinceEpoch()};
            if (!file.exists() && FileHandler::presenceOf(file.filePath()) == ZECore::Presence::Gone)
                continue;
            const auto known = before.find(file.fileName());
            if (known == before.end() || *known != state)
                changes.changed << file.fileName();
            changes.listing.insert(known == before.end() ? file.fileName() : known.key(), state);
        }
        for (auto known = before.begin(); known != before.end(); ++known)
            if (!changes.listing.contains(known.key()))
                changes.removed << known.key();
        changes.time = std::chrono::milliseconds(timer.elapsed());
        promise.addResult(changes);
    });
}

QFuture<QSet<QString>> foldersIn(const QString &folder)
{
    return inBackground([folder](QPromise<QSet<QString>> &promise) {
        if (!FileHandler::isReachable(folder) || !canBeListed(folder))
            return;
        const QStringList names = ZECore::namesIn(folder, ZECore::Names::OfFolders);
        promise.addResult(QSet<QString>(names.begin(), names.end()));
    });
}

} // namespace GuiLib
