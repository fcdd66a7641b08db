/*
 * Keeps small files that outlive the process, to find out which script call brought the server
 * down. A Call creates a ".running" file and points its thread at its key; the signal handler
 * writes that key into the crash file. The next start compares the two, turns them into marks in
 * ".charges" files and removes them. takeVerdict() counts the marks, and a call that runs to its
 * end deletes its own. The handler works with globals, which the constructor fills before
 * installing it.
 */
#include "server/elements/script_crash_record.h"

#include "corekit/files/file_handler.h"
#include "corekit/log/log_interface.h"

#include <QDateTime>
#include <QFile>

#include <array>
#include <csignal>
#include <cstring>
#include <fcntl.h>
#include <unistd.h>
#include <vector>

using namespace Qt::StringLiterals;
using namespace std::chrono_literals;

namespace {

// A kill is rarely the script's doing, but the kernel also kills a server whose script has taken all memory.
constexpr int crashesForVerdict = 2;
constexpr int uncleanEndsForVerdict = 6;
constexpr int daysToKeepCharges = 30;

// "<key>.charges" holds one of these for each unclean end, and "<key>.running" exists while the call runs.
constexpr char crashMark = 'C';
constexpr char killMark = 'K';
constexpr auto chargesSuffix = ".charges"_L1;
constexpr auto runningSuffix = ".running"_L1;

// The signal handler writes the key of the crashed thread's call into this file, or unknownCall.
constexpr auto crashFileName = "crash"_L1;
constexpr char unknownCall[] = "?";

constexpr std::array crashSignals{SIGSEGV, SIGBUS, SIGILL, SIGFPE, SIGABRT};
std::array<struct sigaction, crashSignals.size()> earlierHandlers;
// Encoded in advance, because the signal handler must not allocate memory.
QByteArray crashFilePath;
pid_t serverProcess = 0;
// Points into the Call that runs on this thread, so it is valid only while that object lives.
thread_local const char *callOfThisThread = unknownCall;

void restoreSignalHandlers()
{
    for (size_t i = 0; i < crashSignals.size(); ++i)
        ::sigaction(crashSignals[i], &earlierHandlers[i], nullptr);
}

// Uses only async-signal-safe functions. A forked child that crashes before its exec is not the server.
void recordCrash(int signal, siginfo_t *origin, void *)
{
    // A positive si_code means that the kernel raised the signal for a fault; the process id
    // covers abort() and raise() within the server. A signal sent from outside says nothing about
    // the call on this thread, so it is recorded as unknown.
    const bool isOwnFault = origin->si_code > 0 || origin->si_pid == serverProcess;
    const char *const key = isOwnFault ? callOfThisThread : unknownCall;
    if (::getpid() == serverProcess) {
        // O_EXCL lets the first crash win: if a second thread crashes too, its open fails and the
        // first key remains.
        const int file = ::open(crashFilePath.constData(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0660);
        [[maybe_unused]] const ssize_t written = ::write(file, key, std::strlen(key));
    }
    // The signal is blocked while its handler runs, so the one raised next arrives after the
    // return and meets the earlier handler, which by default ends the process.
    restoreSignalHandlers();
    ::raise(signal);
}

void installSignalHandlers()
{
    struct sigaction action = {};
    action.sa_sigaction = recordCrash;
    action.sa_flags = SA_SIGINFO | SA_ONSTACK;
    for (size_t i = 0; i < crashSignals.size(); ++i)
        ::sigaction(crashSignals[i], &action, &earlierHandlers[i]);
}

// The stack on which the signal handler runs for one thread.
class CrashHandlerStack
{
public:
    CrashHandlerStack()
    {
        const stack_t stack{.ss_sp = m_memory.data(), .ss_flags = 0, .ss_size = m_memory.size()};
        ::sigaltstack(&stack, &m_earlier);
    }
    // Runs before m_memory is freed, so the thread never has a signal stack that is gone.
    ~CrashHandlerStack() { ::sigaltstack(&m_earlier, nullptr); }
    Q_DISABLE_COPY(CrashHandlerStack)

private:
    std::vector<char> m_memory = std::vector<char>(64 * 1024);
    stack_t m_earlier = {};
};

// With empty marks this just creates the file, which is how Call makes its ".running" file.
void appendToRecord(const QString &path, const QByteArray &marks)
{
    QFile file(path);
    if (!file.open(QIODevice::Append) || file.write(marks) != marks.size() || !file.flush())
        ZECore::log_debug(u"Can't write '%1': %2"_s.arg(path, file.errorString()), "ScriptCrashRecord");
}

} // namespace

ScriptCrashRecord::ScriptCrashRecord(const QString &folder, std::chrono::milliseconds longestTurn)
    : m_folder(folder), m_longestTurn(longestTurn)
{
    m_folder.mkpath(u"."_s);
    // Must come before the handlers are installed: it reads and removes the last run's crash file,
    // and as long as that exists, O_EXCL would keep a new crash from being recorded.
    chargeUnfinishedCalls();
    removeOldCharges();
    crashFilePath = QFile::encodeName(m_folder.filePath(crashFileName));
    serverProcess = ::getpid();
    installSignalHandlers();
}

ScriptCrashRecord::~ScriptCrashRecord()
{
    restoreSignalHandlers();
}

// With job7 and job8 left running, a crash file naming job7 gives only job7 a 'C'. If it holds
// "?", both get a 'C', and without a crash file both get a 'K'.
void ScriptCrashRecord::chargeUnfinishedCalls()
{
    const std::optional<QByteArray> crashedCall = ZECore::FileHandler::readFile(m_folder.filePath(crashFileName));
    const QByteArray mark(1, crashedCall ? crashMark : killMark);
    const bool chargesAll = !crashedCall || *crashedCall == unknownCall;
    for (const QFileInfo &running : m_folder.entryInfoList({u'*' + runningSuffix}, QDir::Files)) {
        const QString key = running.completeBaseName();
        if (chargesAll || *crashedCall == key.toUtf8())
            appendToRecord(m_folder.filePath(key + chargesSuffix), mark);
        // Removed whether charged or not, so that one unclean end is counted once.
        QFile::remove(running.filePath());
    }
    QFile::remove(m_folder.filePath(crashFileName));
}

// Their jobs were removed before they ran again.
void ScriptCrashRecord::removeOldCharges()
{
    const QDateTime oldest = QDateTime::currentDateTime().addDays(-daysToKeepCharges);
    for (const QFileInfo &charges : m_folder.entryInfoList({u'*' + chargesSuffix}, QDir::Files))
        if (charges.lastModified() < oldest)
            QFile::remove(charges.filePath());
}

bool ScriptCrashRecord::takeVerdict(const QString &key)
{
    const QString path = m_folder.filePath(key + chargesSuffix);
    const QByteArray marks = ZECore::FileHandler::readFile(path).value_or(QByteArray());
    // Either limit is enough, and the second counts marks of both kinds. "KC" lets the call run
    // again, while "CKC" and "KKKKKK" end in a verdict.
    if (marks.count(crashMark) < crashesForVerdict && marks.size() < uncleanEndsForVerdict)
        return false;
    QFile::remove(path);
    return true;
}

bool ScriptCrashRecord::isCharged(const QString &key) const
{
    return m_folder.exists(key + chargesSuffix);
}

void ScriptCrashRecord::prepareThread()
{
    // Built at the first call on each thread and destroyed when the thread ends; further calls do
    // nothing.
    thread_local const CrashHandlerStack stack;
}

ScriptCrashRecord::Call::Call(ScriptCrashRecord &record, const QString &key, std::stop_token stop)
    : m_folder(record.m_folder.path()), m_key(key), m_encodedKey(key.toUtf8()), m_turn(record.m_chargedCalls, std::defer_lock)
{
    const auto end = std::chrono::steady_clock::now() + record.m_longestTurn;
    // Waits in steps of 100 ms to notice a stop request or the deadline, and then goes on without
    // the lock. This precedes the ".running" file, so a call that is still waiting isn't charged
    // for another's crash.
    if (m_folder.exists(key + chargesSuffix))
        while (!m_turn.try_lock_for(100ms) && !stop.stop_requested() && std::chrono::steady_clock::now() < end)
            continue;
    prepareThread();
    appendToRecord(m_folder.filePath(key + runningSuffix), {});
    callOfThisThread = m_encodedKey.constData();
}

ScriptCrashRecord::Call::~Call()
{
    // Reset first, because the key's bytes are destroyed with this object. The turn is released
    // only after the files are gone, when the members are destroyed.
    callOfThisThread = unknownCall;
    QFile::remove(m_folder.filePath(m_key + runningSuffix));
    QFile::remove(m_folder.filePath(m_key + chargesSuffix));
}
