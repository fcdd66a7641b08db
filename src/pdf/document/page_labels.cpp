/*
 * Turns page numbers into label text and keeps the labels as a map from the first page of a range
 * to the label it starts with. The constructor fills the map from the catalog's number tree,
 * lookups count on from the nearest range start, and changes stay in the map until they are
 * stored. Setting one label splits the range around it, then drops starts that merely continue the
 * page before.
 */
#include "pdf/document/page_labels.h"

#include "foundation/text/number_text.h"
#include "pdf/document/number_tree.h"

#include <algorithm>
#include <climits>

// The position of a name is the value of its Style, so both lists must keep the same order. The
// empty name stands for None.
static constexpr GNameAtom styles[] = {{}, kNameD, kNameR, kNamer, kNameA, kNamea};

// A, B ... Z, AA, BB ...
static std::string toLetters(int number, char first)
{
    // The alphabet repeats the letter rather than carrying: 28 gives (28 - 1) / 26 + 1 = 2 letters
    // and 27 % 26 = 1, hence "BB". A number below 1 gives no letters.
    const int repeated = std::min((number - 1) / 26 + 1, GLimits::Get().labelLength);
    return number < 1 ? std::string() : std::string(repeated, static_cast<char>(first + (number - 1) % 26));
}

// Each thousand is one letter more, so a number beyond this gives a label of the greatest length in any case.
static int boundForRoman(int number)
{
    return std::min(number, 1000 * (GLimits::Get().labelLength + 1));
}

std::string GOPageLabel::GetText() const
{
    std::string text = prefix;
    switch (style) {
    case None:
        break;
    case Decimal:
        text += std::to_string(number);
        break;
    case UpperRoman:
        text += GNumberText::ToRoman(boundForRoman(number));
        break;
    case LowerRoman:
        text += GNumberText::ToRomanLower(boundForRoman(number));
        break;
    case UpperLetters:
        text += toLetters(number, 'A');
        break;
    case LowerLetters:
        text += toLetters(number, 'a');
        break;
    }
    return text.substr(0, GLimits::Get().labelLength);
}

// An entry of the wrong type, or an unknown style name, leaves the default: no style, no prefix,
// number 1.
static GOPageLabel readLabel(const GADict &dict)
{
    GOPageLabel label;
    if (const GAObject style = dict.Get(kNameS); style.GetType() == GAType::Name)
        if (const auto *known = std::ranges::find(styles, style.GetName()); known != std::end(styles))
            label.style = static_cast<GOPageLabel::Style>(known - styles);
    if (const GAObject prefix = dict.Get(kNameP); prefix.GetType() == GAType::String)
        label.prefix = GAString(prefix).GetText();
    if (const GAObject start = dict.Get(kNameSt); start.GetType() == GAType::Number)
        label.number = start.GetInteger();
    return label;
}

// Leaves out what readLabel assumes by default, so that a label reads back the same.
static GADict writeLabel(const GOPageLabel &label)
{
    GADict dict{{kNameType, kNamePageLabel}};
    if (label.style != GOPageLabel::None)
        dict.Put(kNameS, styles[label.style]);
    if (!label.prefix.empty())
        dict.Put(kNameP, GAString::FromText(label.prefix));
    if (label.number != 1)
        dict.Put(kNameSt, label.number);
    return dict;
}

GOPageLabels::GOPageLabels(const GADoc &document)
{
    if (const auto tree = document.GetRoot().FindDict(kNamePageLabels))
        for (const auto &[page, label] : ReadNumberTree(*tree))
            if (label.IsDict())
                ranges_.emplace(page, readLabel(GADict(label)));
}

GOPageLabel GOPageLabels::Get(int page) const
{
    // Steps back to the last range that starts at or before the page. A page before the first
    // range has the default label.
    auto range = ranges_.upper_bound(page);
    if (range == ranges_.begin())
        return {};
    --range;
    GOPageLabel label = range->second;
    // With a range at page 4 that starts at number 1, page 6 gets 1 + 6 - 4 = 3. The sum is made
    // in 64 bits and stops at INT_MAX.
    label.number = static_cast<int>(std::min<std::int64_t>(std::int64_t(label.number) + page - range->first, INT_MAX));
    return label;
}

bool GOPageLabels::Continues(int page, const GOPageLabel &label) const
{
    GOPageLabel before = Get(page - 1);
    if (page <= 0 || before.number == INT_MAX)
        return false;
    ++before.number;
    return before == label;
}

void GOPageLabels::Set(int page, const GOPageLabel &label)
{
    // The first label set would otherwise leave the other pages blank; they get 1, 2, 3 instead.
    if (ranges_.empty())
        ranges_[0].style = GOPageLabel::Decimal;
    if (Get(page) == label)
        return;
    // The next page gets a start of its own before this one changes, or it would count on from the
    // new label. An existing start stays as it is.
    ranges_.emplace(page + 1, Get(page + 1));
    ranges_[page] = label;
    // If pages read 1, A-1, 3 and the middle one is set to 2 again, both starts just continue the
    // page before and go, which leaves one range.
    for (const int start : {page + 1, page})
        if (const GOPageLabel own = ranges_[start]; Continues(start, own))
            ranges_.erase(start);
}

void GOPageLabels::Store(GADoc document) const
{
    std::map<int, GAObject> entries;
    for (const auto &[page, label] : ranges_)
        entries.emplace(page, writeLabel(label));
    if (!document.GetRoot().FindDict(kNamePageLabels))
        document.GetRoot().Put(kNamePageLabels, GADict());
    WriteNumberTree(document.GetRoot().GetDict(kNamePageLabels), entries);
}
