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
    int GetIndex() const;                       // -1: not in the tree
    GAObject GetInherited(GNameAtom key) const; // Resources, MediaBox, CropBox, Rotate
    bool HasBox(GOBox box) const;               // Media and Crop are inherited
    GRect GetBox(GOBox box) const;              // missing: Crop = Media, Art, Trim and Bleed = Crop
    void SetBox(GOBox box, const GRect &rect);
    void RemoveBox(GOBox box); // never Media
    int GetRotate() const;     // 0 to 359
    void SetRotate(int degrees);
    std::vector<GAStream> GetContentStreams() const;
    void RemoveFromThreads(); // its article beads leave their chains

private:
    GODocument *document_;
    GADict dictionary_;
};
