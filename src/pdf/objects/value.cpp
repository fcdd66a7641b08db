/*
 * Implements the values that PDF objects are made of. A GAObject is a small handle: numbers, names
 * and booleans can lie in its payload, while strings, arrays, dictionaries and streams are counted
 * nodes that copies of the handle share. A setter changes the node, calls NoteChange and, if that
 * returns an undo list, adds a pair of functions that call the same setter with the old and the
 * new value. Containers pass values through Admit on the way in and Follow on the way out, so
 * callers get the object behind a stored reference.
 */
#include "pdf/objects/value.h"

#include "foundation/text/encoding.h"
#include "pdf/objects/document.h"
#include "pdf/objects/document_core.h"
#include "pdf/objects/filter.h"
#include "pdf/objects/node.h"

#include <bit>
#include <cmath>
#include <limits>

// ---- GAObject

GAObject::GAObject(double value) noexcept
    : payload_(std::bit_cast<std::uint64_t>(std::isfinite(value) ? value : 0)), kind_(Kind::Real)
{
}

// A copy shares the node, so a change made through one handle shows in all the others.
GAObject::GAObject(const GAObject &other) noexcept : payload_(other.payload_), kind_(other.kind_)
{
    if (GANode *node = GANode::Of(other))
        ++node->uses;
}

// Call it only on a handle that holds a node, since the payload is taken for a pointer without a
// test. The payload is not reset, so the handle must be overwritten or end after this.
void GAObject::Release() noexcept
{
    GANode *node = reinterpret_cast<GANode *>(payload_);
    if (--node->uses == 0)
        delete node;
}

GAType GAObject::GetType() const noexcept
{
    switch (kind_) {
    case Kind::Bool:
        return GAType::Bool;
    case Kind::Integer:
    case Kind::Real:
        return GAType::Number;
    case Kind::Name:
        return GAType::Name;
    case Kind::Node:
        return GANode::Of(*this)->type;
    default:
        return GAType::Null;
    }
}

bool GAObject::IsIndirect() const noexcept
{
    const GANode *node = GANode::Of(*this);
    return node && node->IsIndirect();
}

GAObjectID GAObject::GetID() const
{
    if (!IsIndirect())
        throw GAExLowLevel(GError::DirectObjectHasNoID);
    return GANode::Of(*this)->id;
}

GADoc GAObject::GetDocument() const
{
    const GANode *node = GANode::Of(*this);
    return (node ? node->link : GADocLink()).NeedCore().GetHandle();
}

bool GAObject::IsCompressed() const
{
    // Called only for its exception, which rejects direct objects.
    GetID();
    return GANode::Of(*this)->packed;
}

void GAObject::SetCompressed(bool compressed) const
{
    // A stream cannot lie in an object stream, so the request is ignored for it. The undo list
    // that NoteChange returns is not used below, so undo does not bring the old setting back.
    if (IsCompressed() == compressed || GetType() == GAType::Stream)
        return;
    GANode *const node = GANode::Of(*this);
    node->packed = compressed;
    node->NoteChange();
}

// Compares identity and not content. Values without a node are never the same, so two handles that
// both hold the number 5 give false.
bool GAObject::IsSame(const GAObject &other) const noexcept
{
    return GANode::Of(*this) && GANode::Of(*this) == GANode::Of(other);
}

bool GAObject::operator==(GNameAtom name) const noexcept
{
    const GAObject &inner = GANode::Inner(*this);
    return inner.kind_ == Kind::Name && inner.payload_ == name.GetIndex();
}

bool GAObject::AsBool() const
{
    // The value may sit inside a node, so this getter and those for numbers and names look at the
    // inner value and not at the handle's own kind.
    const GAObject &inner = GANode::Inner(*this);
    if (inner.kind_ != Kind::Bool)
        throw GAExWrongObjectType();
    return inner.payload_ != 0;
}

double GAObject::GetReal() const
{
    const GAObject &inner = GANode::Inner(*this);
    // Integers beyond 2^53 may be rounded here: 2^53 + 1 becomes 2^53. Use GetInteger64 where each
    // digit counts.
    if (inner.kind_ == Kind::Integer)
        return static_cast<double>(static_cast<std::int64_t>(inner.payload_));
    if (inner.kind_ != Kind::Real)
        throw GAExWrongObjectType();
    return std::bit_cast<double>(inner.payload_);
}

