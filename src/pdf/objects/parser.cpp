#include "pdf/objects/parser.h"

#include "foundation/filters/hex.h"
#include "pdf/objects/node.h"

#include <charconv>

static constexpr auto charClasses = [] {
    std::array<GACharClass, 256> classes{};
    for (const unsigned char space : {'\0', '\t', '\n', '\f', '\r', ' '})
        classes[space] = GACharClass::Space;
    for (const unsigned char delimiter : {'%', '(', ')', '/', '<', '>', '[', ']', '{', '}'})
        classes[delimiter] = GACharClass::Delimiter;
    return classes;
}();

GACharClass ClassOf(char character) noexcept
{
    return charClasses[static_cast<unsigned char>(character)];
}

static bool isDigit(int character)
{
    return character >= '0' && character <= '9';
}

void GAParser::Fail()
{
    throw GASimpleException(GError::ParserError);
}

inline int GAParser::Peek(std::uint64_t ahead) const
{
    return position_ + ahead < text_.size() ? static_cast<unsigned char>(text_[position_ + ahead]) : -1;
}

void GAParser::SkipSpace()
{
    for (; position_ < text_.size(); ++position_) {
        if (text_[position_] == '%')
            position_ = std::min(text_.find_first_of("\r\n", position_), text_.size() - 1);
        else if (ClassOf(text_[position_]) != GACharClass::Space)
            return;
    }
}

bool GAParser::TakeKeyword(std::string_view word)
{
    SkipSpace();
    if (text_.substr(std::min<std::uint64_t>(position_, text_.size()), word.size()) != word)
        return false;
    position_ += word.size();
    return true;
}

template<class Number>
bool GAParser::TakeDigits(Number &value)
{
    SkipSpace();
    const char *begin = text_.data() + std::min<std::uint64_t>(position_, text_.size());
    const auto [end, error] = std::from_chars(begin, text_.data() + text_.size(), value);
    if (error != std::errc())
        return false;
    position_ += end - begin;
    return true;
}

std::optional<std::uint64_t> GAParser::TakeTableNumber()
{
    std::uint64_t value = 0;
    const bool isNumber = TakeDigits(value) && ClassOf(static_cast<char>(Peek())) == GACharClass::Space;
    return isNumber ? std::optional(value) : std::nullopt;
}

std::optional<GAObjectID> GAParser::TakeHeader()
{
    const std::uint64_t before = position_;
    std::uint32_t number = 0;
    std::uint32_t generation = 0;
    if (TakeDigits(number) && TakeDigits(generation) && TakeKeyword("obj"))
        return GAObjectID{number, static_cast<std::uint16_t>(generation)};
    position_ = before;
    return std::nullopt;
}

bool GAParser::TakeStreamStart()
{
    const std::uint64_t before = position_;
    if (TakeKeyword("stream")) {
        while (Peek() == ' ' || Peek() == '\t')
            ++position_;
        if (Peek() == '\r')
            ++position_;
        if (Peek() == '\n')
            ++position_;
        return true;
    }
    position_ = before;
    return false;
}

GAObject GAParser::ParseObject()
{
    SkipSpace();
    switch (Peek()) {
    case '/':
        return ParseName();
    case '(':
        return ParseString();
    case '[':
        return ParseArray();
    case '<':
        return Peek(1) == '<' ? ParseDict() : ParseHexString();
    case '+':
    case '-':
    case '.':
        return ParseNumber();
    case -1:
    case ')':
    case '>':
    case ']':
    case '{':
    case '}':
        Fail();
    default:
        return isDigit(Peek()) ? ParseNumberOrReference() : ParseWord();
    }
}

GAObject GAParser::ParseNumberOrReference()
{
    const std::uint64_t before = position_;
    std::uint32_t number = 0;
    std::uint32_t generation = 0;
    if (TakeDigits(number) && ClassOf(static_cast<char>(Peek())) != GACharClass::Regular && TakeDigits(generation) &&
        TakeKeyword("R")) {
        const GAObjectID id{number, static_cast<std::uint16_t>(generation)};
        return number == 0 || number > GLimits::Get().objectNumber ? GAObject() : GANode::Reference(id);
    }
    position_ = before;
    return ParseNumber();
}

