/*
 * Builds the exceptions of the font library and the texts they carry. The constructors delegate
 * down to GException, which gets the numeric code, and then pass any detail to SetExtraText, which
 * stores it and adds it to the description. A PostScript error goes the same way, with a text made
 * from its name.
 */
#include "pdf/postscript/errors.h"

#include "foundation/text/messages.h"

#include <algorithm>

// Each PSError needs a row here, since GetErrorName dereferences the result of its search without
// comparing it with the end.
static constexpr std::pair<PSError, std::string_view> kErrorNames[] = {
    {PSError::None, "none"},
    {PSError::Undefined, "undefined"},
    {PSError::DictStackOverflow, "dictstackoverflow"},
    {PSError::DictStackUnderflow, "dictstackunderflow"},
    {PSError::ExecStackOverflow, "execstackoverflow"},
    {PSError::InvalidAccess, "invalidaccess"},
    {PSError::InvalidExit, "invalidexit"},
    {PSError::InvalidFileAccess, "invalidfileaccess"},
    {PSError::InvalidFont, "invalidfont"},
    {PSError::InvalidRestore, "invalidrestore"},
    {PSError::IOError, "ioerror"},
    {PSError::LimitCheck, "limitcheck"},
    {PSError::RangeCheck, "rangecheck"},
    {PSError::StackOverflow, "stackoverflow"},
    {PSError::StackUnderflow, "stackunderflow"},
    {PSError::SyntaxError, "syntaxerror"},
    {PSError::Timeout, "timeout"},
    {PSError::TypeCheck, "typecheck"},
    {PSError::UndefinedFileName, "undefinedfilename"},
    {PSError::UndefinedResult, "undefinedresult"},
    {PSError::UnmatchedMark, "unmatchedmark"},
    {PSError::VMError, "VMerror"},
};

std::string_view GetErrorName(PSError error)
{
    return std::ranges::find(kErrorNames, error, &std::pair<PSError, std::string_view>::first)->second;
}

GFException::GFException(GFError error, std::vector<std::string> arguments)
    : GException(static_cast<int>(error), std::move(arguments))
{
}

GFException::GFException(GFError error, GFDetail detail, const std::vector<std::string> &detailArguments) : GFException(error)
{
    SetExtraText(Substitute(GetMessage(static_cast<int>(detail)), detailArguments));
}

void GFException::SetExtraText(std::string text)
{
    // The member keeps the text as given, line feeds included; only the copy for the description
    // loses them. Each call adds another pair of parentheses to the description.
    extraText_ = text;
    // Operator names come with a line feed, and a description is one line.
    std::erase(text, '\n');
    SetDescription(GetDescription() + " (" + text + ")");
}

GFPostScriptException::GFPostScriptException(PSError error, std::string_view detail)
    : GFException(GFError::PostScript), error_(error)
{
    // Without a detail, a timeout reads "%% [ Error: timeout ] %%".
    std::string text = "%% [ Error: " + std::string(GetErrorName(error));
    if (!detail.empty())
        text.append("; ").append(detail);
    SetExtraText(text + " ] %%");
}
