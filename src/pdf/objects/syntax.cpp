/*
 * Turns objects into PDF text in two styles that share the helpers for names, numbers and strings.
 * WriteInline follows references and ends nearly every token with a line feed. GAFileSyntax keeps
 * references as references, puts a blank only where two tokens would run together, and encrypts
 * strings when it has a security handler. The owner passes unchanged down through nested arrays
 * and dictionaries, because strings are encrypted under the identity of the indirect object around
 * them. Both styles append to the caller's string.
 */
#include "pdf/objects/syntax.h"

#include "foundation/text/number_text.h"
#include "pdf/objects/node.h"
#include "pdf/objects/parser.h"
#include "pdf/objects/security.h"

#include <algorithm>
#include <charconv>

static void appendHex(std::string &out, unsigned char byte, std::string_view digits)
{
    out.push_back(digits[byte >> 4]);
    out.push_back(digits[byte & 15]);
}

static bool isControl(char character)
{
    // Where char is signed, bytes from 0x80 up are negative, and without the test for >= 0 they
    // would count as control characters.
    constexpr char deleteCharacter = 0x7F;
    return (character >= 0 && character < ' ') || character == deleteCharacter;
}

// Other programs take some control characters for white space, so a name must not hold them as they are.
static void appendName(std::string &out, std::string_view name)
{
    const auto isPlain = [](char c) { return c != '#' && ClassOf(c) == GACharClass::Regular && !isControl(c); };
    // A name without special characters is copied in one piece. Otherwise only the special ones
    // change, so "A B" becomes "A#20B" and "#" becomes "#23".
    if (std::ranges::all_of(name, isPlain)) {
        out += name;
        return;
    }
    for (const char character : name) {
        if (isPlain(character)) {
            out.push_back(character);
        } else {
            out.push_back('#');
            appendHex(out, static_cast<unsigned char>(character), "0123456789ABCDEF");
        }
    }
}

std::string EscapeName(std::string_view name)
{
    std::string escaped;
    appendName(escaped, name);
    return escaped;
}

template<class Integer>
static void appendInteger(std::string &out, Integer value)
{
    // The longest 64-bit integer, with its sign, takes 20 characters, so to_chars cannot run out
    // of room. It writes no terminating zero, hence the append up to the returned pointer.
    char text[24];
    out.append(text, std::to_chars(text, text + sizeof text, value).ptr);
}

static void appendNumber(std::string &out, const GAObject &number)
{
    // The test goes by value and not by storage, so a real 2.0 is written as "2".
    if (number.IsInteger())
        appendInteger(out, number.GetInteger64());
    else
        out += GNumberText::Shortest(number.GetReal());
}

static void appendString(std::string &out, std::string_view bytes, bool hex)
{
    if (hex) {
        out.push_back('<');
        for (const char byte : bytes)
            appendHex(out, static_cast<unsigned char>(byte), "0123456789abcdef");
        out.push_back('>');
        return;
    }
    out.push_back('(');
    for (const char byte : bytes) {
        // A reader takes a bare carriage return in a literal string for a line feed, so it is
        // written as \r. Parentheses are escaped even when balanced, which saves counting them:
        // "a(b" becomes "(a\(b)".
        if (byte == '(' || byte == ')' || byte == '\\' || byte == '\r')
            out.push_back('\\');
        out.push_back(byte == '\r' ? 'r' : byte);
    }
    out.push_back(')');
}

// ---- In page contents

static void writeInline(const GAObject &object, std::string &out, int depth)
{
    // References are followed here, so a value that contains itself would recurse without end. The
    // outermost value has depth 0.
    if (depth > GLimits::Get().nesting)
        throw GAExWrongObjectType();
    switch (object.GetType()) {
    case GAType::Null:
        out += "null";
        break;
    case GAType::Bool:
        out += object.AsBool() ? "true" : "false";
        break;
    case GAType::Number:
        appendNumber(out, object);
        break;
    case GAType::Name:
        out.push_back('/');
        appendName(out, object.GetName().GetText());
        break;
    case GAType::String:
        appendString(out, GAString(object).GetBytes(), GAString(object).IsHex());
        // A hexadecimal string gets no line feed, unlike the other values, as its closing bracket
        // already ends the token.
        if (GAString(object).IsHex())
            return;
        break;
    case GAType::Array:
        out += "[ ";
        for (int i = 0; i < GAArray(object).GetCount(); ++i)
            writeInline(GAArray(object).Get(i), out, depth + 1);
        out.push_back(']');
        break;
    case GAType::Dict:
    case GAType::Stream: {
        out += "<< ";
        GNameAtom key;
        GAObject value;
        for (GADictIterator entries{GADict(object)}; entries.Next(key, value);) {
            out += "/" + EscapeName(key.GetText()) + " ";
            writeInline(value, out, depth + 1);
        }
        out += ">>";
    }
    }
    out.push_back('\n');
}

