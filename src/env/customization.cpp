#include "env/customization.h"

#include "env/xml_key.h"
#include "env/xml_values.h"

#include <QFile>
#include <QXmlStreamReader>

namespace ZECore {

namespace {

QString textOf(QXmlStreamReader &xml)
{
    return xml.readElementText(QXmlStreamReader::IncludeChildElements);
}

HelpMenuItem readItem(QXmlStreamReader &xml)
{
    const QXmlStreamAttributes attributes = xml.attributes();
    return {attributes.value(XMLKey::NAME).toString(), textOf(xml), attributes.value(XMLKey::HIDDEN) == XMLValues::YES};
}

void readElement(QXmlStreamReader &xml, Customization &customization)
{
    const QString name = xml.name().toString();
    if (name == XMLKey::PRODUCTIDENTITY) {
        while (xml.readNextStartElement()) {
            const QString part = xml.name().toString();
            customization.identity[part] = textOf(xml);
        }
    } else if (name == XMLKey::TOOLSTOSKIP) {
        while (xml.readNextStartElement())
            if (xml.name() == XMLKey::TOOLNAME)
                customization.toolsToSkip.append(textOf(xml));
            else
                xml.skipCurrentElement();
    } else {
        customization.elements[name] = readItem(xml);
    }
}

// Both names of a pair, when one is given.
void completeNames(QHash<QString, QString> &identity, const QString &shown, const QString &internal)
{
    if (identity.value(shown).isEmpty())
        identity[shown] = identity.value(internal);
    if (identity.value(internal).isEmpty())
        identity[internal] = identity.value(shown);
}

} // namespace

Customization readCustomization(const QString &path)
{
    QFile file(path);
    if (!file.open(QIODevice::ReadOnly))
        return {};
    QXmlStreamReader xml(&file);
    if (!xml.readNextStartElement() || xml.name() != XMLKey::CUSTOMIZATION)
        return {};
    Customization customization{.found = true};
    while (xml.readNextStartElement())
        readElement(xml, customization);
    while (!xml.atEnd())
        xml.readNext();
    if (xml.hasError())
        return {};
    completeNames(customization.identity, XMLKey::COMPANYNAME, XMLKey::INTERNALCOMPANYNAME);
    completeNames(customization.identity, XMLKey::PRODUCTNAME, XMLKey::INTERNALPRODUCTNAME);
    return customization;
}

} // namespace ZECore
