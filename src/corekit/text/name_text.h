#pragma once

#include <QByteArray>
#include <QString>

namespace ZECore {

// Texts made fit for file names. Each character that no name may hold becomes "_"; blanks and dots stay.
QString sanitizeName(const QString &);                            // keeps / \ : ; only for names already known to be names
QString sanitizeNameKeepTail(const QString &);                    // one path component, never "." or "..", 255 bytes, suffix kept
QString sanitizeFileName(const QString &);                        // the same in decomposed form, for names on FTP servers
QString shortenName(const QString &, int bytes);                  // whole characters go, the suffix stays
QString toSanitizedUtf8(const QString &);                         // no characters that XML cannot hold
QString decodeMailHeaderText(const QByteArray &, bool local8Bit); // both hex cases; a bad word stays as it stands

} // namespace ZECore
