#include "designer/widgets/languages.h"

#include <QCoreApplication>
#include <QDir>
#include <QLocale>
#include <QTranslator>

namespace GuiLib {

namespace {

const QString english = QStringLiteral("English");

QString languagesFolder()
{
    return QCoreApplication::applicationDirPath() + QStringLiteral("/languages");
}

QString nameWrittenIn(const QString &folder)
{
    QTranslator texts;
    if (!texts.load(QStringLiteral("Common_") + folder, QStringLiteral("%1/%2/Strings").arg(languagesFolder(), folder)))
        return {};
    return texts.translate("LangSupport", "language");
}

QStringList folders()
{
    return QDir(languagesFolder()).entryList(QDir::Dirs | QDir::NoDotAndDotDot, QDir::Name);
}

} // namespace

QStringList installedLanguages()
{
    QStringList names{english};
    for (const QString &folder : folders()) {
        const QString name = nameWrittenIn(folder);
        if (!name.isEmpty() && !names.contains(name))
            names << name;
    }
    return names;
}

QString languageFolderForName(const QString &name)
{
    for (const QString &folder : folders())
        if (nameWrittenIn(folder) == name)
            return folder;
    return QStringLiteral("enUS");
}

QString languageDisplayName(const QString &folder)
{
    const QString name = nameWrittenIn(folder);
    return name.isEmpty() ? english : name;
}

void installLanguage(const QString &name)
{
    const QString folder = languageFolderForName(name);
    const QDir strings(QStringLiteral("%1/%2/Strings").arg(languagesFolder(), folder));
    for (const QString &file : strings.entryList({QStringLiteral("*.qm")}, QDir::Files)) {
        auto *texts = new QTranslator(qApp);
        if (texts->load(strings.filePath(file)))
            QCoreApplication::installTranslator(texts);
    }
}

QString translateWithContext(const char *context, const QString &text, int n)
{
    return QCoreApplication::translate(context, text.toUtf8().constData(), nullptr, n);
}

} // namespace GuiLib
