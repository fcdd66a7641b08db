/*
 * Looks up the installed languages on disk at each call, without a cache. A subfolder counts as a
 * language when its Common catalogue loads. Listing the names and finding a folder by name use the
 * same two helpers, so a listed name other than "English" leads back to its folder.
 */
#include "corekit/log/languages.h"

#include "env/env_manager.h"
#include "platform/paths.h"

#include <QDir>
#include <QTranslator>

using namespace Qt::StringLiterals;

namespace ZECore {

namespace {

QStringList languageFolders()
{
    // The order matters when two folders give the same name: the list shows it once, and the
    // lookup takes the first.
    return QDir(languagesFolder()).entryList(QDir::Dirs | QDir::NoDotAndDotDot, QDir::Name);
}

// Null: no language. One that does not say its name is known by that of its folder.
QString nameOfLanguage(const QString &folder)
{
    QTranslator texts;
    if (!texts.load(u"Common_"_s + folder, u"%1/%2/Strings"_s.arg(languagesFolder(), folder)))
        return {};
    const QString name = texts.translate("LangSupport", "language");
    return name.isEmpty() ? folder : name;
}

} // namespace

QString languagesFolder()
{
    if (const EnvManager *edition = EnvManager::instance(); edition && edition->isCustomizedTidewell())
        return QFileInfo(edition->applicationFilePath()).path() + u"/Customization/Translations"_s;
    return u"%1/%2/%3/%4"_s.arg(platform::specialFolderPath(platform::SpecialFolder::MachineData), EnvManager::builtInCompany(),
                                EnvManager::builtInName(), EnvManager::releaseNumber());
}

QStringList installedLanguages()
{
    QStringList names{u"English"_s};
    for (const QString &folder : languageFolders())
        if (const QString name = nameOfLanguage(folder); !name.isNull() && !names.contains(name))
            names << name;
    return names;
}

QString languageFolderForName(const QString &name)
{
    for (const QString &folder : languageFolders())
        if (nameOfLanguage(folder) == name)
            return folder;
    // "English" also ends here, unless a folder gives that name.
    return u"enUS"_s;
}

} // namespace ZECore
