/*
 * Turns the bytes of a file into PostScript tokens, one for each call of Next. The first byte of a
 * token decides whether it is read as a comment, a binary token or text, and text_ gathers its
 * characters. While a brace is open, finished objects go to elements_ instead of the caller, so
 * that an outermost procedure comes back as a single token. A transcript of the token is built
 * alongside if KeepTranscript was called beforehand. Syntax errors leave what was read on the
 * operand stack before they are raised.
 */
#include "pdf/postscript/interpreter/scanner.h"

#include "foundation/filters/white_space.h"
#include "pdf/postscript/interpreter/binary_encoding.h"
#include "pdf/postscript/interpreter/machine.h"
#include "pdf/postscript/interpreter/number_syntax.h"
#include "pdf/postscript/string_syntax.h"

// Worked out at compile time, so that testing a byte of a name is a single lookup. The index must
// be an unsigned byte value.
static constexpr std::array<bool, UINT8_MAX + 1> kSeparators = [] {
    std::array<bool, UINT8_MAX + 1> table{};
    for (int byte = 0; byte <= UINT8_MAX; ++byte)
        table[byte] = IsDelimiter(byte) || isWhiteSpace(byte);
    return table;
}();

// The last handler is passed in so that a "%%+" line can continue a comment that another scanner
// has read.
void PSScanner::RunCommentHandlers(const PSObject &lastHandler)
{
    runsCommentHandlers_ = true;
    lastHandler_ = lastHandler;
}

PSToken PSScanner::Next()
{
    for (int first = ReadFirstByte(); first != PSFile::kEnd; first = ReadFirstByte()) {
        machine_.memory.Spend(2);
        const std::optional<PSToken> token = ScanFrom(first);
        if (!token)
            continue;
        // The scan has already updated openProcedures_. For "{ 1 2 }" the brace makes it
        // non-empty, so the mark, 1 and 2 are stored at 0, 1 and 2; the closing brace empties it
        // again, and the procedure is returned.
        if (openProcedures_.empty())
            return *token;
        machine_.memory.MakeRoom(elements_);
        elements_.push_back(token->object);
    }
    // The file has ended. Between tokens that is the normal end; inside a procedure the elements
    // read so far, marks included, are pushed as the text at fault.
    if (openProcedures_.empty())
        return {};
    machine_.Push(machine_.memory.NewArray(elements_).AsExecutable());
    Raise(PSError::SyntaxError);
}

int PSScanner::ReadFirstByte()
{
    static constexpr int kDelete = 127;
    static constexpr int kFiller = 255;
    int byte = source_.Read();
    // Bytes 127 and 255 are dropped here, so they can neither begin a name nor reach the test for
    // binary tokens.
    while (isWhiteSpace(byte) || byte == kDelete || byte == kFiller)
        byte = source_.Read();
    return byte;
}

// Returns nothing for a comment without a handler.
std::optional<PSToken> PSScanner::ScanFrom(int first)
{
    text_.clear();
    if (first == '%') {
        const PSObject handler = ScanComment();
        if (handler.Is(PSType::Null))
            return {};
        machine_.Push(machine_.memory.NewString(text_));
        // Outside a procedure the caller runs the handler. Inside one, returning would hand out a
        // half-read procedure, so the handler is called here and reading then goes on.
        if (openProcedures_.empty())
            return PSToken{PSToken::Kind::CommentHandler, handler};
        const PSMachine::Nesting nesting(machine_);
        machine_.Call(handler, PSFrameKind::ProcedureRead);
        return {};
    }
    // With object format 0 these bytes are ordinary characters and may begin a name.
    if (machine_.objectFormat != 0 && StartsBinaryToken(first)) {
        const PSObject object = Transcribed(ReadBinaryToken(machine_, source_, first));
        return PSToken{StartsBinarySequence(first) ? PSToken::Kind::Sequence : PSToken::Kind::Object, object};
    }
    return PSToken{PSToken::Kind::Object, ScanObject(first)};
}

PSObject PSScanner::ScanObject(int first)
{
    switch (first) {
    case '/':
        return ScanLiteralName();
    case '(':
        return Transcribed(ScanString());
    case '<':
        return ScanAngleBracket();
    case '>':
        // ">" alone is no token, and the byte after it is left unread when it is refused.
        if (source_.Peek() != '>')
            Refuse(">");
        source_.Read();
        return Transcribed(machine_.memory.Name(">>").AsExecutable());
    case '[':
        return ScanBracket("[");
    case ']':
        return Transcribed(machine_.memory.Name("]").AsExecutable());
    case '{':
        // The index is the place where Next will store the mark returned below, which
        // CloseProcedure relies on.
        machine_.memory.MakeRoom(openProcedures_);
        openProcedures_.push_back(elements_.size());
        Transcribe("{ ");
        return PSObject::Mark();
    case '}':
        return CloseProcedure();
    case ')':
        Refuse(")");
    default:
        return Transcribed(ScanNumberOrName(first));
    }
}

