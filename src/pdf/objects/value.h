#pragma once

#include "foundation/errors/limits.h"
#include "foundation/files/bytes.h"
#include "foundation/geometry/rect.h"
#include "foundation/streams/stream.h"
#include "pdf/objects/errors.h"
#include "pdf/objects/names.h"

#include <compare>
#include <initializer_list>
#include <optional>
#include <span>
#include <utility>
#include <vector>

enum class GAType { Null = 1, Bool = 2, Number = 4, Name = 8, String = 16, Array = 32, Dict = 64, Stream = 128 };

struct GAObjectID
{
    std::uint32_t number = 0;
    std::uint16_t generation = 0;
    auto operator<=>(const GAObjectID &) const = default;
};

class GADoc;
class GADict;
class GAArray;
class GAString;
class GAStream;
class GANode;
struct GAFilter;

// Any PDF value in 16 bytes. Null, booleans, numbers and names are held inside; strings, arrays, dictionaries and
// streams are shared: who changes one changes it for every holder. A value made on its own belongs to no document until
// it is put into a container of one. A reference inside a container is followed when it is read.
//
// Every change to a value of a document goes into its undo list.
//
// Values may outlive their document: they keep what they hold, and following a reference then throws NoDocument.
class GAObject
{
public:
    // Makes null.
    GAObject() noexcept = default;

    GAObject(bool value) noexcept : payload_(value), kind_(Kind::Bool) {}
    GAObject(int value) noexcept : GAObject(static_cast<std::int64_t>(value)) {}
    GAObject(std::int64_t value) noexcept : payload_(static_cast<std::uint64_t>(value)), kind_(Kind::Integer) {}
    GAObject(double value) noexcept;
    GAObject(GNameAtom name) noexcept : payload_(name.GetIndex()), kind_(Kind::Name) {}

    // Keeps a character pointer from turning into a boolean.
    GAObject(const void *) = delete;

    GAObject(const GAObject &other) noexcept;
    GAObject(GAObject &&other) noexcept : payload_(other.payload_), kind_(other.kind_) { other.kind_ = Kind::Null; }
    GAObject &operator=(GAObject other) noexcept
    {
        std::swap(payload_, other.payload_);
        std::swap(kind_, other.kind_);
        return *this;
    }
    ~GAObject()
    {
        if (kind_ == Kind::Node)
            Release();
    }

    GAType GetType() const noexcept;
    bool IsNull() const noexcept { return kind_ == Kind::Null; }
    bool IsDict() const noexcept { return GetType() == GAType::Dict; }
    bool IsArray() const noexcept { return GetType() == GAType::Array; }
    bool IsIndirect() const noexcept;

    // Throws DirectObjectHasNoID for a direct object.
    GAObjectID GetID() const;

    std::uint32_t GetObjectNumber() const { return GetID().number; }
    std::uint16_t GetGeneration() const { return GetID().generation; }

    // Throws NoDocument when the value has no document or it is closed.
    GADoc GetDocument() const;

    // True when the object lies, or is to lie, in an object stream. Both throw DirectObjectHasNoID for a direct object.
    bool IsCompressed() const;

    // Chooses where the next full save puts the object. A stream always lies in the file itself.
    void SetCompressed(bool compressed) const;

    // True for the very same object; equal content is not enough.
    bool IsSame(const GAObject &other) const noexcept;

    // Returns a key that only the very same object has while it lives, or null for a value that is held inside.
    const void *GetIdentity() const noexcept { return kind_ == Kind::Node ? reinterpret_cast<const void *>(payload_) : nullptr; }

    // True when the value is this name.
    bool operator==(GNameAtom name) const noexcept;

    // Another kind throws WrongObjectType.
    bool AsBool() const;
    double GetReal() const;

    // Truncates toward zero and clamps to the range of the type.
    std::int64_t GetInteger64() const;

    // Returns the smallest integer for a value outside 32 bits.
    int GetInteger() const;

    bool IsInteger() const;
    GNameAtom GetName() const;

private:
    friend class GANode;
    enum class Kind : std::uint32_t { Null, Bool, Integer, Real, Name, Reference, Missing, Node };

    void Release() noexcept;

    std::uint64_t payload_ = 0;
    Kind kind_ = Kind::Null;
};

