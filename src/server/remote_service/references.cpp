#include "server/remote_service/references.h"

#include <QHash>
#include <QMap>
#include <QSet>
#include <QXmlStreamReader>

#include <stdsoap2.h>

using namespace Qt::StringLiterals;

namespace {

constexpr int tooLarge = 413;

// A small request could have one value copied until the memory is full, and Qt compares each attribute of an element with all
// others.
constexpr size_t mostBytesWithReferences = 128 << 10;
constexpr qsizetype mostBytesFilledIn = 2 << 20;

// A value may hold references itself, and two may hold each other.
constexpr int deepestReference = 20;

// Below the envelope and its body: the operation, and behind it the values that are referred to.
constexpr int levelOfOperation = 2;

// Why the request is refused. `missingId` belongs to SOAP_MISSING_ID.
struct Refusal
{
    int error = SOAP_OK;
    QString missingId = {};
};

struct Token
{
    QXmlStreamReader::TokenType type = QXmlStreamReader::NoToken;

    // An element's name with its prefix, or characters.
    QString text;

    // Of an element's start.
    QXmlStreamAttributes attributes;
    int level = 0;
    qsizetype end = 0;
};

class ReferenceFiller
{
public:
    // False for malformed XML, and for a document type, which a SOAP message must not have.
    bool read(const std::string &xml);

    // The whole message. Throws a Refusal.
    std::string write();

private:
    void write(qsizetype first, qsizetype end, int nesting);
    qsizetype writeStart(qsizetype start, int nesting);
    qsizetype valueOf(const QString &id, int nesting);

    QList<Token> m_tokens;
    QHash<QString, qsizetype> m_values;
    QSet<qsizetype> m_usedValues;
    QByteArray m_output;
    QXmlStreamWriter m_xml{&m_output};
};

// Empty for an attachment, too.
QString referenceIn(const QXmlStreamAttributes &attributes)
{
    const QStringView reference = attributes.value("href"_L1);
    return reference.startsWith(u'#') ? reference.mid(1).toString() : QString();
}

bool ReferenceFiller::read(const std::string &xml)
{
    QXmlStreamReader reader(QByteArray::fromRawData(xml.data(), qsizetype(xml.size())));
    reader.setNamespaceProcessing(false);
    QList<qsizetype> open;
    while (!reader.atEnd()) {
        Token token{.type = reader.readNext()};
        if (token.type == QXmlStreamReader::DTD)
            return false;
        if (token.type == QXmlStreamReader::StartElement) {
            token.text = reader.qualifiedName().toString();
            token.attributes = reader.attributes();
            token.level = int(open.size());
            if (const auto id = token.attributes.value("id"_L1); !id.isEmpty() && !m_values.contains(id.toString()))
                m_values.insert(id.toString(), m_tokens.size());
            open.append(m_tokens.size());
        } else if (token.type == QXmlStreamReader::EndElement) {
            m_tokens[open.takeLast()].end = m_tokens.size();
        } else if (token.type == QXmlStreamReader::Characters) {
            token.text = reader.text().toString();
        } else {
            continue;
        }
        m_tokens.append(token);
    }
    return !reader.hasError();
}

std::string ReferenceFiller::write()
{
    write(0, m_tokens.size(), 0);
    return m_output.toStdString();
}

void ReferenceFiller::write(qsizetype first, qsizetype end, int nesting)
{
    for (qsizetype i = first; i < end; ++i) {
        const Token &token = m_tokens.at(i);
        if (m_output.size() > mostBytesFilledIn)
            throw Refusal{tooLarge};
        if (token.type == QXmlStreamReader::Characters)
            m_xml.writeCharacters(token.text);
        else if (token.type == QXmlStreamReader::EndElement)
            m_xml.writeEndElement();
        else if (token.level == levelOfOperation && m_usedValues.contains(i))
            i = token.end;
        else
            i = writeStart(i, nesting);
    }
}

// Returns the last token that it has written. A value's attributes go before those of the reference: they declare its prefixes.
qsizetype ReferenceFiller::writeStart(qsizetype start, int nesting)
{
    QMap<QString, QString> attributes;
    qsizetype value = start;
    const auto takeAttributes = [&] {
        for (const QXmlStreamAttribute &attribute : m_tokens.at(value).attributes)
            attributes.insert(attribute.qualifiedName().toString(), attribute.value().toString());
    };
    takeAttributes();
    for (QString id = referenceIn(m_tokens.at(start).attributes); !id.isEmpty();
         id = referenceIn(m_tokens.at(value).attributes)) {
        value = valueOf(id, ++nesting);
        attributes.remove(u"href"_s);
        takeAttributes();
    }
    attributes.remove(u"id"_s);

    m_xml.writeStartElement(m_tokens.at(start).text);
    for (const auto &[name, text] : attributes.asKeyValueRange())
        m_xml.writeAttribute(name, text);
    if (value == start)
        return start;
    write(value + 1, m_tokens.at(value).end + 1, nesting);
    return m_tokens.at(start).end;
}

qsizetype ReferenceFiller::valueOf(const QString &id, int nesting)
{
    const qsizetype value = m_values.value(id, -1);
    if (value < 0 || nesting > deepestReference)
        throw Refusal{SOAP_MISSING_ID, id};
    m_usedValues.insert(value);
    return value;
}

} // namespace

