/*
 * Implements objects of script classes and the registry that ends their lives. Each Instance
 * enters itself in m_alive under a rising number and removes itself when destroyed. If its
 * terminate procedure is still due, the destructor only queues class and fields in m_released, and
 * terminateReleased later builds a new Instance around them to run it. terminateAll also ends
 * objects still in use, while abandonAll drops everything without running script code.
 */
#include "vbscript/instance.h"

#include <QScopedValueRollback>

namespace vbs {

namespace {

// A field that was passed by reference may still be in use, so its value is copied out and not moved.
void disposeFields(Variables fields)
{
    std::vector<Value> values;
    for (const Variable &field : std::as_const(fields))
        values.push_back(*field.cell);
    // Drops the cells first, so that they no longer hold second copies of the values when dispose
    // gets them.
    fields.clear();
    dispose(std::move(values));
}

} // namespace

Instance::Instance(std::shared_ptr<Instances> owner, ClassPtr definition, Variables fields)
    : m_owner(std::move(owner)), m_class(std::move(definition)), m_number(++m_owner->m_lastNumber), m_fields(std::move(fields))
{
    m_owner->m_alive.emplace(m_number, this);
}

Instance::~Instance()
{
    m_owner->m_alive.erase(m_number);
    // The procedure cannot run here, because shared_from_this no longer works in a destructor.
    if (m_needsTermination)
        m_owner->m_released.emplace(m_number, Instances::Released{m_class, std::move(m_fields)});
    else
        disposeFields(std::move(m_fields));
}

Value Instance::use(const QString &member, Use how, const Cells &arguments)
{
    runningEvaluator(m_owner->m_evaluator);
    const QString &name = member.isEmpty() ? m_class->defaultMember : member;
    if (m_class->publicFields.contains(name))
        return useVariable(m_fields.value(name).cell, how, arguments);
    const ProcedurePtr procedure = m_class->members.value(name)[size_t(how)];
    // A private procedure looks missing from outside. One that does not exist at all gets the same
    // error from useFromInside.
    if (procedure && !procedure->isPublic)
        fail(Error::NoSuchMember, name);
    return useFromInside(name, how, arguments);
}

Cell Instance::storage(const QString &member, const Cells &)
{
    return m_class->publicFields.contains(member) ? m_fields.value(member).cell : Cell();
}

Value Instance::useFromInside(const QString &member, Use how, const Cells &arguments)
{
    // An unknown name yields a default entry without procedures, so it needs no check of its own.
    const ProcedurePtr procedure = m_class->members.value(member)[size_t(how)];
    if (!procedure)
        fail(Error::NoSuchMember, member);
    Evaluator &evaluator = runningEvaluator(m_owner->m_evaluator);
    // In "order.Items(1)" the argument belongs to the array or collection that the property returns.
    if (procedure->hasResult && procedure->parameters.empty() && !arguments.empty()) {
        Value container = evaluator.call(*procedure, {}, shared_from_this());
        if (!container.is<Array>() && !container.isObject())
            fail(Error::WrongArgumentCount, member);
        return useItem(std::move(container), Use::Get, arguments);
    }
    return evaluator.call(*procedure, arguments, shared_from_this());
}

void Instance::terminate()
{
    // Cleared before the call, so the object is not queued again even if the procedure throws.
    m_needsTermination = false;
    runningEvaluator(m_owner->m_evaluator).call(*m_class->terminate, {}, shared_from_this());
}

platform::DispatchPtr Instances::create(ClassPtr definition, Variables fields)
{
    const auto instance = std::make_shared<Instance>(shared_from_this(), definition, std::move(fields));
    if (definition->initialize)
        runningEvaluator(m_evaluator).call(*definition->initialize, {}, instance);
    // Set only after initialize has succeeded; an object whose initialize throws is never
    // terminated.
    instance->m_needsTermination = definition->terminate != nullptr;
    return instance;
}

// Objects that are released meanwhile join the queue, so that a long chain of them needs no deep recursion.
void Instances::terminateReleased()
{
    // A nested call returns at once, and the outer loop handles what was added to the queue.
    if (m_released.empty() || m_isTerminating)
        return;
    const QScopedValueRollback isTerminating(m_isTerminating, true);
    while (!m_released.empty()) {
        auto [definition, fields] = std::move(m_released.extract(m_released.begin()).mapped());
        const auto instance = std::make_shared<Instance>(shared_from_this(), std::move(definition), std::move(fields));
        instance->terminate();
    }
}

void Instances::terminateAll()
{
    terminateReleased();
    // Objects created by terminate procedures get higher numbers and are left out, otherwise the
    // loop might never end.
    const quint64 lastNumber = m_lastNumber;
    for (auto next = m_alive.begin(); next != m_alive.end() && next->first <= lastNumber;) {
        const auto [number, instance] = *next;
        if (instance->m_needsTermination)
            instance->terminate();
        // terminate may remove any entry, including this one, so the next is looked up by number
        // and not by the old iterator.
        next = m_alive.upper_bound(number);
    }
}

void Instances::abandonAll()
{
    // Keeps the fields alive during the loop. Destroying them there could destroy other instances,
    // which erase themselves from m_alive while it is being walked.
    std::vector<Variables> fields;
    for (const auto &[number, instance] : m_alive) {
        instance->m_needsTermination = false;
        fields.push_back(std::exchange(instance->m_fields, {}));
    }
    fields.clear();
    m_released.clear();
}

} // namespace vbs
