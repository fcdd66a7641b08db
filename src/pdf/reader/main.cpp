/*
 * Answers one of two questions about a PDF file on the standard output and tells by the exit code
 * whether that worked. main handles requests for help first, then limits the process before any of
 * the file is parsed, and opens the document only for a question it knows. The function for the
 * question returns false if its output could not be written in full. Exceptions from reading end
 * as text on the error stream and a failure code.
 */
#include "pdf/objects/containers.h"
#include "pdf/objects/document.h"
#include "platform/program_help.h"
#include "platform/reader_limits.h"

#include <cstdio>
#include <cstdlib>
#include <string_view>

static constexpr char usage[] =
    "Tells the server what other programs leave out, or say wrongly, about a PDF file.\n"
    "  NevaroPdfReader metadata FILE   prints the XMP packet of the document; nothing when it has none\n"
    "  NevaroPdfReader unit FILE       prints how many points a unit of the first page has;\n"
    "                                  fails when a part of the file is missing\n";

// These are 8 MiB for the stack and 16 MiB for the metadata that is read from its stream.
static constexpr rlim_t stackSize = 8 << 20;
static constexpr std::uint64_t largestPacket = 16u << 20;

static bool print(std::string_view text)
{
    // Output is buffered, so a full disk may show only when the buffer is flushed. Checking both
    // calls keeps a cut answer from passing as success.
    return std::fwrite(text.data(), 1, text.size(), stdout) == text.size() && std::fflush(stdout) == 0;
}

static bool printMetadata(const GADoc &document)
{
    const GAObject metadata = document.GetRoot().Get(kNameMetadata);
    // A document without a metadata stream prints nothing and still counts as success.
    return metadata.GetType() != GAType::Stream || print(GAStream(metadata).GetData(largestPacket));
}

static bool printUnit(const GADoc &document)
{
    // This comes before the search because a missing unit is answered with 1. With objects lost,
    // that answer could be wrong without anyone noticing.
    if (document.HasLostObjects())
        throw GSimpleException(GError::UnexpectedEnd);
    // A damaged tree may lead back to itself, so the descent stops after 50 levels.
    constexpr int deepestTree = 50;
    GAObject node = document.GetRoot().Get(kNamePages);
    // Goes from the root of the page tree to the first child again and again. A node without a
    // dictionary as its first child ends the descent, which in a sound tree is the first page.
    for (int depth = 0; depth < deepestTree && node.IsDict(); ++depth) {
        const GAObject kids = GADict(node).Get(kNameKids);
        const GAObject first = kids.IsArray() ? GAArray(kids).Get(0) : GAObject();
        if (!first.IsDict())
            break;
        node = first;
    }
    const auto unit = node.IsDict() ? FindNumber(GADict(node), GNameAtom("UserUnit")) : std::nullopt;
    return print(std::to_string(unit.value_or(1)));
}

int main(int argc, char **argv)
{
    if (platform::hasAnsweredQuestion(argc, argv, usage))
        return EXIT_SUCCESS;
    platform::limitReader(stackSize);
    // With any other count of words the question stays empty and the usage is shown, so argv[2] is
    // read only when it exists.
    const std::string_view question = argc == 3 ? argv[1] : "";
    if (question != "metadata" && question != "unit") {
        std::fputs(usage, stderr);
        return EXIT_FAILURE;
    }
    try {
        const GADoc document{GPathName(argv[2])};
        const bool isPrinted = question == "unit" ? printUnit(document) : printMetadata(document);
        return isPrinted ? EXIT_SUCCESS : EXIT_FAILURE;
    } catch (const GException &error) {
        std::fputs(error.GetFullDescription().c_str(), stderr);
    } catch (const std::exception &error) {
        std::fputs(error.what(), stderr);
    }
    return EXIT_FAILURE;
}
