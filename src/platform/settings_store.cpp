#include "platform/settings_store.h"

#include "platform/file_replacement.h"
#include "platform/installation.h"

#include <QFile>
#include <QFileInfo>
#include <QThread>

#include <atomic>
#include <mutex>

using namespace Qt::StringLiterals;

namespace platform {

namespace {

// The system scope would otherwise be /etc/xdg, which nobody who runs our programs can write.
void pointScopesAtOurFolders()
{
    QSettings::setPath(QSettings::NativeFormat, QSettings::UserScope, configFolder());
    QSettings::setPath(QSettings::NativeFormat, QSettings::SystemScope, specialFolderPath(SpecialFolder::MachineData));
}

// A program that is killed just when it takes the lock of a settings file leaves the lock empty. Qt regards it as stale only
// after half a minute, and a server could not start again until then.
void removeAbandonedLock(const QString &settingsFile)
{
    constexpr int mostChecks = 50;
    constexpr int millisecondsBetweenChecks = 20;
    QFileInfo lock(settingsFile + u".lock"_s);
    for (int checks = 0; lock.exists() && lock.size() == 0; lock.refresh()) {
        if (++checks > mostChecks) {
            QFile::remove(lock.filePath());
            return;
        }
        // The owner of the lock may be about to write its process id.
        QThread::msleep(millisecondsBetweenChecks);
    }
}

// On a full disk Qt puts a cut or empty file in place of the old one, and reports no error. The old settings come back then.
class CheckedSettings : public QSettings
{
public:
    using QSettings::QSettings;
    ~CheckedSettings() override
    {
        QFile file(fileName());
        const QByteArray before = file.open(QIODevice::ReadOnly) ? file.readAll() : QByteArray();
        file.close();
        sync();
        if (before.isEmpty() || !file.open(QIODevice::ReadOnly))
            return;
        const QByteArray after = file.readAll();
        setFallbacksEnabled(false);
        if (after == before || after.endsWith('\n') || allKeys().isEmpty())
            return;
        if (!replaceFile(fileName(), before))
            qWarning("%s can't be restored", qUtf8Printable(fileName()));
    }
};

} // namespace

std::unique_ptr<QSettings> openSettings(SettingsScope scope, const ProgramId &program)
{
    static std::once_flag pointed;
    std::call_once(pointed, pointScopesAtOurFolders);
    const bool machine = scope == SettingsScope::Machine;
    const QSettings::Scope place = machine ? QSettings::SystemScope : QSettings::UserScope;
    // The owner's scripts can change what lies there, and make it lead to files of whoever repairs it.
    if (machine && !isOurInstallation())
        return std::make_unique<QSettings>(QSettings::NativeFormat, place, program.company, program.program);
    makeClosedFolder((machine ? specialFolderPath(SpecialFolder::MachineData) : configFolder()) + '/' + program.company);
    auto settings = std::make_unique<CheckedSettings>(QSettings::NativeFormat, place, program.company, program.program);
    removeAbandonedLock(settings->fileName());
    return settings;
}

bool isStored(const QString &settingsFile, const QString &key, const QString &value)
{
    // Qt keeps one memory for each name of a settings file, and trusts it while the file's length and time are the same. So the
    // next calls read the file under other names.
    constexpr int names = 8;
    static std::atomic<unsigned> calls = 0;
    const QString name = u"/proc/self/root"_s.repeated(1 + calls++ % names) + settingsFile;
    return QFile(name).open(QIODevice::ReadOnly) && QSettings(name, QSettings::IniFormat).value(key).toString() == value;
}

} // namespace platform
