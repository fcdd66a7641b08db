#pragma once

#include "pdf/objects/document.h"

enum class GOXMPKind { Text, Date, Localized, List, OrderedList };

// The metadata packet of a document's catalog. Dates go in and out as PDF dates, lists as texts with "," in between.
class GOXMPMetadata
{
public:
    explicit GOXMPMetadata(const GADoc &document); // none, or an unreadable packet: empty

    std::optional<std::string> Get(std::string_view schema, std::string_view name, GOXMPKind kind) const;
    void Set(std::string_view schema, std::string_view name, GOXMPKind kind, std::string_view text); // 1119500, 1119503, 1119504
    void Delete(std::string_view schema, std::string_view name);
    void Store(GADoc document) const; // as one readable stream; 1119505

private:
    std::shared_ptr<void> packet_;
};
