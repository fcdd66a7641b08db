/*
 * Paints Qt's widgets flat, as a proxy around Fusion that takes over whatever it does not handle.
 * Qt asks the style for metrics, hints and rectangles first, then calls the draw methods, which
 * pick a helper by element and hand it the style option. The helpers choose colours from the
 * option's state flags and palette, and many of them end in box(). Scroll bars are painted with
 * the same rectangles that subControlRect() reports to Qt. polish() switches on hovering, on which
 * the colours under the pointer depend, and ends stuck column resizing in headers.
 */
#include "designer/widgets/flat_style.h"

#include "designer/widgets/icons.h"
#include "designer/widgets/tones.h"

#include <QAbstractItemView>
#include <QAbstractSpinBox>
#include <QApplication>
#include <QComboBox>
#include <QDockWidget>
#include <QHeaderView>
#include <QMenu>
#include <QPainter>
#include <QPainterPath>
#include <QPushButton>
#include <QScrollBar>
#include <QStyleOption>
#include <QTabBar>
#include <QToolBar>
#include <QToolButton>

using namespace Qt::StringLiterals;

namespace GuiLib {

namespace {

// Lengths are in device-independent pixels.
constexpr qreal corner = 5;
// On a default button the ring lies this far inside the edge. Its radius is smaller by the same
// amount, 5 - 2 = 3, so that both curves run parallel.
constexpr int focusRingInset = 2;
constexpr qreal focusRingCorner = corner - focusRingInset;
constexpr int dividerInset = 6;

constexpr int scrollBarThickness = 12;
// Keeps the slider large enough to grab in very long content. A bar shorter than this limits it
// further.
constexpr int leastSliderLength = 28;
constexpr int splitterThickness = 5;
constexpr int dockTitleMargin = 6;
constexpr int dockTitleIndent = 2;
constexpr int dockButtonMargin = 3;
constexpr int smallIconSide = 16;
constexpr int indicatorSide = 17;
constexpr int toolBarGap = 2;
constexpr int toolBarSeparatorRoom = 11;
constexpr QSize tabPadding(22, 12);
constexpr int treeIndentation = 16;
constexpr int menuVerticalMargin = 4;
constexpr int headerMargin = 6;
constexpr int scrollAreaFrameWidth = 2;
constexpr int toolTipMargin = 6;
constexpr int cellTextMargin = 5;
constexpr int fieldTextMargin = 4;

constexpr int buttonPadding = 12;
constexpr QSize leastButtonSize(80, 28);
constexpr int leastControlHeight = 26;
constexpr int menuEntryPadding = 8;
constexpr int menuSeparatorHeight = 9;
constexpr QSize menuTitlePadding(6, 4);
constexpr int leastRowHeight = 24;
// A lower header cuts off descenders.
constexpr int leastHeaderHeight = 28;

// How much of the text's colour goes into a ground or a line, from 0 to 1.
constexpr qreal hoveredButtonInk = 0.05;
// Also for buttons that are switched on, which look the same as pressed ones.
constexpr qreal pressedButtonInk = 0.14;
constexpr qreal edgeInk = 0.12;

// An empty check box is nothing but its edge.
constexpr qreal markEdgeInk = 0.35;
// The inks for tools, tabs and sliders become the alpha of the text's colour, so what lies beneath
// shows through. Those for buttons, edges and menu lines are mixed into an opaque colour instead.
constexpr qreal hoveredToolInk = 0.08;
constexpr qreal checkedToolInk = 0.13;
constexpr qreal pressedToolInk = 0.18;
constexpr qreal hoveredTabInk = 0.06;
constexpr qreal menuEdgeInk = 0.1;
constexpr qreal menuSeparatorInk = 0.05;
constexpr qreal restingSliderInk = 0.2;
constexpr qreal hoveredSliderInk = 0.38;
constexpr qreal pressedSliderInk = 0.5;

// Goes from one colour to the other in a straight line for each channel: share 0 gives the first,
// 1 the second. From 255 to 0 with 0.14 it is 219.3, cut to 219. The share must stay within 0 and
// 1, or a channel could leave its range. Alpha is not carried over.
QColor mixed(const QColor &one, const QColor &other, qreal share)
{
    const auto part = [share](int from, int to) { return int(from + (to - from) * share); };
    return {part(one.red(), other.red()), part(one.green(), other.green()), part(one.blue(), other.blue())};
}

class Painting // leaves the painter as it was
{
public:
    explicit Painting(QPainter *painter) : m_painter(*painter)
    {
        // Saving comes before the hint is set, so that restoring takes back antialiasing as well
        // as the pens and brushes set later. The object needs a name: a temporary one would
        // restore at once.
        painter->save();
        painter->setRenderHint(QPainter::Antialiasing);
    }
    ~Painting() { m_painter.restore(); }

private:
    QPainter &m_painter;
};

bool has(const QStyleOption &option, QStyle::StateFlag flag)
{
    return option.state & flag;
}

// An invalid edge colour, passed as {}, means no edge, and the ground then fills the whole
// rectangle. A transparent ground leaves only the edge.
void box(QPainter &painter, const QRectF &rect, const QColor &ground, const QColor &edge, qreal radius = corner)
{
    constexpr qreal halfPen = 0.5;
    painter.setBrush(ground);
    painter.setPen(edge.isValid() ? QPen(edge, 1) : QPen(Qt::NoPen));
    // A pen of width 1 is centred on its path. Moving the path in by half of that makes the line
    // cover whole pixels and stay inside: a box from 0 to 80 has its edge centred on 0.5 and 79.5.
    painter.drawRoundedRect(edge.isValid() ? rect.adjusted(halfPen, halfPen, -halfPen, -halfPen) : rect, radius, radius);
}

QColor accent() // rows and menus have a paler one in their own palette
{
    return QGuiApplication::palette().color(QPalette::Highlight);
}

// What is drawn on accent() must use this, as the option's own text colour is meant for other
// grounds.
QColor accentInk()
{
    return QGuiApplication::palette().color(QPalette::HighlightedText);
}

// A button or field at rest, under the pointer, pressed, with the keyboard.
QColor groundOf(const QStyleOption &option)
{
    const QColor rest = option.palette.color(QPalette::Button);
    const QColor ink = option.palette.color(QPalette::ButtonText);
    // Being disabled comes first, so a button that is on but disabled does not look pressed.
    if (!has(option, QStyle::State_Enabled))
        return option.palette.color(QPalette::Window);
    // Pressed or switched on wins over the pointer, which is usually there as well.
    if (has(option, QStyle::State_Sunken) || has(option, QStyle::State_On))
        return mixed(rest, ink, pressedButtonInk);
    return has(option, QStyle::State_MouseOver) ? mixed(rest, ink, hoveredButtonInk) : rest;
}

// A refused value comes before the keyboard, so such a field keeps its warning edge while somebody
// types in it. The comparison is exact: the field's Base must have been set from the same tone.
QColor edgeOf(const QStyleOption &option, qreal ink = edgeInk)
{
    // A field with a refused value has a ground of its own, which is too pale to say so alone.
    if (option.palette.color(QPalette::Base) == tone(Tone::RefusedInput))
        return tone(Tone::Problem);
    // The first check needs no such care, but here a disabled widget that still reports the focus
    // keeps its plain edge.
    const bool hasKeyboard = has(option, QStyle::State_HasFocus) && has(option, QStyle::State_Enabled);
    return hasKeyboard ? accent() : mixed(tone(Tone::Line), option.palette.color(QPalette::Text), ink);
}

// Lists and long texts: as a field, around what scrolls.
void frame(QPainter *painter, const QStyleOption &option)
{
    // The edge takes the accent colour when the view has the keyboard, which is why focusRing()
    // can leave out item views.
    const Painting painting(painter);
    box(*painter, option.rect, option.palette.color(QPalette::Base), edgeOf(option));
}

// Where the keyboard is, once somebody works with it.
void focusRing(QPainter *painter, const QStyleOption &option, const QWidget *widget)
{
    // Qt sets this flag after the focus was moved with the keyboard, so a mere click shows no
    // ring.
    if (!has(option, QStyle::State_KeyboardFocusChange) || qobject_cast<const QAbstractItemView *>(widget))
        return;
    const Painting painting(painter);
    box(*painter, option.rect, Qt::transparent, accent(), focusRingCorner);
}

// Derives both variants from the accent: darker(115) divides its brightness by 1.15, lighter(108)
// multiplies it by 1.08. Pressed is checked first, because the pointer is usually on a pressed
// button.
QColor defaultButtonGround(const QStyleOption &option)
{
    constexpr int pressedPercent = 115;
    constexpr int hoveredPercent = 108;
    if (has(option, QStyle::State_Sunken))
        return accent().darker(pressedPercent);
    return has(option, QStyle::State_MouseOver) ? accent().lighter(hoveredPercent) : accent();
}

void button(QPainter *painter, const QStyleOptionButton &option)
{
    const Painting painting(painter);
    // A disabled default button does not count as one and gets the pale ground of other disabled
    // buttons. CE_PushButtonLabel uses the same condition for its text colour; if the two
    // differed, the label could become unreadable.
    const bool isDefault = option.features & QStyleOptionButton::DefaultButton && has(option, QStyle::State_Enabled);
    // A flat button shows nothing until the pointer is on it or it is pressed.
    if (option.features & QStyleOptionButton::Flat && !has(option, QStyle::State_MouseOver) && !has(option, QStyle::State_Sunken))
        return;
    if (isDefault)
        box(*painter, option.rect, defaultButtonGround(option), {});
    else
        box(*painter, option.rect, groundOf(option), edgeOf(option));
    // The ground is the accent itself, so an accent edge would not be seen. The ring therefore
    // lies inside and has the colour of the label.
    if (isDefault && has(option, QStyle::State_HasFocus) && has(option, QStyle::State_KeyboardFocusChange))
        box(*painter, option.rect.adjusted(focusRingInset, focusRingInset, -focusRingInset, -focusRingInset), Qt::transparent,
            accentInk(), focusRingCorner);
}

// Serves tool buttons, ticked menu entries and the titles in a menu bar. It lays a thin wash of
// the text's colour over whatever is there, so it fits each of these grounds.
void toolButton(QPainter *painter, const QStyleOption &option)
{
    const QColor ink = option.palette.color(QPalette::WindowText);
    qreal strength = 0;
    // The strongest state wins: pressed before checked, checked before hovered.
    if (has(option, QStyle::State_Sunken))
        strength = pressedToolInk;
    else if (has(option, QStyle::State_On))
        strength = checkedToolInk;
    else if (has(option, QStyle::State_MouseOver))
        strength = hoveredToolInk;
    // At rest, or when disabled, nothing is painted, not even for a checked button.
    if (strength == 0 || !has(option, QStyle::State_Enabled))
        return;
    const Painting painting(painter);
    QColor ground = ink;
    ground.setAlphaF(strength);
    // One pixel stays free on each side, so two washes that touch have a gap of two pixels between
    // them.
    box(*painter, QRectF(option.rect).adjusted(1, 1, -1, -1), ground, {});
}

// Draws check boxes and radio buttons. The box comes first, then a sign in accentInk(): a dot when
// round, a dash when half checked, otherwise a tick.
void mark(QPainter *painter, const QStyleOption &option, bool isRound)
{
    constexpr qreal boxCorner = 3.5;
    constexpr qreal strokeWidth = 1.8;
    constexpr qreal dotRadius = 1.6;
    // The points of the signs, as shares of the box's width and height.
    constexpr QLineF dash(0.28, 0.5, 0.72, 0.5);
    constexpr QPointF tickStart(0.25, 0.52);
    constexpr QPointF tickBend(0.43, 0.70);
    constexpr QPointF tickEnd(0.76, 0.31);
    const Painting painting(painter);
    const QRectF rect = QRectF(option.rect).adjusted(1, 1, -1, -1);
    const bool isOn = has(option, QStyle::State_On);
    const bool isHalf = has(option, QStyle::State_NoChange);
    const bool isEnabled = has(option, QStyle::State_Enabled);
    const QColor ground = isEnabled ? accent() : option.palette.color(QPalette::Disabled, QPalette::Text);
    // Half the width as the radius turns the square into a circle.
    const qreal radius = isRound ? rect.width() / 2 : boxCorner;
    // Half checked counts as marked and gets the filled ground. What remains here is the empty
    // box, whose edge is stronger while it is enabled.
    if (!isOn && !isHalf)
        return box(*painter, rect, option.palette.color(isEnabled ? QPalette::Base : QPalette::Window),
                   edgeOf(option, isEnabled ? markEdgeInk : edgeInk), radius);
    box(*painter, rect, ground, {}, radius);
    // box() has left the painter without a pen, so the one for the sign is set after it.
    painter->setPen(QPen(accentInk(), strokeWidth, Qt::SolidLine, Qt::RoundCap, Qt::RoundJoin));
    // Turns shares into positions. An indicator of 17 pixels leaves a box of 15, so the bend of
    // the tick at 0.43, 0.70 lies 6.45 to the right and 10.5 down from the box's corner.
    const auto at = [&](QPointF share) { return rect.topLeft() + QPointF(share.x() * rect.width(), share.y() * rect.height()); };
    if (isRound) {
        painter->setBrush(accentInk());
        // The pen is still on and adds half its width around the ellipse: 1.6 + 0.9 makes a dot
        // with a radius of 2.5.
        painter->drawEllipse(rect.center(), dotRadius, dotRadius);
    } else if (isHalf) {
        painter->drawLine(at(dash.p1()), at(dash.p2()));
    } else {
        painter->drawPolyline(QPolygonF({at(tickStart), at(tickBend), at(tickEnd)}));
    }
}

// Paints the named icon as a centred square that fits the option's rectangle, with a side of 12 at
// most: 16 by 28 gives 12, and 10 by 8 gives 8. Callers pass a copy of their option with a
// narrower rectangle when the arrow takes only a part of the control.
void arrow(QPainter *painter, const QStyleOption &option, const char *name)
{
    constexpr int largestSide = 12;
    const int size = std::min({option.rect.width(), option.rect.height(), largestSide});
    QRect place(0, 0, size, size);
    place.moveCenter(option.rect.center());
    icon(QLatin1String(name))
        .paint(painter, place, Qt::AlignCenter, has(option, QStyle::State_Enabled) ? QIcon::Normal : QIcon::Disabled);
}

// One of several pages: the current one is underlined.
void tab(QPainter *painter, const QStyleOptionTab &option)
{
    constexpr QMarginsF hoverMargins(2, 3, 2, 3);
    constexpr qreal lineInset = 8;
    constexpr qreal lineThickness = 2;
    const bool isCurrent = has(option, QStyle::State_Selected);
    // With the tabs below the pages, the line goes to the top of the tab, since that side faces
    // the page.
    const bool isBelow = option.shape == QTabBar::RoundedSouth || option.shape == QTabBar::TriangularSouth;
    const Painting painting(painter);
    // The current tab gets no wash under the pointer, as its line marks it already.
    if (!isCurrent && has(option, QStyle::State_MouseOver)) {
        QColor ground = option.palette.color(QPalette::WindowText);
        ground.setAlphaF(hoveredTabInk);
        box(*painter, QRectF(option.rect) - hoverMargins, ground, {});
    }
    if (!isCurrent)
        return;
    const QRectF rect = option.rect;
    painter->setPen(Qt::NoPen);
    painter->setBrush(option.palette.color(QPalette::Highlight));
    // The line is shorter than the tab by 8 on each side: a tab of 90 has a line of 74.
    painter->drawRoundedRect(
        QRectF(rect.left() + lineInset, isBelow ? rect.top() : rect.bottom() - 1, rect.width() - 2 * lineInset, lineThickness), 1,
        1);
}

// Paints without antialiasing, so that the lines of one pixel stay sharp.
void header(QPainter *painter, const QStyleOptionHeader &option)
{
    painter->fillRect(option.rect,
                      option.palette.color(has(option, QStyle::State_MouseOver) ? QPalette::AlternateBase : QPalette::Base));
    painter->setPen(tone(Tone::Line));
    const QRect rect = option.rect;
    // For a QRect, bottom and right are the last pixels inside, so both lines lie within the
    // section and the next one does not paint over them.
    painter->drawLine(rect.bottomLeft(), rect.bottomRight());
    // The divider stands at the right of a section, so the last or only one has none. Vertical
    // headers have only the lines between rows.
    if (option.orientation == Qt::Horizontal && option.position != QStyleOptionHeader::End &&
        option.position != QStyleOptionHeader::OnlyOneSection)
        painter->drawLine(rect.right(), rect.top() + dividerInset, rect.right(), rect.bottom() - dividerInset);
}

void menuGround(QPainter *painter, const QStyleOption &option)
{
    const Painting painting(painter);
    // A radius of 0 fills the corners, too, so no part of the rectangle is left unpainted.
    box(*painter, option.rect, option.palette.color(QPalette::Base),
        mixed(tone(Tone::Line), option.palette.color(QPalette::Text), menuEdgeInk), 0);
}

// The bar is thin until the pointer is on it.
void scrollBar(QPainter *painter, const QStyleOptionSlider &option, const QRect &slider)
{
    constexpr int activeInset = 2;
    constexpr int restingInset = 3;
    painter->fillRect(option.rect, option.palette.color(QPalette::Base));
    // With nothing to scroll, only the ground is painted and no slider.
    if (option.maximum <= option.minimum)
        return;
    const Painting painting(painter);
    const bool isActive = option.activeSubControls & QStyle::SC_ScrollBarSlider;
    QColor ink = option.palette.color(QPalette::WindowText);
    // Pressing matters only while the slider is the active part. Pressing the groove leaves the
    // slider in its resting colour.
    const qreal whenActive = has(option, QStyle::State_Sunken) ? pressedSliderInk : hoveredSliderInk;
    ink.setAlphaF(isActive ? whenActive : restingSliderInk);
    // Of the bar's 12 pixels the slider takes 12 - 4 = 8 under the pointer and 12 - 6 = 6 at rest.
    const int inset = isActive ? activeInset : restingInset;
    const QRectF bar = slider.adjusted(inset, inset, -inset, -inset);
    // Half of the shorter side as the radius makes the ends round, whichever way the bar runs.
    box(*painter, bar, ink, {}, std::min(bar.width(), bar.height()) / 2);
}

// Draws the groove and the done part in one go, so the control's groove element paints nothing of
// its own.
void progress(QPainter *painter, const QStyleOptionProgressBar &option)
{
    constexpr qreal thickness = 6;
    constexpr qreal busyShare = 0.35;
    const Painting painting(painter);
    QRectF groove = option.rect;
    // A widget lower than the usual thickness limits the groove, and the radius follows from the
    // height that results.
    groove.setHeight(std::min(thickness, groove.height()));
    groove.moveCenter(QRectF(option.rect).center());
    box(*painter, groove, tone(Tone::Line), {}, groove.height() / 2);
    // An empty range means that the end is unknown. This also keeps the division below from
    // dividing by zero.
    const bool isBusy = option.maximum <= option.minimum;
    // From 0 to 200, a progress of 50 gives 0.25, which is 30 pixels of a groove of 120.
    const qreal share = isBusy ? busyShare : qreal(option.progress - option.minimum) / (option.maximum - option.minimum);
    QRectF done = groove;
    // The done part is at least as long as it is high, so its round ends keep their shape at the
    // very start. This also covers a progress below the minimum, where the share is negative.
    done.setWidth(std::max(groove.height(), groove.width() * share));
    // While busy, a still block of 35 percent stands in the middle of the groove.
    if (isBusy)
        done.moveLeft(groove.left() + (groove.width() - done.width()) / 2);
    box(*painter, done, option.palette.color(QPalette::Highlight), {}, groove.height() / 2);
}

} // namespace

// Naming the base keeps the look the same on each desktop. Without a name, QProxyStyle would take
// the platform's own style.
FlatStyle::FlatStyle() : QProxyStyle(u"fusion"_s) {}

int FlatStyle::pixelMetric(PixelMetric metric, const QStyleOption *option, const QWidget *widget) const
{
    // Fusion asks for its metrics through the proxy, so these values also shape what it lays out
    // and draws by itself.
    switch (metric) {
    case PM_ScrollBarExtent:
        return scrollBarThickness;
    case PM_DockWidgetSeparatorExtent:
    case PM_SplitterWidth:
        return splitterThickness;
    case PM_DockWidgetTitleMargin:
        return dockTitleMargin;
    case PM_DockWidgetTitleBarButtonMargin:
        return dockButtonMargin;
    case PM_ToolBarIconSize:
    case PM_SmallIconSize:
    case PM_ButtonIconSize:
    case PM_ListViewIconSize:
        return smallIconSide;
    case PM_ToolBarItemSpacing:
    case PM_ToolBarItemMargin:
    case PM_ToolBarFrameWidth:
        return toolBarGap;
    case PM_ToolBarSeparatorExtent:
        return toolBarSeparatorRoom;
    case PM_TabBarTabHSpace:
        return tabPadding.width();
    case PM_TabBarTabVSpace:
        return tabPadding.height();
    // Tabs neither overlap each other nor the page, as they have no frames that would have to
    // merge.
    case PM_TabBarBaseOverlap:
    case PM_TabBarTabOverlap:
        return 0;
    case PM_TreeViewIndentation:
        return treeIndentation;
    case PM_MenuPanelWidth:
        // Room for the edge of one pixel that menuGround() draws.
        return 1;
    case PM_MenuVMargin:
        return menuVerticalMargin;
    case PM_HeaderMargin:
        return headerMargin;
    case PM_DefaultFrameWidth: // the round corners stay free
        return qobject_cast<const QAbstractScrollArea *>(widget) ? scrollAreaFrameWidth
                                                                 : QProxyStyle::pixelMetric(metric, option, widget);
    case PM_ToolTipLabelFrameWidth:
        return toolTipMargin;
    case PM_FocusFrameHMargin: // texts stand below the titles of their columns
        return qobject_cast<const QAbstractItemView *>(widget) ? cellTextMargin
                                                               : QProxyStyle::pixelMetric(metric, option, widget);
    case PM_IndicatorWidth:
    case PM_IndicatorHeight:
    case PM_ExclusiveIndicatorWidth:
    case PM_ExclusiveIndicatorHeight:
        return indicatorSide;
    // The label stays in place when a button is pressed; only the ground changes.
    case PM_ButtonShiftHorizontal:
    case PM_ButtonShiftVertical:
        return 0;
    default:
        return QProxyStyle::pixelMetric(metric, option, widget);
    }
}

int FlatStyle::styleHint(StyleHint hint, const QStyleOption *option, const QWidget *widget, QStyleHintReturn *data) const
{
    switch (hint) {
    case SH_EtchDisabledText:
    case SH_DitherDisabledText:
    case SH_DialogButtonBox_ButtonsHaveIcons:
    // Scrolling past a combo box must not change its value.
    case SH_ComboBox_AllowWheelScrolling:
    // A click selects, also on desktops where one click opens files. Otherwise several rows could not be selected.
    case SH_ItemView_ActivateItemOnSingleClick:
        return 0;
    // The selection covers the icon of an item, not just its text, and a click in the groove of a
    // scroll bar jumps to that place instead of turning a page.
    case SH_ItemView_ShowDecorationSelected:
    case SH_ScrollBar_LeftClickAbsolutePosition:
        return 1;
    case SH_TabBar_Alignment:
        return Qt::AlignLeft;
    default:
        return QProxyStyle::styleHint(hint, option, widget, data);
    }
}

// Takes Fusion's size and raises it to the least size of each kind, so larger fonts and contents
// can still make a control grow.
QSize FlatStyle::sizeFromContents(ContentsType type, const QStyleOption *option, const QSize &size, const QWidget *widget) const
{
    const QSize usual = QProxyStyle::sizeFromContents(type, option, size, widget);
    switch (type) {
    case CT_PushButton:
        // The padding is added before the minimum applies: a usual size of 60 by 24 becomes 72 by
        // 24 and then 80 by 28, while 90 by 30 becomes 102 by 30.
        return (usual + QSize(buttonPadding, 0)).expandedTo(leastButtonSize);
    case CT_LineEdit:
    case CT_ComboBox:
    case CT_SpinBox:
        return {usual.width(), std::max(usual.height(), leastControlHeight)};
    case CT_ToolButton:
        return usual.expandedTo({leastControlHeight, leastControlHeight});
    case CT_MenuItem: {
        const auto *item = qstyleoption_cast<const QStyleOptionMenuItem *>(option);
        const bool isLine = item && item->menuItemType == QStyleOptionMenuItem::Separator;
        // A separator has a fixed height, whatever Fusion says. An option of another type counts
        // as an ordinary entry.
        return isLine ? QSize(usual.width(), menuSeparatorHeight)
                      : QSize(usual.width() + menuEntryPadding, std::max(usual.height(), leastControlHeight));
    }
    case CT_MenuBarItem:
        return usual + menuTitlePadding;
    case CT_ItemViewItem:
        return {usual.width(), std::max(usual.height(), leastRowHeight)};
    case CT_HeaderSection:
        return {usual.width(), std::max(usual.height(), leastHeaderHeight)};
    default:
        return usual;
    }
}

// Lays out the scroll bar without buttons at its ends, so the slider can use the whole length. Qt
// uses the same rectangles to find out what the pointer hits, so painting and clicking agree.
QRect FlatStyle::subControlRect(ComplexControl control, const QStyleOptionComplex *option, SubControl part,
                                const QWidget *widget) const
{
    if (control != CC_ScrollBar)
        return QProxyStyle::subControlRect(control, option, part, widget);
    // A scroll bar must come with a QStyleOptionSlider, since the result of the cast is used
    // unchecked.
    const auto &bar = *qstyleoption_cast<const QStyleOptionSlider *>(option);
    const bool isAcross = bar.orientation == Qt::Horizontal;
    const int room = isAcross ? bar.rect.width() : bar.rect.height();
    // Computed in 64 bits, as the difference of two int limits may not fit into an int. The same
    // holds for the product below.
    const qint64 range = qint64(bar.maximum) - bar.minimum;
    // The slider takes the share of the bar that one page has of the whole content. With a room of
    // 200, a range of 300 and a page of 100, it is 50 long. A range of 900 would give 20, which is
    // raised to 28. An empty range fills the bar.
    const int length = range <= 0 ? room
                                  : std::clamp(int(qint64(bar.pageStep) * room / (range + bar.pageStep)),
                                               std::min(leastSliderLength, room), room);
    // The slider travels only over what its own length leaves: with 200 - 28 = 172, the middle of
    // the range puts it at 86.
    const int place = sliderPositionFromValue(bar.minimum, bar.maximum, bar.sliderPosition, room - length, bar.upsideDown);
    // Builds a part from its start and length along the bar. visualRect() mirrors it for languages
    // written from right to left.
    const auto piece = [&](int from, int size) {
        return visualRect(bar.direction, bar.rect,
                          isAcross ? QRect(from, 0, size, bar.rect.height()) : QRect(0, from, bar.rect.width(), size));
    };
    // The parts before and after the slider meet it without a gap: 86 + 28 + 86 = 200.
    switch (part) {
    case SC_ScrollBarGroove:
        return bar.rect;
    case SC_ScrollBarSlider:
        return piece(place, length);
    case SC_ScrollBarSubPage:
        return piece(0, place);
    case SC_ScrollBarAddPage:
        return piece(place + length, room - place - length);
    default:
        return {}; // no buttons at the ends
    }
}

void FlatStyle::drawPrimitive(PrimitiveElement element, const QStyleOption *option, QPainter *painter,
                              const QWidget *widget) const
{
    switch (element) {
    case PE_PanelButtonCommand:
        // This element also arrives with an option that is not a button's, so the cast decides
        // which helper may read it.
        if (const auto *ofButton = qstyleoption_cast<const QStyleOptionButton *>(option))
            return button(painter, *ofButton);
        return toolButton(painter, *option); // behind the icon of a ticked menu entry
    case PE_PanelButtonTool:
        return toolButton(painter, *option);
    case PE_PanelLineEdit:
        // A field without a frame, such as the one inside a combo or spin box, only fills its
        // ground, because the control around it draws the edge.
        if (const auto *frame = qstyleoption_cast<const QStyleOptionFrame *>(option); !frame || frame->lineWidth <= 0)
            return painter->fillRect(option->rect, option->palette.brush(QPalette::Base));
        [[fallthrough]];
    case PE_FrameLineEdit: {
        const Painting painting(painter);
        const QColor ground = option->palette.color(has(*option, State_Enabled) ? QPalette::Base : QPalette::Window);
        // The frame element alone must not cover the text, so it gets a transparent ground, while
        // the panel paints both.
        return box(*painter, option->rect, element == PE_PanelLineEdit ? ground : QColor(Qt::transparent), edgeOf(*option));
    }
    case PE_IndicatorCheckBox:
    case PE_IndicatorItemViewItemCheck:
        return mark(painter, *option, false);
    case PE_IndicatorRadioButton:
        return mark(painter, *option, true);
    case PE_IndicatorBranch:
        // Only branches that can open get an arrow. Items without children get nothing, not even
        // Fusion's connecting lines.
        if (has(*option, State_Children))
            arrow(painter, *option, has(*option, State_Open) ? "chevron-down" : "chevron-right");
        return;
    case PE_IndicatorArrowDown:
    case PE_IndicatorSpinDown:
        return arrow(painter, *option, "chevron-down");
    case PE_IndicatorArrowUp:
    case PE_IndicatorSpinUp:
        return arrow(painter, *option, "chevron-up");
    case PE_IndicatorArrowRight:
        return arrow(painter, *option, "chevron-right");
    case PE_IndicatorArrowLeft:
        return arrow(painter, *option, "chevron-left");
    case PE_IndicatorHeaderArrow: {
        const auto *section = qstyleoption_cast<const QStyleOptionHeader *>(option);
        // QHeaderView reports ascending order as SortDown, so the arrow points up for ascending
        // order and down for descending.
        return arrow(painter, *option,
                     section && section->sortIndicator == QStyleOptionHeader::SortUp ? "chevron-down" : "chevron-up");
    }
    case PE_Frame:
        // Frames around other widgets are left out.
        if (qobject_cast<const QAbstractScrollArea *>(widget))
            frame(painter, *option);
        return;
    case PE_PanelScrollAreaCorner:
        return painter->fillRect(option->rect, option->palette.color(QPalette::Base));
    case PE_FrameFocusRect:
        return focusRing(painter, *option, widget);
    case PE_PanelItemViewRow:
    case PE_PanelItemViewItem: {
        // The option is const, so its state is changed in a copy. Without State_Active, Fusion
        // takes the inactive colours of the palette. An editor open inside the list still counts
        // as the list's focus. When no widget has the focus, the selection is dimmed as well.
        QStyleOptionViewItem item(*qstyleoption_cast<const QStyleOptionViewItem *>(option));
        const QWidget *keyboard = QApplication::focusWidget();
        // Only the list with the focus shows a bright selection.
        if (widget && keyboard != widget && !widget->isAncestorOf(keyboard))
            item.state &= ~State_Active;
        return QProxyStyle::drawPrimitive(element, &item, painter, widget);
    }
    case PE_PanelMenu:
    case PE_FrameMenu:
        return menuGround(painter, *option);
    case PE_PanelTipLabel: {
        const Painting painting(painter);
        return box(*painter, option->rect, option->palette.color(QPalette::ToolTipBase), {}, 0);
    }
    case PE_IndicatorToolBarSeparator: {
        painter->setPen(tone(Tone::Line));
        const QPoint middle = option->rect.center();
        // The flag describes the tool bar: a horizontal one needs an upright line between its
        // buttons.
        if (has(*option, State_Horizontal))
            painter->drawLine(middle.x(), option->rect.top() + dividerInset, middle.x(), option->rect.bottom() - dividerInset);
        else
            painter->drawLine(option->rect.left() + dividerInset, middle.y(), option->rect.right() - dividerInset, middle.y());
        return;
    }
    // These are listed so that they stay empty. The default branch would bring back Fusion's
    // drawing.
    case PE_FrameStatusBarItem:
    case PE_FrameTabBarBase:
    case PE_IndicatorToolBarHandle:
    case PE_PanelStatusBar:
    case PE_IndicatorDockWidgetResizeHandle:
        return;
    case PE_FrameDockWidget: // around a pane that floats
        painter->setPen(tone(Tone::Connection));
        painter->setBrush(Qt::NoBrush);
        // drawRect() puts its right and bottom lines one pixel beyond the size, so the rectangle
        // shrinks by one to keep them visible.
        return painter->drawRect(option->rect.adjusted(0, 0, -1, -1));
    case PE_FrameTabWidget:
        painter->setPen(tone(Tone::Line));
        return painter->drawLine(option->rect.topLeft(), option->rect.topRight());
    default:
        QProxyStyle::drawPrimitive(element, option, painter, widget);
    }
}

// Options are copied where a label needs another colour, text or place, and Fusion then draws the
// copy. The casts are used unchecked in several branches, so those elements must come with the
// option type that Qt defines for them.
void FlatStyle::drawControl(ControlElement element, const QStyleOption *option, QPainter *painter, const QWidget *widget) const
{
    switch (element) {
    case CE_TabBarTabShape:
        return tab(painter, *qstyleoption_cast<const QStyleOptionTab *>(option));
    case CE_HeaderSection:
        return header(painter, *qstyleoption_cast<const QStyleOptionHeader *>(option));
    case CE_HeaderEmptyArea:
        return painter->fillRect(option->rect, option->palette.color(QPalette::Base));
    case CE_ToolBar:
    case CE_MenuBarEmptyArea:
        return painter->fillRect(option->rect, option->palette.color(QPalette::Window));
    case CE_Splitter:
        return;
    // The groove is drawn together with the contents, and no percentage is shown.
    case CE_ProgressBarGroove:
    case CE_ProgressBarLabel:
        return;
    case CE_ProgressBarContents:
        return progress(painter, *qstyleoption_cast<const QStyleOptionProgressBar *>(option));
    case CE_PushButtonLabel: {
        QStyleOptionButton label(*qstyleoption_cast<const QStyleOptionButton *>(option));
        // Matches the accent ground that button() gives an enabled default button.
        if (label.features & QStyleOptionButton::DefaultButton && has(label, State_Enabled))
            label.palette.setColor(QPalette::ButtonText, accentInk());
        return QProxyStyle::drawControl(element, &label, painter, widget);
    }
    case CE_HeaderLabel: {
        QStyleOptionHeader label(*qstyleoption_cast<const QStyleOptionHeader *>(option));
        // Shortened to the width of the label, so that a long title ends in an ellipsis.
        label.text = label.fontMetrics.elidedText(label.text, Qt::ElideRight, label.rect.width());
        return QProxyStyle::drawControl(element, &label, painter, widget);
    }
    case CE_ToolButtonLabel: {
        QStyleOptionToolButton label(*qstyleoption_cast<const QStyleOptionToolButton *>(option));
        if (label.toolButtonStyle == Qt::ToolButtonTextBesideIcon) { // or all the room is on the right
            const int text = label.fontMetrics.size(Qt::TextShowMnemonic, label.text).width();
            // What icon, gap and text leave free is split: the label moves right by half of it,
            // and the other half stays behind the text. With 30 pixels left, it moves by 15.
            const int room = label.rect.width() - label.iconSize.width() - space() - text;
            label.rect.adjust(room / 2, 0, 0, 0);
        }
        return QProxyStyle::drawControl(element, &label, painter, widget);
    }
    case CE_MenuItem: {
        const auto *item = qstyleoption_cast<const QStyleOptionMenuItem *>(option);
        // Only separators are drawn here. Entries, and options of another type, go to Fusion.
        if (!item || item->menuItemType != QStyleOptionMenuItem::Separator)
            return QProxyStyle::drawControl(element, option, painter, widget);
        // In a separator of 9 pixels, the centre is the fifth row, with four rows above and four
        // below.
        const int y = item->rect.center().y();
        painter->setPen(mixed(tone(Tone::Line), item->palette.color(QPalette::Text), menuSeparatorInk));
        return painter->drawLine(item->rect.left() + space(2), y, item->rect.right() - space(2), y);
    }
    case CE_MenuBarItem: {
        QStyleOptionMenuItem item(*qstyleoption_cast<const QStyleOptionMenuItem *>(option));
        painter->fillRect(item.rect, item.palette.color(QPalette::Window));
        if (has(item, State_Selected)) {
            // A menu bar marks the current title as selected, which toolButton() does not know, so
            // it is passed on as hovered. If the title is pressed as well, the stronger wash wins.
            QStyleOption ground(item);
            ground.state |= State_MouseOver;
            toolButton(painter, ground);
        }
        // TextShowMnemonic turns the ampersand in the title into an underlined letter.
        return drawItemText(painter, item.rect, Qt::AlignCenter | Qt::TextShowMnemonic, item.palette, has(item, State_Enabled),
                            item.text, QPalette::WindowText);
    }
    case CE_DockWidgetTitle: {
        const auto &dock = *qstyleoption_cast<const QStyleOptionDockWidget *>(option);
        const QRect text = subElementRect(SE_DockWidgetTitleBarText, option, widget).adjusted(dockTitleIndent, 0, 0, 0);
        QFont font = painter->font();
        font.setWeight(QFont::DemiBold);
        // The font is set before the title is measured, since bold text is wider and would
        // otherwise be cut off too late.
        painter->setFont(font);
        const QString title = painter->fontMetrics().elidedText(dock.title, Qt::ElideRight, text.width());
        return drawItemText(painter, text, Qt::AlignLeft | Qt::AlignVCenter | Qt::TextHideMnemonic, dock.palette, true, title,
                            QPalette::WindowText);
    }
    default:
        QProxyStyle::drawControl(element, option, painter, widget);
    }
}

void FlatStyle::drawComplexControl(ComplexControl control, const QStyleOptionComplex *option, QPainter *painter,
                                   const QWidget *widget) const
{
    // The slider's place comes from this class's own subControlRect(), so it is painted where it
    // can be grabbed.
    if (const auto *bar = qstyleoption_cast<const QStyleOptionSlider *>(option); bar && control == CC_ScrollBar)
        return scrollBar(painter, *bar, subControlRect(control, option, SC_ScrollBarSlider, widget));
    if (const auto *combo = qstyleoption_cast<const QStyleOptionComboBox *>(option); combo && control == CC_ComboBox) {
        {
            // The inner block ends before the arrow is drawn, so the painter is restored by then.
            const Painting painting(painter);
            // An editable combo box looks like a field, any other like a button that reacts to the
            // pointer.
            box(*painter, combo->rect, combo->editable ? combo->palette.color(QPalette::Base) : groundOf(*combo), edgeOf(*combo));
        }
        // Copies only the plain part of the option, which holds the state and palette that arrow()
        // reads, and then narrows the rectangle to the arrow's.
        QStyleOption down(*combo);
        down.rect = subControlRect(control, option, SC_ComboBoxArrow, widget);
        return arrow(painter, down, "chevron-down");
    }
    if (const auto *spin = qstyleoption_cast<const QStyleOptionSpinBox *>(option); spin && control == CC_SpinBox) {
        // A spin box without a frame, such as one inside a table cell, gets its arrows but neither
        // ground nor edge.
        if (spin->frame) {
            const Painting painting(painter);
            box(*painter, spin->rect, spin->palette.color(QPalette::Base), edgeOf(*spin));
        }
        for (const auto &[part, name] : {std::pair(SC_SpinBoxUp, "chevron-up"), std::pair(SC_SpinBoxDown, "chevron-down")}) {
            // A spin box that is set to show no buttons leaves these parts out.
            if (!(spin->subControls & part))
                continue;
            QStyleOption one(*spin);
            one.rect = subControlRect(control, option, part, widget);
            arrow(painter, one, name);
        }
        return;
    }
    // Other controls, and options that do not fit theirs, are left to Fusion.
    QProxyStyle::drawComplexControl(control, option, painter, widget);
}

// Corrects two of Fusion's rectangles. Text in a field keeps clear of the round corners, and text
// in a cell starts further left when it follows a picture.
QRect FlatStyle::subElementRect(SubElement element, const QStyleOption *option, const QWidget *widget) const
{
    const QRect usual = QProxyStyle::subElementRect(element, option, widget);
    if (element == SE_LineEditContents)
        return usual.adjusted(fieldTextMargin, 0, -fieldTextMargin, 0);
    const auto *item = element == SE_ItemViewItemText ? qstyleoption_cast<const QStyleOptionViewItem *>(option) : nullptr;
    // The margin that pixelMetric() sets for views is meant to align bare text with the column
    // title. After an icon or check box it would only widen the gap, so the same amount is taken
    // back.
    const bool followsPicture =
        item && item->features & (QStyleOptionViewItem::HasDecoration | QStyleOptionViewItem::HasCheckIndicator);
    return followsPicture ? usual.adjusted(-cellTextMargin, 0, 0, 0) : usual;
}

QIcon FlatStyle::standardIcon(StandardPixmap which, const QStyleOption *option, const QWidget *widget) const
{
    // Built at the first call and then shared by all later ones.
    static const QMap<StandardPixmap, const char *> names{{SP_TitleBarCloseButton, "close"},
                                                          {SP_DockWidgetCloseButton, "close"},
                                                          {SP_TitleBarNormalButton, "float"},
                                                          {SP_LineEditClearButton, "close"},
                                                          {SP_ToolBarHorizontalExtensionButton, "chevron-right"},
                                                          {SP_ToolBarVerticalExtensionButton, "chevron-down"},
                                                          {SP_FileDialogBack, "chevron-left"},
                                                          {SP_ArrowBack, "chevron-left"},
                                                          {SP_ArrowForward, "chevron-right"},
                                                          {SP_FileDialogToParent, "chevron-up"},
                                                          {SP_FileDialogNewFolder, "folder-new"},
                                                          {SP_FileDialogListView, "tiles"},
                                                          {SP_FileDialogDetailedView, "columns"},
                                                          {SP_DirIcon, "folder"},
                                                          {SP_DirClosedIcon, "folder"},
                                                          {SP_DirHomeIcon, "folder"},
                                                          {SP_FileIcon, "file"},
                                                          {SP_ComputerIcon, "application"},
                                                          {SP_DriveHDIcon, "application"},
                                                          {SP_MessageBoxInformation, "messages/information"},
                                                          {SP_MessageBoxQuestion, "messages/question"},
                                                          {SP_MessageBoxWarning, "messages/warning"},
                                                          {SP_MessageBoxCritical, "messages/critical"}};
    // A name that is not in the table, or an icon that turns out empty, falls back to Fusion's.
    const QIcon own = names.contains(which) ? icon(QLatin1String(names[which])) : QIcon();
    return own.isNull() ? QProxyStyle::standardIcon(which, option, widget) : own;
}

// When a menu or dialog has got the release of the mouse, the header still resizes a column. Qt would then move the pointer with
// what is scrolled, which moves the scroll bar, and so on for ever.
static void endResizingWithScroll(QHeaderView *header, const QAbstractScrollArea *scrolled)
{
    // Both bars are watched, as either can be moved while the header still believes that a column
    // is being dragged.
    for (const QScrollBar *bar : {scrolled->horizontalScrollBar(), scrolled->verticalScrollBar()}) {
        const auto release = [header, bar](int action) {
            // The wheel moves a slider that nobody has pressed. It may turn while a column is dragged.
            if (action == QScrollBar::SliderMove && !bar->isSliderDown())
                return;
            // A move without a held button tells QHeaderView that the button is up, so it leaves
            // its resizing state. The positions do not matter for that.
            QMouseEvent moved(QEvent::MouseMove, {}, {}, Qt::NoButton, Qt::NoButton, {});
            // Sent at once rather than posted: the signal comes before the bar takes its new
            // value, so the resizing ends before the content scrolls.
            QCoreApplication::sendEvent(header->viewport(), &moved);
        };
        // With the header as the context, the connection ends when the header is destroyed, and
        // the pointer in the lambda is not used after that.
        QObject::connect(bar, &QScrollBar::actionTriggered, header, release);
    }
}

void FlatStyle::polish(QWidget *widget)
{
    QProxyStyle::polish(widget);
    // Only headers that sit directly in a scroll area, as those of tables and trees do, have bars
    // to watch.
    if (auto *header = qobject_cast<QHeaderView *>(widget))
        if (const auto *scrolled = qobject_cast<QAbstractScrollArea *>(widget->parentWidget()))
            endResizingWithScroll(header, scrolled);
    // WA_Hover makes Qt repaint a widget when the pointer enters or leaves it. Without it, the
    // hover colours would appear or vanish only with the next repaint for another reason.
    if (qobject_cast<QPushButton *>(widget) || qobject_cast<QComboBox *>(widget) || qobject_cast<QToolButton *>(widget) ||
        qobject_cast<QTabBar *>(widget) || qobject_cast<QHeaderView *>(widget) || qobject_cast<QAbstractSpinBox *>(widget))
        widget->setAttribute(Qt::WA_Hover);
}

} // namespace GuiLib
