#pragma once

#include "corekit/log/log_message.h"

#include <QFuture>
#include <QObject>

#include <array>

namespace GuiLib {

struct LogSearch
{
    QStringList types;
    std::array<QStringList, 8> terms; // by column
    int lowestId = 0, highestId = 0;
};
struct LogPage
{
    QList<ZECore::LogRecord> records; // ascending ids
    int checked = 0;
    bool complete = false, databaseChanged = false;
};

// Reads and searches the server's log on a thread of its own; one reader a pane.
class LogDatabase : public QObject
{
public:
    bool open(const QString &path);                                              // read-only; never makes a file
    QFuture<LogPage> newest(int count), after(int id), search(LogSearch search); // a search reports progress and can be cancelled
};

} // namespace GuiLib
