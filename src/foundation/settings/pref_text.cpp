/*
 * Parses and writes the text form of settings. The reader works on one string_view, from whose
 * front the small helpers cut what they have consumed, so each step continues where the last one
 * stopped. ReadPrefText takes the names of sections and readBlock the pairs below them; both stop
 * at the first thing they do not expect. WritePrefText quotes with the escapes that
 * appendUnescaped resolves.
 */
#include "foundation/settings/pref_text.h"

#include <algorithm>
#include <optional>

static constexpr std::string_view kBlanks = " \t";
static constexpr std::string_view kSpace = " \t\r\n";
static constexpr std::string_view kLineEnds = "\r\n";

std::string *GPrefSection::Find(std::string_view key)
{
    const auto found = std::ranges::find(values, key, &std::pair<std::string, std::string>::first);
    return found == values.end() ? nullptr : &found->second;
}

void GPrefSection::Set(std::string_view key, std::string value)
{
    if (std::string *const old = Find(key))
        *old = std::move(value);
    else
        values.emplace_back(key, std::move(value));
}

static void skip(std::string_view &text, std::string_view characters)
{
    // If nothing else follows, the search gives npos, and the minimum then removes the whole text.
    text.remove_prefix(std::min(text.find_first_not_of(characters), text.size()));
}

static std::string_view takeUntil(std::string_view &text, std::string_view characters)
{
    const auto taken = text.substr(0, text.find_first_of(characters));
    text.remove_prefix(taken.size());
    return taken;
}

static std::string_view takeToken(std::string_view &text)
{
    skip(text, kSpace);
    return takeUntil(text, kSpace);
}

static void appendUnescaped(std::string &text, char escaped)
{
    switch (escaped) {
    case '"':
    case '\'':
    case '\\':
        text += escaped;
        break;
    case 'n':
        text += '\n';
        break;
    case 't':
        text += '\t';
        break;
    // An unknown escape keeps its backslash: C:\data is read as written, while C:\new gets a line
    // end.
    default:
        (text += '\\') += escaped;
    }
}

// Leaves the text untouched when there is no complete quoted text. ReadPrefText relies on this to
// look at the same place for the end mark.
static std::optional<std::string> takeQuoted(std::string_view &text)
{
    if (!text.starts_with('"'))
        return std::nullopt;
    std::string content;
    for (std::size_t i = 1; i < text.size(); ++i) {
        if (text[i] == '"') {
            text.remove_prefix(i + 1);
            return content;
        }
        if (text[i] == '\\' && i + 1 < text.size())
            appendUnescaped(content, text[++i]);
        else
            content += text[i];
    }
    return std::nullopt;
}

static bool readBlock(std::string_view &text, GPrefSection &section)
{
    if (takeToken(text) != "#BEGINDICT")
        return false;
    for (;;) {
        skip(text, kSpace);
        // Whatever starts with "#" ends the block, not just "#ENDDICT".
        if (text.starts_with('#')) {
            takeUntil(text, kLineEnds);
            return true;
        }
        const auto key = takeQuoted(text);
        // Skips no line ends, so a value must be on the line of its key. What follows the value on
        // that line is ignored.
        skip(text, kBlanks);
        auto value = key ? takeQuoted(text) : std::nullopt;
        if (!value)
            return false;
        section.Set(*key, std::move(*value));
        takeUntil(text, kLineEnds);
    }
}

static GPrefSection &addEmpty(std::vector<GPrefSection> &sections, std::string name)
{
    // When a name occurs twice, the later section replaces the earlier one and takes its place at
    // the end; the two are not merged.
    std::erase_if(sections, [&](const GPrefSection &section) { return section.name == name; });
    return sections.emplace_back(GPrefSection{std::move(name)});
}

bool ReadPrefText(std::string_view text, std::vector<GPrefSection> &sections)
{
    sections.clear();
    if (text.empty())
        return true;
    if (takeToken(text) != "#BEGINPREFS")
        return false;
    for (;;) {
        skip(text, kSpace);
        auto name = takeQuoted(text);
        // A text that stops after a complete block counts as whole, even without "#ENDPREFS".
        if (!name)
            return text.empty() || takeToken(text) == "#ENDPREFS";
        if (!readBlock(text, addEmpty(sections, std::move(*name)))) {
            // Drops the section in which the damage is, with the pairs already read from it.
            sections.pop_back();
            return false;
        }
    }
}

std::string QuotePrefText(std::string_view text)
{
    std::string quoted = "\"";
    for (std::size_t i = 0; i < text.size(); ++i) {
        const char c = text[i];
        const bool lineEnd = c == '\r' || c == '\n';
        // CR LF and LF CR are one line end, so "a\r\nb" gets a single \n, but two LF in a row get
        // two.
        if (lineEnd && i + 1 < text.size() && text[i + 1] == (c == '\r' ? '\n' : '\r'))
            ++i;
        if (lineEnd)
            quoted += "\\n";
        else if (c == '\t')
            quoted += "\\t";
        else if (c == '"' || c == '\\')
            (quoted += '\\') += c;
        else
            quoted += c;
    }
    return quoted + '"';
}

std::string WritePrefText(const std::vector<GPrefSection> &sections)
{
    std::string text = "#BEGINPREFS\r\n";
    for (const GPrefSection &section : sections) {
        if (section.values.empty())
            continue;
        text += "\r\n" + QuotePrefText(section.name) + "\r\n#BEGINDICT\r\n";
        for (const auto &[key, value] : section.values)
            text += QuotePrefText(key) + ' ' + QuotePrefText(value) + "\r\n";
        text += "#ENDDICT\r\n";
    }
    return text + "\r\n#ENDPREFS\r\n";
}
