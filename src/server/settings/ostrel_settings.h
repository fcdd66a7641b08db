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
    enum class Loaded { Ok, New, Repaired, Failed }; // Failed: there is no folder to work in

    static QString missingRoot(); // the folder with the data, when it isn't there: its disk may come later than we do
    Loaded load();                // start-up only; also moves the data when another root was chosen
    struct Notice
    {
        QString text;
        ZECore::LogType type = ZECore::LogType::Warning;
    };
    Notice loadNotice() const; // what the log should know about it; empty: nothing
    std::shared_ptr<const SettingsValues> values() const;

    QString getXml() const;                        // for the designer, passwords readable
    [[nodiscard]] bool submit(const QString &xml); // merged, stored, then in force
    void setChanged(
        std::function<void(const SettingsValues &)>); // applies them to the running parts: now, and after each submission

    std::optional<std::pair<QString, QString>> getAppDataMoveInfo() const; // old and new root, while a move is not finished
    void finishAppDataMove(); // tickets and flows have their new paths: the old folder goes

    GlobalUserPreferences globalUserPreferences() const; // for scripts

private:
    Loaded takeStored(const QString &settingsFolder);
    QString findRoot(const QString &settingsFolder);
    void takePorts();
    bool store() const;

    std::mutex submission_;    // one after the other
    mutable std::mutex mutex_; // for the members below
    SettingsDocument document_;
    std::shared_ptr<const SettingsValues> current_ = std::make_shared<SettingsValues>();
    Notice notice_;
    std::function<void(const SettingsValues &)> changed_;
};