class GAString : public GAObject
{
public:
    explicit GAString(std::string bytes, bool hex = false);
    explicit GAString(const char *bytes) : GAString(std::string(bytes)) {}

    // This cast, like all below, throws WrongObjectType for another kind of value.
    explicit GAString(const GAObject &object);

    static GAString FromText(std::string_view text);

    const std::string &GetBytes() const;
    std::string GetText() const;
    bool IsHex() const;

    // Chooses the form in which the string is written.
    void SetHex(bool hex);
};

class GAArray : public GAObject
{
public:
    GAArray();
    static GAArray Of(std::initializer_list<GAObject> elements);
    explicit GAArray(const GAObject &object);

    int GetCount() const;

    // Returns null for an index outside the array.
    GAObject Get(int index) const;

    // Returns the reference itself without following it.
    std::optional<GAObjectID> GetReference(int index) const;

    // A missing value or another kind throws WrongObjectType.
    GADict GetDict(int index) const;
    GAArray GetArray(int index) const;
    GAString GetString(int index) const;
    GNameAtom GetName(int index) const { return Get(index).GetName(); }
    double GetNumber(int index) const { return Get(index).GetReal(); }

    // Insert and Put past the end fill up with nulls. A container that sits in another one, or around this one, throws
    // AlreadyContained.
    void Append(GAObject value);
    void Insert(int index, GAObject value);
    void Put(int index, GAObject value);
    void Remove(int index);

    // Removes the first element that is the very same object.
    bool RemoveObject(const GAObject &value);

    void RemoveAll();

    // Reads four numbers as corners in any order. Values from 1000000000 on stand for unbounded edges.
    GRect GetRect() const;

    void SetRect(const GRect &rect);
};

// Entries keep the order in which they came.
class GADict : public GAObject
{
public:
    GADict();
    GADict(std::initializer_list<std::pair<GNameAtom, GAObject>> entries);

    // A stream gives its dictionary.
    explicit GADict(const GAObject &object);

    int GetCount() const;
    bool HasKey(GNameAtom key) const;

    // Returns null for a missing key.
    GAObject Get(GNameAtom key) const;

    // Returns the reference itself without following it.
    std::optional<GAObjectID> GetReference(GNameAtom key) const;

    // A missing value or another kind throws WrongObjectType.
    GADict GetDict(GNameAtom key) const;
    GAArray GetArray(GNameAtom key) const;
    GAString GetString(GNameAtom key) const;
    GNameAtom GetName(GNameAtom key) const { return Get(key).GetName(); }
    double GetNumber(GNameAtom key) const { return Get(key).GetReal(); }

    // These give nothing for a missing value or another kind.
    std::optional<GADict> FindDict(GNameAtom key) const;
    std::optional<GAArray> FindArray(GNameAtom key) const;
    std::optional<std::int64_t> FindInteger(GNameAtom key) const;

    // Null removes the key. Throws AlreadyContained for a container that lies in another one.
    void Put(GNameAtom key, GAObject value);

    bool Remove(GNameAtom key);
    void RemoveAll();
};

// for (GADictIterator it(dict); it.Next(key, value);)
// The entry just given may be removed or changed meanwhile.
class GADictIterator
{
public:
    explicit GADictIterator(const GADict &dict) : dict_(dict) {}

    // Gives the next key without following a reference.
    bool NextKey(GNameAtom &key);

    bool Next(GNameAtom &key, GAObject &value);

private:
    GADict dict_;
    std::size_t position_ = 0;
    GNameAtom last_;
};

// Always an indirect object; its bytes are shared, never copied.
class GAStream : public GAObject
{
public:
    // The data are encoded by the filters, the first one first, unless they are so already.
    GAStream(const GADoc &document, GADict dictionary, GBytes data, std::span<const GAFilter> filters = {}, bool encoded = false);
    explicit GAStream(const GAObject &object);

    GADict GetDict() const;

    // Returns the bytes as the file stores them, but decrypted.
    GBytes GetStoredData() const;

    GSource GetDecodedStream(bool decode = true) const;
    std::string GetData(std::uint64_t limit = GLimits::Get().decodedStream) const;
    void SetData(GBytes data, std::span<const GAFilter> filters = {});
    std::vector<GAFilter> GetFilters() const;
};
