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
    const QMap<QString, QString> &all() const { return uris; }

private:
    QMap<QString, QString> uris;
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
    QString nodeName() const;  // with its prefix; "#text" and "#comment" for those
    QString nodeValue() const; // an element's own text, without that of its children
    QString nodePath() const;  // an XPath that selects it; "*" for elements in a default namespace
    QString getQualifiedName() const;
    QString value() const;  // all text in it
    int lineNumber() const; // of the text given, or of getFormattedDoc()
    QList<SNode> childNodes(const QString &name = {}) const;
    QList<SNode> attributes() const;
    QList<SNode> nodeAncestry() const; // from the root element down to this one
    SNode parentNode() const;
    SNode previousSiblingElement(const QString &name = {}) const;
    SDocument getOwnerDocument() const;

    QString evalToString(const QString &xpath, const SMap * = nullptr) const;     // empty when nothing is selected
    QList<SNode> evalToNodes(const QString &xpath, const SMap * = nullptr) const; // document order
    QString evalXPathToSpecString(const QString &xpath, Result &type) const;

    // What is no name in XML makes nothing: an invalid node, false.
    SNode appendElement(const QString &name);                     // on a document: its root, which replaces the old one
    bool setAttribute(const QString &name, const QString &value); // also xmlns declarations
    void setText(const QString &);                                // in place of all content
    void remove();

protected:
    SNode(std::shared_ptr<XmlTree>, _xmlNode *);
    std::shared_ptr<XmlTree> tree;
    _xmlNode *node = nullptr;
};
using SElement = SNode;
using SAttribute = SNode;

// Nothing is loaded from elsewhere, and entities that a document declares stay unexpanded, as "&name;".
class SDocument : public SNode
{
public:
    SDocument();
    [[nodiscard]] bool setContent(const QByteArray &, bool formatted = false); // false leaves an empty document
    QByteArray getFormattedDoc() const;                                        // indented, UTF-8
    SMap createDefaultMap() const; // the root's prefixes; its default namespace as "default_tidewell_ns"

private:
    friend class SNode;
    explicit SDocument(const SNode &anyNode);
};

} // namespace ZECore

using ZECore::SDocument;
