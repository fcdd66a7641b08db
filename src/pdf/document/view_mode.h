#pragma once

#include "pdf/objects/value.h"

// Pages and annotations can be shown with alternative entries. Their own entries then rest in a private dictionary, where a
// flag tells for each group of entries that the alternative is in use. All of this is a GAViewChange.
class GOViewMode
{
public:
    // `flag` names the group, and `keys` are its entries in the owner.
    GOViewMode(GADict owner, GNameAtom flag, std::vector<GNameAtom> keys);

    bool IsActive() const;

    // Returns the dictionary that holds the owner's own entries, which is the owner unless the alternative is in use.
    GADict GetOwnEntries() const;

    // Installs alternative values, one for each key. The own ones are saved the first time.
    void Install(const std::vector<GAObject> &values);

    // Puts the own entries back. Returns false when no alternative was in use.
    bool Restore();

private:
    std::optional<GADict> FindStore() const;

    GADict owner_;
    GNameAtom flag_;
    std::vector<GNameAtom> keys_;
};
