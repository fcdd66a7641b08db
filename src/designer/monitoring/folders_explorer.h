#pragma once

#include <QTreeView>

namespace Pictora {

class FoldersExplorer : public QTreeView // the folders of the machine
{
public:
    FoldersExplorer();
    void selectPath(const QString &path);
};

} // namespace Pictora
