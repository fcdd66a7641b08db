/*
 * Gives each test a folder of its own in the system's temporary place and removes it, with all its
 * content, when the object goes. Small helpers write, list and read files there.
 */
#pragma once

#include "foundation/files/bytes.h"
#include "foundation/files/places.h"

#include <filesystem>
#include <fstream>
#include <vector>

// A folder of its own for one test.
class TemporaryFolder
{
public:
    TemporaryFolder() : path_(MakeUniqueTempPath(GetWellKnownFolder(GPlace::Temp).Join("Cvn_XXXXXXXX")))
    {
        // A folder can't take a name that a file holds, so any file at the unique path goes first.
        path_.DeleteFile();
        path_.CreateFolder();
    }
    ~TemporaryFolder() { std::filesystem::remove_all(path_.GetNativeString()); }

    GPathName operator/(std::string_view name) const { return path_.Join(name); }
    GPathName Write(std::string_view name, std::string_view bytes) const
    {
        // The stream is a temporary, so the file is closed and complete before the path is
        // returned. A folder named in the path must exist already.
        std::ofstream(path_.Join(name).GetNativeString(), std::ios::binary) << bytes;
        return path_.Join(name);
    }
    std::vector<std::string> List() const
    {
        // The order is whatever the system gives, and only the top level is listed.
        std::vector<std::string> names;
        for (const auto &entry : std::filesystem::directory_iterator(path_.GetNativeString()))
            names.push_back(entry.path().filename());
        return names;
    }

private:
    GPathName path_;
};

inline std::string readAll(const GPathName &file)
{
    // The bytes end with this statement, so their content is copied into a string.
    return std::string(GBytes::OfFile(file).View());
}
