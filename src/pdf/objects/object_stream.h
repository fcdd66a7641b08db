#pragma once

#include "pdf/objects/decode_budget.h"

#include <unordered_map>

// The objects packed into one stream: decoded once, parsed one by one.
class GAObjectStream
{
public:
    // Throws ParserError when the index at the start of the stream is broken.
    GAObjectStream(const GADict &dict, std::string decoded);

    struct Place
    {
        std::uint32_t number;
        std::uint64_t offset;
    };
    const std::vector<Place> &GetPlaces() const { return places_; }
    std::size_t GetSize() const { return decoded_.size(); }

    // The index from the cross-reference is only a hint; the stream's own list of objects decides.
    // Returns nothing when the stream lacks the object.
    std::optional<GAObject> Parse(std::uint32_t number, std::uint32_t index);

    GAObject Parse(const Place &place);

private:
    std::string decoded_;
    std::vector<Place> places_;
    GAParseBudget budget_;

    // The first place of each number, for when the hints are wrong.
    std::unordered_map<std::uint32_t, std::size_t> indexes_;
};
