/*
 * Presents the RDF of an XMP packet as schemas, their properties, and below these array members or
 * fields of structures. The constructor sorts the properties by namespace, and readChildren()
 * makes rows of them level by level. xmpContentOf() brings the different ways of writing a
 * property in RDF to one form, on which the shapes, labels, values and children rest. Schemas are
 * rows but no steps of a path: pathOf() leaves them out, and selectionOf() starts at the
 * properties.
 */
#include "designer/editors/xmp_model.h"

#include <QRegularExpression>

using namespace Qt::StringLiterals;
using ZECore::SNode;

namespace GuiLib {

namespace {

struct XmpSchema
{
    const char *uri;
    const char *prefix;
    const char *title;
};

// The server knows these schemas by the prefixes given here, whatever a packet calls them.
const XmpSchema xmpSchemas[] = {
    {"http://ns.adobe.com/xap/1.0/", "xmp", "XMP Core Properties"},
    {"http://purl.org/dc/elements/1.1/", "dc", "Dublin Core Properties"},
    {"http://ns.adobe.com/xap/1.0/mm/", "xmpMM", "XMP Media Management Properties"},
    {"http://ns.adobe.com/pdf/1.3/", "pdf", "PDF Properties"},
    {"http://ns.adobe.com/tiff/1.0/", "tiff", "TIFF Properties"},
    {"http://ns.adobe.com/exif/1.0/", "exif", "Exif Properties"},
    {"http://ns.adobe.com/photoshop/1.0/", "photoshop", "Adobe Photoshop Properties"},
    {"http://ns.adobe.com/xap/1.0/rights/", "xmpRights", "XMP Rights Management Properties"},
    {"http://ns.adobe.com/xap/1.0/bj/", "xmpBJ", "XMP Basic Job Ticket Properties"},
    {"http://ns.adobe.com/xap/1.0/t/pg/", "xmpTPg", "XMP Paged-Text Properties"},
    {"http://ns.adobe.com/xmp/1.0/DynamicMedia/", "xmpDM", "XMP Dynamic Media Properties"},
    {"http://ns.adobe.com/camera-raw-settings/1.0/", "crs", "Camera Raw Properties"},
    {"http://ns.adobe.com/xap/1.0/g/", "xmpG", "XMP Graphics Properties"},
    {"http://ns.adobe.com/xap/1.0/g/img/", "xmpGImg", "XMP Image Properties"},
};

// Compares the whole namespace; an unknown one gives null, and callers then fall back on the name
// in the packet or the namespace itself.
const XmpSchema *schemaOf(const QString &uri)
{
    for (const XmpSchema &schema : xmpSchemas)
        if (uri == QLatin1String(schema.uri))
            return &schema;
    return nullptr;
}

QString localNameOf(const SNode &node)
{
    return node.getQualifiedName().section(u':', -1);
}

// The namespace is checked as well, so RDF under another prefix is recognized.
bool isOfRdf(const SNode &node)
{
    return node.getQualifiedName().startsWith("rdf:"_L1) ||
           node.namespaceUri() == "http://www.w3.org/1999/02/22-rdf-syntax-ns#"_L1;
}

// If a packet binds "x" to the namespace of Dublin Core, its "x:title" is called "dc:title" here.
QString propertyName(const SNode &node)
{
    const XmpSchema *schema = schemaOf(node.namespaceUri());
    return schema ? QLatin1String(schema->prefix) + u':' + localNameOf(node) : node.getQualifiedName();
}

QString languageOf(const SNode &member)
{
    for (const SNode &attribute : member.attributes())
        if (attribute.getQualifiedName() == "xml:lang"_L1)
            return attribute.value();
    return {};
}

// What a property holds: a text, the members of an array, or the fields of a structure.
struct XmpContent
{
    QString text;

    // "Alt", "Bag" or "Seq" for an array.
    QString container;

