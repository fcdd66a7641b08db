#include "corekit/metadata/embedded_xmp.h"

#include "corekit/metadata/job_measures.h"
#include "corekit/metadata/older_texts.h"
#include "corekit/metadata/xmp_packet.h"
#include "platform/helper_process.h"
#include "platform/process.h"
#include "platform/regular_file.h"

#include <QStringDecoder>

#include <algorithm>
#include <chrono>
#include <deque>
#include <mutex>
#include <optional>

#include <fcntl.h>
#include <sys/stat.h>

using namespace Qt::StringLiterals;

namespace ZECore {

namespace {

using Clock = std::chrono::system_clock;

constexpr std::chrono::seconds timeToReadPdf{60};

// Another file under the same name, and another content of the same file, differ in one of these.
struct FileState
{
    dev_t device;
    ino_t number;
    off_t size;
    Clock::time_point written;
    Clock::time_point changed;
    bool operator==(const FileState &) const = default;

    static FileState of(const QFile &open)
    {
        struct stat file = {};
        (void)::fstat(open.handle(), &file);
        return {file.st_dev, file.st_ino, file.st_size, timeOf(file.st_mtim), timeOf(file.st_ctim)};
    }

    // A change that follows at once could get the same time; on some shares all changes of two seconds do.
    bool isSettled() const
    {
        using namespace std::chrono_literals;
        const bool hasFullSeconds = changed.time_since_epoch() % 1s == Clock::duration::zero();
        return Clock::now() - changed > (hasFullSeconds ? 2000ms : 20ms);
    }

private:
    static Clock::time_point timeOf(const timespec &time)
    {
        return Clock::time_point(std::chrono::seconds(time.tv_sec) + std::chrono::nanoseconds(time.tv_nsec));
    }
};

// A job asks for its metadata once for each variable, and reading it may take another program. Any thread.
class KnownPackets
{
public:
    std::optional<QByteArray> find(const FileState &file)
    {
        const std::lock_guard lock(m_mutex);
        const auto known =
            std::find_if(m_packets.begin(), m_packets.end(), [&](const auto &entry) { return entry.first == file; });
        return known == m_packets.end() ? std::nullopt : std::optional(known->second);
    }

    void add(const FileState &file, const QByteArray &packet)
    {
        constexpr size_t most = 100;
        constexpr qsizetype mostBytes = 20'000'000; // Some photos have megabytes of history.
        const std::lock_guard lock(m_mutex);
        m_packets.emplace_front(file, packet);
        m_bytes += packet.size();
        while (m_packets.size() > most || m_bytes > mostBytes) {
            m_bytes -= m_packets.back().second.size();
            m_packets.pop_back();
        }
    }

private:
    std::mutex m_mutex;
    std::deque<std::pair<FileState, QByteArray>> m_packets;
    qsizetype m_bytes = 0;
};

// A packet may be written in UTF-16 or UTF-32.
QByteArray inUtf8(const QByteArray &packet)
{
    const auto encoding = QStringDecoder::encodingForData(packet, u'<');
    if (!encoding || encoding == QStringDecoder::Utf8)
        return packet;
    QStringDecoder decoder(*encoding);
    return QString(decoder(packet)).toUtf8();
}

// A separate program reads the file, so that a broken PDF cannot crash the server. Returns nothing when that program
// has not run to its end.
std::optional<QByteArray> packetOfPdf(const QString &file)
{
    const platform::RunResult result = platform::runOwnProgram(u"NevaroPdfReader"_s, {u"metadata"_s, platform::standardInput},
                                                               {.timeout = timeToReadPdf, .inputFile = file});
    if (result.end != platform::RunResult::Finished)
        return std::nullopt;
    return result.exitCode == 0 ? inUtf8(result.output).trimmed() : QByteArray();
}

std::optional<QByteArray> packetOfPicture(const QString &path)
{
    const std::optional<QByteArray> bytes = XmpPacket::bytesInFile(path);
    return bytes ? std::optional(withOlderTexts(*bytes, PictureTags::of(path))) : std::nullopt;
}

// Nobody can put something else in the place of the open file.
std::optional<QByteArray> packetIn(platform::RegularFile &file)
{
    const QString path = QString::fromLatin1(file.pathForLibraries());
    return beginsAsPdf(file) ? packetOfPdf(path) : packetOfPicture(path);
}

// To whoever reads the packet, a file that its share no longer gives out seems to have none.
bool isStillThere(const platform::RegularFile &file)
{
    struct statx ignored;
    return ::statx(file.handle(), "", AT_EMPTY_PATH | AT_STATX_FORCE_SYNC, STATX_SIZE, &ignored) == 0;
}

} // namespace

QByteArray readXmpPacket(const QString &path)
{
    static auto &known = *new KnownPackets;
    platform::RegularFile file(path);
    if (!file.open(QIODevice::ReadOnly))
        return {};
    const FileState state = FileState::of(file);
    if (const auto packet = known.find(state))
        return *packet;
    const int lostAnswers = platform::lostAnswers();
    const std::optional<QByteArray> packet = packetIn(file);
    if (packet && packet->isEmpty() && !isStillThere(file))
        platform::countLostAnswer();
    // Otherwise the job waits, and asks again.
    const bool isCertain = platform::lostAnswers() == lostAnswers;
    if (packet && isCertain && state.isSettled() && FileState::of(file) == state)
        known.add(state, *packet);
    return packet.value_or(QByteArray());
}

} // namespace ZECore
