#include "designer/shell/product.h"

#include "designer/widgets/icons.h"
#include "designer/widgets/tones.h"
#include "env/env_manager.h"

#include <QCoreApplication>
#include <QPainter>
#include <QSysInfo>

using namespace Qt::StringLiterals;
using ZECore::EnvManager;

namespace Pictora {

namespace {

const QString release = u"09"_s;

// A customised edition counts its own releases; its number takes the place of the last digits.
QString releaseText()
{
    if (!EnvManager::isCustomizedProductName())
        return release;
    const QString own = EnvManager::appCustomReleaseVN();
    return u"00"_s.left(qMax(0, 2 - int(own.size()))) + own;
}

} // namespace

QString productTitle()
{
    QString title = u"%1 %2 %3"_s.arg(EnvManager::displayCompany(), EnvManager::displayName(), releaseText());
    if (!EnvManager::isCustomizedProductName())
        return title;
    if (const unsigned update = EnvManager::appCustomUpdateVN().toUInt())
        title += u", update %1"_s.arg(update);
    if (const QString type = EnvManager::appCustomReleaseType(); !type.isEmpty())
        title += u" (%1 %2)"_s.arg(type, EnvManager::appCustomReleaseTypeN());
    return title + EnvManager::instance()->getCustomAdditionalInfo();
}

// Three elements on their way, and our name.
QPixmap productPicture(qreal density)
{
    const QSize size(480, 250);
    QPixmap picture(size * density);
    picture.setDevicePixelRatio(density);
    picture.fill(GuiLib::tone(GuiLib::Tone::Canvas));
    QPainter painter(&picture);
    painter.setRenderHint(QPainter::Antialiasing);
    const int line = 92;
    painter.setPen(QPen(GuiLib::tone(GuiLib::Tone::Connection), 2));
    painter.drawLine(96, line, 384, line);
    int x = 96;
    for (const QString &name : {u"Folder"_s, u"Compress"_s, u"Folder"_s}) {
        const QRect place(x - 24, line - 24, 48, 48);
        painter.fillRect(place.adjusted(-8, 0, 8, 0), GuiLib::tone(GuiLib::Tone::Canvas));
        GuiLib::icon(u"elements/"_s + name).paint(&painter, place);
        x += 144;
    }
    QFont font = painter.font();
    font.setPointSizeF(26);
    font.setWeight(QFont::DemiBold);
    painter.setFont(font);
    painter.setPen(GuiLib::tone(GuiLib::Tone::Ink));
    painter.drawText(QRect(0, 136, size.width(), 50), Qt::AlignCenter, EnvManager::displayName());
    font.setPointSizeF(9);
    font.setWeight(QFont::Normal);
    painter.setFont(font);
    painter.setPen(GuiLib::tone(GuiLib::Tone::Quiet));
    painter.drawText(QRect(0, 188, size.width(), 24), Qt::AlignCenter, productTitle());
    return picture;
}

QString supportInfo()
{
    return u"Application: %1\nBuild Number: %2\nBuild Date: %3\nPlatform identifier: %4\nOS Version: %5 (%6)\n"_s.arg(
        productTitle(), EnvManager::versionId(), QLatin1StringView(__DATE__ " " __TIME__), QSysInfo::currentCpuArchitecture(),
        QSysInfo::prettyProductName(), QSysInfo::kernelVersion());
}

} // namespace Pictora
