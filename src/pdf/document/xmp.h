#pragma once

#include "pdf/objects/document.h"

enum class GOXMPKind { Text, Date, Localized, List, OrderedList };

// The metadata packet of a document's catalog. Dates go in and out as PDF dates, lists as texts with "," in between.
class GOXMPMetadata
{
public:
    // Reads the packet. A missing or unreadable one gives empty metadata.
    explicit GOXMPMetadata(const GADoc &document);

    std::optional<std::string> Get(std::string_view schema, std::string_view name, GOXMPKind kind) const;

    // Throws XMPFailed, XMPUnknownSchema or XMPBadValue.
    void Set(std::string_view schema, std::string_view name, GOXMPKind kind, std::string_view text);

    void Delete(std::string_view schema, std::string_view name);

    // Writes the packet as an uncompressed stream. Throws XMPNotSerialized.
    void Store(GADoc document) const;

private:
    std::shared_ptr<void> packet_;
};
