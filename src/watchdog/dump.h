#pragma once

#include "foundation/errors/exception.h"

#include <QString>
#include <QStringList>

// Trace lines, for who looks for a fault: whole lines to the channels that the command line turned on. Any thread. A channel
// that fails is turned off; the watchdog goes on.
struct KRDDump
{
    enum Channel { StandardOutput = 1, SystemLog = 2, File = 4, Terminal = 8 };
    static void turnOn(Channel channel, const QString &file = {});

    // The level runs from 0 to 6; any other number counts as 3.
    static void setShownLevel(int level);

    // The line is written when its level is at most the shown one.
    static void write(const QString &line, int level = 3);
};

// "log.txt", for everybody: one line for each event (by its code in foundation's messages.txt), text and failure.
// Later lines are appended to this file.
void OpenLogFile(const QString &path);

void LogEvent(int code, const QStringList &arguments);
void LogText(const QString &text);
void LogException(const GException &error, const QString &where);
