/*
 * Builds a Type1Font from the text of a font program by matching token patterns instead of running
 * the program. ReadUpTo passes each token to Interpret, which acts on it and the three tokens
 * before it. The clear text is read as far as "currentfile eexec"; the rest is then decrypted and
 * read by the same loop, with the scopes and definitions found so far still in force. A stack of
 * scopes tells Define which dictionary an entry belongs to. Tokens are views, so the scanned text
 * has to outlive them, and what goes into the font is copied.
 */
#include "pdf/postscript/charstrings/syntax.h"
#include "pdf/postscript/errors.h"
#include "pdf/postscript/multiplemaster/type1_program.h"
#include "pdf/postscript/multiplemaster/value_text.h"
#include "pdf/postscript/type1/cipher.h"
#include "pdf/postscript/writers/unwrap.h"

#include <algorithm>
#include <set>

namespace Facet {
namespace {

// No dictionary of a font has more entries than there can be glyphs.
constexpr std::size_t kMostEntries = 65536;

bool contains(std::string_view text, std::string_view part)
{
    return text.find(part) != text.npos;
}

// Returns the integer that stands in front of the first occurrence of a text.
std::int64_t integerBefore(std::string_view text, std::string_view following)
{
    // If the text is missing, the digits at the very end count instead. With "/fbufstr 512 string
    // put" and " string put", the front ends in "512", which gives 512. Without digits the result
    // is 0.
    const std::string_view front = text.substr(0, text.find(following));
    return std::max(ReadInteger(front.substr(front.find_last_not_of("0123456789") + 1)).value_or(0), 0);
}

// Recognises the statements of a font program by their last few tokens.
class ProgramReader
{
public:
    explicit ProgramReader(bool isIncluded) : isIncluded_(isIncluded) {}

    // Moves the font out at the end, so a reader serves for one program.
    Type1Font Read(std::string_view program)
    {
        scanner_ = TextScanner(program);
        if (ReadUpTo("eexec")) {
            const std::string decrypted = DecryptRest();
            // The font is defined behind its last glyph, so a program that never does it has lost glyphs.
            if (!contains(decrypted, "definefont"))
                throw GFException(GFError::InvalidType1Font);
            // The scanner and recent_ now look into this local string, so the second pass has to
            // end within this block. Clearing recent_ keeps clear-text tokens from counting as the
            // ones before the first decrypted token.
            scanner_ = TextScanner(decrypted);
            recent_ = {};
            ReadUpTo("closefile");
        }
        // A synthetic font may define no glyphs itself; those of its base font then take their
        // place.
        if (font_.glyphs.empty())
            font_.glyphs = std::move(includedGlyphs_);
        return std::move(font_);
    }

private:
    // The member pointer picks the same dictionary from either set, font_.dicts or font_.blend.
    struct Scope
    {
        bool isBlend = false;
        Definitions FontDictionaries::*dict = &FontDictionaries::font;
    };

    // Returns false when the text ends without "currentfile" and that word.
    bool ReadUpTo(std::string_view word)
    {
        for (std::string_view token = scanner_.Next(); !token.empty(); token = scanner_.Next()) {
            if (token == word && recent_[0] == "currentfile")
                return true;
            // Attributes are left out of recent_, so in "/FontBBox {0 0 9 9} readonly def" the
            // value still stands directly before "def" and the name before that.
            if (token == "readonly" || token == "noaccess" || token == "executeonly" || token == "bind")
                continue;
            // Interpret has to come before the shift, because it expects recent_[0] to be the
            // token before this one.
            Interpret(token);
            std::shift_right(recent_.begin(), recent_.end(), 1);
            recent_[0] = token;
        }
        return false;
    }

    // The zeros and "cleartomark" behind the encrypted part are decrypted as well, but the reader
    // stops at "closefile" before it gets to them. The lead bytes carry no text and are dropped.
    std::string DecryptRest() const
    {
        std::string_view rest = scanner_.GetRest();
        while (!rest.empty() && IsEexecSpace(rest[0]))
            rest.remove_prefix(1);
        const std::string cipher = IsHexadecimalEexec(rest) ? TakeHexBytes(rest, rest.size()) : std::string(rest);
        return Type1Decrypt(cipher, kEexecKey).erase(0, kCipherLeadBytes);
    }

