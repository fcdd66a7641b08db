#include "supportkit/engine/runner_pool.h"

#include "platform/paths.h"
#include "scriptrunner/protocol/runner_message.h"
#include "supportkit/base/framework_object.h"
#include "supportkit/engine/class_table.h"

#include <QDir>
#include <QFileInfo>

#include <algorithm>
#include <atomic>
#include <deque>
#include <mutex>

using namespace Qt::StringLiterals;
using platform::HelperProcess;

namespace {

constexpr size_t mostIdleRunners = 8;

// The runners that are alive, with or without a script.
std::atomic<size_t> aliveRunners = 0;
constexpr std::chrono::seconds timeToGetReady{60};

struct IdleRunners
{
    std::mutex mutex;

    // The one that came back first is at the front.
    std::deque<RunnerPool::Runner> runners;
};

// It is never destroyed, because a script may end after main has returned. Runners end by themselves when we have gone.
IdleRunners &idleRunners()
{
    static auto *const idle = new IdleRunners;
    return *idle;
}

void addIdleRunner(RunnerPool::Runner runner)
{
    IdleRunners &idle = idleRunners();
    const std::lock_guard lock(idle.mutex);
    if (idle.runners.size() < mostIdleRunners)
        idle.runners.push_back(std::move(runner));
}

RunnerPool::Runner takeIdleRunner()
{
    IdleRunners &idle = idleRunners();
    const std::lock_guard lock(idle.mutex);
    if (idle.runners.empty())
        return nullptr;
    // Without a time-out this only looks at the socket, so nobody waits for a slow runner while the list is locked.
    const auto isReady = [](const RunnerPool::Runner &runner) { return runner->channel().waitForMessage({}); };
    auto place = std::ranges::find_if(idle.runners, isReady);
    if (place == idle.runners.end())
        place = idle.runners.begin();
    RunnerPool::Runner runner = std::move(*place);
    idle.runners.erase(place);
    return runner;
}

QVariantMap staticFunctionsByClass()
{
    QVariantMap classes;
    for (const ScriptClass &entry : scriptClasses())
        classes.insert(entry.name,
                       entry.statics ? scriptFunctions(*entry.statics, FrameworkObject::staticMetaObject) : QStringList());
    return classes;
}

// The runner still has to get ready.
RunnerPool::Runner startRunner()
{
    RunnerPool::Runner runner(
        HelperProcess::start(QFileInfo(platform::applicationFilePath()).dir().filePath(u"NevaroScriptRunner"_s)).release());
    if (!runner)
        return nullptr;
    ++aliveRunners;
    const RunnerMessage classes{RunnerMessage::Kind::Classes, {staticFunctionsByClass()}};
    return runner->channel().send(classes.toBytes()) ? std::move(runner) : nullptr;
}

// A runner says one word when it is ready. More than that means that it has ended since.
bool getsReady(HelperProcess &runner)
{
    platform::MessageChannel &channel = runner.channel();
    return channel.waitForMessage(timeToGetReady) && channel.receive() && !channel.waitForMessage({});
}

} // namespace

void RunnerPool::End::operator()(HelperProcess *runner) const
{
    delete runner;
    --aliveRunners;
}

RunnerPool::Runner RunnerPool::take()
{
    while (Runner runner = takeIdleRunner()) {
        // The scripts come faster than this number of runners can make new engines.
        if (!runner->channel().waitForMessage({}) && aliveRunners < mostIdleRunners)
            if (Runner further = startRunner())
                addIdleRunner(std::move(further));
        if (getsReady(*runner))
            return runner;
    }
    Runner runner = startRunner();
    return runner && getsReady(*runner) ? std::move(runner) : nullptr;
}

void RunnerPool::giveBack(Runner runner)
{
    if (runner->channel().send(RunnerMessage{RunnerMessage::Kind::Reset, {}}.toBytes()))
        addIdleRunner(std::move(runner));
}
