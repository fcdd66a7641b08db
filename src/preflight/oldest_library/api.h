#pragma once

#include "preflight/protocol/sized_block.h"

// The arguments of the functions "CorvaneVelmoraLibrary_..." in the oldest library. Fields without a name of their own have
// values that the interface prescribes.
namespace preflight::oldest {

using preflight::Int;
using preflight::ProcessOptions;
using Handle = void *;

// Goes with every text, although texts are UTF-16 unless their type says otherwise.
constexpr Int encoding = 100003;

// The size that is announced for a text buffer.
constexpr Int bufferSize = 1024;

enum Result : Int { Success = 0, NoFurtherError = 7055, NoFurtherWarning = 7056, NoFurtherFix = 7057 };

struct Initialize : SizedBlock<12>
{
    const char16_t *temporaryFolder = nullptr;
    Int textEncoding = encoding;
};

struct FileReference : SizedBlock<12>
{
    const char16_t *path = nullptr;
    Int textEncoding = encoding;
};

struct OpenDocument : SizedBlock<20>
{
    const FileReference *file = nullptr;
    Handle *document = nullptr;
    Int reserved[2] = {};
};

struct OpenReport : SizedBlock<12>
{
    const FileReference *file = nullptr;
    Handle *report = nullptr;
};

struct Close : SizedBlock<8>
{
    Handle *handle = nullptr;
};

struct GetErrorString : SizedBlock<28>
{
    Int code = 0;
    // Receives UTF-8.
    char *buffer = nullptr;
    Int capacity = bufferSize - 1;
    Int textEncoding = encoding;
    Int reserved[2] = {};
};

struct ReportCounts : SizedBlock<20>
{
    Handle *report = nullptr;
    Int errors = 0;
    Int warnings = 0;
    Int fixes = 0;
};

struct ResultItem : SizedBlock<32>
{
    Int reserved = 0;
    Int actionId = 0;
    char16_t *buffer = nullptr;
    Int capacity = bufferSize - 1;
    Int textEncoding = encoding;
    Int occurrences = 0;
    Int reservedToo = 0;
};

struct GetResult : SizedBlock<16>
{
    Handle *report = nullptr;
    ResultItem *item = nullptr;
    Int index = 0;
};

struct UserInfo : SizedBlock<68>
{
    Int textEncoding = encoding;
    const char16_t *userName = nullptr;
    const char16_t *companyName = nullptr;
    const char16_t *otherTexts[10] = {};
    const char16_t *emailAddress = nullptr;
    const char16_t *furtherTexts[2] = {};
};

struct Workflow : SizedBlock<32>
{
    Int textEncoding = encoding;
    Int fixed[5] = {1, 0, 1, 0, 0};
    Int history = 0;
};

struct IccProfiles : SizedBlock<40>
{
    // Source and target for gray, then for RGB, CMYK and Lab, each null for none.
    const char16_t *paths[8] = {};
    Int textEncoding = encoding;
};

struct AdditionalInfo : SizedBlock<36>
{
    Int fixed[8] = {7000001, 1};
};

struct FurtherOptions : SizedBlock<8>
{
    Int reserved = 0;
};

struct Process : SizedBlock<32>
{
    Handle *input = nullptr;
    const FileReference *reportFile = nullptr;
    Handle *report = nullptr;
    const FileReference *outputFile = nullptr;
    Handle *output = nullptr;
    const ProcessOptions *options = nullptr;
    const FurtherOptions *furtherOptions = nullptr;
};

} // namespace preflight::oldest
