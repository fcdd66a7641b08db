#include "server/settings/ostrel_settings.h"

#include "corekit/files/file_handler.h"
#include "corekit/log/log_interface.h"
#include "env/env_manager.h"
#include "env/ports.h"
#include "env/xml_values.h"
#include "platform/files.h"
#include "platform/paths.h"
#include "platform/secrets.h"
#include "platform/settings_store.h"
#include "server/settings/data_root.h"
#include "server/settings/server_ports.h"
#include "supportkit/environment/framework_environment.h"

#include <QDir>
#include <QSettings>

using namespace Qt::StringLiterals;
using namespace ZECore;
using platform::SettingsScope;

namespace {

const QString rootKey = u"ApplicationData/ApplicationDataRoot"_s;
const QString exportKey = u"Logging/DestinationFolder"_s;
const QString serverNameKey = u"InternalCommunication/ServerName"_s;
const QString previousRoot = u"Path"_s;  // The root has this attribute while its data are being moved.
const QString isStandard = u"Default"_s; // The export folder has this attribute while it follows the root.

const QString fileName = u"settingsNew.xml"_s;

// The machine's settings name the folder with the settings, and what was the standard one at that time. Where they are equal, a
// copy of the installation, or one that was put back under another path, uses its own. Earlier versions didn't note the standard
// one; there, settings that lie in it are the copy's.
const QString settingsFolderKey = u"SettingsFolder"_s;
const QString standardFolderKey = u"StandardSettingsFolder"_s;

const QString versionChangedKey = u"VersionChanged"_s;

struct Port
{
    const char *key;
    unsigned (EnvManager::*customized)() const;
    int SettingsValues::*member;
};
const Port portSettings[] = {
    {"InternalCommunication/PortForListeningToPictora", &EnvManager::getCustomPortNumber, &SettingsValues::designerPort},
    {"InternalCommunication/PortForListeningToQuillon", &EnvManager::getCustomClientPortNumber, &SettingsValues::clientPort},
    {"InternalCommunication/PortForListeningByWatchdog", &EnvManager::getCustomWatchdogPortNumber, &SettingsValues::watchdogPort},
    {"InternalCommunication/PortForWatchdogServer", &EnvManager::getCustomWatchdogServerPortNumber,
     &SettingsValues::watchdogServerPort},
};

std::unique_ptr<QSettings> machineSettings()
{
    return platform::openSettings(SettingsScope::Machine, EnvManager::serverId());
}

// What somebody has chosen in the designer. The machine's own entries are ours, from the last start.
std::unique_ptr<QSettings> designerSettings()
{
    auto settings = platform::openSettings(SettingsScope::User, EnvManager::designerId());
    settings->setFallbacksEnabled(false);
    return settings;
}

bool isWordDefault(const QString &value)
{
    return value.compare(u"Default"_s, Qt::CaseInsensitive) == 0;
}

std::optional<SettingsDocument> readDocument(const QString &path)
{
    const auto content = FileHandler::readFile(path);
    return content ? SettingsDocument::parse(*content) : std::nullopt;
}

SettingsDocument firstValues()
{
    SettingsDocument document = SettingsDocument::firstValues();
    const EnvManager *names = EnvManager::instance();
    const QString customization = names ? names->getPreferenceFilePath() : QString();
    if (const auto customized = customization.isEmpty() ? std::nullopt : readDocument(customization))
        document.merge(*customized);
    if (isWordDefault(document.value(serverNameKey)))
        document.setValue(serverNameKey, EnvManager::displayServerName());
    document.stampVersion();
    return document;
}

QString standardFolder()
{
    return dataRoot::resolve(u"systemdata"_s) + u"/settings"_s;
}

// Returns when the disk has it: the data in the old root are removed next.
bool nameSettingsFolder(const QString &folder)
{
    QString path;
    {
        const auto machine = machineSettings();
        machine->setValue(settingsFolderKey, folder);
        machine->setValue(standardFolderKey, standardFolder());
        path = machine->fileName();
    }
    return platform::isStored(path, settingsFolderKey, folder) && FileHandler::flush(path) &&
           platform::flushFolder(QFileInfo(path).path());
}

// The folder of the settings in the standard root, if they are there.
QString findStandardSettings(const SettingsDocument &document)
{
    const QString folder = dataRoot::resolve(document.value(rootKey)) + u"/settings"_s;
    return QFileInfo::exists(folder + '/' + fileName) ? folder : QString();
}

void setAside(const QString &path)
{
    const QString bad = QFileInfo(path).path() + u"/settingsNew.bad"_s;
    FileHandler::remove(bad);
    FileHandler::copy(path, bad);
}

// The next start takes the ports from there, and they may have been changed in the designer of another user.
void noteChangedPorts(const SettingsDocument &before, const SettingsDocument &now)
{
    const auto chosen = designerSettings();
    for (const Port &port : portSettings) {
        if (now.value(port.key) != before.value(port.key))
            chosen->setValue(port.key, now.value(port.key));
    }
}

// What these members name is bound when the server starts.
void keepUntilRestart(const SettingsValues &old, SettingsValues &values)
{
    for (const Port &port : portSettings)
        values.*port.member = old.*port.member;
    values.secureCommunication = old.secureCommunication;
}

SettingsValues valuesOf(const SettingsDocument &document, SettingsValues values)
{
    document.readInto(values);
    values.logExportFolder = document.value(exportKey);
    if (values.designerPassword.isEmpty())
        values.designerPassword = platform::installationSecret(u"designer-login"_s);
    return values;
}

// While the last move is unfinished, its flows still name the root that it came from.
bool chooseRoot(SettingsDocument &document, const QString &root, const QString &unfinishedFrom)
{
    const QString chosen = dataRoot::resolve(document.value(rootKey));
    const bool stays = !chosen.isEmpty() && QDir(chosen) == QDir(root);
    document.setValue(rootKey, chosen);
    document.setAttribute(rootKey, previousRoot, stays ? unfinishedFrom : root);
    return stays || (unfinishedFrom.isEmpty() && !chosen.isEmpty() && dataRoot::mayMove(root, chosen));
}

// The root in which these settings were last used.
QString placeOf(const SettingsDocument &stored)
{
    const QString previous = stored.attribute(rootKey, previousRoot);
    return previous.isEmpty() ? stored.value(rootKey) : previous;
}

// With NEVARO_ROOT a whole installation lies in one folder, and the folders that its users have chosen for jobs may lie there,
// too.
std::pair<QString, QString> widenToInstallation(const QString &from, const QString &to)
{
    const QString tail = u"/machine/"_s + EnvManager::serverId().company + '/' + EnvManager::serverId().program;
    const bool areBoth = from.endsWith(tail) && to.endsWith(tail);
    return areBoth ? std::pair(from.chopped(tail.size()), to.chopped(tail.size())) : std::pair(from, to);
}

// An installation that was copied, or put back under another path, has the old paths in its flows and tickets. That is a move of
// the data whose files have arrived already. True when it is one.
bool noticeNewPlace(SettingsDocument &document, const QString &root)
{
    const QString named = document.value(rootKey);
    const QString place = placeOf(document);
    if (!QDir::isAbsolutePath(named) || named == root || place == root)
        return false;
    document.setAttribute(rootKey, previousRoot, place);
    document.setValue(rootKey, root);
    const auto [from, to] = widenToInstallation(place, root);
    if (const QString exports = document.value(exportKey); exports.startsWith(from + '/'))
        document.setValue(exportKey, to + exports.sliced(from.size()));
    return true;
}

bool chooseExportFolder(SettingsDocument &document, const QString &root)
{
    const QString chosen = document.value(exportKey);
    const QString standard = dataRoot::exportFolder(root);
    const bool follows = isWordDefault(chosen) || chosen == standard;
    document.setValue(exportKey, follows ? standard : chosen);
    document.setAttribute(exportKey, isStandard, follows ? u"Yes"_s : u"No"_s);
    return !document.value(exportKey).isEmpty();
}

} // namespace

