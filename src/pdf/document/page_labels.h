#pragma once

#include "pdf/objects/document.h"

#include <map>

// What readers show as the number of a page: "iv", "A-3".
struct GOPageLabel
{
    enum Style { None, Decimal, UpperRoman, LowerRoman, UpperLetters, LowerLetters };

    Style style = None;

    std::string prefix;
    int number = 1;

    std::string GetText() const;
    bool operator==(const GOPageLabel &) const = default;
};

// The labels of a document, in ranges that begin at a page and count on. Changes reach the document with Store.
class GOPageLabels
{
public:
    explicit GOPageLabels(const GADoc &document);

    bool AreThere() const { return !ranges_.empty(); }
    GOPageLabel Get(int page) const;

    // Sets the label of one page. The following pages keep theirs.
    void Set(int page, const GOPageLabel &label);

    void Store(GADoc document) const;

private:
    // True when the label is the successor of the previous page's.
    bool Continues(int page, const GOPageLabel &label) const;

    std::map<int, GOPageLabel> ranges_;
};
