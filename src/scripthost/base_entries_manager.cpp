/*
 * Runs single functions of element scripts and looks after what outlasts one call. callEntryPoint
 * takes a kept engine or loads a new one, binds it to the environment of the call, runs the
 * function and stores what a persistent script needs next time. finishEntryPoint then collects the
 * jobs and deletes what the environment lists for removal. Temporary folders and timers are shared
 * by all threads, each behind a mutex of its own.
 */
#include "scripthost/base_entries_manager.h"

#include "corekit/files/file_handler.h"
#include "corekit/text/name_text.h"
#include "supportkit/element/framework_constants.h"
#include "supportkit/environment/call_watch.h"
#include "supportkit/environment/framework_environment.h"
#include "supportkit/objects/environment.h"

#include <QDir>
#include <QFileInfo>

using namespace Qt::StringLiterals;
using ZECore::LogType;

namespace {

// The tests go from special to general: JavaScript without a line number, JavaScript with one,
// VBScript syntax, then other VBScript errors. The items of a list fill %11, %12 and so on in
// their order, so the line number in second place becomes %12.
ZECore::LogMessage messageFor(const ScriptError &error, bool isJavaScript)
{
    if (isJavaScript && error.line == 0)
        return scriptMessage(LogType::Error, u"Error in the script: %1"_s, error.message);
    if (isJavaScript)
        return scriptMessage(LogType::Error, u"Error in line %12 of script %13: %11"_s,
                             QStringList{error.message, QString::number(error.line), error.script});
    if (error.isSyntaxError)
        return scriptMessage(LogType::Error, u"Error while checking VBScript syntax: %1"_s, error.message);
    return scriptMessage(LogType::Error,
                         u"Error executing script: code <%11>, description <%12>, source position <%13>, source text <%14>"_s,
                         QStringList{QString::number(error.code), error.message, QString::number(error.line), error.sourceText});
}

// An error ends the script, and with it all that it wanted for its jobs.
void reportErrorsTo(BaseFrameworkEnvironment &environment, ScriptEngine &engine, bool isJavaScript)
{
    // The handler keeps a reference to the environment, so it must be replaced before the engine
    // is used with another one.
    engine.onError = [&environment, isJavaScript](const ScriptError &error) {
        environment.jobs().abandon(messageFor(error, isJavaScript));
    };
}

std::unique_ptr<ScriptEngine> loadedEngine(const ScriptCodeAndLangStruct &code, const QVariant &persistentValue,
                                           const std::shared_ptr<BaseFrameworkEnvironment> &environment)
{
    auto engine = ScriptEngine::create(code.isJavaScript ? ScriptLanguage::JavaScript : ScriptLanguage::VBScript, environment);
    // Set before load(), so that errors in loading the script are reported as well.
    reportErrorsTo(*environment, *engine, code.isJavaScript);
    // JavaScript is loaded with the variable. In VBScript it starts as Empty.
    if (!code.isJavaScript)
        engine->setVariable(FrameworkConstants::PERSISTENT, persistentValue);
    return engine->load(code.text, environment->call().elementName) ? std::move(engine) : nullptr;
}

} // namespace

BaseEntriesManager::BaseEntriesManager(const QString &temporaryFolder, const QString &settingsFolder)
    : m_temporaryFolder(temporaryFolder), m_settingsFolder(settingsFolder),
      m_globalData(settingsFolder + "/UserGlobalData.xml"_L1)
{
    CallWatch::start();
}

// Null when there is no manager yet, or when it is of another class.
BaseEntriesManager *BaseEntriesManager::instanceSE()
{
    return dynamic_cast<BaseEntriesManager *>(instance());
}

// Entry points

QVariant BaseEntriesManager::callEntryPoint(const ScriptCodeAndLangStruct &code, QLatin1StringView function, Environment &first,
                                            const QVariantList &arguments, ScriptPersistentState *state)
{
    const auto &environment = first.environment();
    environment->log().log(LogType::Progress, u"Executing %1 entry point"_s, QString(function));
    // The engine is taken out of the state for the time of the call. If anything fails on the way,
    // the state holds no engine and the next call loads the script again.
    std::unique_ptr<ScriptEngine> engine = state ? std::move(state->engine) : nullptr;
    if (engine && engine->isLost())
        engine.reset();
    if (!engine)
        engine = loadedEngine(code, state ? state->persistentValue : QVariant(), environment);
    if (!engine)
        return {};
    // VBScript loads the script for each call. An assignment outside its procedures must not undo what the last call has kept.
    if (state && !code.isJavaScript)
        engine->setVariable(FrameworkConstants::PERSISTENT, state->persistentValue);
    engine->setEnvironment(environment);
    // A kept engine still has the handler of its last call, which refers to that call's
    // environment.
    reportErrorsTo(*environment, *engine, code.isJavaScript);
    const QVariant result = engine->call(function, arguments);
    // A persistent JavaScript engine goes back into the state with its variables and isn't
    // finished. If it was lost during the call, it is dropped here and `wasLost` tells the caller.
    if (state && code.isJavaScript) {
        state->wasLost = engine->isLost();
        if (!state->wasLost)
            state->engine = std::move(engine);
        return result;
    }
    engine->finish();
    // Example: the kept value is 3 and the script's outer code assigns 0 on loading. The second
    // setVariable above restores 3, the function counts to 4, and 4 is kept here for the next
    // call.
    if (state)
        state->persistentValue = engine->variable(FrameworkConstants::PERSISTENT);
    return result;
}

