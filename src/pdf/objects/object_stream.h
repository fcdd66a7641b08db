#pragma once

#include "pdf/objects/value.h"

// How much may be decoded for the sake of finding one file's objects: enough for any honest file, and an end to those that
// are made to swell. Exceeding it throws InvalidData.
class GADecodeBudget
{
public:
    explicit GADecodeBudget(std::uint64_t fileSize) : left_((64u << 20) + 30 * fileSize) {}
    std::string ReadAll(GInStream &source);

private:
    std::uint64_t left_;
};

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

    // The index is where the cross-reference expects the object; the head decides.
    // Returns nothing when the stream lacks the object.
    std::optional<GAObject> Parse(std::uint32_t number, std::uint32_t index) const;

    GAObject Parse(const Place &place) const;

private:
    std::string decoded_;
    std::vector<Place> places_;
};