void WriteInline(const GAObject &object, std::string &out)
{
    writeInline(object, out, 0);
}

// ---- In files

// Only two regular characters need something between them; every byte counts in a file of one page.
static void separate(std::string &out)
{
    // A "/" at the end is an empty name, which must not swallow the next token.
    if (!out.empty() && (ClassOf(out.back()) == GACharClass::Regular || out.back() == '/'))
        out.push_back(' ');
}

// Other dictionaries may have Contents too, such as annotations with their text. Only the
// ByteRange beside it marks a signature.
bool IsSignatureValue(const GADict &dict, GNameAtom key)
{
    return key == kNameContents && dict.HasKey(kNameByteRange);
}

// Owner number 0 means that the string stays as it is, even with a security handler. WriteEntries
// relies on this for signatures.
void GAFileSyntax::WriteString(const GAObject &string, GAObjectID owner, std::string &out) const
{
    const auto &node = GANode::Of<GAStringNode>(string);
    if (!security_ || owner.number == 0)
        return appendString(out, node.bytes, node.hex);
    // Encryption works on a copy, so the object in memory keeps its plain bytes.
    std::string encrypted = node.bytes;
    security_->EncryptString(encrypted, owner);
    // Hexadecimal digits take the same space whatever the encrypted bytes are, unlike escapes.
    appendString(out, encrypted, true);
}

// Nothing behind a reference is written, so a cycle through indirect objects ends at the
// reference. An array of 1, a reference to object 2 and the name A becomes "[1 2 0 R/A]": the 2
// needs a blank after the 1, while the slash separates itself.
void GAFileSyntax::Write(const GAObject &value, GAObjectID owner, std::string &out) const
{
    if (GANode::IsReference(value)) {
        const auto [number, generation] = GetIDInFile(GANode::IDOf(value));
        separate(out);
        if (number == 0) {
            out += "null";
            return;
        }
        appendInteger(out, number);
        out.push_back(' ');
        appendInteger(out, generation);
        out += " R";
        return;
    }
    switch (value.GetType()) {
    case GAType::Null:
        separate(out);
        out += "null";
        break;
    case GAType::Bool:
        separate(out);
        out += value.AsBool() ? "true" : "false";
        break;
    case GAType::Number:
        separate(out);
        appendNumber(out, value);
        break;
    case GAType::Name:
        out.push_back('/');
        appendName(out, value.GetName().GetText());
        break;
    case GAType::String:
        WriteString(value, owner, out);
        break;
    case GAType::Array:
        out.push_back('[');
        for (const GAObject &element : GANode::Of<GAArrayNode>(value).elements)
            Write(element, owner, out);
        out.push_back(']');
        break;
    case GAType::Dict:
        out += "<<";
        WriteEntries(GADict(value), {}, owner, out);
        out += ">>";
        break;
    // Streams are indirect objects, so a container holds only references to them.
    case GAType::Stream:
        throw GAExWrongObjectType();
    }
}

void GAFileSyntax::WriteEntries(const GADict &dict, std::optional<GNameAtom> except, GAObjectID owner, std::string &out) const
{
    // An empty `except` equals no key, so nothing is left out then. The slash needs no blank
    // before it, and the value brings its own: "/W 10", but "/W[1]".
    for (const auto &[key, value] : GANode::Of<GADictNode>(dict).entries) {
        if (key == except)
            continue;
        out.push_back('/');
        appendName(out, key.GetText());
        // An empty owner keeps the signature value out of the encryption.
        Write(value, IsSignatureValue(dict, key) ? GAObjectID() : owner, out);
    }
}

void GAFileSyntax::WriteStreamDict(const GAStream &stream, std::uint64_t length, GAObjectID owner, std::string &out) const
{
    out += "<<";
    // The Length in the dictionary may be out of date or a reference, so it is left out and the
    // length given by the caller takes its place.
    WriteEntries(stream.GetDict(), kNameLength, owner, out);
    out += "/Length ";
    appendInteger(out, length);
    out += ">>";
}