PSObject PSScanner::ScanBracket(std::string_view bracket)
{
    // Inside a procedure the bracket must stay a name, to be executed when the procedure runs.
    // Outside, the mark itself is the token.
    if (!openProcedures_.empty())
        return Transcribed(machine_.memory.Name(bracket).AsExecutable());
    Transcribe(bracket);
    return PSObject::Mark().AsExecutable();
}

PSObject PSScanner::ScanAngleBracket()
{
    // Only a peek, since in a hexadecimal string this byte is already data that the decoder must
    // see.
    const int second = source_.Peek();
    if (second == PSFile::kEnd)
        Refuse("<");
    if (second != '<' && second != '~')
        return Transcribed(ScanEncodedString(DecodeHexByte));
    source_.Read();
    if (second == '<')
        return ScanBracket("<<");
    return Transcribed(ScanEncodedString(DecodeASCII85Group));
}

PSObject PSScanner::ScanEncodedString(PSDecoded (*decode)(PSFile &, std::string &))
{
    PSDecoded outcome = PSDecoded::More;
    while (outcome == PSDecoded::More) {
        // Room for four more bytes is made before each step of the decoder, so the growing string
        // is accounted for as it is read.
        machine_.memory.MakeRoom(text_, sizeof(std::uint32_t));
        outcome = decode(source_, text_);
    }
    if (outcome != PSDecoded::End)
        Refuse(source_.GetBuffered());
    return machine_.memory.NewString(text_);
}

PSObject PSScanner::ScanString()
{
    // The opening parenthesis has been read, hence 1. In "(a(b)c)" the depth goes to 2, back to 1
    // and to 0 at the last byte.
    std::size_t depth = 1;
    bool escaped = false;
    for (int byte = source_.Read(); byte != PSFile::kEnd; byte = source_.Read()) {
        if (byte == '(' && !escaped)
            ++depth;
        else if (byte == ')' && !escaped && --depth == 0)
            return machine_.memory.NewString(UnescapeString(text_));
        // A backslash that is itself escaped escapes nothing, so in "(\\)" the parenthesis ends
        // the string. Escapes stay in text_ as they are until UnescapeString resolves them.
        escaped = byte == '\\' && !escaped;
        AppendByte(byte);
    }
    Refuse("(" + text_);
}

PSObject PSScanner::ScanLiteralName()
{
    const bool isImmediate = source_.Peek() == '/';
    if (isImmediate)
        source_.Read();
    ReadRegularCharacters();
    const PSObject name = machine_.memory.Name(text_);
    if (!isImmediate)
        return Transcribed(name);
    // A single "/" with nothing behind it is the empty name, but "//" has nothing to look up.
    if (text_.empty())
        Refuse("//");
    // The transcript gets the name and not its value, which might have no text form.
    Transcribe("//" + text_ + " ");
    if (const PSObject *value = machine_.Lookup(name))
        return *value;
    machine_.Push(name);
    Raise(PSError::Undefined);
}

PSObject PSScanner::ScanNumberOrName(int first)
{
    AppendByte(first);
    ReadRegularCharacters();
    const std::optional<PSObject> number = ParseNumber(text_);
    if (!number)
        return machine_.memory.Name(text_).AsExecutable();
    // A null object marks a number beyond the limits, as opposed to no result, which makes the
    // text a name.
    if (number->Is(PSType::Null))
        Refuse(text_, PSError::LimitCheck);
    return *number;
}

// The one white-space character or line end that ends the token is consumed with it.
void PSScanner::ReadRegularCharacters()
{
    const auto endsToken = [readsBinary = machine_.objectFormat != 0](unsigned char byte) {
        return kSeparators[byte] || (readsBinary && StartsBinaryToken(byte));
    };
    // Takes whole runs out of the buffer. If a run reaches the buffer's end without a separator,
    // the token may go on, so the loop peeks again and continues.
    for (bool isComplete = false; !isComplete && source_.Peek() != PSFile::kEnd;) {
        const std::string_view buffered = source_.GetBuffered();
        const auto end = std::ranges::find_if(buffered, endsToken);
        Append({buffered.begin(), end});
        source_.Skip(end - buffered.begin());
        isComplete = end != buffered.end();
    }
    // A delimiter stays unread because it begins the next token. Further white space stays too, as
    // it may be data for an operator that reads from the same file.
    if (isWhiteSpace(source_.Peek()) && source_.Read() == '\r' && source_.Peek() == '\n')
        source_.Read();
}

