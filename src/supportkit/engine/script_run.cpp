#include "supportkit/engine/script_run.h"

#include "platform/helper_process.h"
#include "scriptrunner/protocol/runner_message.h"
#include "supportkit/environment/call_watch.h"
#include "supportkit/environment/framework_environment.h"

#include <QFile>

#include <atomic>
#include <unistd.h>

using namespace Qt::StringLiterals;

namespace {

std::atomic<int> runningScripts = 0;

qint64 numberIn(const QString &path, qsizetype field)
{
    QFile file(path);
    const QByteArray text = file.open(QIODevice::ReadOnly) ? file.readAll() : QByteArray();
    // The program name in a stat file may contain blanks.
    const QByteArray afterName = text.mid(text.lastIndexOf(')') + 1);
    return afterName.simplified().split(' ').value(field).toLongLong();
}

// The kernel counts memory only for the process, but page faults for each thread. They tell which scripts caused the growth.
struct MemoryUse
{
    qint64 resident = 0;
    qint64 pagesOfProcess = 0;
    qint64 pagesOfThread = 0;

    static MemoryUse now(pid_t thread)
    {
        // The position of the field after the program name.
        constexpr qsizetype minorFaults = 7;
        return {platform::residentMemory(), numberIn(u"/proc/self/stat"_s, minorFaults),
                numberIn(u"/proc/self/task/%1/stat"_s.arg(thread), minorFaults)};
    }
};

// This watches the server's own memory, which VBScript and the objects of any script use. Growth counts from the first poll,
// because asking the kernel at the start would take longer than most scripts do.
std::shared_ptr<void> watchMemory(const std::shared_ptr<BaseFrameworkEnvironment> &environment)
{
    const std::weak_ptr<BaseFrameworkEnvironment> weak = environment;
    return CallWatch::watch([weak, thread = ::gettid(), first = std::optional<MemoryUse>()]() mutable {
        const MemoryUse use = MemoryUse::now(thread);
        const MemoryUse start = first.value_or(use);
        first = start;
        const bool isLarge = use.resident - start.resident > memoryOfOneScript;
        // Several scripts may grow side by side, so half of a fair share is enough.
        const qint64 pagesOfThread = use.pagesOfThread - start.pagesOfThread;
        const bool isCause = 2 * runningScripts * pagesOfThread > use.pagesOfProcess - start.pagesOfProcess;
        const auto call = isLarge && isCause ? weak.lock() : nullptr;
        if (!call || call->isAborting())
            return;
        call->log().log(ZECore::LogType::Error, scriptNeedsTooMuchMemory);
        call->setAborting();
    });
}

} // namespace

ScriptEngine::Run::Run(ScriptEngine &engine)
    : m_outer(exchangeCurrent(&engine)), m_stopped(engine.environment()->stopToken(), [&engine] { engine.interrupt(); }),
      m_xpathStop(engine.environment()->stopToken()), m_memoryWatch(watchMemory(engine.environment()))
{
    ++runningScripts;
}

ScriptEngine::Run::~Run()
{
    --runningScripts;
    exchangeCurrent(m_outer);
}
