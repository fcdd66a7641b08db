#pragma once

// Lets a document show its pages in another order, hide some, or show pages that its tree does not have.
// Whoever installs a mapper keeps it up to date when pages are inserted or deleted.
class GOPageIndexMapper
{
public:
    virtual ~GOPageIndexMapper() = default;

    // Returns a negative number when the tree has no page for this index.
    virtual int ToTreeIndex(int visibleIndex) const = 0;

    // Returns a negative number when the page is hidden.
    virtual int ToVisibleIndex(int treeIndex) const = 0;
};
