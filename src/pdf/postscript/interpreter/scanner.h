#pragma once

#include "pdf/postscript/interpreter/filters.h"

#include <optional>

struct PSToken
{
    enum class Kind {
        End,
        Object,

        // A binary object sequence, which is executed when it comes from an executed file.
        Sequence,

        // The handler of a comment, whose text has been pushed.
        CommentHandler,
    };

    Kind kind = Kind::End;
    PSObject object;
};

// Reads one token from a file. Before it raises an error it pushes the text at fault on the operand stack.
class PSScanner
{
public:
    PSScanner(PSMachine &machine, PSFile &source) : machine_(machine), source_(source) {}

    PSToken Next();

    // Makes comments look for a handler in CommentHandlers. The last handler is the one that "%%+" lines go to.
    void RunCommentHandlers(const PSObject &lastHandler);
    const PSObject &GetLastCommentHandler() const { return lastHandler_; }

    // Makes the scanner write down the token as text that reads back the same.
    void KeepTranscript() { keepsTranscript_ = true; }

    // Returns "" when the token cannot be written as text.
    std::string_view GetTranscript() const { return keepsTranscript_ ? transcript_ : std::string_view(); }

private:
    int ReadFirstByte();
    std::optional<PSToken> ScanFrom(int first);
    PSObject ScanObject(int first);
    PSObject ScanBracket(std::string_view bracket);
    PSObject ScanAngleBracket();
    PSObject ScanEncodedString(PSDecoded (*decode)(PSFile &, std::string &));
    PSObject ScanString();
    PSObject ScanLiteralName();
    PSObject ScanNumberOrName(int first);
    void ReadRegularCharacters();
    PSObject CloseProcedure();
    PSObject ScanComment();
    PSObject FindCommentHandler(const PSDict &handlers);
    void Append(std::string_view bytes);
    void AppendByte(int byte);
    PSObject Transcribed(const PSObject &object);
    void Transcribe(std::string_view text);
    [[noreturn]] void Refuse(std::string_view text, PSError error = PSError::SyntaxError);

    PSMachine &machine_;
    PSFile &source_;
    std::string text_;

    // The elements of all open procedures, each procedure behind a mark, and the index of each of these marks.
    std::vector<PSObject> elements_;
    std::vector<std::size_t> openProcedures_;

    bool runsCommentHandlers_ = false;
    PSObject lastHandler_;
    bool keepsTranscript_ = false;
    std::string transcript_;
};
