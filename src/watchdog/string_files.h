#pragma once

#include <QString>

// For translators: when "CorvaneStringFiles.prefs" lies beside the program, all message texts are written below the
// "OutputFolder" that it names, under the name of this run.
void exportStringFiles(const QString &runName);
