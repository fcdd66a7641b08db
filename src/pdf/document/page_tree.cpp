/*
 * Flattens the page tree into a list of pages in reading order, with the nodes above them, and
 * answers lookups by index from that list. The tree is read on first use, and repaired if it
 * proves incomplete. The first change moves inherited attributes into the pages and recomputes the
 * counts, because pages may then end up below other nodes. From there on, insertion and removal
 * edit the tree by descending along its counts and apply the same change to the list, so the two
 * must stay in step.
 */
#include "pdf/document/page_tree.h"

#include "pdf/document/errors.h"
#include "pdf/objects/copy.h"

#include <algorithm>

// Kids alone is enough, so a page dictionary that has Kids is treated as a node.
static bool isNode(const GAObject &kid)
{
    return kid.IsDict() && (GADict(kid).HasKey(kNameKids) || GADict(kid).Get(kNameType) == kNamePages);
}

// ---- Reading

void GOPageTree::Read()
{
    if (isRead_)
        return;
    const bool isComplete = ReadOnce() || (document_.Repair() && ReadOnce());
    // A tree that lacks pages is refused, or they would be lost without notice.
    const bool lacksPages = !isComplete || leaves_.empty();
    const auto count = nodes_.empty() ? std::nullopt : nodes_[0].dict.FindInteger(kNameCount);
    // An incomplete tree passes if its root states no more pages than were found: with two pages
    // and a null kid, a Count of 2 is accepted and 3 is refused. A missing Count compares as not
    // greater, so it needs its own test.
    if (nodes_.empty() || (lacksPages && count > GetSize()) || (!isComplete && !count))
        throw GOSimpleException(GError::PageCountUnknown);
    // Set only on success; after a throw, the next call reads again.
    isRead_ = true;
}

bool GOPageTree::ReadOnce()
{
    // A second pass after a repair must not meet the object numbers of the first, or it would take
    // them for loops.
    nodes_.clear();
    leaves_.clear();
    entered_.clear();
    const GAObject root = document_.GetRoot().Get(kNamePages);
    return isNode(root) && Walk(GADict(root), -1, 0);
}

// Adds a node before its descendants, so the root is at 0 and an outer node has a lower index than
// those inside it; PrepareForChange relies on that. Returns false if something below is missing.
bool GOPageTree::Walk(const GADict &node, int outer, int depth)
{
    // A node met twice means a loop or a shared branch. Direct nodes have no number to remember,
    // so the depth limits them.
    if (depth > GLimits::Get().nesting || (node.IsIndirect() && !entered_.insert(node.GetObjectNumber()).second))
        throw GOSimpleException(GError::PageCountUnknown);
    const int self = static_cast<int>(nodes_.size());
    nodes_.push_back({node, outer});
    // The same page may be listed repeatedly, so the number of objects alone is no bound; some
    // repeats are allowed on top.
    const std::size_t mostPages = std::size_t(document_.GetMaxObjectNumber()) + GLimits::Get().repeatedPages;
    const auto kids = node.FindArray(kNameKids);
    // Two nodes may not share one list of kids either. An empty list adds no pages and may be
    // shared.
    if (kids && kids->IsIndirect() && kids->GetCount() > 0 && !entered_.insert(kids->GetObjectNumber()).second)
        throw GOSimpleException(GError::PageCountUnknown);
    bool complete = kids.has_value();
    for (int i = 0; kids && i < kids->GetCount(); ++i) {
        const GAObject kid = kids->Get(i);
        if (leaves_.size() > mostPages)
            throw GOSimpleException(GError::PageCountUnknown);
        // The operator doesn't short-circuit, so the walk still collects the pages after a damaged
        // branch.
        if (isNode(kid))
            complete &= Walk(GADict(kid), self, depth + 1);
        else if (kid.IsDict())
            leaves_.push_back({GADict(kid), self});
        else
            complete = false;
    }
    return complete;
}

