#pragma once

#include "corekit/element/dawnlit_plugin.h"
#include "server/settings/settings_document.h"
#include "server/settings/settings_values.h"

#include <QString>

#include <chrono>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>

struct GlobalUserPreferences;

// The server's settings and the file behind them. Any thread; a snapshot never changes under its reader.
class OstrelSettings
{
public:
    // Failed means that there is no folder to work in.
    enum class Loaded { Ok, New, Repaired, Failed };

    // Where the settings lie; empty before the first start. The machine's settings name their folder. In a copy of an
    // installation, and in one that was put back under another path, they name that of the original; this gives the copy's own.
    static QString findFolder();

    // The data root if it does not exist, else empty. Its disk may be mounted later than the server starts.
    static QString missingRoot();

    // The data root if its disk has no room for anything, not even for the log. Else empty.
    static QString fullRoot();

    // The data root if another server works on it. Else it belongs to this process from now on, and the answer is empty.
    static QString rootInUse();

    // Call this at start-up only. It also moves the data when another root was chosen.
    Loaded load();

    struct Notice
    {
        QString text;
        ZECore::LogType type = ZECore::LogType::Warning;
    };

    // What the log should say about the loading. The text is empty when there is nothing to say.
    Notice loadNotice() const;

    std::shared_ptr<const SettingsValues> values() const;

    // The settings for the designer, with readable passwords.
    QString getXml() const;

    // Merges the settings into the present ones, stores them and puts them in force.
    [[nodiscard]] bool submit(const QString &xml);

    // Designers no longer offer to renew the flows of an earlier version.
    static void noteFlowsRenewed();

    // The function applies settings to the running parts. It is called now and after each submission.
    void setChanged(std::function<void(const SettingsValues &)> apply);

    // The old and the new place, while a move is not finished: the paths below the one have to become paths below the other.
    std::optional<std::pair<QString, QString>> getAppDataMoveInfo() const;

    // Call this when tickets and flows have their new paths.
    void finishAppDataMove();

    // The settings that scripts may read.
    GlobalUserPreferences globalUserPreferences() const;

private:
    Loaded takeStored(const QString &settingsFolder);
    void takeOldSettings(const QString &folder);
    QString findRoot(const QString &settingsFolder);
    void takePorts();
    void addNotice(const QString &text, ZECore::LogType type);
    bool store() const;

    // Held while the settings are changed, which takes longer than readers should wait.
    std::mutex m_submission;

    // Guards the members below.
    mutable std::mutex m_mutex;

    SettingsDocument m_document;
    std::shared_ptr<const SettingsValues> m_current = std::make_shared<SettingsValues>();
    Notice m_notice;
    std::function<void(const SettingsValues &)> m_changed;
};
