#pragma once

#include "pdf/postscript/errors.h"

#include <cstdint>
#include <span>
#include <string>
#include <string_view>
#include <vector>

class PSDict;
class PSFile;
class PSMachine;

// An error of the language. The machine catches it and runs the program's handler.
struct PSFailure
{
    PSError error;
};

// Throws PSFailure.
[[noreturn]] void Raise(PSError error);

inline void Require(bool condition, PSError otherwise)
{
    if (!condition)
        Raise(otherwise);
}

enum class PSType : std::uint8_t { Null, Integer, Real, Boolean, Mark, Name, Operator, String, Array, Dict, File, Save, GState };

// What a program may do with a value, as bits.
enum PSAccess : std::uint8_t { kNoAccess = 0, kReadAccess = 1, kWriteAccess = 2, kFullAccess = kReadAccess | kWriteAccess };

// What composite objects share. PSMemory owns every body until the job is dropped, so a pointer to one never dangles.
struct PSBody
{
    virtual ~PSBody() = default;

    bool global = false;

    // The number of open saves when the body was made.
    int level = 0;

    // The number of open saves when its contents were last put into the journal, or when it was made.
    int journalLevel = 0;
};

struct PSOperator
{
    std::string_view name;

    // Null for an operator that stands for a procedure (PSFakeOperator) or only names a kind of frame.
    void (*run)(PSMachine &machine) = nullptr;
};

// One value of the language. Strings and arrays are a window of a shared body.
struct PSObject
{
    static PSObject Integer(std::int32_t value);
    static PSObject Real(float value);
    static PSObject Boolean(bool value);
    static PSObject Mark();
    static PSObject Operator(const PSOperator &definition);
    static PSObject Of(PSType type, PSBody &body, std::uint8_t access = kFullAccess);

    bool Is(PSType wanted) const { return type == wanted; }
    bool IsNumber() const { return type == PSType::Integer || type == PSType::Real; }
    bool IsProcedure() const { return type == PSType::Array && executable; }
    bool IsTrue() const { return type == PSType::Boolean && integer != 0; }

    // True for the types that have access rights and live in local or global memory.
    bool IsComposite() const { return type >= PSType::String && type <= PSType::File; }

    // True for a composite object in local memory, which no global one may hold.
    bool IsLocal() const { return IsComposite() && !body->global; }

    // These three ask the body of a dictionary, and the object itself for any other type.
    bool CanRead() const;
    bool CanWrite() const;
    bool IsExecutable() const;

    // Each of the following is for objects of the fitting type only.
    float Number() const { return type == PSType::Real ? real : static_cast<float>(integer); }
    std::span<char> Bytes() const;
    std::span<PSObject> Elements() const;
    PSDict &Dict() const;
    PSFile &File() const;

    // Returns the bytes of a string or the characters of a name.
    std::string_view Text() const;

    // Returns a part of a string or array that shares its body.
    PSObject Interval(std::size_t start, std::size_t count) const;

    PSObject AsExecutable(bool isExecutable = true) const;

    PSType type = PSType::Null;
    std::uint8_t access = kFullAccess;
    bool executable = false;
    std::uint32_t from = 0;
    std::uint32_t length = 0;
    union {
        // Integers and booleans.
        std::int32_t integer;
        float real;
        const std::string *name;
        const PSOperator *definition;
        PSBody *body = nullptr;
    };
};

// The sizes of these two never change.
struct PSStringBody : PSBody
{
    // In the arena.
    char *bytes = nullptr;
};

struct PSArrayBody : PSBody
{
    std::vector<PSObject> elements;
    bool packed = false;
};

struct PSFakeOperator : PSBody, PSOperator
{
    static constexpr std::string_view kName = "fakedoperator";

    // Returns null for any other operator.
    static const PSFakeOperator *Of(const PSObject &anOperator);

    PSObject procedure;
};

// The equality of the eq operator.
bool AreEqual(const PSObject &one, const PSObject &other);

// The text that cvs gives.
std::string GetTextForm(const PSObject &object);

inline PSObject PSObject::Integer(std::int32_t value)
{
    PSObject object;
    object.type = PSType::Integer;
    object.integer = value;
    return object;
}

inline PSObject PSObject::Real(float value)
{
    PSObject object;
    object.type = PSType::Real;
    object.real = value;
    return object;
}

inline PSObject PSObject::Boolean(bool value)
{
    PSObject object = Integer(value);
    object.type = PSType::Boolean;
    return object;
}

inline PSObject PSObject::Mark()
{
    PSObject object;
    object.type = PSType::Mark;
    return object;
}

inline PSObject PSObject::Operator(const PSOperator &definition)
{
    PSObject object;
    object.type = PSType::Operator;
    object.executable = true;
    object.definition = &definition;
    return object;
}

inline PSObject PSObject::Of(PSType type, PSBody &body, std::uint8_t access)
{
    PSObject object;
    object.type = type;
    object.access = access;
    object.body = &body;
    return object;
}

inline std::span<char> PSObject::Bytes() const
{
    return {static_cast<PSStringBody *>(body)->bytes + from, length};
}

inline std::span<PSObject> PSObject::Elements() const
{
    return {static_cast<PSArrayBody *>(body)->elements.data() + from, length};
}

inline PSObject PSObject::Interval(std::size_t start, std::size_t count) const
{
    PSObject part = *this;
    part.from += static_cast<std::uint32_t>(start);
    part.length = static_cast<std::uint32_t>(count);
    return part;
}

inline PSObject PSObject::AsExecutable(bool isExecutable) const
{
    PSObject changed = *this;
    changed.executable = isExecutable;
    return changed;
}
