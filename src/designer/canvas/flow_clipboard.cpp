/*
 * Copies and pastes two things through the system clipboard: elements with the connections between
 * them, and the field values of one object. Copied elements are kept as objects and become text
 * only when someone asks for the bytes. Pasting first adds new objects, then leads the connections
 * from the old ids to the new, and then moves the group and renames folders, all within one
 * FlowEdit that is committed at the end. Values travel as three lists matched by position, with a
 * kind that says which objects they fit. hasValuesFor compares that kind; pasteValues does not, so
 * it relies on being asked after it.
 */
#include "designer/canvas/flow_clipboard.h"

#include "designer/canvas/clipboard_formats.h"
#include "designer/canvas/flow_changes.h"
#include "designer/canvas/flow_edit.h"
#include "designer/canvas/shown_fields.h"
#include "designer/elements/new_objects.h"
#include "designer/properties/property.h"
#include "env/xml_key.h"
#include "env/xml_values.h"

#include <QClipboard>
#include <QCoreApplication>
#include <QGuiApplication>
#include <QMimeData>

using namespace Qt::StringLiterals;
using ZECore::Flow;
using ZECore::FlowObject;
using ZECore::FlowObjectField;
using ZECore::XMLKey;
using ZECore::XMLValues;

namespace Pictora {

namespace {

struct ClipboardTexts
{
    Q_DECLARE_TR_FUNCTIONS(Pictora::FlowClipboard)
};

// The room of an element with its name.
constexpr QSize elementRoom(112, 80);

// Empty parts are kept by default because values, tags and editors are matched by position:
// dropping an empty value would shift all that follow.
QStringList textsOf(const QString &format, const QString &separator, Qt::SplitBehavior empty = Qt::KeepEmptyParts)
{
    const QMimeData *data = QGuiApplication::clipboard()->mimeData();
    return QString::fromUtf8(data ? data->data(format) : QByteArray()).split(separator, empty);
}

void putTexts(QMimeData &data, const QString &format, const QStringList &texts, const QString &separator)
{
    data.setData(format, texts.join(separator).toUtf8());
}

// Objects that were copied here. Only other programs need them as texts, which take long to write and read.
class CopiedObjects : public QMimeData
{
public:
    explicit CopiedObjects(const QList<FlowObject> &copied) : objects(copied) {}

    // Naming the formats builds no text, so hasElements can ask for them cheaply.
    QStringList formats() const override { return {formats::elements, formats::oldIds}; }

