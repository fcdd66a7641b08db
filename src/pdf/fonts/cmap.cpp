#include "pdf/fonts/cmap.h"

#include "foundation/errors/limits.h"
#include "pdf/postscript/multiplemaster/value_text.h"
#include "pdf/postscript/writers/unwrap.h"

#include <map>

namespace {

// A code with its length in bytes above it, so that codes of different lengths never meet.
using CodeKey = std::uint64_t;

CodeKey codeKey(std::uint32_t code, std::size_t bytes)
{
    return CodeKey{bytes} << 32 | code;
}

// Ranges of codes that don't overlap. A new range replaces what it covers.
class RangeMap
{
public:
    // The ids count up through the range, unless it gives all its codes the same one.
    void Add(CodeKey first, CodeKey last, std::int64_t id, bool countsUp)
    {
        SplitAt(first);
        SplitAt(last + 1);
        ranges_.erase(ranges_.lower_bound(first), ranges_.upper_bound(last));
        ranges_[first] = {last, id, countsUp};
    }

    std::optional<std::int64_t> Find(CodeKey code) const
    {
        auto range = ranges_.upper_bound(code);
        if (range == ranges_.begin() || (--range)->second.last < code)
            return {};
        return range->second.id + (range->second.countsUp ? static_cast<std::int64_t>(code - range->first) : 0);
    }

private:
    struct Range
    {
        CodeKey last;
        std::int64_t id;
        bool countsUp;
    };

    // Makes the code the first of its range, if it lies in one.
    void SplitAt(CodeKey code)
    {
        const std::optional<std::int64_t> id = Find(code);
        if (!id || ranges_.contains(code))
            return;
        Range &front = std::prev(ranges_.upper_bound(code))->second;
        ranges_[code] = {front.last, *id, front.countsUp};
        front.last = code - 1;
    }

    std::map<CodeKey, Range> ranges_;
};

// Reads the digits of a code behind its "<". Returns nothing unless they make one to four bytes.
std::optional<CodeKey> readCode(Facet::TextScanner &scanner)
{
    std::string_view rest = scanner.GetRest();
    const std::string bytes = TakeHexBytes(rest, rest.size());
    scanner.Take(scanner.GetRest().size() - rest.size());
    if (!rest.starts_with('>') || bytes.empty() || bytes.size() > sizeof(std::uint32_t))
        return {};
    std::uint32_t code = 0;
    for (const char byte : bytes)
        code = code << 8 | static_cast<std::uint8_t>(byte);
    return codeKey(code, bytes.size());
}

} // namespace

struct GFCMap::Imp
{
    std::string useCMapName;
    RangeMap ids;

    // The ids of codes that have no character.
    RangeMap notdefIds;
    std::shared_ptr<Imp> parent;
};

// Within the sections that count, an entry is one or two codes and an integer.
GFCMap::GFCMap(std::string_view text) : imp_(std::make_shared<Imp>())
{
    // No real CMap comes near this. What follows is not read, so that the memory stays bounded.
    static constexpr int kMostEntries = 500'000;
    Facet::TextScanner scanner(text);
    RangeMap *section = nullptr;
    std::optional<CodeKey> first;
    std::optional<CodeKey> last;
    int entries = 0;
    for (std::string_view previous, token = scanner.Next(); !token.empty() && entries < kMostEntries; token = scanner.Next()) {
        if (token == "<") {
            last = readCode(scanner);
            first = first ? first : last;
        } else if (token != ">") {
            const int id = Facet::ReadInteger(token).value_or(-1);
            if (section && id >= 0 && first && last && *first <= *last && *first >> 32 == *last >> 32) {
                section->Add(*first, *last, id, section == &imp_->ids);
                ++entries;
            } else if (token == "usecmap" && previous.starts_with('/')) {
                imp_->useCMapName = previous.substr(1);
            } else if (token == "begincidchar" || token == "begincidrange") {
                section = &imp_->ids;
            } else if (token == "beginnotdefchar" || token == "beginnotdefrange") {
                section = &imp_->notdefIds;
            } else if (token.starts_with("end")) {
                section = nullptr;
            }
            first.reset();
        }
        previous = token;
    }
}

std::string GFCMap::GetUseCMapName() const
{
    return imp_->useCMapName;
}

// The limit on the chain's length also bounds the recursion of its destruction.
void GFCMap::SetUseCMap(const GFCMap &parent)
{
    int length = 0;
    for (const Imp *ancestor = parent.imp_.get(); ancestor; ancestor = ancestor->parent.get())
        if (ancestor == imp_.get() || ++length == GLimits::Get().nesting)
            return;
    imp_->parent = parent.imp_;
}

int GFCMap::GetCID(std::uint32_t code, int bytes) const
{
    static constexpr std::int64_t kHighestID = 65535;
    for (const RangeMap Imp::*kind : {&Imp::ids, &Imp::notdefIds})
        for (const Imp *map = imp_.get(); map; map = map->parent.get())
            if (const std::optional<std::int64_t> id = (map->*kind).Find(codeKey(code, static_cast<std::size_t>(bytes))))
                return *id <= kHighestID ? static_cast<int>(*id) : 0;
    return 0;
}
