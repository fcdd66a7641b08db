#include "designer/monitoring/folder_lister.h"

#include <QDir>
#include <QPromise>
#include <QThreadPool>

namespace GuiLib {

QFuture<QList<QFileInfo>> filesIn(const QString &folder)
{
    auto promise = std::make_shared<QPromise<QList<QFileInfo>>>();
    promise->start();
    QThreadPool::globalInstance()->start([promise, folder] {
        QList<QFileInfo> files = QDir(folder).entryInfoList(QDir::AllEntries | QDir::NoDotAndDotDot,
                                                            QDir::Name | QDir::DirsFirst | QDir::IgnoreCase | QDir::LocaleAware);
        for (QFileInfo &file : files)
            file.stat(); // here, not while painting
        promise->addResult(files);
        promise->finish();
    });
    return promise->future();
}

} // namespace GuiLib
