/*
 * Runs shell commands and captures what they print, so that tests can let qpdf judge the files
 * they write.
 */
#pragma once

#include "foundation/files/path_name.h"

#include <cstdio>
#include <string>

struct ShellResult
{
    bool succeeded;

    // Standard output and standard error together.
    std::string output;
};

inline ShellResult runShell(const std::string &command)
{
    // The parentheses let 2>&1 cover a compound command as a whole.
    FILE *pipe = ::popen(("(" + command + ") 2>&1").c_str(), "r");
    std::string output;
    // An int keeps the byte 0xFF apart from EOF.
    for (int byte = 0; (byte = std::fgetc(pipe)) != EOF;)
        output.push_back(static_cast<char>(byte));
    return {::pclose(pipe) == 0, output};
}

inline std::string quoted(const GPathName &path)
{
    // The outer spaces let callers join arguments with a plain +.
    return " '" + path.GetNativeString() + "' ";
}

// Runs qpdf. A warning counts as a failure.
inline bool qpdf(const std::string &arguments)
{
    const ShellResult result = runShell("qpdf " + arguments);
    if (!result.succeeded)
        std::fputs(result.output.c_str(), stderr);
    return result.succeeded;
}
