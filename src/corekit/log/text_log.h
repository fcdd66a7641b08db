#pragma once

#include "corekit/log/log_message.h"

#include <QFile>

namespace ZECore {

// ServerLog.txt. At 20 MB it becomes ServerLog.1.txt and a new one begins. Used by one thread at a time.
class TextLog
{
public:
    void open(const QString &path, bool csv, bool verbose);
    void close();
    void setToFile(bool on) { toFile = on; } // off: only the error output, when that is wanted
    void add(const LogRecord &);
    void flush(); // what was added goes to the disk in one write

private:
    void rollOver();

    QFile file;
    QByteArray lines;
    bool csv = false, verbose = false, toFile = true;
};

} // namespace ZECore