    void Interpret(std::string_view token)
    {
        // Until a charstring reader has been found its name is empty, which no token matches. The
        // bottom scope is never popped, so scopes_.back() stays valid however many "end" tokens
        // come.
        if (token == charstringReader_)
            ReadCharstring();
        else if (definers_.contains(token))
            Define();
        else if (token == "begin")
            Begin();
        else if (token == "end" && scopes_.size() > 1)
            scopes_.pop_back();
        else if (token == "put")
            Put();
        else if (token == "array" && recent_[1] == "/Encoding")
            BeginEncoding();
        else if (token == "if" && contains(recent_[0], "/fbufstr "))
            ReadIncludedFont(recent_[0]);
        else if (token == "/Blend")
            mentioned_.isBlend = true;
        else if (token == "/Private" || token == "/FontInfo")
            mentioned_.dict = token == "/Private" ? &FontDictionaries::privateDict : &FontDictionaries::fontInfo;
    }

    // The names in front of "begin" tell which dictionary it is, as in "3 index /Blend get /Private get begin".
    void Begin()
    {
        // FontInfo opened directly inside Blend doesn't mention Blend again, as in "/Blend 3 dict
        // dup begin /FontInfo 14 dict dup begin", so it takes that from the scope around it.
        if (mentioned_.dict == &FontDictionaries::fontInfo && scopes_.back().isBlend)
            mentioned_.isBlend = true;
        if (scopes_.size() < kMostEntries)
            scopes_.push_back(mentioned_);
        mentioned_ = {};
    }

    void Define()
    {
        // A definition uses up the names mentioned before it. After "/Private 14 dict def" the
        // next "begin" must not be taken for Private. It also ends the filling of an encoding.
        mentioned_ = {};
        fillsEncoding_ = false;
        // Only a value of one token is stored. In "/Private 14 dict def" the token at this place
        // is "14", so nothing is.
        if (!recent_[1].starts_with('/'))
            return;
        const std::string_view key = recent_[1].substr(1);
        const std::string_view value = recent_[0];
        Definitions &dict = (scopes_.back().isBlend ? font_.blend : font_.dicts).*scopes_.back().dict;
        if (dict.GetCount() == kMostEntries)
            throw GFException(GFError::InvalidType1Font);
        dict.Set(key, std::string(value));

        // Some entries steer how later text is read. lenIV has to be known before the first
        // charstring is decrypted. The first procedure that reads a string from currentfile names
        // the token that introduces binary data, such as RD or -|. A procedure that does nothing
        // but define makes its name work like "def".
        if (key == "lenIV")
            lenIV_ = ReadInteger(value).value_or(lenIV_);
        else if (key == "Encoding")
            ReadEncodingArray(value);
        else if (charstringReader_.empty() && contains(value, "string currentfile") && contains(value, "readstring"))
            charstringReader_ = key;
        else if (value == "{noaccess def}" || value == "{ noaccess def }" || value == "{def}")
            definers_.emplace(key);
    }

    void BeginEncoding()
    {
        // The first encoding wins. A later one is not filled, so its "put" statements leave the
        // first untouched.
        fillsEncoding_ = !font_.encoding;
        if (fillsEncoding_)
            font_.encoding.emplace();
    }

    void Put()
    {
        mentioned_ = {};
        // In "dup 65 /A put" the latest token is "/A", then "65", then "dup", so code 65 gets "A".
        // Anything that is not an integer becomes -1 and fails the range test.
        const int code = ReadInteger(recent_[1]).value_or(-1);
        if (fillsEncoding_ && recent_[2] == "dup" && code >= 0 && code < std::ssize(*font_.encoding) &&
            recent_[0].starts_with('/'))
            (*font_.encoding)[code] = recent_[0].substr(1);
    }

    void ReadEncodingArray(std::string_view value)
    {
        // A value such as StandardEncoding is no array, so the encoding stays without a value,
        // which stands for just that. Codes beyond a short array keep "".
        const std::optional<std::vector<std::string_view>> names = ReadElements(value);
        if (!names || font_.encoding)
            return;
        font_.encoding.emplace();
        for (std::size_t code = 0; code < std::min(names->size(), font_.encoding->size()); ++code)
            if ((*names)[code].starts_with('/'))
                (*font_.encoding)[code] = (*names)[code].substr(1);
    }

