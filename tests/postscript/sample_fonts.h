#pragma once

#include <map>
#include <string>
#include <vector>

// Small fonts made by hand, for the tests and as seeds for the fuzzers.

// Turns "10 500 hsbw endchar" into bytes. "#ff" is one raw byte.
std::string assemble(const std::string &text);

struct SampleType1
{
    // Returns the program with a binary eexec section.
    std::string Write() const;

    // PostScript for the end of each of the three dictionaries.
    std::string fontEntries;
    std::string infoEntries;
    std::string privateEntries;

    // The text of charstrings. The five usual subroutines come in front of these, which are numbered from 5.
    std::vector<std::string> subrs;
    std::map<std::string, std::string> glyphs;

    // When false, neither the charstrings nor the eexec section are.
    bool isEncrypted = true;
};

// Has A, which calls the subroutines 5 and 6; acute; Aacute, made of these two; and B, which calls 7.
SampleType1 plainSample();

// ABCMM, with the axes Weight from 200 to 900 and Width from 300 to 700.
SampleType1 multipleMasterSample();

// CFF data with the glyphs .notdef, space, exclam and so on, or with the predefined charset that the entries name.
std::string writeCompactFont(const std::vector<std::string> &glyphs, const std::vector<std::string> &globalSubrs = {},
                             const std::string &topEntries = {}, const std::string &privateEntries = {});
