#include "designer/shell/start_up.h"

#include "designer/shell/workspace_core.h"
#include "designer/widgets/designer_settings.h"
#include "designer/widgets/icons.h"
#include "designer/widgets/languages.h"
#include "designer/widgets/look.h"
#include "designer/widgets/tones.h"
#include "env/env_manager.h"
#include "env/xml_values.h"

#include <QApplication>
#include <QPainter>
#include <QSplashScreen>
#include <QTimer>

#include <csignal>
#include <sys/stat.h>

using namespace Qt::StringLiterals;
using ZECore::EnvManager, ZECore::XMLValues;

namespace Pictora {

namespace {

// Three elements on their way, and our name.
QPixmap splashPicture(qreal density)
{
    const QPixmap custom(EnvManager::appCustomSplash({}));
    if (!custom.isNull())
        return custom;
    const QSize size(480, 270);
    QPixmap picture(size * density);
    picture.setDevicePixelRatio(density);
    picture.fill(GuiLib::tone(GuiLib::Tone::Canvas));
    QPainter painter(&picture);
    painter.setRenderHint(QPainter::Antialiasing);
    const int line = 96;
    painter.setPen(QPen(GuiLib::tone(GuiLib::Tone::Connection), 2));
    painter.drawLine(96, line, 384, line);
    int x = 96;
    for (const char *name : {"Folder", "Filter", "Folder"}) {
        const QRect place(x - 24, line - 24, 48, 48);
        painter.fillRect(place.adjusted(-6, 0, 6, 0), GuiLib::tone(GuiLib::Tone::Canvas));
        GuiLib::icon(u"elements/"_s + QLatin1String(name)).paint(&painter, place);
        x += 144;
    }
    QFont font = painter.font();
    font.setPointSizeF(26);
    font.setWeight(QFont::DemiBold);
    painter.setFont(font);
    painter.setPen(GuiLib::tone(GuiLib::Tone::Ink));
    painter.drawText(QRect(0, 140, size.width(), 50), Qt::AlignCenter, EnvManager::appName(2, 1));
    font.setPointSizeF(9);
    font.setWeight(QFont::Normal);
    painter.setFont(font);
    painter.setPen(GuiLib::tone(GuiLib::Tone::Quiet));
    painter.drawText(QRect(0, 196, size.width(), 24), Qt::AlignCenter, EnvManager::versionId());
    painter.setPen(GuiLib::tone(GuiLib::Tone::Line));
    painter.drawRect(QRect(QPoint(), size).adjusted(0, 0, -1, -1));
    return picture;
}

} // namespace

StartUp::StartUp(QApplication &application) : m_files(QCoreApplication::arguments().mid(1))
{
    ::umask(0002);
    std::signal(SIGPIPE, SIG_IGN);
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
