// The library recurses as deeply as a packet is nested, and trusts the lengths in a file, so a file can crash it. Here that does
// not end the server.
#include "corekit/metadata/packet_languages.h"
#include "corekit/metadata/packet_prefixes.h"
#include "platform/program_help.h"
#include "platform/reader_limits.h"

#include <exempi/xmp.h>

#include <cstdio>
#include <cstdlib>
#include <iostream>
#include <iterator>
#include <memory>
#include <new>
#include <string>
#include <string_view>

namespace {

constexpr char usage[] = R"(NevaroXmpReader FILE
    prints the XMP packet of a picture or similar file; nothing when it has none
NevaroXmpReader write FILE
    replaces the packet by that from standard input, and prints the old one as it was
)";

// Much less than a thread of the server has, so that the server survives whatever this program does.
constexpr rlim_t stackSize = 1024 * 1024;

using File = std::unique_ptr<_XmpFile, decltype(&xmp_files_free)>;
using Text = std::unique_ptr<_XmpString, decltype(&xmp_string_free)>;

bool print(const char *text)
{
    return std::fputs(text, stdout) != EOF && std::fflush(stdout) == 0;
}

bool printPacket(const char *path)
{
    const File file(xmp_files_open_new(path, XMP_OPEN_READ), xmp_files_free);
    if (!file)
        return true;
    const ZECore::XmpPointer packet = ZECore::packetOfFile(file.get());
    const Text text(xmp_string_new(), xmp_string_free);
    xmp_files_close(file.get(), XMP_CLOSE_NOOPTION);
    if (!packet || !xmp_serialize(packet.get(), text.get(), XMP_SERIAL_OMITPACKETWRAPPER, 0))
        return true;
    return print(ZECore::withOriginalPrefixes(xmp_string_cstr(text.get())).c_str());
}

bool replacePacket(const char *path)
{
    const std::string packet(std::istreambuf_iterator(std::cin), {});
    const File file(xmp_files_open_new(path, XMP_OPEN_FORUPDATE), xmp_files_free);
    if (!file)
        return false;
    const Text old(xmp_string_new(), xmp_string_free);
    xmp_files_get_xmp_xmpstring(file.get(), old.get(), nullptr);
    return xmp_files_can_put_xmp_cstr(file.get(), packet.c_str(), packet.size()) &&
           xmp_files_put_xmp_cstr(file.get(), packet.c_str(), packet.size()) && xmp_files_close(file.get(), XMP_CLOSE_NOOPTION) &&
           print(xmp_string_cstr(old.get()));
}

} // namespace

int main(int argc, char *argv[])
{
    if (platform::hasAnsweredQuestion(argc, argv, usage))
        return EXIT_SUCCESS;
    platform::limitReader(stackSize);
    const bool writes = argc == 3 && argv[1] == std::string_view("write");
    if (argc != 2 && !writes) {
        std::fputs(usage, stderr);
        return EXIT_FAILURE;
    }
    if (argv[1][0] == '-')
        return platform::refuseArgument(argv[1]);
    // The library would go on, and tell that the file has no packet.
    std::set_new_handler([] { std::_Exit(EXIT_FAILURE); });
    if (!xmp_init())
        return EXIT_FAILURE;
    const bool isDone = writes ? replacePacket(argv[2]) : printPacket(argv[1]);
    xmp_terminate();
    return isDone ? EXIT_SUCCESS : EXIT_FAILURE;
}