std::int64_t GAObject::GetInteger64() const
{
    const GAObject &inner = GANode::Inner(*this);
    if (inner.kind_ == Kind::Integer)
        return static_cast<std::int64_t>(inner.payload_);
    const double value = GetReal();
    // Converting a double outside the range of the integer is undefined, so such values are
    // limited first: 1e30 gives the largest integer. Others lose their fraction towards zero, so
    // -2.7 gives -2.
    if (value >= 0x1p63)
        return std::numeric_limits<std::int64_t>::max();
    return value <= -0x1p63 ? std::numeric_limits<std::int64_t>::min() : static_cast<std::int64_t>(value);
}

int GAObject::GetInteger() const
{
    const std::int64_t value = GetInteger64();
    // Values that do not fit in an int give the smallest int, even when they are too large:
    // 3'000'000'000 gives -2'147'483'648.
    return static_cast<int>(value) == value ? static_cast<int>(value) : std::numeric_limits<int>::min();
}

// Goes by value, so a real 2.0 counts as an integer and 2.5 does not. 1e30 does not either,
// because GetInteger64 limits it and the comparison fails. Throws for anything but a number.
bool GAObject::IsInteger() const
{
    return static_cast<double>(GetInteger64()) == GetReal();
}

GNameAtom GAObject::GetName() const
{
    const GAObject &inner = GANode::Inner(*this);
    if (inner.kind_ != Kind::Name)
        throw GAExWrongObjectType();
    return GNameAtom(static_cast<std::uint32_t>(inner.payload_));
}

// Used in the initializers of the typed handles, so a wrong type throws before such a handle
// exists.
static const GAObject &checked(const GAObject &object, GAType type)
{
    if (object.GetType() != type)
        throw GAExWrongObjectType();
    return object;
}

// ---- GAString

GAString::GAString(std::string bytes, bool hex) : GAObject(GANode::Handle(new GAStringNode(std::move(bytes), hex))) {}

GAString::GAString(const GAObject &object) : GAObject(checked(object, GAType::String)) {}

GAString GAString::FromText(std::string_view text)
{
    return GAString(EncodePDFText(text));
}

const std::string &GAString::GetBytes() const
{
    return GANode::Of<GAStringNode>(*this).bytes;
}

std::string GAString::GetText() const
{
    return DecodePDFText(GetBytes());
}

bool GAString::IsHex() const
{
    return GANode::Of<GAStringNode>(*this).hex;
}

void GAString::SetHex(bool hex)
{
    auto &node = GANode::Of<GAStringNode>(*this);
    // The old setting is the opposite of the new one once this test is passed, which is why undo
    // can use !hex.
    if (std::exchange(node.hex, hex) == hex)
        return;
    if (GAUndoList *list = node.NoteChange())
        list->Add(
            {[string = *this, hex]() mutable { string.SetHex(!hex); }, [string = *this, hex]() mutable { string.SetHex(hex); }});
}

// ---- GAArray

static GAArrayNode &arrayOf(const GAObject &array)
{
    return GANode::Of<GAArrayNode>(array);
}

// Looks at the value as stored, before Follow. A direct value gives no ID.
static std::optional<GAObjectID> referenceIn(const GAObject &stored)
{
    if (GANode::IsReference(stored))
        return GANode::IDOf(stored);
    return std::nullopt;
}

GAArray::GAArray() : GAObject(GANode::Handle(new GAArrayNode)) {}

GAArray::GAArray(const GAObject &object) : GAObject(checked(object, GAType::Array)) {}

GAArray GAArray::Of(std::initializer_list<GAObject> elements)
{
    GAArray array;
    for (const GAObject &element : elements)
        array.Append(element);
    return array;
}

int GAArray::GetCount() const
{
    return static_cast<int>(arrayOf(*this).elements.size());
}

GAObject GAArray::Get(int index) const
{
    // An index outside the array gives null and not an exception. The typed getters below do throw
    // then, because null is not of their type.
    const GAArrayNode &node = arrayOf(*this);
    return index >= 0 && index < GetCount() ? node.Follow(node.elements[index]) : GAObject();
}

std::optional<GAObjectID> GAArray::GetReference(int index) const
{
    return index >= 0 && index < GetCount() ? referenceIn(arrayOf(*this).elements[index]) : std::nullopt;
}

GADict GAArray::GetDict(int index) const
{
    return GADict(Get(index));
}

GAArray GAArray::GetArray(int index) const
{
    return GAArray(Get(index));
}

GAString GAArray::GetString(int index) const
{
    return GAString(Get(index));
}

