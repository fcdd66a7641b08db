#pragma once

#include <QList>
#include <QStringList>

#include <optional>

namespace ZECore {

// What the server keeps in its data folder.
extern const QStringList dataFolderNames;

// Where an item lies after `from` has become `to`. Empty when it was not there, or when this is the new path already: the new
// place may lie in the old one, and a start that was cut off may have changed it.
std::optional<QString> movedPath(const QString &path, const QString &from, const QString &to);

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