    // "dup 5 12 RD" or "/A 12 RD", then one blank and that many bytes.
    void ReadCharstring()
    {
        const int length = ReadInteger(recent_[0]).value_or(-1);
        if (length < 0)
            return;
        // The bytes are taken raw, since binary data may contain brackets or percent signs that
        // would mislead the scanner.
        scanner_.Take(1);
        std::string charstring = DecryptCharstring(scanner_.Take(length), lenIV_);
        if (recent_[1].starts_with('/')) {
            if (font_.glyphs.size() == kMostEntries)
                throw GFException(GFError::InvalidType1Font);
            font_.glyphs.push_back({std::string(recent_[1].substr(1)), std::move(charstring)});
        } else if (const std::optional<int> number = ReadInteger(recent_[1])) {
            // The number is checked before it sizes the vector, so a stray one can't demand a huge
            // allocation. Subrs may come in any order: number 5 in an empty list makes six places,
            // of which the first five stay without a value. A repeated number replaces the earlier
            // charstring.
            if (*number < 0 || *number >= kMostSubrs)
                throw GFException(GFError::InvalidType1Font);
            font_.subrs.resize(std::max<std::size_t>(font_.subrs.size(), *number + 1));
            font_.subrs[*number] = std::move(charstring);
        }
    }

    // A synthetic font carries its base font behind a procedure that skips it, in pieces, when the printer has it already.
    void ReadIncludedFont(std::string_view procedure)
    {
        // The procedure tells how many bytes it would skip. With 91 pieces of 512 bytes and a last
        // one of 217 that is 91 * 512 + 217 = 46809. The sum is made in 64 bits, which the product
        // of two ints can't overflow.
        const std::string_view skipping = procedure.substr(procedure.find("/fbufstr "));
        const std::int64_t pieceSize = integerBefore(skipping, " string put");
        const std::int64_t pieces = integerBefore(skipping, " {currentfile fbufstr");
        scanner_.Take(scanner_.GetRest().starts_with("\r\n") ? 2 : 1);
        const std::string_view included = scanner_.Take(pieces * pieceSize + integerBefore(skipping, " string readstring"));
        // Only the outermost reader opens an included font, so nesting ends after one level. Of
        // that font just the glyphs are kept.
        if (!isIncluded_)
            includedGlyphs_ = ProgramReader(true).Read(included).glyphs;
    }

    bool isIncluded_;
    Type1Font font_;
    std::vector<Glyph> includedGlyphs_;
    TextScanner scanner_{{}};

    // The tokens before the present one, the latest first, without those that only set attributes.
    std::array<std::string_view, 3> recent_;

    // Starts with the font dictionary, which stays at the bottom.
    std::vector<Scope> scopes_{Scope()};
    // What has been named since the last "begin", definition or "put". Begin turns it into a
    // scope.
    Scope mentioned_;
    std::string charstringReader_;
    std::set<std::string, std::less<>> definers_{"def", "ND", "|-"};
    int lenIV_ = kCipherLeadBytes;
    // True only while font_.encoding has a value, which Put relies on when it dereferences it.
    bool fillsEncoding_ = false;
};

} // namespace

// The view points into the stored value and lasts until that entry is changed or removed.
std::string_view Definitions::Get(std::string_view key) const
{
    const auto found = values_.find(key);
    return found == values_.end() ? std::string_view() : found->second;
}

// The keys are copies in sorted order, so a caller may change or remove entries while going
// through them.
std::vector<std::string> Definitions::GetKeys() const
{
    std::vector<std::string> keys;
    for (const auto &[key, value] : values_)
        keys.push_back(key);
    return keys;
}

Type1Font Type1Font::Read(std::string_view program)
{
    return ProgramReader(false).Read(program);
}

std::string_view Type1Font::GetName() const
{
    // The value is a literal name such as "/Abc", of which the part behind the slash is returned.
    // A value of another form counts as no name.
    const std::string_view value = dicts.font.Get("FontName");
    return value.starts_with('/') ? value.substr(1) : std::string_view();
}

} // namespace Facet
