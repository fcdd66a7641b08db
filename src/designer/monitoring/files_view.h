#pragma once

#include "designer/canvas/flow_view.h"
#include "designer/connection/request_collector.h"

#include <QWidget>

namespace Pictora {

class FilesView : public QWidget // jobs in the folders of the selected elements, or a plain folder
{
public:
    FilesView(RequestCollector &requests, OstrelConnection &connection);
    void showBackingFolders(const QString &flowId, const QList<BackingFolderInfo> &folders);
    void showFolder(const QString &path);
    void showJob(const QString &path);
};

} // namespace Pictora
