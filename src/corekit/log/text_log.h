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

    // When off, records go only to the error output, and only in verbose mode.
    void setToFile(bool on) { m_toFile = on; }
    void add(const LogRecord &);

    // Writes all added records to the disk at once.
    void flush();

private:
    bool isInPlace() const;
    void rollOver();

    QFile m_file;
    QByteArray m_lines;
    bool m_csv = false;
    bool m_verbose = false;
    bool m_toFile = true;
};

} // namespace ZECore
