#include "foundation/files/folder_iterator.h"
#include "pdf/document/page_copy.h"
#include "pdf/splitmerge/document_info.h"
#include "pdf/splitmerge/operations.h"
#include "pdf/splitmerge/split_merge_exception.h"

static void checkMergePaths(const GSplitMergeOptions &options)
{
    if (!options.inPath.IsFile() && !options.inPath.IsFolder())
        throw GSplitMergeException(GExitCode::InputMissing);
    if (options.inPath.IsFile())
        throw GSplitMergeException(GExitCode::InputIsFile);
    if (!options.outPath.GetFolder().IsFolder())
        throw GSplitMergeException(GExitCode::OutputFolderMissing);
    if (options.outPath.IsFile())
        throw GSplitMergeException(GExitCode::OutputExists);
}

namespace {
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
    merged.version = merged.version ? std::max(*merged.version, version) : version;
    const GKeptInfo info(source);
    if (merged.info)
        merged.info->KeepShared(info);
    else
        merged.info = info;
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
        if (merged.version)
            merged.target.GetGADoc().SetVersion(*merged.version);
        if (merged.info)
            merged.info->ApplyTo(merged.target);
        merged.target.Save({.path = options.outPath, .mergeDuplicates = true});
    } catch (const GException &) {
        throw GSplitMergeException(GExitCode::OutputFailed);
    }
}
