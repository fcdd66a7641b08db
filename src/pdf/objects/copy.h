#pragma once

#include "pdf/objects/document.h"

#include <memory>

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

    GAObject Clone(const GAObject &source);                        // an indirect one gives an indirect one
    void RecordCopy(const GAObject &source, const GAObject &copy); // references to source become references to copy, or null
    std::optional<GAObject> FindCopy(const GAObject &source) const;

protected:
    // Asked for values that have no copy yet; key is empty for array elements.
    virtual GACopy Decide(GNameAtom, const GAObject &) { return GACopy::Deep; }
    virtual GAObject Replace(GNameAtom, const GAObject &) { return {}; }

private:
    GAObject CopyLater(const GAObject &source);
    GAObject CopyInside(const GAObject &container, GNameAtom key, const GAObject &stored);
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
