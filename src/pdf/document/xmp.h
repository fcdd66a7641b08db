#pragma once

#include "pdf/objects/document.h"

enum class GOXMPKind { Text, Date, Localized, List, OrderedList };

// The metadata packet of a document's catalog. Dates go in and out as PDF dates, lists as texts with "," in between.
class GOXMPMetadata
{
public:
    // Reads the document's packet. A missing or unreadable one gives empty metadata.
    explicit GOXMPMetadata(const GADoc &document);

    // Makes a schema known, so that its properties can be set. Throws XMPBadValue or XMPFailed.
    static void RegisterNamespace(std::string_view schema, std::string_view prefix);

    // Replaces the metadata by those of a packet, or by empty ones when it cannot be parsed.
    void Parse(std::string_view packet);

    // False when the last packet could not be parsed.
    bool IsParsed() const { return isParsed_; }

    // Returns the packet. Throws XMPNotSerialized.
    std::string Serialize() const;

    // Of a text in several languages it returns the first one, which is the default.
    std::optional<std::string> Get(std::string_view schema, std::string_view name, GOXMPKind kind) const;

    // Replaces the whole property, so a text loses its other languages. Throws InvalidInfoString for a bad date, and XMPFailed,
    // XMPUnknownSchema or XMPBadValue.
    void Set(std::string_view schema, std::string_view name, GOXMPKind kind, std::string_view text);

    void Delete(std::string_view schema, std::string_view name);

    // Writes the packet as an uncompressed stream. Throws XMPNotSerialized.
    void Store(GADoc document) const;

private:
    std::shared_ptr<void> packet_;
    bool isParsed_ = true;
};
