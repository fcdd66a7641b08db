#pragma once

#include <QByteArray>

#include <libxml/tree.h>

#include <memory>
#include <vector>

namespace ZECore {

// A libxml2 document with the nodes that were taken out of it: handles may still point to them.
struct XmlTree
{
    explicit XmlTree(xmlDoc *document) : document(document) {}
    ~XmlTree();
    XmlTree(const XmlTree &) = delete;
    XmlTree &operator=(const XmlTree &) = delete;

    // Null when the bytes are no XML document; `error` then tells why.
    static std::shared_ptr<XmlTree> parse(const QByteArray &bytes, QString &error);

    static std::shared_ptr<XmlTree> empty();
    QByteArray formatted() const;
    void takeOut(xmlNode *);

    xmlDoc *const document;

    // For each XPath; 0 stands for any number.
    unsigned long mostXPathSteps = 0;

private:
    std::vector<xmlNode *> m_takenOut;
};

} // namespace ZECore
