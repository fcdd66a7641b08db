#include "pdf/objects/object_stream.h"

#include "pdf/objects/parser.h"

#include <algorithm>

std::string GADecodeBudget::ReadAll(GInStream &source)
{
    std::string bytes = source.ReadAll(std::min(left_, GLimits::Get().decodedStream));
    left_ -= bytes.size();
    return bytes;
}

GAObjectStream::GAObjectStream(const GADict &dict, std::string decoded) : decoded_(std::move(decoded))
{
    const auto first = dict.FindInteger(kNameFirst), count = dict.FindInteger(kNameN);
    if (!first || !count || *first < 0)
        throw GASimpleException(1000110);
    GAParser head(std::string_view(decoded_).substr(0, *first));
    for (std::int64_t i = 0; i < *count; ++i) {
        const GAObject number = head.ParseObject(), offset = head.ParseObject();
        places_.push_back({static_cast<std::uint32_t>(number.GetInteger64()),
                           static_cast<std::uint64_t>(*first + std::max<std::int64_t>(offset.GetInteger64(), 0))});
    }
}

GAObject GAObjectStream::Parse(std::uint32_t number, std::uint32_t index) const
{
    if (index < places_.size() && places_[index].number == number)
        return Parse(places_[index]);
    const auto place = std::ranges::find(places_, number, &Place::number);
    return place != places_.end() ? Parse(*place) : GAObject();
}

GAObject GAObjectStream::Parse(const Place &place) const
{
    return GAParser(decoded_, place.offset).ParseObject();
}
