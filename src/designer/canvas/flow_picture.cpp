/*
 * Paints the scene of a flow into a pixmap or onto one printed page. Both ways hold a PlainLook
 * while the scene renders, so that items leave out passing marks, and both size the content with
 * fitted(). Printing puts a title above the drawing and, when it went to a file, looks for the end
 * of the PDF afterwards.
 */
#include "designer/canvas/flow_picture.h"

#include "designer/canvas/flow_scene.h"
#include "designer/canvas/flow_view.h"
#include "designer/widgets/tones.h"
#include "env/env_manager.h"

#include <QFile>
#include <QGuiApplication>
#include <QPainter>
#include <QPrinter>
#include <QScreen>

namespace Pictora {

namespace {

// The title of a print, in points.
constexpr qreal pointsPerInch = 72;
constexpr qreal titleSize = 14;
constexpr qreal gapBeforeName = 6;
constexpr qreal gapAboveRule = 4;
// Counted from the bottom of the text, like the gap above the rule, so 16 - 4 = 12 points stay
// free below the rule.
constexpr qreal gapBelowTitle = 16;

// Centres the content in the room, shrunk if need be.
QRectF fitted(const QSizeF &drawing, const QRectF &room)
{
    // The sides of the drawing are divisors, so it must not be empty; both callers check that. A
    // drawing of 800 x 400 in a room of 200 x 200 gets the scale min(1, 0.25, 0.5) = 0.25 and
    // becomes 200 x 100.
    const qreal scale = std::min({1.0, room.width() / drawing.width(), room.height() / drawing.height()});
    QRectF place(QPointF(), drawing * scale);
    place.moveCenter(room.center());
    return place;
}

// Draws the heading with a rule below it, and returns the height of both.
qreal paintTitle(QPainter &painter, const QString &flowName, qreal width)
{
    const qreal point = painter.device()->logicalDpiY() / pointsPerInch;
    QFont font(painter.font());
    font.setPointSizeF(titleSize);
    font.setBold(true);
    painter.setFont(font);
    const QString title = QCoreApplication::translate("Pictora::FlowView", "%1 Flow:").arg(ZECore::EnvManager::displayName());
    const qreal height = painter.fontMetrics().height();
    // Measured while the painter still has the bold font; with the lighter one the name could run
    // into the title.
    const qreal nameAt = painter.fontMetrics().horizontalAdvance(title) + gapBeforeName * point;
    painter.drawText(QRectF(0, 0, width, height), Qt::AlignLeft | Qt::AlignVCenter, title);
    font.setBold(false);
    painter.setFont(font);
    painter.drawText(QRectF(nameAt, 0, width - nameAt, height), Qt::AlignLeft | Qt::AlignVCenter,
                     painter.fontMetrics().elidedText(flowName, Qt::ElideRight, int(width - nameAt)));
    painter.setPen(QPen(Qt::black, point));
    painter.drawLine(QPointF(0, height + gapAboveRule * point), QPointF(width, height + gapAboveRule * point));
    return height + gapBelowTitle * point;
}

// Qt doesn't tell when the disk is full.
bool isWholePdf(const QString &path)
{
    constexpr qint64 tailBytes = 16;
    QFile file(path);
    return file.open(QIODevice::ReadOnly) && file.seek(std::max<qint64>(0, file.size() - tailBytes)) &&
           file.read(tailBytes).contains("%%EOF");
}

} // namespace

QPixmap thumbnailOf(FlowView &view, const QSize &size, qreal density)
{
    QPixmap picture(size * density);
    // The painter now counts in logical units: a size of 200 x 150 at density 2 has 400 x 300
    // pixels but is still drawn on as 200 x 150.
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
    // Texts are then as wide as on the screen, for which the elements were laid out.
    printer.setResolution(qRound(QGuiApplication::primaryScreen()->logicalDotsPerInch()));
    QPainter painter;
    if (!painter.begin(&printer))
        return false;
    const QRectF page(QPointF(), printer.pageRect(QPrinter::DevicePixel).size());
    const QRectF room = page.adjusted(0, paintTitle(painter, view.flowName(), page.width()), 0, 0);
    if (const QRectF content = view.scene().contentRect(); !content.isEmpty()) {
        QRectF place = fitted(content.size(), room);
        // fitted() has centred the drawing both ways; it stays centred across the page but starts
        // right below the title.
        place.moveTop(room.top());
        painter.setRenderHints(QPainter::Antialiasing | QPainter::SmoothPixmapTransform);
        view.scene().render(&painter, place, content);
    }
    // Painting has to end before the file is looked at, because the end of a PDF is written only
    // then.
    if (!painter.end() || printer.printerState() == QPrinter::Error)
        return false;
    return printer.outputFileName().isEmpty() || isWholePdf(printer.outputFileName());
}

} // namespace Pictora