QString OstrelSettings::findFolder()
{
    const auto machine = machineSettings();
    const QString named = machine->value(settingsFolderKey).toString();
    const QString standardThen = machine->value(standardFolderKey).toString();
    const bool isStandard = standardThen.isEmpty() ? QFileInfo::exists(standardFolder() + '/' + fileName) : named == standardThen;
    return isStandard && !named.isEmpty() ? standardFolder() : named;
}

QString OstrelSettings::missingRoot()
{
    const QString folder = findFolder();
    const QString root = QFileInfo(folder).path();
    // A mount point without its disk is an empty folder. The standard root is made anew when somebody has deleted it.
    return folder.isEmpty() || QDir(folder).exists() || root == dataRoot::resolve(u"systemdata"_s) ? QString() : root;
}

QString OstrelSettings::fullRoot()
{
    const QString folder = findFolder();
    const QString root = QFileInfo(folder).path();
    return !folder.isEmpty() && platform::isDiskFull(root) ? root : QString();
}

QString OstrelSettings::rootInUse()
{
    const QString folder = findFolder();
    const QString root = QFileInfo(folder).path();
    return folder.isEmpty() || dataRoot::claim(root) ? QString() : root;
}

OstrelSettings::Loaded OstrelSettings::load()
{
    m_document = firstValues();
    const QString named = findFolder();
    // The machine's settings may have been damaged, or left behind when the data were restored.
    const QString folder = named.isEmpty() ? findStandardSettings(m_document) : named;
    const Loaded result = takeStored(folder);
    const bool isNewPlace = !folder.isEmpty() && noticeNewPlace(m_document, QFileInfo(folder).path());
    // Without them nobody knows how far a move to another root has come. Then the data stay where they are.
    if (named.isEmpty() && !isNewPlace)
        m_document.setAttribute(rootKey, previousRoot, {});
    const QString root = findRoot(folder);
    SettingsValues values;
    if (root.isEmpty() || !dataRoot::claim(root) || !dataRoot::makeFolders(root, values))
        return Loaded::Failed;

    if (m_document.attribute(rootKey, previousRoot).isEmpty())
        m_document.setValue(rootKey, root);
    // The word is left when the stored settings don't name a folder.
    if (m_document.attribute(exportKey, isStandard) == u"Yes" || isWordDefault(m_document.value(exportKey))) {
        m_document.setValue(exportKey, dataRoot::exportFolder(root));
        m_document.setAttribute(exportKey, isStandard, u"Yes"_s);
    }
    takePorts();
    values = valuesOf(m_document, values);
    values.uiLanguage = designerSettings()->value(u"UserInterface/Language"_s, values.uiLanguage).toString();
    m_current = std::make_shared<SettingsValues>(std::move(values));

    if (!store())
        addNotice(u"Failed save file: "_s + m_current->settings + '/' + fileName, LogType::Error);
    // From here on a new root counts. Without that, the next start would go on in the old one.
    const bool isNamed = nameSettingsFolder(m_current->settings);
    const bool mayWork = isNamed ? dataRoot::finishMove(root) : !dataRoot::isMoving(root);
    return mayWork ? result : Loaded::Failed;
}

