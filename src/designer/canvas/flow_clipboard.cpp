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

QStringList textsOf(const QString &format, const QString &separator, Qt::SplitBehavior empty = Qt::KeepEmptyParts)
{
    const QMimeData *data = QGuiApplication::clipboard()->mimeData();
    return QString::fromUtf8(data ? data->data(format) : QByteArray()).split(separator, empty);
}

void putTexts(QMimeData &data, const QString &format, const QStringList &texts, const QString &separator)
{
    data.setData(format, texts.join(separator).toUtf8());
}

// How many objects have a type and name.
using NameCounts = QHash<std::pair<QString, QString>, int>;

// The server makes the copy a folder of its own, which needs a name that no other has.
void renewFolder(FlowObject element, NameCounts &names)
{
    FlowObjectField path = element.getField(XMLKey::PATH);
    if (path.isNull() || path.getValue() != automanaged || element.is(ZECore::ElementType::RecycleBin))
        return;
    path.removeProperty(XMLKey::AUTOMANAGEDPATH);
    int &sameName = names[{element.getType(), element.getName()}];
    if (sameName < 2)
        return;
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
    QPoint by = at.value_or(group.topLeft()) - group.topLeft();
    const auto isTaken = [&](const FlowObject &other) {
        return isElement(other) && !ids.contains(other.getId()) &&
               group.translated(by).intersects(QRect(positionOf(other), elementRoom));
    };
    while (!at && std::ranges::any_of(flow.getFlowObjects(), isTaken))
        by.ry() += elementRoom.height() / 2;
    for (const FlowObject &element : elements)
        setPosition(element, positionOf(element) + by);
}

// Values fit objects of the same kind; those of a connection depend on where it comes from.
QString kindOf(const Flow &flow, const FlowObject &object)
{
    const FlowObject source = flow.getFlowObject(object.sourceId());
    if (isElement(object))
        return QStringList{u"tidewell.designer.element"_s, object.getType(), u"dump"_s}.join(formats::valuesSeparator);
    const bool fromScript = source.is(ZECore::ElementType::ScriptElement);
    return QStringList{fromScript ? u"tidewell.designer.connectionfromscriptelement"_s : u"tidewell.designer.connection"_s,
                       object.getType(), fromScript ? source.getFieldAsString(XMLKey::SCRIPTPACKAGE) : source.getType()}
        .join(formats::valuesSeparator);
}

} // namespace

void FlowClipboard::copyElements(const FlowView &view)
{
    QStringList texts;
    QStringList ids;
    const auto add = [&](const FlowObject &object) {
        texts << object.toXmlString();
        ids << object.getId();
    };
    const QStringList selected = view.selectedIds();
    for (const QString &id : selected)
        if (const FlowObject object = view.flow()->getFlowObject(id); isElement(object))
            add(object);
    for (const QString &id : selected)
        for (const FlowObject &connection : view.flow()->getOutgoingConnections(id))
            if (selected.contains(connection.destinationId()))
                add(connection);
    if (ids.isEmpty())
        return;
    auto *data = new QMimeData;
    putTexts(*data, formats::elements, texts, formats::elementsSeparator);
    putTexts(*data, formats::oldIds, ids, formats::idsSeparator);
    QGuiApplication::clipboard()->setMimeData(data);
}

bool FlowClipboard::hasElements()
{
    const QMimeData *data = QGuiApplication::clipboard()->mimeData();
    return data && data->hasFormat(formats::elements) && data->hasFormat(formats::oldIds);
}

void FlowClipboard::pasteElements(FlowView &view, std::optional<QPoint> at)
{
    const QStringList texts = textsOf(formats::elements, formats::elementsSeparator, Qt::SkipEmptyParts);
    const QStringList oldIds = textsOf(formats::oldIds, formats::idsSeparator, Qt::SkipEmptyParts);
    if (texts.size() != oldIds.size())
        return;
    FlowEdit edit(view, ClipboardTexts::tr("Paste"));
    QMap<QString, QString> newIds;
    QList<FlowObject> elements;
    QList<FlowObject> connections;
    for (qsizetype i = 0; i < texts.size(); ++i) {
        const FlowObject object = edit.flow().createFromXml(texts[i]);
        if (object.isNull())
            continue;
        (isElement(object) ? elements : connections) << object;
        if (isElement(object))
            newIds.insert(oldIds[i], object.getId());
    }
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
        if (!GuiLib::findPropertyByTag(shown.get(), field.getName()) ||
            field.getProperty(XMLKey::VALUEISAUTOMANAGED) == XMLValues::YES)
            continue;
        values << field.getValue();
        tags << field.getName();
        editors << field.getSubType();
    }
    auto *data = new QMimeData;
    putTexts(*data, formats::values, values, formats::valuesSeparator);
    putTexts(*data, formats::tags, tags, formats::valuesSeparator);
    putTexts(*data, formats::editors, editors, formats::valuesSeparator);
    data->setData(formats::kind, kindOf(*view.flow(), object).toUtf8());
    QGuiApplication::clipboard()->setMimeData(data);
}

bool FlowClipboard::hasValuesFor(const FlowView &view, const QStringList &ids)
{
    const QMimeData *data = QGuiApplication::clipboard()->mimeData();
    if (!data || !data->hasFormat(formats::kind) || ids.isEmpty())
        return false;
    const QString kind = QString::fromUtf8(data->data(formats::kind));
    return std::all_of(ids.begin(), ids.end(),
                       [&](const QString &id) { return kindOf(*view.flow(), view.flow()->getFlowObject(id)) == kind; });
}

void FlowClipboard::pasteValues(FlowView &view, const QStringList &ids)
{
    const QStringList values = textsOf(formats::values, formats::valuesSeparator);
    const QStringList tags = textsOf(formats::tags, formats::valuesSeparator);
    const QStringList editors = textsOf(formats::editors, formats::valuesSeparator);
    if (values.size() != tags.size() || tags.size() != editors.size())
        return;
    FlowEdit edit(view, ClipboardTexts::tr("Paste Property Values"));
    for (const QString &id : ids)
        for (qsizetype i = 0; i < tags.size(); ++i)
            if (tags[i] != XMLKey::SCRIPTPACKAGE)
                changeField(edit.flow(), id, tags[i], values[i], editors[i]);
    edit.commit();
}

} // namespace Pictora
