#include "pdf/postscript/writers/table_directory.h"

#include "pdf/postscript/byte_reader.h"

#include <algorithm>

static constexpr std::string_view kCollectionTag = "ttcf";

bool TTTableDirectory::IsTableFile(std::string_view data)
{
    const std::string_view tag = data.substr(0, 4);
    return tag == std::string_view("\0\1\0\0", 4) || tag == "true" || tag == "OTTO" || tag == kCollectionTag;
}

static std::uint32_t findFaceOffset(std::string_view font, int face)
{
    static constexpr int kFaceCountField = 8;
    if (!font.starts_with(kCollectionTag)) {
        if (face != 0)
            throw GFException(GFError::FontNotFound);
        return 0;
    }
    GFByteReader reader(font, GFError::InvalidTrueTypeFont, kFaceCountField);
    if (static_cast<std::uint32_t>(face) >= reader.Long())
        throw GFException(GFError::FontNotFound);
    reader.Take(static_cast<std::uint64_t>(face) * 4);
    return reader.Long();
}

TTTableDirectory::TTTableDirectory(GBytes font, int face) : font_(std::move(font))
{
    static constexpr std::size_t kSearchFieldsSize = 6;
    GFByteReader reader(font_.View(), GFError::InvalidTrueTypeFont, findFaceOffset(font_.View(), face));
    version_ = reader.Long();
    const int count = reader.Word();
    reader.Take(kSearchFieldsSize);
    while (std::ssize(records_) < count) {
        const std::string_view tag = reader.Take(4);
        [[maybe_unused]] const std::uint32_t checksum = reader.Long();
        records_.push_back({tag, reader.Long(), reader.Long()});
    }
}

const TTTableDirectory::Record *TTTableDirectory::Find(std::string_view tag) const
{
    const auto record = std::ranges::find(records_, tag, &Record::tag);
    return record == records_.end() ? nullptr : &*record;
}

GBytes TTTableDirectory::GetTable(std::string_view tag) const
{
    const Record *record = Find(tag);
    if (!record)
        throw GFException(GFError::UnknownTable);
    if (record->offset + record->length > font_.Size())
        throw GFException(GFError::InvalidTrueTypeFont);
    return font_.Part(record->offset, record->length);
}

GBytes GetCFFTable(const GBytes &font, int face)
{
    if (!TTTableDirectory::IsTableFile(font.View()))
        throw GFException(GFError::NotOpenType);
    return TTTableDirectory(font, face).GetTable("CFF ");
}
