/*
 * Turns the outlines of two elements and a cornering factor into the line between them, in scene
 * coordinates. The constructor derives a corner from the factor, runs a segment to it from each
 * centre, cuts both segments at the outlines and then rounds the corner or leaves a slight kink.
 * Its order counts: the carrier is picked before the segments give up length to the curve, and the
 * arrow is built before the carrier is turned for reading. The function at the end goes the other
 * way, from a dragged corner to a factor.
 */
#include "designer/canvas/connection_path.h"

#include <cmath>

namespace Pictora {

namespace {

// Below this the two segments meet in a plain kink, and the carrier spans both of them instead of
// the longer one.
constexpr int leastBentFactor = 12;

constexpr qreal roundness = 15;
constexpr qreal arrowLength = 7;
constexpr qreal arrowWidth = 9;
constexpr qreal farthestPin = 45;

// The part of the line inside the box, as fractions of its length. The first is greater than the second when there is none.
std::pair<qreal, qreal> within(const QLineF &line, const QRectF &box)
{
    // Each axis narrows the range in turn. A line from (0, 0) to (100, 0) and a box from x = -5 to
    // 37 around it give 0 and 0.37.
    qreal begin = 0;
    qreal end = 1;
    const auto cut = [&](qreal start, qreal step, qreal low, qreal high) {
        // A line parallel to the edges never crosses them, and its step cannot be divided by. If
        // it runs outside, 2 makes the range empty, since the end is at most 1.
        if (qFuzzyIsNull(step)) {
            if (start < low || start > high)
                begin = 2;
            return;
        }
        const qreal one = (low - start) / step;
        const qreal other = (high - start) / step;
        begin = std::max(begin, std::min(one, other));
        end = std::min(end, std::max(one, other));
    };
    cut(line.x1(), line.dx(), box.left(), box.right());
    cut(line.y1(), line.dy(), box.top(), box.bottom());
    return {begin, end};
}

// Where a line that begins in the outline leaves it for good.
qreal exitFrom(const QLineF &line, const Outline &outline)
{
    // A box counts only if it begins at or before the exit found so far, so a gap is not jumped.
    // The second pass is for a line that leaves the second box into the first.
    qreal exit = 0;
    for (int pass = 0; pass < 2; ++pass)
        for (const QRectF &box : outline)
            if (const auto [begin, end] = within(line, box); begin <= exit && end > exit)
                exit = end;
    return exit;
}

bool covers(const Outline &outline, const QPointF &point)
{
    return outline[0].contains(point) || outline[1].contains(point);
}

QLineF reversed(const QLineF &line)
{
    return {line.p2(), line.p1()};
}

QLineF cutStart(const QLineF &line, qreal fraction)
{
    return {line.pointAt(std::min(1.0, fraction)), line.p2()};
}

// The straight way from one element to the other; null when they touch.
QLineF between(const Outline &source, const Outline &destination, const QPointF &from, const QPointF &to)
{
    const qreal begin = exitFrom({from, to}, source);
    // Measured from the other end, hence the subtraction. Where the outlines overlap along the
    // line, begin is not below end.
    const qreal end = 1 - exitFrom({to, from}, destination);
    return begin < end ? QLineF(QLineF(from, to).pointAt(begin), QLineF(from, to).pointAt(end)) : QLineF();
}

QPointF cornerFor(const QPointF &from, const QPointF &to, int factor)
{
    const QPointF middle = (from + to) / 2;
    // From (0, 0) to (200, 100) with factor 45, the middle is (100, 50) and the square corner
    // (200, 0), so the corner lies halfway at (150, 25).
    const QPointF square = factor > 0 ? QPointF(to.x(), from.y()) : QPointF(from.x(), to.y());
    return middle + (square - middle) * std::min(1.0, std::abs(factor) / qreal(ConnectionPath::squareFactor));
}

bool isNearlyStraight(int factor)
{
    return std::abs(factor) < leastBentFactor;
}

QPointF halfway(const QLineF &first, const QLineF &second)
{
    // Half the way along both segments together. The null test avoids dividing by zero when there
    // is no line at all.
    const qreal half = (first.length() + second.length()) / 2;
    if (half > first.length())
        return second.pointAt((half - first.length()) / second.length());
    return first.pointAt(first.isNull() ? 0 : half / first.length());
}

QPolygonF arrowAt(const QLineF &line, qreal tipFromStart)
{
    // Needs a line with a length, which the constructor checks before the call.
    const QPointF along(line.dx() / line.length(), line.dy() / line.length());
    const QPointF across(-along.y(), along.x());
    const QPointF tip = line.p1() + along * tipFromStart;
    const QPointF base = tip - along * arrowLength;
    return QPolygonF({tip, base + across * (arrowWidth / 2), base - across * (arrowWidth / 2)});
}

QPointF pinBetween(const QPointF &end, const QPointF &corner)
{
    QLineF line(end, corner);
    line.setLength(std::min(line.length() / 2, farthestPin));
    return line.p2();
}

} // namespace

ConnectionPath::ConnectionPath(const Outline &source, const Outline &destination, int factor)
{
    const QPointF from = source[0].center();
    const QPointF to = destination[0].center();
    corner = cornerFor(from, to, factor);
    sourcePin = pinBetween(from, corner);
    destinationPin = pinBetween(to, corner);

    // A segment that ends under an element would be cut away, so the line then runs straight
    // between the two and the second segment stays null.
    const bool isInElement = covers(source, corner) || covers(destination, corner);
    if (isInElement) {
        first = between(source, destination, from, to);
    } else {
        first = cutStart({from, corner}, exitFrom({from, corner}, source));
        // Cut from the destination's side, then turned back so that both segments run from source
        // to destination.
        second = reversed(cutStart({to, corner}, exitFrom({to, corner}, destination)));
    }
    if (isInElement || isNearlyStraight(factor)) {
        carrier = {first.p1(), second.isNull() ? first.p2() : second.p2()};
        // Moved from the chord onto the drawn line, so that arrow and name sit at the kink's side
        // of it.
        carrier.translate(halfway(first, second) - carrier.center());
    } else {
        carrier = first.length() > second.length() ? first : second;
        // Neither segment can give up more than it has. The curve then starts and ends at the same
        // distance from the corner.
        const qreal radius = std::min({roundness, first.length(), second.length()});
        first.setLength(first.length() - radius);
        second = cutStart(second, radius / second.length());
        bend.moveTo(first.p2());
        bend.quadTo(corner, second.p1());
    }
    // Centres the arrow: on a carrier of 40 the tip is at 23.5 and the base at 16.5. It still
    // points to the destination here, which the turn below may undo for the carrier.
    if (carrier.length() > arrowLength + 2)
        arrow = arrowAt(carrier, (carrier.length() + arrowLength) / 2);
    // A vertical carrier is made to run upwards, which gives -90 degrees.
    if (carrier.dx() < 0 || (qFuzzyIsNull(carrier.dx()) && carrier.dy() > 0))
        carrier = reversed(carrier);
}

qreal ConnectionPath::carrierAngle() const
{
    return qRadiansToDegrees(std::atan2(carrier.dy(), carrier.dx()));
}

QPainterPath ConnectionPath::line() const
{
    QPainterPath path(first.p1());
    path.lineTo(first.p2());
    // Without a bend, the first segment ends in the corner itself and the second goes on from
    // there.
    if (!bend.isEmpty())
        path.quadTo(corner, second.p1());
    else if (!second.isNull())
        path.lineTo(second.p1());
    if (!second.isNull())
        path.lineTo(second.p2());
    return path;
}

int corneringFactorFor(const QPointF &source, const QPointF &destination, const QPointF &corner)
{
    // The corner moves along the other diagonal of the rectangle between the two.
    const QPointF low(source.x(), destination.y());
    const QPointF high(destination.x(), source.y());
    const QPointF diagonal = high - low;
    const qreal length = QPointF::dotProduct(diagonal, diagonal);
    // Both elements are at the same place, so no direction is left to measure along.
    if (qFuzzyIsNull(length))
        return 0;
    // Projects the point onto the diagonal: 0 is the vertical-first corner, 1 the horizontal-first
    // one. Between (0, 0) and (200, 100), the corner (150, 25) gives 0.75 and thus factor 45.
    const qreal place = QPointF::dotProduct(corner - low, diagonal) / length;
    return int(std::lround(std::clamp(place * 2 - 1, -1.0, 1.0) * ConnectionPath::squareFactor));
}

} // namespace Pictora
