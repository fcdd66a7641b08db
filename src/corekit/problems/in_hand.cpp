#include "corekit/problems/in_hand.h"

#include "corekit/files/file_handler.h"

#include <QCryptographicHash>
#include <QDateTime>
#include <QDir>
#include <QFile>
#include <QFileInfo>
#include <QHash>

#include <array>
#include <atomic>
#include <csignal>
#include <fcntl.h>
#include <mutex>
#include <unistd.h>
#include <vector>

using namespace Qt::StringLiterals;

namespace ZECore {

namespace {

constexpr int chargesForVerdict = 2;
constexpr int daysToKeepEntries = 30;
constexpr qint64 secondsToRenewVerdict = 24 * 60 * 60;
constexpr auto longestTrial = std::chrono::minutes(10);

// The file is a row of entries of this size; the first one is its head. The first letter of an entry tells its state.
constexpr qint64 entrySize = 512;
constexpr char entryIsFree = ' ';
constexpr char workRuns = 'R';
constexpr char workCrashed = 'X';
constexpr char workWaits = 'W';

// The first letter of the head tells how the server has ended.
constexpr char endedSomehow = '-';
constexpr char endedByCrash = 'C';
constexpr char endedByOthers = 'S';

// What stands in one entry.
struct NotedWork
{
    QByteArray key;
    int charges = 0;
    qint64 begunAt = 0;
    qint64 place = 0;

    // When it has begun in this run of the server.
    std::optional<std::chrono::steady_clock::time_point> trialSince;
};

// One field a line behind the state. What is too long is cut off.
QByteArray entryText(char state, const QByteArrayList &fields)
{
    QByteArray text = state + fields.join('\n');
    text.truncate(entrySize - 1);
    return text.leftJustified(entrySize, '\0');
}

QByteArray textOfWork(char state, const NotedWork &work)
{
    return entryText(state, {QByteArray::number(work.charges), QByteArray::number(work.begunAt), work.key});
}

QByteArrayList fieldsOfEntry(const QByteArray &text)
{
    return QByteArray(text.constData() + 1).split('\n');
}

NotedWork workFrom(const QByteArray &text, qint64 place)
{
    const QByteArrayList fields = fieldsOfEntry(text);
    return {.key = fields.value(2), .charges = fields.value(0).toInt(), .begunAt = fields.value(1).toLongLong(), .place = place};
}

// How often the system has killed a program because memory ran out, since which start of the machine. Empty when it doesn't tell.
QByteArray killsForMemory()
{
    const QByteArray statistics = FileHandler::readFile(u"/proc/vmstat"_s).value_or(QByteArray());
    const QByteArray name = "\noom_kill ";
    const qsizetype begin = statistics.indexOf(name);
    if (begin < 0)
        return {};
    const qsizetype number = begin + name.size();
    return QSysInfo::bootUniqueId() + ' ' + statistics.mid(number, statistics.indexOf('\n', number) - number);
}

bool hasKilledForMemorySince(const QByteArray &earlier)
{
    const QByteArrayList before = earlier.split(' ');
    const QByteArrayList now = killsForMemory().split(' ');
    return before.size() == 2 && now.size() == 2 && before[0] == now[0] && before[1].toLongLong() < now[1].toLongLong();
}

// The signal handler reads these.
std::atomic<int> recordFile = -1;
pid_t serverProcess = 0;
thread_local qint64 placeOfThisThread = 0;

constexpr std::array crashSignals{SIGSEGV, SIGBUS, SIGILL, SIGFPE, SIGABRT};
std::array<struct sigaction, crashSignals.size()> earlierHandlers;

// Uses only async-signal-safe functions. A forked child that crashes before its exec is not the server.
void noteCrash(int signal, siginfo_t *origin, void *)
{
    // The kernel gives a fault a positive code, and abort() sends its signal from here. Others come from other programs.
    const bool isOwnFault = origin->si_code > 0 || origin->si_pid == serverProcess;
    if (::getpid() == serverProcess) {
        [[maybe_unused]] ssize_t written = ::pwrite(recordFile, isOwnFault ? &endedByCrash : &endedByOthers, 1, 0);
        if (isOwnFault && placeOfThisThread > 0)
            written = ::pwrite(recordFile, &workCrashed, 1, placeOfThisThread);
    }
    for (size_t i = 0; i < crashSignals.size(); ++i)
        ::sigaction(crashSignals[i], &earlierHandlers[i], nullptr);
    ::raise(signal);
}

void watchForCrashes()
{
    if (std::exchange(serverProcess, ::getpid()) != 0)
        return;
    struct sigaction action = {};
    action.sa_sigaction = noteCrash;
    action.sa_flags = SA_SIGINFO | SA_ONSTACK;
    for (size_t i = 0; i < crashSignals.size(); ++i)
        ::sigaction(crashSignals[i], &action, &earlierHandlers[i]);
}

// The stack on which the signal handler runs for one thread, which may have used up its own.
class HandlerStack
{
public:
    HandlerStack()
    {
        const stack_t stack{.ss_sp = m_memory.data(), .ss_flags = 0, .ss_size = m_memory.size()};
        ::sigaltstack(&stack, &m_earlier);
    }
    ~HandlerStack() { ::sigaltstack(&m_earlier, nullptr); }
    Q_DISABLE_COPY(HandlerStack)

private:
    std::vector<char> m_memory = std::vector<char>(64 * 1024);
    stack_t m_earlier = {};
};

void giveHandlerStack()
{
    thread_local const HandlerStack stack;
}

// The open file and what it says. One lock guards all of it, and is held for single writes only.
class WorkRecord
{
public:
    bool open(const QString &path);
    qint64 begin(const QByteArray &key);
    void end(const QByteArray &key, qint64 place);
    std::optional<NotedWork> find(const QByteArray &key) const;
    bool refuses(const QByteArray &key);
    void noteKillsForMemory();
    int countLongTrials() const;
    void forget(const QByteArray &key);

private:
    void judge(const QByteArray &content);
    void write(const QByteArray &text, qint64 place) const;
    void free(qint64 place);
    qint64 takePlace();

