#pragma once

#include <QString>

// Gives a mail's text the lines that its writer has typed. In the form "flowed", which Thunderbird and Apple Mail use, a long one
// comes in pieces, each of which ends in a blank. That one belongs to the text, unless the mail says that it is to be dropped.
QString joinFlowedLines(const QString &text, bool dropsBlanks);
