#include "pdf/document/document.h"
#include "pdf/document/page_copy.h"

#include <unistd.h>

#include <cstdlib>
#include <fstream>

// Files in memory, one pair for each process.
static GPathName makePath(const char *name)
{
    return GPathName("/dev/shm/nevaro_fuzz_" + std::to_string(::getpid()) + name);
}

// What the split program does with a customer's file; the part must be readable again.
extern "C" int LLVMFuzzerTestOneInput(const unsigned char *data, std::size_t size)
{
    static const GPathName source = makePath(".pdf"), target = makePath("_part.pdf");
    std::ofstream(source.GetNativeString(), std::ios::binary).write(reinterpret_cast<const char *>(data), size);
    int copied = 0;
    try {
        GODocument document(source);
        GODocument part;
        copied = std::min(document.GetPageCount(), 3);
        CopyPages(document, 0, copied, part, 0);
        part.SetDocInfo(kNameTitle, document.GetDocInfo(kNameTitle));
        part.Save({.path = target, .mergeDuplicates = true});
    } catch (const GException &) {
        return 0;
    }
    if (GODocument(target).GetPageCount() != copied)
        std::abort();
    return 0;
}
