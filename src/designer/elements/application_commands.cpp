/*
 * Finds, sets and shows the outside applications that elements rely on, passing results from the
 * server connection into the catalogue. search() and choosePath() are coroutines that hold the
 * server operation dialog while the server works, and write a path to the catalogue when the
 * server has answered. A missing answer leads to explainSilence(), which tells a cancelled
 * operation from a silent server. The remaining methods open the application's folder or build and
 * open its info page.
 */
#include "designer/elements/application_commands.h"

#include "corekit/files/file_handler.h"
#include "corekit/log/languages.h"
#include "designer/connection/ostrel_connection.h"
#include "designer/connection/server_operation_dialog.h"
#include "designer/elements/element_catalogue.h"
#include "designer/widgets/designer_settings.h"
#include "designer/widgets/desktop.h"
#include "designer/widgets/dialogs.h"
#include "env/env_manager.h"
#include "env/xml_values.h"
#include "platform/paths.h"

#include <QFileInfo>

using namespace Qt::StringLiterals;

namespace Pictora {

// Keeps references to all three, so they must outlive this object and its running searches.
ApplicationCommands::ApplicationCommands(ElementCatalogue &catalogue, OstrelConnection &connection, ServerOperationDialog &dialog,
                                         QObject *parent)
    : QObject(parent), m_catalogue(catalogue), m_connection(connection), m_dialog(dialog)
{
}

// The list is taken by value, because the coroutine still needs it after the caller has gone on.
QFuture<void> ApplicationCommands::search(QStringList ids)
{
    const ZECore::Lease hold = m_dialog.hold(tr("searching for application"));
    // Marks all types at once. Each answer clears its own mark through setApplication(), so the
    // marks show which searches are still to come.
    m_catalogue.setSearched(ids, true);
    for (qsizetype i = 0; i < ids.size(); ++i) {
        if (ids.size() > 1)
            m_dialog.setOperation(tr("searching for application %1 of %2").arg(i + 1).arg(ids.size()));
        const auto path = co_await m_connection.searchForApplication(ids[i]);
        // Ends the whole search, not just this step. Clearing the marks of all ids leaves the
        // paths found so far in place.
        if (!path) {
            m_catalogue.setSearched(ids, false);
            explainSilence(tr("Search for application"));
            co_return;
        }
        m_catalogue.setApplication(ids[i], *path);
    }
}

QFuture<void> ApplicationCommands::choosePath(QString id)
{
    // One key for each element type, so that every type remembers its own last folder.
    const QString lastPathKey = u"Editors/Application_"_s + id + u"_LastPath"_s;
    const auto chosen = co_await GuiLib::choose(GuiLib::Choose::OpenFile, tr("Choose application"),
                                                tr("Applications") + u" (*)"_s, lastPathKey, startOfChoice(id, lastPathKey));
    if (!chosen || chosen->isEmpty())
        co_return;
    // Taken after the choice, so that the operation covers the server's work and not the time the
    // user spends choosing.
    const ZECore::Lease hold = m_dialog.hold(tr("setting application path"));
    const auto accepted = co_await m_connection.setApplicationPath(id, chosen->first());
    // The catalogue changes only once the server has accepted the path. A refusal and a missing
    // answer both leave the old path, but are explained differently.
    if (accepted == Reply::Yes)
        m_catalogue.setApplication(id, chosen->first());
    else if (accepted == Reply::No)
        GuiLib::tell(tr("Choose application"), tr("This is not the application that the element needs."), chosen.value());
    else
        explainSilence(tr("Choose application"));
}

// Where the chooser opens: at the present application, or else where programs are. Empty for the place of the last choice.
QString ApplicationCommands::startOfChoice(const QString &id, const QString &lastPathKey) const
{
    const ElementType *type = m_catalogue.find(id);
    if (type && ZECore::FileHandler::isReachable(type->applicationPath))
        return type->applicationPath;
    // A null value means that nothing was ever chosen for this type.
    const bool isFirst = GuiLib::readDesignerSetting(lastPathKey).isNull();
    return isFirst ? platform::specialFolderPath(platform::SpecialFolder::Programs) + u'/' : QString();
}

void ApplicationCommands::explainSilence(const QString &title) const
{
    if (!m_dialog.wasCancelled())
        GuiLib::tell(title, tr("%1 does not answer.").arg(ZECore::EnvManager::displayServerName()));
}

void ApplicationCommands::openFolder(const QString &id)
{
    const ElementType *type = m_catalogue.find(id);
    if (!type)
        return;
    GuiLib::openFolder(tr("Open application folder"), QFileInfo(type->applicationPath).absolutePath());
}

QUrl ApplicationCommands::infoPage(const ElementType &type)
{
    const QString site = GuiLib::readDesignerSetting(u"ElementsPane/ConfiguratorInfoSite"_s).toString();
    if (site.isEmpty())
        return {};
    const QString language = GuiLib::readDesignerSetting(ZECore::XMLValues::UP_UI_LANGUAGE).toString();
    QUrl page(site);
    // Replaces whatever path the configured address has.
    page.setPath(u"/tidewell-configurator-info"_s);
    // The name is encoded first, so that an "&" in it becomes %26 and does not begin a new
    // parameter. Both values go into one arg() call, which fills the places together: in two
    // calls, the "%2F" from a slash in the name would be taken for the place %2.
    page.setQuery(
        u"name=%1&lang=%2&plat=Win"_s // the site knows that word
            .arg(QString::fromLatin1(QUrl::toPercentEncoding(type.shownName())), ZECore::languageFolderForName(language)));
    return page;
}

void ApplicationCommands::showInfo(const QUrl &page)
{
    GuiLib::openUrl(tr("Info on third-party application"), page);
}

} // namespace Pictora
