/*
 * Runs a Type 1 font program in a PostScript interpreter and answers questions about the font it
 * leaves behind. The constructor runs the program, picks out the parts of the font, then checks
 * entries and sizes, so an object that exists has passed all of this. Later calls look things up
 * in those parts. Charstrings are decrypted when they are first asked for and kept, which lets the
 * getters hand out views. The overridden getters give subroutines and standard glyphs to code that
 * follows charstrings.
 */
#include "pdf/postscript/type1/type1_font.h"

#include "foundation/errors/limits.h"
#include "foundation/text/glyph_names.h"
#include "foundation/text/number_text.h"
#include "pdf/postscript/charstrings/syntax.h"
#include "pdf/postscript/interpreter/number_syntax.h"
#include "pdf/postscript/rounding.h"
#include "pdf/postscript/type1/cipher.h"
#include "pdf/postscript/type1/font_entries.h"

#include <algorithm>
#include <charconv>

GFType1Font::GFType1Font(std::string_view program)
{
    RunProgram(program);
    // FontInfo and Subrs may be missing, while Encoding, Private and CharStrings must be there. A
    // missing FontInfo leaves a null object, which Find tests for.
    fontInfo_ = FindPart(font_, "FontInfo", PSType::Dict).value_or(PSObject());
    encoding_ = GetPart("Encoding", PSType::Array);
    private_ = GetPart("Private", PSType::Dict);
    // The span outlives the local object it is taken from, so it depends on the elements being
    // stored outside that object.
    if (const std::optional<PSObject> subrs = FindPart(private_, "Subrs", PSType::Array))
        subrs_ = subrs->Elements();
    charStrings_ = GetPart("CharStrings", PSType::Dict);
    hints = ReadHintData(interpreter_, font_, private_);
    lenIV_ = ReadLenIV(interpreter_, private_);
    CheckRenderingEntries(interpreter_, font_);
    // Needs subrs_ and charStrings_ from above, and comes before anything is decrypted.
    CheckCharstringSizes();
}

// An error behind definefont does no harm, but a program that runs into a limit is not trusted.
void GFType1Font::RunProgram(std::string_view program)
{
    // Both captures have to be set up before Run, which is when the source text goes by.
    interpreter_.Capture("OtherSubrs");
    interpreter_.Capture("Erode");
    if (!interpreter_.Run(program)) {
        // Other errors are dropped here. If one struck before a font was defined, the caller gets
        // the missing-font error below and not the original one.
        const GFPostScriptException failure = interpreter_.GetFailure();
        if (failure.GetError() == PSError::Timeout || failure.GetError() == PSError::VMError)
            throw failure;
    }
    if (!interpreter_.GetLastFont())
        throw GFPostScriptException(PSError::InvalidFont, "PostScript program did not contain a font");
    font_ = *interpreter_.GetLastFont();
}

// A missing part gives an empty optional, but a part of the wrong type throws, so even optional
// parts have to be well formed.
std::optional<PSObject> GFType1Font::FindPart(const PSObject &dict, const std::string &key, PSType type) const
{
    const PSObject *part = interpreter_.Find(dict, key);
    if (!part)
        return {};
    if (!part->Is(type))
        throw GFPostScriptException(PSError::InvalidFont, "Type1 /" + key + " entry is of wrong type (should be " +
                                                              (type == PSType::Dict ? "dict)" : "array)"));
    return *part;
}

PSObject GFType1Font::GetPart(const std::string &key, PSType type) const
{
    if (const std::optional<PSObject> part = FindPart(font_, key, type))
        return *part;
    throw GFPostScriptException(PSError::InvalidFont, "Type1 font has no /" + key + " entry");
}

