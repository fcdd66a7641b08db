#pragma once

#include "pdf/objects/document.h"

#include <memory>
#include <unordered_set>

// What to do with one entry of a dictionary or one element of an array that is being copied. Shallow: a direct value is
// copied, an indirect one of the same document is shared. Skip: the entry is left out, an element becomes null.
enum class GACopy { Deep, Shallow, Skip, Replace };

// Copies values into a document, with everything they refer to, and remembers every copy: what two values share is shared
// by their copies, and loops stay loops. Stream data are never read; the copies hold the same bytes. After an exception
// the copies made so far may lack entries.
class GACloneStrategy
{
public:
    explicit GACloneStrategy(const GADoc &target);
    virtual ~GACloneStrategy();

    // Copies a value. The copy of an indirect object is indirect. Within Replace, what the value holds is copied later.
    GAObject Clone(const GAObject &source);

    // Copies a value as the entry of a dictionary that is being copied: Decide is asked first.
    GAObject CloneEntry(GNameAtom key, const GAObject &source);

    // Uses an indirect object that the target has already when it is equal to an indirect source, and else copies the value. It
    // compares with all loaded objects, so it is made for single values. A save can merge all equal objects at once.
    GAObject CloneUnlessPresent(const GAObject &source);

    // Turns references to `source` into references to `copy`, or into null when the copy is null.
    void RecordCopy(const GAObject &source, const GAObject &copy);

    std::optional<GAObject> FindCopy(const GAObject &source) const;

    // Finds the copies of those elements that are indirect, without loading any element.
    std::vector<GAObject> FindCopiesOfElements(const GAArray &source) const;

protected:
    // Asked for values that have no copy yet; key is empty for array elements.
    virtual GACopy Decide(GNameAtom key, const GAObject &value);
    virtual GAObject Replace(GNameAtom key, const GAObject &value);

private:
    GAObject CopyLater(const GAObject &source);
    GAObject CopyInside(const GAObject &container, GNameAtom key, const GAObject &stored);
    GAObject CopyEntry(GNameAtom key, const GAObject &value);
    void FillWaiting();
    void Fill(const GAObject &source, const GAObject &copy);

    struct Imp;
    std::unique_ptr<Imp> imp_;
};

class GAShallowCloneStrategy : public GACloneStrategy
{
public:
    using GACloneStrategy::GACloneStrategy;

protected:
    GACopy Decide(GNameAtom, const GAObject &) override { return GACopy::Shallow; }
};

// Copies the entries with certain keys whole, and all others like GAShallowCloneStrategy.
class GACloneKeepStrategy : public GACloneStrategy
{
public:
    using GACloneStrategy::GACloneStrategy;
    void Keep(GNameAtom key) { keptKeys_.insert(key); }

protected:
    GACopy Decide(GNameAtom key, const GAObject &) override { return keptKeys_.contains(key) ? GACopy::Deep : GACopy::Shallow; }

private:
    std::unordered_set<GNameAtom> keptKeys_;
};

// Returns an indirect object of the document that is equal to the value and not the value itself, or null. Only loaded objects
// count.
GAObject FindEqualObject(const GAObject &value, const GADoc &document);

// Returns a value that can be stored in the document: an indirect object of its own as it is, a direct value with its direct
// parts copied, and anything of another document copied whole.
GAObject CopyToDocument(const GAObject &value, const GADoc &document);

// Replaces all entries of the target by copies of the source's. Nothing happens when both are the same dictionary.
void CopyEntries(const GADict &source, GADict target, GACloneStrategy &strategy);
