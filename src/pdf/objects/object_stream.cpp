#include "pdf/objects/object_stream.h"

#include "pdf/objects/parser.h"

#include <algorithm>

GAObjectStream::GAObjectStream(const GADict &dict, std::string decoded) : decoded_(std::move(decoded))
{
    const auto first = dict.FindInteger(kNameFirst);
    const auto count = dict.FindInteger(kNameN);
    if (!first || !count || *first < 0 || static_cast<std::uint64_t>(*first) > decoded_.size())
        throw GASimpleException(GError::ParserError);
    GAParser head(std::string_view(decoded_).substr(0, *first));
    for (std::int64_t i = 0; i < *count; ++i) {
        const GAObject number = head.ParseObject();
        const GAObject offset = head.ParseObject();
        const auto start = static_cast<std::uint64_t>(*first) + static_cast<std::uint64_t>(offset.GetInteger64());
        places_.push_back({static_cast<std::uint32_t>(number.GetInteger64()), start});
    }
}

std::optional<GAObject> GAObjectStream::Parse(std::uint32_t number, std::uint32_t index) const
{
    if (index < places_.size() && places_[index].number == number)
        return Parse(places_[index]);
    const auto place = std::ranges::find(places_, number, &Place::number);
    return place != places_.end() ? std::optional(Parse(*place)) : std::nullopt;
}

GAObject GAObjectStream::Parse(const Place &place) const
{
    return GAParser(decoded_, place.offset).ParseObject();
}
