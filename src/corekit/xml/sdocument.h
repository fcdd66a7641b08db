#pragma once

#include <QByteArray>
#include <QList>
#include <QMap>
#include <QString>

#include <memory>

struct _xmlNode;

namespace ZECore {

// Prefixes for XPath.
class SMap
{
public:
    void put(const QString &prefix, const QString &uri);
    bool contains(const QString &prefix) const;
    QString get(const QString &prefix) const;
    const QMap<QString, QString> &all() const { return m_uris; }

private:
    QMap<QString, QString> m_uris;
};

class SDocument;
struct XmlTree;

// A node of a document from outside. Handles are cheap copies and keep their document alive; also a removed node can
// still be read. One document is used by one thread at a time. Whatever a null node is asked is empty.
//
// An XPath that begins with "//" and is asked of a node below the document searches below that node. Without map the
// document's default map counts, and "jdf" stands for the default namespace of a JDF document.
class SNode
{
public:
    enum class Result { Nodes = 1, Boolean = 2, Number = 3, String = 4 };
    SNode() = default;
    bool isNull() const;
    bool isElement() const;
    bool isText() const;
    bool isAttribute() const;
    bool operator==(const SNode &) const;

    // The name with its prefix; "#text" or "#comment" for such nodes.
    QString nodeName() const;

    // An element's own text, without that of its children.
    QString nodeValue() const;

    // An XPath that selects the node. Elements in a default namespace appear as "*".
    QString nodePath() const;

    QString getQualifiedName() const;

    // Empty for a node without a namespace.
    QString namespaceUri() const;

    // All text in the node and below it.
    QString value() const;

    // Refers to the text that was given or, for a formatted document, to getFormattedDoc().
    int lineNumber() const;

    QList<SNode> childNodes(const QString &name = {}) const;
    QList<SNode> childElements() const;
    bool hasChildElements() const;
    QList<SNode> attributes() const;
    bool hasAttributes() const;

    // The elements from the root down to this one.
    QList<SNode> nodeAncestry() const;

    SNode parentNode() const;
    SNode previousSiblingElement(const QString &name = {}) const;
    SDocument getOwnerDocument() const;

    // Empty when nothing is selected.
    QString evalToString(const QString &xpath, const SMap * = nullptr) const;

    // The nodes come in document order.
    QList<SNode> evalToNodes(const QString &xpath, const SMap * = nullptr) const;

    QString evalXPathToSpecString(const QString &xpath, Result &type) const;

    // On a document, this replaces the root. A name that XML does not allow gives a null node.
    SNode appendElement(const QString &name);

    // Also sets xmlns declarations. False for a name that XML does not allow.
    bool setAttribute(const QString &name, const QString &value);

    // Replaces all content.
    void setText(const QString &text);

    void remove();

protected:
    SNode(std::shared_ptr<XmlTree>, _xmlNode *);
    std::shared_ptr<XmlTree> m_tree;
    _xmlNode *m_node = nullptr;
};
using SElement = SNode;
using SAttribute = SNode;

// Nothing is loaded from elsewhere. Of the entities, only those are filled in for which the document gives a short plain text;
// the others stay, as "&name;".
class SDocument : public SNode
{
public:
    SDocument();

    // A failure leaves an empty document. `error` tells its line and the reason.
    [[nodiscard]] bool setContent(const QByteArray &bytes, bool formatted = false, QString *error = nullptr);

    // Lets an XPath that needs more steps select nothing. Without a limit, some run for hours in a large document.
    void limitXPath(unsigned long steps);

    // True when the text can be read as an XPath, whatever it selects.
    static bool isXPath(const QString &text);

    // The document, indented and in UTF-8.
    QByteArray getFormattedDoc() const;

    // The prefixes of the root, and its default namespace as "default_tidewell_ns".
    SMap createDefaultMap() const;

private:
    friend class SNode;
    explicit SDocument(const SNode &anyNode);
};

} // namespace ZECore

using ZECore::SDocument;