OstrelSettings::Loaded OstrelSettings::takeStored(const QString &folder)
{
    const QString path = folder + '/' + fileName;
    if (folder.isEmpty() || !QFileInfo::exists(path)) {
        m_notice = {u"Can't find server settings; loading default settings"_s, LogType::Info};
        takeOldSettings(folder);
        return Loaded::New;
    }
    const auto stored = readDocument(path);
    const QStringList unfit = stored ? m_document.merge(*stored) : QStringList();
    if (stored) {
        m_document.setAttribute(rootKey, previousRoot, stored->attribute(rootKey, previousRoot));
        m_document.setAttribute(exportKey, isStandard, stored->attribute(exportKey, isStandard));
        if (!stored->hasOurVersion()) {
            log_debug(u"Tidewell version change has been detected"_s, "OstrelSettings::load");
            machineSettings()->setValue(versionChangedKey, u"Yes"_s);
        }
    }
    if (stored && unfit.isEmpty())
        return Loaded::Ok;
    m_notice = {u"Server settings are corrupt; loading default settings"_s +
                (unfit.isEmpty() ? QString() : u": "_s + unfit.join(u", "_s))};
    setAside(path);
    return Loaded::Repaired;
}

// Earlier versions called the file "settings.xml".
void OstrelSettings::takeOldSettings(const QString &folder)
{
    const QString path = folder + u"/settings.xml"_s;
    if (folder.isEmpty() || !QFileInfo::exists(path))
        return;
    if (const auto old = readDocument(path))
        m_document.merge(*old);
    else
        m_notice = {u"The file is not a user preferences old data file: "_s + path + u"; loading default settings"_s};
}

