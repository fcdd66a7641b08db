/*
 * Reads, edits and writes a document's XMP metadata through the Exempi library. A packet goes from
 * the catalog's stream through Parse into a library object, Get and Set work on that object, and
 * Store serializes it into a new stream. Guard items are added to the text before parsing and
 * removed after serializing, so the two steps must use the same language tag.
 */
#include "pdf/document/xmp.h"

#include "foundation/metadata/xmp_languages.h"
#include "foundation/metadata/xmp_limits.h"
#include "foundation/text/encoding.h"
#include "pdf/document/errors.h"

#include <exempi/xmp.h>
#include <exempi/xmperrors.h>

#include <algorithm>
#include <mutex>

static XmpPtr packetOf(const std::shared_ptr<void> &packet)
{
    return static_cast<XmpPtr>(packet.get());
}

static void startXMPLibrary()
{
    static std::once_flag started;
    // A start that throws leaves the flag unset, so the next caller tries again.
    std::call_once(started, [] {
        if (!xmp_init())
            throw GOSimpleException(GError::XMPNotStarted);
        xmp_register_namespace("http://www.npes.org/pdfx/ns/id/", "pdfxid:", nullptr);
    });
}

static std::string readPacket(const GADoc &document)
{
    try {
        const GAObject metadata = document.GetRoot().Get(kNameMetadata);
        if (metadata.GetType() != GAType::Stream)
            return {};
        constexpr std::uint64_t largestPacket = 16u << 20;
        return GAStream(metadata).GetData(largestPacket);
    } catch (const GException &) {
        // A failed read ends as an empty text, just like a missing stream. Parse accepts that as
        // empty metadata, so IsParsed stays true in both cases.
        return {};
    }
}

// The language of the items that keep texts in two languages apart for as long as the XMP library holds them.
static constexpr std::string_view guardLanguage = "x-guard";

GOXMPMetadata::GOXMPMetadata(const GADoc &document)
{
    startXMPLibrary();
    Parse(readPacket(document));
}

void GOXMPMetadata::Parse(std::string_view packet)
{
    XmpPtr parsed = nullptr;
    // A packet with too many properties is not handed to the library. It leaves `parsed` null and
    // is reported like one that the library could not parse.
    if (!packet.empty() && !HasTooManyProperties(packet)) {
        const std::string guarded = AddThirdItems(packet, guardLanguage);
        parsed = xmp_new(guarded.data(), guarded.size());
    }
    isParsed_ = parsed || packet.empty();
    // Copies of a GOXMPMetadata share one library object, so a Set on one shows in the others.
    // Parsing gives this copy an object of its own, and the last holder of the old one frees it.
    packet_.reset(parsed ? parsed : xmp_new_empty(), xmp_free);
}

namespace {
// Owns a string of the XMP library.
class Text
{
public:
    Text() : text_(xmp_string_new()) {}
    ~Text() { xmp_string_free(text_); }
    // A copy would free the same library string a second time.
    Text(const Text &) = delete;
    Text &operator=(const Text &) = delete;
    operator XmpStringPtr() const { return text_; }
    std::string Get() const { return xmp_string_cstr(text_); }

private:
    XmpStringPtr text_;
};
} // namespace

static std::optional<std::string> joinItems(XmpPtr packet, const char *schema, const char *name)
{
    std::optional<std::string> joined;
    const Text item;
    // XMP counts array items from 1. Items "a" and "b" give "a,b", while a property without items
    // gives nothing rather than an empty text.
    for (int index = 1; xmp_get_array_item(packet, schema, name, index, item, nullptr); ++index)
        joined = joined ? *joined + "," + item.Get() : item.Get();
    return joined;
}

static std::optional<std::string> getDate(XmpPtr packet, const char *schema, const char *name)
{
    XmpDateTime date{};
    if (!xmp_get_property_date(packet, schema, name, &date, nullptr))
        return std::nullopt;
    using namespace std::chrono;
    // A month or day of 0 counts as 1, so a date that states just the year 2024 becomes January 1,
    // 2024. A day that the calendar lacks, such as February 30, gives no date.
    const year_month_day day{year(date.year), month(std::max(date.month, 1)), std::chrono::day(std::max(date.day, 1))};
    if (!day.ok())
        return std::nullopt;
    // The sign makes zones west of UTC negative. Subtracting the zone turns local time into UTC:
    // 10:30 at +01:00 becomes 09:30, and the 60 minutes are passed along to keep the zone.
    const minutes zone = (hours(date.tzHour) + minutes(date.tzMinute)) * date.tzSign;
    const sys_seconds local = sys_days(day) + hours(date.hour) + minutes(date.minute) + seconds(date.second);
    return GDateTime(local - zone, zone).ToPDFString();
}

std::optional<std::string> GOXMPMetadata::Get(std::string_view schema, std::string_view name, GOXMPKind kind) const
{
    const std::string uri(schema);
    const std::string path(name);
    const XmpPtr packet = packetOf(packet_);
    const Text text;
    switch (kind) {
    case GOXMPKind::Date:
        return getDate(packet, uri.c_str(), path.c_str());
    case GOXMPKind::List:
    case GOXMPKind::OrderedList:
        return joinItems(packet, uri.c_str(), path.c_str());
    case GOXMPKind::Localized:
        if (xmp_get_array_item(packet, uri.c_str(), path.c_str(), 1, text, nullptr))
            return text.Get();
        return std::nullopt;
    case GOXMPKind::Text:
        if (xmp_get_property(packet, uri.c_str(), path.c_str(), text, nullptr))
            return text.Get();
    }
    return std::nullopt;
}