void GAArray::Append(GAObject value)
{
    Insert(GetCount(), std::move(value));
}

void GAArray::Insert(int index, GAObject value)
{
    GAArrayNode &node = arrayOf(*this);
    // Admit comes before the padding, so if it throws, the array has not changed.
    const GAObject stored = node.Admit(std::move(value));
    index = std::max(index, 0);
    // Nulls fill a gap: with 2 elements, inserting at 4 first appends nulls at 2 and 3. Each of
    // them makes an undo record of its own, so undo takes away 4, 3 and 2 in turn.
    while (index > GetCount())
        Append({});
    node.elements.insert(node.elements.begin() + index, stored);
    if (GAUndoList *list = node.NoteChange())
        list->Add({[array = *this, index]() mutable { array.Remove(index); },
                   [array = *this, index, stored]() mutable { array.Insert(index, stored); }});
}

void GAArray::Put(int index, GAObject value)
{
    index = std::max(index, 0);
    // There is nothing to replace at or past the end, so undo must shorten the array again. Insert
    // records it that way.
    if (index >= GetCount())
        return Insert(index, std::move(value));
    GAArrayNode &node = arrayOf(*this);
    const GAObject stored = node.Admit(std::move(value));
    const GAObject old = std::exchange(node.elements[index], stored);
    // Leave is the counterpart of Admit for a value that drops out of the container. `old` stays
    // alive for the undo record.
    node.Leave(old);
    if (GAUndoList *list = node.NoteChange())
        list->Add({[array = *this, index, old]() mutable { array.Put(index, old); },
                   [array = *this, index, stored]() mutable { array.Put(index, stored); }});
}

void GAArray::Remove(int index)
{
    GAArrayNode &node = arrayOf(*this);
    // An index outside the array is ignored and leaves no undo record.
    if (index < 0 || index >= GetCount())
        return;
    const GAObject old = std::move(node.elements[index]);
    node.Leave(old);
    node.elements.erase(node.elements.begin() + index);
    if (GAUndoList *list = node.NoteChange())
        list->Add({[array = *this, index, old]() mutable { array.Insert(index, old); },
                   [array = *this, index]() mutable { array.Remove(index); }});
}

// Removes only the first match. An indirect value is also found through a stored reference with
// its ID. A direct one must be the very same node, so an equal string made elsewhere does not
// match.
bool GAArray::RemoveObject(const GAObject &value)
{
    const GAArrayNode &node = arrayOf(*this);
    const GAObjectID id = value.IsIndirect() ? value.GetID() : GAObjectID();
    for (int index = 0; index < GetCount(); ++index)
        if (const GAObject &stored = node.elements[index]; stored.IsSame(value) || referenceIn(stored) == id) {
            Remove(index);
            return true;
        }
    return false;
}

void GAArray::RemoveAll()
{
    // Going from the end moves no other elements, and undo then puts them back from the first to
    // the last.
    while (GetCount() > 0)
        Remove(GetCount() - 1);
}

// Stands for infinity in a stored rectangle. SetRect writes an infinite edge as this number, and
// GetRect turns anything that reaches it back into infinity with the same sign.
static constexpr double unboundedEdge = 1'000'000'000;

GRect GAArray::GetRect() const
{
    const auto edge = [this](int index) {
        const double value = GetNumber(index);
        return std::abs(value) < unboundedEdge ? value : std::copysign(std::numeric_limits<double>::infinity(), value);
    };
    const double x0 = edge(0);
    const double y0 = edge(1);
    const double x1 = edge(2);
    const double y1 = edge(3);
    // The stored corners may be any two opposite ones: [100 200 0 50] gives 0, 50, 100, 200.
    return {std::min(x0, x1), std::min(y0, y1), std::max(x0, x1), std::max(y0, y1)};
}

void GAArray::SetRect(const GRect &rect)
{
    RemoveAll();
    // The limit is needed because the constructor from double replaces infinity with 0, which
    // would collapse an unbounded rectangle.
    for (const double edge : {rect.x0, rect.y0, rect.x1, rect.y1})
        Append(std::clamp(edge, -unboundedEdge, unboundedEdge));
}

// ---- GADict

static GADictNode &dictOf(const GAObject &dict)
{
    return GANode::Of<GADictNode>(dict);
}

GADict::GADict() : GAObject(GANode::Handle(new GADictNode)) {}

GADict::GADict(std::initializer_list<std::pair<GNameAtom, GAObject>> entries) : GADict()
{
    // When a key occurs twice the later value wins, and a null value takes out an earlier one.
    for (const auto &[key, value] : entries)
        Put(key, value);
}

