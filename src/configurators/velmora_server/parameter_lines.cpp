/*
 * Translates stored property values into the "Key=Value" lines that the helpers read.
 * settingsLines() and reportLines() fetch each value through the PropertyReader and turn the
 * editor's texts into the helper's words by constant tables. File references get a "Path:" or
 * "Name:" mark on the way. actionListsIn() breaks a stored value into entries of the kind that
 * settingsLines() numbers as actions.
 */
#include "configurators/velmora_server/parameter_lines.h"

#include "configurators/velmora_server/element_tags.h"
#include "corekit/files/file_handler.h"
#include "corekit/xml/xml_node.h"
#include "env/xml_key.h"
#include "env/xml_values.h"

#include <QFileInfo>
#include <QMap>

using namespace Qt::StringLiterals;
using ZECore::XMLKey;

namespace configurators {

namespace {

// The helper's word for each choice of a property, and the one for any other value.
struct Choices
{
    QMap<QString, QString> words;
    QString otherwise;

    // An empty or unknown value gives the fallback word, so the line is still written.
    QString wordFor(const QString &value) const { return words.value(value, otherwise); }
};

// "Start varnet" becomes "Start", while an empty or unlisted value becomes "Unknown".
const Choices varnetChoices{{{"Save as unvarnet", "Stop"}, {"Unchanged", "Unchanged"}, {"Start varnet", "Start"}}, "Unknown"};
const Choices engineChoices{{{"Little CMS", "LittleCMS"}, {"Adobe CMM", "Adobe"}}, "System"};
const Choices intentChoices{{{"Relative colorimetric", "RelativeColorimetric"},
                             {"Absolute colorimetric", "AbsoluteColorimetric"},
                             {"Saturation", "Saturation"},
                             {"Perceptual", "Perceptual"}},
                            "ObjectDefined"};
const Choices otherObjectsChoices{{{"Different", "Different"}, {"Off", "Off"}}, "Same"};
const Choices reportChoices{{{"PDF minimum", "MinimumPDF"},
                             {"PDF continuous", "ContinuousPDF"},
                             {"PDF annotated", "AnnotatedPDF"},
                             {"PDF annotated low res", "LowResAnnotatedPDF"},
                             {"XML", "XML"}},
                            "PDF"};
const Choices unitChoices{
    {{"Picas", "Picas"}, {"Inches", "Inches"}, {"Centimeters", "Centimeters"}, {"Millimeters", "Millimeters"}}, "Points"};

QString flagWord(bool value)
{
    return value ? u"True"_s : u"False"_s;
}

bool isYes(const QString &value)
{
    return value == ZECore::XMLValues::YES;
}

// A profile, an action list or a colour profile is a file, or else a name that the engine knows.
QString profileReference(const QString &value)
{
    // An empty value stays empty and does not become a bare "Name:".
    if (value.isEmpty())
        return {};
    // A path is made absolute, so that it does not depend on the working folder of the process
    // that reads it. A value "Coated" for which no file exists becomes "Name:Coated".
    return ZECore::FileHandler::exists(value) != false ? "Path:"_L1 + QFileInfo(value).absoluteFilePath() : "Name:"_L1 + value;
}

// The colour settings for images have no suffixes. Those for other objects end in "Other", and their lines in "2".
QStringList colourLines(const PropertyReader &property, const QString &tagSuffix, const QString &keySuffix)
{
    // Each row holds the property of the source, that of the target, and the part of the key
    // between "Icc" and "Source" or "Target". The row "RGB" with the key suffix "2" gives
    // "IccRGBSource2" and "IccRGBTarget2".
    static const struct
    {
        QString source;
        QString target;
        QString key;
    } spaces[] = {{XMLKey::GRAYSOURCE, XMLKey::GRAYTARGET, "Gray"},
                  {XMLKey::RGBSOURCE, XMLKey::RGBTARGET, "RGB"},
                  {XMLKey::CMYKSOURCE, XMLKey::CMYKTARGET, "CMYK"},
                  {XMLKey::LABSOURCE, XMLKey::LABTARGET, "Lab"}};
    QStringList lines;
    // The two suffixes serve different sides: this one extends the property that is read, as in
    // "RenderingIntentOther", and the one in add() extends the key that is written.
    const auto read = [&](const QString &tag) { return property(tag + tagSuffix); };
    const auto add = [&](const QString &key, const QString &value) { lines.append(key + keySuffix + u'=' + value); };
    // Unless this is "Yes", the target repeats the source. Both lines are written in either case.
    const bool hasOwnTarget = isYes(read(ElementTag::targetNotAsSource));
    for (const auto &[source, target, inKey] : spaces) {
        add("Icc" + inKey + "Source", profileReference(read(source)));
        add("Icc" + inKey + "Target", profileReference(read(hasOwnTarget ? target : source)));
    }
    // The same rule holds for the output intent: without separate targets, its target flag is
    // taken from the source property.
    const QString overrides = hasOwnTarget ? ElementTag::outputIntentOverridesTarget : ElementTag::outputIntentOverridesSource;
    add("OutIntOverridesSource", flagWord(isYes(read(ElementTag::outputIntentOverridesSource))));
    add("OutIntOverridesTarget", flagWord(isYes(read(overrides))));
    add("CmmEngine", engineChoices.wordFor(read(ElementTag::cmmEngine)));
    add("RenderingIntent", intentChoices.wordFor(read(ElementTag::renderingIntent)));
    return lines;
}

// Visits a node before its children, so the values keep the order of the document, at whatever
// depth they stand.
void collectValues(const ZECore::XmlNode &node, QStringList &values)
{
    if (node.name == "Value"_L1)
        values.append(node.text);
    for (const ZECore::XmlNode &child : node.children)
        collectValues(child, values);
}

} // namespace

QStringList settingsLines(const PropertyReader &property, const QStringList &actionLists)
{
    // Values that are not listed pass through unchanged below, unlike those in the tables with a
    // fallback word.
    static const QMap<QString, QString> optimizations{{"File size only", "Size"}, {"For web", "Web"}};
    // The history flag is the opposite of its property: allowing a rollback with "Yes" gives
    // "RemoveHistory=False".
    QStringList lines{"Language=" + property(XMLKey::REPORTLANGUAGE),
                      "Varnet=" + varnetChoices.wordFor(property(XMLKey::VARNETPDF)),
                      "RemoveHistory=" + flagWord(!isYes(property(ElementTag::allowRollback)))};
    // The three lines are sent even when the information is off, but empty. A helper keeps its
    // parameters, so a line left out would let the previous job's name stand.
    const bool hasPersonalInfo = isYes(property(ElementTag::setPersonalInfo));
    for (const QString &tag : {XMLKey::USERNAME, XMLKey::COMPANYNAME, QString(ElementTag::emailAddress)})
        lines << tag + u'=' + (hasPersonalInfo ? property(tag) : QString());

    lines << "ColorManaged=" + flagWord(isYes(property(XMLKey::COLORMANAGEMENT)));
    lines << colourLines(property, {}, {});
    lines << "OtherColorMgmt=" + otherObjectsChoices.wordFor(property(ElementTag::colorManagementOther));
    lines << colourLines(property, u"Other"_s, u"2"_s);

    // This line is left out when there is no folder. PreflightHelper::sendSettings() looks for its
    // absence, so the key must stay the same in both places.
    if (const QString fonts = withoutNone(property(ElementTag::extraFontFolder)); !fonts.isEmpty())
        lines << "FontFolder=" + fonts;
    const QString optimization = property(ElementTag::optimization);
    lines << "Optimization=" + optimizations.value(optimization, optimization);
    lines << "Profile=" + profileReference(withoutNone(property(XMLKey::PDFPROFILE)));
    // The count comes first and the numbers start at 1: two lists give "ActionCount=2", "Action1="
    // and "Action2=". No lists give "ActionCount=0" alone.
    lines << u"ActionCount=%1"_s.arg(actionLists.size());
    for (qsizetype i = 0; i < actionLists.size(); ++i)
        lines << u"Action%1="_s.arg(i + 1) + profileReference(actionLists[i]);
    return lines;
}

QStringList reportLines(const PropertyReader &property)
{
    // Unlisted values fall back to "PDF" and "Points".
    return {"ReportType=" + reportChoices.wordFor(property(XMLKey::REPORTTYPE)),
            "Units=" + unitChoices.wordFor(property(ElementTag::measurementUnits))};
}

QString withoutNone(const QString &value)
{
    return value == ZECore::XMLValues::NONE ? QString() : value;
}

// XML is tested first, because "&amp;" holds a semicolon.
QStringList actionListsIn(const QString &value)
{
    // An existing file is tested before the split, so a path with a semicolon stays one entry.
    // Text that parses as XML is not tried in the other ways, even if it holds no "Value" node.
    // Empty text and "None" give no entries.
    QStringList lists;
    if (const std::optional<ZECore::XmlNode> document = ZECore::XmlNode::parse(value.toUtf8()))
        collectValues(*document, lists);
    else if (QFileInfo::exists(value))
        lists = {value};
    else if (!withoutNone(value).isEmpty())
        lists = value.split(u';');
    return lists;
}

} // namespace configurators
