#pragma once

#include <QFuture>
#include <QObject>
#include <QStringList>

namespace Pictora {

class WorkspaceCore : public QObject // owns everything; start-up and end
{
public:
    struct Options
    {
        QStringList files;
        quint16 serverPort = 0, watchdogPort = 0; // 0: from the settings
    };
    explicit WorkspaceCore(const Options &options); // tests make one like main does
    QFuture<bool> startUp();
    QFuture<bool> close(); // false: the user stayed
};

} // namespace Pictora
