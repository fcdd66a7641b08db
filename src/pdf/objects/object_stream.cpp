#include "pdf/objects/object_stream.h"

#include "pdf/objects/parser.h"

GAObjectStream::GAObjectStream(const GADict &dict, std::string decoded) : decoded_(std::move(decoded)), budget_(decoded_.size())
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

std::optional<GAObject> GAObjectStream::Parse(std::uint32_t number, std::uint32_t index)
{
    if (index < places_.size() && places_[index].number == number)
        return Parse(places_[index]);
    for (std::size_t i = 0; indexes_.empty() && i < places_.size(); ++i)
        indexes_.try_emplace(places_[i].number, i);
    const auto found = indexes_.find(number);
    return found != indexes_.end() ? std::optional(Parse(places_[found->second])) : std::nullopt;
}

GAObject GAObjectStream::Parse(const Place &place)
{
    GAParser parser(decoded_, place.offset);
    return budget_.Parse(parser);
}
