/*
 * Turns XML bytes into a tree of plain values and such a tree back into XML. Reading runs one loop
 * over a stream reader, with a stack of open elements to which names, attributes and text are
 * added. Writing walks the tree recursively and appends to one byte array. Each element has a
 * single text, so pieces between children are joined: `<a>x<b/>y</a>` is written back as
 * `<a>xy<b/></a>`.
 */
#include "corekit/xml/xml_node.h"

#include "corekit/text/name_text.h"
#include "platform/file_replacement.h"
#include "platform/regular_file.h"

#include <QFile>
#include <QXmlStreamReader>

using namespace Qt::StringLiterals;

namespace ZECore {

namespace {

// A hostile document could otherwise exhaust the stack.
constexpr size_t deepestNesting = 500;

// Appends, because the reader may deliver one text in several pieces. A single CDATA piece marks
// the whole text.
void readText(const QXmlStreamReader &reader, XmlNode &node)
{
    node.text += reader.text();
    node.cdata = node.cdata || reader.isCDATA();
}

// What stands between elements is indentation.
void dropIndentation(XmlNode &node)
{
    // An element without children keeps blank text, so the blank in `<a> </a>` survives. This can
    // be decided only at the end tag, when all children are known.
    if (!node.children.empty() && node.text.trimmed().isEmpty())
        node.text.clear();
}

QString describeError(const QXmlStreamReader &reader, const QString &reason)
{
    return u"line %1: %2"_s.arg(reader.lineNumber()).arg(reason);
}

} // namespace

std::optional<XmlNode> XmlNode::parse(const QByteArray &bytes, QString *error)
{
    QXmlStreamReader reader(bytes);
    // Prefixes and their declarations stay as written.
    reader.setNamespaceProcessing(false);
    // A nameless parent for the root, so that the stack is not empty when the root begins.
    XmlNode document;
    // The elements whose end tag is still to come, the outermost first.
    std::vector<XmlNode *> open{&document};
    while (!reader.atEnd()) {
        switch (reader.readNext()) {
        case QXmlStreamReader::StartElement: {
            // The pointers on the stack stay valid although `add` may move siblings: a sibling is
            // added only after the one before it has been closed and popped.
            XmlNode &node = open.back()->add(reader.qualifiedName().toString());
            for (const QXmlStreamAttribute &attribute : reader.attributes())
                node.attributes.emplace_back(attribute.qualifiedName().toString(), attribute.value().toString());
            open.push_back(&node);
            // The stack also counts the nameless parent, so 499 nested elements pass and the 500th
            // raises the error. After that `atEnd()` is true and the loop ends.
            if (open.size() > deepestNesting)
                reader.raiseError(u"elements are nested too deeply"_s);
            break;
        }
        case QXmlStreamReader::EndElement:
            dropIndentation(*open.back());
            open.pop_back();
            break;
        case QXmlStreamReader::Characters:
            readText(reader, *open.back());
            break;
        case QXmlStreamReader::DTD:
            reader.raiseError(u"a document type is not accepted here"_s);
            break;
        default:
            break;
        }
    }
    // `atEnd()` is also true after an error, so the end of the loop alone does not mean success.
    if (reader.hasError() || document.children.empty()) {
        if (error)
            *error = describeError(reader, reader.errorString());
        return std::nullopt;
    }
    return std::move(document.children.front());
}

std::optional<XmlNode> XmlNode::load(const QString &path, QString *error)
{
    platform::RegularFile file(path);
    if (file.open(QIODevice::ReadOnly))
        return parse(file.readAll(), error);
    // `error` is not cleared for a missing file, so a caller who wants to tell the cases apart
    // must pass an empty string.
    if (error && file.exists())
        *error = file.errorString();
    return std::nullopt;
}

// An attribute that is present but empty gives an empty string, not `absent`.
QString XmlNode::attribute(const QString &wanted, const QString &absent) const
{
    for (const auto &[key, value] : attributes) {
        if (key == wanted)
            return value;
    }
    return absent;
}

XmlNode &XmlNode::setAttribute(const QString &wanted, const QString &newValue)
{
    for (auto &[key, value] : attributes) {
        if (key == wanted) {
            // Overwriting in place keeps the attribute's position and prevents a duplicate name,
            // which XML forbids.
            value = newValue;
            return *this;
        }
    }
    attributes.emplace_back(wanted, newValue);
    return *this;
}

const XmlNode *XmlNode::child(const QString &wanted) const
{
    for (const XmlNode &node : children) {
        if (node.name == wanted)
            return &node;
    }
    return nullptr;
}

XmlNode &XmlNode::add(const QString &childName, const QString &childText)
{
    XmlNode &node = children.emplace_back();
    node.name = childName;
    node.text = childText;
    return node;
}

namespace {

// True for what stands in XML as it is, in a text as well as in an attribute. Nearly all values consist of nothing else.
bool isPlain(QChar c)
{
    return c >= u' ' && c <= u'~' && c != u'&' && c != u'<' && c != u'>' && c != u'"';
}

// A reader turns a plain carriage return into a line end, and every line end in an attribute into a blank.
void appendEscaped(QByteArray &xml, const QString &text, bool isAttribute)
{
    // Each plain character is one byte, so the final size is known beforehand. An empty text also
    // passes and adds nothing.
    if (std::ranges::all_of(text, isPlain)) {
        const qsizetype end = xml.size();
        xml.resize(end + text.size());
        std::ranges::transform(text, xml.begin() + end, [](QChar c) { return c.toLatin1(); });
        return;
    }
    // Going byte by byte is sound, since UTF-8 writes other characters only with bytes above the
    // ASCII range.
    for (const char c : toSanitizedUtf8(text).toUtf8()) {
        if (c == '&')
            xml += "&amp;";
        else if (c == '<')
            xml += "&lt;";
        else if (c == '>')
            xml += "&gt;";
        else if (c == '\r')
            xml += "&#13;";
        else if (isAttribute && c == '"')
            xml += "&quot;";
        else if (isAttribute && (c == '\n' || c == '\t'))
            xml += c == '\n' ? "&#10;" : "&#9;";
        else
            xml += c;
    }
}

void appendText(QByteArray &xml, const XmlNode &node)
{
    // A CDATA section would end at "]]>" and cannot hold the reference that preserves a carriage
    // return, so such text is escaped instead.
    if (!node.cdata || node.text.contains(u"]]>") || node.text.contains(u'\r'))
        return appendEscaped(xml, node.text, false);
    xml += "<![CDATA[" + toSanitizedUtf8(node.text).toUtf8() + "]]>";
}

class Writer
{
public:
    explicit Writer(int indent) : m_indent(indent) {}

