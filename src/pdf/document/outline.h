#pragma once

#include "pdf/objects/document.h"

#include <array>

// An item of a document's outline, or its root. It is a view of the item's dictionary and cheap to copy.
class GOBookmark
{
public:
    explicit GOBookmark(GADict item) : item_(std::move(item)) {}

    // Creates an item that is not in the outline yet.
    GOBookmark(const GADoc &document, std::string_view title);

    const GADict &GetDictionary() const { return item_; }
    std::string GetTitle() const;

    // Returns the number of descendants that show when the item is open. It is negative for a closed item.
    int GetCount() const;
    bool IsOpen() const { return GetCount() > 0; }

    // These give nothing when the link is missing or no dictionary.
    std::optional<GOBookmark> GetFirst() const { return Follow(kNameFirst); }
    std::optional<GOBookmark> GetLast() const { return Follow(kNameLast); }
    std::optional<GOBookmark> GetNext() const { return Follow(kNameNext); }
    std::optional<GOBookmark> GetPrev() const { return Follow(kNamePrev); }
    std::optional<GOBookmark> GetParent() const { return Follow(kNameParent); }

    // Returns the items below this one in the order in which they are read, each once even when the links run in circles.
    std::vector<GOBookmark> GetDescendants() const;

    // These take an item that is in no outline, and keep the links and the ancestors' counts right.
    void AppendChild(GOBookmark item);
    void InsertBefore(GOBookmark item);
    void InsertAfter(GOBookmark item);

    // Takes this item out of its outline. It keeps its descendants.
    void Detach();

    // An item without children stays as it is.
    void SetOpen(bool open);

    // The flags are 1 for italic and 2 for bold.
    void SetFlags(int flags);
    void SetColor(const std::array<double, 3> &rgb);

private:
    using Link = std::optional<GOBookmark>;

    Link Follow(GNameAtom key) const;
    void Attach(const Link &parent, const Link &before, const Link &after);
    static void Join(Link parent, Link before, Link after);

    // Returns the number of lines that the item and its descendants take.
    std::int64_t CountVisible() const;
    void AddToAncestors(std::int64_t change) const;

    GADict item_;
};
