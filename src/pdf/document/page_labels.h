#pragma once

#include "pdf/objects/document.h"

#include <map>

// What readers show as the number of a page: "iv", "A-3".
struct GOPageLabel
{
    int style = 0; // 0 none, 1 decimal, 2 upper-case roman, 3 lower-case roman, 4 upper-case letters, 5 lower-case letters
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
    void Set(int page, const GOPageLabel &label); // the pages behind it keep theirs
    void Store(GADoc document) const;

private:
    bool Continues(int page, const GOPageLabel &label) const; // the label of the page before

    std::map<int, GOPageLabel> ranges_;
};
