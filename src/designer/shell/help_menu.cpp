#include "designer/shell/help_menu.h"

#include "corekit/log/languages.h"
#include "designer/shell/about_dialog.h"
#include "designer/widgets/designer_settings.h"
#include "designer/widgets/icons.h"
#include "env/env_manager.h"
#include "env/xml_values.h"
#include "platform/shell.h"

#include <QCoreApplication>
#include <QFileInfo>
#include <QMenu>
#include <QUrl>

using namespace Qt::StringLiterals;
using ZECore::EnvManager, ZECore::HelpMenuItem;

namespace Pictora {

namespace {

struct Texts
{
    Q_DECLARE_TR_FUNCTIONS(GuiLib::HelpMenuActions)
};

struct HelpRow // without a name: a line between groups
{
    const char *name, *text, *document; // the document is looked for where the edition names none
    HelpMenuItem (EnvManager::*item)() const;
    bool isOnline = false; // stands in the submenu
};

#define TEXT(text) QT_TRANSLATE_NOOP("GuiLib::HelpMenuActions", text)
const HelpRow helpRows[] = {
    {"homePageAction", TEXT("Company home page"), nullptr, &EnvManager::getCompanyHomePageUrl},
    {"updatesAction", TEXT("Check for &updates"), nullptr, &EnvManager::getCheckForUpdatesUrl},
    {"languagesAction", TEXT("Mana&ge languages..."), nullptr, &EnvManager::getManageLanguagesAction},
    {},
    {"helpAction", TEXT("%1 &help"), "home.htm", &EnvManager::getProductHelpFile},
    {"readMeAction", TEXT("&Read me"), "Read Me.pdf", &EnvManager::getReadMeFile},
    {},
    {"automatingAction", TEXT("Au&tomating applications"), nullptr, &EnvManager::getAutomAppUrl, true},
    {"onlineDocumentationAction", TEXT("&Online documentation"), nullptr, &EnvManager::getOnlineDocUrl, true},
    {"libraryAction", TEXT("&Flow and script library"), nullptr, &EnvManager::getLibraryUrl, true},
    {},
    {"knowledgeBaseAction", TEXT("&Knowledge base"), nullptr, &EnvManager::getKnowledgeBaseUrl},
    {"supportAction", TEXT("Get su&pport"), nullptr, &EnvManager::getGetSupportUrl},
};
#undef TEXT

// In the language of the program, else in English.
QString documentPath(const char *name)
{
    const QString language = GuiLib::readDesignerSetting(ZECore::XMLValues::UP_UI_LANGUAGE, u"English"_s).toString();
    for (const QString &folder : {ZECore::languageFolderForName(language), u"enUS"_s}) {
        const QString path = u"%1/%2/Docs/%3"_s.arg(ZECore::languagesFolder(), folder, QLatin1StringView(name));
        if (QFileInfo::exists(path))
            return path;
    }
    return {};
}

void addRow(QMenu &menu, const HelpRow &row, const HelpMenuItem &item)
{
    const QString text = item.caption.isEmpty() ? Texts::tr(row.text).replace(u"%1"_s, EnvManager::displayName()) : item.caption;
    const QString path = row.document && !QFileInfo::exists(item.target) ? documentPath(row.document) : item.target;
    QAction *action = menu.addAction(text, &menu, [path, isDocument = bool(row.document)] {
        isDocument ? platform::openDocument(path) : platform::openUrl(QUrl(path));
    });
    action->setObjectName(QLatin1StringView(row.name));
    action->setEnabled(!path.isEmpty());
    if (qstrcmp(row.name, "helpAction") == 0) {
        action->setShortcut(QKeySequence::HelpContents);
        action->setIcon(GuiLib::icon(u"help"_s));
    }
}

} // namespace

QMenu *makeHelpMenu(QWidget *window)
{
    auto *menu = new QMenu(Texts::tr("&Help"), window);
    menu->setObjectName(u"helpMenu"_s);
    const EnvManager *edition = EnvManager::instance();
    const auto itemOf = [edition](HelpMenuItem (EnvManager::*item)() const) {
        return edition ? (edition->*item)() : HelpMenuItem();
    };

    if (const HelpMenuItem about = itemOf(&EnvManager::getAboutProductAction); !about.hidden) {
        const QString text = about.caption.isEmpty() ? Texts::tr("&About %1").arg(EnvManager::displayName()) : about.caption;
        menu->addAction(GuiLib::icon(u"info"_s), text, window, [window] { (new AboutDialog(window))->open(); })
            ->setObjectName(u"aboutAction"_s);
        menu->addSeparator();
    }
    QMenu *online = nullptr;
    const HelpMenuItem resources = itemOf(&EnvManager::getOnlineResourcesAction);
    for (const HelpRow &row : helpRows) {
        if (!row.name) {
            menu->addSeparator(); // two in a row, the first and the last show as they should: none
            continue;
        }
        const HelpMenuItem item = itemOf(row.item);
        if (item.hidden || (row.isOnline && resources.hidden))
            continue;
        if (row.isOnline && !online)
            online = menu->addMenu(resources.caption.isEmpty() ? Texts::tr("Online resources") : resources.caption);
        addRow(row.isOnline ? *online : *menu, row, item);
    }
    if (online) {
        const QList<QAction *> pages = online->actions();
        online->setEnabled(std::any_of(pages.begin(), pages.end(), std::mem_fn(&QAction::isEnabled)));
    }
    return menu;
}

} // namespace Pictora
