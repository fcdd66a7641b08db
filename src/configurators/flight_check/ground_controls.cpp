/*
 * Lists the ground controls sets that can be chosen for an element. groundControlsSetsOf takes the
 * file from the element's XML and picks one of two readers, one for the program's own FCVIS.INI
 * and one for a separate ground controls file. Both go through sectionsOf, which fails unless the
 * file is XML with the root TFS.
 */
#include "configurators/flight_check/ground_controls.h"

#include "configurators/frame/job_failure.h"
#include "corekit/files/file_handler.h"
#include "corekit/xml/xml_node.h"
#include "env/xml_key.h"
#include "env/xml_values.h"
#include "platform/paths.h"

#include <QFileInfo>

using namespace Qt::StringLiterals;
using namespace ZECore;

namespace configurators {

static constexpr QLatin1StringView parseError("Error while parsing grounds controls file '%1'");

static std::vector<XmlNode> sectionsOf(const QString &path)
{
    std::optional<XmlNode> root = XmlNode::load(path);
    if (!root || root->name != "TFS"_L1)
        failJob(parseError, path);
    // Other children are dropped here, so the callers can take each node as a section. The list
    // may be empty.
    std::erase_if(root->children, [](const XmlNode &child) { return child.name != "section"_L1; });
    return root->children;
}

static QStringList readGroundControlsSets(const QString &path)
{
    for (const XmlNode &section : sectionsOf(path)) {
        const XmlNode *table = section.child(u"table"_s);
        if (!table)
            continue;
        QStringList sets;
        // Lines with a return inside are split and kept apart, so their pieces come after the
        // ordinary lines: A, then B and C joined by a return, then D gives A, D, B, C. A return at
        // the end of a line is trimmed away and doesn't count.
        QStringList splitAtReturns;
        for (const QString &line : table->text.split(u'\n')) {
            const QString piece = line.trimmed();
            if (piece.contains(u'\r'))
                splitAtReturns += piece.split(u'\r', Qt::SkipEmptyParts);
            else if (!piece.isEmpty())
                sets.append(piece);
        }
        // The first section with a table decides, even if the table is empty. Only a file without
        // such a section is an error.
        return sets + splitAtReturns;
    }
    failJob(parseError, path);
}

static QStringList readInstalledGroundControlsSets()
{
    const QString path = platform::specialFolderPath(platform::SpecialFolder::UserData) + "/FCVIS.INI"_L1;
    if (!QFileInfo::exists(path))
        failJob(u"'%1' is missing. Close FlightCheck Professional and launch it again before continuing"_s, path);
    QStringList sets;
    for (const XmlNode &section : sectionsOf(path)) {
        for (const XmlNode &record : section.children) {
            for (const XmlNode &entry : record.children) {
                // A file without matching entries gives an empty list and no failure.
                if (record.name == "record"_L1 && entry.name == "entry"_L1 && entry.attribute(u"name"_s) == "SetEntry"_L1)
                    sets.append(entry.text);
            }
        }
    }
    return sets;
}

QStringList groundControlsSetsOf(const QString &elementXml)
{
    // XML that can't be parsed becomes an empty node, so it ends in the same message as an element
    // without the field.
    const XmlNode element = XmlNode::parse(elementXml.toUtf8()).value_or(XmlNode());
    const XmlNode *fields = element.child(XMLKey::FIELDS);
    const XmlNode *file = fields ? fields->child(XMLKey::GROUNDCONTROLSFILE) : nullptr;
    if (!file || file->text.isEmpty())
        failJob(u"FlightCheck ground controls file not specified in properties"_s);
    if (file->text == installedGroundControls)
        return readInstalledGroundControlsSets();
    // A script expression or a variable isn't itself a path, so there is no file to read the sets
    // from.
    if (file->attribute(XMLKey::SUBTYPE) == XMLValues::EDITOR_SCRIPTEXP)
        failJob(u"Can't get list of ground control sets because file is specified as a script expression"_s);
    if (file->attribute(XMLKey::SUBTYPE) == XMLValues::EDITOR_SLTEXTWITHVAR)
        failJob(u"Can't get list of ground control sets because file is specified as a variable"_s);
    // The answer has three states. Only a definite no, or an unknown one with no set chosen so
    // far, leads to the error below.
    const std::optional<bool> isThere = FileHandler::exists(file->text);
    // While its share is away, what was chosen from it counts as there. Otherwise no such flow could start.
    if (const XmlNode *chosen = fields->child(XMLKey::GROUNDCONTROLSSET); chosen && !isThere)
        return {chosen->text};
    if (!isThere.value_or(false))
        failJob(u"Ground controls file '%1' does not exist"_s, file->text);
    return readGroundControlsSets(file->text);
}

} // namespace configurators
