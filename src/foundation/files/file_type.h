#pragma once

#include "foundation/files/path_name.h"

#include <optional>

// A kind of file, told by its extension.
struct GFileType
{
    static constexpr int unregistered = -1;

    // The code under which the kind is registered, or 0.
    int index = 0;

    // The code of the kind's name in messages.txt.
    int id = unregistered;
    std::string extension;

    // The four-letter codes of classic Mac OS.
    std::string creator = "????";
    std::string type = "TEXT";

    // Returns an empty text for an unregistered kind.
    std::string_view GetName() const;

    static std::optional<GFileType> FindByCode(int index);

    // Both ignore case. An unknown extension gives an unregistered kind.
    static GFileType FindByExtension(std::string_view extension);
    static GFileType FromPath(const GPathName &path) { return FindByExtension(path.GetExtension()); }
};
