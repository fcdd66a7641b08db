/*
 * Translates texts with the catalogues of the current language and caches the results. Setting a
 * language replaces the catalogues and empties the cache under one exclusive lock, so no reader
 * sees a mix of two languages. While no catalogue is loaded, texts come back unchanged. Log
 * messages, type names and module names all pass through translate() with the context "Logging".
 */
#include "corekit/log/localize_manager.h"

#include "corekit/base/time_text.h"
#include "corekit/log/log_types.h"
#include "corekit/log/message_text.h"

#include <QDir>
#include <QHash>
#include <QLocale>
#include <QTranslator>

#include <shared_mutex>

using namespace Qt::StringLiterals;

namespace ZECore {

namespace {

constexpr int mostCached = 20'000;

} // namespace

struct LocalizeManager::Private
{
    // The caller holds the mutex. The first catalogue with a translation wins; without one the
    // text stands for itself, and is cached like that too.
    QString findTranslation(const QString &text, const QString &context) const
    {
        for (const auto &catalogue : catalogues) {
            const QString found = catalogue->translate(context.toUtf8(), text.toUtf8());
            if (!found.isEmpty())
                return found;
        }
        return text;
    }

    std::shared_mutex mutex;
    std::vector<std::unique_ptr<QTranslator>> catalogues;
    // The key is made of context and text.
    QHash<std::pair<QString, QString>, QString> known;
};

LocalizeManager::LocalizeManager() : m_private(std::make_unique<Private>()) {}

LocalizeManager &LocalizeManager::instance()
{
    static auto &manager = *new LocalizeManager;
    return manager;
}

void LocalizeManager::finalize()
{
    // Empty arguments skip the loading, so this only frees the catalogues and the cache.
    instance().setLanguage({}, {});
}

void LocalizeManager::setLanguage(const QString &folder, const QString &languageCode)
{
    std::vector<std::unique_ptr<QTranslator>> catalogues;
    const QDir strings(u"%1/%2/Strings"_s.arg(folder, languageCode));
    if (!folder.isEmpty() && !languageCode.isEmpty()) {
        for (const QString &name : strings.entryList({u"*_%1.qm"_s.arg(languageCode)}, QDir::Files)) {
            auto catalogue = std::make_unique<QTranslator>();
            if (catalogue->load(strings.filePath(name)))
                catalogues.push_back(std::move(catalogue));
        }
    }
    // The files were loaded before this lock, so translations in other threads don't wait for the
    // disk.
    const std::lock_guard lock(m_private->mutex);
    m_private->catalogues = std::move(catalogues);
    m_private->known.clear();
}

QString LocalizeManager::translate(const QString &text, const QString &context) const
{
    const std::pair key(context, text);
    {
        const std::shared_lock lock(m_private->mutex);
        if (m_private->catalogues.empty())
            return text;
        if (const auto found = m_private->known.constFind(key); found != m_private->known.constEnd())
            return *found;
    }
    // Another thread may have added the key between the two locks; the insert then just replaces
    // it.
    const std::lock_guard lock(m_private->mutex);
    // At 20,000 entries the next new text empties the cache and becomes its only entry.
    if (m_private->known.size() >= mostCached)
        m_private->known.clear();
    return *m_private->known.insert(key, m_private->findTranslation(text, context));
}

QString LocalizeManager::getMessage(const LogRecord &record) const
{
    // The text is translated before its values go in, so one catalogue entry serves all records
    // with that operation.
    return fillMessage(translate(record.operation, u"Logging"_s), record);
}

QString LocalizeManager::getTimeText(const QString &itemtime) const
{
    const QDateTime time = fromStampTime(itemtime);
    if (!time.isValid())
        return itemtime;
    return QLocale().toString(time.date(), QLocale::ShortFormat) + time.toString(u" hh:mm:ss"_s);
}

QString LocalizeManager::getTypeText(const QString &typeKey) const
{
    for (const LogTypeInfo &info : logTypes) {
        if (typeKey == QLatin1String(info.key))
            return translate(QLatin1String(info.name), u"Logging"_s);
    }
    return typeKey;
}

QString LocalizeManager::getModuleText(const QString &module) const
{
    return translate(module, u"Logging"_s);
}

} // namespace ZECore
