// Objects of the classes that a script defines.
#pragma once

#include "vbscript/evaluator.h"

#include <map>

namespace vbs {

class Instance : public Object, public std::enable_shared_from_this<Instance>
{
public:
    Instance(std::shared_ptr<Instances> owner, ClassPtr definition, Variables fields);
    ~Instance() override;

    QString typeName() const override { return m_class->name; }

    // Reaches only the public members.
    Value use(const QString &member, Use how, const Cells &arguments) override;

    Cell storage(const QString &member, const Cells &arguments) override;

    // Uses a method or property, public or private, that the class has.
    Value useFromInside(const QString &member, Use how, const Cells &arguments);

    bool hasMember(const QString &name) const { return m_class->members.contains(name); }
    const Variables &fields() const { return m_fields; }

private:
    friend class Instances;

    void terminate();

    const std::shared_ptr<Instances> m_owner;
    const ClassPtr m_class;
    const quint64 m_number;
    Variables m_fields;
    bool m_needsTermination = false;
};

// The objects of one running script. Class_Terminate cannot run inside a destructor, so the fields of an object that has lost its
// last reference wait here until the current statement or procedure has ended.
class Instances : public std::enable_shared_from_this<Instances>
{
public:
    explicit Instances(std::weak_ptr<Evaluator> evaluator) : m_evaluator(std::move(evaluator)) {}

    // Makes an object and runs its Class_Initialize.
    platform::DispatchPtr create(ClassPtr definition, Variables fields);

    // Runs Class_Terminate for the objects that have lost their last reference.
    void terminateReleased();

    // Runs it for all objects, the oldest first.
    void terminateAll();

    // Empties all objects without running the script, which also frees those that refer to each other.
    void abandonAll();

private:
    friend class Instance;
    struct Released
    {
        ClassPtr definition;
        Variables fields;
    };

    const std::weak_ptr<Evaluator> m_evaluator;
    // The key is the object's number, which counts in the order of creation.
    std::map<quint64, Instance *> m_alive;
    quint64 m_lastNumber = 0;
    // By number, so that the variables of a procedure are terminated in the order in which their objects were made.
    std::map<quint64, Released> m_released;
    bool m_isTerminating = false;
};

} // namespace vbs
