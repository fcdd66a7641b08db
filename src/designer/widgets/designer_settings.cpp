/*
 * Settings are served from a hash in memory, which is filled from the store when the first call
 * creates the one SettingsInMemory. A change goes into that hash and into m_unwritten, from which
 * the writer thread takes whole batches to the disk. One mutex guards both hashes and m_isWriting,
 * and one condition variable wakes the writer as well as those who wait for it.
 */
#include "designer/widgets/designer_settings.h"

#include "env/env_manager.h"
#include "platform/settings_store.h"

#include <QSettings>

#include <condition_variable>
#include <mutex>
#include <thread>

using namespace Qt::StringLiterals;

namespace GuiLib {

namespace {

class SettingsInMemory
{
public:
    SettingsInMemory()
    {
        values(); // What they are read with has to outlive the writer.
        m_writer = std::jthread([this](const std::stop_token &stop) { writeUntil(stop); });
    }

    QVariant value(const QString &key, const QVariant &absent)
    {
        const std::lock_guard lock(m_lock);
        return values().value(key, absent);
    }

    void setValue(const QString &key, const QVariant &value)
    {
        const std::lock_guard lock(m_lock);
        values().insert(key, value);
        m_unwritten.insert(key, value);
        m_changed.notify_all();
    }

    void store()
    {
        std::unique_lock lock(m_lock);
        awaitWriter(lock);
    }

    void close()
    {
        std::unique_lock lock(m_lock);
        // Changes still on their way would be missing when the values are read from the disk
        // again. The lock is held until the reset, so no new change slips in between.
        awaitWriter(lock);
        m_values.reset();
    }

private:
    void awaitWriter(std::unique_lock<std::mutex> &lock)
    {
        // An empty m_unwritten is not enough: the writer empties it before the batch is on the
        // disk.
        m_changed.wait(lock, [this] { return m_unwritten.isEmpty() && !m_isWriting; });
    }

    std::unique_ptr<QSettings> open() const { return platform::openSettings(platform::SettingsScope::User, m_program); }

    // Called with m_lock held, except in the constructor, where no other thread exists yet.
    QHash<QString, QVariant> &values()
    {
        if (m_values)
            return *m_values;
        m_values.emplace();
        const auto stored = open();
        for (const QString &key : stored->allKeys())
            m_values->insert(key, stored->value(key));
        return *m_values;
    }

    // What is left when the program ends is written, too.
    void writeUntil(const std::stop_token &stop)
    {
        std::unique_lock lock(m_lock);
        // After a stop request the wait returns at once with the predicate's value, so the loop
        // still writes what is left and ends only when nothing is.
        while (m_changed.wait(lock, stop, [this] { return !m_unwritten.isEmpty(); })) {
            const QHash<QString, QVariant> values = std::exchange(m_unwritten, {});
            m_isWriting = true;
            // Without the lock during the write, readers and setValue() need not wait for the
            // disk.
            lock.unlock();
            write(values);
            lock.lock();
            m_isWriting = false;
            m_changed.notify_all();
        }
    }

    void write(const QHash<QString, QVariant> &values) const
    {
        const auto stored = open();
        for (const auto &[key, value] : values.asKeyValueRange())
            stored->setValue(key, value);
    }

    const platform::ProgramId m_program = ZECore::EnvManager::designerId();
    std::mutex m_lock;
    std::condition_variable_any m_changed;

    // Nothing until they are read.
    std::optional<QHash<QString, QVariant>> m_values;

    QHash<QString, QVariant> m_unwritten;
    bool m_isWriting = false;
    // Declared last, so it is destroyed first: it asks the writer to stop and joins it while the
    // members that the thread uses still exist.
    std::jthread m_writer;
};

SettingsInMemory &settings()
{
    static SettingsInMemory settings;
    return settings;
}

} // namespace

QVariant readDesignerSetting(const QString &key, const QVariant &absent)
{
    return settings().value(key, absent);
}

void writeDesignerSetting(const QString &key, const QVariant &value)
{
    settings().setValue(key, value);
}

void storeDesignerSettings()
{
    settings().store();
}

void closeDesignerSettings()
{
    settings().close();
}

} // namespace GuiLib
