#include "corekit/xml/xml_reading.h"

#include "corekit/text/encode.h"
#include "corekit/xml/xpath_stop.h"
#include "platform/spare_memory.h"

#include <QRegularExpression>
#include <QStringConverter>

#include <libxml/SAX2.h>

#include <limits>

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

// However short the parts of a document are, such as elements and attributes, each takes much memory.
constexpr qsizetype bytesOfPart = 500;

// What the callbacks of one parser share.
struct Reading
{
    // How many more bytes the document may take.
    qsizetype allowance;

    // The first one counts. The others often only follow from it.
    QString &error;

    // The caller's.
    getEntitySAXFunc getEntity;
};

Reading &readingOf(const xmlParserCtxt &parser)
{
    return *static_cast<Reading *>(parser._private);
}

// Whoever listens on this thread hears of it, too.
void noteError(void *user, xmlErrorPtr fault)
{
    auto &parser = *static_cast<xmlParserCtxt *>(user);
    QString &error = readingOf(parser).error;
    if (fault->level == XML_ERR_FATAL && error.isEmpty())
        error = u"line %1: %2"_s.arg(fault->line).arg(QString::fromUtf8(fault->message).simplified());
    if (xmlStructuredError)
        xmlStructuredError(xmlStructuredErrorContext, fault);
    // Within definitions, the library notes this error, and then waits for ever for their end.
    if (fault->code == XML_ERR_ENTITY_LOOP && parser.inSubset != 0) {
        xmlStopParser(&parser);
        parser.errNo = fault->code;
    }
}

// There is no document then.
void refuseXml(xmlParserCtxt &parser)
{
    readingOf(parser).error = takesTooMuch;
    xmlStopParser(&parser);
    parser.wellFormed = 0;
}

// False when the document must not take so many bytes more, or when this thread has to stop. There is no document then.
bool take(void *user, qsizetype bytes)
{
    auto &parser = *static_cast<xmlParserCtxt *>(user);
    qsizetype &allowance = readingOf(parser).allowance;
    allowance -= bytes;
    const bool mayGoOn = allowance >= 0 && !XPathStop::token().stop_requested();
    if (!mayGoOn)
        refuseXml(parser);
    return mayGoOn;
}

// Entities that hold each other can stand for any amount of text, so it counts wherever it is filled in.
xmlEntity *entityToFillIn(void *user, const xmlChar *name)
{
    xmlEntity *entity = readingOf(*static_cast<xmlParserCtxt *>(user)).getEntity(user, name);
    return entity && take(user, entity->length) ? entity : nullptr;
}

xmlEntity *parameterEntityToFillIn(void *user, const xmlChar *name)
{
    xmlEntity *entity = xmlSAX2GetParameterEntity(user, name);
    return entity && take(user, bytesOfPart + entity->length) ? entity : nullptr;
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
    if (parser.nodeNr >= deepestElement)
        return refuseXml(parser);
    // Definitions can give each element long values that nobody has written.
    qsizetype bytes = (1 + namespaceCount + attributeCount) * bytesOfPart;
    enum Field { Value = 3, End, Count };
    for (int i = 0; i < attributeCount; ++i)
        bytes += attributes[i * Count + End] - attributes[i * Count + Value];
    if (take(user, bytes))
        xmlSAX2StartElementNs(user, name, prefix, address, namespaceCount, namespaces, attributeCount, defaultedCount,
                              attributes);
}

void addComment(void *user, const xmlChar *text)
{
    if (take(user, bytesOfPart))
        xmlSAX2Comment(user, text);
}

void addInstruction(void *user, const xmlChar *target, const xmlChar *text)
{
    if (take(user, bytesOfPart))
        xmlSAX2ProcessingInstruction(user, target, text);
}

void addCdata(void *user, const xmlChar *text, int size)
{
    if (take(user, bytesOfPart))
        xmlSAX2CDataBlock(user, text, size);
}

void addReference(void *user, const xmlChar *name)
{
    if (take(user, bytesOfPart))
        xmlSAX2Reference(user, name);
}

// Entities could blow up huge texts.
void beginDefinitions(void *user, const xmlChar *name, const xmlChar *publicId, const xmlChar *address)
{
    static_cast<xmlParserCtxt *>(user)->options &= ~XML_PARSE_HUGE;
    xmlSAX2InternalSubset(user, name, publicId, address);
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
    // A few definitions can stand for thousands of parts that nobody has written.
    constexpr qsizetype mostFilledIn = 1'000'000;
    constexpr qsizetype shortestPart = 4;
    error.clear();
    Reading reading{std::min((mostFilledIn + text.size() / shortestPart) * bytesOfPart, platform::memoryForOneFile()), error,
                    parser.sax->getEntity};
    parser._private = &reading;
    parser.sax->serror = noteError;
    parser.sax->internalSubset = beginDefinitions;
    parser.sax->entityDecl = addEntity;
    parser.sax->getEntity = entityToFillIn;
    parser.sax->getParameterEntity = parameterEntityToFillIn;
    parser.sax->startElementNs = beginElement;
    parser.sax->comment = addComment;
    parser.sax->processingInstruction = addInstruction;
    parser.sax->cdataBlock = addCdata;
    parser.sax->reference = addReference;
    // Orders hold whole pictures and PDF files as text.
    return xmlCtxtReadMemory(&parser, text.constData(), int(text.size()), address, nullptr, options | XML_PARSE_HUGE);
}

} // namespace ZECore
