#pragma once

#include "env/customization.h"
#include "env/xml_key.h"
#include "platform/paths.h"

#include <memory>

namespace ZECore {

// Selects one of the product's names.
enum class ProductName {
    // The internal name given to EnvManager::initialize().
    Internal = 0,
    BuiltIn = 1,
    // These two are empty unless the edition is customised.
    Customized = 2,
    CustomizedInternal = 3,
};

// Selects one of the maker's names.
enum class CompanyType {
    Former = 0,
    BuiltIn = 1,
    // These two are empty unless the edition is customised.
    Customized = 2,
    CustomizedInternal = 3,
};

// Who we are: the names of product, maker and programs, the texts, pictures, ports and help of a customised edition. `main`
// calls initialize before it starts any thread; from then on every thread may read. The static functions answer for the
// uncustomised product while there is no instance.
class EnvManager
{
public:
    static EnvManager *initialize(const QString &customizationFile = "Customization.xml", const QString &productName = "Nevaro",
                                  const QString &internalProductName = "NEVARO");

    // Null before initialize() and after finalize().
    [[nodiscard]] static EnvManager *instance();

    static void finalize();

    // The names that users read: the customised ones, else the built-in ones.
    [[nodiscard]] static QString displayName();
    [[nodiscard]] static QString displayCompany();
    [[nodiscard]] static QString displayDesignerName();
    [[nodiscard]] static QString displayServerName();
    [[nodiscard]] static QString displayWatchdogName();

    // The maker's name in the paths of settings and data folders.
    [[nodiscard]] static QString storageCompany();

    // The names that are the same in every edition.
    [[nodiscard]] static QString builtInName();
    [[nodiscard]] static QString builtInCompany();

    // Each gives the name of the first kind, or that of the fallback when the first is empty.
    [[nodiscard]] static QString appName(ProductName first, ProductName fallback);
    [[nodiscard]] static QString company(CompanyType first, CompanyType fallback);
    [[nodiscard]] static QString designerName(ProductName first, ProductName fallback);
    [[nodiscard]] static QString serverName(ProductName first, ProductName fallback);
    [[nodiscard]] static QString watchdogName(ProductName first, ProductName fallback);

    // These name the settings and the data folder of each program.
    [[nodiscard]] static platform::ProgramId designerId();
    [[nodiscard]] static platform::ProgramId serverId();
    [[nodiscard]] static platform::ProgramId watchdogId();

    // The product's data folder of this user.
    [[nodiscard]] static QString applicationDataPath();

    [[nodiscard]] static QString getServiceName();
    [[nodiscard]] static QString versionId();

    // The release number with two digits, as titles and the folder of the languages have it.
    [[nodiscard]] static QString releaseNumber();

    [[nodiscard]] static QString appID() { return current().getAppId(); }
    [[nodiscard]] static QString appCustomReleaseVN() { return current().getCustomReleaseVN(); }
    [[nodiscard]] static QString appCustomReleaseType() { return current().getCustomReleaseType(); }
    [[nodiscard]] static QString appCustomReleaseTypeN() { return current().getCustomReleaseTypeN(); }
    [[nodiscard]] static QString appCustomUpdateVN() { return current().getCustomUpdateVN(); }
    [[nodiscard]] static unsigned appCustomClientPortN(unsigned standard);
    [[nodiscard]] static QString appCustomSplash(const QString &standard);
    [[nodiscard]] static QString appCustomAboutPicture(const QString &standard);
    [[nodiscard]] static bool isCustomizedProductName();
    [[nodiscard]] static bool isQuellmark();
    [[nodiscard]] static bool isNevaro();
    [[nodiscard]] static bool isLumquist();
    [[nodiscard]] static bool isBrevomir();

    // The port of XMLValues::UP_IC_...PORT: the designer's setting, else the customised port, else ours; 0 for another key.
    [[nodiscard]] static quint16 port(const QString &settingsKey);

    // The instance, or an uncustomised one while there is none.
    [[nodiscard]] static const EnvManager &current();

    [[nodiscard]] QString getCompanyName(CompanyType kind) const;
    [[nodiscard]] QString getProductName(ProductName kind) const;
    [[nodiscard]] QString getDesignerName(ProductName kind) const;
    [[nodiscard]] QString getServerName(ProductName kind) const;
    [[nodiscard]] QString getWatchdogName(ProductName kind) const;
    [[nodiscard]] QString getServerExecName() const { return m_productName + " Service"; }
    [[nodiscard]] QString applicationFilePath() const;

