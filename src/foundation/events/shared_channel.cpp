/*
 * Passes messages between processes through a file of fixed size. Each operation on an existing
 * channel makes a LockedChannel, which opens the file, waits for an exclusive lock and reads
 * everything into memory; its destruction closes the file and so gives up the lock. Appending puts
 * a record behind the stored end and then moves the end, while draining sets the end back to the
 * first record. Create must have made the file before.
 */
#include "foundation/events/shared_channel.h"

#include "foundation/errors/exception.h"
#include "foundation/files/places.h"
#include "foundation/streams/output_file.h"

#include <sys/file.h>

#include <algorithm>
#include <cstdio>
#include <cstdlib>

// All numbers are little-endian 32-bit integers. The file holds the format, the offset behind the last record, and the records.
// A record holds its kind and the length of its rest; the rest of a message is sender, id, length of the payload, and payload.
static constexpr std::uint32_t channelFormat = 1;
static constexpr std::uint32_t messageRecord = 1;
static constexpr std::size_t fieldSize = 4;
static constexpr std::size_t firstRecord = 2 * fieldSize;
static constexpr std::size_t messageFields = 3 * fieldSize;

static std::string encodeFields(std::initializer_list<std::uint64_t> fields)
{
    std::string bytes;
    // The lowest byte goes first and the upper half of the 64 bits is dropped: 258 becomes 2, 1,
    // 0, 0.
    for (const std::uint64_t field : fields)
        for (std::size_t i = 0; i < fieldSize; ++i)
            bytes.push_back(static_cast<char>(field >> 8 * i));
    return bytes;
}

// Behind the end come zeros.
static std::uint32_t takeChannelField(std::string_view &bytes)
{
    std::uint32_t field = 0;
    for (std::size_t i = 0; i < fieldSize && !bytes.empty(); ++i, bytes.remove_prefix(1))
        field |= std::uint32_t(static_cast<unsigned char>(bytes[0])) << 8 * i;
    return field;
}

namespace {
// A channel's file, locked for as long as the object lives.
class LockedChannel
{
public:
    // The mode "r+" fails when the file is missing instead of making it. The "e" closes the
    // descriptor in programs started from here, which would otherwise hold on to the lock.
    explicit LockedChannel(const GPathName &path) : file_(std::fopen(path.GetNativeString().c_str(), "r+e"), std::fclose)
    {
        if (!file_)
            throw GSystemException();
        while (::flock(::fileno(file_.get()), LOCK_EX) != 0)
            if (errno != EINTR)
                throw GSystemException();
        // The file is read only once the lock is held, so that no other holder can change it
        // behind this copy.
        bytes_ = GBytes::OfFile(path).View();
        std::string_view head = bytes_;
        if (bytes_.size() < firstRecord || takeChannelField(head) != channelFormat)
            throw GSimpleException(GError::UnknownChannelFormat);
        // Whatever the file states, the end stays between the first record and the file's size.
        // Read and Append rely on this for their subtractions.
        end_ = std::clamp<std::size_t>(takeChannelField(head), firstRecord, bytes_.size());
    }

    std::vector<GSharedChannel::Message> Read() const
    {
        std::vector<GSharedChannel::Message> messages;
        for (std::string_view rest = std::string_view(bytes_).substr(firstRecord, end_ - firstRecord); !rest.empty();) {
            const std::uint32_t kind = takeChannelField(rest);
            const std::uint32_t length = takeChannelField(rest);
            std::string_view record = rest.substr(0, length);
            // The view may be shorter than the stated length, so its own size is what can be
            // removed.
            rest.remove_prefix(record.size());
            // Records of other kinds are passed over by their length.
            if (kind != messageRecord || record.size() < messageFields)
                continue;
            const int sender = static_cast<int>(takeChannelField(record));
            const int id = static_cast<int>(takeChannelField(record));
            const std::uint32_t size = takeChannelField(record);
            messages.push_back({sender, id, std::string(record.substr(0, size))});
        }
        return messages;
    }

