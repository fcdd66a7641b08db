#pragma once

#include "pdf/objects/value.h"

class GAStandardSecurityHandler;

// White space, delimiters and "#" become #20 and the like.
std::string EscapeName(std::string_view name);

// Appends a value as page contents hold it, such as "<< /W 10\n>>\n". References are followed, and a stream gives its dictionary.
// A value inside itself throws WrongObjectType.
void WriteInline(const GAObject &object, std::string &out);

// True for the Contents of a signature, which is never encrypted.
bool IsSignatureValue(const GADict &dict, GNameAtom key);

// Objects as files want them: as short as they can be. A token brings its own separator in front where it needs one.
class GAFileSyntax
{
public:
    explicit GAFileSyntax(const GAStandardSecurityHandler *security = nullptr) : security_(security) {}
    virtual ~GAFileSyntax() = default;

    // The owner is the indirect object around the value, as numbered in the new file.
    void Write(const GAObject &value, GAObjectID owner, std::string &out) const;
    void WriteStreamDict(const GAStream &stream, std::uint64_t length, GAObjectID owner, std::string &out) const;

protected:
    // Returns the identity under which a reference is written. Number 0 writes null.
    virtual GAObjectID GetIDInFile(GAObjectID reference) const { return reference; }

    void WriteEntries(const GADict &dict, std::optional<GNameAtom> except, GAObjectID owner, std::string &out) const;

private:
    void WriteString(const GAObject &string, GAObjectID owner, std::string &out) const;

    const GAStandardSecurityHandler *security_;
};
