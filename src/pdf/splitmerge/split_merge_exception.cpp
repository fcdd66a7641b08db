/*
 * Turns an exit code into the text that users see for it. The message is chosen once, when the
 * exception is made; GetLine() adds the context, such as the path being worked on, when there is
 * one.
 */
#include "pdf/splitmerge/split_merge_exception.h"

static std::string getText(GExitCode code)
{
    // Without a default label, compilers can warn of a code that has no message. General and
    // values outside the enumeration reach the last line.
    switch (code) {
    case GExitCode::General:
        break;
    case GExitCode::InputMissing:
        return "The incoming job doesn't exist or can't be opened";
    case GExitCode::InputIsFolder:
        return "The incoming job is a job folder rather than an individual file";
    case GExitCode::InputIsFile:
        return "The incoming job is an individual file rather than a job folder ";
    case GExitCode::InputUnreadable:
        return "Error while reading or processing incoming PDF file";
    case GExitCode::WrongPageCount:
        return "Wrong number of pages per file";
    case GExitCode::OutputExists:
        return "A file or folder already exists at the output path";
    case GExitCode::OutputFolderMissing:
        return "The output path's parent folder doesn't exist";
    case GExitCode::OutputFailed:
        return "Error while producing or writing output PDF file";
    }
    return "General error";
}

GSplitMergeException::GSplitMergeException(GExitCode exitCode)
    : GCustomException(GError::General, getText(exitCode)), exitCode(exitCode)
{
}

std::string GSplitMergeException::GetLine() const
{
    return GetContext().empty() ? GetDescription() : GetDescription() + ": " + GetContext();
}
