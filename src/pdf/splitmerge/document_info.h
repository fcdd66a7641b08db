#pragma once

#include "pdf/document/document.h"

#include <array>

// The four entries that parts and merged files take over from their sources.
class GKeptInfo
{
public:
    explicit GKeptInfo(GODocument &source);

    // Drops the entries that differ from the other's.
    void KeepShared(const GKeptInfo &other);

    void ApplyTo(GODocument &target) const;

private:
    static constexpr std::array keys{kNameAuthor, kNameKeywords, kNameSubject, kNameTitle};
    std::array<std::string, keys.size()> texts_;
};