    void write(const XmlNode &node, int level, bool besideText)
    {
        const QByteArray tag = node.name.toUtf8();
        xml += '<' + tag;
        for (const auto &[key, value] : node.attributes) {
            xml += ' ' + key.toUtf8() + "=\"";
            appendEscaped(xml, value, true);
            xml += '"';
        }
        if (node.text.isEmpty() && node.children.empty()) {
            xml += "/>";
            return;
        }
        xml += '>';
        appendText(xml, node);
        // Passed down to all levels: in `<p>x<b><i/></b></p>` no line break is added around `i`
        // either, as it would become part of the content of `p`.
        const bool keepTogether = besideText || !node.text.isEmpty();
        for (const XmlNode &child : node.children) {
            breakLine(level + 1, keepTogether);
            write(child, level + 1, keepTogether);
        }
        if (!node.children.empty())
            breakLine(level, keepTogether);
        xml += "</" + tag + '>';
    }

    QByteArray xml;

private:
    void breakLine(int level, bool besideText)
    {
        // At level 2 with an indent of 1, this adds a line end and two blanks.
        if (m_indent > 0 && !besideText)
            xml += '\n' + QByteArray(level * m_indent, ' ');
    }

    const int m_indent;
};

} // namespace

QByteArray XmlNode::toXml(int indent, bool declaration) const
{
    Writer writer(indent);
    if (declaration)
        writer.xml = "<?xml version=\"1.0\" encoding=\"UTF-8\"?>\n";
    writer.write(*this, 0, false);
    if (indent > 0)
        writer.xml += '\n';
    return writer.xml;
}

bool XmlNode::save(const QString &path) const
{
    return platform::replaceFile(path, toXml(1, true));
}

} // namespace ZECore
