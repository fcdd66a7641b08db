#pragma once

#include "platform/paths.h"

#include <QSettings>

#include <memory>

namespace platform {

enum class SettingsScope { User, Machine };
std::unique_ptr<QSettings> openSettings(SettingsScope scope, const ProgramId &program); // a fresh one per access

} // namespace platform