    QList<SNode> children;
};

// Looks at attributes and elements alike, as RDF lets a simple property be written either way. An
// array ends the search at once and gives its members. A description, value or resource stands in
// for the property, so its content is taken instead. Other parts of RDF, such as rdf:about, are
// skipped.
XmpContent xmpContentOf(const SNode &property)
{
    XmpContent content;
    for (const SNode &part : property.attributes() + property.childElements()) {
        const QString name = localNameOf(part);
        if (!isOfRdf(part)) {
            // Attributes without a prefix and those of XML itself, such as xml:lang, are no
            // fields.
            if (part.getQualifiedName().contains(u':') && !part.getQualifiedName().startsWith("xml:"_L1))
                content.children << part;
        } else if (name == "Alt"_L1 || name == "Bag"_L1 || name == "Seq"_L1) {
            return {{}, name, part.childElements()};
        } else if (name == "Description"_L1 || name == "value"_L1 || name == "resource"_L1) {
            return xmpContentOf(part);
        }
    }
    // Text counts only when there are no fields, so content has either text or children.
    if (content.children.isEmpty())
        content.text = property.value();
    return content;
}

} // namespace

XMPModel::XMPModel(const ZECore::SDocument &document)
    : DatasetModel(document.evalToNodes(u"/*[local-name()='RDF'] | /*/*[local-name()='RDF']"_s).value(0))
{
    for (const SNode &description : root().node.childElements()) {
        for (const SNode &property : xmpContentOf(description).children) {
            QList<SNode> &properties = m_properties[property.namespaceUri()];
            // An empty list means that the namespace is new. It is noted once, in the order of the
            // packet, even if its properties are spread over several descriptions.
            if (properties.isEmpty())
                m_namespaces << property.namespaceUri();
            properties << property;
        }
    }
}

// A schema has no node, and its namespace as its name. A member of an array has its position as its ordinal.
QList<DatasetModel::Item> XMPModel::readChildren(const Item &item) const
{
    QList<Item> children;
    // The kind of item shows in its data: the root has no parent, a schema has a parent but no
    // node, and the rest have both.
    if (!item.parent) {
        for (const QString &uri : m_namespaces)
            children.append({.name = uri});
    } else if (item.node.isNull()) {
        for (const SNode &property : m_properties.value(item.name))
            children.append({.node = property, .name = propertyName(property)});
    } else {
        const XmpContent content = xmpContentOf(item.node);
        for (const SNode &child : content.children) {
            if (content.container.isEmpty())
                children.append({.node = child, .name = propertyName(child)});
            else
                children.append({.node = child,
                                 .name = content.container == "Alt"_L1 ? languageOf(child) : QString(),
                                 .ordinal = int(children.size()) + 1});
        }
    }
    return children;
}

bool XMPModel::mayHaveChildren(const Item &item) const
{
    if (!item.parent || item.node.isNull() || item.children)
        return !childrenOf(item).isEmpty();
    // A quick test for the common plain text, before the content is worked out.
    const bool isPlainText = !item.node.hasChildElements() && !item.node.hasAttributes();
    return !isPlainText && !xmpContentOf(item.node).children.isEmpty();
}

// Joins the properties of the schemas into one list, since a path begins with a property.
QList<const DatasetModel::Item *> XMPModel::firstSteps() const
{
    QList<const Item *> properties;
    for (const Item *schema : childrenOf(root()))
        properties << childrenOf(*schema);
    return properties;
}

DatasetModel::Shape XMPModel::shapeOf(const Item &item) const
{
    if (item.node.isNull())
        return Shape::Structure;
    const XmpContent content = xmpContentOf(item.node);
    if (content.container == "Bag"_L1 || content.container == "Seq"_L1)
        return Shape::List;
    if (!content.container.isEmpty() || !content.children.isEmpty())
        return Shape::Structure;
    // By now the content is plain text. An ordinal together with a name is found on a member of an
    // "Alt" with a language.
    return item.ordinal > 0 && !item.name.isEmpty() ? Shape::LanguageText : Shape::Value;
}

QString XMPModel::pathOf(const Item &item) const
{
    // An empty path for schemas lets the path of a property begin with its own name.
    if (item.node.isNull() || !item.parent)
        return {};
    const QString above = pathOf(*item.parent);
    if (item.ordinal == 0)
        return above.isEmpty() ? item.name : above + u'/' + item.name;
    const QString byLanguage = u"@xml:lang='%1'"_s.arg(item.name);
    const bool hasOwnLanguage = !item.name.isEmpty() && memberOf(*item.parent, byLanguage) == &item;
    return u"%1/*[%2]"_s.arg(above, hasOwnLanguage ? byLanguage : QString::number(item.ordinal));
}

QString XMPModel::textOf(const Item &item, int) const
{
    if (item.node.isNull()) {
        const XmpSchema *schema = schemaOf(item.name);
        return schema ? u"%1 (%2, %3)"_s.arg(QLatin1String(schema->title), QLatin1String(schema->prefix), item.name) : item.name;
    }
    QString label = item.name;
    // Members read "[en]" or, without a language, "[2]"; a text follows after a colon, as in
    // "[en]: Hello".
    if (item.ordinal > 0)
        label = u"[%1]"_s.arg(item.name.isEmpty() ? QString::number(item.ordinal) : item.name);
    const XmpContent content = xmpContentOf(item.node);
    if (content.container == "Alt"_L1)
        return label + tr(" (alt container)");
    if (content.container == "Bag"_L1)
        return label + tr(" (bag container)");
    if (content.container == "Seq"_L1)
        return label + tr(" (seq container)");
    return content.text.isEmpty() ? label : label + u": "_s + content.text;
}

QString XMPModel::valueOf(const Item &item) const
{
    return item.node.isNull() ? QString() : xmpContentOf(item.node).text;
}

// Understands last(), a language in either kind of quotes, and a position. Of several members with
// one language it gives the first, on which pathOf() relies. The result is null if the item has no
// members or none fits.
const DatasetModel::Item *XMPModel::memberOf(const Item &array, const QString &predicate) const
{
    static const QRegularExpression byLanguage(uR"(^@xml:lang=(['"])(.+)\1$)"_s);
    const QList<const Item *> &members = childrenOf(array);
    // Fields of a structure have the ordinal 0, members of an array begin at 1.
    if (members.isEmpty() || members.first()->ordinal == 0)
        return nullptr;
    if (predicate == "last()"_L1)
        return members.last();
    const QString language = byLanguage.match(predicate).captured(2);
    // Positions count from 1, so "2" reads index 1. Something that isn't a number becomes 0 and
    // thus index -1, for which value() gives null.
    if (language.isEmpty())
        return members.value(predicate.toInt() - 1);
    const auto member =
        std::find_if(members.begin(), members.end(), [&language](const Item *each) { return each->name == language; });
    return member == members.end() ? nullptr : *member;
}

DatasetModel::Selection XMPModel::selectionOf(const Finding &finding) const
{
    static const QRegularExpression stepForm(uR"(^([^\[]+)(?:\[(.+)\])?$)"_s);
    const Item *item = nullptr;
    for (const QString &step : finding.path.split(u'/')) {
        const QRegularExpressionMatch parts = stepForm.match(step);
        const QString name = parts.captured(1);
        const QString predicate = parts.captured(2);
        if (name != "*"_L1) {
            // item is null just at the first step, because a later miss has already returned.
            const QList<const Item *> fields = item ? childrenOf(*item) : firstSteps();
            // The ordinal keeps array members out, whose name is a language and not a step.
            const auto isNamed = [&name](const Item *field) { return field->ordinal == 0 && field->name == name; };
            const auto field = std::find_if(fields.begin(), fields.end(), isNamed);
            item = field == fields.end() ? nullptr : *field;
        }
        // For "*" the item is still the array from the step before. Without a predicate "*" finds
        // no member.
        if (item && (name == "*"_L1 || !predicate.isEmpty()))
            item = memberOf(*item, predicate);
        if (!item)
            return {};
    }
    return selectionAt(indexOf(*item));
}

} // namespace GuiLib
