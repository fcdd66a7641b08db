#pragma once

// What lies behind the values of value.h. Only the sources of this folder include it.

#include "pdf/objects/value.h"

#include <memory>
#include <unordered_map>

class GADocCore;
class GAUndoList;

// Emptied when the document goes; everything that came from the document holds it.
struct GADocCell
{
    GADocCore *core;
    std::uint32_t uses = 0;
};

class GADocLink
{
public:
    GADocLink() = default;
    explicit GADocLink(GADocCell *cell) : cell_(cell) { Hold(); }
    GADocLink(const GADocLink &other) : cell_(other.cell_) { Hold(); }
    GADocLink &operator=(GADocLink other)
    {
        std::swap(cell_, other.cell_);
        return *this;
    }
    ~GADocLink()
    {
        if (cell_ && --cell_->uses == 0)
            delete cell_;
    }

    GADocCore *GetCore() const { return cell_ ? cell_->core : nullptr; }

    // Throws NoDocument when there is no document or it is closed.
    GADocCore &NeedCore() const;

    GADocCell *GetCell() const { return cell_; }
    bool operator==(const GADocLink &) const = default;

private:
    void Hold() const
    {
        if (cell_)
            ++cell_->uses;
    }
    GADocCell *cell_ = nullptr;
};

// The reference-counted body of a value. Its static functions give access to the representation of GAObject.
class GANode
{
public:
    explicit GANode(GAType type) : type(type) {}
    virtual ~GANode() = default;
    GANode(const GANode &) = delete;
    GANode &operator=(const GANode &) = delete;

    static GAObject Handle(GANode *node);
    static GANode *Of(const GAObject &object)
    {
        return object.kind_ == GAObject::Kind::Node ? reinterpret_cast<GANode *>(object.payload_) : nullptr;
    }
    template<class Node>
    static Node &Of(const GAObject &object)
    {
        return *static_cast<Node *>(Of(object));
    }

    // Only containers and object tables hold these two values: a reference, and the mark of an object that was not found.
    static GAObject Reference(GAObjectID id);
    static GAObject Missing();
    static bool IsReference(const GAObject &object) { return object.kind_ == GAObject::Kind::Reference; }
    static bool IsMissing(const GAObject &object) { return object.kind_ == GAObject::Kind::Missing; }
    static GAObjectID IDOf(const GAObject &reference);

    // Numbers and the like inside an indirect object of their own are seen as themselves.
    static const GAObject &Inner(const GAObject &object);

    bool IsIndirect() const { return id.number != 0; }

    // Marks the indirect object around this value as changed. Returns the list that wants a record of the change, if any.
    GAUndoList *NoteChange();

    const GAType type;
    std::uint32_t uses = 0;

    // The number is 0 for a direct object.
    GAObjectID id;

    // The object lay in an object stream.
    bool packed = false;

    // The object differs from what the document's file holds.
    bool changed = false;

    // The container of a direct array or dictionary.
    GANode *parent = nullptr;

    GADocLink link;
};

// An indirect null, boolean, number or name.
struct GAScalarNode : GANode
{
    explicit GAScalarNode(GAObject value) : GANode(value.GetType()), value(std::move(value)) {}
    GAObject value;
};

struct GAStringNode : GANode
{
    GAStringNode(std::string bytes, bool hex) : GANode(GAType::String), bytes(std::move(bytes)), hex(hex) {}
    std::string bytes;
    bool hex;
};

// What arrays and dictionaries do alike with the values inside.
struct GAContainerNode : GANode
{
    using GANode::GANode;
    GAObject Follow(const GAObject &stored) const;

    // Returns what is stored for a value: the value itself, now owned by this container, or a reference.
    GAObject Admit(GAObject value);

    // Gives up the ownership of a stored value.
    void Leave(const GAObject &stored);

    virtual void JoinDocument(const GADocLink &document) = 0;

protected:
    static void JoinChild(const GAObject &stored, const GADocLink &document);

private:
    bool IsInside(const GANode *node) const;
};

struct GAArrayNode : GAContainerNode
{
    GAArrayNode() : GAContainerNode(GAType::Array) {}
    ~GAArrayNode() override;
    void JoinDocument(const GADocLink &document) override;
    std::vector<GAObject> elements;
};

struct GADictNode : GAContainerNode
{
    struct Entry
    {
        GNameAtom key;
        GAObject value;
    };

    GADictNode() : GAContainerNode(GAType::Dict) {}
    ~GADictNode() override;
    void JoinDocument(const GADocLink &document) override;

    Entry *Find(GNameAtom key);

    // Replaces an entry or appends one.
    void Set(GNameAtom key, GAObject stored);

    void Erase(Entry *entry);

    // A null stands for no entry.
    void EraseNulls();

    std::vector<Entry> entries;

private:
    static constexpr std::size_t indexedFrom = 16;

    // Built when a large dictionary is searched, and dropped at each removal.
    std::unordered_map<GNameAtom, std::uint32_t> index_;
};

// The bytes of a stream, with their hash once somebody has asked for it. Copies in other documents share them.
struct GAStreamData
{
    explicit GAStreamData(GBytes bytes) : bytes(std::move(bytes)) {}
    std::uint64_t GetHash();
    const GBytes bytes;

    // For PackStream.
    std::optional<GBytes> packed;
    bool wasPacked = false;

private:
    std::optional<std::uint64_t> hash_;
};

struct GAStreamNode : GANode
{
    explicit GAStreamNode(GADict dict);
    ~GAStreamNode() override;

    // Reads and decrypts the data when they still lie in the file.
    const std::shared_ptr<GAStreamData> &GetData();

    GADict dict;
    std::shared_ptr<GAStreamData> data;

    // The offset of the data in the file.
    std::uint64_t start = 0;
};
