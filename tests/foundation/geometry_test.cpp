/*
 * Checks rectangles, matrices, equation solving, curves, path data and sampled functions against
 * results worked out by hand. Exact comparison is used where the arithmetic leaves no rounding
 * error, and a tolerance elsewhere. Special attention goes to limits: empty and unbounded
 * rectangles, vanishing leading factors, matrices without an inverse and grids of a single sample.
 */
#include "foundation/errors/exception.h"
#include "foundation/geometry/curves.h"
#include "foundation/geometry/path_data.h"
#include "foundation/geometry/sampled_function.h"

#include <gtest/gtest.h>

#include <limits>

static constexpr double kInfinity = std::numeric_limits<double>::infinity();

TEST(Rect, KnowsEmptyAndUnboundedOnes)
{
    GRect rect{0, 0, 10, 10};
    rect.Intersect({10, 0, 20, 10});
    // Rectangles that merely touch share an edge, so the result has no width but isn't empty. Only
    // the next intersection, with nothing in common, is.
    EXPECT_EQ(rect, (GRect{10, 0, 10, 10}));
    rect.Intersect({20, 20, 30, 30});
    EXPECT_TRUE(rect.IsEmpty());
    // A single point is enough to end the emptiness, even though the rectangle then has no area.
    rect.Include({});
    EXPECT_FALSE(rect.IsEmpty());
    rect = {};
    // A new rectangle is empty and adds no corner of its own. Otherwise the origin would be part
    // of the result.
    rect.Include({3, 4});
    rect.Unite({1, 1, 2, 2});
    EXPECT_EQ(rect, (GRect{1, 1, 3, 4}));
    // One unbounded side makes the whole rectangle count as unbounded, so the height is infinite
    // too, not 5.
    EXPECT_EQ((GRect{-kInfinity, 0, 5, 5}.Height()), kInfinity);
    EXPECT_EQ((GRect{0, 0, 100, 50}.AnchorPoint(1, 90)), (GPoint{100, 0}));
    EXPECT_EQ((GRect{0, 0, 100, 50}.AnchorPoint(1, -90)), (GPoint{0, 50}));
}

TEST(Rect, IsTransformed)
{
    const struct
    {
        GRect from;
        GMatrix matrix;
        GRect to;
    } cases[] = {
        {{0, 0, 10, 20}, {0, 1, -1, 0, 0, 0}, {-20, 0, 0, 10}},
        {{0, 0, 10, 20}, {-1, 0, 0, -1, 10, 20}, {0, 0, 10, 20}},
        {{-kInfinity, 0, kInfinity, 10}, {1, 0, 0, 1, 5, 5}, {-kInfinity, 5, kInfinity, 15}},
        {{1, 1, 2, 2}, GMatrix{2, 1, 0, 2, 10, 10}.Then(GMatrix{2, 1, 0, 2, 10, 10}.Inverted()), {1, 1, 2, 2}},
        {{1, 1, 2, 2}, GMatrix{0, 0, 0, 0, 0, 0}.Inverted(), {1, 1, 2, 2}},
    };
    // The first matrix maps (x, y) to (-y, x), so 10 by 20 becomes 20 by 10 to the left of the
    // origin. Infinite sides must stay infinite although 0 times infinity is not a number. A
    // matrix that can't be inverted yields one that changes nothing.
    for (const auto &[from, matrix, to] : cases) {
        GRect rect = from;
        rect.Transform(matrix);
        EXPECT_EQ(rect, to);
    }
}

TEST(Math, SolvesEquations)
{
    const struct
    {
        std::array<double, 4> factors;
        std::vector<double> roots;
    } cases[] = {
        {{1, -3, 3, -1}, {1, 1, 1}},  {{1, 0, -1, 0}, {0, 1, -1}}, {{1, 0, 0, -8}, {2}},
        {{1, -6, 11, -6}, {3, 1, 2}}, {{0, 1, 0, -4}, {2, -2}},
    };
    // A triple root is listed three times, while complex roots are left out: x³ = 8 has just 2. A
    // leading factor of 0 leaves the quadratic x² - 4. Roots are compared in the order the solver
    // gives them, which isn't sorted.
    for (const auto &[factors, expected] : cases) {
        std::array<double, 3> roots{};
        ASSERT_EQ(GMath::SolveCubic(factors[0], factors[1], factors[2], factors[3], roots), int(expected.size()));
        for (std::size_t i = 0; i < expected.size(); ++i)
            EXPECT_NEAR(roots[i], expected[i], 1e-9);
    }
    std::array<double, 2> roots{};
    // -1 means that any number solves the equation, as in 0 = 0. The line below gives 0 solutions
    // for 1 = 0.
    EXPECT_EQ(GMath::SolveQuadratic(0, 0, 0, roots), -1);
    EXPECT_EQ(GMath::SolveLinear(0, 1, roots[0]), 0);
    // The sum is 0 only if the sign of 0 cancels that of -2, so zero counts as positive.
    EXPECT_EQ(GMath::Sign(0) + GMath::Sign(-2), 0);
    // The difference of 1 is far above 0.000001, so the tolerance has to be relative here:
    // 0.000001 of a million is 1.
    EXPECT_TRUE(GMath::AlmostEqual(1000000, 1000001, 0.000001, true));
}

