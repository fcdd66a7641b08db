#pragma once

#include <QByteArray>
#include <QString>

#include <libxml/parser.h>

namespace ZECore {

// Reads a document that may come from anybody, as xmlCtxtReadMemory() does. Null when it is no XML, when an XPathStop of this
// thread requests a stop, and when reading it would take hours or all memory: when an element has thousands of attributes, for
// example, which the library compares with each other. `error` then tells the line and the reason. The parser's callbacks are set
// here.
xmlDoc *readXml(xmlParserCtxt &parser, const QByteArray &document, const char *address, int options, QString &error);

} // namespace ZECore
