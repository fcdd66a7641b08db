#pragma once

#include "corekit/log/log_message.h"

#include <QString>

namespace ZECore {

// Const and cached: called for every painted cell
class LocalizeManager {
public:
    static LocalizeManager &instance();  // never dies
    static void finalize();  // closes it; every later call is harmless and answers empty
    void setLanguage(const QString &folder, const QString &languageCode);  // without catalogue the source text comes back
    QString translate(const QString &text, const QString &context, int n = -1) const;
    QString getMessage(const LogRecord &, const QString &context = QStringLiteral("Logging")) const;
    QString getTimeText(const QString &itemtime) const, getTypeText(const QString &typeKey) const, getModuleText(const QString &) const;
};

} // namespace ZECore