// The settings lie in the root, so the root is known even when its entry is bad. A chosen root that isn't there, on a disk that
// isn't mounted for example, is never replaced by an empty one.
QString OstrelSettings::findRoot(const QString &settingsFolder)
{
    if (settingsFolder.isEmpty())
        return dataRoot::resolve(m_document.value(rootKey));
    const QString root = QFileInfo(settingsFolder).path();
    const QString chosen = m_document.value(rootKey);
    if (!missingRoot().isEmpty())
        return {};
    if (m_document.attribute(rootKey, previousRoot).isEmpty() || chosen == root)
        return root;
    // The machine's settings have to name the new root, or the next start would look for the old one.
    const bool canBeNamed = machineSettings()->isWritable() &&
                            !platform::isDiskFull(platform::specialFolderPath(platform::SpecialFolder::MachineData));
    QString problem;
    if (canBeNamed && !dataRoot::resolve(chosen).isEmpty() && dataRoot::claim(chosen) && dataRoot::copy(root, chosen, problem))
        return chosen;
    m_notice = {u"Data can not be copied from a previous location: "_s + root};
    if (!problem.isEmpty())
        addNotice(problem, LogType::Warning);
    return root;
}

// A port that somebody has chosen in the designer, or the customization, wins. Designers and watchdogs find the ports in force in
// the designer's machine settings.
void OstrelSettings::takePorts()
{
    const EnvManager *names = EnvManager::instance();
    const auto chosen = designerSettings();
    for (const Port &port : portSettings) {
        const unsigned customized = names ? (names->*port.customized)() : 0;
        const unsigned number = chosen->value(port.key, customized).toUInt();
        if (number > 0 && number <= std::numeric_limits<quint16>::max())
            m_document.setValue(port.key, QString::number(number));
    }
    if (const QStringList fallbacks = serverPorts::settle(m_document); !fallbacks.isEmpty())
        addNotice(fallbacks.join(u"; "_s), LogType::Error);
}

void OstrelSettings::addNotice(const QString &text, LogType type)
{
    m_notice = {m_notice.text.isEmpty() ? text : m_notice.text + u"; "_s + text, type};
}

bool OstrelSettings::store() const
{
    const QString path = m_current->settings + '/' + fileName;
    return readDocument(path) == m_document || m_document.save(path);
}

OstrelSettings::Notice OstrelSettings::loadNotice() const
{
    return m_notice;
}

std::shared_ptr<const SettingsValues> OstrelSettings::values() const
{
    std::lock_guard lock(m_mutex);
    return m_current;
}

