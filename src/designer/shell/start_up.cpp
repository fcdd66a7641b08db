#include "designer/shell/start_up.h"

#include "corekit/files/file_handler.h"
#include "corekit/files/file_types.h"
#include "designer/shell/splash.h"
#include "designer/shell/workspace_core.h"
#include "designer/widgets/designer_settings.h"
#include "designer/widgets/dialogs.h"
#include "designer/widgets/icons.h"
#include "designer/widgets/languages.h"
#include "designer/widgets/look.h"
#include "env/env_manager.h"
#include "env/xml_values.h"

#include <QApplication>
#include <QFile>

#include <csignal>
#include <sys/stat.h>

using namespace Qt::StringLiterals;
using ZECore::EnvManager, ZECore::XMLValues;

namespace Pictora {

namespace {

// The members of our group may change the files that we write.
constexpr mode_t groupWritable = 0002;

constexpr int handOverMilliseconds = 5000;

// How long the window waits for a folder on a share.
constexpr std::chrono::milliseconds sharePatience(200);

const QString instanceId = u"Nevaro"_s;

// A remote desktop is a screen of its own.
QByteArray screenOf(qint64 pid)
{
    constexpr QByteArrayView name("DISPLAY=");
    QFile environment(u"/proc/%1/environ"_s.arg(pid));
    if (!environment.open(QIODevice::ReadOnly))
        return {};
    for (const QByteArray &variable : environment.readAll().split('\0')) {
        if (!variable.startsWith(name))
            continue;
        // ":0" and ":0.0" are the same one, and some terminals add this.
        const QByteArray screen = variable.sliced(name.size());
        return screen.endsWith(".0") ? screen.chopped(2) : screen;
    }
    return {};
}

bool isOpenOnOtherScreen()
{
    const QByteArray screen = screenOf(platform::SingleInstance::owner(instanceId).pid);
    return !screen.isEmpty() && screen != screenOf(QCoreApplication::applicationPid());
}

} // namespace

StartUp::StartUp(QApplication &application) : m_files(QCoreApplication::arguments().mid(1))
{
    ::umask(groupWritable);
    std::signal(SIGPIPE, SIG_IGN);
    ZECore::FileHandler::setPatience(sharePatience);
    EnvManager::initialize();
    // The server reads the same list. It refuses file types that are not in it.
    ZECore::PcExchange::createPcExchange(QCoreApplication::applicationDirPath() + u"/PcExchange.xml"_s);
    m_instance = std::make_unique<platform::SingleInstance>(instanceId);
    if (m_instance->isRunning()) {
        // This holds even if the other designer hangs: two of them would write the same flow files.
        m_handedOver = true;
        for (const QString &message : WorkspaceCore::messagesFor(m_files))
            if (!m_instance->sendMessage(message, handOverMilliseconds))
                break;
        if (!isOpenOnOtherScreen())
            return;
    }
    // WorkspaceCore ends the program, after it has asked its questions.
    QApplication::setQuitOnLastWindowClosed(false);
    GuiLib::applyLook(application);
    GuiLib::installLanguage(GuiLib::readDesignerSetting(XMLValues::UP_UI_LANGUAGE, u"English"_s).toString());
    const QIcon custom(EnvManager::instance()->getCustomIcon());
    QApplication::setWindowIcon(custom.isNull() ? GuiLib::icon(u"application-icon"_s) : custom);
    // Wayland takes the icon from there, and so does KDE.
    if (custom.isNull())
        QGuiApplication::setDesktopFileName(u"nevaro"_s);
    if (m_handedOver) {
        const QString text = QCoreApplication::translate(
            "Pictora::StartUp", "%1 is open on another screen of yours, such as that of a remote desktop. "
                                "Close it there first.");
        GuiLib::messageBox(QMessageBox::Information, EnvManager::displayName(), text.arg(EnvManager::displayName()))->exec();
        return;
    }
    m_splash = std::make_unique<Splash>();
    m_splash->show();
}

StartUp::~StartUp()
{
    // The next designer reads them as soon as this one counts as gone.
    if (!m_handedOver)
        GuiLib::closeDesignerSettings();
}

void StartUp::serve(WorkspaceCore &core)
{
    QObject::connect(m_instance.get(), &platform::SingleInstance::messageReceived, &core, &WorkspaceCore::processMessage);
    QObject::connect(&core, &WorkspaceCore::closed, qApp, &QCoreApplication::quit);
    core.startUp().then(&core, [](bool goesOn) {
        if (!goesOn)
            QCoreApplication::quit();
    });
    m_instance->startDelivery();
}

} // namespace Pictora
