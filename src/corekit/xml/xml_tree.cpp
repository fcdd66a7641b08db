#include "corekit/xml/xml_tree.h"

#include "corekit/xml/xml_reading.h"

#include <libxml/SAX2.h>

#include <cstring>

namespace ZECore {

namespace {

// Short texts are kept in their nodes, since a large document has millions of them.
constexpr int parseOptions = XML_PARSE_NONET | XML_PARSE_BIG_LINES | XML_PARSE_COMPACT | XML_PARSE_NOERROR | XML_PARSE_NOWARNING;

// What an entity stands for, if that is short plain text, such as a letter or a name, else its reference. A small document could
// refer to a long text so often that it fills the memory.
QByteArray textOfReference(const xmlNode &reference)
{
    constexpr int longest = 100;
    const xmlEntity *entity = xmlGetDocEntity(reference.doc, reference.name);
    const bool isShort = entity && entity->etype == XML_INTERNAL_GENERAL_ENTITY && entity->length <= longest;
    const QByteArray text(isShort ? reinterpret_cast<const char *>(entity->content) : nullptr);
    const bool isPlain = !text.isEmpty() && !text.contains('&') && !text.contains('<');
    return isPlain ? text : '&' + QByteArray(reinterpret_cast<const char *>(reference.name)) + ';';
}

void makeReferencesText(xmlNode *node);

void makeReferencesTextBelow(xmlNode *parent)
{
    for (xmlNode *child = parent->children; child;) {
        xmlNode *next = child->next;
        makeReferencesText(child);
        child = next;
    }
}

void makeReferencesText(xmlNode *node)
{
    if (node->type == XML_ENTITY_REF_NODE) {
        xmlNode *plain = xmlNewDocText(node->doc, reinterpret_cast<const xmlChar *>(textOfReference(*node).constData()));
        xmlFreeNode(xmlReplaceNode(node, plain));
        return;
    }
    if (node->type != XML_ELEMENT_NODE)
        return;
    for (xmlAttr *attribute = node->properties; attribute; attribute = attribute->next)
        makeReferencesTextBelow(reinterpret_cast<xmlNode *>(attribute));
    makeReferencesTextBelow(node);
}

// A few entities that hold each other ten times over would fill the memory as soon as somebody asks for a text.
void dropEntities(xmlDoc *document)
{
    if (!document->intSubset || !document->intSubset->entities)
        return;
    if (xmlNode *root = xmlDocGetRootElement(document))
        makeReferencesText(root);
    xmlDtd *declarations = document->intSubset;
    xmlUnlinkNode(reinterpret_cast<xmlNode *>(declarations));
    xmlFreeDtd(declarations);
}

// The library leaves out what only a DTD elsewhere defines, such as the "ü" of "M&uuml;ller". Defined here, it becomes text, too.
xmlEntity *findEntity(void *user, const xmlChar *name)
{
    const auto &parser = *static_cast<xmlParserCtxt *>(user);
    xmlEntity *known = xmlSAX2GetEntity(user, name);
    const bool mayBeElsewhere = (parser.hasExternalSubset || parser.hasPErefs) && parser.standalone != 1;
    if (known || !mayBeElsewhere)
        return known;
    return xmlAddDocEntity(parser.myDoc, name, XML_INTERNAL_GENERAL_ENTITY, nullptr, nullptr, BAD_CAST "");
}

// A line break between two elements is only layout, unlike a blank between two words.
bool isLayout(const xmlNode *node)
{
    const auto *text = reinterpret_cast<const char *>(node->content);
    return node->type == XML_TEXT_NODE && (node->prev || node->next) && xmlIsBlankNode(node) && std::strchr(text, '\n');
}

// The author of the document says so where even line breaks are content.
bool keepsBlanks(const xmlNode *element)
{
    const xmlAttr *space = xmlHasNsProp(element, BAD_CAST "space", XML_XML_NAMESPACE);
    return space && space->children && xmlStrEqual(space->children->content, BAD_CAST "preserve");
}

// The node that follows in the document, but for those below this one.
xmlNode *nextBeside(xmlNode *node)
{
    while (node && !node->next)
        node = node->parent;
    return node ? node->next : nullptr;
}

void dropLayout(xmlDoc *document)
{
    for (xmlNode *node = document->children; node;) {
        const bool isSearched = node->type == XML_ELEMENT_NODE && node->children && !keepsBlanks(node);
        xmlNode *next = isSearched ? node->children : nextBeside(node);
        if (isLayout(node)) {
            xmlUnlinkNode(node);
            xmlFreeNode(node);
        }
        node = next;
    }
}

bool isText(const xmlNode *node)
{
    return node && (node->type == XML_TEXT_NODE || node->type == XML_CDATA_SECTION_NODE);
}

// Puts one text in the place of those that begin here.
xmlNode *joinTexts(xmlNode *first)
{
    QByteArray whole;
    for (const xmlNode *node = first; isText(node); node = node->next)
        whole += reinterpret_cast<const char *>(node->content);
    xmlNode *joined = xmlNewDocText(first->doc, reinterpret_cast<const xmlChar *>(whole.constData()));
    joined->line = first->line;
    while (isText(first->next)) {
        xmlNode *next = first->next;
        xmlUnlinkNode(next);
        xmlFreeNode(next);
    }
    xmlFreeNode(xmlReplaceNode(first, joined));
    return joined;
}

// To an XPath, text that stands together is one, also where a part of it was written as CDATA or as an entity.
void joinAllTexts(xmlDoc *document)
{
    for (xmlNode *node = document->children; node;) {
        if (isText(node) && isText(node->next))
            node = joinTexts(node);
        node = node->type == XML_ELEMENT_NODE && node->children ? node->children : nextBeside(node);
    }
}

} // namespace

XmlTree::~XmlTree()
{
    for (xmlNode *node : m_takenOut) {
        if (node->type == XML_ATTRIBUTE_NODE)
            xmlFreeProp(reinterpret_cast<xmlAttr *>(node));
        else
            xmlFreeNode(node);
    }
    xmlFreeDoc(document);
}

std::shared_ptr<XmlTree> XmlTree::parse(const QByteArray &bytes, QString &error)
{
    const std::unique_ptr<xmlParserCtxt, decltype(&xmlFreeParserCtxt)> parser(xmlNewParserCtxt(), xmlFreeParserCtxt);
    parser->sax->getEntity = findEntity;
    xmlDoc *document = readXml(*parser, bytes, nullptr, parseOptions, error);
    if (!document)
        return nullptr;
    dropEntities(document);
    dropLayout(document);
    joinAllTexts(document);
    return std::make_shared<XmlTree>(document);
}

std::shared_ptr<XmlTree> XmlTree::empty()
{
    return std::make_shared<XmlTree>(xmlNewDoc(reinterpret_cast<const xmlChar *>("1.0")));
}

QByteArray XmlTree::formatted() const
{
    xmlChar *text = nullptr;
    int size = 0;
    xmlDocDumpFormatMemoryEnc(document, &text, &size, "UTF-8", 1);
    const QByteArray bytes(reinterpret_cast<const char *>(text), size);
    xmlFree(text);
    return bytes;
}

void XmlTree::takeOut(xmlNode *node)
{
    xmlUnlinkNode(node);
    m_takenOut.push_back(node);
}

} // namespace ZECore