    [[nodiscard]] bool isCustomizedTidewell() const { return m_customization.found; }
    [[nodiscard]] bool isLabeledToSkip(const QString &tool) const { return m_customization.toolsToSkip.contains(tool); }
    [[nodiscard]] QString getAppId() const { return text(XMLKey::APPLICATIONID); }
    [[nodiscard]] QString getOEMId() const { return text(XMLKey::OEMID); }
    [[nodiscard]] QString getCustomReleaseVN() const { return identity(XMLKey::RELEASEVERSIONNUMBER); }
    [[nodiscard]] QString getCustomReleaseType() const { return identity(XMLKey::RELEASETYPE); }
    [[nodiscard]] QString getCustomReleaseTypeN() const { return identity(XMLKey::RELEASETYPENUMBER); }
    [[nodiscard]] QString getCustomUpdateVN() const { return identity(XMLKey::UPDATEVERSIONNUMBER); }
    [[nodiscard]] QString getCustomLinkText() const { return text(XMLKey::ABOUT_LINKTEXT); }
    [[nodiscard]] QString getCustomCopyrightTextShort() const { return text(XMLKey::ABOUT_COPYRIGHTTEXTSHORT); }
    [[nodiscard]] QString getCustomCopyrightTextLong() const { return text(XMLKey::ABOUT_COPYRIGHTTEXTLONG); }
    [[nodiscard]] QString getCustomContactInfoTextLeft() const { return text(XMLKey::ABOUT_CONTACTINFOTEXTLEFT); }
    [[nodiscard]] QString getCustomContactInfoTextRight() const { return text(XMLKey::ABOUT_CONTACTINFOTEXTRIGHT); }
    [[nodiscard]] QString getCustomBuyNowURL() const { return text(XMLKey::ABOUT_BUYNOWURL); }
    [[nodiscard]] QString getCustomAdditionalInfo() const { return text(XMLKey::ABOUT_ADDITIONALINFO); }

    [[nodiscard]] QString getCustomIcon() const { return path(XMLKey::WINDOWICON); }
    [[nodiscard]] QString getCustomSplash() const { return path(XMLKey::SPLASHFILE); }
    [[nodiscard]] QString getCustomAboutPicture() const { return path(XMLKey::ABOUTPICTUREFILE); }
    [[nodiscard]] QString getFlowWizardAppPath() const { return path(XMLKey::FLOWWIZARD); }
    [[nodiscard]] QString getPreferenceFilePath() const { return path(XMLKey::PREFSFILEPATH); }

    // 0 unless the customization names a port from 49152 to 65535.
    [[nodiscard]] unsigned getCustomPortNumber() const { return portNumber(XMLKey::PORTNUMBER); }
    [[nodiscard]] unsigned getCustomClientPortNumber() const { return portNumber(XMLKey::CLIENTPORTNUMBER); }
    [[nodiscard]] unsigned getCustomWatchdogPortNumber() const { return portNumber(XMLKey::WATCHDOGPORTNUMBER); }
    [[nodiscard]] unsigned getCustomWatchdogServerPortNumber() const { return portNumber(XMLKey::WATCHDOGSERVERPORTNUMBER); }

    [[nodiscard]] HelpMenuItem getAboutProductAction() const { return item(XMLKey::HELP_ABOUTPRODUCT); }
    [[nodiscard]] HelpMenuItem getCompanyHomePageUrl() const { return item(XMLKey::HELP_COMPANYHOMEPAGE); }
    [[nodiscard]] HelpMenuItem getBuyNowUrl() const { return item(XMLKey::HELP_BUYNOW); }
    [[nodiscard]] HelpMenuItem getCheckForUpdatesUrl() const { return item(XMLKey::HELP_CHECKFORUPDATES); }
    [[nodiscard]] HelpMenuItem getManageLanguagesAction() const { return item(XMLKey::HELP_MANAGELANGUAGES); }
    [[nodiscard]] HelpMenuItem getOnlineResourcesAction() const { return item(XMLKey::HELP_ONLINERESOURCES); }
    [[nodiscard]] HelpMenuItem getAutomAppUrl() const { return item(XMLKey::HELP_AUTOMAPP); }
    [[nodiscard]] HelpMenuItem getOnlineDocUrl() const { return item(XMLKey::HELP_ONLINEDOC); }
    [[nodiscard]] HelpMenuItem getLibraryUrl() const { return item(XMLKey::HELP_LIBRARY); }
    [[nodiscard]] HelpMenuItem getKnowledgeBaseUrl() const { return item(XMLKey::HELP_KB); }
    [[nodiscard]] HelpMenuItem getGetSupportUrl() const { return item(XMLKey::HELP_GETSUPPORT); }
    [[nodiscard]] HelpMenuItem getProductHelpFile() const { return fileItem(XMLKey::HELP_PRODUCTHELP); }
    [[nodiscard]] HelpMenuItem getReadMeFile() const { return fileItem(XMLKey::HELP_README); }
    [[nodiscard]] HelpMenuItem getLicenseAgreementFile() const { return fileItem(XMLKey::HELP_LICENSEAGREEMENT); }

private:
    EnvManager(const QString &customizationFile, const QString &productName, const QString &internalProductName);

    QString programName(ProductName kind, const char *suffix, const char *customizedSuffix) const;

    // Resolves a path that begins with "Customization" against the program's folder, and leaves any other as it is.
    QString getAbsolutePath(const QString &path) const;

    QString text(const QString &key) const { return item(key).target; }
    QString identity(const QString &key) const { return m_customization.identity.value(key); }
    QString path(const QString &key) const { return getAbsolutePath(text(key)); }
    HelpMenuItem item(const QString &key) const { return m_customization.elements.value(key); }
    HelpMenuItem fileItem(const QString &key) const;
    unsigned portNumber(const QString &key) const;

    static std::unique_ptr<EnvManager> m_pInstance;
    QString m_productName;
    QString m_internalProductName;
    Customization m_customization;
};

} // namespace ZECore
