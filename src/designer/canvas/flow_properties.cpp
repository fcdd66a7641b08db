// The properties of what is selected, and what becomes of an edit there.
#include "corekit/element/preset_names.h"
#include "designer/canvas/canvas_edits.h"
#include "designer/canvas/flow_samples.h"
#include "designer/canvas/flow_view.h"
#include "designer/canvas/shown_fields.h"
#include "designer/elements/new_objects.h"
#include "designer/properties/property_values.h"
#include "designer/widgets/dialogs.h"
#include "designer/widgets/languages.h"
#include "env/xml_key.h"
#include "env/xml_values.h"

#include <QPointer>

using namespace Qt::StringLiterals;
using GuiLib::IProperty;
using GuiLib::PropertyCollection;
using ZECore::FlowObject;
using ZECore::XMLKey;
using ZECore::XMLValues;

namespace Pictora {

namespace {

// The highest ASCII code, itself allowed: '~' (126) passes, 'é' (233) does not.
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
        // The attribute is read from the definition that belongs to the object, not from the
        // object's own field.
        return definitionOf(object()).getField(tag).getProperty(attribute);
    }
    QString presetDisplayName() const override
    {
        const FlowObject element = object();
        return ZECore::presetNameIn(element.getFieldAsString(XMLKey::ADOBEAPPLANG),
                                    element.getFieldAsString(XMLKey::ADOBEPDFPRESET));
    }

    bool checkValue(const QString &tag, QString &reason) const override
    {
        // The rows ask one after the other, so the answers for a snapshot are kept.
        if (m_view && m_checked != m_view->flow()) {
            // Only the pointers are compared, so this relies on the view having a new snapshot
            // after each change.
            m_checked = m_view->flow();
            m_found = FlowObjectChecker::validateElement(object());
            // Where both report the same field, the message of the validator replaces the one of
            // the checker.
            m_found.insert(m_view->validator().messagesOf(m_id));
        }
        reason = m_found.value(tag);
        // The key decides, not the text: a field with an empty message still counts as wrong.
        return !m_found.contains(tag);
    }

    QFuture<QStringList> configuratorData(QString tag) override
    {
        if (!m_view)
            return QtFuture::makeReadyFuture(QStringList());
        const ZECore::FlowPtr flow = m_view->flow();
        // An element is asked about by its own type and id. For a connection the question goes to
        // the element it starts from, and the connection's id is passed along.
        if (isElement(object()))
            return connection().getPluginData(typeName(), flow, m_id, tag, object().toXmlString());
        const FlowObject source = flow->getFlowObject(object().sourceId());
        return connection().getConnectionData(source.getType(), flow, source.getId(), m_id, tag, object().toXmlString());
    }

protected:
    QList<BackingFolderInfo> sampleFolders() const override
    {
        return m_view ? m_view->backingFolders(true) : QList<BackingFolderInfo>();
    }

private:
    // Empty once the view is gone, so the methods above work on an empty object then instead of a
    // dangling one.
    FlowObject object() const { return m_view ? m_view->flow()->getFlowObject(m_id) : FlowObject(); }

    const QPointer<FlowView> m_view;
    const QString m_id;

    // The snapshot that was last checked, and what is wrong with its fields.
    mutable ZECore::FlowPtr m_checked;
    mutable QMap<QString, QString> m_found;
};

// What the properties pane shows of the object, its name apart.
QStringList shownValues(const FlowObject &object, const QStringList &hidden)
{
    // The type comes first, so that objects of different types never look alike. For the same
    // reason each field adds its editors and subtype and not just its value.
    QStringList values{object.getType()};
    for (const ZECore::FlowObjectField &field : object.getFields()) {
        const QString editors = field.getProperty(XMLKey::EDITOR);
        if (editors != XMLValues::HIDE && field.getName() != XMLKey::NAME && !hidden.contains(field.getName()))
            values << field.getName() << editors << field.getSubType() << field.getValue();
    }
    return values;
}

bool isAscii(const QString &text)
{
    return std::all_of(text.begin(), text.end(), [](QChar letter) { return letter.unicode() <= lastAsciiLetter; });
}

// An editor can be open for long. Its text is shown, so that it can be copied and entered again.
void tellOfLateEdit(const IProperty &property, const QString &text, const QStringList &advice = {})
{
    const QString name = GuiLib::translateWithContext("PropertyTagName", property.name());
    // The text has one place for the translated name. The lines of the entered value follow the
    // advice, if there is any.
    GuiLib::tell(FlowView::tr("Value not changed"), text.arg(name), advice + property.summary().split(u'\n'));
}

} // namespace