QString OstrelSettings::getXml() const
{
    std::lock_guard lock(m_mutex);
    return m_document.toXml();
}

bool OstrelSettings::submit(const QString &xml)
{
    std::lock_guard oneAfterTheOther(m_submission);
    QString error;
    const auto submitted = SettingsDocument::parse(xml.toUtf8(), &error);
    if (!submitted) {
        log_assert(u"Parse error: "_s + error, "OstrelSettings::submit");
        return false;
    }
    SettingsDocument next = m_document;
    QStringList unfit = next.merge(*submitted);
    if (const QString key = serverPorts::findDuplicate(next); !key.isEmpty())
        unfit << key;
    const QString unfinishedFrom = getAppDataMoveInfo().value_or(std::pair<QString, QString>()).first;
    // A move that has failed is tried again at the next start. Until then it must not hold up the other preferences.
    const bool keepsRoot = next.value(rootKey) == m_document.value(rootKey);
    if (!unfit.isEmpty() || !(keepsRoot || chooseRoot(next, m_current->root, unfinishedFrom)) ||
        !chooseExportFolder(next, m_current->root)) {
        Logging::instance().log(LogType::Error, u"Server settings are refused: %1"_s, unfit.value(0, rootKey));
        return false;
    }
    if (const QStringList open = next.unprotectedPasswords(); !open.isEmpty()) {
        Logging::instance().log(LogType::Error,
                                u"Server settings are refused: '%1' can't be stored safely, because the folder for the "
                                "installation's key can't be written"_s,
                                open.first());
        return false;
    }
    SettingsValues values = valuesOf(next, *m_current);
    keepUntilRestart(*m_current, values);
    if (!next.save(m_current->settings + '/' + fileName)) {
        Logging::instance().log(LogType::Error, u"Failed save file: %1"_s, m_current->settings + '/' + fileName);
        return false;
    }
    noteChangedPorts(m_document, next);
    // The watchdog moves to its new port at once, without a restart.
    ZECore::ports::publish(XMLValues::UP_IC_WATCHDOGPORT, next.value(XMLValues::UP_IC_WATCHDOGPORT).toUShort());
    std::unique_lock lock(m_mutex);
    m_document = std::move(next);
    m_current = std::make_shared<SettingsValues>(std::move(values));
    const auto apply = m_changed;
    const auto inForce = m_current;
    lock.unlock();
    if (apply)
        apply(*inForce);
    return true;
}

void OstrelSettings::noteFlowsRenewed()
{
    machineSettings()->setValue(versionChangedKey, u"No"_s);
}

void OstrelSettings::setChanged(std::function<void(const SettingsValues &)> apply)
{
    apply(*values());
    std::lock_guard lock(m_mutex);
    m_changed = std::move(apply);
}

std::optional<std::pair<QString, QString>> OstrelSettings::getAppDataMoveInfo() const
{
    std::lock_guard lock(m_mutex);
    const QString previous = m_document.attribute(rootKey, previousRoot);
    if (previous.isEmpty() || m_document.value(rootKey) != m_current->root)
        return std::nullopt;
    return widenToInstallation(previous, m_current->root);
}

void OstrelSettings::finishAppDataMove()
{
    std::lock_guard oneAfterTheOther(m_submission);
    if (const auto move = getAppDataMoveInfo()) {
        log_debug(u"Data was moved from a previous location: "_s + move->first, "OstrelSettings::finishAppDataMove");
        std::lock_guard lock(m_mutex);
        m_document.setAttribute(rootKey, previousRoot, {});
        if (!store())
            log_assert(u"Failed save file: "_s + m_current->settings + '/' + fileName, "OstrelSettings::finishAppDataMove");
    }
}

GlobalUserPreferences OstrelSettings::globalUserPreferences() const
{
    const auto now = values();
    return {.serverName = now->serverName, .language = now->uiLanguage, .languageEnvironment = now->languageEnvironment};
}
