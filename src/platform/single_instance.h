#pragma once

#include "platform/paths.h"

#include <QObject>

namespace platform {

class SingleInstance : public QObject
{
    Q_OBJECT
public:
    explicit SingleInstance(const QString &id, const QString &lockFolder = runtimeFolder()); // tries at once to become the one; atomic, so two starts cannot both win
    bool isRunning() const;                                  // another process is the one
    bool sendMessage(const QString &text, int timeoutMs);    // true when the other process has taken the text
    void startDelivery();                                    // from now on messageReceived; what came before arrives first
signals:
    void messageReceived(const QString &text);               // in the thread of this object
};

} // namespace platform
