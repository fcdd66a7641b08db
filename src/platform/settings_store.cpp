#include "platform/settings_store.h"

#include <mutex>

namespace platform {

namespace {

// The system scope would otherwise be /etc/xdg, which nobody who runs our programs can write.
void pointScopesAtOurFolders()
{
    QSettings::setPath(QSettings::NativeFormat, QSettings::UserScope, configFolder());
    QSettings::setPath(QSettings::NativeFormat, QSettings::SystemScope, specialFolderPath(SpecialFolder::MachineData));
}

} // namespace

std::unique_ptr<QSettings> openSettings(SettingsScope scope, const ProgramId &program)
{
    static std::once_flag pointed;
    std::call_once(pointed, pointScopesAtOurFolders);
    const bool machine = scope == SettingsScope::Machine;
    makeClosedFolder((machine ? specialFolderPath(SpecialFolder::MachineData) : configFolder()) + '/' + program.company);
    return std::make_unique<QSettings>(QSettings::NativeFormat, machine ? QSettings::SystemScope : QSettings::UserScope,
                                       program.company, program.program);
}

} // namespace platform
