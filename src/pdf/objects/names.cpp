#include "pdf/objects/names.h"

#include <deque>
#include <mutex>
#include <string>
#include <unordered_map>

static constexpr std::string_view knownNames[] = {
    "",
#define GA_NAME(name) #name,
#include "pdf/objects/names.inc"
#undef GA_NAME
};

static const std::unordered_map<std::string_view, std::uint32_t> &knownIndexes()
{
    static const auto indexes = [] {
        std::unordered_map<std::string_view, std::uint32_t> all;
        for (std::uint32_t index = 0; index < std::size(knownNames); ++index)
            all.emplace(knownNames[index], index);
        return all;
    }();
    return indexes;
}

namespace {
// Names that came from files. They are never forgotten, so that atoms stay valid.
struct MetNames
{
    std::mutex lock;
    std::deque<std::string> texts;
    std::unordered_map<std::string_view, std::uint32_t> indexes;

    static MetNames &Get()
    {
        // It is never destroyed, because static objects may hold names until the program ends.
        static MetNames &names = *new MetNames;
        return names;
    }
};
} // namespace

GNameAtom::GNameAtom(std::string_view text)
{
    const auto &known = knownIndexes();
    if (const auto found = known.find(text); found != known.end()) {
        index_ = found->second;
        return;
    }
    MetNames &met = MetNames::Get();
    const std::lock_guard guard(met.lock);
    if (const auto found = met.indexes.find(text); found != met.indexes.end()) {
        index_ = found->second;
        return;
    }
    index_ = static_cast<std::uint32_t>(std::size(knownNames) + met.texts.size());
    met.indexes.emplace(met.texts.emplace_back(text), index_);
}

std::string_view GNameAtom::GetText() const
{
    if (index_ < std::size(knownNames))
        return knownNames[index_];
    MetNames &met = MetNames::Get();
    const std::lock_guard guard(met.lock);
    return met.texts[index_ - std::size(knownNames)];
}
