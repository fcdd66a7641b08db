// Jobs whose content says which one they are, for tests that count what has arrived.
#pragma once

#include <QByteArray>
#include <QStringList>

QByteArray contentOfJob(int number);

// Writes the jobs `first` to `last - 1` into the folder.
void dropJobs(const QString &folder, int first, int last);

// Hidden files too.
QStringList filesIn(const QString &folder);

// The folder must hold each of the first `count` jobs once and undamaged, and nothing else.
void expectEachJobOnce(const QString &folder, int count);

// The number in this environment variable, by which a test is made longer; else the usual one.
int numberFromEnvironment(const char *variable, int usual);
