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

    const std::string &GetNativeString() const { return path_; }
    bool IsEmpty() const { return path_.empty(); }
    bool IsRelative() const;
    void CheckAbsolute() const; // else 40068
    std::string GetFileName() const;
    std::string GetBaseName() const;  // without the last "." and what follows; a first "." stays
    std::string GetExtension() const; // without its "."
    void SetExtension(std::string_view extension);
    GPathName GetFolder() const;
    GPathName Join(std::string_view relative) const; // an absolute second path: 40066

    bool IsFile() const; // links followed; missing or empty: false
    bool IsFolder() const;
    bool CreateFolder() const; // with its parents; false when it was there
    bool DeleteFile() const;   // false when there was none
    void CopyFile(const GPathName &target, bool overwrite) const;
    GDateTime GetModificationTime() const;

    static std::string ReplaceIllegalFileNameChars(std::string name, char replacement); // : / \ * ? " < > |
    auto operator<=>(const GPathName &) const = default;

private:
    std::string path_;
};
