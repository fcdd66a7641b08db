#pragma once

#include "foundation/geometry/matrix.h"

#include <bitset>
#include <initializer_list>

class GOAnnotation;
class GODocument;
class GOPage;
enum class GOBox;

// The codes by which objects of the model say what they are. The codes from Everything to Clips stand for sets of kinds.
enum class GOKind {
    Object = 1,
    Page = 3,
    Container = 4,
    PageContent = 6,
    PatternContent = 7,
    FormContent = 9,
    Path = 14,
    Text = 16,
    Image = 17,
    InlineImage = 18,
    Form = 20,
    Shading = 22,
    XObject = 24,
    MarkedContent = 26,
    UnknownOperator = 27,
    Annotation = 50,
    Bookmark = 51,
    Everything = 82,
    Contents = 83,
    Resources = 86,
    Elements = 88,
    Clips = 91,
};

// A set of the 96 kinds.
class GOKindSet
{
public:
    GOKindSet() = default;
    GOKindSet(std::initializer_list<GOKind> kinds);

    // A code outside 1 to 96 gives the empty set.
    static GOKindSet FromCode(int code);

    bool Intersects(const GOKindSet &other) const { return (kinds_ & other.kinds_).any(); }
    GOKindSet operator|(const GOKindSet &other) const;

private:
    std::bitset<96> kinds_;
};

// Tells a visitor where it is. The pointers are valid during the call that hands the context over.
struct GOProcessingContext
{
    GODocument *document = nullptr;
    const GOPage *page = nullptr;
    const GOAnnotation *annotation = nullptr;

    // Maps the space in which the innermost page, form or pattern content begins to the page.
    GMatrix matrix;

    // Returns `matrix` followed by the page's matrix for this box, when there is a page.
    GMatrix GetDisplayMatrix(GOBox box) const;
};