ZECore::JobResult BaseEntriesManager::finishEntryPoint(BaseFrameworkEnvironment &environment)
{
    // The jobs are collected before the environment ends, and files are deleted last. A file that
    // can't be deleted costs a warning but doesn't change the result.
    const ZECore::JobResult result = environment.copyGeneratedJobs();
    environment.end();
    for (const QString &path : environment.getRemovedFiles())
        if (QFileInfo::exists(path) && !ZECore::FileHandler::remove(path))
            environment.log().log(LogType::Warning, u"Can't remove file '%1'"_s, path);
    return result;
}

// Temporary folders

QString BaseEntriesManager::folderFor(const ZECore::IJT *ticket, const QString &name) const
{
    // With a job, the folder lies below its flow, as in "12/ScriptElement/Rename" for flow 12.
    // Without one it lies directly in the temporary folder.
    const QString folder = ZECore::sanitizeNameKeepTail(name.isEmpty() ? u"script"_s : name);
    return ticket ? m_temporaryFolder + u'/' + ticket->getFlowId() + "/ScriptElement/"_L1 + folder
                  : m_temporaryFolder + u'/' + folder;
}

QString BaseEntriesManager::getTempFolderForJob(const ZECore::IJT *ticket, const QString &name,
                                                BaseFrameworkEnvironment &environment)
{
    if (m_temporaryFolder.isEmpty())
        return {};
    const QDir parent(environment.isTick() ? environment.call().tickFolder : folderFor(ticket, name));
    if (!parent.mkpath(u"."_s))
        return {};
    // Numbers may be taken by folders that a killed server has left.
    for (;;) {
        // The lock covers just the counter. Creating the folder needs none, because mkdir fails if
        // the name is taken, so two callers can't get the same folder. If 1 and 2 are left over
        // after a restart, the loop ends with 3.
        const QString number = [&] {
            const std::lock_guard lock(m_mutex);
            return QString::number(++m_folderNumbers[name]);
        }();
        if (parent.mkdir(number)) {
            environment.markForRemoval(parent.filePath(number));
            return parent.filePath(number);
        }
        // The number is free and mkdir has failed all the same, for instance for lack of rights.
        // Further numbers would fail too, and the loop would not end.
        if (!parent.exists(number))
            return {};
    }
}

// Timers

ZECore::Lease BaseEntriesManager::registerTimer(const QString &flowId, const QString &elementId, ZECore::TimerThread &timer)
{
    const QString key = flowId + u'-' + elementId;
    const std::lock_guard lock(m_timers->mutex);
    m_timers->running.insert(key, &timer);
    // The lease holds the shared timers by value, so the mutex still exists if the manager has
    // gone first.
    return ZECore::Lease([timers = m_timers, key, &timer] {
        const std::lock_guard lock(timers->mutex);
        // Another timer may have been registered under the same key since. Its entry must stay.
        if (timers->running.value(key) == &timer)
            timers->running.remove(key);
    });
}

int BaseEntriesManager::getTimerInterval(const QString &flowId, const QString &elementId)
{
    using namespace std::chrono;
    // The lock keeps the timer registered, and so alive.
    const std::lock_guard lock(m_timers->mutex);
    const ZECore::TimerThread *timer = m_timers->running.value(flowId + u'-' + elementId);
    // 0 means that no such timer is registered. Fractions are cut off: 1500 ms give 1.
    return timer ? int(duration_cast<seconds>(timer->interval()).count()) : 0;
}

void BaseEntriesManager::setTimerInterval(const QString &flowId, const QString &elementId, int seconds)
{
    const std::lock_guard lock(m_timers->mutex);
    if (ZECore::TimerThread *timer = m_timers->running.value(flowId + u'-' + elementId))
        timer->setInterval(std::chrono::seconds(seconds));
}
