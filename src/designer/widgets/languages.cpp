#include "designer/widgets/languages.h"

#include "corekit/log/languages.h"
#include "corekit/log/localize_manager.h"

#include <QCoreApplication>
#include <QDir>
#include <QTranslator>

namespace GuiLib {

void installLanguage(const QString &name)
{
    const QString folder = ZECore::languageFolderForName(name);
    const QDir strings(QStringLiteral("%1/%2/Strings").arg(ZECore::languagesFolder(), folder));
    for (const QString &file : strings.entryList({QStringLiteral("*.qm")}, QDir::Files)) {
        auto *texts = new QTranslator(qApp);
        if (texts->load(strings.filePath(file)))
            QCoreApplication::installTranslator(texts);
    }
    ZECore::LocalizeManager::instance().setLanguage(ZECore::languagesFolder(), folder); // the server's messages
}

QString translateWithContext(const char *context, const QString &text, int n)
{
    return QCoreApplication::translate(context, QString(text).remove(QLatin1Char('\r')).toUtf8().constData(), nullptr, n);
}

} // namespace GuiLib
