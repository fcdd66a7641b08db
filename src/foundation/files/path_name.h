#pragma once

#include "foundation/text/date_time.h"

#include <compare>
#include <string>
#include <string_view>

// A path as the system has it, byte for byte. "//", "/./" and a last "/" are dropped; ".." stays, since links may lie in
// between. Operations on files throw GSystemException where the system refuses.
class GPathName
{
public:
    GPathName() = default;
    explicit GPathName(std::string_view native);

    // Takes the path of a file specification. Throws URLNotSupported for an address that begins with "http://" or "ftp://".
    static GPathName FromURL(std::string_view url);

    static GPathName GetCurrentFolder();

    // Returns the file of the running program.
    static GPathName GetProcessFile();

    const std::string &GetNativeString() const { return path_; }
    bool IsEmpty() const { return path_.empty(); }
    bool IsRelative() const;

    // Throws InvalidPath unless the path is absolute.
    void CheckAbsolute() const;

    std::string GetFileName() const;
    void SetFileName(std::string_view name);

    // Returns the file name without its extension. A leading "." does not begin an extension.
    std::string GetBaseName() const;

    // Returns the extension without its ".".
    std::string GetExtension() const;

    void SetExtension(std::string_view extension);
    GPathName GetFolder() const;

    // Appends a relative path. Throws PathNotRelative for an absolute one.
    GPathName Join(std::string_view relative) const;

    // Both follow links, and answer false for an empty path or a missing entry.
    bool IsFile() const;
    bool IsFolder() const;

    // Creates the folder with its parents. Returns false when it existed.
    bool CreateFolder() const;

    // Returns false when there was no file.
    bool DeleteFile() const;

    void CopyFile(const GPathName &target, bool overwrite) const;

    // Creates an empty file, and its folder when that is missing. Returns false when the file existed.
    bool CreateNewFile() const;

    // Gives the file another name in its folder, which this path then has too. Another file is never replaced.
    void RenameFile(std::string_view name);

    // Returns where a symbolic link leads, and any other path as it is.
    GPathName ResolveIfLink() const;

    // Read-only means that the file's mode lets nobody write. Taking that back lets its owner write.
    bool IsReadOnly() const;
    void SetReadOnly(bool readOnly) const;

    GDateTime GetModificationTime() const;

    // Returns the time of the last modification where the file system does not know when the file was made.
    GDateTime GetCreationTime() const;

    // Replaces each of : / \ * ? " < > | in a name, and zero bytes, at which the system would cut the name off.
    static std::string ReplaceIllegalFileNameChars(std::string name, char replacement);

    auto operator<=>(const GPathName &) const = default;

private:
    std::string path_;
};
