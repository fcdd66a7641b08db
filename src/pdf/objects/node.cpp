#include "pdf/objects/node.h"

#include "pdf/objects/document_core.h"
#include "pdf/objects/hash.h"

GADocCore &GADocLink::NeedCore() const
{
    if (GADocCore *core = GetCore())
        return *core;
    throw GAExLowLevel(GError::NoDocument);
}

GAObject GANode::Handle(GANode *node)
{
    GAObject object;
    ++node->uses;
    object.payload_ = reinterpret_cast<std::uint64_t>(node);
    object.kind_ = GAObject::Kind::Node;
    return object;
}

GAObject GANode::Reference(GAObjectID id)
{
    GAObject object;
    object.payload_ = static_cast<std::uint64_t>(id.generation) << 32 | id.number;
    object.kind_ = GAObject::Kind::Reference;
    return object;
}

GAObject GANode::Missing()
{
    GAObject object;
    object.kind_ = GAObject::Kind::Missing;
    return object;
}

GAObjectID GANode::IDOf(const GAObject &reference)
{
    return {static_cast<std::uint32_t>(reference.payload_), static_cast<std::uint16_t>(reference.payload_ >> 32)};
}

const GAObject &GANode::Inner(const GAObject &object)
{
    if (const GANode *node = Of(object); node && node->type < GAType::String)
        return static_cast<const GAScalarNode *>(node)->value;
    return object;
}

GAUndoList *GANode::NoteChange()
{
    GADocCore *core = link.GetCore();
    if (!core)
        return nullptr;
    GANode *outermost = this;
    while (outermost->parent)
        outermost = outermost->parent;
    outermost->changed = true;
    if (outermost->IsIndirect() || outermost == Of(core->trailer))
        core->isModified = true;
    return core->undo.IsRecording() ? &core->undo : nullptr;
}

static bool isContainer(const GANode *node)
{
    return node && (node->type == GAType::Array || node->type == GAType::Dict);
}

GAObject GAContainerNode::Follow(const GAObject &stored) const
{
    return IsReference(stored) ? link.NeedCore().Resolve(IDOf(stored)) : stored;
}

bool GAContainerNode::IsInside(const GANode *node) const
{
    for (const GANode *outer = this; outer; outer = outer->parent)
        if (outer == node)
            return true;
    return false;
}

GAObject GAContainerNode::Admit(GAObject value)
{
    GANode *node = Of(value);
    if (!node)
        return value;
    if (node->IsIndirect()) {
        if (!link.GetCell())
            JoinDocument(node->link);
        if (link != node->link)
            throw GAExLowLevel(GError::NoDocument);
        return Reference(node->id);
    }
    if (!isContainer(node)) {
        JoinChild(value, link);
        return value;
    }
    if (node->parent || IsInside(node))
        throw GAExLowLevel(GError::AlreadyContained);
    if (link.GetCell())
        static_cast<GAContainerNode *>(node)->JoinDocument(link);
    else if (node->link.GetCell())
        JoinDocument(node->link);
    node->parent = this;
    return value;
}

void GAContainerNode::Leave(const GAObject &stored)
{
    if (GANode *node = Of(stored); isContainer(node) && node->parent == this)
        node->parent = nullptr;
}

void GAContainerNode::JoinChild(const GAObject &stored, const GADocLink &document)
{
    // A string may lie in several containers, and stays with the first document that holds it.
    if (GANode *node = Of(stored); isContainer(node))
        static_cast<GAContainerNode *>(node)->JoinDocument(document);
    else if (node && !node->link.GetCell())
        node->link = document;
}

// True when the values inside have to be told as well.
static bool joins(GANode &node, const GADocLink &document)
{
    if (node.link == document)
        return false;
    // The value belongs to another document, and so do the objects that it refers to.
    if (node.link.GetCell())
        throw GAExLowLevel(GError::NoDocument);
    node.link = document;
    return true;
}

GAArrayNode::~GAArrayNode()
{
    for (const GAObject &element : elements)
        Leave(element);
}

void GAArrayNode::JoinDocument(const GADocLink &document)
{
    if (joins(*this, document))
        for (const GAObject &element : elements)
            JoinChild(element, document);
}

GADictNode::~GADictNode()
{
    for (const Entry &entry : entries)
        Leave(entry.value);
}

void GADictNode::JoinDocument(const GADocLink &document)
{
    if (joins(*this, document))
        for (const Entry &entry : entries)
            JoinChild(entry.value, document);
}

GADictNode::Entry *GADictNode::Find(GNameAtom key)
{
    if (entries.size() < indexedFrom) {
        for (Entry &entry : entries)
            if (entry.key == key)
                return &entry;
        return nullptr;
    }
    if (index_.empty())
        for (std::uint32_t i = 0; i < entries.size(); ++i)
            index_.emplace(entries[i].key, i);
    const auto found = index_.find(key);
    return found != index_.end() ? &entries[found->second] : nullptr;
}

void GADictNode::Set(GNameAtom key, GAObject stored)
{
    if (Entry *entry = Find(key)) {
        Leave(entry->value);
        entry->value = std::move(stored);
        return;
    }
    if (!index_.empty())
        index_.emplace(key, static_cast<std::uint32_t>(entries.size()));
    entries.push_back({key, std::move(stored)});
}

void GADictNode::Erase(Entry *entry)
{
    Leave(entry->value);
    entries.erase(entries.begin() + (entry - entries.data()));
    index_.clear();
}

void GADictNode::EraseNulls()
{
    std::erase_if(entries, [](const Entry &entry) { return entry.value.IsNull(); });
    index_.clear();
}

std::uint64_t GAStreamData::GetHash()
{
    if (!hash_)
        hash_ = HashBytes(bytes.View());
    return *hash_;
}

GAStreamNode::GAStreamNode(GADict dict) : GANode(GAType::Stream), dict(std::move(dict))
{
    Of(this->dict)->parent = this;
}

GAStreamNode::~GAStreamNode()
{
    Of(dict)->parent = nullptr;
}

const std::shared_ptr<GAStreamData> &GAStreamNode::GetData()
{
    if (!data)
        data = std::make_shared<GAStreamData>(link.NeedCore().ReadStreamData(*this));
    return data;
}
