/*
 * Declares the objects that stand for parts of an XML document in scripts. ScriptNode holds one
 * node and offers reading, moving through the tree and XPath; ScriptXmlElement adds attributes and
 * changes to the tree. The two functions at the end choose between the classes, so code that hands
 * a node to a script should go through them. A Map supplies the namespace prefixes for an XPath.
 */
#pragma once

#include "corekit/xml/sdocument.h"
#include "supportkit/base/framework_object.h"
#include "supportkit/base/lists.h"
#include "supportkit/base/map.h"

// One piece of an XML document: Node, Text, Comment and Attribute of scripts.
class ScriptNode : public FrameworkObject
{
    Q_OBJECT
    Q_CLASSINFO("getName", "The name, with its prefix.")
    Q_CLASSINFO("getValue", "The text; of an element all text in it.")
    Q_CLASSINFO("getParent", "What it stands in; null for the document.")
    Q_CLASSINFO("getChildNodes", "What stands in it.")
    Q_CLASSINFO("evalToString", "The text that an XPath selects from here; empty when there is none.")
    Q_CLASSINFO("evalToNumber", "The number that an XPath selects from here; 0 when there is none.")
    Q_CLASSINFO("evalToBool", "Whether an XPath is true or selects anything from here.")
    Q_CLASSINFO("evalToNodes", "All nodes that an XPath selects from here, in the order of the document.")
public:
    // Checks neither for a null node nor for its kind; newNodeObject does both before it
    // constructs an object.
    ScriptNode(std::shared_ptr<BaseFrameworkEnvironment> environment, const ZECore::SNode &node);

    Q_INVOKABLE QString getName() const { return m_node.getQualifiedName(); }
    Q_INVOKABLE QString getValue() const { return m_node.value(); }
    Q_INVOKABLE QObject *getParent() const;
    Q_INVOKABLE ObjectList *getChildNodes() const;
    // The map is optional in all four calls. Without one, the evaluation is given no prefixes.
    Q_INVOKABLE QString evalToString(const QString &xpath, Map *map = nullptr) const;
    Q_INVOKABLE double evalToNumber(const QString &xpath, Map *map = nullptr) const;
    Q_INVOKABLE bool evalToBool(const QString &xpath, Map *map = nullptr) const;
    Q_INVOKABLE ObjectList *evalToNodes(const QString &xpath, Map *map = nullptr) const;

protected:
    // Methods that change the node need this overload, so they can't be const. Const methods get
    // the read-only one below.
    ZECore::SNode &node() { return m_node; }
    const ZECore::SNode &node() const { return m_node; }
    ObjectList *listOf(const QList<ZECore::SNode> &nodes) const;

private:
    ZECore::SNode m_node;
};

// Has no state of its own beyond the node in the base class. The inherited constructor takes any
// node, so the caller must make sure that it is an element.
class ScriptXmlElement : public ScriptNode
{
    Q_OBJECT
    Q_CLASSINFO("getAttributes", "All attributes.")
    Q_CLASSINFO("getAttribute", "The value of an attribute; empty when there is none.")
    Q_CLASSINFO("setAttribute", "Sets an attribute.")
    Q_CLASSINFO("appendElement", "Adds an element at the end, and answers it.")
    Q_CLASSINFO("setText", "Replaces the content by a text.")
    Q_CLASSINFO("remove", "Takes the element out of its document.")
public:
    using ScriptNode::ScriptNode;

    // Attributes aren't elements, so listOf wraps them as plain ScriptNode objects, whose getName
    // and getValue give name and text.
    Q_INVOKABLE ObjectList *getAttributes() const { return listOf(node().attributes()); }
    Q_INVOKABLE QString getAttribute(const QString &name) const;
    Q_INVOKABLE void setAttribute(const QString &name, const QString &value);
    // Null when the name is refused, along with an exception in the script.
    Q_INVOKABLE QObject *appendElement(const QString &name);
    Q_INVOKABLE void setText(const QString &text) { node().setText(text); }
    // Only the node leaves the tree. This object stays, and later calls on it still go to m_node.
    Q_INVOKABLE void remove() { node().remove(); }
};

// An object of the class that suits the node; null for none.
FrameworkObject *newNodeObject(const std::shared_ptr<BaseFrameworkEnvironment> &environment, const ZECore::SNode &node);
// A new element at the end of `parent`; what can't be a name is an error in the script.
FrameworkObject *newElementObject(const std::shared_ptr<BaseFrameworkEnvironment> &environment, ZECore::SNode parent,
                                  const QString &name);
