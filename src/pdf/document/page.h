#pragma once

#include "pdf/objects/value.h"

class GODocument;

enum class GOBox { Media = 1, Crop, Art, Trim, Bleed };

// A view of one page dictionary of a document: cheap to copy, keeps nothing of its own.
class GOPage
{
public:
    GOPage(GODocument &document, GADict dictionary) : document_(&document), dictionary_(std::move(dictionary)) {}

    const GADict &GetDictionary() const { return dictionary_; }

    // Returns -1 when the page is not in the tree.
    int GetIndex() const;

    // Returns the page's own value or that of an ancestor. Resources, MediaBox, CropBox and Rotate can be inherited.
    GAObject GetInherited(GNameAtom key) const;

    // True when the page has the box; the media box and the crop box may be inherited.
    bool HasBox(GOBox box) const;

    // A missing crop box is the media box; a missing art, trim or bleed box is the crop box.
    GRect GetBox(GOBox box) const;

    void SetBox(GOBox box, const GRect &rect);

    // Removes a box other than the media box.
    void RemoveBox(GOBox box);

    // Returns the rotation, from 0 to 359.
    int GetRotate() const;

    void SetRotate(int degrees);
    std::vector<GAStream> GetContentStreams() const;

    // Unlinks the page's article beads from their threads.
    void RemoveFromThreads();

private:
    GODocument *document_;
    GADict dictionary_;
};
