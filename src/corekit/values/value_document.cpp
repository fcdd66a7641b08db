/*
 * Converts between property values that hold several texts and the small XML documents that store
 * them. The constructor parses once into a flat list of entries, and each reading method picks
 * from it the entries that have its element name or attributes. The generateXMLValue() overloads
 * go the other way: each hands generate() a function that writes one item, and generate() supplies
 * the root and its type. What one side writes, the other must find under the same names, so change
 * them together.
 */
#include "corekit/values/value_document.h"

#include "corekit/xml/xml_node.h"

#include <QRegularExpression>

using namespace Qt::StringLiterals;

namespace ZECore {

XMLValueProcessor::XMLValueProcessor(const QString &value)
{
    // Plain text without "<" cannot be such a document and is spared the parser.
    if (!value.contains(u'<'))
        return;
    const std::optional<XmlNode> document = XmlNode::parse(value.toUtf8());
    // Broken XML or another root leaves the object empty, just like plain text.
    if (!document || (document->name != "ValueDescription"_L1 && document->name != "DefaultLocations"_L1))
        return;
    m_root = document->name;
    m_type = document->attribute(u"Type"_s);
    for (const XmlNode &child : document->children) {
        // Only direct children become entries; elements nested deeper are not read. The reference
        // stays valid because nothing is appended until its attributes are filled in.
        Entry &entry = m_entries.emplaceBack(Entry{child.name, child.text, {}});
        for (const auto &[name, text] : child.attributes)
            entry.attributes.insert(name, text);
    }
}

QStringList XMLValueProcessor::values() const
{
    QStringList result;
    for (const Entry &entry : m_entries) {
        // This takes every Value, so for a mail document it gives the body texts.
        if (entry.name == "Value"_L1)
            result.append(entry.text);
    }
    return result;
}

QList<EmailInfo> XMLValueProcessor::emailInfos() const
{
    QList<EmailInfo> result;
    for (const Entry &entry : m_entries) {
        // SendTo tells a mail entry from a plain Value. The entry is const, so a missing Key reads
        // as an empty string and is not inserted.
        if (entry.name == "Value"_L1 && entry.attributes.contains(u"SendTo"_s)) {
            result.append({splitAddresses(entry.attributes[u"SendTo"_s]), entry.text, entry.attributes[u"UseHtml"_s] == "Yes"_L1,
                           entry.attributes[u"Key"_s]});
        }
    }
    return result;
}

QList<UniversalData> XMLValueProcessor::universaldataFields() const
{
    QList<UniversalData> result;
    for (const Entry &entry : m_entries) {
        if (entry.name == "Value"_L1 && entry.attributes.contains(u"tag"_s)) {
            // An entry with both attributes gives its scope; one with neither gives an empty text.
            const QString place = entry.attributes.contains(u"scope"_s) ? u"scope"_s : u"model"_s;
            result.append({entry.attributes[u"tag"_s], entry.attributes[place], entry.text});
        }
    }
    return result;
}

QList<MetadataField> XMLValueProcessor::metadataFields() const
{
    QList<MetadataField> result;
    for (const Entry &entry : m_entries) {
        if (entry.name == "MetadataField"_L1)
            result.append({entry.attributes, entry.text});
    }
    return result;
}

QMap<QString, QString> XMLValueProcessor::locationsMap() const
{
    QMap<QString, QString> result;
    if (m_root == "DefaultLocations"_L1) {
        // When two children share a name, the later one wins.
        for (const Entry &entry : m_entries)
            result.insert(entry.name, entry.text);
    }
    return result;
}

// The three pattern editors write one kind of document.
static QString documentType(const QString &editor)
{
    // "filepatterns" and "folderpatterns" are both stored as "patterns"; other names are kept.
    // valueType() therefore cannot tell these editors apart afterwards.
    return editor == "filepatterns"_L1 || editor == "folderpatterns"_L1 ? u"patterns"_s : editor;
}

// The frame that the overloads share: `write` is called once for each item, in order, and adds its
// element to the root. An empty list gives a document with just the root.
template<typename Item, typename Write>
static QString generate(const QString &type, const QList<Item> &items, Write write)
{
    XmlNode document{.name = u"ValueDescription"_s};
    document.setAttribute(u"Type"_s, documentType(type));
    for (const Item &item : items)
        write(document, item);
    return QString::fromUtf8(document.toXml(0));
}

QString XMLValueProcessor::generateXMLValue(const QString &type, const QStringList &values)
{
    return generate<QString>(type, values, [](XmlNode &document, const QString &value) { document.add(u"Value"_s, value); });
}

QString XMLValueProcessor::generateXMLValue(const QString &type, const QList<EmailInfo> &infos)
{
    return generate(type, infos, [](XmlNode &document, const EmailInfo &info) {
        XmlNode &value = document.add(u"Value"_s, info.bodyText);
        // Left out when empty, which emailInfos() reads back as an empty key.
        if (!info.key.isEmpty())
            value.setAttribute(u"Key"_s, info.key);
        // emailInfos() takes this apart with splitAddresses(), which also splits at commas, so an
        // address that contains one would come back as two.
        value.setAttribute(u"SendTo"_s, info.addresses.join(u';'));
        value.setAttribute(u"UseHtml"_s, info.useHtml ? u"Yes"_s : u"No"_s);
    });
}

QString XMLValueProcessor::generateXMLValue(const QString &type, const QList<UniversalData> &fields)
{
    static const QMap<QString, QString> placeByType{{u"globaldatafieldsedit"_s, u"scope"_s},
                                                    {u"scriptermetadatafieldsedit"_s, u"model"_s}};
    // Empty for a type that is not in the map. The fields are then written without scopeOrModel.
    const QString place = placeByType.value(type);
    return generate(type, fields, [&](XmlNode &document, const UniversalData &field) {
        XmlNode &value = document.add(u"Value"_s, field.value);
        value.setAttribute(u"tag"_s, field.tag);
        if (!place.isEmpty())
            value.setAttribute(place, field.scopeOrModel);
    });
}

QString XMLValueProcessor::generateXMLValue(const QString &type, const QList<MetadataField> &fields)
{
    return generate(type, fields, [](XmlNode &document, const MetadataField &field) {
        XmlNode &node = document.add(u"MetadataField"_s, field.value);
        // QMap goes through its keys in sorted order, so equal fields are written alike.
        for (auto it = field.attributes.cbegin(); it != field.attributes.cend(); ++it)
            node.setAttribute(it.key(), it.value());
    });
}

static QStringList splitAt(const QRegularExpression &separators, const QString &text)
{
    QStringList result;
    // "a@x; ;b@x;" gives two entries, as the blank piece and the one after the last separator are
    // dropped. The empty piece inside "\r\n" goes the same way.
    for (const QString &part : text.split(separators)) {
        if (const QString entry = part.trimmed(); !entry.isEmpty())
            result.append(entry);
    }
    return result;
}

QStringList splitAddresses(const QString &text)
{
    static const QRegularExpression separators(u"[;,\\r\\n]"_s);
    return splitAt(separators, text);
}

QStringList splitPatterns(const QString &text)
{
    // Unlike in splitAddresses(), a comma does not separate, since file names may contain it:
    // "a,b.pdf;*.txt" gives "a,b.pdf" and "*.txt".
    static const QRegularExpression separators(u"[;\\r\\n]"_s);
    return splitAt(separators, text);
}

} // namespace ZECore
