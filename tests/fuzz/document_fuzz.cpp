/*
 * Takes each input as a PDF file and puts it through three uses in turn: merging, editing with an
 * incremental save, and a linearized save. Each use opens the source anew, so none sees the
 * changes of another, and all save to the same target. A GException ends only the use that threw
 * it. After a merge the saved file must open again with the number of pages that was reported.
 */
#include "pdf/document/document.h"
#include "pdf/document/page_copy.h"
#include "scratch_file.h"

static const ScratchFile source(".pdf");
static const ScratchFile target("_saved.pdf");

// What the split and merge program does with a customer's file. Returns the number of pages saved.
static int merge(GODocument &document)
{
    GODocument merged;
    GOOCProperties::FindOrCreate(merged.GetGADoc()).CreateGroup("Of an earlier input");
    // At most three pages are copied, and twice, so that mergeDuplicates has something to find: a
    // file of five pages gives 3, and 6 in the result.
    const int count = std::min(document.GetPageCount(), 3);
    CopyPages(document, 0, count, merged, 0);
    CopyPages(document, 0, count, merged, count);
    merged.SetDocInfo(kNameTitle, document.GetDocInfo(kNameTitle));
    merged.Save({.path = target.GetPath(), .mergeDuplicates = true});
    return 2 * count;
}

static int editAndAppend(GODocument &document)
{
    document.GetGADoc().GetUndoList().BeginGroup();
    for (GOBookmark &item : document.GetOrCreateOutline().GetDescendants())
        item.Detach();
    GOInteractiveFormManager form = document.GetFormManager();
    // With a single field, front() and back() are the same one, which is verified first and then
    // removed.
    if (const auto fields = form.GetAllFields(); !fields.empty()) {
        Verify(document, fields.back());
        form.RemoveField(fields.front());
    }
    document.DeletePage(0);
    document.GetGADoc().GetUndoList().Undo();
    document.Save({.path = target.GetPath(), .incremental = true});
    return document.GetPageCount();
}

static int linearize(GODocument &document)
{
    document.Save({.path = target.GetPath(), .mergeDuplicates = true, .linearized = true});
    return document.GetPageCount();
}

extern "C" int LLVMFuzzerTestOneInput(const unsigned char *data, std::size_t size)
{
    source.Write({reinterpret_cast<const char *>(data), size});
    for (const auto use : {merge, editAndAppend, linearize}) {
        int pages = 0;
        try {
            GODocument document(source.GetPath());
            pages = use(document);
        } catch (const GException &) {
            // Skips the check below, as the target may still hold the result of an earlier use or
            // input.
            continue;
        }
        // This stands outside of the try block, so a merged file that can't be opened ends the run
        // as well.
        if (use == merge && GODocument(target.GetPath()).GetPageCount() != pages)
            std::abort();
    }
    return 0;
}
