#pragma once

#include <QList>
#include <QStringList>

namespace ZECore {

// What the server keeps in its data folder.
extern const QStringList dataFolderNames;

// What has moved from one data folder to another. Others may keep things in the old one, such as hot folders, which stay there.
class MovedData
{
public:
    // Looks into both folders.
    MovedData(const QString &oldRoot, const QString &newRoot);

    // Gives a flow or a ticket the new paths, and tells whether there were any.
    template<class Item>
    bool follow(Item &item) const
    {
        bool isChanged = false;
        for (const Path &path : m_paths)
            isChanged |= item.updatePath(path.before, path.now);
        return isChanged;
    }

private:
    struct Path
    {
        QString before;
        QString now;
    };

    QList<Path> m_paths;
};

} // namespace ZECore
