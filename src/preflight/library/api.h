#pragma once

#include "preflight/protocol/sized_block.h"

// The arguments of the functions "CVL_..." in the engine's library, generations 8 and 4. Generation 4 knows shorter versions of
// some blocks, and ignores the fields behind their end.
namespace preflight::cvl {

using preflight::Int;
using preflight::ProcessOptions;
using Handle = std::int32_t;

enum Encoding : Int { EightBit = 100003, Utf16 = 100004 };

enum Result : Int { Success = 0, NoFurtherItem = 2207, NoFurtherError = 3404, NoFurtherWarning = 3405, NoFurtherFix = 3406 };

enum ItemType : Int { ProfileItem = 0x100401, ActionListItem = 0x100402, FolderItem = 0x200FFF, AnyItem = 0x300FFF };

enum Setting : Int {
    Units = 1,
    Language = 1001,
    FontFolder = 2001,
    UserName = 3007,
    CompanyName = 3008,
    EmailAddress = 3016,
    VarnetWorkflow = 3018,
    History = 3019,
    IsVarnetStarted = 3021,
    AddMutator = 6001,
    ClearMutators = 6002,
    ReportTemplate = 7002,
};

enum VarnetAction : Int { StartVarnet = 4000030, KeepVarnet = 4000031, StopVarnet = 4000033 };

enum PathStyle : Int { AsSent = 0, Composed = 2 };

struct Text : SizedBlock<12>
{
    const char16_t *text = nullptr;
    Int encoding = Utf16;
};

struct FilePath : SizedBlock<20>
{
    const char16_t *path = nullptr;
    Int encoding = Utf16;
    Int style = AsSent;
    Int reserved = 0;
};

struct TextBuffer : SizedBlock<12>
{
    char16_t *buffer = nullptr;
    // The capacity before the call, and the length of the text after it.
    Int bytes = 0;
};

struct Initialize : SizedBlock<8>
{
    void (*onAssertion)(const char *text, Int number, const char *detail) = nullptr;
};

struct GetErrorString : SizedBlock<24>
{
    Int code = 0;
    const char *text = nullptr;
    Int reserved = 0;
    Int encoding = EightBit;
    Int reservedToo = 0;
};

struct CreatePdf : SizedBlock<16>
{
    const FilePath *path = nullptr;
    Handle *document = nullptr;
    Int reserved = 0;
};

struct Process : SizedBlock<16>
{
    Handle *document = nullptr;
    Handle *report = nullptr;
    const ProcessOptions *options = nullptr;
};

struct SavePdf : SizedBlock<44, 40>
{
    Handle document = 0;
    const FilePath *path = nullptr;
    Int optimize = 0;
    Int reserved[6] = {};
    Int forWeb = 0;
};

// Also for "ExportXMLReport".
struct SaveReport : SizedBlock<12>
{
    Handle *report = nullptr;
    const FilePath *path = nullptr;
};

struct ReportStats : SizedBlock<28, 24>
{
    Handle *report = nullptr;
    Int errors = 0;
    Int warnings = 0;
    Int fixes = 0;
    Int reserved[2] = {};
};

// For the calls that begin and end the reading of messages.
struct ReadMessages : SizedBlock<16, 12>
{
    Handle *report = nullptr;
    Int reserved[2] = {};
};

struct Message : SizedBlock<36, 28>
{
    Int reserved = 0;
    Int actionId = 0;
    TextBuffer *text = nullptr;
    Int encoding = Utf16;
    Int occurrences = 0;
    Int reservedToo[3] = {};
};

struct GetMessage : SizedBlock<16>
{
    Handle *report = nullptr;
    Int index = 0;
    Message *message = nullptr;
};

struct ProfileSet : SizedBlock<20>
{
    // Gray, RGB, CMYK and Lab, each null for none.
    const FilePath *profiles[4] = {};
};

enum ColourScope : Int { Images = 1, OtherObjects = 2, Everything = 3 };

struct ColorManagement : SizedBlock<40, 28>
{
    Int scope = Everything;
    Int enabled = 0;
    const ProfileSet *source = nullptr;
    Int reserved = 0;
    const ProfileSet *target = nullptr;
    Int renderingIntent = 0;
    Int engine = 0;
    Int outputIntentOverridesSource = 0;
    Int outputIntentOverridesTarget = 0;
};

struct CreateMutator : SizedBlock<12>
{
    const FilePath *path = nullptr;
    Handle *mutator = nullptr;
};

struct MutatorInfo : SizedBlock<48>
{
    Int encoding = Utf16;
    TextBuffer *name = nullptr;
    void *reserved[9] = {};
};

struct GetMutatorInfo : SizedBlock<12>
{
    Handle *mutator = nullptr;
    MutatorInfo *info = nullptr;
};

// Only generation 8 has iterators.

enum IteratorKind : Int { FolderIterator = 1, MutatorIterator = 2 };

struct CreateIterator : SizedBlock<12>
{
    Int kind = 0;
    Handle *iterator = nullptr;
};

struct StartIteratorFolder : SizedBlock<16>
{
    const FilePath *folder = nullptr;
    Int filter = AnyItem;
    Handle iterator = 0;
};

struct StartIteratorMutator : SizedBlock<12>
{
    Int folderNumber = 0;
    Handle iterator = 0;
};

struct QueryType : SizedBlock<12>
{
    Handle iterator = 0;
    Int type = 0;
};

struct GetIteratorPath : SizedBlock<16>
{
    Handle iterator = 0;
    Int encoding = Utf16;
    TextBuffer *path = nullptr;
};

} // namespace preflight::cvl