// A program can put one long string into every place, so what is copied out of it has a limit of its own.
void GFType1Font::CheckCharstringSizes() const
{
    static constexpr std::size_t kMostGlyphs = 65536;
    if (subrs_.size() > kMostSubrs || charStrings_.Dict().GetCount() > kMostGlyphs)
        throw GFException(GFError::InvalidType1Font);
    // Adds up lengths by place, not by distinct string: one string of 1000 bytes under 500 glyphs
    // counts as 500000. Entries that are no longer live count too, so the sum errs on the high
    // side.
    std::uint64_t total = 0;
    for (const PSObject &subr : subrs_)
        total += subr.length;
    for (const PSDict::Entry &entry : charStrings_.Dict().GetEntries())
        total += entry.value.length + (entry.key.Is(PSType::Name) ? entry.key.name->size() : 0);
    if (total > GLimits::Get().scriptMemory / 8)
        throw GFPostScriptException(PSError::VMError, "char string");
}

std::string_view GFType1Font::Decrypt(std::string_view stored) const
{
    // The key is the address and length of the stored bytes, so glyphs that share one string share
    // the result. A std::map does not move its elements when it grows, which keeps the returned
    // views valid while other charstrings are added.
    const auto [entry, isNew] = decrypted_.try_emplace({stored.data(), stored.size()});
    if (isNew)
        entry->second = DecryptCharstring(stored, lenIV_);
    return entry->second;
}

const PSObject *GFType1Font::Find(Dict dict, std::string_view key) const
{
    if (dict == Dict::FontInfo)
        return fontInfo_.Is(PSType::Dict) ? interpreter_.Find(fontInfo_, key) : nullptr;
    return interpreter_.Find(dict == Dict::Font ? font_ : private_, key);
}

// Goes by way of the shortest decimal text, so that 0.039625 does not come out as the 0.0396249 that a float holds.
static std::string realText(const PSObject &number)
{
    const std::string shortest = WriteNumber(number);
    double value = 0;
    std::from_chars(shortest.data(), shortest.data() + shortest.size(), value);
    return GNumberText::DoubleToText(value);
}

static std::string numberListText(const PSObject &array, GFType1Font::Form form)
{
    // No list in a font is longer, and the text of a longer one could outgrow the memory of the program that made it.
    static constexpr std::size_t kLongestList = 256;
    std::string text;
    for (const PSObject &element : array.Elements().first(std::min<std::size_t>(array.length, kLongestList))) {
        // The text ends at the first element that is not a number: [1 2 /x 3] gives "1 2".
        if (!element.IsNumber())
            break;
        text += text.empty() ? "" : " ";
        // Integers lose their fraction toward zero: 3.7 gives 3 and -3.7 gives -3.
        text += form == GFType1Font::Form::Integers ? std::to_string(ITruncate(element.Number())) : realText(element);
    }
    return text;
}

std::string GFType1Font::GetEntry(Dict dict, std::string_view key, Form form) const
{
    static constexpr std::size_t kLongestText = 65535;
    const PSObject *value = Find(dict, key);
    // Refers to value, which may be null at this point, so it must not be called before the test
    // below.
    const auto textIf = [&](PSType type) { return value->Is(type) ? GetTextForm(*value) : std::string(); };
    if (!value)
        return {};
    switch (form) {
    case Form::Text:
    case Form::Name:
        if (!value->Is(form == Form::Text ? PSType::String : PSType::Name))
            return {};
        return std::string(value->Text().substr(0, kLongestText));
    case Form::Integer:
        return textIf(PSType::Integer);
    case Form::Boolean:
        return textIf(PSType::Boolean);
    case Form::Real:
        return value->IsNumber() ? realText(*value) : std::string();
    // Integers and Reals end up here, and numberListText tells them apart by the form.
    default:
        return value->Is(PSType::Array) ? numberListText(*value, form) : std::string();
    }
}

const PSObject &GFType1Font::GetNumberArray(std::string_view key, std::size_t fewest, std::string_view detail) const
{
    const PSObject *array = Find(Dict::Font, key);
    if (!array)
        throw GFPostScriptException(PSError::Undefined, detail);
    // Extra elements are accepted. GetFontBBox cuts them off, whereas GetFontMatrixText writes
    // them as well.
    if (!array->Is(PSType::Array) || array->length < fewest || !std::ranges::all_of(array->Elements(), &PSObject::IsNumber))
        throw GFPostScriptException(PSError::TypeCheck, detail);
    return *array;
}

