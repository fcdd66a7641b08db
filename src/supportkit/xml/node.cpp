/*
 * Wraps XML nodes in objects for scripts and evaluates XPath on them. Lists, parents and new
 * elements all pass through newNodeObject, so an element arrives with the methods of an element
 * wherever it was found. evalToNumber and evalToBool build on evalToString and convert its text.
 */
#include "supportkit/xml/node.h"

#include "supportkit/base/typed_text.h"
#include "supportkit/environment/framework_environment.h"

using namespace Qt::StringLiterals;

ScriptNode::ScriptNode(std::shared_ptr<BaseFrameworkEnvironment> environment, const ZECore::SNode &node)
    : FrameworkObject(std::move(environment)), m_node(node)
{
}

FrameworkObject *newNodeObject(const std::shared_ptr<BaseFrameworkEnvironment> &environment, const ZECore::SNode &node)
{
    // A null node becomes a null pointer, which is how getParent answers for a node without a
    // parent. Otherwise each call makes a new object, so two different pointers may stand for the
    // same node.
    if (node.isNull())
        return nullptr;
    return node.isElement() ? new ScriptXmlElement(environment, node) : new ScriptNode(environment, node);
}

FrameworkObject *newElementObject(const std::shared_ptr<BaseFrameworkEnvironment> &environment, ZECore::SNode parent,
                                  const QString &name)
{
    const ZECore::SNode element = parent.appendElement(name);
    // If throwException returns, the null element goes on to newNodeObject, which answers null.
    if (element.isNull())
        environment->throwException(u"An element can't have the name '%1'"_s.arg(name));
    return newNodeObject(environment, element);
}

ObjectList *ScriptNode::listOf(const QList<ZECore::SNode> &nodes) const
{
    // The lambda holds its own copy of the environment pointer, so it doesn't depend on this node
    // object.
    return makeObjectList(environment(), nodes,
                          [call = environment()](const ZECore::SNode &node) { return newNodeObject(call, node); });
}

QObject *ScriptNode::getParent() const
{
    return newNodeObject(environment(), m_node.parentNode());
}

ObjectList *ScriptNode::getChildNodes() const
{
    return listOf(m_node.childNodes());
}

QString ScriptNode::evalToString(const QString &xpath, Map *map) const
{
    return m_node.evalToString(xpath, map ? &map->prefixes() : nullptr);
}

double ScriptNode::evalToNumber(const QString &xpath, Map *map) const
{
    // A text that isn't a number also gives 0, so the result can't be told from a selected 0.
    return readNumber(evalToString(xpath, map)).value_or(0);
}

bool ScriptNode::evalToBool(const QString &xpath, Map *map) const
{
    // boolean() leaves the conversion to XPath: a selected node counts as true even if its text is
    // empty or "false".
    return readTruth(evalToString("boolean("_L1 + xpath + u')', map));
}

ObjectList *ScriptNode::evalToNodes(const QString &xpath, Map *map) const
{
    return listOf(m_node.evalToNodes(xpath, map ? &map->prefixes() : nullptr));
}

QString ScriptXmlElement::getAttribute(const QString &name) const
{
    // The name must include the prefix as written: "href" doesn't find "xlink:href".
    for (const ZECore::SNode &attribute : node().attributes())
        if (attribute.getQualifiedName() == name)
            return attribute.value();
    return {};
}

QObject *ScriptXmlElement::appendElement(const QString &name)
{
    return newElementObject(environment(), node(), name);
}

void ScriptXmlElement::setAttribute(const QString &name, const QString &value)
{
    if (!node().setAttribute(name, value))
        environment()->throwException(u"An attribute can't have the name '%1'"_s.arg(name));
}
