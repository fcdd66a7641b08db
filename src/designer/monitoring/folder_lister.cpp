#include "designer/monitoring/folder_lister.h"

#include "corekit/files/file_handler.h"

#include <QDir>
#include <QtConcurrentRun>

using ZECore::FileHandler;

namespace GuiLib {

// A thread that asked a silent share for its files would never come back, and the pool has few.
QFuture<QList<QFileInfo>> filesIn(const QString &folder)
{
    return QtConcurrent::run([folder](QPromise<QList<QFileInfo>> &promise) {
        if (!FileHandler::exists(folder))
            return;
        QList<QFileInfo> files = QDir(folder).entryInfoList(QDir::AllEntries | QDir::NoDotAndDotDot, QDir::Unsorted);
        for (QFileInfo &file : files)
            file.stat(); // here, not while painting
        promise.addResult(files);
    });
}

QFuture<QSet<QString>> foldersIn(const QString &folder)
{
    return QtConcurrent::run([folder](QPromise<QSet<QString>> &promise) {
        if (!FileHandler::isReachable(folder) || !QFileInfo(folder).isReadable())
            return;
        const QStringList names = QDir(folder).entryList(QDir::Dirs | QDir::Hidden | QDir::NoDotAndDotDot, QDir::Unsorted);
        promise.addResult(QSet<QString>(names.begin(), names.end()));
    });
}

} // namespace GuiLib