// Broken producers write "--5", "5-3" and "1.2.3": the first number that can be made out counts. Others write "9.5e-05", which
// the standard lacks but interpreters understand.
GAObject GAParser::ParseNumber()
{
    bool negative = false;
    for (; Peek() == '+' || Peek() == '-'; ++position_)
        negative |= Peek() == '-';
    const char *begin = text_.data() + position_;
    while (Peek() >= 0 && ClassOf(static_cast<char>(Peek())) == GACharClass::Regular)
        ++position_;
    const char *end = text_.data() + position_;

    std::int64_t whole = 0;
    const auto [rest, error] = std::from_chars(begin, end, whole);
    if (error == std::errc() && (rest == end || std::string_view(".eE").find(*rest) == std::string_view::npos))
        return negative ? -whole : whole;
    double value = 0;
    std::from_chars(begin, end, value);
    return negative ? -value : value;
}

// A keyword needs no space behind it.
GAObject GAParser::ParseWord()
{
    if (TakeKeyword("true"))
        return true;
    if (TakeKeyword("false"))
        return false;
    if (TakeKeyword("null"))
        return {};
    const std::uint64_t begin = position_;
    while (Peek() >= 0 && ClassOf(static_cast<char>(Peek())) == GACharClass::Regular)
        ++position_;
    const std::string_view word = text_.substr(begin, position_ - begin);
    for (const std::string_view keyword : {"endobj", "endstream", "stream", "obj", "xref", "trailer", "startxref"})
        if (word.starts_with(keyword)) {
            position_ = begin;
            Fail();
        }
    // Some producers write words such as "nan" in place of a number. They count as null.
    return {};
}

GNameAtom GAParser::ParseName()
{
    const std::uint64_t begin = ++position_;
    bool escaped = false;
    for (; Peek() >= 0 && ClassOf(static_cast<char>(Peek())) == GACharClass::Regular; ++position_)
        escaped |= Peek() == '#';
    const std::string_view raw = text_.substr(begin, position_ - begin);
    if (!escaped)
        return GNameAtom(raw);
    std::string name;
    for (std::size_t i = 0; i < raw.size(); ++i) {
        const bool isEscape =
            raw[i] == '#' && i + 2 < raw.size() && HexDigitValue(raw[i + 1]) >= 0 && HexDigitValue(raw[i + 2]) >= 0;
        if (!isEscape) {
            name.push_back(raw[i]);
            continue;
        }
        name.push_back(static_cast<char>(HexDigitValue(raw[i + 1]) << 4 | HexDigitValue(raw[i + 2])));
        i += 2;
    }
    return GNameAtom(name);
}

GAObject GAParser::ParseString()
{
    std::string bytes;
    int open = 1;
    for (++position_;; ++position_) {
        const std::size_t special = text_.find_first_of("()\\\r", position_);
        if (special == text_.npos)
            Fail();
        bytes.append(text_, position_, special - position_);
        position_ = special;
        switch (text_[special]) {
        case '\\':
            ++position_;
            AppendEscaped(bytes);
            break;
        // Every line end becomes one line feed.
        case '\r':
            if (Peek(1) == '\n')
                ++position_;
            bytes.push_back('\n');
            break;
        case ')':
            if (--open == 0) {
                ++position_;
                return GAString(std::move(bytes));
            }
            bytes.push_back(')');
            break;
        default:
            ++open;
            bytes.push_back('(');
        }
    }
}

// Ends on the last byte of the escape.
void GAParser::AppendEscaped(std::string &bytes)
{
    constexpr std::string_view letters = "nrtbf";
    constexpr std::string_view controls = "\n\r\t\b\f";
    const int character = Peek();
    if (character < 0)
        Fail();
    if (const std::size_t letter = letters.find(static_cast<char>(character)); letter != letters.npos) {
        bytes.push_back(controls[letter]);
    } else if (character == '\r') {
        if (Peek(1) == '\n')
            ++position_;
    } else if (character >= '0' && character <= '7') {
        int value = character - '0';
        for (int more = 0; more < 2 && Peek(1) >= '0' && Peek(1) <= '7'; ++more)
            value = value * 8 + (text_[++position_] - '0');
        bytes.push_back(static_cast<char>(value));
    } else if (character != '\n') {
        bytes.push_back(static_cast<char>(character));
    }
}

