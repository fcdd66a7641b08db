/*
 * Answers XPath queries on an XML file that is read once, on first use. Each query gets its
 * namespaces from prefixes(), which DatasetJDF overrides to add jdf, and then asks document().
 * Numbers, truth values and dates are read from the text that evalToString() returns.
 */
#include "supportkit/datasets/dataset_xml.h"

#include "supportkit/base/typed_text.h"
#include "supportkit/base/whole_file.h"

using namespace Qt::StringLiterals;

DatasetXML::DatasetXML(std::shared_ptr<BaseFrameworkEnvironment> environment, const QString &path, const QString &model)
    : Dataset(std::move(environment), path, model)
{
}

const ZECore::SDocument &DatasetXML::document() const
{
    if (!m_document) {
        // The empty document is in place before the file is read. A failed read is therefore not
        // repeated, and a file that is too large raises its error only once.
        m_document.emplace();
        // A document that cannot be parsed stays empty.
        if (const auto content = readWholeFile(getPath(), *environment()))
            (void)m_document->setContent(*content);
    }
    return *m_document;
}

bool DatasetXML::hasValidData() const
{
    return !document().childNodes().isEmpty();
}

Map *DatasetXML::createDefaultMap() const
{
    return new Map(environment(), prefixes(nullptr));
}

ZECore::SMap DatasetXML::prefixes(const Map *map) const
{
    // A map from the script replaces the prefixes of the document; the two aren't merged.
    return map ? map->prefixes() : document().createDefaultMap();
}

QString DatasetXML::evalToString(const QString &xpath, Map *map) const
{
    const ZECore::SMap names = prefixes(map);
    return document().evalToString(xpath, &names);
}

double DatasetXML::evalToNumber(const QString &xpath, Map *map) const
{
    return readNumber(evalToString(xpath, map)).value_or(0);
}

bool DatasetXML::evalToBool(const QString &xpath, Map *map) const
{
    // Because of boolean(), a selected element counts as true even when its text is "false".
    // DatasetJDF::getBoolean() looks at the text instead.
    return readTruth(evalToString("boolean("_L1 + xpath + u')', map));
}

QStringList DatasetXML::valuesAt(const QString &xpath, const Map *map) const
{
    const ZECore::SMap names = prefixes(map);
    QStringList values;
    for (const ZECore::SNode &node : document().evalToNodes(xpath, &names))
        values.append(node.value());
    // The XPath computes a value instead of selecting nodes.
    if (const QString text = values.isEmpty() ? document().evalToString(xpath, &names) : QString(); !text.isEmpty())
        values.append(text);
    return values;
}

// A list is one element that holds other elements and no text of its own.
QStringList DatasetXML::itemsAt(const QString &xpath) const
{
    const ZECore::SMap names = prefixes(nullptr);
    const QList<ZECore::SNode> selected = document().evalToNodes(xpath, &names);
    QStringList items;
    // A single <Names><N>a</N><N>b</N></Names> gives "a" and "b". Several selected nodes, or one
    // with text of its own, go to valuesAt().
    if (selected.size() == 1 && selected.first().nodeValue().trimmed().isEmpty())
        for (const ZECore::SNode &child : selected.first().childNodes())
            if (child.isElement())
                items.append(child.value());
    return items.isEmpty() ? valuesAt(xpath) : items;
}

DatasetJDF::DatasetJDF(std::shared_ptr<BaseFrameworkEnvironment> environment, const QString &path)
    : DatasetXML(std::move(environment), path, u"JDF"_s)
{
}

ZECore::SMap DatasetJDF::prefixes(const Map *map) const
{
    // This is a copy, so the script's Map doesn't gain the prefix. If the script has put a jdf of
    // its own, that one stays.
    ZECore::SMap names = DatasetXML::prefixes(map);
    if (!names.contains(u"jdf"_s))
        names.put(u"jdf"_s, document().createDefaultMap().get(u"default_tidewell_ns"_s));
    return names;
}

bool DatasetJDF::getBoolean(const QString &xpath, Map *map) const
{
    return readTruth(evalToString(xpath, map));
}

QVariant DatasetJDF::getDate(const QString &xpath, Map *map) const
{
    // Only the start of the period is kept: "2024-05" becomes 1 May at midnight.
    return dateOrNull(readForeignDate(evalToString(xpath, map)).time);
}
