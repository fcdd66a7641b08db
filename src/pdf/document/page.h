#pragma once

#include "pdf/document/annotation.h"

enum class GOBox { Media = 1, Crop, Art, Trim, Bleed };

// A view of one page dictionary of a document. It is cheap to copy and keeps nothing of its own.
// While alternative contents or an alternative crop box are in use, the getters still answer with the page's own.
// A change of its boxes, rotation, contents or group is announced by PageWillChange and PageDidChange.
class GOPage
{
public:
    GOPage(GODocument &document, GADict dictionary) : document_(&document), dictionary_(std::move(dictionary)) {}

    GODocument &GetDocument() const { return *document_; }
    const GADict &GetDictionary() const { return dictionary_; }

    // Returns a negative number when the page is not in the tree, or is hidden by the document's mapper.
    int GetIndex() const;

    // True when the page has the box; the media box and the crop box may be inherited.
    bool HasBox(GOBox box) const;

    // A missing crop box is the media box; a missing art, trim or bleed box is the crop box. Clipping is to the media box.
    GRect GetBox(GOBox box, bool clip = false) const;
    void SetBox(GOBox box, const GRect &rect);

    // Removes a box other than the media box.
    void RemoveBox(GOBox box);

    // Returns the rotation, from 0 to 359.
    int GetRotate() const;
    void SetRotate(int degrees);

    // Returns the matrix that turns the page as it is displayed and puts the box's lower left corner at the origin.
    GMatrix GetPageMatrix(GOBox box) const;

    // Returns the resource dictionaries in which names are looked up: the page's own first, then those of its ancestors.
    std::vector<GADict> GetResourceChain() const;
    std::vector<GAStream> GetContentStreams() const;

    // Shows other contents until RestoreContents. Neither goes into the undo list.
    void SetAlternativeContents(std::string contents, const GADict &resources);
    void RestoreContents();

    // Shows another crop box until RestoreCropBox. Neither goes into the undo list.
    void SetAlternativeCropBox(const GRect &rect);
    void RestoreCropBox();

    // Returns the transparency group, whose entries CS, K and I are its colour space, knockout and isolation.
    std::optional<GADict> GetGroup() const { return dictionary_.FindDict(kNameGroup); }

    // Both need the right to change the document. A value of another document is copied, and null removes the entry.
    void SetGroupEntry(GNameAtom key, const GAObject &value);
    void RemoveGroup();

    std::vector<GOAnnotation> GetAnnotations() const;

    // A text annotation needs the right to annotate, any other the right to change the document.
    void AddAnnotation(GOAnnotation &annotation);

    // Returns false when the page does not list the annotation.
    bool RemoveAnnotation(const GOAnnotation &annotation);

    // Unlinks the page's article beads from their threads. A thread goes with its last bead.
    void RemoveFromThreads();

private:
    // Returns the first value of this type in the page or above it, or null.
    GAObject FindInherited(GNameAtom key, GAType type) const;
    GAObject FindBox(GOBox box) const;
    void CheckPermissionFor(const GOAnnotation &annotation) const;

    GODocument *document_;
    GADict dictionary_;
};
