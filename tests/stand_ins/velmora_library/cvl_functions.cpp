// Generations 8 and 4. The library's folder number N is "engine-folders/N" in NEVARO_ROOT, where a file "*.profile" or "*.action"
// holds its display name.
#include "call_log.h"
#include "preflight/library/api.h"

#include <QDir>

#include <map>

using namespace preflight::cvl;

namespace {

// The document and report handles are fixed numbers, so one open document is modelled at a time,
// and what belongs to it is kept in the variables below.
constexpr Handle documentHandle = 7;
constexpr Handle reportHandle = 8;
constexpr Int unreadableMutator = 30;

// Set by CVL_CreatePdfHandle, even for an input that it then refuses. CVL_SavePdf copies this
// file, and its name decides which warnings there are.
QString input;
QString mutatorName;
// What each iterator still has to visit. The first entry is the current item, and CVL_NextIterator
// moves on by dropping it.
std::map<Handle, QFileInfoList> iterators;

// A null path becomes "-". The path is filled in last, so a percent sign in it can't be taken for
// a place marker.
QString described(const FilePath *path)
{
    return path ? QString("(%1 %2 %3 %4)").arg(path->size).arg(path->encoding).arg(path->style).arg(wordOf(path->path)) : "-";
}

QString described(const ProfileSet *set)
{
    QString text = wordOf(set->size);
    for (const FilePath *profile : set->profiles)
        text += described(profile);
    return text;
}

// A caller can ask with a null buffer first, then call again with enough room. Either way "bytes"
// ends up as the full size without a terminating null, so a value above the capacity tells that
// the text was cut: "Thin line" needs 18 bytes, the long warning 2000.
Int give(const QString &text, TextBuffer *buffer)
{
    const Int bytes = Int(text.size() * sizeof(char16_t));
    if (buffer->buffer)
        std::memcpy(buffer->buffer, text.utf16(), size_t(std::min(bytes, buffer->bytes)));
    // Must follow the copy, which still needs the capacity that this overwrites.
    buffer->bytes = bytes;
    return Success;
}

// Reads the folder once, so later changes to it don't show. A missing folder counts as an empty
// one.
Int startIn(const QString &folder, Handle iterator)
{
    iterators[iterator] = QDir(folder).entryInfoList(QDir::AllEntries | QDir::NoDotAndDotDot);
    return iterators[iterator].isEmpty() ? NoFurtherItem : Success;
}

} // namespace

