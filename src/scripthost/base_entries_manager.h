#pragma once

#include "corekit/base/lease.h"
#include "corekit/base/timer_thread.h"
#include "supportkit/engine/script_engine.h"
#include "supportkit/environment/entries_manager.h"
#include "supportkit/environment/user_global_data.h"

#include <QHash>
#include <QLatin1StringView>

#include <memory>
#include <mutex>

class Environment;

struct ScriptCodeAndLangStruct
{
    QString text;
    bool isJavaScript = true;
};

// What a persistent script keeps between calls. It is created, used and destroyed on its element's thread.
struct ScriptPersistentState
{
    // The JavaScript engine with all of the script's variables. VBScript keeps only the persistent value.
    std::unique_ptr<ScriptEngine> engine;

    QVariant persistentValue;

    // True when the last call has cost the script its variables.
    bool wasLost = false;

    // True as well when they have gone since, because the system has killed the script's process. The next call starts it afresh.
    bool isLost() const { return wasLost || (engine && engine->isLost()); }
};

// Calls the functions of element scripts, and keeps what they share: timers, temporary folders, global data. One per process;
// any thread.
class BaseEntriesManager : public IFrameworkEntriesManager
{
public:
    static BaseEntriesManager *instanceSE();

    // Calls one function of a script; invalid after an error, which is logged. `first` is s or environment: it brings log,
    // deadline and stop token. Script objects among the arguments travel as QObject pointers.
    QVariant callEntryPoint(const ScriptCodeAndLangStruct &code, QLatin1StringView function, Environment &first,
                            const QVariantList &arguments, ScriptPersistentState *state = nullptr);

    // Lets scripts read and set the timer's interval as long as the lease lives.
    [[nodiscard]] ZECore::Lease registerTimer(const QString &flowId, const QString &elementId, ZECore::TimerThread &timer);

    int getTimerInterval(const QString &flowId, const QString &elementId) override;
    void setTimerInterval(const QString &flowId, const QString &elementId, int seconds) override;
    UserGlobalData &getUserGlobalData() override { return m_globalData; }
    QString getTempFolderForJob(const ZECore::IJT *ticket, const QString &name, BaseFrameworkEnvironment &environment) override;
    QString getMovedFilesFolder() const override { return movedFilesFolder(m_settingsFolder); }
    ZECore::JobResult finishEntryPoint(BaseFrameworkEnvironment &environment) override;

    // The same for a start, which has no manager yet.
    static QString movedFilesFolder(const QString &settingsFolder) { return settingsFolder + "/moved by scripts"; }

protected:
    BaseEntriesManager(const QString &temporaryFolder, const QString &settingsFolder);

private:
    // Shared with the leases, which may outlive the manager.
    struct Timers
    {
        std::mutex mutex;

        // The key is made of flow id and element id.
        QHash<QString, ZECore::TimerThread *> running;
    };

    QString folderFor(const ZECore::IJT *ticket, const QString &name) const;

    const QString m_temporaryFolder;
    const QString m_settingsFolder;
    UserGlobalData m_globalData;
    const std::shared_ptr<Timers> m_timers = std::make_shared<Timers>();
    std::mutex m_mutex;

    // The number of the last temporary folder, by element name.
    QHash<QString, int> m_folderNumbers;
};
