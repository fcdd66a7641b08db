// The library recurses as deeply as a packet is nested, so a file can crash it. Here that does not end the server.
#include "corekit/metadata/packet_languages.h"
#include "corekit/metadata/packet_prefixes.h"
#include "platform/program_help.h"
#include "platform/reader_limits.h"

#include <exempi/xmp.h>

#include <cstdio>
#include <cstdlib>
#include <memory>
#include <new>

namespace {

constexpr char usage[] = "NevaroXmpReader FILE   prints the XMP packet of a picture or similar file; nothing when it has none\n";

// Much less than a thread of the server has, so that the server survives whatever this program does.
constexpr rlim_t stackSize = 1024 * 1024;

bool printPacket(const char *path)
{
    const std::unique_ptr<_XmpFile, decltype(&xmp_files_free)> file(xmp_files_open_new(path, XMP_OPEN_READ), xmp_files_free);
    if (!file)
        return true;
    const ZECore::XmpPointer packet = ZECore::packetOfFile(file.get());
    const std::unique_ptr<_XmpString, decltype(&xmp_string_free)> text(xmp_string_new(), xmp_string_free);
    xmp_files_close(file.get(), XMP_CLOSE_NOOPTION);
    if (!packet || !xmp_serialize(packet.get(), text.get(), XMP_SERIAL_OMITPACKETWRAPPER, 0))
        return true;
    const std::string bytes = ZECore::withOriginalPrefixes(xmp_string_cstr(text.get()));
    return std::fputs(bytes.c_str(), stdout) != EOF && std::fflush(stdout) == 0;
}

} // namespace

int main(int argc, char *argv[])
{
    if (platform::hasAnsweredQuestion(argc, argv, usage))
        return EXIT_SUCCESS;
    platform::limitReader(stackSize);
    if (argc != 2) {
        std::fputs(usage, stderr);
        return EXIT_FAILURE;
    }
    if (argv[1][0] == '-')
        return platform::refuseArgument(argv[1]);
    // The library would go on, and tell that the file has no packet.
    std::set_new_handler([] { std::_Exit(EXIT_FAILURE); });
    if (!xmp_init())
        return EXIT_FAILURE;
    const bool isPrinted = printPacket(argv[1]);
    xmp_terminate();
    return isPrinted ? EXIT_SUCCESS : EXIT_FAILURE;
}