    const QList<FlowObject> objects;

protected:
    // Qt calls this when the bytes of a format are wanted. Both formats walk the same list, so the
    // n-th id belongs to the n-th object, which addCopied relies on.
    QVariant retrieveData(const QString &format, QMetaType) const override
    {
        if (!hasFormat(format))
            return {};
        const bool asIds = format == formats::oldIds;
        QStringList texts;
        for (const FlowObject &object : objects)
            texts << (asIds ? object.getId() : object.toXmlString());
        return texts.join(asIds ? formats::idsSeparator : formats::elementsSeparator).toUtf8();
    }
};

// Adds what is on the clipboard, and gives the new objects with the ids of their originals.
QList<std::pair<QString, FlowObject>> addCopied(Flow &flow)
{
    QList<std::pair<QString, FlowObject>> copies;
    // Succeeds when the clipboard hands back the very object that copyElements put there.
    // Otherwise, as after copying in another process, the texts are read.
    if (const auto *copied = dynamic_cast<const CopiedObjects *>(QGuiApplication::clipboard()->mimeData())) {
        for (const FlowObject &object : copied->objects)
            copies.emplaceBack(object.getId(), addCopy(flow, object));
        return copies;
    }
    const QStringList texts = textsOf(formats::elements, formats::elementsSeparator, Qt::SkipEmptyParts);
    const QStringList ids = textsOf(formats::oldIds, formats::idsSeparator, Qt::SkipEmptyParts);
    // With different numbers of texts and ids they cannot be matched, and the loop does not even
    // start. A text that yields no object is skipped along with its id.
    for (qsizetype i = 0; i < texts.size() && texts.size() == ids.size(); ++i)
        if (const FlowObject object = flow.createFromXml(texts[i]); !object.isNull())
            copies.emplaceBack(ids[i], object);
    return copies;
}

// How many objects have a type and name.
using NameCounts = QHash<std::pair<QString, QString>, int>;

// The server makes the copy a folder of its own, which needs a name that no other has.
void renewFolder(FlowObject element, NameCounts &names)
{
    FlowObjectField path = element.getField(XMLKey::PATH);
    // Only folders whose path the server chooses are renewed; others and the recycle bin keep path
    // and name.
    if (path.isNull() || path.getValue() != automanaged || element.is(ZECore::ElementType::RecycleBin))
        return;
    // Comes off even when the name turns out to be unique and stays.
    path.removeProperty(XMLKey::AUTOMANAGEDPATH);
    // The copy itself is already counted, so 1 means that the name is unique.
    int &sameName = names[{element.getType(), element.getName()}];
    if (sameName < 2)
        return;
    // Must come before the new name is counted: `sameName` refers into the hash, and adding an
    // entry can move what it refers to. With two folders "Inbox" the copy becomes "Inbox (Copy)",
    // and both names then count 1.
    --sameName;
    element.getField(XMLKey::NAME).setValue(element.getName() + ClipboardTexts::tr(" (Copy)"));
    ++names[{element.getType(), element.getName()}];
}

// Without a place, the group goes below the originals and what else is there.
void moveGroup(const Flow &flow, const QList<FlowObject> &elements, std::optional<QPoint> at)
{
    QRect group;
    QSet<QString> ids;
    for (const FlowObject &element : elements) {
        group |= QRect(positionOf(element), elementRoom);
        ids.insert(element.getId());
    }
    QList<QRect> taken;
    for (const FlowObject &other : flow.getFlowObjects())
        if (isElement(other) && !ids.contains(other.getId()))
            taken << QRect(positionOf(other), elementRoom);
    // With a place given, the upper left corner of the group lands there; without one the group
    // starts where the originals were.
    QPoint by = at.value_or(group.topLeft()) - group.topLeft();
    // Goes down 40 at a time until the whole rectangle around the group is free, gaps between its
    // elements included. A copy lying on its original, with nothing else near, is clear after two
    // steps, 80 further down. With a place given, overlaps are accepted.
    while (!at && std::ranges::any_of(taken, [&](const QRect &room) { return group.translated(by).intersects(room); }))
        by.ry() += elementRoom.height() / 2;
    // The same shift for all keeps the arrangement within the group.
    for (const FlowObject &element : elements)
        setPosition(element, positionOf(element) + by);
}

// Values fit objects of the same kind; those of a connection depend on where it comes from.
QString kindOf(const Flow &flow, const FlowObject &object)
{
    const FlowObject source = flow.getFlowObject(object.sourceId());
    if (isElement(object))
        return QStringList{u"tidewell.designer.element"_s, object.getType(), u"dump"_s}.join(formats::valuesSeparator);
    // Connections from a script element are told apart by its script package, since the type of
    // the source would be the same for all scripts.
    const bool fromScript = source.is(ZECore::ElementType::ScriptElement);
    return QStringList{fromScript ? u"tidewell.designer.connectionfromscriptelement"_s : u"tidewell.designer.connection"_s,
                       object.getType(), fromScript ? source.getFieldAsString(XMLKey::SCRIPTPACKAGE) : source.getType()}
        .join(formats::valuesSeparator);
}

} // namespace

void FlowClipboard::copyElements(const FlowView &view)
{
    QList<FlowObject> copied;
    const QStringList selected = view.selectedIds();
    const QSet<QString> inside(selected.begin(), selected.end());
    // Elements go first. A selected connection is not taken here; the next loop decides about it.
    for (const QString &id : selected)
        if (const FlowObject object = view.flow()->getFlowObject(id); isElement(object))
            copied << object;
    // A connection comes along when both its ends are selected, whether or not it is selected
    // itself.
    for (const QString &id : selected)
        for (const FlowObject &connection : view.flow()->getOutgoingConnections(id))
            if (inside.contains(connection.destinationId()))
                copied << connection;
    // With no element selected, the clipboard keeps what it had.
    if (copied.isEmpty())
        return;
    // The clipboard takes ownership of the object.
    QGuiApplication::clipboard()->setMimeData(new CopiedObjects(copied));
}

bool FlowClipboard::hasElements()
{
    const QMimeData *data = QGuiApplication::clipboard()->mimeData();
    return data && data->hasFormat(formats::elements) && data->hasFormat(formats::oldIds);
}

void FlowClipboard::pasteElements(FlowView &view, std::optional<QPoint> at)
{
    FlowEdit edit(view, ClipboardTexts::tr("Paste"));
    QMap<QString, QString> newIds;
    QList<FlowObject> elements;
    QList<FlowObject> connections;
    for (const auto &[oldId, object] : addCopied(edit.flow())) {
        (isElement(object) ? elements : connections) << object;
        if (isElement(object))
            newIds.insert(oldId, object.getId());
    }
    // Needs the complete map of new ids, hence a loop of its own. An end that was not pasted gives
    // an empty id, and such a connection is removed again.
    for (FlowObject &connection : connections) {
        connection.setSourceId(newIds.value(connection.sourceId()));
        connection.setDestinationId(newIds.value(connection.destinationId()));
        if (connection.sourceId().isEmpty() || connection.destinationId().isEmpty())
            edit.flow().removeFlowObject(connection.getId());
    }
    if (elements.isEmpty())
        return;
    moveGroup(edit.flow(), elements, at);
    NameCounts names;
    // Counted after the copies are added, so that each copy is included; renewFolder builds on
    // this.
    for (const FlowObject &object : edit.flow().getFlowObjects())
        ++names[{object.getType(), object.getName()}];
    QStringList pasted;
    for (const FlowObject &element : std::as_const(elements)) {
        forgetPast(element);
        renewFolder(element, names);
        settleFolder(edit.flow(), element.getId());
        pasted << element.getId();
    }
    edit.select(pasted);
    // The view moves to the pasted elements only if the edit went through.
    if (edit.commit())
        view.reveal();
}

// Copies what the properties pane shows. A field that means nothing here still has its default, which could switch something off
// where it does count: an inner folder would stop a hot folder from leaving its originals in place.
void FlowClipboard::copyValues(const FlowView &view, const QString &id)
{
    const FlowObject object = view.flow()->getFlowObject(id);
    const auto shown = GuiLib::createElementPropertyCollection(object, {}, hiddenFields(object), nullptr);
    QStringList values;
    QStringList tags;
    QStringList editors;
    for (const FlowObjectField &field : object.getFields()) {
        // Fields that the pane does not show and values that are managed automatically stay out.
        if (!GuiLib::findPropertyByTag(shown.get(), field.getName()) ||
            field.getProperty(XMLKey::VALUEISAUTOMANAGED) == XMLValues::YES)
            continue;
        // The three lists must grow together, since pasteValues matches them by index.
        values << field.getValue();
        tags << field.getName();
        editors << field.getSubType();
    }
    auto *data = new QMimeData;
    putTexts(*data, formats::values, values, formats::valuesSeparator);
    putTexts(*data, formats::tags, tags, formats::valuesSeparator);
    putTexts(*data, formats::editors, editors, formats::valuesSeparator);
    // Lets hasValuesFor turn down objects of another kind without reading the values.
    data->setData(formats::kind, kindOf(*view.flow(), object).toUtf8());
    QGuiApplication::clipboard()->setMimeData(data);
}

bool FlowClipboard::hasValuesFor(const FlowView &view, const QStringList &ids)
{
    const QMimeData *data = QGuiApplication::clipboard()->mimeData();
    // The test for no ids is needed because all_of is true for an empty list.
    if (!data || !data->hasFormat(formats::kind) || ids.isEmpty())
        return false;
    const QString kind = QString::fromUtf8(data->data(formats::kind));
    // One object of another kind is enough to refuse the whole selection.
    return std::all_of(ids.begin(), ids.end(),
                       [&](const QString &id) { return kindOf(*view.flow(), view.flow()->getFlowObject(id)) == kind; });
}

void FlowClipboard::pasteValues(FlowView &view, const QStringList &ids)
{
    const QStringList values = textsOf(formats::values, formats::valuesSeparator);
    const QStringList tags = textsOf(formats::tags, formats::valuesSeparator);
    const QStringList editors = textsOf(formats::editors, formats::valuesSeparator);
    // The lengths differ when, for instance, a value itself contains the separator: three tags but
    // four values. Nothing is pasted then, as values could end up in the wrong fields.
    if (values.size() != tags.size() || tags.size() != editors.size())
        return;
    FlowEdit edit(view, ClipboardTexts::tr("Paste Property Values"));
    // All objects are changed within one edit. Each keeps its own script package, whatever was
    // copied.
    for (const QString &id : ids)
        for (qsizetype i = 0; i < tags.size(); ++i)
            if (tags[i] != XMLKey::SCRIPTPACKAGE)
                changeField(edit.flow(), id, tags[i], values[i], editors[i]);
    edit.commit();
}

} // namespace Pictora
