#pragma once

#include <QString>
#include <QStringList>

namespace ZECore {

class CountManager
{
public:
    static CountManager &instance();       // never dies
    static void finalize();                // closes it; every later call is harmless and answers empty
    bool setFileName(const QString &path); // false only when the folder cannot be written
    quint64 getNextFlowId(const QStringList &inUse), getNextArrivalStamp();
    QString getNextPrefix();
};

} // namespace ZECore
