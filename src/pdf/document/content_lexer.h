#pragma once

#include "pdf/objects/value.h"

// One operator of a content stream with its operands.
struct GOOperation
{
    // It is empty for operands that no operator follows, and for text that cannot be read.
    std::string_view name;
    std::vector<GAObject> operands;

    // The operands and the operator as they stand in the stream.
    std::string_view text;

    // What kept the text from being read.
    std::optional<GError> fault;
};

// Cuts a content stream into operations. The text must outlive the lexer and what it gives.
class GOContentLexer
{
public:
    explicit GOContentLexer(std::string_view text) : text_(text), lastStringEnd_(text.rfind(')')) {}

    // Returns false at the end of the text.
    bool Next(GOOperation &operation);

    // Call this after the operator ID. Returns the data of the image and skips the operator EI, or gives nothing when there
    // is none. `length` is the size of the data where it is known.
    std::optional<std::string_view> TakeImageData(std::optional<std::uint64_t> length, bool isASCII85);

    // Skips the rest of the text, and returns all that was read from the start of this operation on.
    std::string_view TakeRestFrom(const GOOperation &operation);

private:
    void SkipSpace();
    std::string_view TakeWord();
    bool TakeObject(GOOperation &operation);
    bool IsImageEnd(std::size_t position) const;

    std::string_view text_;

    // The last closing parenthesis, or npos.
    std::size_t lastStringEnd_;

    // False once the rest of the text has been searched in vain, which very many images would otherwise do again.
    bool mayHaveASCII85End_ = true;

    std::size_t position_ = 0;
    int faults_ = 0;
};
