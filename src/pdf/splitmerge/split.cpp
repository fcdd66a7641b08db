/*
 * Splits one PDF into parts of consecutive pages and saves them in a folder of their own.
 * RunSplit() checks the paths and the page count, then splitFile() opens the source, makes the
 * folder, and copies, names and saves one part after the other. Trouble with a path, the folder or
 * a part gets its exit code where it happens; a GException that is left over from the splitting
 * counts as an unreadable input.
 */
#include "pdf/document/page_copy.h"
#include "pdf/document/resource_use.h"
#include "pdf/splitmerge/document_info.h"
#include "pdf/splitmerge/operations.h"
#include "pdf/splitmerge/part_name.h"
#include "pdf/splitmerge/split_merge_exception.h"

#include <algorithm>

static void checkSplitPaths(const GSplitMergeOptions &options)
{
    if (FindPathKind(options.inPath) == GPathKind::Missing)
        throw GSplitMergeException(GExitCode::InputMissing);
    if (FindPathKind(options.inPath) == GPathKind::Folder)
        throw GSplitMergeException(GExitCode::InputIsFolder);
    if (FindPathKind(options.outPath.GetFolder()) != GPathKind::Folder)
        throw GSplitMergeException(GExitCode::OutputFolderMissing);
    if (FindPathKind(options.outPath) == GPathKind::Folder)
        throw GSplitMergeException(GExitCode::OutputExists);
    // With zero, the loop in splitFile() would never advance.
    if (options.pagesPerFile <= 0)
        throw GSplitMergeException(GExitCode::WrongPageCount);
}

static void savePart(GODocument &part, const GPathName &path)
{
    const GExceptionContext context(path.GetNativeString());
    try {
        part.Save({.path = path, .existing = GExisting::Keep, .mergeDuplicates = true});
    } catch (const GException &) {
        // Otherwise RunSplit() would blame the input. The context still names the part here, since
        // it was made outside the try block.
        throw GSplitMergeException(GExitCode::OutputFailed);
    }
}

// Another run may have made the folder since the paths were checked. The parts of two files would mix there.
static void createOutputFolder(const GPathName &folder)
{
    const GExceptionContext context(folder.GetNativeString());
    // When a file has that name, writing the first part reports it.
    if (!folder.IsFile() && !folder.CreateFolder())
        throw GSplitMergeException(GExitCode::OutputExists);
}

static void splitFile(const GSplitMergeOptions &options)
{
    GODocument source(options.inPath);
    const int total = source.GetPageCount();
    const GKeptInfo info(source);
    const GAVersion version = source.GetGADoc().GetVersion();
    // Comes after the reading above, so that a source that cannot be opened leaves no empty
    // folder.
    createOutputFolder(options.outPath);
    GPartNames names(options.outPath);
    GOResourceUse use(source);
    // Without either, all parts would share the bare base name; the index makes them differ.
    const std::string suffix = options.prefix.empty() && options.suffix.empty() ? "[Index]" : options.suffix;
    for (int first = 0, count = 0; first < total; first += count) {
        // Ten pages in parts of four: first is 0, 4 and 8, count is 4, 4 and 2.
        count = std::min(options.pagesPerFile, total - first);
        GODocument part;
        part.GetGADoc().SetVersion(version);
        info.ApplyTo(part);
        CopyPages(source, first, count, part, 0, use);
        // Copying counts pages from 0, names from 1: first 4 and count 4 become 5 and 8.
        GPartNumbers numbers{first + 1, first + count, total, std::to_string(first + 1), std::to_string(first + count)};
        if (source.HasPageLabels()) {
            numbers.label = source.GetPageLabel(first).GetText();
            numbers.lastLabel = source.GetPageLabel(first + count - 1).GetText();
        }
        const std::string name = BuildSplitFileName(options.inPath.GetBaseName(), options.prefix, suffix, numbers);
        savePart(part, names.MakeUnique(name, numbers));
    }
}

void RunSplit(const GSplitMergeOptions &options)
{
    checkSplitPaths(options);
    const GExceptionContext context(options.inPath.GetNativeString());
    try {
        splitFile(options);
    } catch (const GSplitMergeException &) {
        // The exit code is chosen already and must not become InputUnreadable.
        throw;
    } catch (const GException &) {
        throw GSplitMergeException(GExitCode::InputUnreadable);
    }
}
