#include "designer/monitoring/folder_lister.h"

#include <QDir>
#include <QtConcurrentRun>

namespace GuiLib {

QFuture<QList<QFileInfo>> filesIn(const QString &folder)
{
    return QtConcurrent::run([folder] {
        QList<QFileInfo> files = QDir(folder).entryInfoList(QDir::AllEntries | QDir::NoDotAndDotDot, QDir::Unsorted);
        for (QFileInfo &file : files)
            file.stat(); // here, not while painting
        return files;
    });
}

QFuture<QSet<QString>> foldersIn(const QString &folder)
{
    return QtConcurrent::run([folder] {
        const QStringList names = QDir(folder).entryList(QDir::Dirs | QDir::Hidden | QDir::NoDotAndDotDot, QDir::Unsorted);
        return QSet<QString>(names.begin(), names.end());
    });
}

} // namespace GuiLib
