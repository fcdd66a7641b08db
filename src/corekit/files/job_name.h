#pragma once

#include <QString>

namespace ZECore {

// Static, needs no registry: the designer asks for every painted cell
// prefix = 7 characters: a digit, five of 0-9 A-Z without I L O U, a check character. "_draft_v2.pdf" is no job.
struct JobName {
    static QString getPrefix(const QString &fileName);  // empty when there is none
    static QString fileNameWithoutPrefix(const QString &fileName);
    static QString filePathWithoutPrefix(const QString &path);
    static QString fixupUnallowedSymbols(const QString &);  // the same as sanitizeNameKeepTail
    static QString make(const QString &prefix, const QString &name);  // drops an old prefix, makes the name legal, at most 255 bytes
};

} // namespace ZECore
