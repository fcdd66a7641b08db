/*
 * Shows one element on the canvas: its picture, up to two lines of name below, and frames, badges
 * and a job counter around it. Setting an element refreshes place and connection count each time,
 * but picture, program icon and name only as far as the content has changed. Laying out the name
 * yields the rectangle that hit tests, bounds, shape and outline share. Painting goes from back to
 * front: ground, picture, name, marks, counter. Rectangles are relative to the picture's corner,
 * so scene points have the item's position subtracted first.
 */
#include "designer/canvas/element_item.h"

#include "designer/canvas/element_picture.h"
#include "designer/widgets/icons.h"
#include "designer/widgets/tones.h"
#include "env/xml_key.h"

#include <QFileInfo>
#include <QGuiApplication>
#include <QPainter>
#include <QTextLayout>

using namespace Qt::StringLiterals;
using GuiLib::Tone;
using GuiLib::tone;
using ZECore::XMLKey;

namespace Pictora {

namespace {

// How far the handle can be gripped, and how far badges and frames reach beyond the picture.
constexpr QMarginsF handleGrip(4, 5, 5, 5);
// Used for the shape, and a little wider on the left than the grip.
constexpr QMarginsF handleReach(6, 5, 5, 5);
// Must cover what is painted and gripped around the picture. On the right, 32 + 26 and the 1 added
// in boundingRect make 59, just where the handle's reach ends: 54 + 5.
constexpr QMarginsF marksReach(12, 12, 26, 6);

constexpr qreal frameWidth = 1.5;
constexpr QMarginsF frameGap(4.5, 4.5, 4.5, 4.5);
constexpr qreal frameRadius = 6;
constexpr QMarginsF outerFrameGap(7, 7, 7, 7);
constexpr qreal outerFrameRadius = 8;

constexpr qreal forbiddenOpacity = 0.35;
constexpr qreal searchHitOpacity = 0.3;
constexpr qreal restedFrameOpacity = 0.4;
constexpr qreal hoverOpacity = 0.55;

// The counter of jobs grows to the left from its top right corner.
constexpr QPointF counterCorner(8, -9);
constexpr qreal counterHeight = 16;
constexpr qreal counterPadding = 9;
constexpr qreal counterFontScale = 0.8;
constexpr QPointF playSign[] = {{-2.5, -4}, {4, 0}, {-2.5, 4}};

// A line that runs behind a name fades there.
constexpr qreal nameGroundOpacity = 0.85;

constexpr int nameWidth = 128;
// The picture's 32 and a margin of 5.
constexpr int nameTop = 37;
constexpr int margin = 5;
constexpr QRectF picture(0, 0, ElementItem::pictureSize, ElementItem::pictureSize);
// Lies over the lower right corner of the picture; the program's icon takes the lower left one.
constexpr QRectF badge(20, 19, 15, 15);
constexpr QRectF handle(40, 9, 14, 14);
constexpr QRectF program(-4, 19, 15, 15);

// Selected names are bold. Kept, since a new font costs more than painting with it.
const QFont &nameFont(bool strong)
{
    static QFont plain;
    static QFont bold;
    // Makes both fonts anew when the application's font has changed. The test of the weight
    // catches the first call, when bold is still a default font.
    if (const QFont now = QGuiApplication::font(); plain != now || bold.weight() != QFont::DemiBold) {
        plain = bold = now;
        bold.setWeight(QFont::DemiBold);
    }
    return strong ? bold : plain;
}

// Two lines at most; a longer name is cut.
QStringList linesOf(const QString &name, const QFont &font)
{
    QTextLayout layout(name, font);
    QTextOption option(Qt::AlignHCenter);
    option.setWrapMode(QTextOption::WrapAtWordBoundaryOrAnywhere);
    layout.setTextOption(option);
    layout.beginLayout();
    QStringList lines;
    for (QTextLine line = layout.createLine(); line.isValid(); line = layout.createLine()) {
        line.setLineWidth(nameWidth);
        // The second line takes the whole rest of the name, not just what fits, so that the
        // elision can show that something is missing.
        const bool isLast = lines.size() == 1;
        const QString rest = name.mid(line.textStart());
        lines << (isLast ? QFontMetricsF(font).elidedText(rest, Qt::ElideRight, nameWidth)
                         : rest.left(line.textLength()).trimmed());
        if (isLast)
            break;
    }
    layout.endLayout();
    return lines;
}

} // namespace

ElementItem::ElementItem(const ZECore::FlowObject &element)
{
    setZValue(ElementLayer);
    setElement(element);
}

void ElementItem::setElement(const ZECore::FlowObject &element)
{
    // Has to be read before setObject replaces it, since the comparisons below need the former
    // state.
    const ZECore::FlowObject before = object();
    const bool isKnown = m_picture && element.hasSameContent(before);
    const QString id = element.getId();
    const ZECore::FlowPtr flow = element.getFlow();
    // Taken over even when the element is unchanged, because connections come and go without
    // touching its own fields.
    setObject(element, flow ? flow->getIncomingConnections(id).size() + flow->getOutgoingConnections(id).size() : 0);
    setPos(element.getFieldAsInt(XMLKey::XPOS), element.getFieldAsInt(XMLKey::YPOS));
    if (isKnown)
        return;
    const bool hasProgram = element.is(ZECore::ElementType::Application) && element.getFieldAsBool(XMLKey::KNOWNAPP);
    const QString path = hasProgram ? element.getFieldAsString(XMLKey::PATH) : QString();
    // The theme is asked for the program's file name without its last suffix, so "/opt/Viewer.app"
    // looks for "Viewer". If nothing is found, the icon is null and paintMarks leaves it out.
    m_program = path.isEmpty() ? QIcon() : QIcon::fromTheme(QFileInfo(path).completeBaseName());
    if (!m_picture || element.getType() != before.getType())
        m_picture = ElementPicture::of(element.getType());
    // The wrapped lines depend on the name alone, so other changes do not lay it out again.
    if (m_nameLines.isEmpty() || element.getName() != before.getName())
        layOutName();
}

void ElementItem::setJobs(int jobs)
{
    if (jobs == m_jobs)
        return;
    m_jobs = jobs;
    update();
}

void ElementItem::layOutName()
{
    // The bounds contain the name's rectangle, and the scene has to hear of new bounds before they
    // change, or it keeps looking in the old place.
    prepareGeometryChange();
    // The bold text decides about the room, so that nothing moves when the element is selected.
    const QFont &strong = nameFont(true);
    const QFontMetricsF metrics(nameFont(false));
    const QFontMetricsF strongMetrics(strong);
    m_nameLines.clear();
    qreal width = 0;
    for (const QString &line : linesOf(object().getName(), strong)) {
        m_nameLines.append(
            {QStaticText(line), QStaticText(line), metrics.horizontalAdvance(line), strongMetrics.horizontalAdvance(line)});
        // Otherwise a name that looks like markup would be shown as rich text.
        m_nameLines.last().text.setTextFormat(Qt::PlainText);
        m_nameLines.last().strongText.setTextFormat(Qt::PlainText);
        width = std::max(width, m_nameLines.last().strongWidth);
    }
    // An empty name still gets the height of one line, so its place can be found and hit.
    const qreal height = strongMetrics.height() * std::max<qsizetype>(1, m_nameLines.size());
    // Centred below the picture's middle at 16. A name 60 wide runs from -14 to 46, and with the
    // margins from -19 to 51.
    m_nameRect = QRectF(pictureSize / 2. - width / 2, nameTop, width, height).adjusted(-margin, -1, margin, 1);
}

Outline ElementItem::outline() const
{
    // The two boxes overlap, the picture's reaching down to 37 and the name's beginning at 31. A
    // line that leaves one thus passes into the other without showing in between.
    return {picture.adjusted(-margin, -margin, margin, margin).translated(pos()),
            m_nameRect.adjusted(0, -margin, 0, 0).translated(pos())};
}

void ElementItem::showHandle(bool shown)
{
    if (m_hasHandle == shown)
        return;
    // The bounds have room for the handle whether it is shown or not, so a repaint is enough.
    m_hasHandle = shown;
    update();
}

bool ElementItem::hasHandleAt(const QPointF &scenePoint) const
{
    return m_hasHandle && handle.marginsAdded(handleGrip).contains(scenePoint - pos());
}

bool ElementItem::hasNameAt(const QPointF &scenePoint) const
{
    return m_nameRect.contains(scenePoint - pos());
}

QPointF ElementItem::namePlace() const
{
    // The middle of the name's upper edge, in scene coordinates.
    return pos() + QPointF(m_nameRect.center().x(), m_nameRect.top());
}

QRectF ElementItem::boundingRect() const
{
    return picture.marginsAdded(marksReach).united(m_nameRect).adjusted(-1, -1, 1, 1);
}

QPainterPath ElementItem::shape() const
{
    QPainterPath path;
    // The rectangles overlap, and the default odd-even rule would make holes where they do.
    path.setFillRule(Qt::WindingFill);
    path.addRect(picture.adjusted(-margin, -margin, margin, margin));
    path.addRect(m_nameRect);
    if (m_hasHandle)
        path.addRect(handle.marginsAdded(handleReach));
    return path;
}

void ElementItem::paint(QPainter *painter, const QStyleOptionGraphicsItem *, QWidget *)
{
    // Set before anything is painted, so a forbidden element fades as a whole, with its frame and
    // marks.
    painter->setOpacity(marks().testFlag(Forbidden) ? forbiddenOpacity : 1);
    paintGround(*painter);
    m_picture->paint(*painter, picture);
    // Ground and picture are what remains when details are left out.
    if (!showsDetails(*painter))
        return;
    if (!marks().testFlag(Naming))
        paintName(*painter);
    paintMarks(*painter);
    // A count of -1 stands for jobs that are not counted, which differs from 0.
    if (m_jobs >= 0 && marks().testFlag(Running))
        paintJobs(*painter);
}

void ElementItem::paintGround(QPainter &painter) const
{
    const auto box = [&](const QColor &edge, const QColor &ground) {
        painter.setPen(QPen(edge, frameWidth));
        painter.setBrush(ground);
        painter.drawRoundedRect(picture.marginsAdded(frameGap), frameRadius, frameRadius);
    };
    const auto clear = [](QColor colour, qreal opacity) {
        colour.setAlphaF(opacity);
        return colour;
    };
    // The first state that applies decides the box: a problem hides a search hit, and that hides
    // selection and hovering.
    if (marks().testFlag(Problem))
        box(tone(Tone::Problem), tone(Tone::ProblemGround));
    else if (marks().testFlag(SearchHit))
        box(tone(Tone::SearchHitEdge), clear(tone(Tone::SearchHit), searchHitOpacity));
    else if (marks() & (Selected | Target))
        box(clear(tone(Tone::SelectionEdge), marks().testFlag(Rested) ? restedFrameOpacity : 1), tone(Tone::Selection));
    else if (marks().testFlag(Hovered))
        box(Qt::transparent, clear(tone(Tone::Selection), hoverOpacity));
    // Here the box above shows something else, so selection gets a second frame farther out.
    if (marks().testFlag(Selected) && marks() & (Problem | SearchHit)) {
        painter.setPen(QPen(tone(Tone::SelectionEdge), frameWidth));
        painter.setBrush(Qt::NoBrush);
        painter.drawRoundedRect(picture.marginsAdded(outerFrameGap), outerFrameRadius, outerFrameRadius);
    }
}

void ElementItem::paintName(QPainter &painter) const
{
    const bool isStrong = marks().testFlag(Selected);
    painter.setFont(nameFont(isStrong));
    painter.setPen(tone(Tone::Ink));
    QColor ground = tone(marks().testFlag(OnGrey) && !GuiLib::OnPaper::isTrue() ? Tone::RunningCanvas : Tone::Canvas);
    ground.setAlphaF(nameGroundOpacity);
    // Takes off the 1 that layOutName added above and below: two lines of 15 make a rectangle of
    // 32, and 30 / 2 is 15 again.
    const qreal lineHeight = (m_nameRect.height() - 2) / double(std::max<qsizetype>(1, m_nameLines.size()));
    qreal top = nameTop;
    for (const NameLine &line : m_nameLines) {
        // Each line is centred by its own width in the font in use, so the ground behind it is no
        // wider than its text.
        const qreal width = isStrong ? line.strongWidth : line.width;
        painter.fillRect(QRectF((pictureSize - width) / 2, top, width, lineHeight), ground);
        painter.drawStaticText(QPointF((pictureSize - width) / 2, top), isStrong ? line.strongText : line.text);
        top += lineHeight;
    }
}

void ElementItem::paintMarks(QPainter &painter) const
{
    static const QIcon warning = GuiLib::icon(u"marks/warning"_s);
    static const QIcon problem = GuiLib::icon(u"marks/problem"_s);
    static const QIcon start = GuiLib::icon(u"marks/handle"_s);
    static const QIcon filledTray = GuiLib::icon(u"marks/jobs"_s);
    if (!m_program.isNull())
        m_program.paint(&painter, program.toRect());
    // There is one place for a badge. A problem comes before missing settings, and these before
    // the jobs in a folder for problem files.
    if (marks().testFlag(Problem))
        problem.paint(&painter, badge.toRect());
    else if (isIncomplete())
        warning.paint(&painter, badge.toRect());
    else if (m_jobs > 0 && object().is(ZECore::ElementType::ProblemFilesFolder))
        filledTray.paint(&painter, badge.toRect());
    if (m_hasHandle && !PlainLook::isOn())
        start.paint(&painter, handle.toRect());
}

void ElementItem::paintJobs(QPainter &painter) const
{
    // An empty element shows its 0 only while it is selected.
    if (m_jobs == 0 && !marks().testFlag(Selected))
        return;
    // A copy, since the kept font must not shrink with each call.
    QFont font = nameFont(true);
    font.setPointSizeF(font.pointSizeF() * counterFontScale);
    painter.setFont(font);
    const QString text = m_jobs < endless ? QString::number(m_jobs) : QString();
    // Never narrower than high, so a short number sits in a circle: a text 6 wide needs 15 and
    // gets 16. From 100 jobs on the text is empty, and the sign gets the circle too.
    const qreal width = std::max(counterHeight, QFontMetricsF(font).horizontalAdvance(text) + counterPadding);
    const QRectF pill(counterCorner.x() - width, counterCorner.y(), width, counterHeight);
    painter.setPen(Qt::NoPen);
    painter.setBrush(tone(Tone::SelectionEdge));
    painter.drawRoundedRect(pill, counterHeight / 2, counterHeight / 2);
    painter.setPen(tone(Tone::Canvas));
    if (m_jobs < endless) {
        painter.drawText(pill, Qt::AlignCenter, text);
    } else {
        painter.setBrush(tone(Tone::Canvas));
        // The corners of the sign are given around (0, 0) and moved to the middle of the pill.
        painter.drawPolygon(QPolygonF(QList<QPointF>(std::begin(playSign), std::end(playSign))).translated(pill.center()));
    }
}

} // namespace Pictora
