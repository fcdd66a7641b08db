#include "designer/monitoring/folder_lister.h"

#include <QDir>
#include <QtConcurrentRun>

namespace GuiLib {

QFuture<QList<QFileInfo>> filesIn(const QString &folder)
{
    return QtConcurrent::run([folder] {
        QList<QFileInfo> files = QDir(folder).entryInfoList(QDir::AllEntries | QDir::NoDotAndDotDot,
                                                            QDir::Name | QDir::DirsFirst | QDir::IgnoreCase | QDir::LocaleAware);
        for (QFileInfo &file : files)
            file.stat(); // here, not while painting
        return files;
    });
}

} // namespace GuiLib