// clang-format off
extern "C" {
Int CVL_Initialize(const Initialize *) { return note("Initialize"); }
Int CVL_FontAddDefaultSystemFontFolders() { return note("FontAddDefaultSystemFontFolders"); }
Int CVL_Finalize() { return note("Finalize"); }
Int CVL_CreateConfiguration(Handle *) { return note("CreateConfiguration"); }
Int CVL_SetAsCurrentConfiguration(Handle *) { return note("SetAsCurrentConfiguration"); }
Int CVL_CloseConfiguration(Handle *) { return note("CloseConfiguration"); }
Int CVL_SetBoolToSetting(Handle *, Int setting, Int value) { return note("Bool", setting, value); }
Int CVL_SetLongToSetting(Handle *, Int setting, Int value) { return note("Long", setting, value); }
Int CVL_SetStringToSetting(Handle *, Int setting, const Text *text) { return note("String", setting, text->size, text->text); }
Int CVL_SetFilePathToSetting(Handle *, Int setting, const FilePath *path) { return note("Path", setting, described(path)); }
Int CVL_DeletePdfHandle(Handle *document) { return note("DeletePdfHandle", *document); }
Int CVL_DeleteReportHandle(Handle *report) { return note("DeleteReportHandle", *report); }
Int CVL_DeleteMutatorHandle(Handle *) { return note("DeleteMutatorHandle"); }
Int CVL_BeginGetErrorsWarningsAndFixesFromReport(const ReadMessages *block) { return note("Begin", block->size, *block->report); }
Int CVL_EndGetErrorsWarningsAndFixes(const ReadMessages *) { return note("End"); }
Int CVL_GetError(const GetMessage *) { return NoFurtherError; }
Int CVL_GetFix(const GetMessage *) { return NoFurtherFix; }
Int CVL_GetMutatorInfo(const GetMutatorInfo *block) { return give(mutatorName, block->info->name); }
Int CVL_StartIteratorFolder(const StartIteratorFolder *block) { return startIn(textOf(block->folder->path), block->iterator); }
// Needs a current item, so it may follow only a start or a step that returned Success.
Int CVL_GetIteratorPath(const GetIteratorPath *block) { return give(iterators[block->iterator][0].filePath(), block->path); }
// Ending an iterator that is unknown or has already ended leaves a line in the log, where a test
// can find it.
Int CVL_EndIterator(Handle iterator) { return iterators.erase(iterator) == 1 ? Success : note("EndIterator twice"); }
// clang-format on

Int CVL_GetErrorString(GetErrorString *block)
{
    block->text = "Cannot open: not a PDF";
    // The text is filled in regardless, but the call succeeds only for a block with this size and
    // encoding and for the code that a "broken" input gets.
    return block->size == 24 && block->encoding == 100003 && block->code == cannotOpen ? Success : 1;
}

Int CVL_ConfigureColorManagement(Handle *, const ColorManagement *block)
{
    return note("Colours", block->size, block->scope, block->enabled, described(block->source), described(block->target),
                block->renderingIntent, block->engine, block->outputIntentOverridesSource, block->outputIntentOverridesTarget);
}

Int CVL_CreatePdfHandle(const CreatePdf *block)
{
    // Logged before the check, so a refused input leaves a line too. Its document handle stays
    // unwritten.
    note("CreatePdfHandle", block->size, described(block->path));
    input = textOf(block->path->path);
    if (QFileInfo(input).fileName().contains("broken"))
        return cannotOpen;
    *block->document = documentHandle;
    return Success;
}

Int CVL_Process(const Process *block)
{
    *block->report = reportHandle;
    return note("Process", block->size, *block->document, block->options->size, block->options->limit);
}

Int CVL_SavePdf(const SavePdf *block)
{
    // The saved document is a plain copy of the input. QFile::copy doesn't replace a file that
    // already exists.
    QFile::copy(input, textOf(block->path->path));
    return note("SavePdf", block->size, block->document, described(block->path), block->optimize, block->forWeb);
}

Int CVL_SaveReport(const SaveReport *block)
{
    writeText(textOf(block->path->path), "Report");
    return note("SaveReport", block->size, *block->report, described(block->path));
}

Int CVL_ExportXMLReport(const SaveReport *block)
{
    writeText(textOf(block->path->path), "<Report/>");
    return note("ExportXMLReport", block->size, *block->report, described(block->path));
}

Int CVL_GetReportStatsForReport(ReportStats *block)
{
    block->warnings = Int(warningsFor(input).size());
    return note("Stats", block->size, *block->report);
}

Int CVL_GetWarning(const GetMessage *block)
{
    const QStringList warnings = warningsFor(input);
    // Indexes start at 0. With two warnings, 0 and 1 return texts and 2 ends the list. Only that
    // last call is logged, and since note() returns 0, the sum is NoFurtherWarning.
    if (block->index == warnings.size())
        return note("GetWarning", block->size, block->message->size) + NoFurtherWarning;
    block->message->actionId = 5;
    block->message->occurrences = block->index + 1;
    return give(warnings[block->index], block->message->text);
}

Int CVL_CreateMutatorHandle(const CreateMutator *block)
{
    note("CreateMutatorHandle", block->size, described(block->path));
    // The whole content of the file is the display name, kept for CVL_GetMutatorInfo. An empty
    // file counts as unreadable.
    mutatorName = readText(textOf(block->path->path));
    return mutatorName.isEmpty() ? unreadableMutator : Success;
}

Int CVL_CreateIterator(const CreateIterator *block)
{
    // Counts on for as long as the library is loaded, so the first iterator is 1 and no ended one
    // gets its number back.
    static Handle last = 0;
    *block->iterator = ++last;
    return Success;
}

Int CVL_StartIteratorMutator(const StartIteratorMutator *block)
{
    return startIn(qEnvironmentVariable("NEVARO_ROOT") + "/engine-folders/" + wordOf(block->folderNumber), block->iterator);
}

Int CVL_QueryType(QueryType *block)
{
    static const QMap<QString, Int> types{{"profile", 1049601}, {"action", 1049602}};
    const QFileInfo item = iterators[block->iterator].first();
    // Folders share one type whatever their name. A file with another suffix gets 0, the default
    // of QMap::value().
    block->type = item.isDir() ? 0x200FFF : types.value(item.suffix());
    return Success;
}

Int CVL_NextIterator(Handle iterator)
{
    // Needs a current item, as removeFirst() must not meet an empty list.
    iterators[iterator].removeFirst();
    return iterators[iterator].isEmpty() ? NoFurtherItem : Success;
}
}
