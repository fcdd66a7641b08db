#pragma once

#include "pdf/postscript/interpreter/object.h"

#include <map>
#include <set>

// Keeps the text of the value that follows the first literal occurrence of a watched name, so that procedures can be
// written into another font program.
class PSSourceCapture
{
public:
    void Watch(std::string_view key) { watched_.emplace(key); }

    // True while the tokens of this file belong to a watched value.
    bool IsCollectingFrom(const PSFile &file) const { return source_ == &file; }

    // Takes a token of an executed file and, while collecting, the scanner's transcript of it.
    void OnToken(const PSFile &file, const PSObject &token, std::string_view transcript);

    // Returns "" when no complete value has followed the key.
    std::string GetText(std::string_view key) const;

private:
    std::set<std::string, std::less<>> watched_;
    std::map<std::string, std::string, std::less<>> captured_;
    const PSFile *source_ = nullptr;
    std::string key_;
    std::string text_;
    int depth_ = 0;
};
