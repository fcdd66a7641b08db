#pragma once

#include "foundation/errors/exception.h"

// What ends the program: its exit code, and the text that users see for it.
enum class GExitCode {
    General = -2,
    InputMissing = -101,
    InputIsFolder = -102,
    InputIsFile = -103,
    InputUnreadable = -108,
    WrongPageCount = -109,
    OutputExists = -201,
    OutputFolderMissing = -202,
    OutputFailed = -204,
};

struct GSplitMergeException : GCustomException
{
    explicit GSplitMergeException(GExitCode exitCode);

    // Returns the message followed by the path that it is about.
    std::string GetLine() const;

    GExitCode exitCode;
};
