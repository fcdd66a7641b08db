/*
 * Documents, folders and links are handed to the platform's functions on a background thread, and
 * the result comes back to the GUI thread, where a message is shown unless it is Opening::Done.
 * For a path, the thread first checks that it can be reached. All the work shares one stop source,
 * which fires when the application is about to quit.
 */
#include "designer/widgets/desktop.h"

#include "corekit/files/file_handler.h"
#include "designer/widgets/background.h"
#include "designer/widgets/dialogs.h"
#include "platform/shell.h"

#include <QCoreApplication>

using platform::Opening;

namespace GuiLib {

namespace {

struct DesktopTexts
{
    Q_DECLARE_TR_FUNCTIONS(GuiLib::Desktop)
};

QString whyNotOpened(Opening result)
{
    switch (result) {
    case Opening::Done:
        break;
    case Opening::NotThere:
        return DesktopTexts::tr("'%1' does not exist, or its disk does not answer.");
    case Opening::Refused:
        return DesktopTexts::tr("'%1' is not opened from here, because it could be run as a program.");
    case Opening::NoProgram:
        return DesktopTexts::tr("'%1' cannot be opened. No program for it is installed on this computer.");
    }
    return {};
}

// The threads that wait for the desktop must not hold up the end of the program.
std::stop_token untilQuit()
{
    static std::stop_source quitting;
    // Static, so the connection is made once, however often a token is asked for. The first call
    // needs an existing application.
    static const auto connection = QObject::connect(qApp, &QCoreApplication::aboutToQuit, qApp, [] { quitting.request_stop(); });
    return quitting.get_token();
}

void openPath(Opening (*open)(const QString &, const std::stop_token &), const QString &title, const QString &path)
{
    // A thread that asked a silent share would never come back.
    const auto work = [open, path, stop = untilQuit()] {
        return ZECore::FileHandler::isReachable(path) ? open(path, stop) : Opening::NotThere;
    };
    // With qApp as the context, the continuation runs in the application's thread, where tell()
    // may create its message box.
    inBackground(work).then(qApp, [title, path](Opening result) {
        if (result != Opening::Done)
            tell(title, whyNotOpened(result).arg(path));
    });
}

} // namespace

void openDocument(const QString &title, const QString &path)
{
    openPath(platform::openDocument, title, path);
}

void openFolder(const QString &title, const QString &path)
{
    openPath(platform::openFolder, title, path);
}

void openUrl(const QString &title, const QUrl &url)
{
    // Here the message is the same for each failure, so whyNotOpened() is not asked.
    inBackground(platform::openUrl, url, untilQuit()).then(qApp, [title, url](Opening result) {
        if (result != Opening::Done)
            tell(title, DesktopTexts::tr("Can't open link in browser. %1").arg(url.toString()));
    });
}

} // namespace GuiLib
