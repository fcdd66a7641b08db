#pragma once

#include <QList>
#include <QString>

namespace ZECore {

class Flow;

// What has moved from one data folder to another. Others may keep things in the old one, such as hot folders, which stay there.
class MovedData
{
public:
    // Looks into both folders.
    MovedData(const QString &oldRoot, const QString &newRoot);

    // Gives the flow the new paths, and tells whether there were any.
    bool follow(Flow &flow) const;

private:
    struct Path
    {
        QString before;
        QString now;
    };

    QList<Path> m_paths;
};

} // namespace ZECore
