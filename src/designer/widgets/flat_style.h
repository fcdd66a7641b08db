/*
 * Declares the style that applyLook gives to QApplication::setStyle, which takes ownership, when
 * the application already runs on Fusion. Qt calls the overrides whenever a widget is measured or
 * painted. The metrics, sizes and rectangles settle where the parts of a control lie and the
 * drawing methods fill these places, so a change on one side has to suit the other. What isn't
 * overridden here goes on to the base style.
 */
#pragma once

#include <QProxyStyle>

namespace GuiLib {

// Calm and flat: hairlines in place of bevels, one accent colour, room to breathe. Draws over Fusion, in the palette's colours.
class FlatStyle : public QProxyStyle
{
    Q_OBJECT

public:
    FlatStyle();

    int pixelMetric(PixelMetric metric, const QStyleOption *option, const QWidget *widget) const override;
    int styleHint(StyleHint hint, const QStyleOption *option, const QWidget *widget, QStyleHintReturn *data) const override;
    QSize sizeFromContents(ContentsType type, const QStyleOption *option, const QSize &size,
                           const QWidget *widget) const override;
    QRect subControlRect(ComplexControl control, const QStyleOptionComplex *option, SubControl part,
                         const QWidget *widget) const override;
    void drawPrimitive(PrimitiveElement element, const QStyleOption *option, QPainter *painter,
                       const QWidget *widget) const override;
    void drawControl(ControlElement element, const QStyleOption *option, QPainter *painter, const QWidget *widget) const override;
    void drawComplexControl(ComplexControl control, const QStyleOptionComplex *option, QPainter *painter,
                            const QWidget *widget) const override;
    QRect subElementRect(SubElement element, const QStyleOption *option, const QWidget *widget) const override;
    QIcon standardIcon(StandardPixmap which, const QStyleOption *option, const QWidget *widget) const override;
    // Hides the base class's overloads for a palette and an application when called on a
    // FlatStyle; through a QStyle pointer they still work.
    void polish(QWidget *widget) override;
};

} // namespace GuiLib
