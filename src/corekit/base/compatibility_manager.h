#pragma once

#include <QString>

namespace ZECore {

// Every check answers "nothing changed"
class CompatibilityManager {
public:
    static CompatibilityManager &getInstance();
    bool ensureServerCompatibility(), ensureDesignerCompatibility(), isAppRootChanged() const;
    QString getNewAppRoot() const, getServerCompatibilityMes() const;
};

} // namespace ZECore
