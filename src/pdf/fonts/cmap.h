#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>

// Maps character codes to character ids. Copies share one map.
class GFCMap
{
public:
    // Reads the text of a CMap and skips what it does not understand.
    explicit GFCMap(std::string_view text);

    // Returns the name of the CMap that this one builds on, or "".
    std::string GetUseCMapName() const;

    // The parent is asked for the codes that this CMap lacks. A parent that builds on this CMap is ignored.
    void SetUseCMap(const GFCMap &parent);

    // Returns the id for a code that is this many bytes long, or 0 when it has none.
    int GetCID(std::uint32_t code, int bytes) const;

    // True while another copy of this CMap exists, which tells a cache that it is in use.
    bool IsShared() const { return imp_.use_count() > 1; }

private:
    struct Imp;
    std::shared_ptr<Imp> imp_;
};