static void check(bool succeeded)
{
    if (succeeded)
        return;
    // The library remembers just its latest error, so no other library call may come between the
    // failed one and this.
    const int error = xmp_get_error();
    if (error == XMPErr_BadSchema)
        throw GOSimpleException(GError::XMPUnknownSchema);
    throw GOSimpleException(error == XMPErr_BadValue ? GError::XMPBadValue : GError::XMPFailed);
}

void GOXMPMetadata::RegisterNamespace(std::string_view schema, std::string_view prefix)
{
    // This method is static and may run before any constructor has started the library.
    startXMPLibrary();
    if (!xmp_register_namespace(std::string(schema).c_str(), std::string(prefix).c_str(), nullptr))
        throw GOSimpleException(xmp_get_error() == XMPErr_BadValue ? GError::XMPBadValue : GError::XMPFailed);
}

// Returns a date such as 2024-01-15T10:30:00+01:00. A PDF date has the same numbers in the same order.
static std::string makeDate(std::string_view pdfDate)
{
    const auto date = pdfDate.size() < 2 ? GDateTime() : GDateTime::FromPDFString(pdfDate);
    if (!date)
        throw GOSimpleException(GError::InvalidInfoString);
    // Writing the parsed date out again gives the loop below fixed positions to cut at. From
    // D:20240115103000+01'00' it makes 2024-01-15T10:30: and leaves 00+01'00' in `rest`. Dropping
    // the last apostrophe and turning the other into a colon completes 2024-01-15T10:30:00+01:00.
    const std::string pdfText = date->ToPDFString();
    std::string_view rest(pdfText);
    rest.remove_prefix(std::string_view("D:").size());
    std::string text;
    constexpr std::pair<int, char> parts[] = {{4, '-'}, {2, '-'}, {2, 'T'}, {2, ':'}, {2, ':'}};
    for (const auto &[length, separator] : parts) {
        text.append(rest.substr(0, length)).push_back(separator);
        rest.remove_prefix(length);
    }
    text += rest;
    if (text.ends_with('\''))
        text.pop_back();
    std::ranges::replace(text, '\'', ':');
    return text;
}

static void appendItems(XmpPtr packet, const char *schema, const char *name, std::uint32_t form, std::string_view list)
{
    // The start may equal the size, so an empty list appends one empty item and a trailing comma
    // adds one too. For "a,b" the starts are 0 and 2, and the next one, 4, ends the loop.
    for (std::size_t start = 0; start <= list.size();) {
        const std::string item(list.substr(start, list.find(',', start) - start));
        check(xmp_append_array_item(packet, schema, name, form, item.c_str(), 0));
        start += item.size() + 1;
    }
}

// Leaves out the characters that XML cannot hold. The line break of presentation programs, a vertical tab, becomes a space.
static std::string keepXMLCharacters(std::string_view text)
{
    std::string kept;
    while (!text.empty()) {
        const char32_t character = TakeCharacter(text);
        const bool isControl = character < ' ' && character != '\t' && character != '\n' && character != '\r';
        const bool isSurrogate = character >= 0xD800 && character <= 0xDFFF;
        if (!isControl && !isSurrogate && character != 0xFFFE && character != 0xFFFF)
            AppendCharacter(kept, character);
        else if (character == '\v')
            kept += ' ';
    }
    return kept;
}

void GOXMPMetadata::Set(std::string_view schema, std::string_view name, GOXMPKind kind, std::string_view text)
{
    const std::string uri(schema);
    const std::string path(name);
    // The value is made before the deletion, so a bad date throws while the old property is still
    // there. The deletion is needed because appendItems adds to an array that exists, and because
    // a localized text would keep its other languages.
    const std::string value = kind == GOXMPKind::Date ? makeDate(text) : keepXMLCharacters(text);
    Delete(schema, name);
    const XmpPtr packet = packetOf(packet_);
    switch (kind) {
    case GOXMPKind::Text:
    case GOXMPKind::Date:
        check(xmp_set_property(packet, uri.c_str(), path.c_str(), value.c_str(), 0));
        break;
    case GOXMPKind::Localized:
        check(xmp_set_localized_text(packet, uri.c_str(), path.c_str(), "", "x-default", value.c_str(), 0));
        break;
    case GOXMPKind::List:
        appendItems(packet, uri.c_str(), path.c_str(), XMP_PROP_ARRAY_IS_UNORDERED, value);
        break;
    case GOXMPKind::OrderedList:
        // The ordered flag is a bit of its own and needs the array bit beside it. The unordered
        // flag above is the array bit itself.
        appendItems(packet, uri.c_str(), path.c_str(), XMP_PROP_VALUE_IS_ARRAY | XMP_PROP_ARRAY_IS_ORDERED, value);
    }
}

void GOXMPMetadata::Delete(std::string_view schema, std::string_view name)
{
    xmp_delete_property(packetOf(packet_), std::string(schema).c_str(), std::string(name).c_str());
}

std::string GOXMPMetadata::Serialize() const
{
    constexpr int padding = 75;
    const Text packet;
    if (!xmp_serialize_and_format(packetOf(packet_), packet, 0, padding, "", "", 0))
        throw GOSimpleException(GError::XMPNotSerialized);
    return RemoveThirdItems(packet.Get(), guardLanguage);
}

void GOXMPMetadata::Store(GADoc document) const
{
    // Serializing comes before the catalog is touched, so the old metadata stays in place when it
    // throws.
    const GAStream stream(document, GADict{{kNameType, kNameMetadata}, {kNameSubtype, kNameXML}}, GBytes(Serialize()));
    document.GetRoot().Put(kNameMetadata, stream);
}
