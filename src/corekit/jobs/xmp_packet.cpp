/*
 * Fetches a file's XMP metadata as serialized XML. The first bytes decide the way: a PDF goes to
 * an external program, all else to the exempi library. Both ways give an empty array when there is
 * no packet or a step fails.
 */
#include "corekit/jobs/xmp_packet.h"

#include "platform/process.h"

#include <QFile>

#include <exempi/xmp.h>

#include <memory>
#include <mutex>

using namespace Qt::StringLiterals;

namespace ZECore {

// By a program of its own: a broken PDF file must not end ours.
static QByteArray packetOfPdf(const QString &path)
{
    const platform::RunResult result =
        platform::runProgram(u"pdfinfo"_s, {u"-meta"_s, path}, {.timeout = std::chrono::seconds(60)});
    // Output counts only after a normal end with exit code 0, so what a failed run has written is
    // dropped.
    return result.end == platform::RunResult::Finished && result.exitCode == 0 ? result.output.trimmed() : QByteArray();
}

static QByteArray packetOfPicture(const QString &path)
{
    static std::mutex mutex; // the library keeps state between calls
    const std::lock_guard lock(mutex);
    static const bool ready = xmp_init();
    if (!ready)
        return {};
    const std::unique_ptr<_XmpFile, decltype(&xmp_files_free)> file(
        xmp_files_open_new(QFile::encodeName(path).constData(), XMP_OPEN_READ), xmp_files_free);
    if (!file)
        return {};
    const std::unique_ptr<_Xmp, decltype(&xmp_free)> packet(xmp_files_get_new_xmp(file.get()), xmp_free);
    const std::unique_ptr<_XmpString, decltype(&xmp_string_free)> text(xmp_string_new(), xmp_string_free);
    const bool written = packet && xmp_serialize(packet.get(), text.get(), XMP_SERIAL_OMITPACKETWRAPPER, 0);
    xmp_files_close(file.get(), XMP_CLOSE_NOOPTION);
    // QByteArray copies the characters, because the string that owns them is freed on return.
    return written ? QByteArray(xmp_string_cstr(text.get())) : QByteArray();
}

QByteArray readXmpPacket(const QString &path)
{
    QFile file(path);
    if (!file.open(QIODevice::ReadOnly))
        return {};
    // The mark need not be at the very start, so the first 1024 bytes are searched.
    return file.read(1024).contains("%PDF-") ? packetOfPdf(path) : packetOfPicture(path);
}

} // namespace ZECore
