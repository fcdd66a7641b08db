#include "env/env_manager.h"

#include "env/xml_values.h"
#include "platform/paths.h"
#include "platform/settings_store.h"

#include <QDir>
#include <QFileInfo>

namespace ZECore {

namespace {

QString existingFile(const QString &path, const QString &standard)
{
    return !path.isEmpty() && QFileInfo::exists(path) ? QFileInfo(path).absoluteFilePath() : standard;
}

} // namespace

std::unique_ptr<EnvManager> EnvManager::m_pInstance;

EnvManager::EnvManager(const QString &customizationFile, const QString &productName, const QString &internalProductName)
    : m_productName(productName), m_internalProductName(internalProductName),
      m_customization(readCustomization(getAbsolutePath("Customization") + '/' + customizationFile))
{
}

EnvManager *EnvManager::initialize(const QString &customizationFile, const QString &productName,
                                   const QString &internalProductName)
{
    m_pInstance.reset(new EnvManager(customizationFile, productName, internalProductName));
    return m_pInstance.get();
}

EnvManager *EnvManager::instance()
{
    return m_pInstance.get();
}

void EnvManager::finalize()
{
    m_pInstance.reset();
}

const EnvManager &EnvManager::current()
{
    static const EnvManager uncustomized({}, "Nevaro", "NEVARO");
    return m_pInstance ? *m_pInstance : uncustomized;
}

QString EnvManager::appName(int first, int fallback)
{
    const QString name = current().getProductName(first);
    return name.isEmpty() ? current().getProductName(fallback) : name;
}

QString EnvManager::company(int first, int fallback)
{
    const QString name = current().getCompanyName(first);
    return name.isEmpty() ? current().getCompanyName(fallback) : name;
}

QString EnvManager::designerName(int first, int fallback)
{
    const QString name = current().getDesignerName(first);
    return name.isEmpty() ? current().getDesignerName(fallback) : name;
}

QString EnvManager::serverName(int first, int fallback)
{
    const QString name = current().getServerName(first);
    return name.isEmpty() ? current().getServerName(fallback) : name;
}

QString EnvManager::watchdogName(int first, int fallback)
{
    const QString name = current().getWatchdogName(first);
    return name.isEmpty() ? current().getWatchdogName(fallback) : name;
}

platform::ProgramId EnvManager::designerId()
{
    return {company(3, 1), designerName(3, 1)};
}

platform::ProgramId EnvManager::serverId()
{
    return {company(3, 1), serverName(3, 1)};
}

platform::ProgramId EnvManager::watchdogId()
{
    return {company(3, 1), watchdogName(3, 1)};
}

QString EnvManager::getServiceName()
{
    return company(3, 1) + ' ' + appName(3, 1) + " Service";
}

QString EnvManager::versionId()
{
    return "9.0..1"; // version, release, update (none), build: stored flows compare it
}

unsigned EnvManager::appCustomClientPortN(unsigned standard)
{
    const unsigned port = current().getCustomClientPortNumber();
    return port ? port : standard;
}

QString EnvManager::applicationDataPath()
{
    return platform::programDataFolder(platform::SpecialFolder::UserData, {company(3, 1), appName(3, 1)});
}

QString EnvManager::appCustomSplash(const QString &standard)
{
    return existingFile(current().getCustomSplash(), standard);
}

QString EnvManager::appCustomAboutPicture(const QString &standard)
{
    return existingFile(current().getCustomAboutPicture(), standard);
}

bool EnvManager::isCustomizedProductName()
{
    return !current().getProductName(2).isEmpty();
}

bool EnvManager::isQuellmark()
{
    return current().m_productName.contains("Quellmark", Qt::CaseInsensitive);
}

bool EnvManager::isNevaro()
{
    return current().m_productName.contains("Nevaro", Qt::CaseInsensitive);
}

bool EnvManager::isLumquist()
{
    return current().m_productName.contains("Lumquist", Qt::CaseInsensitive);
}

bool EnvManager::isBrevomir()
{
    return isNevaro() && current().getProductName(3).contains("Brevomir", Qt::CaseInsensitive);
}

quint16 EnvManager::port(const QString &settingsKey)
{
    const struct
    {
        const QString &settingsKey, &customizationKey;
        quint16 standard;
    } ports[] = {
        {XMLValues::UP_IC_PICTORAPORT, XMLKey::PORTNUMBER, 51003},
        {XMLValues::UP_IC_QUILLONPORT, XMLKey::CLIENTPORTNUMBER, 51004},
        {XMLValues::UP_IC_WATCHDOGPORT, XMLKey::WATCHDOGPORTNUMBER, 51053},
        {XMLValues::UP_IC_WATCHDOGSERVERPORT, XMLKey::WATCHDOGSERVERPORTNUMBER, 51083},
    };
    const quint16 stored = openSettings(platform::SettingsScope::User, designerId())->value(settingsKey).toString().toUShort();
    for (const auto &port : ports)
        if (port.settingsKey == settingsKey && !stored)
            return quint16(current().portNumber(port.customizationKey) ?: port.standard);
    return stored;
}

QString EnvManager::getCompanyName(int kind) const
{
    switch (kind) {
    case 0:
        return "Helmfern Software";
    case 2:
        return identity(XMLKey::COMPANYNAME);
    case 3:
        return identity(XMLKey::INTERNALCOMPANYNAME);
    default:
        return "Corvane";
    }
}

QString EnvManager::getProductName(int kind) const
{
    switch (kind) {
    case 0:
        return m_internalProductName;
    case 2:
        return identity(XMLKey::PRODUCTNAME);
    case 3:
        return identity(XMLKey::INTERNALPRODUCTNAME);
    default:
        return m_productName;
    }
}

QString EnvManager::getDesignerName(int kind) const
{
    return programName(kind, " Designer", "");
}

QString EnvManager::getServerName(int kind) const
{
    return programName(kind, " Server", " Service");
}

QString EnvManager::getWatchdogName(int kind) const
{
    return programName(kind, " Watchdog", " Watchdog");
}

QString EnvManager::applicationFilePath() const
{
    return platform::applicationFilePath();
}

QString EnvManager::programName(int kind, const char *suffix, const char *customizedSuffix) const
{
    const QString name = getProductName(kind);
    const bool customized = kind == 2 || kind == 3;
    return name.isEmpty() ? name : name + (customized ? customizedSuffix : suffix);
}

QString EnvManager::getAbsolutePath(const QString &path) const
{
    return path.startsWith("Customization") ? QFileInfo(applicationFilePath()).dir().absoluteFilePath(path) : path;
}

HelpMenuItem EnvManager::fileItem(const QString &key) const
{
    HelpMenuItem file = item(key);
    file.target = getAbsolutePath(file.target);
    return file;
}

unsigned EnvManager::portNumber(const QString &key) const
{
    const unsigned port = text(key).toUInt();
    return port >= 49152 && port <= 65535 ? port : 0;
}

} // namespace ZECore
