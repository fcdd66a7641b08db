/*
 * Answers what the interpreter asks of a value: its rights, its body, its text, and whether it
 * equals another. Access and the executable flag of a dictionary live in its shared body, so a
 * change shows through all references to it; other types carry both in the object itself. The
 * accessors do not check the type, so callers must do that first.
 */
#include "pdf/postscript/interpreter/object.h"

#include "foundation/text/number_text.h"
#include "pdf/postscript/interpreter/dictionary.h"
#include "pdf/postscript/interpreter/file.h"

void Raise(PSError error)
{
    throw PSFailure{error};
}

bool PSObject::CanRead() const
{
    return (Is(PSType::Dict) ? Dict().GetAccess() : access) & kReadAccess;
}

bool PSObject::CanWrite() const
{
    return (Is(PSType::Dict) ? Dict().GetAccess() : access) & kWriteAccess;
}

bool PSObject::IsExecutable() const
{
    return Is(PSType::Dict) ? Dict().executable : executable;
}

PSDict &PSObject::Dict() const
{
    // An unchecked downcast, which needs the full definition of the class and an object that
    // really is a dictionary.
    return *static_cast<PSDict *>(body);
}

PSFile &PSObject::File() const
{
    return *static_cast<PSFile *>(body);
}

// For names and strings alone. The view points into their storage, so it shows later changes to a
// string's bytes.
std::string_view PSObject::Text() const
{
    if (Is(PSType::Name))
        return *name;
    return {Bytes().data(), length};
}

const PSFakeOperator *PSFakeOperator::Of(const PSObject &anOperator)
{
    // The cast below holds only for a definition that is part of a PSFakeOperator, so both the
    // absent function and the name must match. The object must be an operator.
    if (anOperator.definition->run || anOperator.definition->name != kName)
        return nullptr;
    return static_cast<const PSFakeOperator *>(anOperator.definition);
}

static bool areEqualAcrossTypes(const PSObject &one, const PSObject &other)
{
    // Integer 1 equals real 1.0, and the string (abc) equals the name abc; other mixed pairs are
    // unequal.
    if (one.IsNumber() && other.IsNumber())
        return one.Number() == other.Number();
    const auto hasText = [](const PSObject &object) { return object.Is(PSType::String) || object.Is(PSType::Name); };
    return hasText(one) && hasText(other) && one.Text() == other.Text();
}

bool AreEqual(const PSObject &one, const PSObject &other)
{
    if (one.type != other.type)
        return areEqualAcrossTypes(one, other);
    switch (one.type) {
    case PSType::Null:
    case PSType::Mark:
        return true;
    case PSType::Integer:
    case PSType::Boolean:
        return one.integer == other.integer;
    case PSType::Real:
        return one.real == other.real;
    case PSType::Name:
        // Comparing pointers is enough, because PSMemory keeps one string for each text.
        return one.name == other.name;
    case PSType::Operator:
        return one.definition == other.definition;
    case PSType::String:
        return one.Text() == other.Text();
    case PSType::Array:
        // Arrays are equal when they share elements, not when the contents match: two separately
        // made [1 2] differ. Any two empty arrays are equal.
        return one.length == other.length && (one.length == 0 || (one.body == other.body && one.from == other.from));
    case PSType::File:
        // %stdin and %stdout are one file and differ only in their access.
        return one.body == other.body && (one.access == other.access || one.File().GetStandardName().empty());
    // Equal here means the same body, so two dictionaries with the same entries still differ.
    default:
        return one.body == other.body;
    }
}

std::string GetTextForm(const PSObject &object)
{
    switch (object.type) {
    case PSType::Boolean:
        // A boolean keeps its value in the integer field.
        return object.integer ? "true" : "false";
    case PSType::Integer:
        return std::to_string(object.integer);
    case PSType::Real:
        return GNumberText::ToTextG(object.real);
    case PSType::String:
    case PSType::Name:
        return std::string(object.Text());
    case PSType::Operator:
        return "--" + std::string(object.definition->name) + "--";
    default:
        return "--nostringval--";
    }
}
