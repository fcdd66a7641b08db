#pragma once

#include "foundation/files/bytes.h"

#include <cstdint>
#include <vector>

// The tables of one face of a TrueType or OpenType file, which may be a collection. Failures are GFException.
class TTTableDirectory
{
public:
    // The sizes of the offset table and of one record behind it.
    static constexpr std::size_t kHeaderSize = 12;
    static constexpr std::size_t kRecordSize = 16;

    // True when the data begin like a TrueType or OpenType file.
    static bool IsTableFile(std::string_view data);

    explicit TTTableDirectory(GBytes font, int face = 0);

    std::uint32_t GetVersion() const { return version_; }
    bool HasTable(std::string_view tag) const { return Find(tag) != nullptr; }

    // Of two tables with one tag it returns the first.
    GBytes GetTable(std::string_view tag) const;

private:
    struct Record
    {
        std::string_view tag;
        std::uint64_t offset;
        std::uint64_t length;
    };

    const Record *Find(std::string_view tag) const;

    GBytes font_;
    std::uint32_t version_ = 0;
    std::vector<Record> records_;
};

// Returns the CFF table of an OpenType font.
GBytes GetCFFTable(const GBytes &font, int face = 0);
