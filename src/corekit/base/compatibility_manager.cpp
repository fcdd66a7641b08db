#include "corekit/base/compatibility_manager.h"

namespace ZECore {

CompatibilityManager &CompatibilityManager::getInstance()
{
    static CompatibilityManager manager;
    return manager;
}

bool CompatibilityManager::ensureServerCompatibility() const
{
    return true;
}

bool CompatibilityManager::ensureDesignerCompatibility() const
{
    return true;
}

bool CompatibilityManager::isAppRootChanged() const
{
    return false;
}

QString CompatibilityManager::getNewAppRoot() const
{
    return {};
}

QString CompatibilityManager::getServerCompatibilityMes() const
{
    return {};
}

} // namespace ZECore