int fillInReferences(soap *context, std::string &xml)
{
    const QByteArrayView text(xml);
    if (!text.contains("\"#") && !text.contains("'#"))
        return SOAP_OK;
    if (xml.size() > mostBytesWithReferences)
        return tooLarge;
    ReferenceFiller filler;
    if (!filler.read(xml))
        return SOAP_OK;
    try {
        xml = filler.write();
    } catch (const Refusal &refusal) {
        // The fault needs an envelope, and gSOAP has read none.
        soap_set_version(context, text.contains("http://www.w3.org/2003/05/soap-envelope") ? 2 : 1);
        qstrncpy(context->id, refusal.missingId.toUtf8().constData(), sizeof context->id);
        return refusal.error;
    }
    return SOAP_OK;
}

namespace {

// Clients write the id with or without "cid:", in angle brackets or with escapes.
QByteArray plainAttachmentId(QByteArray id)
{
    if (id.startsWith('<') && id.endsWith('>'))
        id = id.sliced(1, id.size() - 2);
    if (id.startsWith("cid:"))
        id.remove(0, 4);
    return QByteArray::fromPercentEncoding(id);
}

// Where the markup that begins here ends.
size_t endOfMarkup(const std::string &xml, size_t start)
{
    for (const auto &[opening, closing] : {std::pair("<![CDATA[", "]]>"), std::pair("<!--", "-->")})
        if (xml.compare(start, qstrlen(opening), opening) == 0)
            return xml.find(closing, start);
    size_t i = start;
    while (i < xml.size() && xml[i] != '>') {
        const bool isQuote = xml[i] == '"' || xml[i] == '\'';
        i = isQuote ? xml.find(xml[i], i + 1) : i;
        i = i == std::string::npos ? i : i + 1;
    }
    return i < xml.size() ? i : std::string::npos;
}

// The attribute href of a tag, which begins with "<". Without one, `size` is 0.
struct Reference
{
    size_t start = 0;
    size_t size = 0;
    QByteArray value;
};

Reference findReference(std::string_view tag)
{
    constexpr std::string_view blanks = " \t\r\n";
    constexpr std::string_view name = "href";
    for (size_t start = tag.find(name); start != tag.npos; start = tag.find(name, start + 1)) {
        const size_t equals = tag.find_first_not_of(blanks, start + name.size());
        const bool isAssigned = equals != tag.npos && tag[equals] == '=' && blanks.find(tag[start - 1]) != blanks.npos;
        const size_t quote = isAssigned ? tag.find_first_not_of(blanks, equals + 1) : tag.npos;
        const bool isQuoted = quote != tag.npos && (tag[quote] == '"' || tag[quote] == '\'');
        const size_t end = isQuoted ? tag.find(tag[quote], quote + 1) : tag.npos;
        if (end != tag.npos)
            return {start, end + 1 - start, QByteArray(tag.data() + quote + 1, qsizetype(end - quote - 1))};
    }
    return {};
}

} // namespace

bool takeAttachmentReference(std::string &xml, const std::string &id)
{
    const QByteArray wanted = plainAttachmentId(QByteArray::fromStdString(id));
    for (size_t start = xml.find('<'); start != std::string::npos;) {
        const size_t end = endOfMarkup(xml, start);
        const bool isElement = end < xml.size() && xml[start + 1] != '!' && xml[start + 1] != '?';
        const Reference reference = isElement ? findReference(std::string_view(xml).substr(start, end - start)) : Reference();
        if (reference.size > 0 && plainAttachmentId(reference.value) == wanted) {
            xml.erase(start + reference.start, reference.size);
            return true;
        }
        start = end < xml.size() ? xml.find('<', end) : std::string::npos;
    }
    return false;
}
