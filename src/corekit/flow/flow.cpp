/*
 * Keeps a flow in memory as root attributes, a header and a list of objects, and converts it from
 * and to XML. Callers work with handles, which are made with shared_from_this, so a flow has to be
 * owned by a shared pointer. Queries by id, connection and folder use tables derived from the
 * objects, which are built when first needed and dropped or mended when objects come or go.
 * Changes go through beginChange, which refuses them once freeze has been called. New ids continue
 * from LastObjId in the header, which is raised to the highest id in use first.
 */
#include "corekit/flow/flow.h"

#include "corekit/base/time_text.h"
#include "corekit/files/file_handler.h"
#include "corekit/files/moved_data.h"
#include "corekit/flow/flow_xml.h"
#include "corekit/log/log_message.h"
#include "env/xml_key.h"
#include "env/xml_values.h"

#include <QCryptographicHash>
#include <QDir>
#include <QFileInfo>
#include <QHash>
#include <QRandomGenerator>

#include <algorithm>
#include <mutex>

using namespace Qt::StringLiterals;

namespace ZECore {

// Holds nothing that m_objects doesn't hold too, so it can be thrown away at any time and made
// again. Ids and the ends of connections are its keys; when one of them changes, the tables are
// out of date.
struct Flow::Tables
{
    QHash<QString, std::shared_ptr<ObjectData>> byId; // The first object of each id.
    QHash<QString, ObjectList> outgoing;
    QHash<QString, ObjectList> incoming;
    mutable std::once_flag foldersAreListed; // A frozen flow lists them at the first query.
    mutable QHash<QString, QString> idByFolder;
};

static QString valueOf(const ObjectData &object, const QString &field)
{
    const FieldData *data = object.find(field);
    return data ? data->value : QString();
}

static QString propertyOf(const ObjectData &object, const QString &name)
{
    const QString *value = findAttribute(object.properties, name);
    return value ? *value : QString();
}

// Goes by the property "Class", not by the field "Type" that getFlowObjects compares.
static bool isConnection(const ObjectData &object)
{
    return propertyOf(object, u"Class"_s) == XMLValues::CONNECTION;
}

// Reading and writing

static const QString replacedVersion = u"ReplacedVersion"_s;

// The hash covers the exact text, so the same flow written with other spacing has another version.
QByteArray versionOf(const QString &flowXml)
{
    return QCryptographicHash::hash(flowXml.toUtf8(), QCryptographicHash::Sha1).toHex();
}

// Starts with a header of its own, so that getHeader has an object to give even when the XML
// brings none.
Flow::Flow(Private) : m_header(std::make_shared<ObjectData>())
{
    m_header->inFlow = true;
}
Flow::~Flow() = default;

std::shared_ptr<Flow> Flow::open(const QString &path)
{
    // Only a flow from a file gets a file name here. One from a string has none, and getFileName
    // then makes one up from the id.
    std::shared_ptr<Flow> flow = fromXml(XmlNode::load(path));
    if (flow)
        flow->setFileName(QFileInfo(path).fileName());
    return flow;
}

std::shared_ptr<Flow> Flow::openFromString(const QString &xml)
{
    return fromXml(XmlNode::parse(xml.toUtf8()));
}

std::shared_ptr<Flow> Flow::fromXml(const std::optional<XmlNode> &root)
{
    // Covers XML that couldn't be read as well as a root of another kind; both give null.
    if (!root || root->name != "Flow"_L1)
        return nullptr;
    auto flow = std::make_shared<Flow>(Private());
    flow->m_attributes = root->attributes;
    if (const XmlNode *header = root->child(u"Header"_s))
        flow->m_header = readObject(*header);
    flow->m_objects = readObjects(*root);
    // Has to follow the reading: the header may have been replaced by one that was just read and
    // isn't marked yet.
    flow->m_header->inFlow = true;
    for (const auto &object : flow->m_objects)
        object->inFlow = true;
    return flow;
}

std::shared_ptr<Flow> Flow::createEmptyFlow(const QString &name)
{
    auto flow = std::make_shared<Flow>(Private());
    // The id and the folder stay empty until they are set. LastObjId starts at "0", so the first
    // new object gets the id 1.
    flow->m_attributes = {{u"FlowId"_s, {}}, {u"FlowFolder"_s, {}}, {u"TimeStamp"_s, stampTime()}};
    for (const auto &[field, value] : {std::pair(u"Name"_s, name), {u"Description"_s, {}}, {u"LastObjId"_s, u"0"_s}})
        flow->getHeader().createField(field).setValue(value);
    return flow;
}

QString Flow::toXmlString() const
{
    return QString::fromUtf8(toXml().toXml(1, true));
}

QByteArray Flow::version() const
{
    // Computed at the first call, also when several threads ask at once, and kept from then on. It
    // stands for the text as it was at that moment.
    std::call_once(m_versionKnown, [this] { m_version = versionOf(toXmlString()); });
    return m_version;
}

// Kept as an attribute of the root, so it is saved with the flow and is part of the text that
// version hashes.
void Flow::setReplacedVersion(const QByteArray &version)
{
    if (beginChange("Flow::setReplacedVersion"))
        setAttribute(m_attributes, replacedVersion, QString::fromLatin1(version));
}

QByteArray Flow::takeReplacedVersion()
{
    // Read before it is erased. A frozen flow still gives the version but keeps the attribute.
    const QByteArray version = rootAttribute(replacedVersion).toLatin1();
    if (beginChange("Flow::takeReplacedVersion"))
        std::erase_if(m_attributes, [](const auto &attribute) { return attribute.first == replacedVersion; });
    return version;
}

XmlNode Flow::toXml() const
{
    XmlNode root{.name = u"Flow"_s, .attributes = m_attributes};
    writeObject(*m_header, root.add(u"Header"_s));
    writeObjects(m_objects, root);
    return root;
}

bool Flow::save(const QString &path) const
{
    return toXml().save(path);
}

bool Flow::save(const QString &path, bool renewTimeStamp)
{
    // A frozen flow keeps its old time stamp and is saved all the same.
    if (renewTimeStamp && beginChange("Flow::save"))
        setAttribute(m_attributes, u"TimeStamp"_s, stampTime());
    return save(path);
}

// Snapshots

std::shared_ptr<Flow> Flow::clone() const
{
    // Header and objects are copied and not shared, so that changes to the clone stay out of this
    // flow. The tables are not taken over, since they point to the old objects; the clone makes
    // its own when asked.
    auto result = std::make_shared<Flow>(Private());
    result->m_attributes = m_attributes;
    result->m_fileName = m_fileName;
    result->m_header = m_header->copy();
    result->m_header->inFlow = true;
    result->m_objects.reserve(m_objects.size());
    for (const auto &object : m_objects) {
        result->m_objects.push_back(object->copy());
        result->m_objects.back()->inFlow = true;
    }
    return result;
}

FlowPtr Flow::freeze()
{
    // Builds the tables while the flow still has a single user. Later the const queries would have
    // to make them, and two threads could do so at the same time.
    tables();
    m_header->frozen = true;
    // The objects are marked one by one as well as the flow, since handles lead straight to them.
    for (const auto &object : m_objects)
        object->frozen = true;
    m_frozen = true;
    return shared_from_this();
}

const Flow::Tables &Flow::tables() const
{
    if (!m_lookup) {
        auto made = std::make_unique<Tables>();
        made->byId.reserve(m_objects.size());
        for (const auto &object : m_objects) {
            // When two objects have the id 7, the first in the list is found under it. The second
            // is still in m_objects and in the lists of connections.
            if (auto &first = made->byId[propertyOf(*object, u"Id"_s)]; !first)
                first = object;
            if (isConnection(*object)) {
                // Filed under both ends, whether or not objects with these ids exist.
                made->outgoing[valueOf(*object, XMLKey::SOURCEOBJECT)].push_back(object);
                made->incoming[valueOf(*object, XMLKey::DESTOBJECT)].push_back(object);
            }
        }
        m_lookup = std::move(made);
    }
    return *m_lookup;
}

void Flow::forgetTables() const
{
    m_lookup.reset();
}

// For when ids themselves may have changed: LastObjId may then no longer cover them all, so
// rememberIds has to go through the objects again.
void Flow::forgetIds() const
{
    m_lookup.reset();
    m_idsAreCounted = false;
}

// Ask this before changing anything, and go on only when it returns true. On a frozen flow it logs
// the place and returns false.
bool Flow::beginChange(const char *place) const
{
    if (m_frozen)
        log_assert(u"A frozen flow cannot be changed"_s, place);
    return !m_frozen;
}

// The flow itself

QString Flow::getId() const
{
    return rootAttribute(u"FlowId"_s);
}
QString Flow::getFlowName() const
{
    return valueOf(*m_header, u"Name"_s);
}
QString Flow::getFileName() const
{
    // Without a file name, a flow with the id 12 is called Flow_12.xml.
    return m_fileName.isEmpty() ? "Flow_%1.xml"_L1.arg(getId()) : m_fileName;
}
QString Flow::getFolderName() const
{
    return rootAttribute(u"FlowFolder"_s);
}
QDateTime Flow::getTimeStamp() const
{
    return fromStampTime(rootAttribute(u"TimeStamp"_s));
}

QString Flow::getFlowBaseFolder(const QString &backingFolder) const
{
    return FileHandler::childPath(backingFolder, getFolderName());
}

QString Flow::rootAttribute(const QString &name) const
{
    const QString *value = findAttribute(m_attributes, name);
    return value ? *value : QString();
}

void Flow::setId(const QString &id)
{
    if (beginChange("Flow::setId"))
        setAttribute(m_attributes, u"FlowId"_s, id);
}

void Flow::setFlowName(const QString &name)
{
    if (beginChange("Flow::setFlowName"))
        getHeader().createField(XMLKey::NAME).setValue(name);
}

void Flow::setFileName(const QString &name)
{
    if (beginChange("Flow::setFileName"))
        m_fileName = name;
}

void Flow::setFolderName(const QString &name)
{
    if (beginChange("Flow::setFolderName"))
        setAttribute(m_attributes, u"FlowFolder"_s, name);
}

void Flow::removeFolderName()
{
    setFolderName({});
}

// Objects

FlowObject Flow::handle(const std::shared_ptr<ObjectData> &object) const
{
    // An id that isn't found ends up here as a null pointer and gives a null handle, so callers
    // test isNull.
    return object ? FlowObject(object, shared_from_this()) : FlowObject();
}

FlowObject Flow::getHeader() const
{
    return handle(m_header);
}
FlowObject Flow::getFlowObject(const QString &id) const
{
    return handle(tables().byId.value(id));
}

QList<FlowObject> Flow::getFlowObjects() const
{
    return handles(m_objects);
}

QList<FlowObject> Flow::getFlowObjects(const QString &type) const
{
    ObjectList ofType;
    std::ranges::copy_if(m_objects, std::back_inserter(ofType),
                         [&](const auto &object) { return valueOf(*object, u"Type"_s) == type; });
    return handles(ofType);
}

QList<FlowObject> Flow::getFlowObjects(ElementType type) const
{
    return getFlowObjects(elementTypeText(type));
}

QList<FlowObject> Flow::getOutgoingConnections(const QString &id) const
{
    QList<FlowObject> connections = handles(tables().outgoing.value(id));
    // Leaves out connections that lead to no object. Incoming ones are not tested in this way.
    connections.removeIf([&](const FlowObject &connection) { return !tables().byId.contains(connection.destinationId()); });
    return connections;
}
QList<FlowObject> Flow::getIncomingConnections(const QString &id) const
{
    return handles(tables().incoming.value(id));
}

QList<FlowObject> Flow::handles(const std::vector<std::shared_ptr<ObjectData>> &list) const
{
    // One shared pointer serves the whole list, instead of a new one from shared_from_this for
    // each handle.
    const FlowPtr self = shared_from_this();
    QList<FlowObject> result;
    result.reserve(list.size());
    for (const auto &object : list)
        result.append(FlowObject(object, self));
    return result;
}

static QHash<QString, QString> idsByFolder(const QList<FlowObject> &objects)
{
    QHash<QString, QString> ids;
    for (const FlowObject &object : objects) {
        for (const QString &folder : {object.getFolderPath(), object.getFieldAsString(XMLValues::INJECTEDPATH)}) {
            // When several objects name the same folder, the first one keeps it. Cleaning makes
            // "/jobs/in/" and "/jobs/in" the same key.
            if (const QString clean = QDir::cleanPath(folder); !clean.isEmpty() && !ids.contains(clean))
                ids.insert(clean, object.getId());
        }
    }
    return ids;
}

QString Flow::findFolderObjectId(const QString &path) const
{
    const Tables &known = tables();
    // The folders of a frozen flow can't change, so they are listed once, even with many threads
    // asking. Otherwise they are listed anew for each call, since a changed path doesn't touch the
    // tables here.
    if (m_frozen)
        std::call_once(known.foldersAreListed, [&] { known.idByFolder = idsByFolder(getFlowObjects()); });
    const QHash<QString, QString> ids = m_frozen ? known.idByFolder : idsByFolder(getFlowObjects());
    // Goes up one folder at a time, so the deepest match wins: /jobs/in/a.pdf, then /jobs/in, then
    // /jobs. After that the text is empty and the loop ends; a relative path without a slash
    // becomes empty too.
    for (QString folder = QDir::cleanPath(path); !folder.isEmpty(); folder.truncate(folder.lastIndexOf(u'/'))) {
        if (const auto found = ids.constFind(folder); found != ids.cend())
            return *found;
    }
    return {};
}

FlowObject Flow::createFromXml(const QString &definition)
{
    const FlowObject object = FlowObject::fromXml(definition);
    // The object was parsed just now and belongs to no flow, so its data is taken as it is.
    // createFlowObject makes a copy, since its object may be part of a flow.
    return object.isNull() || !beginChange("Flow::createFromXml") ? FlowObject() : addNew(object.m_data);
}

FlowObject Flow::createFlowObject(const FlowObject &object)
{
    if (object.isNull() || !beginChange("Flow::createFlowObject"))
        return {};
    const QString id = object.getId();
    const bool keepsId = !id.isEmpty() && !tables().byId.contains(id);
    // An id that is kept may lie above LastObjId. With 40 kept and LastObjId at 12, the next new
    // id must be 41, so the ids have to be counted again first.
    m_idsAreCounted = m_idsAreCounted && !keepsId;
    return keepsId ? add(object.m_data->copy(), id) : addNew(object.m_data->copy());
}

// An object with a new id gets a new random mark too. One that keeps its id goes straight to add
// and keeps its mark.
FlowObject Flow::addNew(std::shared_ptr<ObjectData> object)
{
    setAttribute(object->properties, birthMark, QString::number(QRandomGenerator::global()->generate64(), 36));
    return add(std::move(object), takeNewId());
}

FlowObject Flow::add(std::shared_ptr<ObjectData> object, const QString &id)
{
    // The id has to be in place before the tables are made again, as they read it from the
    // properties.
    setAttribute(object->properties, u"Id"_s, id);
    object->inFlow = true;
    m_objects.push_back(object);
    forgetTables();
    return handle(object);
}

// Above every id that is or was there, so that undo can bring objects back under their old ids.
QString Flow::takeNewId()
{
    // Raises LastObjId first where it lags behind: with objects up to 40 and a stored 12, it
    // becomes 40 and the new id is 41.
    rememberIds();
    const FlowObjectField last = getHeader().createField(XMLKey::LASTOBJID);
    const QString id = QString::number(last.getValue().toLongLong() + 1);
    getHeader().createField(XMLKey::LASTOBJID).setValue(id);
    m_idsAreCounted = true;
    return id;
}

void Flow::rememberIds()
{
    if (m_idsAreCounted)
        return;
    FlowObjectField last = getHeader().createField(XMLKey::LASTOBJID);
    // Starts from the stored number, so ids of objects that are gone stay covered. An id that is
    // no number counts as 0.
    qlonglong highest = last.getValue().toLongLong();
    for (const auto &object : m_objects)
        highest = std::max(highest, propertyOf(*object, u"Id"_s).toLongLong());
    last.setValue(QString::number(highest));
    m_idsAreCounted = true;
}

void Flow::removeFlowObject(const QString &id)
{
    const FlowObject object = getFlowObject(id);
    if (object.isNull() || !beginChange("Flow::removeFlowObject"))
        return;
    // Must happen while the object is still in the list. If 41 is the highest id and goes,
    // LastObjId keeps 41 and the next object gets 42.
    rememberIds();
    // The connections go before their element, so none is left with a missing end. A connection
    // has none of its own to take along.
    if (!isConnection(*object.m_data)) {
        removeIncomingConnections(id);
        removeOutgoingConnections(id);
    }
    remove({object});
}

void Flow::removeIncomingConnections(const QString &id)
{
    remove(getIncomingConnections(id));
}
void Flow::removeOutgoingConnections(const QString &id)
{
    // Reads the table directly, because getOutgoingConnections leaves out connections without a
    // destination, and these have to go too.
    remove(handles(tables().outgoing.value(id)));
}

void Flow::remove(const QList<FlowObject> &removed)
{
    if (removed.isEmpty() || !beginChange("Flow::remove"))
        return;
    // The table has one entry for each id, so equal sizes mean that no id occurs twice. With a
    // duplicate, removing the first object would have to bring the second one forward, so the
    // tables are made again instead. This must be asked before the list shrinks.
    const bool areIdsUnique = m_lookup && size_t(m_lookup->byId.size()) == m_objects.size();
    for (const FlowObject &object : removed)
        object.m_data->inFlow = false;
    // The marks set above let one pass over the list remove them all.
    std::erase_if(m_objects, [](const auto &object) { return !object->inFlow; });
    if (!areIdsUnique)
        return forgetTables();
    // Thousands of objects go one by one: making the tables anew each time would take minutes.
    for (const FlowObject &object : removed) {
        // idByFolder needs no care here: it is filled only for a frozen flow, which doesn't get
        // this far.
        m_lookup->byId.remove(object.getId());
        if (isConnection(*object.m_data)) {
            std::erase(m_lookup->outgoing[valueOf(*object.m_data, XMLKey::SOURCEOBJECT)], object.m_data);
            std::erase(m_lookup->incoming[valueOf(*object.m_data, XMLKey::DESTOBJECT)], object.m_data);
        }
    }
}

// Paths

// Lists of paths stand in value documents.
static std::optional<QString> movedValue(const QString &value, const QString &from, const QString &to)
{
    // Whatever doesn't start like a value document is treated as a single path.
    if (!value.startsWith("<ValueDescription"_L1))
        return movedPath(value, from, to);
    std::optional<XmlNode> document = XmlNode::parse(value.toUtf8());
    // No value means that nothing is to be written, so a document that can't be parsed stays as it
    // is.
    if (!document)
        return std::nullopt;
    bool changed = false;
    for (XmlNode &entry : document->children) {
        if (const std::optional<QString> path = movedPath(entry.text, from, to)) {
            entry.text = *path;
            changed = true;
        }
    }
    return changed ? std::optional(QString::fromUtf8(document->toXml(0))) : std::nullopt;
}

bool Flow::updatePath(const QString &oldPath, const QString &newPath)
{
    const QString from = QDir::cleanPath(oldPath);
    const QString to = QDir::cleanPath(newPath);
    // A root such as "/" or an empty path would lie above nearly everything, so paths below two
    // characters are refused.
    if (from.size() < 2 || !beginChange("Flow::updatePath"))
        return false;
    bool changed = false;
    QList<FlowObject> all = getFlowObjects();
    // The header is not among the objects, but its fields can hold paths too.
    all.append(getHeader());
    for (const FlowObject &object : std::as_const(all)) {
        for (FlowObjectField field : object.getFields()) {
            const std::optional<QString> value = movedValue(field.getValue(), from, to);
            // The managed path is a property beside the value. Either can move without the other,
            // so both are tested and written separately.
            const std::optional<QString> managed = movedPath(field.getProperty(XMLKey::AUTOMANAGEDPATH), from, to);
            if (value)
                field.setValue(*value);
            if (managed)
                field.setProperty(XMLKey::AUTOMANAGEDPATH, *managed);
            changed |= value || managed;
        }
    }
    return changed;
}

} // namespace ZECore
