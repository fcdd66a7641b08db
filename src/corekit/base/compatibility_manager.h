#pragma once

#include <QString>

namespace ZECore {

// Whether data of an earlier generation lie here and have to be taken over. There has been one generation so far:
// every check answers "nothing changed".
class CompatibilityManager
{
public:
    static CompatibilityManager &getInstance();
    bool ensureServerCompatibility() const;
    bool ensureDesignerCompatibility() const;
    bool isAppRootChanged() const;
    QString getNewAppRoot() const;
    QString getServerCompatibilityMes() const;
};

} // namespace ZECore
