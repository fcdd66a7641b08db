/*
 * Swaps a group of a dictionary's entries for alternative values and back. Install moves the
 * owner's entries into a store inside the owner and sets the group's flag there, and Restore
 * returns them. Groups with different flags can share one store.
 */
#include "pdf/document/view_mode.h"

#include "pdf/objects/containers.h"
#include "pdf/objects/document.h"

static GNameAtom getStoreKey()
{
    static const GNameAtom key("WUXL:ViewModeSupport");
    return key;
}

static void moveEntry(GADict from, GADict to, GNameAtom key)
{
    const GAObject value = from.Get(key);
    from.Remove(key);
    to.Put(key, value);
}

GOViewMode::GOViewMode(GADict owner, GNameAtom flag, std::vector<GNameAtom> keys)
    : owner_(std::move(owner)), flag_(flag), keys_(std::move(keys))
{
}

std::optional<GADict> GOViewMode::FindStore() const
{
    return owner_.FindDict(getStoreKey());
}

bool GOViewMode::IsActive() const
{
    const auto store = FindStore();
    return store && store->HasKey(flag_);
}

GADict GOViewMode::GetOwnEntries() const
{
    return IsActive() ? *FindStore() : owner_;
}

void GOViewMode::Install(const std::vector<GAObject> &values)
{
    const GAViewChange viewChange(owner_.GetDocument());
    if (!IsActive()) {
        GADict store = GetOrCreateDict(owner_, getStoreKey(), GAPlacement::Indirect);
        for (const GNameAtom key : keys_)
            moveEntry(owner_, store, key);
        // The flag marks the entries as saved. A second Install finds it and skips the moves,
        // which would otherwise save the first alternative over the owner's own entries.
        store.Put(flag_, true);
    }
    for (std::size_t i = 0; i < keys_.size(); ++i)
        owner_.Put(keys_[i], values.at(i));
}

bool GOViewMode::Restore()
{
    auto store = FindStore();
    if (!store)
        return false;
    const GAViewChange viewChange(owner_.GetDocument());
    const bool wasActive = store->Remove(flag_);
    if (wasActive)
        for (const GNameAtom key : keys_)
            moveEntry(*store, owner_, key);
    // Another group may still keep entries in the store, so it goes once none of these flags is
    // left.
    if (!store->HasKey(kNameUsingAltContents) && !store->HasKey(kNameUsingAltCropBox) && !store->HasKey(kNameUsingAltFlags))
        owner_.Remove(getStoreKey());
    return wasActive;
}