std::unique_ptr<PropertyCollection> FlowView::properties()
{
    std::vector<std::unique_ptr<PropertyCollection>> trees;
    QSet<QStringList> shown;
    for (const QString &id : m_selected) {
        const FlowObject object = m_flow->getFlowObject(id);
        const QStringList hidden = hiddenFields(object);
        // With thousands selected, most look like others here, and one of them stands for all.
        const QStringList values = shownValues(object, hidden);
        if (shown.contains(values))
            continue;
        shown.insert(values);
        // Objects skipped above have no tree of their own but still receive the edits, because the
        // handler below works on the whole selection.
        trees.push_back(createElementPropertyCollection(object, object.getName(), hidden,
                                                        std::make_shared<ObjectProperties>(*this, m_connection, id)));
    }
    if (trees.empty())
        trees.push_back(createFlowPropertyCollection(*m_flow, flowName(), std::make_shared<GuiLib::IPropertyParent>()));
    // The number of selected objects decides, not the number of trees: two objects that look alike
    // give one tree, which still goes through commonProperties().
    std::unique_ptr<PropertyCollection> tree =
        m_selected.size() > 1 ? commonProperties(std::move(trees)) : std::move(trees.front());
    // Another designer may remove the objects, or the whole flow, while an editor is open.
    connect(tree.get(), &PropertyCollection::propertyChanged, tree.get(),
            [view = QPointer(this), ids = m_selected](const IProperty *property) {
                // The ids are those selected when the tree was built, so a later selection does
                // not redirect an edit. If one of three has been removed, the other two are
                // changed; if all three have, the user is told. With nothing selected both lists
                // are empty, and the edit goes to the flow itself.
                QStringList left = ids;
                left.removeIf([&view](const QString &id) { return !view || view->flow()->getFlowObject(id).isNull(); });
                if (view && left.isEmpty() == ids.isEmpty())
                    view->applyProperty(left, *property);
                else
                    tellOfLateEdit(*property, tr("'%1' can't be entered any more, because what it belongs to has been removed."));
            });
    return tree;
}

void FlowView::applyProperty(const QStringList &ids, const IProperty &property)
{
    const QString tag = property.tag();
    const QString value = property.value();
    // Asked again here, because the flow may have started or been locked since the editor was
    // opened.
    if (!isEditable())
        return tellOfLateEdit(property, tr("'%1' keeps its old value, because the flow cannot be changed now."),
                              QStringList(whyNotEditable()));
    // No ids means the flow itself. Its name is only announced by a signal, while its other
    // properties are written to the header. Below this point there is at least one id.
    if (ids.isEmpty() && tag == XMLKey::NAME)
        return emit nameEntered(value);
    if (ids.isEmpty())
        return edits::changeHeader(*this, tag, value);
    const FlowObject first = m_flow->getFlowObject(ids.first());
    if (first.is(ZECore::ElementType::Compress) && tag == XMLKey::COMPRESSPASSWORD && !isAscii(value))
        return GuiLib::tell(tr("Password rejected"), tr("Can't change the password.\nPlease, use ASCII characters only."));
    if (tag == XMLKey::HOLD && !isElement(first)) {
        QStringList together;
        for (const QString &id : ids)
            together << heldTogether(*m_flow, id);
        // If two selected connections are held together, each brings in the other, and a, b, a, b
        // has to become a, b.
        together.removeDuplicates();
        edits::changeFields(*this, together, {{tag, value, property.editor()}}, tr("Hold/release"));
    } else if (tag == XMLKey::NAME && ids.size() == 1) {
        // Renaming goes its own way and for a single object only.
        edits::renameObject(*this, first.getId(), value);
    } else {
        QList<FieldChange> changes{{tag, value, property.editor()}};
        // Values that the editor supplies for other fields join the same call, so that they are
        // changed along with the main one. They are entered as inline values, whatever editor they
        // came from.
        const QMap<QString, QString> extra = property.extraValues();
        for (const auto &[otherTag, otherValue] : extra.asKeyValueRange())
            changes.append({otherTag, otherValue, XMLValues::EDITOR_INLINE});
        edits::changeFields(*this, ids, changes);
    }
    // The early returns above do not get here, so a refused edit or one of the flow itself sends
    // no signal.
    if (property.editor() == XMLValues::EDITOR_EXTERNAL)
        emit externalEditorUsed();
}

} // namespace Pictora
