#pragma once

#include "corekit/log/log_message.h"

#include <QString>

#include <memory>

namespace ZECore {

// Texts in the user's language. Cached: called for every painted cell. Any thread.
class LocalizeManager
{
public:
    static LocalizeManager &instance();

    // Unloads the language, so that source texts are returned again.
    static void finalize();

    // The folder holds one folder a language, "deDE/Strings/*_deDE.qm". Without catalogue the source text comes back.
    void setLanguage(const QString &folder, const QString &languageCode);

    QString translate(const QString &text, const QString &context) const;
    QString getMessage(const LogRecord &) const;

    // Written as the system writes dates, whatever the language is.
    QString getTimeText(const QString &itemtime) const;

    QString getTypeText(const QString &typeKey) const;
    QString getModuleText(const QString &module) const;

private:
    LocalizeManager();
    struct Private;
    const std::unique_ptr<Private> m_private;
};

} // namespace ZECore
