#include "corekit/metadata/packet_languages.h"

#include "foundation/metadata/xmp_languages.h"

#include <exempi/xmp.h>

#include <map>
#include <optional>
#include <vector>

namespace ZECore {

namespace {

using Text = std::unique_ptr<_XmpString, decltype(&xmp_string_free)>;

constexpr const char *defaultLanguage = "x-default";
constexpr const char *undeterminedLanguage = "und";
constexpr int defaultItem = 1;
constexpr int languageItem = 2;
constexpr int thirdItem = 3;

// The library searches from the top of the packet for each property, so a packet with very many texts would take minutes.
constexpr size_t mostRepairedTexts = 1000;

struct TextArray
{
    std::string schema;
    std::string path;
};

Text newText()
{
    return {xmp_string_new(), xmp_string_free};
}

std::optional<std::string> itemOf(_Xmp *packet, const TextArray &array, int number)
{
    const Text text = newText();
    if (!xmp_get_array_item(packet, array.schema.c_str(), array.path.c_str(), number, text.get(), nullptr))
        return std::nullopt;
    return xmp_string_cstr(text.get());
}

// The texts that have an item in an undetermined language.
std::vector<TextArray> arraysWithThirdItem(_Xmp *packet)
{
    const std::string ending = "[3]/?xml:lang";
    const std::unique_ptr<_XmpIterator, decltype(&xmp_iterator_free)> next(
        xmp_iterator_new(packet, nullptr, nullptr, XMP_ITER_PROPERTIES), xmp_iterator_free);
    const Text schema = newText();
    const Text path = newText();
    const Text value = newText();
    std::vector<TextArray> arrays;
    uint32_t bits = 0;
    while (arrays.size() < mostRepairedTexts && next &&
           xmp_iterator_next(next.get(), schema.get(), path.get(), value.get(), &bits)) {
        const std::string name = xmp_string_cstr(path.get());
        if (name.ends_with(ending) && xmp_string_cstr(value.get()) == std::string_view(undeterminedLanguage))
            arrays.push_back({xmp_string_cstr(schema.get()), name.substr(0, name.size() - ending.size())});
    }
    return arrays;
}

// The library takes each character reference of two hexadecimal digits, such as "&#xE4;", for a control character, and puts a
// blank in its place. One more digit prevents that.
std::string withLongReferences(std::string_view packet)
{
    constexpr std::string_view start = "&#x";
    constexpr size_t lengthOfTwoDigits = 6;
    constexpr char firstOfPrintable = '2';
    std::string result;
    size_t done = 0;
    for (size_t found = packet.find(start); found != packet.npos; found = packet.find(start, done)) {
        const std::string_view reference = packet.substr(found, lengthOfTwoDigits);
        result += packet.substr(done, found - done);
        result += start;
        if (reference.ends_with(';') && reference[start.size()] >= firstOfPrintable)
            result += '0';
        done = found + start.size();
    }
    result += packet.substr(done);
    return result;
}

// The packet as the library reads it right. It has the same length when nothing had to be changed.
std::string readableByLibrary(std::string_view packet)
{
    return AddThirdItems(withLongReferences(packet), undeterminedLanguage, mostRepairedTexts);
}

// Programs with iText 2 add these as elements, also to packets that have them as attributes already. They write "xmp" even where
// the packet calls that namespace "xap". The library refuses a property that is there twice, and a prefix without a namespace.
std::string repairedAfterStamping(std::string packet)
{
    constexpr std::pair<std::string_view, std::string_view> outdated[] = {{" pdf:Producer=\"", "<pdf:Producer>"},
                                                                          {" xmp:ModifyDate=\"", "<xmp:ModifyDate>"},
                                                                          {" xap:ModifyDate=\"", "<xmp:ModifyDate>"}};
    for (const auto &[start, element] : outdated) {
        const size_t attribute = packet.find(start);
        if (attribute == packet.npos || packet.find(element) == packet.npos)
            continue;
        const size_t end = packet.find('"', attribute + start.size());
        packet.erase(attribute, end == packet.npos ? 0 : end + 1 - attribute);
    }
    constexpr std::string_view date = "<xmp:ModifyDate>";
    if (const size_t found = packet.find(date); found != packet.npos)
        packet.insert(found + date.size() - 1, R"( xmlns:xmp="http://ns.adobe.com/xap/1.0/")");
    return packet;
}

// The texts by their schemas and paths.
std::map<std::pair<std::string, std::string>, std::string> textsOf(_Xmp *packet)
{
    const std::unique_ptr<_XmpIterator, decltype(&xmp_iterator_free)> next(
        xmp_iterator_new(packet, nullptr, nullptr, XmpIterOptions(XMP_ITER_PROPERTIES | XMP_ITER_JUSTLEAFNODES)),
        xmp_iterator_free);
    const Text schema = newText();
    const Text path = newText();
    const Text value = newText();
    std::map<std::pair<std::string, std::string>, std::string> texts;
    uint32_t bits = 0;
    while (next && xmp_iterator_next(next.get(), schema.get(), path.get(), value.get(), &bits))
        texts.emplace(std::pair(xmp_string_cstr(schema.get()), xmp_string_cstr(path.get())), xmp_string_cstr(value.get()));
    return texts;
}

// Corrects the texts that the library has misread in the packet of a file. Other texts than those of the packet come from older
// metadata and stay.
void correctTexts(_Xmp *ofFile, std::string_view packet, _Xmp *sound)
{
    const XmpPointer misread(xmp_new(packet.data(), packet.size()), xmp_free);
    if (!misread)
        return;
    const auto misreadTexts = textsOf(misread.get());
    const auto textsOfFile = textsOf(ofFile);
    size_t corrected = 0;
    for (const auto &[place, text] : textsOf(sound)) {
        const auto wrong = misreadTexts.find(place);
        const auto present = textsOfFile.find(place);
        if (wrong == misreadTexts.end() || wrong->second == text || present == textsOfFile.end() ||
            present->second != wrong->second)
            continue;
        xmp_set_property(ofFile, place.first.c_str(), place.second.c_str(), text.c_str(), 0);
        if (++corrected == mostRepairedTexts)
            return;
    }
}

} // namespace

XmpPointer parsePacket(std::string_view packet)
{
    const std::string readable = readableByLibrary(packet);
    XmpPointer parsed(xmp_new(readable.data(), readable.size()), xmp_free);
    if (!parsed) {
        const std::string repaired = repairedAfterStamping(readable);
        parsed.reset(xmp_new(repaired.data(), repaired.size()));
    }
    if (!parsed || readable.size() == packet.size())
        return parsed;
    for (const TextArray &array : arraysWithThirdItem(parsed.get())) {
        // A packet may have such an item of its own, with a text.
        if (itemOf(parsed.get(), array, thirdItem) != "")
            continue;
        const std::optional<std::string> text = itemOf(parsed.get(), array, defaultItem);
        if (text && text != itemOf(parsed.get(), array, languageItem))
            xmp_set_array_item(parsed.get(), array.schema.c_str(), array.path.c_str(), thirdItem, text->c_str(), 0);
        else
            xmp_delete_property(parsed.get(), array.schema.c_str(), (array.path + "[3]").c_str());
    }
    return parsed;
}

XmpPointer packetOfFile(_XmpFile *file)
{
    XmpPointer packet(xmp_files_get_new_xmp(file), xmp_free);
    const Text raw = newText();
    if (!packet || !xmp_files_get_xmp_xmpstring(file, raw.get(), nullptr))
        return packet;
    const std::string_view bytes = xmp_string_cstr(raw.get());
    const bool isReadRight = readableByLibrary(bytes).size() == bytes.size();
    const XmpPointer sound(isReadRight ? nullptr : parsePacket(bytes).release(), xmp_free);
    if (!sound)
        return packet;
    correctTexts(packet.get(), bytes, sound.get());
    for (const TextArray &array : arraysWithThirdItem(sound.get())) {
        const std::optional<std::string> text = itemOf(sound.get(), array, defaultItem);
        const std::optional<std::string> other = itemOf(sound.get(), array, languageItem);
        const bool isUnchanged = text && other && text != other && itemOf(packet.get(), array, defaultItem) == text &&
                                 itemOf(packet.get(), array, languageItem) == other;
        if (!isUnchanged)
            continue;
        xmp_set_localized_text(packet.get(), array.schema.c_str(), array.path.c_str(), "", undeterminedLanguage, text->c_str(),
                               0);
        xmp_set_array_item(packet.get(), array.schema.c_str(), array.path.c_str(), languageItem, other->c_str(), 0);
    }
    return packet;
}

bool holdSameTexts(_Xmp *first, _Xmp *second)
{
    return textsOf(first) == textsOf(second);
}

bool setTextInLanguage(_Xmp *packet, const std::string &schema, const std::string &property, const std::string &generic,
                       const std::string &language, const std::string &text)
{
    const TextArray array{schema, property};
    const std::optional<std::string> first = itemOf(packet, array, defaultItem);
    const bool isAlone = first && !itemOf(packet, array, languageItem);
    if (isAlone && language != defaultLanguage && *first != text)
        xmp_set_localized_text(packet, schema.c_str(), property.c_str(), "", undeterminedLanguage, first->c_str(), 0);
    return xmp_set_localized_text(packet, schema.c_str(), property.c_str(), generic.c_str(), language.c_str(), text.c_str(), 0);
}

} // namespace ZECore
