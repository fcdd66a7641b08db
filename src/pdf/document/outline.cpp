/*
 * Edits the outline, a tree in which siblings form a doubly linked list and a parent knows its
 * first and last child. The three ways to insert an item all end in Attach, which sets the parent,
 * links the neighbours and then passes the added lines up to the ancestors. Detach undoes this and
 * leaves the item with its own children and count. Walks along the links remember the items they
 * have met, since a damaged file may link them in circles.
 */
#include "pdf/document/outline.h"

#include "pdf/objects/containers.h"

GOBookmark::GOBookmark(const GADoc &document, std::string_view title)
    : item_(document.AddIndirect(GADict{{kNameTitle, GAString::FromText(title)}}))
{
}

std::string GOBookmark::GetTitle() const
{
    const auto title = FindString(item_, kNameTitle);
    return title ? title->GetText() : std::string();
}

int GOBookmark::GetCount() const
{
    const GAObject count = item_.Get(kNameCount);
    return count.IsNull() ? 0 : count.GetInteger();
}

GOBookmark::Link GOBookmark::Follow(GNameAtom key) const
{
    const GAObject target = item_.Get(key);
    return target.IsDict() ? Link(GOBookmark(GADict(target))) : std::nullopt;
}

std::vector<GOBookmark> GOBookmark::GetDescendants() const
{
    std::vector<GOBookmark> items;
    GAVisitedSet visited;
    // Entering the item itself keeps a link back to it out of the result.
    visited.Enter(item_);
    std::vector<Link> waiting{GetFirst()};
    while (!waiting.empty()) {
        const Link next = waiting.back();
        waiting.pop_back();
        if (!next || !visited.Enter(next->item_))
            continue;
        items.push_back(*next);
        // The next sibling is pushed before the first child, so the child is taken first and a
        // whole branch comes before the sibling.
        waiting.push_back(next->GetNext());
        waiting.push_back(next->GetFirst());
    }
    return items;
}

void GOBookmark::AppendChild(GOBookmark item)
{
    Link last = GetLast() ? GetLast() : GetFirst();
    // The entry Last may be missing or out of date.
    for (GAVisitedSet visited; last && last->GetNext() && visited.Enter(last->item_);)
        last = last->GetNext();
    item.Attach(*this, last, std::nullopt);
}

void GOBookmark::InsertBefore(GOBookmark item)
{
    // For an item without a parent, such as the root, Attach throws.
    item.Attach(GetParent(), GetPrev(), *this);
}

void GOBookmark::InsertAfter(GOBookmark item)
{
    item.Attach(GetParent(), *this, GetNext());
}

void GOBookmark::Attach(const Link &parent, const Link &before, const Link &after)
{
    // Both checks come before the first write, so a refused item leaves the outline as it was.
    if (!parent)
        throw GAExWrongObjectType();
    if (GetParent())
        throw GAExLowLevel(GError::AlreadyContained);
    // Must be set before the counts are passed on, as AddToAncestors starts from this link.
    item_.Put(kNameParent, parent->item_);
    Join(parent, before, *this);
    Join(parent, *this, after);
    AddToAncestors(CountVisible());
}

// Makes two items neighbours. Where one is missing, the other is the parent's first or last child.
void GOBookmark::Join(Link parent, Link before, Link after)
{
    const auto toObject = [](const Link &link) { return link ? GAObject(link->item_) : GAObject(); };
    if (before)
        before->item_.Put(kNameNext, toObject(after));
    else if (parent)
        parent->item_.Put(kNameFirst, toObject(after));
    if (after)
        after->item_.Put(kNamePrev, toObject(before));
    else if (parent)
        parent->item_.Put(kNameLast, toObject(before));
}

void GOBookmark::Detach()
{
    // The neighbours and the ancestors are reached through the links that are removed below, so
    // this order matters.
    Join(GetParent(), GetPrev(), GetNext());
    AddToAncestors(-CountVisible());
    for (const GNameAtom key : {kNameParent, kNamePrev, kNameNext})
        item_.Remove(key);
}

std::int64_t GOBookmark::CountVisible() const
{
    // An open item with a count of 3 takes 4 lines. A closed one with -3 takes only its own.
    return std::int64_t(1) + std::max(GetCount(), 0);
}

// A closed ancestor takes the change into its own count and hides it from those above.
void GOBookmark::AddToAncestors(std::int64_t change) const
{
    GAVisitedSet visited;
    for (Link ancestor = GetParent(); ancestor && visited.Enter(ancestor->item_); ancestor = ancestor->GetParent()) {
        // The size changes and the sign stays: a change of 2 turns 3 into 5 and goes on upwards,
        // while -3 becomes -5 and ends the walk. A parent with a count of 0 becomes open with its
        // first child. Wrong counts in a file can't push the size below zero.
        const std::int64_t count = ancestor->GetCount();
        const std::int64_t lines = std::max<std::int64_t>(std::abs(count) + change, 0);
        ancestor->item_.Put(kNameCount, count < 0 ? -lines : lines);
        if (count < 0)
            return;
    }
}

void GOBookmark::SetOpen(bool open)
{
    // The wider type keeps the negation from overflowing for the smallest int.
    const std::int64_t count = GetCount();
    if (count == 0 || open == IsOpen())
        return;
    item_.Put(kNameCount, -count);
    // Opening an item with -3 adds 3 lines to its ancestors, and closing it takes them away again.
    AddToAncestors(-count);
}

void GOBookmark::SetFlags(int flags)
{
    item_.Put(kNameF, flags);
}

void GOBookmark::SetColor(const std::array<double, 3> &rgb)
{
    item_.Put(kNameC, item_.GetDocument().AddIndirect(MakeNumberArray(rgb)));
}
