#include "foundation/files/folder_iterator.h"

#include "foundation/errors/exception.h"

#include <algorithm>
#include <filesystem>
#include <tuple>

static std::string toLower(const std::string &name)
{
    std::string lower = name;
    std::ranges::transform(lower, lower.begin(), [](char c) { return c >= 'A' && c <= 'Z' ? static_cast<char>(c + 32) : c; });
    return lower;
}

static void list(const std::string &folder, bool recursive, std::vector<GPathName> &found)
{
    // Each entry is the name in lower case, the name itself, and whether it is a folder.
    std::vector<std::tuple<std::string, std::string, bool>> entries;
    for (const auto &entry : std::filesystem::directory_iterator(folder)) {
        const std::string name = entry.path().filename().native();
        entries.emplace_back(toLower(name), name, !entry.is_symlink() && entry.is_directory());
    }
    std::ranges::sort(entries);
    for (const auto &[lower, name, isFolder] : entries) {
        found.push_back(GPathName(folder).Join(name));
        if (recursive && isFolder)
            list(found.back().GetNativeString(), true, found);
    }
}

std::vector<GPathName> ListFolder(const GPathName &folder, bool recursive)
{
    const GExceptionContext context(folder.GetNativeString());
    std::vector<GPathName> found;
    try {
        list(folder.GetNativeString(), recursive, found);
    } catch (const std::filesystem::filesystem_error &error) {
        throw GSystemException(error.code().value());
    }
    return found;
}
