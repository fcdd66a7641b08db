/*
 * Keeps copies of flow objects cheap while each copy can still be edited on its own. Attribute
 * lists given to shareAttributes() go through one pool for the process, where equal lists share
 * memory and are never written again. A copy borrows its field list until ownFields() replaces it,
 * so code that writes to fields has to get them there.
 */
#include "corekit/flow/flow_data.h"

#include <QHash>

#include <algorithm>
#include <mutex>
#include <unordered_map>

namespace ZECore {

namespace {

class AttributePool
{
public:
    SharedAttributes share(Attributes &&attributes)
    {
        const size_t hash = hashOf(attributes);
        // Search and insertion happen under one lock, so two threads with equal lists cannot both
        // add theirs.
        std::lock_guard lock(m_mutex);
        const auto [first, last] = m_lists.equal_range(hash);
        for (auto it = first; it != last; ++it) {
            // Equal hashes do not prove equal lists, hence the full comparison, in which order
            // counts.
            if (SharedAttributes known = it->second.lock(); known && *known == attributes)
                return known;
        }
        if (m_lists.size() >= m_limit)
            forgetUnused();
        const auto added = std::make_shared<const Attributes>(std::move(attributes));
        m_lists.emplace(hash, added);
        return added;
    }

private:
    // Expired lists are removed when the pool has grown to this size, and then whenever it has doubled.
    static constexpr size_t firstLimit = 1024;

    static size_t hashOf(const Attributes &attributes)
    {
        size_t hash = attributes.size();
        for (const auto &[name, value] : attributes)
            hash = qHashMulti(hash, name, value);
        return hash;
    }

    void forgetUnused()
    {
        std::erase_if(m_lists, [](const auto &entry) { return entry.second.expired(); });
        // With 900 lists still in use the next sweep comes at 1800 entries, with 300 at 1024.
        m_limit = std::max(firstLimit, m_lists.size() * 2);
    }

    std::mutex m_mutex;
    std::unordered_multimap<size_t, std::weak_ptr<const Attributes>> m_lists;
    size_t m_limit = firstLimit;
};

} // namespace

const QString *findAttribute(const Attributes &attributes, const QString &name)
{
    const auto it = std::ranges::find(attributes, name, &Attributes::value_type::first);
    return it == attributes.end() ? nullptr : &it->second;
}

void setAttribute(Attributes &attributes, const QString &name, const QString &value)
{
    const auto it = std::ranges::find(attributes, name, &Attributes::value_type::first);
    if (it == attributes.end())
        attributes.emplace_back(name, value);
    else
        it->second = value;
}

SharedAttributes shareAttributes(Attributes attributes)
{
    static AttributePool *pool = new AttributePool; // Flows may outlive every static object.
    return pool->share(std::move(attributes));
}

const FieldData *ObjectData::find(const QString &name) const
{
    for (const auto &field : *fields) {
        if (field->name == name)
            return field.get();
    }
    return nullptr;
}

FieldList &ObjectData::ownFields()
{
    if (borrowsFields) {
        auto own = std::make_shared<FieldList>();
        own->reserve(fields->size());
        // The FieldData objects are cloned too, since a new list of the old pointers would still
        // write into the frozen object. Pointers from an earlier find() stay with the old fields.
        for (const auto &field : *fields)
            own->push_back(std::make_shared<FieldData>(*field));
        fields = std::move(own);
        borrowsFields = false;
    }
    return *fields;
}

std::shared_ptr<ObjectData> ObjectData::copy() const
{
    // The result starts unfrozen and outside a flow, whatever this object was.
    auto result = std::make_shared<ObjectData>();
    result->properties = properties;
    result->fields = fields;
    result->borrowsFields = true;
    if (!frozen && !borrowsFields)
        result->ownFields(); // Handles may still write to the fields of this object.
    return result;
}

} // namespace ZECore
