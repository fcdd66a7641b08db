#include "corekit/xml/xml_reading.h"

#include "corekit/text/encode.h"
#include "corekit/xml/xpath_stop.h"

#include <QRegularExpression>
#include <QStringConverter>

#include <libxml/SAX2.h>

#include <limits>
#include <unistd.h>

using namespace Qt::StringLiterals;

namespace ZECore {

namespace {

// The number of attributes in a tag that begins here.
qsizetype countAttributes(QByteArrayView tag)
{
    qsizetype count = 0;
    char quote = '\0';
    for (const char c : tag) {
        if (quote != '\0')
            quote = c == quote ? '\0' : quote;
        else if (c == '>')
            break;
        else if (c == '"' || c == '\'')
            quote = c;
        else
            count += c == '=';
    }
    return count;
}

// The library compares each attribute of an element with all others of it, so fifty thousand would take many seconds. Attributes
// that a definition gives to an element are compared at each place where that element stands.
bool wouldTakeHours(QByteArrayView xml)
{
    constexpr qsizetype mostAttributes = 5000;
    constexpr qsizetype shortestAttribute = 5;
    constexpr double mostComparisons = 1e10;
    double tags = 0;
    double quotesInDefinitions = 0;
    for (qsizetype start = xml.indexOf('<'); start >= 0; ++tags) {
        const qsizetype next = xml.indexOf('<', start + 1);
        const QByteArrayView tag = xml.sliced(start, (next < 0 ? xml.size() : next) - start);
        if (tag.size() > mostAttributes * shortestAttribute && !tag.startsWith("<!") && countAttributes(tag) > mostAttributes)
            return true;
        if (tag.startsWith("<!ATTLIST"))
            quotesInDefinitions += double(tag.count('"') + tag.count('\''));
        start = next;
    }
    const double defined = quotesInDefinitions / 2;
    return defined * defined * tags > mostComparisons;
}

// In another encoding, the marks of an element may be other bytes. Empty when the encoding is not known.
QByteArray inUtf8(const QByteArray &document)
{
    static const QRegularExpression declaration(uR"(^\x{FEFF}?<\?xml\s[^>]*?encoding\s*=\s*["']([^"']*))"_s);
    constexpr QByteArrayView utf8 = "UTF-8";
    const auto unicode = QStringConverter::encodingForData(document, u'<');
    QByteArray encoding = unicode ? QByteArray(QStringConverter::nameForEncoding(*unicode)) : utf8.toByteArray();
    const QString start = Helmfern::Encode::decodeWith(encoding, document.first(document.indexOf('>') + 1));
    const QRegularExpressionMatch declared = declaration.match(start);
    const QByteArray name = declared.captured(1).toLatin1().toUpper();
    // Some web shops write UTF-8 and call it UTF-16, which would have been recognized.
    if (!unicode && declared.hasMatch() && !name.startsWith("UTF-16"))
        encoding = name;
    if (encoding == utf8 && (name == utf8 || !declared.hasMatch()))
        return document;
    QString text = Helmfern::Encode::decodeWith(encoding, document);
    if (declared.hasMatch() && !text.isEmpty())
        text.replace(declared.capturedStart(1), declared.capturedLength(1), QLatin1StringView(utf8));
    return text.toUtf8();
}

const QString takesTooMuch = u"it would take too much time or memory"_s;

// What the callbacks of one parser share.
struct Reading
{
    // How many more elements, attributes and namespaces the document may have.
    qsizetype allowance;

    // The first one counts. The others often only follow from it.
    QString &error;
};

Reading &readingOf(const xmlParserCtxt &parser)
{
    return *static_cast<Reading *>(parser._private);
}

// Whoever listens on this thread hears of it, too.
void noteError(void *user, xmlErrorPtr fault)
{
    QString &error = readingOf(*static_cast<xmlParserCtxt *>(user)).error;
    if (fault->level == XML_ERR_FATAL && error.isEmpty())
        error = u"line %1: %2"_s.arg(fault->line).arg(QString::fromUtf8(fault->message).simplified());
    if (xmlStructuredError)
        xmlStructuredError(xmlStructuredErrorContext, fault);
}

// There is no document then.
void refuseXml(xmlParserCtxt &parser)
{
    readingOf(parser).error = takesTooMuch;
    xmlStopParser(&parser);
    parser.wellFormed = 0;
}

// An entity may hold elements or definitions whose first character is written as a reference. Here all references are filled in.
void addEntity(void *user, const xmlChar *name, int type, const xmlChar *publicId, const xmlChar *address, xmlChar *content)
{
    auto &parser = *static_cast<xmlParserCtxt *>(user);
    const QByteArrayView text(reinterpret_cast<const char *>(content));
    if (text.contains("<!ATTLIST") || wouldTakeHours(text))
        refuseXml(parser);
    else
        xmlSAX2EntityDecl(user, name, type, publicId, address, content);
}

// The libraries call themselves for each level when they copy or free a tree, so a deeper one would use up the stack.
constexpr int deepestElement = 10000;

void beginElement(void *user, const xmlChar *name, const xmlChar *prefix, const xmlChar *address, int namespaceCount,
                  const xmlChar **namespaces, int attributeCount, int defaultedCount, const xmlChar **attributes)
{
    auto &parser = *static_cast<xmlParserCtxt *>(user);
    qsizetype &allowance = readingOf(parser).allowance;
    allowance -= 1 + namespaceCount + attributeCount;
    if (allowance < 0 || parser.nodeNr >= deepestElement || XPathStop::token().stop_requested())
        return refuseXml(parser);
    xmlSAX2StartElementNs(user, name, prefix, address, namespaceCount, namespaces, attributeCount, defaultedCount, attributes);
}

} // namespace

xmlDoc *readXml(xmlParserCtxt &parser, const QByteArray &document, const char *address, int options, QString &error)
{
    const QByteArray text = inUtf8(document);
    constexpr int bytesThatTell = 4;
    const bool isReadable =
        text.size() >= bytesThatTell && text.size() <= std::numeric_limits<int>::max() &&
        xmlDetectCharEncoding(reinterpret_cast<const unsigned char *>(text.constData()), bytesThatTell) <= XML_CHAR_ENCODING_UTF8;
    if (!isReadable || wouldTakeHours(text)) {
        error = isReadable ? takesTooMuch : u"it is empty, or in an unknown encoding"_s;
        return nullptr;
    }
    // However short elements, attributes and namespaces are, they take much memory, and may have a quarter of the machine's. A
    // few definitions can give each element thousands that nobody has written.
    constexpr qsizetype bytesOfPart = 500;
    const qsizetype mostParts = qsizetype(::sysconf(_SC_PHYS_PAGES)) * ::sysconf(_SC_PAGESIZE) / 4 / bytesOfPart;
    constexpr qsizetype mostFilledIn = 1'000'000;
    constexpr qsizetype shortestPart = 4;
    error.clear();
    Reading reading{std::min(mostFilledIn + text.size() / shortestPart, mostParts), error};
    parser._private = &reading;
    parser.sax->serror = noteError;
    parser.sax->entityDecl = addEntity;
    parser.sax->startElementNs = beginElement;
    return xmlCtxtReadMemory(&parser, text.constData(), int(text.size()), address, nullptr, options);
}

} // namespace ZECore
