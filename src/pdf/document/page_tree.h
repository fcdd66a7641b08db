#pragma once

#include "pdf/objects/document.h"

#include <unordered_map>
#include <unordered_set>

inline constexpr GNameAtom inheritablePageKeys[] = {kNameResources, kNameMediaBox, kNameCropBox, kNameRotate};

// The pages of a document as a list, and the shape of the tree that holds them. It is read when first asked; every change
// keeps list and tree in step. No readable tree, one that lacks pages and one that enters a node twice: 1119002.
class GOPageTree
{
public:
    explicit GOPageTree(GADoc document) : document_(std::move(document)) {}

    int GetCount();
    GADict GetPage(int index);                       // 1119000
    int GetIndex(const GAObject &page);              // -1: not in the tree
    GAObject GetInherited(int index, GNameAtom key); // the page's own value, else that of the nearest node above

    // A node holds at most ten kids; the eleventh makes it give its last five to a new node right behind it.
    void Insert(int index, GADict page);
    void Remove(int index);
    void PushDownAttributes(); // every page holds itself what it has inherited

private:
    struct Node // as read; -1: nothing above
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
    bool ReadOnce(); // false: something was missing
    bool Walk(const GADict &node, int outer, int depth);
    void PrepareForChange();
    void InsertInto(GADict node, int first, GADict page, int target);
    std::optional<GADict> Split(GADict node);
    bool RemoveFrom(GADict node, const GADict &page);

    GADoc document_;
    bool isRead_ = false, isPrepared_ = false;
    std::vector<Node> nodes_;
    std::vector<Leaf> leaves_;
    std::unordered_set<std::uint32_t> entered_;
    std::unordered_map<std::uint32_t, int> indexes_; // by object number; empty until somebody asks
};
