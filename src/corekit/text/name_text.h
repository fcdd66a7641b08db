#pragma once

#include <QByteArray>
#include <QString>

namespace ZECore {

// Replaces each character that no file name may hold by "_". Blanks, dots, slashes, backslashes and colons stay, so this is only
// for texts that are already known to be names.
QString sanitizeName(const QString &text);

// Makes one path component of any text: never "." or "..", at most 255 bytes, with its suffix kept.
QString sanitizeNameKeepTail(const QString &text);

// Like sanitizeNameKeepTail, for folders on FTP servers: in decomposed form, unless that is too long for a name with the number
// of a version. Korean letters take three times the bytes in it.
QString sanitizeFileName(const QString &text);

// Removes whole characters in front of the suffix until the name fits.
QString shortenName(const QString &name, int bytes);

// Tells a name from its namesakes: "a.pdf" and 2 give "a-2.pdf". The result has at most 255 bytes.
QString numberedName(const QString &name, int number);

// Frees the text of characters that XML cannot hold.
QString toSanitizedUtf8(const QString &text);

// Decodes the encoded words of a mail header, or its bytes when there are none. A malformed word stays as it is.
QString decodeMailHeaderText(const QByteArray &header);

} // namespace ZECore
