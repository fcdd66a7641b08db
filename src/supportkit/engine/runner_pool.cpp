#include "supportkit/engine/runner_pool.h"

#include "platform/paths.h"
#include "scriptrunner/protocol/runner_message.h"
#include "supportkit/base/framework_object.h"
#include "supportkit/engine/class_table.h"

#include <QDir>
#include <QFileInfo>

#include <deque>
#include <mutex>

using namespace Qt::StringLiterals;
using platform::HelperProcess;

namespace {

constexpr size_t mostIdleRunners = 8;
constexpr std::chrono::seconds timeToGetReady{60};

struct IdleRunners
{
    std::mutex mutex;

    // The one that has had the most time to make its next engine comes first.
    std::deque<std::unique_ptr<HelperProcess>> runners;
};

// It is never destroyed, because a script may end after main has returned. Runners end by themselves when we have gone.
IdleRunners &idleRunners()
{
    static auto *const idle = new IdleRunners;
    return *idle;
}

std::unique_ptr<HelperProcess> takeIdleRunner()
{
    IdleRunners &idle = idleRunners();
    const std::lock_guard lock(idle.mutex);
    if (idle.runners.empty())
        return nullptr;
    std::unique_ptr<HelperProcess> runner = std::move(idle.runners.front());
    idle.runners.pop_front();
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

// A runner says one word when it is ready. More than that means that it has ended since.
bool getsReady(HelperProcess &runner)
{
    platform::MessageChannel &channel = runner.channel();
    return channel.waitForMessage(timeToGetReady) && channel.receive() && !channel.waitForMessage({});
}

} // namespace

std::unique_ptr<HelperProcess> RunnerPool::take()
{
    while (std::unique_ptr<HelperProcess> runner = takeIdleRunner())
        if (getsReady(*runner))
            return runner;
    auto runner = HelperProcess::start(QFileInfo(platform::applicationFilePath()).dir().filePath(u"NevaroScriptRunner"_s));
    const RunnerMessage classes{RunnerMessage::Kind::Classes, {staticFunctionsByClass()}};
    if (!runner || !runner->channel().send(classes.toBytes()) || !getsReady(*runner))
        return nullptr;
    return runner;
}

void RunnerPool::giveBack(std::unique_ptr<HelperProcess> runner)
{
    if (!runner->channel().send(RunnerMessage{RunnerMessage::Kind::Reset, {}}.toBytes()))
        return;
    IdleRunners &idle = idleRunners();
    const std::lock_guard lock(idle.mutex);
    if (idle.runners.size() < mostIdleRunners)
        idle.runners.push_back(std::move(runner));
}
