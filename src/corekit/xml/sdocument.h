#pragma once

#include <QByteArray>
#include <QList>
#include <QString>

namespace ZECore {

// Documents from outside, over libxml2 (NONET, NOBLANKS, BIG_LINES; entities stay unexpanded). Handles are cheap
// copies and keep their document alive; one document is used by one thread at a time.
class SMap {  // prefixes for XPath
public:
    void put(const QString &prefix, const QString &uri);
    bool contains(const QString &prefix) const;
    QString get(const QString &prefix) const;
};
class SDocument;
class SNode {
public:
    enum class Result { Nodes = 1, Boolean = 2, Number = 3, String = 4 };
    bool isNull() const, isElement() const, isText() const, isAttribute() const, operator==(const SNode &) const;
    QString nodeName() const, nodeValue() const, nodePath() const, getQualifiedName() const, value() const;
    int lineNumber() const;  // of the text given, or of getFormattedDoc()
    QList<SNode> childNodes(const QString &name = {}) const, attributes() const, nodeAncestry() const;
    SNode parentNode() const, previousSiblingElement(const QString &name = {}) const;
    SDocument getOwnerDocument() const;
    QString evalToString(const QString &xpath, const SMap * = nullptr) const;  // empty when nothing is selected
    QList<SNode> evalToNodes(const QString &xpath, const SMap * = nullptr) const;  // document order
    QString evalXPathToSpecString(const QString &xpath, Result &type) const;
    SNode appendElement(const QString &name);  // on a document: its root
    void setAttribute(const QString &name, const QString &value), setText(const QString &), remove();
};
using SElement = SNode;
using SAttribute = SNode;
class SDocument : public SNode {
public:
    bool setContent(const QByteArray &, bool formatted = false);  // false leaves an empty document
    QByteArray getFormattedDoc() const;
    SMap createDefaultMap() const;  // the root's prefixes; its default namespace as "default_tidewell_ns"
};

} // namespace ZECore

using ZECore::SDocument;
