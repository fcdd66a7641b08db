#pragma once

#include "pdf/objects/document.h"

#include <unordered_map>
#include <unordered_set>

// The pages of a document as a list, and the shape of the tree that holds them. It is read when first asked; every change
// keeps list and tree in step. A tree that is unreadable, lacks pages, enters a node twice or repeats pages
// beyond GLimits throws PageCountUnknown.
class GOPageTree
{
public:
    explicit GOPageTree(GADoc document) : document_(std::move(document)) {}

    int GetCount();

    // Throws PageNotFound for an index outside the document.
    GADict GetPage(int index);

    // Returns -1 when the page is not in the tree.
    int GetIndex(const GAObject &page);

    // Returns the page's own value, or else that of the nearest ancestor.
    GAObject GetInherited(int index, GNameAtom key);

    // Returns the nodes from which a page may inherit, the nearest first.
    std::vector<GADict> GetAncestors(int index);

    // A node holds at most ten kids; the eleventh makes it give its last five to a new node right behind it.
    void Insert(int index, GADict page);
    void Remove(int index);

    // Gives every page its own copy of what it inherits.
    void PushDownAttributes();

private:
    // A node as it was read. `outer` is the index of its parent, or -1 for the root.
    struct Node
    {
        GADict dict;
        int outer;
    };
    struct Leaf
    {
        GADict page;
        int node;
    };

    int GetSize() const { return static_cast<int>(leaves_.size()); }
    void Read();

    // Returns false when a part of the tree was missing.
    bool ReadOnce();

    bool Walk(const GADict &node, int outer, int depth);
    void PrepareForChange();
    void InsertInto(GADict node, int first, GADict page, int target);
    std::optional<GADict> Split(GADict node);
    bool RemoveFrom(GADict node, const GADict &page);

    GADoc document_;
    bool isRead_ = false;
    bool isPrepared_ = false;
    std::vector<Node> nodes_;
    std::vector<Leaf> leaves_;
    std::unordered_set<std::uint32_t> entered_;

    // The page indexes by object number, built on demand.
    std::unordered_map<std::uint32_t, int> indexes_;
};