    bool Contains(int id, std::string_view payload) const
    {
        return std::ranges::any_of(Read(), [&](const auto &message) { return message.id == id && message.payload == payload; });
    }

    bool Append(const GSharedChannel::Message &message)
    {
        const std::size_t size = message.payload.size();
        const std::string record =
            encodeFields({messageRecord, messageFields + size, std::uint32_t(message.sender), std::uint32_t(message.id), size}) +
            message.payload;
        // A payload of 5 bytes needs 8 + 12 + 5 = 25. A full channel is no error: the caller gets
        // false and the file stays as it was.
        if (record.size() > bytes_.size() - end_)
            return false;
        // The record goes first: if writing it fails, the old end still hides the partial bytes.
        Write(end_, record);
        SetEnd(end_ + record.size());
        return true;
    }

    // Only the file changes; end_ and bytes_ keep what the constructor read, so one object serves
    // for one change.
    void SetEnd(std::size_t end) { Write(fieldSize, encodeFields({end})); }

private:
    void Write(std::size_t position, std::string_view bytes)
    {
        // Flushing here lets a failed write throw, where the closing of the file would pass over
        // it.
        if (std::fseek(file_.get(), static_cast<long>(position), SEEK_SET) != 0 ||
            std::fwrite(bytes.data(), 1, bytes.size(), file_.get()) != bytes.size() || std::fflush(file_.get()) != 0)
            throw GSystemException();
    }

    std::unique_ptr<FILE, int (*)(FILE *)> file_;
    std::string bytes_;
    std::size_t end_ = 0;
};
} // namespace

std::string GSharedChannel::MakeName(int process, int channel)
{
    return "P" + std::to_string(process) + "MQ" + std::to_string(channel);
}

GPathName GSharedChannel::GetPath(std::string_view name)
{
    const auto isAllowed = [](char c) {
        return c == '_' || (c >= '0' && c <= '9') || (c >= 'A' && c <= 'Z') || (c >= 'a' && c <= 'z');
    };
    // Slashes and dots are refused, so the name stays a single file name within the folder.
    if (!std::ranges::all_of(name, isAllowed))
        throw GSimpleException(GError::BadChannelName);
    const char *runtime = std::getenv("XDG_RUNTIME_DIR");
    const GPathName folder = runtime && *runtime ? GPathName(runtime) : GetWellKnownFolder(GPlace::UserPrefs);
    return folder.Join("CvnShD" + std::string(name));
}

void GSharedChannel::Create(const GPathName &file, std::size_t capacity)
{
    file.GetFolder().CreateFolder();
    GFileOutStream out(file);
    // The file gets its full size now, with the capacity counted on top of the eight bytes of the
    // head.
    out.Write(encodeFields({channelFormat, firstRecord}) + std::string(capacity, '\0'));
    out.Commit();
}

GSharedChannel::GSharedChannel(const GPathName &file) : file_(file)
{
    // A missing file or an unknown format thus throws here already. The lock ends with the
    // constructor.
    const LockedChannel checked(file_);
}

bool GSharedChannel::Append(const Message &message)
{
    return LockedChannel(file_).Append(message);
}

bool GSharedChannel::PostOnce(const Message &message)
{
    LockedChannel channel(file_);
    // Search and append share one lock, so two processes cannot both post the same message. The
    // sender is not compared, and a message that was already there also gives true.
    return channel.Contains(message.id, message.payload) || channel.Append(message);
}

bool GSharedChannel::Contains(int id, std::string_view payload) const
{
    return LockedChannel(file_).Contains(id, payload);
}

std::vector<GSharedChannel::Message> GSharedChannel::Drain()
{
    LockedChannel channel(file_);
    std::vector<Message> messages = channel.Read();
    // Reading and emptying under one lock loses no message in between. The old bytes remain until
    // new records overwrite them.
    channel.SetEnd(firstRecord);
    return messages;
}