int GOPageTree::GetCount()
{
    Read();
    return GetSize();
}

GADict GOPageTree::GetPage(int index)
{
    if (index < 0 || index >= GetCount())
        throw GOSimpleException(GError::PageNotFound);
    return leaves_[index].page;
}

int GOPageTree::GetIndex(const GAObject &page)
{
    if (!page.IsIndirect())
        return -1;
    // Runs backwards so that a page listed more than once ends up with its lowest index.
    if (indexes_.empty())
        for (int i = GetCount() - 1; i >= 0; --i)
            if (leaves_[i].page.IsIndirect())
                indexes_[leaves_[i].page.GetObjectNumber()] = i;
    const auto found = indexes_.find(page.GetObjectNumber());
    return found != indexes_.end() ? found->second : -1;
}

GAObject GOPageTree::GetInherited(int index, GNameAtom key)
{
    // GetPage also reads the tree and checks the index, which makes the access to leaves_ below
    // valid.
    GAObject value = GetPage(index).Get(key);
    for (int node = leaves_[index].node; value.IsNull() && node >= 0; node = nodes_[node].outer)
        value = nodes_[node].dict.Get(key);
    return value;
}

// Returns the nearest node first. After the first change, this is just the root.
std::vector<GADict> GOPageTree::GetAncestors(int index)
{
    GetPage(index);
    std::vector<GADict> ancestors;
    for (int node = leaves_[index].node; node >= 0; node = nodes_[node].outer)
        ancestors.push_back(nodes_[node].dict);
    return ancestors;
}

// ---- Changing

void GOPageTree::PushDownAttributes()
{
    // Must be done for the whole list before the nodes lose their entries, since pages further on
    // still inherit from them.
    for (int i = 0; i < GetCount(); ++i)
        for (const GNameAtom key : inheritablePageKeys)
            if (leaves_[i].page.Get(key).IsNull())
                leaves_[i].page.Put(key, CopyToDocument(GetInherited(i, key), document_));
    for (Node &node : nodes_)
        for (const GNameAtom key : inheritablePageKeys)
            node.dict.Remove(key);
}

// Pages may now move between nodes, and the counts are those that the list gives.
void GOPageTree::PrepareForChange()
{
    // Indexes shift with each change, while the steps below are needed once.
    indexes_.clear();
    if (std::exchange(isPrepared_, true))
        return;
    PushDownAttributes();
    std::vector<int> counts(nodes_.size());
    for (const Leaf &leaf : leaves_)
        ++counts[leaf.node];
    // Going backwards, a node has received the counts of its inner nodes before it passes its own
    // on. With two pages in the root and three in a node below, counts of 2 and 3 become 5 and 3.
    for (std::size_t i = nodes_.size(); i-- > 0;) {
        nodes_[i].dict.Put(kNameCount, counts[i]);
        if (nodes_[i].outer >= 0)
            counts[nodes_[i].outer] += counts[i];
    }
    // Later splits would make the recorded nodes wrong. With the attributes pushed down, lookups
    // need no more than the root.
    nodes_.resize(1);
    for (Leaf &leaf : leaves_)
        leaf.node = 0;
}

void GOPageTree::Insert(int index, GADict page)
{
    if (index < 0 || index > GetCount())
        throw GOSimpleException(GError::CannotInsertPage);
    PrepareForChange();
    GADict root = document_.GetRoot().GetDict(kNamePages);
    InsertInto(root, 0, page, index);
    leaves_.insert(leaves_.begin() + index, {page, 0});
    // The root has no parent to take its sibling, so a new root is put above both. The list
    // already holds the new page, so GetCount() is right for it.
    if (std::optional<GADict> sibling = Split(root)) {
        GADict top(document_.AddIndirect(
            GADict{{kNameType, kNamePages}, {kNameKids, GAArray::Of({root, *sibling})}, {kNameCount, GetCount()}}));
        root.Put(kNameParent, top);
        sibling->Put(kNameParent, top);
        document_.GetRoot().Put(kNamePages, top);
        nodes_[0].dict = top;
    }
}

