// The properties of what is selected, and what becomes of an edit there.
#include "designer/canvas/canvas_edits.h"
#include "designer/canvas/flow_samples.h"
#include "designer/canvas/flow_view.h"
#include "designer/canvas/traffic_lights.h"
#include "designer/elements/new_objects.h"
#include "designer/properties/property_values.h"
#include "designer/widgets/dialogs.h"
#include "env/xml_key.h"

#include <QPointer>

using namespace Qt::StringLiterals;
using GuiLib::IProperty;
using GuiLib::PropertyCollection;
using ZECore::FlowObject;
using ZECore::XMLKey;

namespace Pictora {

namespace {

constexpr char16_t lastAsciiLetter = 127;

// What the editors may ask about an element or a connection. It looks the object up each time: the flow may have moved on.
class ObjectProperties : public FlowSamples
{
public:
    ObjectProperties(FlowView &view, OstrelConnection &connection, const QString &id)
        : FlowSamples(connection), m_view(&view), m_id(id)
    {
    }

    QString typeName() const override { return object().getType(); }
    QString fieldAttribute(const QString &tag, const QString &attribute) const override
    {
        return definitionOf(object()).getField(tag).getProperty(attribute);
    }

    bool checkValue(const QString &tag, QString &reason) const override
    {
        if (m_view && m_checked != m_view->flow()) { // the rows ask one after the other
            m_checked = m_view->flow();
            m_found = FlowObjectChecker::validateElement(object());
            m_found.insert(m_view->validator().messagesOf(m_id));
        }
        reason = m_found.value(tag);
        return !m_found.contains(tag);
    }

    QFuture<QStringList> configuratorData(QString tag) override
    {
        if (!m_view)
            return QtFuture::makeReadyFuture(QStringList());
        const ZECore::FlowPtr flow = m_view->flow();
        const QString flowXml = flow->toXmlString();
        if (isElement(object()))
            return connection().getPluginData(typeName(), flowXml, m_id, tag, object().toXmlString());
        const FlowObject source = flow->getFlowObject(object().sourceId());
        return connection().getConnectionData(source.getType(), flowXml, source.getId(), m_id, tag, object().toXmlString());
    }

protected:
    QList<BackingFolderInfo> sampleFolders() const override
    {
        return m_view ? m_view->backingFolders(true) : QList<BackingFolderInfo>();
    }

private:
    FlowObject object() const { return m_view ? m_view->flow()->getFlowObject(m_id) : FlowObject(); }

    const QPointer<FlowView> m_view;
    const QString m_id;
    mutable ZECore::FlowPtr m_checked;
    mutable QMap<QString, QString> m_found; // wrong fields of this snapshot
};

// Some fields count only with certain connections: of a folder by what comes in and goes out, of a traffic light by what it
// carries.
QStringList hiddenFields(const FlowObject &object)
{
    static const QStringList entrance{u"LeaveOriginals"_s, u"ScanEvery"_s, u"TimeOfDayWindow"_s, u"DayOfWeekWindow"_s,
                                      u"DayOfMonthWindow"_s};
    static const QStringList passage{u"AttachHierarchyInfo"_s, u"AttachEmailAddresses"_s,
                                     u"AttachEmailBodyText"_s, u"JobState"_s,
                                     u"SetJobPriority"_s,      u"MiniStat"_s};
    static const QStringList exit{u"StripUnikName"_s};
    static const QStringList ofApplication{u"SkipTheseFolders"_s};
    const ZECore::FlowPtr flow = object.getFlow();
    QStringList hidden;
    if (flow && object.is(ZECore::ElementType::Folder)) {
        const QList<FlowObject> leaving = flow->getOutgoingConnections(object.getId());
        const auto feedsApplication = [&flow](const FlowObject &connection) {
            const QString destination = connection.destinationId();
            return connection.is(ZECore::ElementType::NoOp) ||
                   flow->getFlowObject(destination).is(ZECore::ElementType::Application);
        };
        if (!flow->getIncomingConnections(object.getId()).isEmpty())
            hidden << entrance;
        if (!leaving.isEmpty())
            hidden << exit;
        if (std::all_of(leaving.begin(), leaving.end(), feedsApplication))
            hidden << passage;
        if (std::none_of(leaving.begin(), leaving.end(), feedsApplication))
            hidden << ofApplication;
    } else if (object.is(ZECore::ElementType::TrafficLight)) {
        const TrafficLights lights(object);
        if (!lights.offersTraffic(u"Data"_s) || !lights.offersTraffic(u"Log"_s))
            hidden << u"TrafficType"_s;
        for (const QString &outcome : TrafficLights::outcomes)
            if (const QString types = object.getField(outcome).getProperty(XMLKey::AVAILABLEFOR);
                !types.isEmpty() && types != object.getFieldAsString(XMLKey::TRAFFICTYPE))
                hidden << outcome;
    }
    return hidden;
}

bool isAscii(const QString &text)
{
    return std::all_of(text.begin(), text.end(), [](QChar letter) { return letter.unicode() <= lastAsciiLetter; });
}

} // namespace

std::unique_ptr<PropertyCollection> FlowView::properties()
{
    std::vector<std::unique_ptr<PropertyCollection>> trees;
    for (const QString &id : m_selected) {
        const FlowObject object = m_flow->getFlowObject(id);
        trees.push_back(createElementPropertyCollection(object, object.getName(), hiddenFields(object),
                                                        std::make_shared<ObjectProperties>(*this, m_connection, id)));
    }
    if (trees.empty())
        trees.push_back(createFlowPropertyCollection(*m_flow, flowName(), std::make_shared<GuiLib::IPropertyParent>()));
    std::unique_ptr<PropertyCollection> tree = trees.size() == 1 ? std::move(trees.front()) : commonProperties(std::move(trees));
    connect(tree.get(), &PropertyCollection::propertyChanged, this,
            [this, ids = m_selected](const IProperty *property) { applyProperty(ids, *property); });
    return tree;
}

void FlowView::applyProperty(const QStringList &ids, const IProperty &property)
{
    const QString tag = property.tag();
    const QString value = property.value();
    if (ids.isEmpty() && tag == "Name"_L1)
        return emit nameEntered(value);
    if (ids.isEmpty())
        return edits::changeHeader(*this, tag, value);
    const FlowObject first = m_flow->getFlowObject(ids.first());
    if (first.is(ZECore::ElementType::Compress) && tag == "Password"_L1 && !isAscii(value))
        return GuiLib::tell(tr("Password rejected"), tr("Can't change the password.\nPlease, use ASCII characters only."));
    if (tag == "Hold"_L1 && !isElement(first)) {
        QStringList together;
        for (const QString &id : ids)
            together << heldTogether(*m_flow, id);
        together.removeDuplicates();
        edits::changeFields(*this, together, {{tag, value, property.editor()}}, tr("Hold/release"));
    } else if (tag == "Name"_L1 && ids.size() == 1) {
        edits::renameObject(*this, first.getId(), value);
    } else {
        QList<FieldChange> changes{{tag, value, property.editor()}};
        const QMap<QString, QString> extra = property.extraValues();
        for (const auto &[otherTag, otherValue] : extra.asKeyValueRange())
            changes.append({otherTag, otherValue, u"inline"_s});
        edits::changeFields(*this, ids, changes);
    }
    if (property.editor() == "external"_L1)
        emit externalEditorUsed();
}

} // namespace Pictora
