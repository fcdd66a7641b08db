/*
 * Merges the files of a folder into one new document. RunMerge checks the paths, then lets append
 * add one source after another to the shared Merged state, and finally applies the collected
 * version and information to the target and saves it. Reading and writing have separate try
 * blocks, so a failure of either gets its own exit code.
 */
#include "foundation/files/folder_iterator.h"
#include "pdf/document/page_copy.h"
#include "pdf/splitmerge/document_info.h"
#include "pdf/splitmerge/operations.h"
#include "pdf/splitmerge/split_merge_exception.h"

static void checkMergePaths(const GSplitMergeOptions &options)
{
    // The checks run from input to output, and the first that fails decides the exit code. The
    // output's folder must exist already, and a file at the output path is refused, not replaced.
    if (FindPathKind(options.inPath) == GPathKind::Missing)
        throw GSplitMergeException(GExitCode::InputMissing);
    if (FindPathKind(options.inPath) == GPathKind::File)
        throw GSplitMergeException(GExitCode::InputIsFile);
    if (FindPathKind(options.outPath.GetFolder()) != GPathKind::Folder)
        throw GSplitMergeException(GExitCode::OutputFolderMissing);
    if (FindPathKind(options.outPath) == GPathKind::File)
        throw GSplitMergeException(GExitCode::OutputExists);
}

namespace {
// The optional members stay empty until the first source is read, which tells "no source yet" from
// a source without information.
struct Merged
{
    GODocument target;
    std::optional<GKeptInfo> info;
    std::optional<GAVersion> version;
};
} // namespace

static void append(const GPathName &file, Merged &merged)
{
    GODocument source(file);
    const GAVersion version = source.GetGADoc().GetVersion();
    // The target gets the highest version among its sources: 1.4 followed by 1.7 gives 1.7.
    merged.version = merged.version ? std::max(*merged.version, version) : version;
    const GKeptInfo info(source);
    // The first source supplies the entries and each later one can only remove some, so the result
    // does not depend on the order of the files.
    if (merged.info)
        merged.info->KeepShared(info);
    else
        merged.info = info;
    // The target's page count, taken before the copy, is the index just behind its last page, so
    // the pages are appended.
    CopyPages(source, 0, source.GetPageCount(), merged.target, merged.target.GetPageCount());
}

void RunMerge(const GSplitMergeOptions &options)
{
    checkMergePaths(options);
    Merged merged;
    try {
        for (const GPathName &file : ListFolder(options.inPath))
            append(file, merged);
    } catch (const GException &) {
        throw GSplitMergeException(GExitCode::InputUnreadable);
    }
    const GExceptionContext context(options.outPath.GetNativeString());
    try {
        // A folder without files leaves both members empty, and the target is then saved without
        // them.
        if (merged.version)
            merged.target.GetGADoc().SetVersion(*merged.version);
        if (merged.info)
            merged.info->ApplyTo(merged.target);
        // Time has passed since the output path was checked, so the save itself is told to keep an
        // existing file.
        merged.target.Save({.path = options.outPath, .existing = GExisting::Keep, .mergeDuplicates = true});
    } catch (const GException &) {
        // Another run may have put a file there meanwhile.
        const bool isTaken = FindPathKind(options.outPath) == GPathKind::File;
        throw GSplitMergeException(isTaken ? GExitCode::OutputExists : GExitCode::OutputFailed);
    }
}
