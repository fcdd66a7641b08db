/*
 * Builds the Help menu once, in the constructor, from what the current edition says about each
 * entry. An entry takes two steps: addEntry() makes the action, or returns null for a hidden one,
 * and setTarget() enables it by its target and connects what opens it. addPage() and addDocument()
 * join the two for web pages and files. Null may be passed on to setTarget(), so a caller checks
 * only where it touches the action itself.
 */
#include "designer/shell/help_menu.h"

#include "designer/shell/about_dialog.h"
#include "designer/shell/help_targets.h"
#include "designer/widgets/desktop.h"
#include "designer/widgets/dialogs.h"
#include "env/env_manager.h"
#include "platform/process.h"

#include <QFileInfo>

using namespace Qt::StringLiterals;
using ZECore::EnvManager, ZECore::HelpMenuItem;
namespace help = Pictora::help;

namespace GuiLib {

namespace {

// A single "&" in a name would mark an access key.
QString menuText(QString name)
{
    // A doubled sign is shown as a single one: "R&D" becomes "R&&D" and reads "R&D" in the menu.
    return name.replace(u'&', "&&"_L1);
}

} // namespace

// QMenu collapses the separators around hidden entries.
HelpMenuActions::HelpMenuActions(QWidget *window) : QMenu(tr("&Help"), window)
{
    setObjectName(u"helpMenu"_s);
    const EnvManager &edition = EnvManager::current();
    addAbout();
    addSeparator();
    addPage(*this, u"homePageAction"_s, edition.getCompanyHomePageUrl(),
            tr("&%1 home page").arg(menuText(EnvManager::displayCompany())), help::makerPage(u"/"_s));
    // This page has no built-in address to fall back on, so without a target the entry is not made
    // at all.
    if (!edition.getBuyNowUrl().target.isEmpty())
        addPage(*this, u"buyAction"_s, edition.getBuyNowUrl(), tr("&Buy now"), {});
    addPage(*this, u"updatesAction"_s, edition.getCheckForUpdatesUrl(), tr("Check for &updates"),
            help::makerPage(u"/update.php?id=4706"_s));
    addLanguageTool();
    addSeparator();
    addDocuments();
    addSeparator();
    addOnlineResources();
    addSeparator();
    addPage(*this, u"knowledgeBaseAction"_s, edition.getKnowledgeBaseUrl(), tr("&Knowledge base"),
            help::makerPage(u"/kboverview.php?id=4707"_s));
    addPage(*this, u"supportAction"_s, edition.getGetSupportUrl(), tr("Get su&pport"),
            help::makerPage(u"/contentpage.php?id=901"_s));
}

void HelpMenuActions::addAbout()
{
    const QString text = tr("&About %1").arg(menuText(EnvManager::displayName()));
    // Null when the edition hides the entry; there is nothing to connect then.
    if (const QAction *about = addEntry(*this, u"aboutAction"_s, EnvManager::current().getAboutProductAction(), text))
        connect(about, &QAction::triggered, this, [this] { (new AboutLayer::TobAboutDialog(parentWidget()))->open(); });
}

// An edition may name a web page or a program of its own in place of the tool.
void HelpMenuActions::addLanguageTool()
{
    const QString name = u"languagesAction"_s;
    const QString text = tr("Mana&ge languages...");
    const HelpMenuItem item = EnvManager::current().getManageLanguagesAction();
    // A target with a scheme, such as https, is treated as a page and not as a program.
    if (!QUrl(item.target).scheme().isEmpty())
        return addPage(*this, name, item, text, {});
    // Anything but an absolute path, an empty target included, falls back to the installed tool.
    // If that is missing too, the program is empty and setTarget() disables the entry.
    const QString program = QFileInfo(item.target).isAbsolute() ? item.target : help::languageTool();
    // The program is captured by value, because the function runs long after this method has
    // returned.
    setTarget(addEntry(*this, name, item, text), program, [program](const QString &title) {
        if (!SystemProcess::startDetached(program, help::languageToolArguments()))
            tell(title, tr("'%1' cannot be opened.").arg(program));
    });
}

void HelpMenuActions::addDocuments()
{
    const EnvManager &edition = EnvManager::current();
    const QString helpText = tr("&%1 help (html)").arg(menuText(EnvManager::displayName()));
    // F1 is set only on an entry that exists. A disabled one does not react to the key either.
    if (QAction *action = addDocument(u"helpAction"_s, edition.getProductHelpFile(), helpText, help::productHelp()))
        action->setShortcut(Qt::Key_F1);
    addSeparator();
    addDocument(u"readMeAction"_s, edition.getReadMeFile(), tr("&Read me (PDF)"), help::readMe());
    // There is no fallback for the agreement, so it is left out rather than shown disabled.
    if (const HelpMenuItem agreement = edition.getLicenseAgreementFile(); !agreement.target.isEmpty())
        addDocument(u"agreementAction"_s, agreement, tr("&License agreement"), agreement.target);
}

void HelpMenuActions::addOnlineResources()
{
    const EnvManager &edition = EnvManager::current();
    const HelpMenuItem item = edition.getOnlineResourcesAction();
    // A hidden item takes the whole submenu with it, whatever its pages say.
    if (item.hidden)
        return;
    QMenu &menu = *addMenu(item.caption.isEmpty() ? tr("Online resources") : item.caption);
    addPage(menu, u"automatingAction"_s, edition.getAutomAppUrl(), tr("Au&tomating applications"),
            help::communityPage(u"/junctory/site.aspx?p=27"_s));
    addPage(menu, u"onlineDocumentationAction"_s, edition.getOnlineDocUrl(), tr("&Online documentation"),
            help::makerPage(u"/manuals.php?id=4706"_s));
    addPage(menu, u"libraryAction"_s, edition.getLibraryUrl(), tr("&Flow and script library"), help::makerPage(u"/flows.php"_s));
    // Hidden pages were never added, and those without an address are invisible. If nothing
    // visible is left, the submenu goes too, as it would open empty.
    menu.menuAction()->setVisible(std::ranges::any_of(menu.actions(), &QAction::isVisible));
}

void HelpMenuActions::addPage(QMenu &menu, const QString &name, const HelpMenuItem &item, const QString &text,
                              const QUrl &builtIn)
{
    // fromUserInput() also accepts an address without a scheme. An empty target gives an invalid
    // URL, and then the built-in page is taken.
    const QUrl customized = QUrl::fromUserInput(item.target);
    const QUrl page = customized.isValid() ? customized : builtIn;
    QAction *action = addEntry(menu, name, item, text);
    setTarget(action, page.toString(), [page](const QString &title) { help::open(title, page); });
    // A page of a site that nobody has named.
    if (action && page.isEmpty())
        action->setVisible(false);
}

QAction *HelpMenuActions::addDocument(const QString &name, const HelpMenuItem &item, const QString &text, const QString &path)
{
    QAction *action = addEntry(*this, name, item, text);
    // The path decides whether the entry is enabled, not item.target, because for the help and the
    // read me it already includes the fallback.
    setTarget(action, path, [path](const QString &title) { openDocument(title, path); });
    return action;
}

QAction *HelpMenuActions::addEntry(QMenu &menu, const QString &name, const HelpMenuItem &item, const QString &text)
{
    if (item.hidden)
        return nullptr;
    // The menu owns the action. A caption from the edition is taken as it stands, so a "&" in it
    // marks the access key.
    QAction *action = menu.addAction(item.caption.isEmpty() ? text : item.caption);
    action->setObjectName(name);
    return action;
}

void HelpMenuActions::setTarget(QAction *action, const QString &target, const std::function<void(const QString &)> &open)
{
    if (!action)
        return;
    action->setEnabled(!target.isEmpty());
    // iconText() is the text without access key and dots: "Mana&ge languages..." gives the title
    // "Manage languages".
    connect(action, &QAction::triggered, this, [action, open] { open(action->iconText()); });
}

} // namespace GuiLib
