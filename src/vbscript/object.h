// Objects as scripts use them: the language's own, and those of the host, which are reached through platform::Dispatch.
#pragma once

#include "vbscript/value.h"

namespace vbs {

// Get also calls a method. For Let and Set the last argument is the new value.
enum class Use { Get, Let, Set };

// An object of the language itself. It exchanges values as they are, without converting them for the host.
class Object : public platform::Dispatch
{
public:
    virtual QString typeName() const = 0;

    // The member's name is in small letters, and empty for the default member.
    virtual Value use(const QString &member, Use how, const Cells &arguments) = 0;

    // The place of a plain field or an existing item, for use at once; otherwise null.
    virtual Cell storage(const QString & /*member*/, const Cells & /*arguments*/) { return {}; }

    // What For Each walks. Fails for an object that is no collection.
    virtual std::vector<Value> items() const;

    QVariant invoke(const QString &member, Access access, const QVariantList &arguments) final;
};

Cell temporary(Value value);

void requireArguments(const Cells &arguments, size_t count);

// Uses a member of any object. What an object of the host throws becomes a Failure.
Value useMember(const platform::DispatchPtr &object, const QString &member, Use how, const Cells &arguments = {});

// Uses an element of an array, or the default member of an object.
Value useItem(Value container, Use how, const Cells &arguments);

// Reads or sets a variable, or with indexes an element of its array.
Value useVariable(const Cell &variable, Use how, const Cells &arguments);

// The element itself, so that it can be passed by reference.
Cell elementOf(const Array &array, const Cells &indexes);

// An object gives the value of its default member; all other values stay as they are.
Value plainValue(Value value);

} // namespace vbs
