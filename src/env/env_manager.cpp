#include "env/env_manager.h"

#include "env/ports.h"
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

QString EnvManager::displayName()
{
    return appName(ProductName::Customized, ProductName::BuiltIn);
}

QString EnvManager::displayCompany()
{
    return company(CompanyType::Customized, CompanyType::BuiltIn);
}

QString EnvManager::displayDesignerName()
{
    return designerName(ProductName::Customized, ProductName::BuiltIn);
}

QString EnvManager::displayServerName()
{
    return serverName(ProductName::Customized, ProductName::BuiltIn);
}

QString EnvManager::displayWatchdogName()
{
    return watchdogName(ProductName::Customized, ProductName::BuiltIn);
}

QString EnvManager::storageCompany()
{
    return company(CompanyType::CustomizedInternal, CompanyType::BuiltIn);
}

QString EnvManager::builtInName()
{
    return current().getProductName(ProductName::BuiltIn);
}

QString EnvManager::builtInCompany()
{
    return current().getCompanyName(CompanyType::BuiltIn);
}

QString EnvManager::appName(ProductName first, ProductName fallback)
{
    const QString name = current().getProductName(first);
    return name.isEmpty() ? current().getProductName(fallback) : name;
}

QString EnvManager::company(CompanyType first, CompanyType fallback)
{
    const QString name = current().getCompanyName(first);
    return name.isEmpty() ? current().getCompanyName(fallback) : name;
}

QString EnvManager::designerName(ProductName first, ProductName fallback)
{
    const QString name = current().getDesignerName(first);
    return name.isEmpty() ? current().getDesignerName(fallback) : name;
}

QString EnvManager::serverName(ProductName first, ProductName fallback)
{
    const QString name = current().getServerName(first);
    return name.isEmpty() ? current().getServerName(fallback) : name;
}

QString EnvManager::watchdogName(ProductName first, ProductName fallback)
{
    const QString name = current().getWatchdogName(first);
    return name.isEmpty() ? current().getWatchdogName(fallback) : name;
}

platform::ProgramId EnvManager::designerId()
{
    return {storageCompany(), designerName(ProductName::CustomizedInternal, ProductName::BuiltIn)};
}

platform::ProgramId EnvManager::serverId()
{
    return {storageCompany(), serverName(ProductName::CustomizedInternal, ProductName::BuiltIn)};
}

platform::ProgramId EnvManager::watchdogId()
{
    return {storageCompany(), watchdogName(ProductName::CustomizedInternal, ProductName::BuiltIn)};
}

QString EnvManager::getServiceName()
{
    return storageCompany() + ' ' + appName(ProductName::CustomizedInternal, ProductName::BuiltIn) + " Service";
}

QString EnvManager::versionId()
{
    // Version, release, update (there is none) and build. Stored flows are compared with this text.
    return "9.0..1";
}

QString EnvManager::releaseNumber()
{
    return "09";
}

unsigned EnvManager::appCustomClientPortN(unsigned standard)
{
    const unsigned port = current().getCustomClientPortNumber();
    return port ? port : standard;
}

QString EnvManager::applicationDataPath()
{
    return platform::programDataFolder(platform::SpecialFolder::UserData,
                                       {storageCompany(), appName(ProductName::CustomizedInternal, ProductName::BuiltIn)});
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
    return !current().getProductName(ProductName::Customized).isEmpty();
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
    return isNevaro() && current().getProductName(ProductName::CustomizedInternal).contains("Brevomir", Qt::CaseInsensitive);
}

quint16 EnvManager::port(const QString &settingsKey)
{
    const struct
    {
        const QString &settingsKey;
        const QString &customizationKey;
        quint16 standard;
    } standards[] = {
        {XMLValues::UP_IC_PICTORAPORT, XMLKey::PORTNUMBER, 51003},
        {XMLValues::UP_IC_QUILLONPORT, XMLKey::CLIENTPORTNUMBER, 51004},
        {XMLValues::UP_IC_WATCHDOGPORT, XMLKey::WATCHDOGPORTNUMBER, 51053},
        {XMLValues::UP_IC_WATCHDOGSERVERPORT, XMLKey::WATCHDOGSERVERPORTNUMBER, 51083},
    };
    const quint16 stored = openSettings(platform::SettingsScope::User, designerId())->value(settingsKey).toString().toUShort();
    if (stored)
        return stored;
    for (const auto &port : standards) {
        if (port.settingsKey != settingsKey)
            continue;
        const unsigned customized = current().portNumber(port.customizationKey);
        return customized ? quint16(customized) : port.standard;
    }
    return 0;
}

QString EnvManager::getCompanyName(CompanyType kind) const
{
    switch (kind) {
    case CompanyType::Former:
        return "Helmfern Software";
    case CompanyType::Customized:
        return identity(XMLKey::COMPANYNAME);
    case CompanyType::CustomizedInternal:
        return identity(XMLKey::INTERNALCOMPANYNAME);
    default:
        return "Corvane";
    }
}

QString EnvManager::getProductName(ProductName kind) const
{
    switch (kind) {
    case ProductName::Internal:
        return m_internalProductName;
    case ProductName::Customized:
        return identity(XMLKey::PRODUCTNAME);
    case ProductName::CustomizedInternal:
        return identity(XMLKey::INTERNALPRODUCTNAME);
    default:
        return m_productName;
    }
}

QString EnvManager::getDesignerName(ProductName kind) const
{
    return programName(kind, " Designer", "");
}

QString EnvManager::getServerName(ProductName kind) const
{
    return programName(kind, " Server", " Service");
}

QString EnvManager::getWatchdogName(ProductName kind) const
{
    return programName(kind, " Watchdog", " Watchdog");
}

QString EnvManager::applicationFilePath() const
{
    return platform::applicationFilePath();
}

QString EnvManager::programName(ProductName kind, const char *suffix, const char *customizedSuffix) const
{
    const QString name = getProductName(kind);
    const bool customized = kind == ProductName::Customized || kind == ProductName::CustomizedInternal;
    if (name.isEmpty())
        return name;
    return name + (customized ? customizedSuffix : suffix);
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
    return ports::isPrivate(port) ? port : 0;
}

} // namespace ZECore