TEST(Math, KnowsWhereCurvesLie)
{
    const std::array<GPoint, 4> arch = {{{0, 0}, {0, 4}, {10, 4}, {10, 0}}};
    // The curve's top is 3, not the 4 of its control points: at the middle, 3/8 · 4 + 3/8 · 4 = 3.
    EXPECT_EQ(GMath::BezierBounds(arch), (GRect{0, 0, 10, 3}));
    // A quadratic curve, of whose third power only a rounding error is left.
    EXPECT_NEAR(GMath::BezierBounds({{{0, 0.1}, {0, 0.4}, {0, 0.5}, {0, 0.4}}}).y1, 0.4375, 1e-9);
    EXPECT_EQ(GMath::BezierValue(0.5, 0, 4, 4, 0), 3);
    // At the start the derivative is three times the way to the second point: 3 · (0, 4) = (0,
    // 12).
    EXPECT_EQ(GMath::BezierDerivative(0, arch), (GPoint{0, 12}));
    EXPECT_EQ(GMath::BezierDerivative(0.5, arch), (GPoint{15, 0}));
    const std::array<GPoint, 4> square = {{{0, 0}, {0, 9}, {9, 9}, {9, 0}}};
    EXPECT_TRUE(GMath::PointInPolygon({5, 5}, square));
    EXPECT_FALSE(GMath::PointInPolygon({10, 5}, square));
    const GRect box{0, 0, 10, 10};
    EXPECT_TRUE(GMath::CurveCrossesBox(std::array<GPoint, 2>{{{-5, 5}, {15, 6}}}, box));
    // The bounds of this curve overlap the box, but above it the curve stays higher than 12. The
    // line before crosses the box with both ends outside.
    EXPECT_FALSE(GMath::CurveCrossesBox(std::array<GPoint, 3>{{{-5, 5}, {5, 25}, {20, 5}}}, box));
}

TEST(PathData, RectanglesOpenAndTransformAsLines)
{
    GPathData path;
    path.SetRect({1, 2, 4, 6});
    GPathData opened = path;
    opened.TrimTrailingClose();
    EXPECT_FALSE(opened.IsClosed());
    // Without the closing part, the path ends at the fourth corner, (1, 6).
    EXPECT_EQ(opened.GetLastPoint(), (GPoint{1, 6}));
    path.Transform({2, 0, 0, 2, 10, 10});
    EXPECT_TRUE(path.IsClosed());
    EXPECT_EQ(path.CountPoints(), 4);
    // The third corner (4, 6) is doubled and moved by 10 each way, to (18, 22).
    EXPECT_EQ(path[2].points[0], (GPoint{18, 22}));
    EXPECT_EQ(path.GetLastPoint(), (GPoint{12, 14}));
}

TEST(SampledFunction, InterpolatesInsideGridsOfEverySize)
{
    GSampledFunction function{.domain = {0, 1}, .range = {0, 1}, .sampleRange = {0, 255}};
    for (const auto order : {GSampledFunction::Linear, GSampledFunction::Cubic}) {
        for (const std::vector<double> &samples : {std::vector{127.5}, {0, 255}, {0, 127.5, 255}, {0, 85, 170, 255}}) {
            function.order = order;
            function.samples = samples;
            function.size = {static_cast<int>(samples.size())};
            // Samples are spread evenly over the domain. With four of them, 0.5 falls at position
            // 1.5, between 85 and 170, which gives 127.5 / 255 = 0.5. A single sample holds
            // everywhere.
            EXPECT_NEAR(function.Evaluate(std::array{0.5})[0], 0.5, 1e-4);
            // An input beyond the domain is brought back to its end and gives the last sample.
            EXPECT_NEAR(function.Evaluate(std::array{2.0})[0], samples.back() / 255, 1e-9);
        }
    }
    // The size still says four samples, but three are left. This must throw before anything is
    // read past the end.
    function.samples.pop_back();
    EXPECT_THROW(function.Evaluate(std::array{0.5}), GException);
}
