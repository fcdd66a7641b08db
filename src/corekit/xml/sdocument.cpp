#include "corekit/xml/sdocument.h"

#include "corekit/text/name_text.h"
#include "corekit/xml/xml_tree.h"
#include "corekit/xml/xpath_stop.h"

#include <libxml/tree.h>
#include <libxml/xpath.h>
#include <libxml/xpathInternals.h>

#include <atomic>

using namespace Qt::StringLiterals;

namespace ZECore {

namespace {

const QString defaultNamespace = u"default_tidewell_ns"_s;

// The bytes of a text as libxml2 takes them; no longer than the full expression.
class XmlText
{
public:
    explicit XmlText(const QString &text) : m_bytes(toSanitizedUtf8(text).toUtf8()) {}
    operator const xmlChar *() const { return reinterpret_cast<const xmlChar *>(m_bytes.constData()); }

private:
    const QByteArray m_bytes;
};

bool isName(const QString &text)
{
    return xmlValidateQName(XmlText(text), 0) == 0;
}

QString fromXml(const xmlChar *text)
{
    return QString::fromUtf8(reinterpret_cast<const char *>(text));
}

QString takeXml(xmlChar *text)
{
    const QString copy = fromXml(text);
    xmlFree(text);
    return copy;
}

const xmlNs *namespaceOf(const xmlNode *node)
{
    return node->type == XML_ELEMENT_NODE || node->type == XML_ATTRIBUTE_NODE ? node->ns : nullptr;
}

QString qualifiedName(const xmlNode *node)
{
    const xmlNs *space = namespaceOf(node);
    return space && space->prefix ? fromXml(space->prefix) + u':' + fromXml(node->name) : fromXml(node->name);
}

// An element made as "a:b" belongs to the namespace "a" as soon as that is declared.
void joinNamespace(xmlNode *element)
{
    const QString name = fromXml(element->name);
    const qsizetype colon = name.indexOf(u':');
    xmlNs *space =
        xmlSearchNs(element->doc, element, colon > 0 ? static_cast<const xmlChar *>(XmlText(name.left(colon))) : nullptr);
    if (!space || (element->ns && colon < 0))
        return;
    if (colon > 0)
        xmlNodeSetName(element, XmlText(name.mid(colon + 1)));
    xmlSetNs(element, space);
}

struct FreeXPath
{
    void operator()(xmlXPathContext *context) const { xmlXPathFreeContext(context); }
    void operator()(xmlXPathObject *object) const { xmlXPathFreeObject(object); }
};
using XPathContext = std::unique_ptr<xmlXPathContext, FreeXPath>;
using XPathObject = std::unique_ptr<xmlXPathObject, FreeXPath>;

SMap mapOf(const SDocument &document)
{
    SMap map = document.createDefaultMap();
    const QList<SNode> roots = document.childNodes();
    const bool isJdf = std::any_of(roots.begin(), roots.end(), [](const SNode &root) { return root.nodeName() == u"JDF"; });
    if (isJdf && map.contains(defaultNamespace))
        map.put(u"jdf"_s, map.get(defaultNamespace));
    return map;
}

// After the first slash of a path, libxml2 takes only an ASCII letter for the beginning of a name. With the axis written out it
// takes them all.
QString withWrittenAxes(const QString &xpath)
{
    constexpr char16_t lastOfAscii = 0x7f;
    QString result;
    QChar quote;
    for (qsizetype i = 0; i < xpath.size(); ++i) {
        const QChar letter = xpath[i];
        if (quote.isNull() && (letter == u'"' || letter == u'\''))
            quote = letter;
        else if (letter == quote)
            quote = QChar();
        if (quote.isNull() && letter > lastOfAscii && i > 0 && xpath[i - 1] == u'/')
            result += "child::"_L1;
        result += letter;
    }
    return result;
}

XPathObject evaluate(const SDocument &document, unsigned long mostSteps, xmlNode *node, const QString &xpath, const SMap *map)
{
    const XPathContext context(xmlXPathNewContext(node->doc));
    context->opLimit = mostSteps;
    context->error = [](void *, auto *) {}; // An expression half typed is no news.
    context->node = node;
    const SMap prefixes = map ? *map : mapOf(document);
    for (auto prefix = prefixes.all().begin(); prefix != prefixes.all().end(); ++prefix)
        xmlXPathRegisterNs(context.get(), XmlText(prefix.key()), XmlText(prefix.value()));
    const bool searchesBelow = xpath.startsWith(u"//") && node->type != XML_DOCUMENT_NODE;
    const QString expression = withWrittenAxes(searchesBelow ? u'.' + xpath : xpath);
    // The library compares its steps with the limit all the time, so a lower one ends the search.
    const std::stop_callback stop(XPathStop::token(), [&context] { std::atomic_ref(context->opLimit).store(1); });
    return XPathObject(xmlXPathEvalExpression(XmlText(expression), context.get()));
}

} // namespace

void SMap::put(const QString &prefix, const QString &uri)
{
    m_uris.insert(prefix, uri);
}

bool SMap::contains(const QString &prefix) const
{
    return m_uris.contains(prefix);
}

QString SMap::get(const QString &prefix) const
{
    return m_uris.value(prefix);
}

SNode::SNode(std::shared_ptr<XmlTree> ofTree, xmlNode *theNode) : m_tree(std::move(ofTree)), m_node(theNode) {}

bool SNode::isNull() const
{
    return !m_node;
}

bool SNode::isElement() const
{
    return m_node && m_node->type == XML_ELEMENT_NODE;
}

bool SNode::isText() const
{
    return m_node && (m_node->type == XML_TEXT_NODE || m_node->type == XML_CDATA_SECTION_NODE);
}

bool SNode::isAttribute() const
{
    return m_node && m_node->type == XML_ATTRIBUTE_NODE;
}

bool SNode::operator==(const SNode &other) const
{
    return m_node == other.m_node;
}

QString SNode::nodeName() const
{
    if (isText())
        return u"#text"_s;
    if (m_node && m_node->type == XML_COMMENT_NODE)
        return u"#comment"_s;
    return getQualifiedName();
}

QString SNode::nodeValue() const
{
    if (!isElement())
        return value();
    QString text;
    for (const SNode &child : childNodes()) {
        if (child.isText())
            text += child.value();
    }
    return text;
}

QString SNode::nodePath() const
{
    return m_node ? takeXml(xmlGetNodePath(m_node)) : QString();
}

QString SNode::getQualifiedName() const
{
    return m_node && m_node->type != XML_DOCUMENT_NODE ? qualifiedName(m_node) : QString();
}

QString SNode::namespaceUri() const
{
    const xmlNs *space = m_node ? namespaceOf(m_node) : nullptr;
    return space ? fromXml(space->href) : QString();
}

QString SNode::value() const
{
    return m_node ? takeXml(xmlNodeGetContent(m_node)) : QString();
}

int SNode::lineNumber() const
{
    return m_node ? int(xmlGetLineNo(m_node)) : 0;
}

QList<SNode> SNode::childNodes(const QString &name) const
{
    QList<SNode> children;
    if (!m_node || isAttribute())
        return children;
    for (xmlNode *child = m_node->children; child; child = child->next) {
        const SNode handle(m_tree, child);
        if (child->type != XML_DTD_NODE && (name.isEmpty() || handle.nodeName() == name))
            children.append(handle);
    }
    return children;
}

QList<SNode> SNode::childElements() const
{
    QList<SNode> children;
    for (xmlNode *child = m_node ? xmlFirstElementChild(m_node) : nullptr; child; child = xmlNextElementSibling(child))
        children.append(SNode(m_tree, child));
    return children;
}

bool SNode::hasChildElements() const
{
    return m_node && xmlFirstElementChild(m_node);
}

QList<SNode> SNode::attributes() const
{
    QList<SNode> all;
    for (xmlAttr *attribute = isElement() ? m_node->properties : nullptr; attribute; attribute = attribute->next)
        all.append(SNode(m_tree, reinterpret_cast<xmlNode *>(attribute)));
    return all;
}

bool SNode::hasAttributes() const
{
    return isElement() && m_node->properties;
}

QList<SNode> SNode::nodeAncestry() const
{
    QList<SNode> ancestry;
    for (SNode step = *this; !step.isNull() && step.m_node->type != XML_DOCUMENT_NODE; step = step.parentNode())
        ancestry.prepend(step);
    return ancestry;
}

SNode SNode::parentNode() const
{
    return m_node && m_node->parent ? SNode(m_tree, m_node->parent) : SNode();
}

SNode SNode::previousSiblingElement(const QString &name) const
{
    if (!m_node || isAttribute())
        return {};
    for (xmlNode *sibling = m_node->prev; sibling; sibling = sibling->prev) {
        if (sibling->type == XML_ELEMENT_NODE && (name.isEmpty() || qualifiedName(sibling) == name))
            return SNode(m_tree, sibling);
    }
    return {};
}

SDocument SNode::getOwnerDocument() const
{
    return m_node ? SDocument(*this) : SDocument();
}

QString SNode::evalToString(const QString &xpath, const SMap *map) const
{
    const XPathObject found = m_node ? evaluate(getOwnerDocument(), m_tree->mostXPathSteps, m_node, xpath, map) : nullptr;
    return found ? takeXml(xmlXPathCastToString(found.get())) : QString();
}

QList<SNode> SNode::evalToNodes(const QString &xpath, const SMap *map) const
{
    QList<SNode> nodes;
    const XPathObject found = m_node ? evaluate(getOwnerDocument(), m_tree->mostXPathSteps, m_node, xpath, map) : nullptr;
    if (!found || found->type != XPATH_NODESET || !found->nodesetval)
        return nodes;
    xmlXPathNodeSetSort(found->nodesetval);
    for (int i = 0; i < found->nodesetval->nodeNr; ++i) {
        xmlNode *selected = found->nodesetval->nodeTab[i];
        // A namespace is no real node and is freed with the result.
        if (selected->type != XML_NAMESPACE_DECL)
            nodes.append(SNode(m_tree, selected));
    }
    return nodes;
}

QString SNode::evalXPathToSpecString(const QString &xpath, Result &type) const
{
    type = Result::Nodes;
    const XPathObject found = m_node ? evaluate(getOwnerDocument(), m_tree->mostXPathSteps, m_node, xpath, nullptr) : nullptr;
    if (!found)
        return {};
    if (found->type == XPATH_BOOLEAN)
        type = Result::Boolean;
    else if (found->type == XPATH_NUMBER)
        type = Result::Number;
    else if (found->type == XPATH_STRING)
        type = Result::String;
    return takeXml(xmlXPathCastToString(found.get()));
}

SNode SNode::appendElement(const QString &name)
{
    if (!m_node || !isName(name) || (!isElement() && m_node->type != XML_DOCUMENT_NODE))
        return {};
    xmlNode *element = xmlNewDocNode(m_node->doc, nullptr, XmlText(name), nullptr);
    if (isElement()) {
        xmlAddChild(m_node, element);
    } else {
        if (xmlNode *old = xmlDocGetRootElement(m_node->doc))
            m_tree->takeOut(old);
        xmlDocSetRootElement(m_node->doc, element);
    }
    joinNamespace(element);
    return SNode(m_tree, element);
}

bool SNode::setAttribute(const QString &name, const QString &text)
{
    if (!isElement() || !isName(name))
        return false;
    if (name == u"xmlns" || name.startsWith(u"xmlns:")) {
        const QString prefix = name.mid(6);
        xmlNewNs(m_node, XmlText(text), prefix.isEmpty() ? nullptr : static_cast<const xmlChar *>(XmlText(prefix)));
        joinNamespace(m_node);
        return true;
    }
    return xmlSetProp(m_node, XmlText(name), XmlText(text));
}

void SNode::setText(const QString &text)
{
    if (isAttribute()) {
        xmlSetNsProp(m_node->parent, m_node->ns, m_node->name, XmlText(text));
    } else if (isElement()) {
        while (m_node->children)
            m_tree->takeOut(m_node->children);
        xmlAddChild(m_node, xmlNewDocText(m_node->doc, XmlText(text)));
    } else if (isText()) {
        xmlNodeSetContent(m_node, nullptr);
        xmlNodeAddContent(m_node, XmlText(text));
    }
}

void SNode::remove()
{
    if (m_node && m_node->parent)
        m_tree->takeOut(m_node);
}

SDocument::SDocument() : SNode(XmlTree::empty(), nullptr)
{
    m_node = reinterpret_cast<xmlNode *>(m_tree->document);
}

SDocument::SDocument(const SNode &anyNode) : SNode(anyNode)
{
    m_node = reinterpret_cast<xmlNode *>(m_tree->document);
}

bool SDocument::setContent(const QByteArray &bytes, bool formatted, QString *error)
{
    QString reason;
    std::shared_ptr<XmlTree> content = XmlTree::parse(bytes, reason);
    // It is parsed again, so that line numbers refer to the formatted text.
    if (content && formatted)
        content = XmlTree::parse(content->formatted(), reason);
    if (error)
        *error = reason;
    const bool isDocument = bool(content);
    m_tree = isDocument ? std::move(content) : XmlTree::empty();
    m_node = reinterpret_cast<xmlNode *>(m_tree->document);
    return isDocument;
}

bool SDocument::isXPath(const QString &text)
{
    const XPathContext context(xmlXPathNewContext(nullptr));
    if (!context)
        return false;
    context->error = [](void *, auto *) {};
    xmlXPathCompExpr *expression = xmlXPathCtxtCompile(context.get(), XmlText(withWrittenAxes(text)));
    xmlXPathFreeCompExpr(expression);
    return expression;
}

void SDocument::limitXPath(unsigned long steps)
{
    m_tree->mostXPathSteps = steps;
}

QByteArray SDocument::getFormattedDoc() const
{
    return m_tree->formatted();
}

SMap SDocument::createDefaultMap() const
{
    SMap map;
    const xmlNode *root = xmlDocGetRootElement(m_tree->document);
    for (const xmlNs *space = root ? root->nsDef : nullptr; space; space = space->next)
        map.put(space->prefix ? fromXml(space->prefix) : defaultNamespace, fromXml(space->href));
    return map;
}

} // namespace ZECore
