/*
 * Works out where help pages, documents and the language tool are, and opens them. Pages are
 * joined from a site in the settings and a given path; documents come from the edition if the file
 * exists, else from documentFile(). An empty result tells the Help menu to disable or hide the
 * entry.
 */
#include "designer/shell/help_targets.h"

#include "designer/widgets/designer_settings.h"
#include "designer/widgets/desktop.h"
#include "designer/widgets/languages.h"
#include "env/env_manager.h"

#include <QFileInfo>

using namespace Qt::StringLiterals;
using ZECore::EnvManager;

namespace Pictora::help {

namespace {

QUrl pageOfSite(const QString &siteKey, const QString &page)
{
    const QString site = GuiLib::readDesignerSetting(siteKey).toString().trimmed();
    if (site.isEmpty())
        return {};
    // A page that begins with a slash replaces the path of the site: "/flows.php" on a site that
    // ends in "/shop" gives "/flows.php", not "/shop/flows.php".
    return QUrl(site.contains("://"_L1) ? site : u"https://"_s + site).resolved(QUrl(page));
}

QString document(const QString &customized, const QString &name)
{
    // False for an empty path, a missing file and a folder alike.
    return QFileInfo(customized).isFile() ? customized : GuiLib::documentFile(name);
}

} // namespace

QUrl makerPage(const QString &page)
{
    return pageOfSite(u"Help/WebSite"_s, page);
}

QUrl communityPage(const QString &page)
{
    return pageOfSite(u"Help/CommunitySite"_s, page);
}

QString contactAddress()
{
    return GuiLib::readDesignerSetting(u"Help/ContactAddress"_s).toString().trimmed();
}

QString productHelp()
{
    return document(EnvManager::current().getProductHelpFile().target, u"home.htm"_s);
}

QString readMe()
{
    return document(EnvManager::current().getReadMeFile().target, u"Tidewell Read Me.pdf"_s);
}

void open(const QString &title, const QUrl &target)
{
    if (target.isLocalFile())
        GuiLib::openDocument(title, target.toLocalFile());
    else
        GuiLib::openUrl(title, target);
}

QString languageTool()
{
    const QString folder =
        u"%1/%2/Orlavex"_s.arg(platform::specialFolderPath(platform::SpecialFolder::Programs), EnvManager::builtInCompany());
    // Looks for the folder only; starting the program may still fail, which the caller reports.
    return QFileInfo(folder).isDir() ? folder + u"/Orlavex"_s : QString();
}

QStringList languageToolArguments()
{
    return {u"--app="_s + EnvManager::builtInName(), u"--appversion="_s + EnvManager::releaseNumber(),
            u"--lang="_s + GuiLib::languageCode()};
}

} // namespace Pictora::help