// A stream is accepted too and gives its own dictionary, not a copy, so changes made through this
// handle change the stream.
GADict::GADict(const GAObject &object)
    : GAObject(object.GetType() == GAType::Stream ? GANode::Of<GAStreamNode>(object).dict : checked(object, GAType::Dict))
{
}

int GADict::GetCount() const
{
    return static_cast<int>(dictOf(*this).entries.size());
}

bool GADict::HasKey(GNameAtom key) const
{
    // Tests the stored entry without following it, so a key whose reference leads to null still
    // counts as present.
    return dictOf(*this).Find(key) != nullptr;
}

GAObject GADict::Get(GNameAtom key) const
{
    GADictNode &node = dictOf(*this);
    const GADictNode::Entry *entry = node.Find(key);
    return entry ? node.Follow(entry->value) : GAObject();
}

std::optional<GAObjectID> GADict::GetReference(GNameAtom key) const
{
    const GADictNode::Entry *entry = dictOf(*this).Find(key);
    return entry ? referenceIn(entry->value) : std::nullopt;
}

GADict GADict::GetDict(GNameAtom key) const
{
    return GADict(Get(key));
}

GAArray GADict::GetArray(GNameAtom key) const
{
    return GAArray(Get(key));
}

GAString GADict::GetString(GNameAtom key) const
{
    return GAString(Get(key));
}

// The Find methods return nothing when the entry is missing or has another type, where GetDict and
// GetArray throw.
std::optional<GADict> GADict::FindDict(GNameAtom key) const
{
    const GAObject value = Get(key);
    return value.IsDict() || value.GetType() == GAType::Stream ? std::optional(GADict(value)) : std::nullopt;
}

std::optional<GAArray> GADict::FindArray(GNameAtom key) const
{
    const GAObject value = Get(key);
    return value.IsArray() ? std::optional(GAArray(value)) : std::nullopt;
}

std::optional<std::int64_t> GADict::FindInteger(GNameAtom key) const
{
    const GAObject value = Get(key);
    // A real number is accepted and loses its fraction, so 2.7 gives 2.
    return value.GetType() == GAType::Number ? std::optional(value.GetInteger64()) : std::nullopt;
}

void GADict::Put(GNameAtom key, GAObject value)
{
    GADictNode &node = dictOf(*this);
    GADictNode::Entry *entry = node.Find(key);
    // Copied before the change, since Set and Erase alter the entry that it comes from.
    const GAObject old = entry ? entry->value : GAObject();
    const GAObject stored = node.Admit(std::move(value));
    // A dictionary does not store null, so putting null removes the key. Undo uses this: for a key
    // that was new, `old` is null and putting it back removes the entry. Null for a missing key is
    // no change and leaves no record.
    if (!stored.IsNull())
        node.Set(key, stored);
    else if (entry)
        node.Erase(entry);
    else
        return;
    if (GAUndoList *list = node.NoteChange())
        list->Add({[dict = *this, key, old]() mutable { dict.Put(key, old); },
                   [dict = *this, key, stored]() mutable { dict.Put(key, stored); }});
}

bool GADict::Remove(GNameAtom key)
{
    const bool existed = HasKey(key);
    Put(key, {});
    return existed;
}

void GADict::RemoveAll()
{
    while (GetCount() > 0)
        Remove(dictOf(*this).entries.back().key);
}

bool GADictIterator::NextKey(GNameAtom &key)
{
    const auto &entries = dictOf(dict_).entries;
    // The entry that was given last has been removed.
    if (position_ > 0 && (position_ > entries.size() || entries[position_ - 1].key != last_))
        --position_;
    if (position_ >= entries.size())
        return false;
    last_ = key = entries[position_++].key;
    return true;
}

bool GADictIterator::Next(GNameAtom &key, GAObject &value)
{
    if (!NextKey(key))
        return false;
    const GADictNode &node = dictOf(dict_);
    // NextKey has already moved on, so the entry of this key is one back.
    value = node.Follow(node.entries[position_ - 1].value);
    return true;
}

// ---- GAStream

static GAStreamNode &streamOf(const GAObject &stream)
{
    return GANode::Of<GAStreamNode>(stream);
}

