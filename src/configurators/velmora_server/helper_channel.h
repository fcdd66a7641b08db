#pragma once

#include "platform/process.h"
#include "platform/process_group_guard.h"

#include <QStringList>

#include <atomic>
#include <memory>
#include <mutex>
#include <optional>
#include <stop_token>

namespace configurators {

// The outcome of one command.
struct HelperReply
{
    // What the channel itself finds. A helper's own codes may be the same numbers.
    enum Status { Done = 0, UnknownCommand = -1, Aborted = -2, WrongResult = -3, Crashed = -4 };

    int status = Done;
    QString message;
    // All lines that came before the closing one.
    QStringList lines;
    // False when there was no closing line: the helper did not start, has ended, or was ended.
    bool isFromHelper = false;
    bool isSuccess = false;
    // The helper was told to end together with the server, as when the machine is shut down.
    bool hasEndedWithUs = false;

    // Reads a closing line, which begins with the command and "=".
    static HelperReply parse(const QString &command, const QString &line);

    // The values of the lines that begin with the key and "=".
    QStringList valuesOf(const QString &key) const;
};

// One preflight helper program (src/preflight) and the conversation with it, one command at a time. All calls but kill() come
// from one thread. A call waits for its answer, for the helper's end, or for a stop request, which kills the helper.
class HelperChannel
{
public:
    ~HelperChannel();

    // Starts the program in a process group of its own, and waits for its line "Startup". After a failure no helper is left.
    HelperReply start(const QString &program, const std::stop_token &stop);

    // Sends a command word, or a single parameter line. It fails as aborted when no helper runs.
    HelperReply execute(const QString &command, const std::stop_token &stop);

    // Sends parameter lines in one exchange. It fails unless each of them is acknowledged.
    HelperReply sendPacket(const QStringList &lines, const std::stop_token &stop);

    // Also notices a helper that has ended while it was idle, and tidies up after it.
    bool isStarted();

    // Asks the helper to exit, and then does as discard().
    void stop(const std::stop_token &stop);

    // Ends the helper with all that it has started, and removes its temporary folder.
    void discard();

    // Ends the helper from any thread. A call that waits for it fails as aborted.
    void kill();

private:
    HelperReply exchange(const QString &command, const QString &text, const std::stop_token &stop);
    HelperReply readReply(const QString &command, const std::stop_token &stop);
    void removeFolder();

    std::unique_ptr<QProcess> m_process;
    std::optional<platform::ProcessGroupGuard> m_guard;

    // For the helper's temporary files.
    QString m_folder;

    std::atomic<bool> m_isKilled{false};
    std::mutex m_mutex;
    // Guarded by the mutex, for kill().
    ProcessRef m_helper;
};

} // namespace configurators
