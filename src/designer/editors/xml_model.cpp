/*
 * Presents an XML document as rows and translates between rows and XPath. Going down,
 * readChildren() names and numbers the nodes, and pathOf() joins the steps that stepTo() has tried
 * out. Going back, find() evaluates a path and selectionOf() looks up the row of the first node
 * found. Both directions use the same prefixes, so a path made here can be read here.
 */
#include "designer/editors/xml_model.h"

#include <QHash>
#include <QRegularExpression>

using namespace Qt::StringLiterals;
using ZECore::SNode;

namespace GuiLib {

XmlModel::XmlModel(const ZECore::SDocument &document, bool isJdf, bool writesJdf)
    : DatasetModel(document), m_document(document), m_prefixes(document.createDefaultMap()), m_writesJdf(writesJdf)
{
    if (isJdf && !m_prefixes.contains(u"jdf"_s))
        m_prefixes.put(u"jdf"_s, m_prefixes.get(u"default_tidewell_ns"_s));
}

QList<DatasetModel::Item> XmlModel::readChildren(const Item &item) const
{
    QList<Item> children;
    for (const SNode &attribute : item.node.attributes())
        children.append({.node = attribute, .name = u'@' + attribute.getQualifiedName()});
    // Rows of one name share its text: there may be a hundred thousand of them.
    QHash<QString, int> counts;
    // Numbers elements per name, starting at 1 as XPath does. The children a, b, a get 1, 1 and 2;
    // the loop below then sets b to 0, because a name that occurs once needs no position.
    for (const SNode &element : item.node.childElements()) {
        const QString name = element.getQualifiedName();
        auto count = counts.find(name);
        if (count == counts.end())
            count = counts.insert(name, 0);
        // The key of the hash is used and not the local name, so that equal names share one
        // string.
        children.append({.node = element, .name = count.key(), .ordinal = ++*count});
    }
    for (Item &child : children)
        if (child.ordinal == 1 && counts.value(child.name) == 1)
            child.ordinal = 0;
    return children;
}

bool XmlModel::mayHaveChildren(const Item &item) const
{
    // Children already read give the answer; otherwise the node is asked, which spares building
    // the rows.
    if (item.children)
        return !item.children->isEmpty();
    return item.node.hasAttributes() || item.node.hasChildElements();
}

DatasetModel::Shape XmlModel::shapeOf(const Item &item) const
{
    const QList<SNode> elements = item.node.childElements();
    // Text next to child elements makes the node a value too. Of the rest, it is a list if no
    // child element has elements of its own.
    if (elements.isEmpty() || !item.node.nodeValue().trimmed().isEmpty())
        return Shape::Value;
    const auto isLeaf = [](const SNode &element) { return !element.hasChildElements(); };
    return std::all_of(elements.begin(), elements.end(), isLeaf) ? Shape::List : Shape::Structure;
}

QString XmlModel::textOf(const Item &item, int column) const
{
    if (column == 0)
        return item.name;
    const bool hasText = item.node.isAttribute() || !item.node.nodeValue().trimmed().isEmpty();
    return hasText ? item.node.value() : QString();
}

QString XmlModel::valueOf(const Item &item) const
{
    return item.node.value();
}

QString XmlModel::pathOf(const Item &item) const
{
    // Recurses up to the root, which has no parent and adds nothing: the result looks like
    // "/jobs/job[2]/@id".
    return item.parent ? pathOf(*item.parent) + u'/' + stepTo(item) : QString();
}

// The plainest step that really selects the node. Names do not when their namespace has no prefix on the root element.
QString XmlModel::stepTo(const Item &item) const
{
    const QString position = item.ordinal > 0 ? u"[%1]"_s.arg(item.ordinal) : QString();
    QStringList steps{item.name + position};
    if (m_writesJdf && item.node.isElement() && !item.name.contains(u':'))
        steps << u"jdf:"_s + item.name + position;
    // A step counts only if, evaluated from the parent, it gives exactly this one node. So the
    // parent must exist, as pathOf() makes sure.
    for (const QString &step : std::as_const(steps))
        if (item.parent->node.evalToNodes(u"./"_s + step, &m_prefixes) == QList<SNode>{item.node})
            return step;
    const QString axis = item.node.isAttribute() ? u"@*"_s : u"*"_s;
    // Compares the name as written, for example "*[name()='job'][2]". The position still fits,
    // because readChildren() counts by that same name.
    return u"%1[name()='%2']%3"_s.arg(axis, item.node.getQualifiedName(), position);
}

DatasetModel::Finding XmlModel::find(const QString &path) const
{
    Finding finding{.path = path};
    const QList<SNode> nodes = m_document.evalToNodes(path, &m_prefixes);
    finding.count = nodes.size();
    if (nodes.isEmpty()) {
        m_document.evalXPathToSpecString(path, finding.type);
        finding.value = m_document.evalToString(path, &m_prefixes);
    } else {
        finding.node = nodes.first();
        finding.value = finding.node.value();
    }
    return finding;
}

DatasetModel::Selection XmlModel::selectionOf(const Finding &finding) const
{
    const QModelIndex index = finding.node.isNull() ? QModelIndex() : indexOfNode(finding.node);
    return {.count = finding.count, .index = index, .type = finding.type, .value = finding.value};
}

QStringList XmlModel::expressions(const QString &path) const
{
    QStringList offered{u"count(//*)"_s};
    const Selection selection = select(path);
    // The further expressions build on the path of a row, so the given path must select one node
    // that has one.
    if (selection.count != 1 || !selection.index.isValid())
        return offered;
    // Without its position, the path selects the siblings of the same name too, or their attributes.
    static const QRegularExpression position(uR"(\[\d+\](?=(/@[^/]*)?$))"_s);
    const QString own = selection.index.data(Qt::UserRole).toString();
    // "/jobs/job[2]/@id" becomes "/jobs/job/@id". Positions further up stay: "/a[1]/b[2]" becomes
    // "/a[1]/b".
    const QString siblings = QString(own).remove(position);
    offered << u"count(//%1)"_s.arg(siblings.section(u'/', -1)) << u"count(%1)"_s.arg(siblings);
    // In XPath a sum over something that isn't a number is NaN; such a sum is not offered.
    if (const QString sum = u"sum(%1)"_s.arg(siblings); select(sum).value != "NaN"_L1)
        offered << sum;
    return offered << u"boolean(%1)"_s.arg(own);
}

// A text or comment has no row; its element stands for it.
QModelIndex XmlModel::indexOfNode(const SNode &node) const
{
    const Item *item = &root();
    for (const SNode &step : node.nodeAncestry()) {
        const QList<const Item *> &children = childrenOf(*item);
        const auto child =
            std::find_if(children.begin(), children.end(), [&step](const Item *each) { return each->node == step; });
        // A step without a row is passed over and the search goes on from the last row found.
        if (child != children.end())
            item = *child;
    }
    return indexOf(*item);
}

} // namespace GuiLib
