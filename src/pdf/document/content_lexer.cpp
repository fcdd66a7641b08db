/*
 * Splits a content stream into operations, each a run of operands with the operator behind it.
 * Next drives this: plain words come from TakeWord, and what starts with a delimiter goes through
 * TakeObject to the object parser. They share one read position, and the texts they give are views
 * into the stream. After the operator ID the caller has to turn to TakeImageData, because image
 * data does not follow the syntax that Next reads.
 */
#include "pdf/document/content_lexer.h"

#include "pdf/objects/parser.h"

#include <algorithm>

void GOContentLexer::SkipSpace()
{
    while (position_ < text_.size()) {
        // A comment reaches up to its line end. Without one, find_first_of gives npos, which the
        // minimum turns into the end of the text.
        if (text_[position_] == '%')
            position_ = std::min(text_.find_first_of("\r\n", position_), text_.size());
        else if (ClassOf(text_[position_]) == GACharClass::Space)
            ++position_;
        else
            return;
    }
}

std::string_view GOContentLexer::TakeWord()
{
    const std::size_t start = position_;
    while (position_ < text_.size() && ClassOf(text_[position_]) == GACharClass::Regular)
        ++position_;
    return text_.substr(start, position_ - start);
}

// Readers differ on malformed numbers, so these count as unknown operators and stay as they are.
static bool isPlainNumber(std::string_view word)
{
    // The word must not be empty, as word[0] is read at once. "-.5" passes with one digit and one
    // point, while "." has no digit and "1.2.3" has two points.
    int digits = 0;
    int points = 0;
    for (const char character : word.substr(word[0] == '+' || word[0] == '-' ? 1 : 0)) {
        if (character == '.')
            ++points;
        else if (character >= '0' && character <= '9')
            ++digits;
        else
            return false;
    }
    return digits > 0 && points <= 1;
}

static GError getSyntaxFault(std::string_view text)
{
    if (text.starts_with('['))
        return GError::UnterminatedArray;
    return text.starts_with("<<") ? GError::BadInlineDictionary : GError::UnknownCharacter;
}

bool GOContentLexer::TakeObject(GOOperation &operation)
{
    GAParser parser(text_, position_);
    try {
        operation.operands.push_back(parser.ParseObject());
        position_ = parser.GetPosition();
        return true;
    } catch (const GException &) {
        constexpr int mostFaults = 500;
        operation.fault = getSyntaxFault(text_.substr(position_));
        // Bytes with so many faults are no page contents, and finding each one may take long.
        if (++faults_ == mostFaults) {
            position_ = text_.size();
            return false;
        }
        // At least one byte is skipped, so that Next gets on even when the parser stopped where it
        // began.
        const std::size_t end = std::clamp<std::size_t>(parser.GetPosition(), position_ + 1, text_.size());
        // If the failed stretch begins with a string, or no closing parenthesis lies behind it, a
        // '(' inside it takes the rest of the text along.
        const bool endsInOpenString = text_[position_] == '(' || lastStringEnd_ == text_.npos || lastStringEnd_ < end;
        position_ = endsInOpenString && text_.substr(position_, end - position_).find('(') != text_.npos ? text_.size() : end;
        return false;
    }
}

bool GOContentLexer::Next(GOOperation &operation)
{
    constexpr std::size_t mostOperands = 512;
    operation.name = {};
    operation.operands.clear();
    operation.fault.reset();
    SkipSpace();
    const std::size_t start = position_;
    // At 512 operands the loop stops without a name, and the next call goes on from there.
    for (; position_ < text_.size() && operation.operands.size() < mostOperands; SkipSpace()) {
        const std::string_view word = TakeWord();
        if (word.empty()) {
            if (!TakeObject(operation))
                break;
        } else if (isPlainNumber(word) || word == "true" || word == "false" || word == "null") {
            // Parsing the word alone keeps the parser from looking at the bytes behind it.
            operation.operands.push_back(GAParser(word).ParseObject());
        } else {
            operation.name = word;
            break;
        }
    }
    // Space and comments before the first operand are left out. "1 0 0 rg" gives three operands,
    // the name "rg" and all eight characters as text.
    operation.text = text_.substr(start, position_ - start);
    return position_ > start;
}

// The letters may also occur inside the data. What follows the real operator is text again.
bool GOContentLexer::IsImageEnd(std::size_t position) const
{
    constexpr std::size_t checked = 8;
    if (text_.substr(position, 2) != "EI")
        return false;
    // Only bytes before a '(' are checked, as a string may hold any byte. "EI\nQ" passes, while
    // "EIx" fails because the x continues the word.
    const std::string_view after = text_.substr(position + 2, checked);
    const auto isText = [](char byte) { return (byte >= ' ' && byte <= '~') || byte == '\n' || byte == '\r' || byte == '\t'; };
    return after.empty() ||
           (ClassOf(after[0]) != GACharClass::Regular && std::ranges::all_of(after.substr(0, after.find('(')), isText));
}

std::optional<std::string_view> GOContentLexer::TakeImageData(std::optional<std::uint64_t> length, bool isASCII85)
{
    const bool hasLongLineEnd = text_.substr(position_).starts_with("\r\n");
    std::size_t start = std::min(position_ + (hasLongLineEnd ? 2 : 1), text_.size());
    // Comparing with what is left of the text avoids the overflow that start + *length could have.
    if (length && *length <= text_.size() - start) {
        // After a carriage return, a line feed belongs to the same line end, or it is the first sample.
        for (const std::size_t first : {start, std::min(position_ + 1, start)}) {
            // The given length is believed only if EI follows the data. Otherwise the search below
            // decides.
            if (GAParser parser(text_, first + *length); parser.TakeKeyword("EI")) {
                position_ = parser.GetPosition();
                return text_.substr(first, *length);
            }
        }
    }
    std::size_t end = start;
    // The letters EI can occur within ASCII85 data, so the search for them starts at the end mark
    // "~>".
    if (isASCII85 && mayHaveASCII85End_) {
        end = text_.find("~>", start);
        mayHaveASCII85End_ = end != text_.npos;
    }
    for (end = text_.find("EI", mayHaveASCII85End_ ? end : start); end != text_.npos; end = text_.find("EI", end + 1)) {
        if (IsImageEnd(end)) {
            position_ = end + 2;
            return text_.substr(start, end - start);
        }
    }
    return std::nullopt;
}

std::string_view GOContentLexer::TakeRestFrom(const GOOperation &operation)
{
    // The operation must come from this lexer, because the offset is the distance between two
    // pointers into the same text.
    position_ = text_.size();
    return text_.substr(operation.text.data() - text_.data());
}
