/*
 * Turns kind codes into bit sets, in which code n occupies bit n - 1, and combines the matrices of
 * a visitor's context. Codes that stand for several kinds are expanded through a table when a set
 * is built, so comparing sets needs no special cases.
 */
#include "pdf/document/kinds.h"

#include "pdf/document/page.h"

#include <utility>
#include <vector>

GOKindSet::GOKindSet(std::initializer_list<GOKind> kinds)
{
    for (const GOKind kind : kinds)
        kinds_ |= FromCode(static_cast<int>(kind)).kinds_;
}

GOKindSet GOKindSet::FromCode(int code)
{
    // The members of the sets from Everything on, as ranges of codes.
    static const std::vector<std::pair<int, int>> unions[] = {
        {{1, 96}},
        {{5, 9}, {54, 54}},
        {{6, 7}, {54, 54}},
        {{8, 9}},
        {{30, 45}, {57, 71}, {73, 75}},
        {{31, 31}, {57, 71}, {73, 75}},
        {{11, 29}, {46, 46}, {53, 53}, {56, 56}},
        {{14, 14}, {16, 18}, {20, 20}, {22, 22}, {24, 24}, {26, 29}},
        {{14, 14}, {16, 18}, {20, 20}, {22, 22}, {24, 24}, {26, 29}, {55, 55}},
        {{21, 21}, {25, 25}, {46, 49}},
    };
    GOKindSet set;
    // The table's position follows from the code: 86 - 82 = 4 selects the fifth row. Codes past
    // the last row, such as 92, set their own bit.
    const int index = code - static_cast<int>(GOKind::Everything);
    if (index >= 0 && index < std::ssize(unions)) {
        for (const auto &[first, last] : unions[index])
            for (int member = first; member <= last; ++member)
                set.kinds_.set(member - 1);
    } else if (code >= 1 && std::cmp_less_equal(code, set.kinds_.size())) {
        set.kinds_.set(code - 1);
    }
    return set;
}

GOKindSet GOKindSet::operator|(const GOKindSet &other) const
{
    GOKindSet both = *this;
    both.kinds_ |= other.kinds_;
    return both;
}

GMatrix GOProcessingContext::GetDisplayMatrix(GOBox box) const
{
    // Without a page, the box has no effect.
    return page ? matrix.Then(page->GetPageMatrix(box)) : matrix;
}
