#pragma once

#include <cstdint>
#include <functional>
#include <string_view>

// An interned name: comparing names compares two integers. Made from any thread.
class GNameAtom
{
public:
    // Makes the empty name.
    constexpr GNameAtom() = default;

    explicit GNameAtom(std::string_view text);
    constexpr explicit GNameAtom(std::uint32_t index) : index_(index) {}

    // The text stays valid as long as the program runs.
    std::string_view GetText() const;

    constexpr std::uint32_t GetIndex() const { return index_; }
    constexpr bool operator==(const GNameAtom &) const = default;

private:
    std::uint32_t index_ = 0;
};

template<>
struct std::hash<GNameAtom>
{
    std::size_t operator()(GNameAtom name) const noexcept { return name.GetIndex(); }
};

// The names that the engine itself reads and writes are constants such as kNameType. They are found without a lock.
enum class GAKnownName : std::uint32_t {
    Empty,
#define GA_NAME(name) name,
#include "pdf/objects/names.inc"
#undef GA_NAME
};
#define GA_NAME(name) inline constexpr GNameAtom kName##name{static_cast<std::uint32_t>(GAKnownName::name)};
#include "pdf/objects/names.inc"
#undef GA_NAME
