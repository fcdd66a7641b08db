#pragma once

#include <cstdint>

// The arguments of the functions "CVL_..." in the engine's library, generations 8 and 4.
//
// The first field of a block is its size, by which the library tells versions apart. These numbers are fixed by the interface
// and count every field as four bytes; the pointers are nevertheless those of this machine. Generation 4 knows shorter versions
// of some blocks, and ignores the fields behind their end.
namespace preflight::cvl {

using Int = std::int32_t;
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

struct Text
{
    Int size = 12;
    const char16_t *text = nullptr;
    Int encoding = Utf16;
};

struct FilePath
{
    Int size = 20;
    const char16_t *path = nullptr;
    Int encoding = Utf16;
    Int style = AsSent;
    Int reserved = 0;
};

struct TextBuffer
{
    Int size = 12;
    char16_t *buffer = nullptr;
    // The capacity before the call, and the length of the text after it.
    Int bytes = 0;
};

struct Initialize
{
    Int size = 8;
    void (*onAssertion)(const char *text, Int number, const char *detail) = nullptr;
};

struct GetErrorString
{
    Int size = 24;
    Int code = 0;
    const char *text = nullptr;
    Int reserved = 0;
    Int encoding = EightBit;
    Int reservedToo = 0;
};

struct CreatePdf
{
    Int size = 16;
    const FilePath *path = nullptr;
    Handle *document = nullptr;
    Int reserved = 0;
};

struct ProcessOptions
{
    Int size = 12;
    Int limit = 20000000;
    Int reserved = 0;
};

struct Process
{
    Int size = 16;
    Handle *document = nullptr;
    Handle *report = nullptr;
    const ProcessOptions *options = nullptr;
};

struct SavePdf
{
    static constexpr Int olderSize = 40;

    Int size = 44;
    Handle document = 0;
    const FilePath *path = nullptr;
    Int optimize = 0;
    Int reserved[6] = {};
    Int forWeb = 0;
};

// Also for "ExportXMLReport".
struct SaveReport
{
    Int size = 12;
    Handle *report = nullptr;
    const FilePath *path = nullptr;
};

struct ReportStats
{
    static constexpr Int olderSize = 24;

    Int size = 28;
    Handle *report = nullptr;
    Int errors = 0;
    Int warnings = 0;
    Int fixes = 0;
    Int reserved[2] = {};
};

// For the calls that begin and end the reading of messages.
struct ReadMessages
{
    static constexpr Int olderSize = 12;

    Int size = 16;
    Handle *report = nullptr;
    Int reserved[2] = {};
};

struct Message
{
    static constexpr Int olderSize = 28;

    Int size = 36;
    Int reserved = 0;
    Int actionId = 0;
    TextBuffer *text = nullptr;
    Int encoding = Utf16;
    Int occurrences = 0;
    Int reservedToo[3] = {};
};

struct GetMessage
{
    Int size = 16;
    Handle *report = nullptr;
    Int index = 0;
    Message *message = nullptr;
};

struct ProfileSet
{
    Int size = 20;
    // Gray, RGB, CMYK and Lab, each null for none.
    const FilePath *profiles[4] = {};
};

enum ColourScope : Int { Images = 1, OtherObjects = 2, Everything = 3 };

struct ColorManagement
{
    static constexpr Int olderSize = 28;

    Int size = 40;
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

struct CreateMutator
{
    Int size = 12;
    const FilePath *path = nullptr;
    Handle *mutator = nullptr;
};

struct MutatorInfo
{
    Int size = 48;
    Int encoding = Utf16;
    TextBuffer *name = nullptr;
    void *reserved[9] = {};
};

struct GetMutatorInfo
{
    Int size = 12;
    Handle *mutator = nullptr;
    MutatorInfo *info = nullptr;
};

// Only generation 8 has iterators.

enum IteratorKind : Int { FolderIterator = 1, MutatorIterator = 2 };

struct CreateIterator
{
    Int size = 12;
    Int kind = 0;
    Handle *iterator = nullptr;
};

struct StartIteratorFolder
{
    Int size = 16;
    const FilePath *folder = nullptr;
    Int filter = AnyItem;
    Handle iterator = 0;
};

struct StartIteratorMutator
{
    Int size = 12;
    Int folderNumber = 0;
    Handle iterator = 0;
};

struct QueryType
{
    Int size = 12;
    Handle iterator = 0;
    Int type = 0;
};

struct GetIteratorPath
{
    Int size = 16;
    Handle iterator = 0;
    Int encoding = Utf16;
    TextBuffer *path = nullptr;
};

} // namespace preflight::cvl
