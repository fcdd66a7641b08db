/*
 * Turns SVG drawings from the resources into icons that are rendered on demand for the size,
 * density and colour needed. icon() reads the drawing into an SvgIconEngine; both paint() and
 * pixmap() go through scaledPixmap(), which picks the ink, looks in QPixmapCache and calls
 * render() only on a miss. densityOf() tells paint() how many pixels a unit needs.
 */
#include "designer/widgets/icons.h"

#include "designer/widgets/tones.h"

#include <QFile>
#include <QGuiApplication>
#include <QIconEngine>
#include <QPainter>
#include <QPalette>
#include <QPixmapCache>
#include <QSvgRenderer>

using namespace Qt::StringLiterals;

namespace GuiLib {

namespace {

constexpr qreal disabledOpacity = 0.4;

QColor inkFor(QIcon::Mode mode)
{
    if (OnPaper::isTrue())
        return tone(Tone::Ink);
    const QPalette palette = QGuiApplication::palette();
    if (mode == QIcon::Disabled)
        return palette.color(QPalette::Disabled, QPalette::WindowText);
    // Only desktops with strong contrast don't select rows in a pale colour.
    const bool isOnAccent = mode == QIcon::Selected && isHighContrast(palette);
    return palette.color(isOnAccent ? QPalette::HighlightedText : QPalette::WindowText);
}

class SvgIconEngine : public QIconEngine
{
public:
    SvgIconEngine(const QString &name, const QByteArray &drawing)
        : m_name(name), m_drawing(drawing), m_takesInk(drawing.contains("currentColor"))
    {
    }

    void paint(QPainter *painter, const QRect &rect, QIcon::Mode mode, QIcon::State state) override
    {
        const qreal density = densityOf(*painter);
        // The size is passed in pixels: 16 x 16 units at density 1.5 give a picture of 24 x 24
        // pixels, which its pixel ratio brings back to 16 x 16 units.
        painter->drawPixmap(rect.topLeft(), scaledPixmap(rect.size() * density, mode, state, density));
    }

    QPixmap pixmap(const QSize &size, QIcon::Mode mode, QIcon::State state) override
    {
        return scaledPixmap(size, mode, state, 1);
    }

    QPixmap scaledPixmap(const QSize &size, QIcon::Mode mode, QIcon::State, qreal density) override
    {
        const QColor ink = inkFor(mode);
        // Everything that changes the picture has to be in the key. With the ink in it, a new
        // palette leads to new pictures; the mode is there because a drawing in its own colours is
        // faded when disabled, even where the ink is the same.
        const QString key =
            u"icon %1 %2x%3@%4 %5 %6"_s.arg(m_name).arg(size.width()).arg(size.height()).arg(density).arg(ink.rgba()).arg(mode);
        QPixmap picture;
        if (QPixmapCache::find(key, &picture))
            return picture;
        picture = render(size, ink, mode == QIcon::Disabled && !m_takesInk);
        // Set only after rendering, which works in plain pixels; set before, it would scale the
        // painter as well.
        picture.setDevicePixelRatio(density);
        QPixmapCache::insert(key, picture);
        return picture;
    }

    QIconEngine *clone() const override { return new SvgIconEngine(*this); }
    QString key() const override { return u"svg"_s; }
    QString iconName() override { return m_name; }
    bool isNull() override { return m_drawing.isEmpty(); }

private:
    QPixmap render(const QSize &size, const QColor &ink, bool faded) const
    {
        QPixmap picture(size);
        picture.fill(Qt::transparent);
        QSvgRenderer renderer(QByteArray(m_drawing).replace("currentColor", ink.name().toLatin1()));
        renderer.setAspectRatioMode(Qt::KeepAspectRatio);
        QPainter painter(&picture);
        // A drawing without "currentColor" can't take the disabled ink, so it is faded instead.
        // For the others, ink.name() leaves out the alpha, which is applied here as opacity.
        if (faded)
            painter.setOpacity(disabledOpacity);
        else if (m_takesInk)
            painter.setOpacity(ink.alphaF());
        renderer.render(&painter, QRectF(QPointF(), QSizeF(size)));
        return picture;
    }

    QString m_name;
    QByteArray m_drawing;
    bool m_takesInk;
};

} // namespace

qreal densityOf(const QPainter &painter)
{
    constexpr qreal paper = 6;
    // A pixel ratio of 1.5 and a zoom of 2 give 3, which paper raises to 6. A mirrored painter has
    // a negative scale, hence the absolute value.
    const qreal density = painter.device()->devicePixelRatioF() * std::abs(painter.worldTransform().m11());
    return OnPaper::isTrue() ? std::max(density, paper) : density;
}

QIcon icon(const QString &name)
{
    QFile file(u":/icons/%1.svg"_s.arg(name));
    if (!file.open(QIODevice::ReadOnly))
        return {};
    return QIcon(new SvgIconEngine(name, file.readAll()));
}

} // namespace GuiLib
