#pragma once

#include "pdf/objects/value.h"

// Limits the total size of the object and cross-reference streams decoded for one file, as a defence against decompression
// bombs. Exceeding it throws InvalidData.
class GADecodeBudget
{
public:
    explicit GADecodeBudget(std::uint64_t fileSize) : left_(allowance + bytesPerFileByte * fileSize) {}
    std::string ReadAll(GInStream &source);

private:
    static constexpr std::uint64_t allowance = 64u << 20;
    static constexpr std::uint64_t bytesPerFileByte = 30;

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

    // The index from the cross-reference is only a hint; the stream's own list of objects decides.
    // Returns nothing when the stream lacks the object.
    std::optional<GAObject> Parse(std::uint32_t number, std::uint32_t index) const;

    GAObject Parse(const Place &place) const;

private:
    std::string decoded_;
    std::vector<Place> places_;
};
