#include "platform/single_instance.h"

#include <QDeadlineTimer>
#include <QEventLoop>
#include <QFile>
#include <QLocalServer>
#include <QLocalSocket>
#include <QThread>
#include <QtEndian>

#include <atomic>
#include <cerrno>
#include <csignal>
#include <fcntl.h>
#include <pthread.h>
#include <sys/file.h>
#include <sys/prctl.h>
#include <sys/stat.h>
#include <unistd.h>

namespace platform {

namespace {

constexpr quint32 longestText = 64 << 20;
constexpr char taken = 1;
constexpr int millisecondsToRead = 5000;
constexpr int millisecondsToAnswer = 1000;
constexpr int millisecondsBetweenTries = 20;

int openLock(const QString &path)
{
    const QByteArray name = QFile::encodeName(path);
    const int lock = ::open(name, O_RDWR | O_CREAT | O_CLOEXEC | O_NOFOLLOW, 0660);
    return lock >= 0 ? lock : ::open(name, O_RDONLY | O_CLOEXEC | O_NOFOLLOW);
}

// The kernel's name of the process; of a longer one it keeps the beginning.
constexpr qsizetype longestName = 15;

QByteArray nameOf(qint64 pid)
{
    QFile file(QString("/proc/%1/comm").arg(pid));
    return file.open(QIODevice::ReadOnly) ? file.readAll().trimmed() : QByteArray();
}

// A copy of the lock is another file.
QByteArray fileNumberOf(int lock)
{
    struct stat status = {};
    ::fstat(lock, &status);
    return QByteArray::number(quint64(status.st_ino));
}

void writeOwner(int lock)
{
    const ProcessRef self = SystemProcess::of(::getpid());
    const QByteArray text = QByteArray::number(self.pid) + ' ' + QByteArray::number(self.startTime) + ' ' + nameOf(self.pid) +
                            ' ' + fileNumberOf(lock) + '\n';
    // Emptied first, the file might get no room again on a full disk.
    if (::pwrite(lock, text, size_t(text.size()), 0) == text.size()) [[maybe_unused]]
        const int result = ::ftruncate(lock, text.size());
}

// A process that is about to become another program has our locks and ports, too, until it is that program. Qt lets it wait for
// a word from us. If we were killed just then, it would wait for ever, and nobody could take our place.
std::atomic<pid_t> holder = 0;
std::atomic<bool> isForkedByHolder = false;

void noteWhoForks()
{
    isForkedByHolder = ::getpid() == holder;
}

void endWithHolder()
{
    if (!isForkedByHolder)
        return;
    // It also comes when the thread that forks has ended. By then the program runs, and to programs SIGURG does nothing.
    struct sigaction ending = {};
    ending.sa_handler = [](int) { ::_exit(EXIT_FAILURE); };
    ::sigaction(SIGURG, &ending, nullptr);
    ::prctl(PR_SET_PDEATHSIG, SIGURG);
    if (::getppid() != holder)
        ::_exit(EXIT_FAILURE);
}

void shareLockWithNoOrphan()
{
    [[maybe_unused]] static const int isSet = ::pthread_atfork(noteWhoForks, nullptr, endWithHolder);
    holder = ::getpid();
}

QByteArray readBytes(QLocalSocket &socket, qint64 count)
{
    const QDeadlineTimer deadline(millisecondsToRead);
    while (socket.bytesAvailable() < count && socket.waitForReadyRead(int(deadline.remainingTime()))) {
    }
    return socket.bytesAvailable() < count ? QByteArray() : socket.read(count);
}

// What writeOwner() has written.
QList<QByteArray> wordsIn(QFile &lock)
{
    return lock.open(QIODevice::ReadOnly) ? lock.readAll().simplified().split(' ') : QList<QByteArray>();
}

ProcessRef processIn(const QList<QByteArray> &words)
{
    return {words.value(0).toLongLong(), words.value(1).toULongLong()};
}

// An id is made of names that the customization may choose freely.
QString pathOf(QString id, const QString &lockFolder, const char *suffix)
{
    return lockFolder + '/' + id.replace('/', '_') + suffix;
}

} // namespace

SingleInstance::SingleInstance(const QString &id, const QString &lockFolder) : m_socketPath(pathOf(id, lockFolder, ".socket"))
{
    makeClosedFolder(lockFolder);
    m_lock = openLock(pathOf(id, lockFolder, ".lock"));
    m_running = ::flock(m_lock, LOCK_EX | LOCK_NB) != 0 && errno == EWOULDBLOCK;
    if (m_running)
        return;
    shareLockWithNoOrphan();
    writeOwner(m_lock);
    m_thread.reset(QThread::create([this] { listen(); }));
    m_thread->start();
}

SingleInstance::~SingleInstance()
{
    if (m_thread) {
        m_thread->quit();
        m_thread->wait();
    }
    // The lock is released last, so that the next instance finds the socket removed.
    if (m_lock >= 0)
        ::close(m_lock);
}

// The lock itself is not tested: an instance that starts at that moment would find it taken.
ProcessRef SingleInstance::owner(const QString &id, const QString &lockFolder)
{
    QFile file(pathOf(id, lockFolder, ".lock"));
    const QList<QByteArray> words = wordsIn(file);
    const ProcessRef process = processIn(words);
    // Start times count from the system's start, so after a restart another program may have the same id and time. Earlier
    // versions wrote nothing here, or the id of that start. A confined service reads another id than the container that it runs
    // in.
    const QByteArray name = words.value(2);
    const bool isKnown = !name.isEmpty() && name.size() <= longestName;
    const QByteArray fileNumber = words.value(3);
    const bool isCopy = !fileNumber.isEmpty() && fileNumber != fileNumberOf(file.handle());
    return !isCopy && SystemProcess::isAlive(process) && (!isKnown || name == nameOf(process.pid)) ? process : ProcessRef();
}

ProcessRef SingleInstance::lastOwner(const QString &id, const QString &lockFolder)
{
    QFile file(pathOf(id, lockFolder, ".lock"));
    return processIn(wordsIn(file));
}

bool SingleInstance::isRunning() const
{
    return m_running;
}

bool SingleInstance::sendMessage(const QString &text, int timeoutMs)
{
    const QDeadlineTimer deadline(timeoutMs);
    QLocalSocket socket;
    for (socket.connectToServer(m_socketPath); !socket.waitForConnected(int(deadline.remainingTime()));
         socket.connectToServer(m_socketPath)) {
        if (deadline.hasExpired())
            return false;
        // The first instance holds the lock, but may not be listening yet.
        QThread::msleep(millisecondsBetweenTries);
    }
    const QByteArray content = text.toUtf8();
    const quint32 size = qToBigEndian(quint32(content.size()));
    socket.write(reinterpret_cast<const char *>(&size), sizeof size);
    socket.write(content);
    char answer = 0;
    while (socket.bytesAvailable() == 0 && socket.waitForReadyRead(int(deadline.remainingTime()))) {
    }
    return socket.getChar(&answer) && answer == taken;
}

void SingleInstance::startDelivery()
{
    {
        const std::lock_guard lock(m_mutex);
        m_delivering = true;
    }
    deliver();
}

void SingleInstance::listen()
{
    // With options for the socket's rights, Qt makes a folder beside it and removes that with all that is in it, also when the
    // owner of the lock's folder has put a link to somebody else's files there. Strangers can't enter the lock's folder anyway.
    QLocalServer server;
    // This process holds the lock, so an existing socket was left by a crashed instance.
    QLocalServer::removeServer(m_socketPath);
    if (!server.listen(m_socketPath))
        return;
    connect(&server, &QLocalServer::newConnection, &server, [&] {
        while (const std::unique_ptr<QLocalSocket> socket{server.nextPendingConnection()})
            takeText(*socket);
    });
    QEventLoop().exec();
}

void SingleInstance::takeText(QLocalSocket &socket)
{
    const QByteArray header = readBytes(socket, sizeof(quint32));
    const quint32 size = header.isEmpty() ? longestText + 1 : qFromBigEndian<quint32>(header.constData());
    if (size > longestText)
        return;
    const QByteArray content = readBytes(socket, size);
    if (content.size() != size)
        return;
    {
        const std::lock_guard lock(m_mutex);
        m_waiting.append(QString::fromUtf8(content));
    }
    QMetaObject::invokeMethod(this, &SingleInstance::deliver, Qt::QueuedConnection);
    socket.putChar(taken);
    socket.waitForBytesWritten(millisecondsToAnswer);
}

void SingleInstance::deliver()
{
    while (true) {
        QString text;
        {
            const std::lock_guard lock(m_mutex);
            if (!m_delivering || m_waiting.isEmpty())
                return;
            // Texts are taken one at a time, because a receiver may process events and so re-enter.
            text = m_waiting.takeFirst();
        }
        emit messageReceived(text);
    }
}

} // namespace platform
