#pragma once

#include "platform/paths.h"

#include <QSettings>

#include <memory>

namespace platform {

enum class SettingsScope { User, Machine };

// The settings of one program: a fresh object per access, used in the thread that opened it. A value that the user scope
// lacks is found in the machine scope, unless setFallbacksEnabled(false) is called. Only the installation's owner may change
// those of the machine; others ask the server.
[[nodiscard]] std::unique_ptr<QSettings> openSettings(SettingsScope scope, const ProgramId &program);

// Whether the file has this value. QSettings also answers with what it could not write, for example because the disk is full.
[[nodiscard]] bool isStored(const QString &settingsFile, const QString &key, const QString &value);

} // namespace platform
