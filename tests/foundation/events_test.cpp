#include "foundation/errors/exception.h"
#include "foundation/events/progress.h"
#include "foundation/events/signal.h"

#include <gtest/gtest.h>

TEST(Signal, ReachesWhoeverIsConnected)
{
    GSignal<int> signal;
    std::vector<int> got;
    std::shared_ptr<void> second;
    const auto first = signal.Connect([&](int value) {
        got.push_back(value);
        second.reset();
    });
    second = signal.Connect([&](int) { got.push_back(-1); });
    signal.Send(1);
    signal.Send(2);
    EXPECT_EQ(got, (std::vector<int>{1, 2}));
}

TEST(ProgressCenter, FoldsNestedStepsIntoOneFraction)
{
    GProgressCenter center;
    std::vector<double> shown;
    center.onChanged = [&](double done) { shown.push_back(done); };
    center.EndStep();
    center.BeginStep(1);
    for (const double weight : {0.5, 0.25, 0.7}) {
        center.BeginStep(weight);
        center.EndStep();
    }
    center.EndStep();
    EXPECT_EQ(shown, (std::vector<double>{0.5, 0.75, 1}));
    center.Abort();
    EXPECT_THROW(center.BeginStep(1), GAbortException);
    EXPECT_NO_THROW(center.BeginStep(1));
}