std::array<double, 4> GFType1Font::GetFontBBox() const
{
    std::array<double, 4> box;
    std::ranges::transform(GetNumberArray("FontBBox", box.size(), "Font BBox").Elements().first(box.size()), box.begin(),
                           &PSObject::Number);
    return box;
}

std::string GFType1Font::GetFontMatrixText() const
{
    return numberListText(GetNumberArray("FontMatrix", 6, "Font Matrix"), Form::Reals);
}

std::vector<std::string_view> GFType1Font::GetEncoding() const
{
    // A shorter encoding gives a shorter list, and elements behind code 255 are left out.
    std::vector<std::string_view> names(std::min<std::size_t>(encoding_.length, UINT8_MAX + 1));
    for (std::size_t code = 0; code < names.size(); ++code)
        if (encoding_.Elements()[code].Is(PSType::Name))
            names[code] = encoding_.Elements()[code].Text();
    return names;
}

std::vector<std::string_view> GFType1Font::GetGlyphNames() const
{
    std::vector<std::string_view> names;
    // An entry that is skipped here takes no glyph number, so numbers count usable charstrings,
    // not dictionary entries.
    for (const PSDict::Entry &entry : charStrings_.Dict().GetEntries())
        if (entry.live && entry.key.Is(PSType::Name) && entry.value.Is(PSType::String))
            names.push_back(entry.key.Text());
    // This is a swap and not a rotation: A, B, .notdef, C becomes .notdef, B, A, C, so B and C
    // keep their numbers and A gets number 2. Without .notdef the order stays as it is.
    if (const auto notdef = std::ranges::find(names, ".notdef"); notdef != names.end())
        std::iter_swap(names.begin(), notdef);
    return names;
}

std::string_view GFType1Font::GetStoredCharString(std::string_view glyph) const
{
    const PSObject *found = interpreter_.Find(charStrings_, glyph);
    // The detail text is the same for whichever glyph is missing, not just for .notdef.
    if (!found)
        throw GFPostScriptException(PSError::Undefined, "no notdef character in font");
    if (!found->Is(PSType::String))
        throw GFPostScriptException(PSError::TypeCheck, "char string");
    return found->Text();
}

CharstringRef GFType1Font::GetLocalSubr(int number) const
{
    // With no Subrs the span is empty and every number is refused.
    if (number < 0 || number >= std::ssize(subrs_))
        throw GFException(GFError::UnknownType1Subr, GFDetail::UnknownType1Subr, {std::to_string(number)});
    if (!subrs_[number].Is(PSType::String))
        throw GFException(GFError::InvalidType1Font);
    return {{GFSubr::Local, number}, Decrypt(subrs_[number].Text())};
}

CharstringRef GFType1Font::GetGlobalSubr(int number) const
{
    // Type 1 fonts have no global subroutines, so a call to one is an error whatever its number.
    throw GFException(GFError::UnknownType1Subr, GFDetail::UnknownType1Subr, {std::to_string(number)});
}

CharstringRef GFType1Font::GetStandardGlyph(int code) const
{
    // A code outside 0 to 255 is treated like a missing glyph. One that has no name in
    // StandardEncoding looks for .notdef.
    const PSObject *found =
        code >= 0 && code <= UINT8_MAX ? interpreter_.Find(charStrings_, GetStandardGlyphName(code)) : nullptr;
    if (!found || !found->Is(PSType::String))
        throw GFException(GFError::InvalidType1Font);
    return {{GFSubr::Glyph, code}, Decrypt(found->Text())};
}

std::string_view GetStandardGlyphName(int code)
{
    const std::string_view name = CodeToGlyphName(GEncoding::Standard, code);
    return name.empty() ? ".notdef" : name;
}