GAObject GAParser::ParseHexString()
{
    std::string bytes;
    int high = -1;
    for (++position_; Peek() != '>'; ++position_) {
        const int character = Peek();
        const int digit = character < 0 ? -1 : HexDigitValue(static_cast<char>(character));
        if (character < 0 || (digit < 0 && ClassOf(static_cast<char>(character)) != GACharClass::Space))
            Fail();
        if (digit < 0)
            continue;
        if (high >= 0)
            bytes.push_back(static_cast<char>(high << 4 | digit));
        high = high >= 0 ? -1 : digit;
    }
    ++position_;
    if (high >= 0)
        bytes.push_back(static_cast<char>(high << 4));
    return GAString(std::move(bytes), true);
}

GAObject GAParser::ParseArray()
{
    if (++depth_ > GLimits::Get().nesting)
        Fail();
    GAArray array;
    auto &node = GANode::Of<GAArrayNode>(array);
    ++position_;
    for (SkipSpace(); Peek() != ']'; SkipSpace())
        node.elements.push_back(node.Admit(ParseObject()));
    ++position_;
    --depth_;
    return array;
}

GAObject GAParser::ParseDict()
{
    if (++depth_ > GLimits::Get().nesting)
        Fail();
    GADict dict;
    auto &node = GANode::Of<GADictNode>(dict);
    bool hasNulls = false;
    position_ += 2;
    for (SkipSpace(); Peek() != '>'; SkipSpace()) {
        if (Peek() != '/')
            Fail();
        const GNameAtom key = ParseName();
        SkipSpace();
        // The last key lacks its value.
        if (Peek() == '>' && Peek(1) == '>')
            break;
        GAObject value = ParseObject();
        // Some producers leave blanks in the names of fonts, such as "/Univers 55 Roman". Readers go by the first word.
        SkipSpace();
        while (value.GetType() == GAType::Name && Peek() >= 0 && ClassOf(static_cast<char>(Peek())) == GACharClass::Regular) {
            ParseWord();
            SkipSpace();
        }
        hasNulls |= value.IsNull();
        node.Set(key, node.Admit(std::move(value)));
    }
    if (Peek(1) != '>')
        Fail();
    // The last value of a key counts, so a null takes back an earlier one.
    if (hasNulls)
        node.EraseNulls();
    position_ += 2;
    --depth_;
    return dict;
}

// ---- GAStreamMeasurer

static constexpr std::string_view endstream = "endstream";

// "endstream", or the end of the whole object when that word is missing.
static std::size_t findEndWord(std::string_view text, std::size_t from)
{
    for (std::size_t found = text.find("end", from); found != text.npos; found = text.find("end", found + 3))
        if (const std::string_view rest = text.substr(found + 3); rest.starts_with("stream") || rest.starts_with("obj"))
            return found;
    return text.size();
}

std::uint64_t GAStreamMeasurer::FindEndWord(std::uint64_t start)
{
    const auto next = gaps_.upper_bound(start);
    if (next != gaps_.begin() && start <= std::prev(next)->second)
        return std::prev(next)->second;
    if (next == gaps_.end())
        return gaps_[start] = findEndWord(file_, start);
    // What is known behind the start needs no second look.
    const std::size_t found =
        findEndWord(file_.substr(0, std::min<std::uint64_t>(next->first + endstream.size(), file_.size())), start);
    return gaps_[start] = found < next->first ? found : next->second;
}

std::optional<std::uint64_t> GAStreamMeasurer::FindExactEnd(std::uint64_t start, std::int64_t length) const
{
    if (length < 0 || start > file_.size() || static_cast<std::uint64_t>(length) > file_.size() - start)
        return std::nullopt;
    const std::uint64_t end = start + length;
    return GAParser(file_, end).TakeKeyword(endstream) ? std::optional(end) : std::nullopt;
}

std::uint64_t GAStreamMeasurer::FindEnd(std::uint64_t start, std::optional<std::int64_t> length)
{
    if (const auto exact = length ? FindExactEnd(start, *length) : std::nullopt)
        return *exact;
    start = std::min<std::uint64_t>(start, file_.size());
    std::uint64_t end = FindEndWord(start);
    if (end == file_.size())
        return end;
    // The line end in front of the word does not belong to the data. In a file whose lines end with a line feed alone, the byte
    // before it does.
    const bool hasLineFeed = end > start && file_[end - 1] == '\n';
    const bool endsLinesWithFeed = file_.substr(0, start).ends_with('\n') && !file_.substr(0, start).ends_with("\r\n");
    if (hasLineFeed)
        --end;
    if (end > start && file_[end - 1] == '\r' && !(hasLineFeed && endsLinesWithFeed))
        --end;
    return end;
}
