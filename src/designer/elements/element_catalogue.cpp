/*
 * Keeps the list of element types that the designer offers, from the built-in definitions and from
 * what the server declares. The constructor loads the built-in ones; each addServerDeclarations()
 * replaces the declarations of the call before. Both ways go through add(), which keeps ids
 * unique, and end with sort(), which puts the list in the order of groups(). Later changes to a
 * type's application or search mark are made in place, and changed() is emitted after them.
 */
#include "designer/elements/element_catalogue.h"

#include "corekit/flow/flow_static_info_manager.h"
#include "corekit/text/cdata_fixer.h"
#include "corekit/xml/xml_node.h"
#include "designer/elements/element_pictures.h"
#include "designer/widgets/languages.h"
#include "env/env_manager.h"
#include "env/xml_key.h"

#include <QPixmap>

using namespace Qt::StringLiterals;
using ZECore::CDATAFixer;
using ZECore::FlowStaticInfoManager;
using ZECore::XMLKey;
using ZECore::XmlNode;

namespace Pictora {

namespace {

// These come first and in this order, whatever the types say. The names must match the group names
// of the definitions exactly.
const QStringList firstGroups{u"Basics"_s, u"Tools"_s, u"Communication"_s, u"Processing"_s, u"Metadata"_s};

bool isSkipped(const QString &name)
{
    const ZECore::EnvManager *names = ZECore::EnvManager::instance();
    // Without an EnvManager instance, only empty names are skipped.
    return name.isEmpty() || (names && names->isLabeledToSkip(name));
}

// Gives the text of the first child with that name, ignoring case. A missing child and an empty
// one look the same here; where the difference matters, the child itself has to be asked for.
QString childText(const XmlNode &node, const QString &name)
{
    for (const XmlNode &child : node.children)
        if (child.name.compare(name, Qt::CaseInsensitive) == 0)
            return child.text;
    return {};
}

bool isYes(const QString &text)
{
    return text.compare("yes"_L1, Qt::CaseInsensitive) == 0;
}

// Sorts out the markers that stand in for a path when there is none, as well as the empty text.
bool isPath(const QString &text)
{
    return !text.isEmpty() && !text.startsWith("/:"_L1); // "/:PathNotFound:/"
}

} // namespace

bool isConnectionTool(const QString &type)
{
    return type.compare("connection"_L1, Qt::CaseInsensitive) == 0;
}

QIcon ElementType::picture() const
{
    return elementPicture(id);
}

QString ElementType::shownName() const
{
    return GuiLib::translateWithContext("ElementName", name);
}

ElementCatalogue::ElementCatalogue(QObject *parent) : QObject(parent)
{
    addBuiltIn();
}

void ElementCatalogue::addBuiltIn()
{
    const FlowStaticInfoManager &definitions = FlowStaticInfoManager::instance();
    for (const QString &id : definitions.getTypes()) {
        const XmlNode definition = definitions.getDefinition(id);
        const QString group = definition.attribute(XMLKey::GROUP);
        const QString name = definition.attribute(XMLKey::NAME);
        // A definition without a group has no place in the pane and is left out.
        if (group.isEmpty() || isSkipped(name))
            continue;
        ElementType type;
        type.id = definition.attribute(XMLKey::EP_OBJECTID, id);
        type.name = name;
        type.group = group;
        type.position = definition.attribute(XMLKey::POSITIONINELEMENTPANE);
        type.description = childText(definition, XMLKey::EP_DESCRIPTION);
        type.keywords = childText(definition, XMLKey::KEYWORDS);
        add(type);
    }
    sort();
}

void ElementCatalogue::addServerDeclarations(const QString &uiXml)
{
    const auto root = XmlNode::parse(uiXml.toUtf8());
    // Has to run before m_declared is cleared, as that list says which types came from the server.
    // A type that the new XML no longer names thus disappears.
    m_types.removeIf([this](const ElementType &type) { return m_declared.contains(type.id); });
    m_declared.clear();
    // XML that cannot be parsed counts as no declarations at all. The earlier ones are gone by
    // then, and changed() is still emitted.
    for (const XmlNode &group : root ? root->children : std::vector<XmlNode>())
        for (const XmlNode &object : group.children)
            addDeclared(group.attribute(XMLKey::NAME), object);
    sort();
    emit changed();
}

void ElementCatalogue::addDeclared(const QString &group, const XmlNode &declaration)
{
    ElementType type;
    type.id = childText(declaration, XMLKey::EP_OBJECTID);
    type.name = declaration.attribute(XMLKey::NAME);
    if (type.id.isEmpty() || isSkipped(type.name))
        return;
    type.isScripted = true;
    type.group = group;
    type.position = childText(declaration, XMLKey::POSITIONINELEMENTPANE);
    type.description = childText(declaration, XMLKey::EP_DESCRIPTION);
    type.keywords = childText(declaration, XMLKey::KEYWORDS);
    const QString available = childText(declaration, XMLKey::EP_PLUGINAVAILABLE);
    const QString settable = childText(declaration, XMLKey::EP_PLUGINSETTABLE);
    // A declaration that says nothing about availability counts as available; any text other than
    // "yes" does not.
    type.available = available.isEmpty() || isYes(available);
    type.applicationPath = childText(declaration, XMLKey::EP_APPLICATIONPATH);
    // The path is empty while the application is missing, which is when the search is needed.
    type.searchable = declaration.child(XMLKey::EP_APPLICATIONPATH) != nullptr;
    // The element carries the path itself, not a yes or no. When it has text, the user may set the
    // application, and that text takes the place of the path read above.
    type.settable = !settable.isEmpty();
    if (type.settable)
        type.applicationPath = settable;

    QPixmap picture;
    // Missing or unreadable picture data makes loadFromData() fail, and no picture is set for the
    // type.
    if (picture.loadFromData(QByteArray::fromBase64(childText(declaration, XMLKey::EP_DEFAULTICONBODY).toLatin1())))
        setElementPicture(type.id, picture);
    const QString definition = CDATAFixer::decodeCDATASection(childText(declaration, XMLKey::EP_DEFAULTSFILEBODY));
    const QString injected = CDATAFixer::decodeCDATASection(childText(declaration, XMLKey::DEFAULTSINJECTEDBODY));
    // An unreadable definition is just logged. The type is still added below and appears in the
    // list.
    if (!definition.isEmpty() && !FlowStaticInfoManager::instance().setStaticPlugin(definition, injected))
        qWarning("The declaration of '%s' cannot be read", qPrintable(type.name));
    m_declared << type.id;
    add(type);
}

// The newcomer wins over a type with the same id in any case, so the list holds at most one type
// for an id and find() has one answer.
void ElementCatalogue::add(const ElementType &type)
{
    m_types.removeIf([&](const ElementType &known) { return known.id.compare(type.id, Qt::CaseInsensitive) == 0; });
    m_types << type;
}

void ElementCatalogue::sort()
{
    // Worked out once before sorting, because groups() reads the very list that is being moved
    // about.
    const QStringList order = groups();
    std::stable_sort(m_types.begin(), m_types.end(), [&](const ElementType &one, const ElementType &other) {
        // Every group is in the list, so no index is -1. "Tools" has index 1 and comes before any
        // group outside the first five. Positions are compared as texts, which puts "10" before
        // "9". Types equal in both keep the order in which they were added.
        return std::pair(order.indexOf(one.group), one.position) < std::pair(order.indexOf(other.group), other.position);
    });
}

// Takes the server's answer as it is: a marker such as "/:PathNotFound:/" is stored too, but makes
// the type unavailable. Either way the search for this type is over. The id must be spelt as in
// the type, while find() ignores case.
void ElementCatalogue::setApplication(const QString &id, const QString &path)
{
    for (ElementType &type : m_types) {
        if (type.id != id)
            continue;
        type.applicationPath = path;
        type.available = isPath(path);
        type.isSearched = false;
    }
    emit changed();
}

void ElementCatalogue::setSearched(const QStringList &ids, bool isSearched)
{
    for (ElementType &type : m_types) {
        if (ids.contains(type.id))
            type.isSearched = isSearched;
    }
    emit changed();
}

QStringList ElementCatalogue::groups() const
{
    // The first groups are listed even when no type belongs to them. The others follow in
    // alphabetical order, each once.
    QStringList groups = firstGroups;
    QStringList others;
    for (const ElementType &type : m_types)
        if (!groups.contains(type.group) && !others.contains(type.group))
            others << type.group;
    others.sort();
    return groups + others;
}

// The pointer leads into m_types and is good only until types are added, removed or sorted. Null
// if the id is unknown.
const ElementType *ElementCatalogue::find(const QString &id) const
{
    const auto found = std::find_if(m_types.begin(), m_types.end(),
                                    [&](const ElementType &type) { return type.id.compare(id, Qt::CaseInsensitive) == 0; });
    return found == m_types.end() ? nullptr : &*found;
}

QList<ElementType> ElementCatalogue::search(const QStringList &terms, bool keywords) const
{
    QList<ElementType> found;
    for (const ElementType &type : m_types) {
        // The line breaks keep a term from matching across the end of one text and the start of
        // the next.
        const QString words = type.name + u'\n' + type.shownName() + (keywords ? u'\n' + type.keywords : QString());
        // One matching term is enough. An empty list of terms finds nothing, while an empty term
        // matches every type. The results keep the order of the catalogue.
        if (std::any_of(terms.begin(), terms.end(),
                        [&](const QString &term) { return words.contains(term, Qt::CaseInsensitive); }))
            found << type;
    }
    return found;
}

} // namespace Pictora