static int countPages(const GADict &kid)
{
    return isNode(kid) ? kid.Get(kNameCount).GetInteger() : 1;
}

// A target at the edge between two nodes goes into the earlier one.
void GOPageTree::InsertInto(GADict node, int first, GADict page, int target)
{
    if (!node.FindArray(kNameKids))
        node.Put(kNameKids, GAArray());
    GAArray kids = node.GetArray(kNameKids);
    const int count = node.Get(kNameCount).GetInteger();
    node.Put(kNameCount, count + 1);
    int place = 0;
    // Appending is the most common case, and needs no search.
    if (const GAObject last = kids.Get(kids.GetCount() - 1); target == first + count && last.IsDict()) {
        // With 12 pages of which the last kid holds 7, target 12 starts the search at that kid
        // with `first` = 5.
        place = kids.GetCount() - 1;
        first = target - countPages(GADict(last));
    }
    for (; place < kids.GetCount(); ++place) {
        const GAObject kid = kids.Get(place);
        const int end = first + (kid.IsDict() ? countPages(GADict(kid)) : 0);
        if (isNode(kid) && end >= target) {
            InsertInto(GADict(kid), first, page, target);
            if (std::optional<GADict> sibling = Split(GADict(kid))) {
                // Directly behind the kid, which keeps the page order. This node may now have too
                // many kids itself, which its caller checks.
                kids.Insert(place + 1, *sibling);
                sibling->Put(kNameParent, node);
            }
            return;
        }
        if (!isNode(kid) && first == target)
            break;
        first = end;
    }
    kids.Insert(place, page);
    page.Put(kNameParent, node);
}

// Moves the last five kids into a new node when there are more than ten; the caller enters that
// node in a parent.
std::optional<GADict> GOPageTree::Split(GADict node)
{
    constexpr int mostKids = 10;
    constexpr int moved = 5;
    GAArray kids = node.GetArray(kNameKids);
    if (kids.GetCount() <= mostKids)
        return std::nullopt;
    GADict sibling(document_.AddIndirect(GADict{{kNameType, kNamePages}}));
    GAArray movedKids;
    int pages = 0;
    // `from` stays fixed because each removal moves the next kid there: of 11 kids, the one at 6
    // is taken five times.
    for (const int from = kids.GetCount() - moved; movedKids.GetCount() < moved;) {
        GADict kid = kids.GetDict(from);
        kids.Remove(from);
        movedKids.Append(kid);
        kid.Put(kNameParent, sibling);
        pages += countPages(kid);
    }
    sibling.Put(kNameKids, movedKids);
    sibling.Put(kNameCount, pages);
    node.Put(kNameCount, node.Get(kNameCount).GetInteger() - pages);
    return sibling;
}

void GOPageTree::Remove(int index)
{
    const GADict page = GetPage(index);
    PrepareForChange();
    if (!RemoveFrom(document_.GetRoot().GetDict(kNamePages), page))
        throw GOSimpleException(GError::CannotRemovePage);
    leaves_.erase(leaves_.begin() + index);
}

// Searches depth first and lowers the counts on the way back, along the path to the page.
bool GOPageTree::RemoveFrom(GADict node, const GADict &page)
{
    GAArray kids = node.GetArray(kNameKids);
    for (int i = 0; i < kids.GetCount(); ++i) {
        const GAObject kid = kids.Get(i);
        if (!kid.IsSame(page) && !(isNode(kid) && RemoveFrom(GADict(kid), page)))
            continue;
        // A node whose last page has gone is removed with it, level by level. The root stays, even
        // with a count of 0.
        if (kid.IsSame(page) || countPages(GADict(kid)) == 0)
            kids.Remove(i);
        node.Put(kNameCount, node.Get(kNameCount).GetInteger() - 1);
        return true;
    }
    return false;
}
