#include "designer/canvas/flow_picture.h"

#include "designer/canvas/flow_scene.h"
#include "designer/canvas/flow_view.h"
#include "designer/widgets/tones.h"
#include "env/env_manager.h"

#include <QGuiApplication>
#include <QPainter>
#include <QPrinter>
#include <QScreen>

namespace Pictora {

namespace {

// Centres the content in the room, shrunk if need be.
QRectF fitted(const QSizeF &drawing, const QRectF &room)
{
    const qreal scale = std::min({1.0, room.width() / drawing.width(), room.height() / drawing.height()});
    QRectF place(QPointF(), drawing * scale);
    place.moveCenter(room.center());
    return place;
}

// Draws the heading with a rule below it, and returns the height of both.
qreal paintTitle(QPainter &painter, const QString &flowName, qreal width)
{
    const qreal point = painter.device()->logicalDpiY() / 72.0;
    QFont font(painter.font());
    font.setPointSizeF(14);
    font.setBold(true);
    painter.setFont(font);
    const QString title = QCoreApplication::translate("Pictora::FlowView", "%1 Flow:").arg(ZECore::EnvManager::displayName());
    const qreal height = painter.fontMetrics().height();
    const qreal nameAt = painter.fontMetrics().horizontalAdvance(title) + 6 * point;
    painter.drawText(QRectF(0, 0, width, height), Qt::AlignLeft | Qt::AlignVCenter, title);
    font.setBold(false);
    painter.setFont(font);
    painter.drawText(QRectF(nameAt, 0, width - nameAt, height), Qt::AlignLeft | Qt::AlignVCenter,
                     painter.fontMetrics().elidedText(flowName, Qt::ElideRight, int(width - nameAt)));
    painter.setPen(QPen(Qt::black, point));
    painter.drawLine(QPointF(0, height + 4 * point), QPointF(width, height + 4 * point));
    return height + 16 * point;
}

} // namespace

QPixmap thumbnailOf(FlowView &view, const QSize &size, qreal density)
{
    QPixmap picture(size * density);
    picture.setDevicePixelRatio(density);
    picture.fill(GuiLib::tone(view.isActive() || view.isLocked() ? GuiLib::Tone::RunningCanvas : GuiLib::Tone::Canvas));
    const QRectF content = view.scene().contentRect();
    if (content.isEmpty())
        return picture;
    const PlainLook plain;
    QPainter painter(&picture);
    painter.setRenderHints(QPainter::Antialiasing | QPainter::TextAntialiasing | QPainter::SmoothPixmapTransform);
    const qreal margin = GuiLib::space(2);
    view.scene().render(
        &painter, fitted(content.size(), QRectF(QPointF(), QSizeF(size)).adjusted(margin, margin, -margin, -margin)), content);
    return picture;
}

bool printFlow(FlowView &view, QPrinter &printer)
{
    const PlainLook plain;
    const GuiLib::OnPaper paper;
    printer.setDocName(view.flowName());
    printer.setResolution(qRound(QGuiApplication::primaryScreen()->logicalDotsPerInch())); // texts are as wide as on the screen
    QPainter painter;
    if (!painter.begin(&printer))
        return false;
    const QRectF page(QPointF(), printer.pageRect(QPrinter::DevicePixel).size());
    const QRectF room = page.adjusted(0, paintTitle(painter, view.flowName(), page.width()), 0, 0);
    if (const QRectF content = view.scene().contentRect(); !content.isEmpty()) {
        QRectF place = fitted(content.size(), room);
        place.moveTop(room.top());
        painter.setRenderHints(QPainter::Antialiasing | QPainter::SmoothPixmapTransform);
        view.scene().render(&painter, place, content);
    }
    return painter.end() && printer.printerState() != QPrinter::Error;
}

} // namespace Pictora
