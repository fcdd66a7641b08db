#pragma once

#include "foundation/files/path_name.h"

#include <vector>

// Passes small messages between the processes of one user, through a locked file. Any process appends, and the one that created
// the channel drains it. An object belongs to one thread at a time.
class GSharedChannel
{
public:
    struct Message
    {
        int sender = 0;
        int id = 0;
        std::string payload;
        bool operator==(const Message &) const = default;
    };

    // Returns the name of a process's channel, such as "P1234MQ0".
    static std::string MakeName(int process, int channel);

    // Returns the channel's file below $XDG_RUNTIME_DIR. Throws BadChannelName unless the name has only letters, digits and "_".
    static GPathName GetPath(std::string_view name);

    // Makes an empty channel that takes this many bytes of messages, each with 20 bytes of its own. The caller deletes the file.
    static void Create(const GPathName &file, std::size_t capacity);

    // Throws a GSystemException when there is no such channel, and UnknownChannelFormat for another file.
    explicit GSharedChannel(const GPathName &file);

    // Both return false when the channel is full. PostOnce adds nothing when a message with this id and payload waits.
    [[nodiscard]] bool Append(const Message &message);
    [[nodiscard]] bool PostOnce(const Message &message);
    bool Contains(int id, std::string_view payload) const;

    // Takes all messages out.
    std::vector<Message> Drain();

private:
    GPathName file_;
};
