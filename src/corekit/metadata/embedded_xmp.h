#pragma once

#include <QByteArray>
#include <QString>

namespace ZECore {

// The XMP packet inside a file; empty when there is none or the file cannot be read. A PDF file answers with that of the
// document, not of a picture in it. Any thread; takes a moment for large files.
QByteArray readXmpPacket(const QString &path);

} // namespace ZECore
