#include "designer/shell/start_up.h"

#include "corekit/files/file_handler.h"
#include "designer/shell/product.h"
#include "designer/shell/workspace_core.h"
#include "designer/widgets/designer_settings.h"
#include "designer/widgets/icons.h"
#include "designer/widgets/languages.h"
#include "designer/widgets/look.h"
#include "env/env_manager.h"
#include "env/xml_values.h"

#include <QApplication>
#include <QSplashScreen>
#include <QTimer>

#include <csignal>
#include <sys/stat.h>

using namespace Qt::StringLiterals;
using ZECore::EnvManager, ZECore::XMLValues;

namespace Pictora {

namespace {

QPixmap splashPicture(qreal density)
{
    const QPixmap custom(EnvManager::appCustomSplash({}));
    return custom.isNull() ? productPicture(density) : custom;
}

} // namespace

StartUp::StartUp(QApplication &application) : m_files(QCoreApplication::arguments().mid(1))
{
    ::umask(0002);
    std::signal(SIGPIPE, SIG_IGN);
    ZECore::FileHandler::setPatience(std::chrono::milliseconds(200)); // of the window with folders on shares
    EnvManager::initialize();
    m_instance = std::make_unique<platform::SingleInstance>(u"Nevaro"_s);
    if (m_instance->isRunning()) {
        m_handedOver = true; // even if it hangs: two of them would write the same flows
        for (const QString &message : WorkspaceCore::messagesFor(m_files))
            if (!m_instance->sendMessage(message, 5000))
                break;
        return;
    }
    QApplication::setQuitOnLastWindowClosed(false); // the core ends the program, after its questions
    GuiLib::applyLook(application);
    GuiLib::installLanguage(GuiLib::readDesignerSetting(XMLValues::UP_UI_LANGUAGE, u"English"_s).toString());
    const QIcon custom(EnvManager::instance()->getCustomIcon());
    QApplication::setWindowIcon(custom.isNull() ? GuiLib::icon(u"elements/Folder"_s) : custom);
    m_splash = std::make_unique<QSplashScreen>(splashPicture(application.devicePixelRatio()));
    m_splash->show();
}

StartUp::~StartUp() = default;

void StartUp::serve(WorkspaceCore &core)
{
    QObject::connect(m_instance.get(), &platform::SingleInstance::messageReceived, &core, &WorkspaceCore::processMessage);
    QTimer::singleShot(1000, m_splash.get(), &QWidget::close);
    QObject::connect(&core, &WorkspaceCore::closed, qApp, &QCoreApplication::quit);
    core.startUp().then(&core, [](bool goesOn) {
        if (!goesOn)
            QCoreApplication::quit();
    });
    m_instance->startDelivery();
}

} // namespace Pictora
