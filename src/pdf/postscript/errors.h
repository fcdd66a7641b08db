#pragma once

#include "foundation/errors/exception.h"

#include <string_view>

// The errors of the font library. Each value is the code of its text in messages.txt.
enum class GFError {
    FreeType = 700001,
    FreeTypeWithText = 700002,
    FontNotFound = 700021,
    FormatNotSupported = 700022,
    NotOpenType = 700030,
    CIDKeyedType1 = 700103,

    StackOverflow = 1300000,
    StackUnderflow = 1300001,
    BadArgumentCount = 1300002,
    PostScript = 1300003,
    IllegalBlend = 1300004,
    InvalidCompactFont = 1300005,
    UnknownFDSelectFormat = 1300007,
    TooManyDictArguments = 1300009,
    TooFewDictArguments = 1300010,
    IllegalDictProgram = 1300013,
    UnknownTable = 1300017,
    OutsideTable = 1300018,
    UnknownType1Subr = 1300019,
    InvalidType1Font = 1300020,
    InvalidCFFHints = 1300021,
    UnknownCFFSubr = 1300022,
    RequiredTableMissing = 1300025,
    CannotSubset = 1300026,
    IllegalSeac = 1300027,
    NumberOutOfRange = 1300028,
    FontNameNotFound = 1300057,
    InvalidTrueTypeFont = 1300061,
};

// The messages that add a detail to one of the errors above.
enum class GFDetail {
    TooFewDictArguments = 1300051,
    StackOverflow = 1300052,
    StackUnderflow = 1300053,
    BadArgumentCount = 1300054,
    UnknownCFFSubr = 1300055,
    UnknownType1Subr = 1300056,
    CannotSubset = 1300059,
    IllegalSeac = 1300060,
    NumberOutOfRange = 1300062,
};

// The errors of the PostScript language that the interpreter raises.
enum class PSError {
    None = 0,
    Undefined = 1,
    DictStackOverflow = 3,
    DictStackUnderflow = 4,
    ExecStackOverflow = 5,
    InvalidAccess = 7,
    InvalidExit = 8,
    InvalidFileAccess = 9,
    InvalidFont = 10,
    InvalidRestore = 11,
    IOError = 12,
    LimitCheck = 13,
    RangeCheck = 16,
    StackOverflow = 17,
    StackUnderflow = 18,
    SyntaxError = 19,
    Timeout = 20,
    TypeCheck = 21,
    UndefinedFileName = 22,
    UndefinedResult = 24,
    UnmatchedMark = 26,
    VMError = 27,
};

// Returns the name under which errordict knows the error, such as "typecheck".
std::string_view GetErrorName(PSError error);

// What the font library throws. The description is the text of the code, followed by the extra text in parentheses.
class GFException : public GException
{
public:
    explicit GFException(GFError error, std::vector<std::string> arguments = {});
    GFException(GFError error, GFDetail detail, const std::vector<std::string> &detailArguments);

    // Names the operator, subroutine or character at fault. Empty for errors without a detail.
    const std::string &GetExtraText() const noexcept { return extraText_; }

protected:
    void SetExtraText(std::string text);

private:
    std::string extraText_;
};

// A font that fails as a PostScript program. The extra text reads "%% [ Error: invalidfont; Font BBox ] %%".
class GFPostScriptException : public GFException
{
public:
    explicit GFPostScriptException(PSError error, std::string_view detail = {});

    PSError GetError() const noexcept { return error_; }

private:
    PSError error_;
};
