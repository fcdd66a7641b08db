#pragma once

#include "corekit/element/dawnlit_plugin.h"
#include "corekit/flow/script_package.h"
#include "server/elements/element_questions.h"
#include "server/elements/element_thread.h"
#include "supportkit/environment/framework_environment.h"

#include <QHash>

#include <atomic>
#include <list>
#include <mutex>
#include <thread>

class IBrandexPlugin;
class OstrelSettings;

// An element of the framework as a tool, shared by all flows that use it. Any thread.
class FlowElementAdaptor : public IDawnlitPlugin, public QuestionedElement
{
public:
    FlowElementAdaptor(std::shared_ptr<FlowElementInterface> element, const OstrelSettings &settings);
    ~FlowElementAdaptor() override;

    FlowElementInterface &element() const { return *m_element; }

    // Names the folder of the library or package. Call it before the first use.
    void setResourceFolder(const QString &folder) { m_resourceFolder = folder; }

    ZECore::JobResult runJob(ZECore::JobRun &run);

    // Runs one tick to its end; only its time-out interrupts it, because it may hold files that exist nowhere else. Those that it
    // leaves behind when it fails, or when the server ends, become problem jobs. Returns false without running it when earlier
    // ticks have kept crashing the server. The lease is given back when the tick ends, or when it goes on although its time is
    // over.
    virtual bool runTimerFired(ZECore::FlowPtr flow, const QString &elementId, ZECore::Lease use = {});

    // What names a tick in the record of what is in hand.
    static QByteArray keyOfTimer(const QString &flowId, const QString &elementId);

    // Starts the search for the element's application in the background; called at start-up.
    void findApplicationPath();

    bool isSearching() const { return m_isSearching; }

    QStringList getElementData(const ZECore::Flow &flow, const QString &elementId, const QString &connectionId,
                               const QString &tag, const QString &info) override;
    bool isPropertyValid(const ZECore::Flow &flow, const QString &elementId, const QString &connectionId, const QString &tag,
                         const QString &value) override;

    QString getName() const override { return m_declaration.getFormalName(); }
    QString getShortName() const override { return m_declaration.getShortName(); }
    QString getFullName() const override { return m_declaration.getFullName(); }
    QString getExecutionGroup() const override { return m_declaration.getExecutionGroup(); }
    ZECore::ExecutionMode getExecutionMode() const override { return m_mode; }
    ZECore::TaskCategory getTaskCategory() const override { return ZECore::TaskCategory::ExternalProcess; }
    ZECore::Needs needs(const ZECore::FlowObject &element, const ZECore::IJT *job) const override;
    QString getUIXml() const override;
    bool getPluginXml(QString &defaults, QString &injected) const override;
    bool isSettableAppPath() const override;
    bool isSearchableAppPath() const override;
    QString getApplicationPath() const override;
    QString searchForApplication() override;
    void setApplicationPath(const QString &path) override;
    QString getElementsPaneSection(bool raw) const override;
    QString getElementsPanePosition() const override;
    void finalize() override;
    void rename(const QString &prefix) override { m_declaration.rename(prefix); }
    bool abortWork(const QString &jobPath) override;

protected:
    ZECore::JobResult executeJobImpl(ZECore::JobRun &run) override { return runJob(run); }

    // A call that was given up doesn't do so itself.
    void putBackFiles(const ZECore::JobRun &run) override;

    // How many calls of the script may run at once.
    virtual int instances() const;

private:
    using Call = std::shared_ptr<BaseFrameworkEnvironment>;

    class Running;

    bool isPersistent() const { return m_mode == ZECore::ExecutionMode::Persistent; }
    ZECore::Need callOf(int instances) const;

    std::shared_ptr<ZECore::ILogInterface> createLog(const ZECore::Flow &flow, const QString &elementId) const;

    // Without seconds the call may take as long as the preferences allow a process.
    FrameworkCall describeCall(FrameworkRunMode mode, std::shared_ptr<ZECore::ILogInterface> log,
                               std::shared_ptr<ZECore::JobRun> run = {}, int seconds = 0) const;
    Call newCall(FrameworkRunMode mode, std::shared_ptr<ZECore::ILogInterface> log, std::shared_ptr<ZECore::JobRun> run = {},
                 int seconds = 0) const;
    ElementThread::Result process(const Call &call, const std::function<void()> &work);

    // False when the question was not asked, because the element has been busy with its jobs all the time.
    bool ask(const Call &call, const std::function<void()> &question);

    bool offers(QLatin1StringView entryPoint, const char *place) const;
    QString search(FrameworkRunMode mode, std::stop_token stop = {});

    const std::shared_ptr<FlowElementInterface> m_element;
    const OstrelSettings &m_settings;
    ZECore::ScriptPackageDeclaration m_declaration;
    const ZECore::ExecutionMode m_mode;
    QString m_resourceFolder;

    // Guards the calls in progress, by job id.
    mutable std::mutex m_mutex;
    QHash<QString, std::weak_ptr<BaseFrameworkEnvironment>> m_running;

    // Only a persistent element has a thread.
    std::unique_ptr<ElementThread> m_thread;

    std::atomic<bool> m_isSearching{false};
    std::jthread m_search;
};

// A library with several instances of its element: every call has one for itself, the most recently released one first.
class FlowElementMultiAdaptor : public FlowElementAdaptor
{
public:
    FlowElementMultiAdaptor(IBrandexPlugin &library, const OstrelSettings &settings);

    bool runTimerFired(ZECore::FlowPtr flow, const QString &elementId, ZECore::Lease use) override;
    void finalize() override;
    bool abortWork(const QString &jobPath) override;
    void setResourceFolderOfAll(const QString &folder);

    // The designer's questions go to a free instance, so that they don't wait for a job.
    QStringList getElementData(const ZECore::Flow &flow, const QString &elementId, const QString &connectionId,
                               const QString &tag, const QString &info) override;
    bool isPropertyValid(const ZECore::Flow &flow, const QString &elementId, const QString &connectionId, const QString &tag,
                         const QString &value) override;

protected:
    ZECore::JobResult executeJobImpl(ZECore::JobRun &run) override;
    int instances() const override;

private:
    FlowElementAdaptor *takeInstance();
    void giveBack(FlowElementAdaptor *);
    FlowElementAdaptor &instanceForQuestions();

    std::vector<std::unique_ptr<FlowElementAdaptor>> m_further;
    std::mutex m_poolMutex;
    std::list<FlowElementAdaptor *> m_free;
};
