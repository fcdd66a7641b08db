#pragma once

#include "foundation/errors/exception.h"
#include "foundation/files/path_name.h"
#include "foundation/geometry/rect.h"
#include "foundation/streams/stream.h"

#include <map>
#include <span>
#include <string>
#include <vector>

// The words behind a command's name, "key=value" among them told apart.
class GProbeArguments
{
public:
    GProbeArguments(std::span<const std::string> words, std::string password);

    // Takes the next word. Throws "NAME is missing" when none is left.
    const std::string &Take(const char *name);

    std::string TakeOr(const std::string &standard = {});
    bool IsEmpty() const { return next_ == words_.size(); }
    int TakeNumber(const char *name);
    double TakeReal(const char *name);
    GRect TakeRect();

    // Takes a path and makes it absolute.
    GPathName TakePath(const char *name);

    bool Has(const std::string &key) const { return values_.contains(key); }
    std::string GetValue(const std::string &key, const std::string &standard = {}) const;
    int GetNumber(const std::string &key, int standard) const;
    const std::map<std::string, std::string> &GetValues() const { return values_; }
    const std::string &GetPassword() const { return password_; }

private:
    std::vector<std::string> words_;
    std::size_t next_ = 0;
    std::map<std::string, std::string> values_;
    std::string password_;
};

struct GProbeException : GCustomException
{
    explicit GProbeException(std::string text) : GCustomException(GError::General, std::move(text)) {}
};

struct GProbeCommand
{
    std::string name;
    std::string arguments;
    void (*run)(GProbeArguments &arguments);
};

// One list a family. Results go to standard output.
std::span<const GProbeCommand> GetFontCommands();
std::span<const GProbeCommand> GetFoundationCommands();
std::span<const GProbeCommand> GetObjectCommands();
std::span<const GProbeCommand> GetPageCommands();
std::span<const GProbeCommand> GetInteractiveCommands();
std::span<const GProbeCommand> GetContentCommands();

// Reads all of standard input.
std::string ReadInput();

// Writes a stream to standard output piece by piece, whatever its size.
void Print(GInStream &source);
