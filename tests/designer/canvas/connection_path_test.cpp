/*
 * Checks how a connection is laid out between two elements: where the corner falls for a cornering
 * factor, when the line bends, and where it leaves and meets the outlines. An outline is a square
 * with the rectangle of the name beneath it, and a line ends at whichever of the two it crosses.
 */
#include "designer/canvas/connection_path.h"

#include <gtest/gtest.h>

using Pictora::ConnectionPath;
using Pictora::Outline;

namespace {

Outline elementAt(qreal x, qreal y) // around its centre
{
    return {QRectF(x - 20, y - 20, 40, 40), QRectF(x - 30, y + 20, 60, 16)};
}

} // namespace

TEST(ConnectionPath, BendsAsTheFactorSays)
{
    struct Case
    {
        int factor;
        QPointF corner;
        bool bent;
    };
    // The corner lies factor/90 of the way from the middle (200, 180) towards (300, 100): 9 gives
    // a tenth, (210, 172), which is still drawn straight, and 500 is held at 90.
    for (const Case &one : {Case{0, {200, 180}, false}, Case{90, {300, 100}, true}, Case{-90, {100, 260}, true},
                            Case{9, {210, 172}, false}, Case{45, {250, 140}, true}, Case{500, {300, 100}, true}}) {
        const ConnectionPath path(elementAt(100, 100), elementAt(300, 260), one.factor);
        EXPECT_NEAR(path.corner.x(), one.corner.x(), 0.01) << one.factor;
        EXPECT_NEAR(path.corner.y(), one.corner.y(), 0.01) << one.factor;
        EXPECT_EQ(!path.bend.isEmpty(), one.bent) << one.factor;
        EXPECT_EQ(Pictora::corneringFactorFor({100, 100}, {300, 260}, path.corner), std::clamp(one.factor, -90, 90));
    }
}

TEST(ConnectionPath, EndsAtTheElements)
{
    const ConnectionPath across(elementAt(100, 100), elementAt(300, 100), 0);
    EXPECT_EQ(across.first.p1(), QPointF(120, 100));
    EXPECT_EQ(across.second.p2(), QPointF(280, 100));
    EXPECT_EQ(across.arrow.size(), 3);

    const ConnectionPath down(elementAt(100, 100), elementAt(100, 300), 0);
    EXPECT_EQ(down.first.p1(), QPointF(100, 136)) << "below the name";
    EXPECT_EQ(down.carrierAngle(), -90);

    // The corner would be (104, 100), within the first square, which reaches from 80 to 120.
    const ConnectionPath close(elementAt(100, 100), elementAt(104, 220), 90);
    EXPECT_TRUE(close.bend.isEmpty()) << "the corner lies in an element";
    const ConnectionPath covered(elementAt(100, 100), elementAt(110, 105), 0);
    EXPECT_TRUE(covered.arrow.isEmpty());
}
