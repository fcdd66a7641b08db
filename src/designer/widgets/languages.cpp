/*
 * Loads the translations of a language and finds texts and help documents in it. Language names
 * are turned into folder names first, and these lead to the packs below the common languages
 * folder.
 */
#include "designer/widgets/languages.h"

#include "corekit/log/languages.h"
#include "corekit/log/localize_manager.h"
#include "designer/widgets/designer_settings.h"
#include "env/xml_values.h"

#include <QCoreApplication>
#include <QDir>
#include <QTranslator>

using namespace Qt::StringLiterals;

namespace GuiLib {

void installLanguage(const QString &name)
{
    const QString folder = ZECore::languageFolderForName(name);
    const QDir strings(u"%1/%2/Strings"_s.arg(ZECore::languagesFolder(), folder));
    for (const QString &file : strings.entryList({u"*.qm"_s}, QDir::Files)) {
        // Belongs to the application, since Qt doesn't take ownership of an installed translator.
        auto *texts = new QTranslator(qApp);
        if (texts->load(strings.filePath(file)))
            QCoreApplication::installTranslator(texts);
    }
    ZECore::LocalizeManager::instance().setLanguage(ZECore::languagesFolder(), folder); // the server's messages
}

QString languageCode()
{
    return ZECore::languageFolderForName(readDesignerSetting(ZECore::XMLValues::UP_UI_LANGUAGE, u"English"_s).toString());
}

QString documentFile(const QString &name)
{
    const QDir packs(ZECore::languagesFolder());
    // The order decides, as the first folder with the file wins. The loop below adds the first two
    // packs again, which does no harm because they have already missed by then.
    QStringList folders{packs.filePath(languageCode()), packs.filePath(u"enUS"_s), QCoreApplication::applicationDirPath()};
    for (const QString &pack : packs.entryList(QDir::Dirs | QDir::NoDotAndDotDot, QDir::Name | QDir::IgnoreCase | QDir::Reversed))
        folders << packs.filePath(pack);
    for (const QString &folder : std::as_const(folders))
        if (const QFileInfo file(folder + u"/Docs/"_s + name); file.isFile())
            return file.absoluteFilePath();
    return {};
}

QString translateWithContext(const char *context, const QString &text, int n)
{
    // Texts are looked up by their exact characters, so "a\r\nb" is sought as "a\nb". Without a
    // translation this text itself comes back, also without the carriage returns.
    return QCoreApplication::translate(context, QString(text).remove(QLatin1Char('\r')).toUtf8().constData(), nullptr, n);
}

} // namespace GuiLib