    mutable std::mutex m_mutex;
    int m_file = -1;

    // What earlier runs of the server have left, by key.
    QHash<QByteArray, NotedWork> m_left;

    std::vector<qint64> m_freePlaces;
    qint64 m_end = entrySize;
    QByteArray m_killsForMemory;
};

WorkRecord &workRecord()
{
    // Never destroyed: a thread that was left behind may end after main().
    static WorkRecord *const instance = new WorkRecord;
    return *instance;
}

// The file is changed in place, which also works on a full disk.
bool WorkRecord::open(const QString &path)
{
    const std::lock_guard lock(m_mutex);
    m_left.clear();
    m_freePlaces.clear();
    m_end = entrySize;
    if (m_file >= 0)
        ::close(m_file);
    (void)QDir().mkpath(QFileInfo(path).path());
    const QByteArray content = FileHandler::readFile(path).value_or(QByteArray());
    m_file = ::open(QFile::encodeName(path), O_RDWR | O_CREAT | O_CLOEXEC, 0660);
    recordFile = m_file;
    judge(content);
    m_killsForMemory = killsForMemory();
    write(entryText(endedSomehow, {m_killsForMemory}), 0);
    return m_file >= 0;
}

void WorkRecord::judge(const QByteArray &content)
{
    const char end = content.isEmpty() ? endedSomehow : content[0];
    const bool chargesAll =
        end == endedByOthers || (end == endedSomehow && hasKilledForMemorySince(fieldsOfEntry(content.left(entrySize)).value(0)));
    const qint64 oldest = QDateTime::currentDateTime().addDays(-daysToKeepEntries).toSecsSinceEpoch();
    for (; m_end + entrySize <= content.size(); m_end += entrySize) {
        const QByteArray text = content.mid(m_end, entrySize);
        const char state = text[0];
        NotedWork work = workFrom(text, m_end);
        if (state == entryIsFree || work.begunAt < oldest) {
            free(m_end);
            continue;
        }
        if (state == workCrashed || (state == workRuns && chargesAll))
            ++work.charges;
        write(textOfWork(workWaits, work), m_end);
        m_left.insert(work.key, work);
    }
}

// Where nothing can be written, work goes on without a record.
void WorkRecord::write(const QByteArray &text, qint64 place) const
{
    if (m_file >= 0 && ::pwrite(m_file, text.constData(), size_t(text.size()), place) != text.size())
        log_debug(u"Can't note what is in hand"_s, "InHand");
}

void WorkRecord::free(qint64 place)
{
    write(QByteArray(1, entryIsFree), place);
    m_freePlaces.push_back(place);
}

qint64 WorkRecord::takePlace()
{
    if (m_freePlaces.empty())
        return std::exchange(m_end, m_end + entrySize);
    const qint64 place = m_freePlaces.back();
    m_freePlaces.pop_back();
    return place;
}

// When memory runs out, the system kills the helpers of scripts first, and that charges nobody. Only a kill after the last look
// may have been the server's.
void WorkRecord::noteKillsForMemory()
{
    const QByteArray kills = killsForMemory();
    const std::lock_guard lock(m_mutex);
    if (std::exchange(m_killsForMemory, kills) != kills)
        write(entryText(endedSomehow, {kills}), 0);
}

// Two works may have one key. Only the first of them goes on with the entry that was left.
qint64 WorkRecord::begin(const QByteArray &key)
{
    const std::lock_guard lock(m_mutex);
    if (m_file < 0)
        return 0;
    NotedWork fresh{.key = key};
    const auto left = m_left.find(key);
    NotedWork &work = left == m_left.end() || left->trialSince ? fresh : *left;
    if (work.place == 0)
        work.place = takePlace();
    work.begunAt = QDateTime::currentSecsSinceEpoch();
    work.trialSince = std::chrono::steady_clock::now();
    write(textOfWork(workRuns, work), work.place);
    return work.place;
}

void WorkRecord::end(const QByteArray &key, qint64 place)
{
    const std::lock_guard lock(m_mutex);
    free(place);
    if (const auto left = m_left.constFind(key); left != m_left.cend() && left->place == place)
        m_left.erase(left);
}

std::optional<NotedWork> WorkRecord::find(const QByteArray &key) const
{
    const std::lock_guard lock(m_mutex);
    const auto left = m_left.constFind(key);
    return left == m_left.cend() ? std::nullopt : std::optional(*left);
}

// Who asks has seen the mail, file or job again. As long as somebody does, the verdict must not grow old.
bool WorkRecord::refuses(const QByteArray &key)
{
    const std::lock_guard lock(m_mutex);
    const auto left = m_left.find(key);
    if (left == m_left.end() || left->charges < chargesForVerdict)
        return false;
    const qint64 now = QDateTime::currentSecsSinceEpoch();
    if (now - left->begunAt > secondsToRenewVerdict) {
        left->begunAt = now;
        write(textOfWork(workWaits, *left), left->place);
    }
    return true;
}

int WorkRecord::countLongTrials() const
{
    const std::lock_guard lock(m_mutex);
    const auto since = std::chrono::steady_clock::now() - longestTrial;
    return int(std::ranges::count_if(
        m_left, [&](const NotedWork &work) { return work.charges > 0 && work.trialSince && *work.trialSince < since; }));
}

void WorkRecord::forget(const QByteArray &key)
{
    const std::lock_guard lock(m_mutex);
    if (const NotedWork work = m_left.take(key); work.place > 0)
        free(work.place);
}

} // namespace

InHand::InHand(const QByteArray &key) : m_key(key), m_place(workRecord().begin(key))
{
    giveHandlerStack();
    m_outer = std::exchange(placeOfThisThread, m_place);
}

InHand::~InHand()
{
    placeOfThisThread = m_outer;
    if (m_place > 0)
        workRecord().end(m_key, m_place);
}

void InHand::openRecord(const QString &file)
{
    if (!workRecord().open(file))
        Logging::instance().log(LogType::Warning, u"Can't write '%1'"_s, file);
    watchForCrashes();
}

// Names on other servers may be long, and hold line ends.
QByteArray InHand::keyFor(const QStringList &parts)
{
    constexpr qsizetype longestKey = 200;
    const QByteArray key = parts.join(u' ').toUtf8().simplified();
    return key.size() <= longestKey ? key : QCryptographicHash::hash(key, QCryptographicHash::Sha256).toHex();
}

QByteArray InHand::keyOf(const IJT &ticket)
{
    const QString type = ticket.getActiveActionType();
    return keyFor({u"job"_s, ticket.getJobId(), ticket.getFlowId(), ticket.getActiveAction().elementId(), type});
}

bool InHand::refused(const QByteArray &key)
{
    return workRecord().refuses(key);
}

Needs InHand::needs(const QByteArray &key)
{
    const std::optional<NotedWork> work = workRecord().find(key);
    if (!work || work->charges == 0)
        return {};
    return {{.name = u"trial"_s, .places = 1 + workRecord().countLongTrials(), .scope = Need::Scope::Job}};
}

Lease InHand::waitForTrial(const QByteArray &key, std::stop_token stop)
{
    return Capacity::instance().waitFor(needs(key), stop, Capacity::Clock::now() + longestTrial);
}

void InHand::noteKillsForMemory()
{
    workRecord().noteKillsForMemory();
}

void InHand::pardon(const QByteArray &key)
{
    workRecord().forget(key);
}

bool InHand::wasCutOff(const QByteArray &key)
{
    return workRecord().find(key).has_value();
}

std::function<void()> InHand::onOtherThread(std::function<void()> work)
{
    return [work = std::move(work), place = placeOfThisThread] {
        giveHandlerStack();
        const qint64 outer = std::exchange(placeOfThisThread, place);
        work();
        placeOfThisThread = outer;
    };
}

} // namespace ZECore