PSObject PSScanner::CloseProcedure()
{
    if (openProcedures_.empty())
        Refuse("}");
    const std::size_t mark = openProcedures_.back();
    // The array is made before the resize drops its elements. mark + 1 leaves out the mark; the
    // resize removes it as well, so the elements of an outer procedure remain, and Next adds this
    // one to them.
    const PSObject procedure = machine_.AsProcedure(machine_.memory.NewArray(std::span(elements_).subspan(mark + 1)));
    elements_.resize(mark);
    openProcedures_.pop_back();
    Transcribe(" } ");
    return procedure;
}

// Returns the comment's handler, or a null object.
PSObject PSScanner::ScanComment()
{
    const PSObject *found = machine_.systemDict.Dict().Find(machine_.memory.FindName("CommentHandlers"));
    const PSDict *handlers = runsCommentHandlers_ && found && found->Is(PSType::Dict) ? &found->Dict() : nullptr;
    // Starts with the percent sign that was already read, so that it becomes part of the text.
    int byte = '%';
    for (; byte != PSFile::kEnd && byte != '\n' && byte != '\r' && byte != '\f'; byte = source_.Read())
        if (handlers)
            AppendByte(byte);
    if (byte == '\r' && source_.Peek() == '\n')
        source_.Read();
    // Text is gathered only when there are handlers, so more than one character also proves that
    // the pointer is not null. A lone "%" has no handler.
    return text_.size() > 1 ? FindCommentHandler(*handlers) : PSObject();
}

// The key of "%%Title: x" is "Title"; that of "% note x" is "% note".
PSObject PSScanner::FindCommentHandler(const PSDict &handlers)
{
    // The length is given because the null character at the end counts as a key end too.
    static constexpr std::string_view kKeyEnds(" \t:%\0", 5);
    const std::string_view line = text_;
    // A bare "%%+", or one without a last handler, is looked up under the key "+" like other
    // structuring comments.
    if (line.starts_with("%%+") && line.size() > 3 && !lastHandler_.Is(PSType::Null))
        return lastHandler_;
    const bool isStructuring = line.starts_with("%%");
    // Blanks after the percent sign are stepped over before the key's end is sought, or "% note x"
    // would be cut to "%". Without an end the key runs to the end of the line.
    std::string_view key = line.substr(0, line.find_first_of(kKeyEnds, line.find_first_not_of(" \t", 1)));
    if (isStructuring)
        key = line.substr(2, line.find_first_of(kKeyEnds, 2) - 2);
    const PSObject *found = key.empty() ? nullptr : handlers.Find(machine_.memory.FindName(key));
    const PSObject handler = found ? *found : PSObject();
    // An ordinary comment clears the last handler, so a "%%+" line after it does not continue the
    // earlier one.
    lastHandler_ = isStructuring ? handler : PSObject();
    return handler;
}

void PSScanner::Append(std::string_view bytes)
{
    // Short tokens are free, or the memory that they have long given back would add up.
    static constexpr std::size_t kFreeLength = 4096;
    if (text_.size() + bytes.size() > kFreeLength)
        machine_.memory.MakeRoom(text_, bytes.size());
    text_ += bytes;
}

void PSScanner::AppendByte(int byte)
{
    const auto character = static_cast<char>(byte);
    Append({&character, 1});
}

PSObject PSScanner::Transcribed(const PSObject &object)
{
    // Returns the object unchanged, so callers can wrap it around a result. The space after each
    // text keeps neighbours apart; an object without a text form gives up the transcript for good.
    if (!keepsTranscript_)
        return object;
    if (object.IsNumber())
        Transcribe(WriteNumber(object) + " ");
    else if (object.Is(PSType::String))
        Transcribe(WriteStringLiteral(object.Text()) + " ");
    else if (object.Is(PSType::Name))
        Transcribe((object.executable ? "" : "/") + *object.name + " ");
    else if (object.Is(PSType::Boolean))
        Transcribe(GetTextForm(object) + " ");
    else
        keepsTranscript_ = false;
    return object;
}

void PSScanner::Transcribe(std::string_view text)
{
    // The text is held here, then by the capture, and both grow by doubling.
    static constexpr std::size_t kCopies = 4;
    if (!keepsTranscript_)
        return;
    machine_.memory.Claim(text.size() * kCopies);
    transcript_ += text;
}

void PSScanner::Refuse(std::string_view text, PSError error)
{
    machine_.Push(machine_.memory.NewString(text));
    Raise(error);
}
