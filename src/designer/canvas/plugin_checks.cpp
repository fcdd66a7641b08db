/*
 * Asks the server about field values of the current flow, object by object, and gives the refused
 * field names to the view. Changes of the flow, its state or the catalogue start a delay; when it
 * ends, checkFlow() goes through the objects that isDue() picks, checkObject() asks about their
 * fields in turn, and accepts() puts the questions. These are coroutines, so after a wait the flow
 * may be another one or gone, and the code looks again. m_checked holds the values that were
 * judged last, which spares objects that did not change.
 */
#include "designer/canvas/plugin_checks.h"

#include "corekit/flow/validation.h"
#include "designer/canvas/flow_view.h"
#include "designer/elements/element_catalogue.h"
#include "designer/elements/new_objects.h"
#include "env/xml_key.h"
#include "env/xml_values.h"

using ZECore::FlowObject, ZECore::FlowObjectField;
using ZECore::XMLKey;
using ZECore::XMLValues;

namespace Pictora {

namespace {

// Starting the delay again sets it back, so a burst of edits leads to one check.
constexpr int checkDelayMilliseconds = 300;

bool hasValidation(const FlowObjectField &field, const QString &kind)
{
    return field.getProperty(XMLKey::VALIDATION).contains(kind, Qt::CaseInsensitive);
}

bool comesFromList(const FlowObjectField &field)
{
    const bool isAsked = field.getSubType() == XMLValues::EDITOR_ASKPLUGIN || field.getSubType() == XMLValues::EDITOR_ASKPLUGIN2;
    return isAsked && hasValidation(field, XMLValues::STANDARD) && !field.getValue().isEmpty();
}

// A value that is computed for each job can only be checked for being there.
bool hasCustomCheck(const FlowObjectField &field)
{
    const bool isUnfinished = field.getSubType() == XMLValues::EDITOR_SCRIPTEXP && field.getValue().isEmpty();
    return hasValidation(field, XMLValues::CUSTOM) && (!field.isDynamic() || isUnfinished);
}

QStringList fieldsToAskAbout(const FlowObject &object)
{
    QStringList names;
    for (const FlowObjectField &field : object.getFields())
        if ((comesFromList(field) || hasCustomCheck(field)) && object.applies(field))
            names << field.getName();
    return names;
}

// A script may judge one value by another, so all count but the position.
QStringList valuesToJudge(const FlowObject &object)
{
    // The subtype counts too, since it decides which questions comesFromList() and
    // hasCustomCheck() ask for. A moved element gives the same list and is not asked about again.
    QStringList values;
    for (const FlowObjectField &field : object.getFields())
        if (field.getName() != XMLKey::XPOS && field.getName() != XMLKey::YPOS)
            values << field.getValue() << field.getSubType();
    return values;
}

// A connection gets its fields from the element that it leaves.
FlowObject answeringElement(const FlowObject &object)
{
    return isElement(object) ? object : object.getFlow()->getFlowObject(object.sourceId());
}

} // namespace

PluginChecks::PluginChecks(ShownFlows &shown, const ElementCatalogue &catalogue, OstrelConnection &connection)
    : m_shown(shown), m_catalogue(catalogue), m_connection(connection)
{
    m_delay.setSingleShot(true);
    m_delay.setInterval(checkDelayMilliseconds);
    connect(&m_delay, &QTimer::timeout, this, &PluginChecks::checkFlow);
    connect(&shown, &ShownFlows::changed, this, &PluginChecks::watchCurrentFlow);
    connect(&catalogue, &ElementCatalogue::changed, this, &PluginChecks::watchCurrentFlow);
}

void PluginChecks::watchCurrentFlow()
{
    // Replacing the context object drops the connections to the former flow, also when no flow
    // follows.
    m_watch = std::make_unique<QObject>();
    m_checked.clear();
    const FlowView *view = m_shown.current();
    if (!view)
        return;
    connect(view, &FlowView::flowChanged, m_watch.get(), [this] { m_delay.start(); });
    // A submission changes the state, and replaces all that the validator knew.
    connect(view, &FlowView::stateChanged, m_watch.get(), [this] {
        m_checked.clear();
        m_delay.start();
    });
    m_delay.start();
}

QFuture<void> PluginChecks::checkFlow()
{
    const QPointer<FlowView> view = m_shown.current();
    // A check under way is not interrupted: the delay starts again, every 300 ms, until that check
    // has ended.
    if (m_isChecking)
        m_delay.start();
    if (m_isChecking || !view || view->isActive())
        co_return;
    m_isChecking = true;
    const ZECore::FlowPtr flow = view->flow();
    const QList<FlowObject> objects = flow->getFlowObjects();
    for (const FlowObject &object : objects) {
        if (!isDue(object))
            continue;
        const auto isChecked = co_await checkObject(view, object.getId());
        if (isChecked != Reply::Yes || !view) // Another designer may have removed the flow since the answer.
            break;
    }
    // Reached after a break too, or no later check could start. Objects left over were not noted
    // in m_checked, so they stay due.
    m_isChecking = false;
}

bool PluginChecks::isDue(const FlowObject &object) const
{
    // An id that is not in m_checked gives an empty list, which differs from that of an object
    // with values to judge.
    if (fieldsToAskAbout(object).isEmpty() || m_checked.value(object.getId()) == valuesToJudge(object))
        return false;
    const ElementType *type = m_catalogue.find(answeringElement(object).getType());
    return type && type->available && type->isScripted;
}

QFuture<bool> PluginChecks::checkObject(QPointer<FlowView> view, QString id)
{
    const ZECore::FlowPtr flow = view->flow();
    const FlowObject object = flow->getFlowObject(id);
    const QStringList names = fieldsToAskAbout(object);
    QStringList refused;
    for (const QString &name : names) {
        const auto isAccepted = co_await accepts(object, name);
        // Snapshots are frozen, so another pointer is taken for another version, and answers about
        // the old one are dropped. Unlike in accepts(), a missing answer is no yes here.
        if (isAccepted == Reply::None || !view || view != m_shown.current() || view->flow() != flow)
            co_return false;
        if (isAccepted == Reply::No)
            refused << name;
    }
    // Noted after the last answer; an object given up halfway is asked about again from its first
    // field.
    m_checked.insert(id, valuesToJudge(object));
    view->setRefusedFields(id, refused);
    co_return true;
}

QFuture<bool> PluginChecks::accepts(FlowObject object, QString fieldName)
{
    const FlowObjectField field = object.getField(fieldName);
    const FlowObject element = answeringElement(object);
    const ZECore::FlowPtr flow = object.getFlow();
    const QString elementId = element.getId();
    // The list is asked for first, and a value that does not pass there is refused without the
    // custom question.
    if (comesFromList(field)) {
        const QFuture<QStringList> asked =
            isElement(object) ? m_connection.getPluginData(element.getType(), flow, elementId, fieldName, object.toXmlString())
                              : m_connection.getConnectionData(element.getType(), flow, elementId, object.getId(), fieldName,
                                                               object.toXmlString());
        const auto library = co_await asked;
        if (library && !ZECore::Validation::isValid(field, field.getValue(), library))
            co_return false;
    }
    if (!hasCustomCheck(field))
        co_return true;
    const QFuture<bool> asked =
        isElement(object) ? m_connection.isPropertyValid(flow, elementId, fieldName, field.getValue())
                          : m_connection.isConnectionPropertyValid(flow, elementId, object.getId(), fieldName, field.getValue());
    const auto isValid = co_await asked;
    co_return isValid != Reply::No;
}

} // namespace Pictora
