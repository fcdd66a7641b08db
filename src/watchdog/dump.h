#pragma once

#include "foundation/errors/exception.h"

#include <QString>
#include <QStringList>

// Writes trace lines for debugging to the channels that the command line has turned on. Any thread. A channel
// that fails is turned off; the watchdog goes on.
struct KRDDump
{
    enum Channel { StandardOutput = 1, SystemLog = 2, File = 4, Terminal = 8 };

    static constexpr int normalLevel = 3;
    static constexpr int detailLevel = 6;

    static void turnOn(Channel channel, const QString &file = {});

    // The level runs from 0 to detailLevel; any other number counts as normalLevel.
    static void setShownLevel(int level);

    // The line is written when its level is at most the shown one.
    static void write(const QString &line, int level = normalLevel);
};

// Opens the log for operators, "log.txt". Without it the watchdog runs on, and only traces.
void OpenLogFile(const QString &path);

// Each of these appends one line to the log. An event's code names its text in foundation's messages.txt.
void LogEvent(int code, const QStringList &arguments);
void LogText(const QString &text);
void LogException(const GException &error, const QString &where);