static GBytes encodeAll(GBytes data, std::span<const GAFilter> filters)
{
    if (filters.empty())
        return data;
    GSource source = NewMemoryInStream(std::move(data));
    // Each filter wraps the source before it, so with two filters the data pass through the first
    // and then the second. The final ReadAll draws the data through the whole chain.
    for (const GAFilter &filter : filters)
        source = filter.NewEncodeStream(std::move(source));
    return GBytes(source->ReadAll(std::numeric_limits<std::uint64_t>::max()));
}

// With `encoded` set, the bytes are stored as they are and the dictionary must already name their
// filters. Otherwise SetData encodes them and writes the filter entries.
GAStream::GAStream(const GADoc &document, GADict dictionary, GBytes data, std::span<const GAFilter> filters, bool encoded)
    : GAObject(document.AddIndirect(GANode::Handle(new GAStreamNode(std::move(dictionary)))))
{
    // Set even when SetData follows, because null would mean that the data lie in the file, and
    // undo would return to that state.
    streamOf(*this).data = std::make_shared<GAStreamData>(data);
    if (!encoded)
        SetData(std::move(data), filters);
}

GAStream::GAStream(const GAObject &object) : GAObject(checked(object, GAType::Stream)) {}

GADict GAStream::GetDict() const
{
    return streamOf(*this).dict;
}

GBytes GAStream::GetStoredData() const
{
    return streamOf(*this).GetData()->bytes;
}

static constexpr GError kURLSpecification{1000117};
static constexpr GError kEmbeddedFileSpecification{1000118};

// A document could name any file of the machine that works with it, so no such file is opened.
[[noreturn]] static void refuseOtherFile(const GAObject &specification)
{
    static const GNameAtom fileSystem("FS");
    static const GNameAtom url("URL");
    if (specification.IsDict() && GADict(specification).HasKey(kNameEF))
        throw GASimpleException(kEmbeddedFileSpecification);
    if (specification.IsDict() && GADict(specification).Get(fileSystem) == url)
        throw GASimpleException(kURLSpecification);
    const GAObject name = specification.IsDict() ? GADict(specification).Get(kNameF) : specification;
    // Must still exist when the exception is thrown, as it supplies the file name. The name is
    // empty if the specification has no string for it.
    const GExceptionContext context(name.GetType() == GAType::String ? GAString(name).GetText() : std::string());
    throw GAExLowLevel(GError::CannotOpenDocument);
}

GSource GAStream::GetDecodedStream(bool decode) const
{
    // Only a stream without bytes of its own is refused. If it has some, they are used even when
    // the dictionary names another file.
    if (GetStoredData().Size() == 0 && HasExternalData(GetDict()))
        refuseOtherFile(GetDict().Get(kNameF));
    GSource source = NewMemoryInStream(GetStoredData());
    // Without `decode` the caller gets the stored bytes, still encoded.
    if (decode)
        for (const GAFilter &filter : GetFilters())
            source = filter.NewDecodeStream(std::move(source));
    return source;
}

std::string GAStream::GetData(std::uint64_t limit) const
{
    // The limit applies to the decoded bytes, as it is the end of the filter chain that is read.
    return GetDecodedStream()->ReadAll(limit);
}

// Data that are null still lie in the file.
static void replaceData(const GAStream &stream, const std::shared_ptr<GAStreamData> &data)
{
    // The old data are shared with the undo record and not copied, so they stay in memory as long
    // as that record does.
    const std::shared_ptr<GAStreamData> old = std::exchange(streamOf(stream).data, data);
    if (GAUndoList *list = streamOf(stream).NoteChange())
        list->Add({[stream, old] { replaceData(stream, old); }, [stream, data] { replaceData(stream, data); }});
}

void GAStream::SetData(GBytes data, std::span<const GAFilter> filters)
{
    // Encoding finishes before the stream is touched, so a filter that throws leaves it as it was.
    // The data, the removed keys and the filter entries are separate undo records, so they need to
    // be in one group to be undone together.
    replaceData(*this, std::make_shared<GAStreamData>(encodeAll(std::move(data), filters)));
    // The stream now has data of its own, so it must not name another file for them.
    if (HasExternalData(GetDict()))
        for (const GNameAtom key : {kNameF, kNameFFilter, kNameFDecodeParms})
            GetDict().Remove(key);
    // The filter entries must match the new bytes, or GetDecodedStream would decode them with the
    // old filters.
    WriteFilters(GetDict(), filters);
}

std::vector<GAFilter> GAStream::GetFilters() const
{
    // Read from the dictionary on each call, so a change to its filter entries takes effect at the
    // next decoding.
    return ReadFilters(GetDict());
}
